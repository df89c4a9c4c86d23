inline void Tone(const RowStrip& strip, const CTintData::Colour* table, const StripOf<>& samples,
                 int32_t maximum) {
    const int32_t count = strip.count;
    const PixelWords* const words = strip.Words();
    StripOf<> value;
    for (int32_t i = 0; i < count; ++i) value[i] = ValueOfSample(words[i].Highest());
    StripOf<float> blue, green, red;
    for (int32_t i = 0; i < count; ++i) {
        blue[i] = table[value[i]].blue;
        green[i] = table[value[i]].green;
        red[i] = table[value[i]].red;
    }
    BlendByMask(strip, blue, green, red, samples, maximum);
}

inline void TintInMasks(const RowStrip& strip, std::span<const MaskView> masks, const CTintData& data) {
    for (size_t i = 0; i < masks.size(); ++i) {
        StripOf<> samples, grey;
        if (!masks[i].ReadStrip(strip.x, strip.y, strip.count, samples)) continue;
        NeutralGreys(strip, grey);
        BlendByMask(strip, grey, grey, grey, samples, masks[i].nChannelBoundary);
        if (!data.tables[i].empty()) Tone(strip, data.tables[i].data(), samples, masks[i].nChannelBoundary);
    }
}
