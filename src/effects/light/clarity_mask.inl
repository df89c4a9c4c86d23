inline void PushFromBlurThroughMasks(const RowStrip& strip, const MaskAmounts& amounts,
                                     const PixelBuffer& blur, const ClarityWeights& weights,
                                     int32_t nBoundary) {
    const int32_t count = strip.count;
    StripOf<> percent;
    if (!amounts.Sum(strip, percent)) return;
    for (int32_t i = 0; i < count; ++i) percent[i] = StackedStrength(percent[i]);

    ColourStrip colours(strip);
    const ColourStrip blurred({blur.At(strip.x, strip.y), count});
    const auto highest = static_cast<int32_t>(weights.Table().size()) - 1;
    for (int32_t c = 0; c < 3; ++c) {
        StripOf<>& samples = colours.channels[c];
        StripOf<> index;
        StripOf<float> weight;
        for (int32_t i = 0; i < count; ++i) index[i] = std::min(samples[i], highest);
        LookUp(weights.Table().data(), index, count, weight);
        for (int32_t i = 0; i < count; ++i) {
            const auto in255ths = static_cast<int32_t>(weight[i] * 255 + 0.5f);
            const int32_t detail = (samples[i] - blurred.channels[c][i]) * in255ths / 255;
            samples[i] += percent[i] * detail / 200;
        }
    }
    colours.Store(strip, nBoundary);
}
