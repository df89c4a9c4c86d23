inline void ShiftTones(const RowRun& run, const ShiftedSlider& brightness, const ShiftedSlider& contrast) {
    RunOf<> brighter, steeper;
    const bool bBrightness = brightness.shifts.Sum(run, brighter),
               bContrast = contrast.shifts.Sum(run, steeper);
    if (!bBrightness && !bContrast) return;
    ColourRun colours(run);
    if (bBrightness) ShiftLevels(brightness.curves, brighter, run.count, colours.channels);
    if (bContrast) ShiftLevels(contrast.curves, steeper, run.count, colours.channels);
    StoreKeepingHue(colours, run);
}

inline void AddCurves(const RowRun& run, const std::vector<MaskedCurve>& curves, int32_t nBoundary) {
    std::optional<ColourRun> sums;
    for (const MaskedCurve& curve : curves) {
        RunOf<> samples;
        if (!curve.mask.ReadRun(run.x, run.y, run.count, samples)) continue;
        if (!sums) sums.emplace(run);
        for (int32_t i = 0; i < run.count; ++i) {
            for (int32_t c = 0; c < 3; ++c) {
                const int32_t level = std::min<int32_t>(run.pixels[4 * i + c], nBoundary);
                const int32_t change = static_cast<int32_t>(curve.table[level]) - level;
                sums->channels[c][i] += curve.nSign * curve.share.Of(change, samples[i]);
            }
        }
    }
    if (sums) sums->Store(run, nBoundary);
}
