// Skin, with hues from red to yellow, follows its bands from a lower saturation on.
inline void ToneByBands(const RowStrip& strip, const CBWData& data, const HueBandTables& tables,
                        StripOf<>& grey) {
    const int32_t count = strip.count;
    const HsvStrip hsv(strip);
    StripOf<> change, weight;
    BandStrip(hsv, tables).Changes<65535>(data.curves.Words(0), grey, change);
    const uint16_t* const weights[] = {tables.m_nBWSaturationWeightTable.data(),
                                       tables.m_nBWSkinSaturationWeightTable.data()};
    for (int32_t i = 0; i < count; ++i) weight[i] = weights[hsv.H[i] < 5500][hsv.S[i]];
    for (int32_t i = 0; i < count; ++i) {
        const int32_t lift = (weight[i] * change[i] + 512) >> 9;
        grey[i] = std::min(std::max(grey[i] + (hsv.S[i] != 0 ? lift : 0), 0), 65535);
    }
}

inline void Greys(const RowStrip& strip, const Mapping& mapping, StripOf<>& grey) {
    if (mapping.b8Bits) return Luminances(strip, kSrgbWeights, grey);
    if (!mapping.data.bLevels) return NeutralGreys(strip, grey);
    Luminances(strip, kWorkingSpaceWeights, grey);
    ToneByBands(strip, mapping.data, mapping.tables, grey);
}

inline void MakeGrey(const RowStrip& strip, const Mapping& mapping) {
    const int32_t count = strip.count;
    StripOf<> grey;
    Greys(strip, mapping, grey);
    PixelWords* const __restrict words = strip.Words();
    for (int32_t i = 0; i < count; ++i) words[i].SetColour(grey[i], grey[i], grey[i]);
}

inline void MakeGreyInMask(const RowStrip& strip, const Mapping& mapping, const MaskView& mask) {
    StripOf<> samples, grey;
    if (!mask.ReadStrip(strip.x, strip.y, strip.count, samples)) return;
    Greys(strip, mapping, grey);
    BlendByMask(strip, grey, grey, grey, samples, mask.nChannelBoundary);
}
