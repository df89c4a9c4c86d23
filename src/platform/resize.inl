// The samples of two rows, weighted and added to the sums.
template <bool kFirst, class Sample>
void AddRows(const Sample* upper, float upperWeight, const Sample* lower, float lowerWeight, float* sums,
             int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        sums[i] = (kFirst ? 0.0f : sums[i]) + upperWeight * static_cast<float>(upper[i]) +
                  lowerWeight * static_cast<float>(lower[i]);
    }
}

// Row y of a resized picture, from pointers to the source rows. `work` has room for a row of either picture.
template <class Sample, int kChannels>
void ResizeRow(const platform::ResizeAxis& columns, const platform::ResizeAxis& rows, int32_t y,
               const uint8_t* const* source, uint8_t* destination, float* work) {
    const int32_t begin = columns.first.front() * kChannels;
    const int32_t count = (columns.first.back() + columns.nTaps) * kChannels - begin;
    const uint8_t* const* from = source + rows.first[y];
    const float* weight = &rows.weights[static_cast<size_t>(rows.nTaps) * y];
    for (int32_t k = 0; k < rows.nTaps; k += 2) {
        const bool pair = k + 1 < rows.nTaps;
        (k == 0 ? AddRows<true, Sample>
                : AddRows<false, Sample>)(reinterpret_cast<const Sample*>(from[k]) + begin, weight[k],
                                          reinterpret_cast<const Sample*>(from[k + pair]) + begin,
                                          pair ? weight[k + 1] : 0.0f, work, count);
    }

    using Pixel = std::conditional_t<kChannels == 4, Float4, float>;
    float* const resized = work + count;
    float* out = resized;
    weight = columns.weights.data();
    for (const int32_t first : columns.first) {
        const float* in = work + (static_cast<ptrdiff_t>(first) * kChannels - begin);
        Pixel pixel{};
        for (int32_t k = 0; k < columns.nTaps; ++k, ++weight, in += kChannels) {
            Pixel sample;
            std::memcpy(&sample, in, sizeof(sample));
            pixel += *weight * sample;
        }
        std::memcpy(out, &pixel, sizeof(pixel));
        out += kChannels;
    }

    constexpr float kHighest = std::numeric_limits<Sample>::max();
    auto* result = reinterpret_cast<Sample*>(destination);
    for (ptrdiff_t i = 0; i < out - resized; ++i) {
        const float value = resized[i] + 0.5f;
        const float raised = value > 0.0f ? value : 0.0f;
        result[i] = static_cast<Sample>(raised < kHighest ? raised : kHighest);
    }
}
