// Skin, with hues from red to yellow, follows its bands from a lower saturation on.
inline void ToneByBands(const RowRun& run, const CBWData& data, const HueBandTables& tables, RunOf<>& grey) {
    const int32_t count = run.count;
    const HsvRun hsv(run);
    RunOf<> change, weight;
    BandRun(hsv, tables).Changes<65535>(data.curves.Words(0), grey, change);
    const uint16_t* const weights[] = {tables.m_nBWSaturationWeightTable.data(),
                                       tables.m_nBWSkinSaturationWeightTable.data()};
    for (int32_t i = 0; i < count; ++i) weight[i] = weights[hsv.H[i] < 5500][hsv.S[i]];
    for (int32_t i = 0; i < count; ++i) {
        const int32_t lift = (weight[i] * change[i] + 512) >> 9;
        grey[i] = std::min(std::max(grey[i] + (hsv.S[i] != 0 ? lift : 0), 0), 65535);
    }
}

inline void Greys(const RowRun& run, const Mapping& mapping, RunOf<>& grey) {
    if (mapping.b8Bits) return Luminances(run, kSrgbWeights, grey);
    if (!mapping.data.bLevels) return NeutralGreys(run, grey);
    Luminances(run, kWorkingSpaceWeights, grey);
    ToneByBands(run, mapping.data, mapping.tables, grey);
}

inline void MakeGrey(const RowRun& run, const Mapping& mapping) {
    const int32_t count = run.count;
    RunOf<> grey;
    Greys(run, mapping, grey);
    PixelWords* const __restrict words = run.Words();
    for (int32_t i = 0; i < count; ++i) words[i].SetColour(grey[i], grey[i], grey[i]);
}

inline void MakeGreyInMask(const RowRun& run, const Mapping& mapping, const MaskView& mask) {
    RunOf<> samples, grey;
    if (!mask.ReadRun(run.x, run.y, run.count, samples)) return;
    Greys(run, mapping, grey);
    BlendByMask(run, grey, grey, grey, samples, mask.nChannelBoundary);
}
