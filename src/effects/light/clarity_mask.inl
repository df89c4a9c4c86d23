inline void PushFromBlurThroughMasks(const RowRun& run, const MaskAmounts& amounts, const PixelBuffer& blur,
                                     const ClarityWeights& weights, int32_t nBoundary) {
    const int32_t count = run.count;
    RunOf<> percent;
    if (!amounts.Sum(run, percent)) return;
    for (int32_t i = 0; i < count; ++i) percent[i] = StackedStrength(percent[i]);

    ColourRun colours(run);
    const ColourRun blurred({blur.At(run.x, run.y), count});
    const auto highest = static_cast<int32_t>(weights.Table().size()) - 1;
    for (int32_t c = 0; c < 3; ++c) {
        RunOf<>& samples = colours.channels[c];
        RunOf<> index;
        RunOf<float> weight;
        for (int32_t i = 0; i < count; ++i) index[i] = std::min(samples[i], highest);
        LookUp(weights.Table().data(), index, count, weight);
        for (int32_t i = 0; i < count; ++i) {
            const auto in255ths = static_cast<int32_t>(weight[i] * 255 + 0.5f);
            const int32_t detail = (samples[i] - blurred.channels[c][i]) * in255ths / 255;
            samples[i] += percent[i] * detail / 200;
        }
    }
    colours.Store(run, nBoundary);
}
