inline void DodgeAndBurn(const RowRun& run, const DodgeBurn& how) {
    for (const Slot& slot : how.slots) {
        RunOf<> shifts;
        if (slot.exposure.Sum(run, shifts)) {
            ColourRun colours(run);
            ShiftLevels(how.exposureCurves, shifts, run.count, colours.channels);
            colours.Store(run);
        }
        if (slot.saturation.Sum(run, shifts)) {
            HsvRun hsv(run);
            ShiftLevels(how.saturationCurves, shifts, run.count, {&hsv.S, 1});
            RunOf<PixelWords> colours;
            std::copy_n(run.Words(), run.count, colours);
            hsv.Store(reinterpret_cast<uint16_t*>(colours));
            TakeColours(run, colours, shifts);
        }
    }
}
