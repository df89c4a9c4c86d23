inline void DodgeAndBurn(const RowStrip& strip, const DodgeBurn& how) {
    for (const Slot& slot : how.slots) {
        StripOf<> shifts;
        if (slot.exposure.Sum(strip, shifts)) {
            ColourStrip colours(strip);
            ShiftLevels(how.exposureCurves, shifts, strip.count, colours.channels);
            colours.Store(strip);
        }
        if (slot.saturation.Sum(strip, shifts)) {
            HsvStrip hsv(strip);
            ShiftLevels(how.saturationCurves, shifts, strip.count, {&hsv.S, 1});
            StripOf<PixelWords> colours;
            std::copy_n(strip.Words(), strip.count, colours);
            hsv.Store(reinterpret_cast<uint16_t*>(colours));
            TakeColours(strip, colours, shifts);
        }
    }
}
