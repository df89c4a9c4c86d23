inline void ShiftTones(const RowStrip& strip, const ShiftedSlider& brightness,
                       const ShiftedSlider& contrast) {
    StripOf<> brighter, steeper;
    const bool bBrightness = brightness.shifts.Sum(strip, brighter),
               bContrast = contrast.shifts.Sum(strip, steeper);
    if (!bBrightness && !bContrast) return;
    ColourStrip colours(strip);
    if (bBrightness) ShiftLevels(brightness.curves, brighter, strip.count, colours.channels);
    if (bContrast) ShiftLevels(contrast.curves, steeper, strip.count, colours.channels);
    const auto& [blue, green, red] = colours.channels;
    KeepHues<true>(blue, green, red, strip.count, strip.pixels);
}

inline void AddCurves(const RowStrip& strip, const std::vector<MaskedCurve>& curves, int32_t nBoundary) {
    std::optional<ColourStrip> sums;
    for (const MaskedCurve& curve : curves) {
        StripOf<> samples;
        if (!curve.mask.ReadStrip(strip.x, strip.y, strip.count, samples)) continue;
        if (!sums) sums.emplace(strip);
        for (int32_t i = 0; i < strip.count; ++i) {
            for (int32_t c = 0; c < 3; ++c) {
                const int32_t level = std::min<int32_t>(strip.pixels[4 * i + c], nBoundary);
                const int32_t change = static_cast<int32_t>(curve.table[level]) - level;
                sums->channels[c][i] += curve.nSign * curve.share.Of(change, samples[i]);
            }
        }
    }
    if (sums) sums->Store(strip, nBoundary);
}
