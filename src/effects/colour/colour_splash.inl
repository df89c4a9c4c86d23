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

// A place between two samples of the dropper mask, in 1/256.
inline int32_t PlaceInMask(int32_t position, float scale, int32_t size) {
    return static_cast<int32_t>(std::min(position * scale, static_cast<float>(size - 1)) * 256);
}

// How grey each pixel becomes, from 0 to kGrey: the dropper mask, read between its samples.
inline void ReadDropperMask(const RowRun& run, const Splash& splash, RunOf<>& __restrict greyness) {
    const Plane<const uint8_t> mask = splash.mask;
    const int32_t count = run.count, left = splash.place.nLeft + run.x;
    const float scale = static_cast<float>(mask.width) / splash.place.nImgWidth;
    const int32_t y = PlaceInMask(splash.place.nTop + run.y, scale, mask.height);
    const uint8_t *const upper = mask.Row(y >> 8), *const lower =
                                                       mask.Row(std::min((y >> 8) + 1, mask.height - 1));
    const auto column = [&](int32_t x) { return upper[x] * (256 - (y & 255)) + lower[x] * (y & 255); };

    RunOf<> x;
    for (int32_t i = 0; i < count; ++i) x[i] = PlaceInMask(left + i, scale, mask.width);
    const int32_t first = x[0] >> 8, last = std::min((x[count - 1] >> 8) + 1, mask.width - 1);

    // Most runs lie far from an edge.
    uint8_t differences = 0;
    for (int32_t i = first; i <= last; ++i)
        differences |= (upper[i] ^ upper[first]) | (lower[i] ^ upper[first]);
    if (!differences) return std::fill(greyness, greyness + count, upper[first]);

    for (int32_t i = 0; i < count; ++i) {
        const int32_t from = x[i] >> 8, way = x[i] & 255;
        greyness[i] = (column(from) * (256 - way) + column(std::min(from + 1, last)) * way) >> 16;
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
    ReadDropperMask(run, splash, greyness);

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
