inline void MarkOtherColours(const RowStrip& strip, const Dropper& dropper, const Plane<uint8_t>& mask) {
    const HsvStrip hsv(strip);
    const float saturation = dropper.fSaturation, reach = dropper.fReach;
    StripOf<> byHue;
    LookUp(dropper.byHue.data(), hsv.H, hsv.count, byHue);
    uint8_t* const __restrict samples = mask.At(strip.x, strip.y);
    for (int32_t i = 0, count = strip.count; i < count; ++i) {
        const bool bNear = reach > 0.5f * std::abs(hsv.S[i] / float{kHsvFull} - saturation);
        samples[i] = static_cast<uint8_t>(byHue[i] | (bNear ? 0 : kGrey));
    }
}

inline void SplashColours(const RowStrip& strip, const Splash& splash) {
    const int32_t count = strip.count;
    StripOf<> selected, greyness;
    if (!splash.pSelection) {
        std::fill_n(selected, count, 1);
    } else if (!splash.pSelection->ReadStrip(strip.x, strip.y, count, selected)) {
        return;
    }
    ReadStretchedMask(strip, splash.mask, splash.place, greyness);

    PixelWords* const words = strip.Words();
    StripOf<PixelWords> colours;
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
    TakeColours(strip, colours, selected);
}
