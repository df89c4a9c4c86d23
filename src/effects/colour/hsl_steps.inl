// What HSL does to a strip once the curves are read, in the whole picture and inside masks.

// Pale pixels change their value less, and dark ones their saturation.
inline void ChangeLuminance(HsvStrip& hsv, const StripOf<>& saturationChange, const StripOf<>& valueChange,
                            const HueBandTables& tables) {
    const int32_t count = hsv.count;
    StripOf<> bySaturation, byValue;
    LookUp(tables.m_nSaturationWeightTable, hsv.S, count, bySaturation);
    LookUp(tables.m_nValueWeightTable, hsv.V, count, byValue);
    for (int32_t i = 0; i < count; ++i) {
        hsv.S[i] = LimitHsv(hsv.S[i] + Weigh(saturationChange[i], byValue[i]));
        hsv.V[i] = LimitHsv(hsv.V[i] + Weigh(valueChange[i], bySaturation[i]));
    }
}

// The saturation that a pixel of this value heads for, from those of dark and bright pixels.
inline int32_t MixByValue(uint32_t dark, uint32_t bright, uint32_t value) {
    return (dark * (kHsvFull - value) + bright * value) / kHsvFull;
}
inline BandPair MixByValue(BandPair dark, BandPair bright, int32_t value) {
    return {MixByValue(dark.first, bright.first, value), MixByValue(dark.next, bright.next, value)};
}

inline bool HasNegative(const StripOf<>& numbers, int32_t count) {
    int32_t bits = 0;
    for (int32_t i = 0; i < count; ++i) bits |= numbers[i];
    return bits < 0;
}

// The value follows as far as the pixel has colour.
inline void ChangeSaturation(HsvStrip& hsv, const StripOf<>& saturationChange, const StripOf<>& valueChange) {
    const int32_t count = hsv.count;
    for (int32_t i = 0; i < count; ++i) {
        hsv.V[i] = LimitHsv(hsv.V[i] + hsv.S[i] * valueChange[i] / kHsvFull);
        hsv.S[i] = LimitHsv(hsv.S[i] + saturationChange[i]);
    }
}
