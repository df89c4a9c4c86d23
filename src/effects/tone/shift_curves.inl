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
