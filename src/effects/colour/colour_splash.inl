inline void MarkOtherColours(const RowRun& run, const Dropper& dropper, const Plane<uint8_t>& mask) {
    const HsvRun hsv(run);
    const float saturation = dropper.fSaturation, reach = dropper.fReach;
    RunOf<> byHue;
    LookUp(dropper.byHue.data(), hsv.H, hsv.count, byHue);
    uint8_t* const __restrict samples = mask.At(run.x, run.y);
    for (int32_t i = 0, count = run.count; i < count; ++i) {
        const bool bNear = reach > 0.5f * std::abs(hsv.S[i] / float{kHsvFull} - saturation);
        samples[i] = static_cast<uint8_t>(byHue[i] | (bNear ? 0 : kGrey));
    }
}

inline void SplashColours(const RowRun& run, const Splash& splash) {
    const int32_t count = run.count;
    RunOf<> selected, greyness;
    if (!splash.pSelection) {
        std::fill_n(selected, count, 1);
    } else if (!splash.pSelection->ReadRun(run.x, run.y, count, selected)) {
        return;
    }
    ReadStretchedMask(run, splash.mask, splash.place, greyness);

    PixelWords* const words = run.Words();
    RunOf<PixelWords> colours;
    std::copy_n(words, count, colours);
    int32_t leastGrey = kGrey;
    for (int32_t i = 0; i < count; ++i) leastGrey = std::min(leastGrey, greyness[i]);
    if (splash.fHueShift != 0 && leastGrey < kGrey) {
        TurnHues({reinterpret_cast<uint16_t*>(colours), count}, splash.fHueShift);
    }

    for (int32_t i = 0; i < count; ++i) {
        const float share = greyness[i] / float{kGrey};
        const float grey = SampleOfValue(ValueOfSample(words[i].Highest())) * share;
        const auto blend = [&](int32_t colour) {
            // Doubling is exact, adding a half would not be.
            return (static_cast<int32_t>(2 * (grey + colour * (1 - share))) + 1) >> 1;
        };
        colours[i].SetColour(blend(colours[i].Blue()), blend(colours[i].Green()), blend(colours[i].Red()));
    }
    TakeColours(run, colours, selected);
}
