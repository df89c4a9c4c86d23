// The samples of a row, weighted and added to the sums.
template <class Sample>
void AddRow(const Sample* row, float weight, float* sums, int32_t count) {
    for (int32_t i = 0; i < count; ++i) sums[i] += weight * static_cast<float>(row[i]);
}

// Row y of a resized picture, from pointers to the source rows. `sums` has room for a row of source samples.
template <class Sample, int kChannels>
void ResizeRow(const platform::ResizeAxis& columns, const platform::ResizeAxis& rows, int32_t y,
               const uint8_t* const* source, uint8_t* destination, float* sums) {
    const int32_t begin = columns.first.front() * kChannels;
    const int32_t end = (columns.first.back() + columns.nTaps) * kChannels;
    std::fill(sums + begin, sums + end, 0.0f);
    for (int32_t k = 0; k < rows.nTaps; ++k) {
        const auto* row = reinterpret_cast<const Sample*>(source[rows.first[y] + k]);
        AddRow(row + begin, rows.weights[static_cast<size_t>(rows.nTaps) * y + k], sums + begin, end - begin);
    }

    using Pixel [[gnu::vector_size(kChannels * sizeof(float))]] = float;
    constexpr float kHighest = std::numeric_limits<Sample>::max();
    auto* out = reinterpret_cast<Sample*>(destination);
    const float* weight = columns.weights.data();
    for (const int32_t first : columns.first) {
        const float* in = sums + static_cast<ptrdiff_t>(first) * kChannels;
        Pixel pixel{};
        for (int32_t k = 0; k < columns.nTaps; ++k, ++weight, in += kChannels) {
            Pixel sample;
            std::memcpy(&sample, in, sizeof(sample));
            pixel += *weight * sample;
        }
        for (int c = 0; c < kChannels; ++c) {
            *out++ = static_cast<Sample>(std::clamp(pixel[c] + 0.5f, 0.0f, kHighest));
        }
    }
}
