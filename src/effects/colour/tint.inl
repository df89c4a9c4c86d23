inline void Tone(const RowRun& run, const CTintData::Colour* table, const RunOf<>& samples, int32_t maximum) {
    const int32_t count = run.count;
    const PixelWords* const words = run.Words();
    RunOf<> value;
    for (int32_t i = 0; i < count; ++i) value[i] = ValueOfSample(words[i].Highest());
    RunOf<float> blue, green, red;
    for (int32_t i = 0; i < count; ++i) {
        blue[i] = table[value[i]].blue;
        green[i] = table[value[i]].green;
        red[i] = table[value[i]].red;
    }
    BlendByMask(run, blue, green, red, samples, maximum);
}

inline void TintInMasks(const RowRun& run, std::span<const MaskView> masks, const CTintData& data) {
    for (size_t i = 0; i < masks.size(); ++i) {
        RunOf<> samples, grey;
        if (!masks[i].ReadRun(run.x, run.y, run.count, samples)) continue;
        NeutralGreys(run, grey);
        BlendByMask(run, grey, grey, grey, samples, masks[i].nChannelBoundary);
        if (!data.tables[i].empty()) Tone(run, data.tables[i].data(), samples, masks[i].nChannelBoundary);
    }
}
