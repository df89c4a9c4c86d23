// Sends the levels of each channel of a strip through the curve of their pixel's shift.
inline void ShiftLevels(const ShiftCurves& curves, const StripOf<>& shifts, int32_t count,
                        std::span<StripOf<>> channels) {
    constexpr int32_t kUnit = ShiftCurves::kUnit;
    const int32_t near = curves.nNear * kUnit, far = curves.nFar * kUnit, nLevels = curves.nLevels;
    const float perNear = 1.0f / curves.nNear, perFar = 1.0f / (curves.nFar - curves.nNear);
    StripOf<> first, weights;
    for (int32_t i = 0; i < count; ++i) {
        const int32_t size = std::min(std::abs(shifts[i]), far);
        const bool bFar = size >= near;
        first[i] = (shifts[i] < 0 ? ShiftCurves::kDownToNear * nLevels : 0) + (bFar ? nLevels : 0);
        // The half keeps whole quotients clear of rounding errors.
        const float way = static_cast<float>(bFar ? size - near : size) + 0.5f;
        weights[i] = static_cast<int32_t>(way * (bFar ? perFar : perNear));
    }
    for (StripOf<>& levels : channels) {
        StripOf<> index;
        StripOf<uint32_t> pairs;
        for (int32_t i = 0; i < count; ++i) index[i] = first[i] + levels[i];
        LookUp(curves.pairs.data(), index, count, pairs);
        for (int32_t i = 0; i < count; ++i) {
            const int32_t from = pairs[i] & 65535, to = pairs[i] >> 16;
            levels[i] = static_cast<uint32_t>(from * kUnit + (to - from) * weights[i] + kUnit / 2) / kUnit;
        }
    }
}

// Gives the pixels their shifted colours. Those that change in all three channels keep their hue.
inline void StoreKeepingHue(ColourStrip& shifted, const RowStrip& strip) {
    const PixelWords* const __restrict words = strip.Words();
    auto& [blue, green, red] = shifted.channels;
    for (int32_t i = 0, count = strip.count; i < count; ++i) {
        const Bgr was{words[i].Blue(), words[i].Green(), words[i].Red()}, now{blue[i], green[i], red[i]};
        const SortedPixel sorted(was, now);
        const bool bAllChange = (was.b != now.b) & (was.g != now.g) & (was.r != now.r);
        const int32_t hueKept = sorted.HueKeepingMid();
        const Bgr result = sorted.MappedWithinTable(bAllChange ? hueKept : sorted.mappedMid);
        blue[i] = result.b;
        green[i] = result.g;
        red[i] = result.r;
    }
    shifted.Store(strip);
}
