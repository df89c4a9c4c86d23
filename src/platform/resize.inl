// The samples of two rows, weighted and added to the sums.
template <bool kFirst, class Sample>
void AddRows(const Sample* upper, float upperWeight, const Sample* lower, float lowerWeight, float* sums,
             int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        sums[i] = (kFirst ? 0.0f : sums[i]) + upperWeight * static_cast<float>(upper[i]) +
                  lowerWeight * static_cast<float>(lower[i]);
    }
}

// Row y of the picture, resized only in height, as far as the columns read it. `source` has a pointer for
// each row that is read, to the first pixel that is read.
template <class Sample>
void SumDown(const platform::ResizeAxis& rows, int32_t y, const uint8_t* const* source, float* sums,
             int32_t count) {
    const uint8_t* const* from = source + (rows.first[y] - rows.Begin());
    const float* weight = &rows.weights[static_cast<size_t>(rows.nTaps) * y];
    for (int32_t k = 0; k < rows.nTaps; k += 2) {
        const bool pair = k + 1 < rows.nTaps;
        (k == 0 ? AddRows<true, Sample>
                : AddRows<false, Sample>)(reinterpret_cast<const Sample*>(from[k]), weight[k],
                                          reinterpret_cast<const Sample*>(from[k + pair]),
                                          pair ? weight[k + 1] : 0.0f, sums, count);
    }
}

// Resizes a row of four lanes in width. kTaps is that of the axis, or 0 for any.
template <int32_t kTaps = 0>
void SumAcross(const platform::ResizeAxis& columns, const float* sums, float* resized) {
    if constexpr (kTaps == 0) {
        if (columns.nTaps == 2) return SumAcross<2>(columns, sums, resized);
        if (columns.nTaps == 6) return SumAcross<6>(columns, sums, resized);
    }
    const int32_t taps = kTaps ? kTaps : columns.nTaps, begin = columns.Begin();
    const float* weight = columns.weights.data();
    for (const int32_t first : columns.first) {
        const float* in = sums + ptrdiff_t{4} * (first - begin);
        Float4 pixel{};
        for (int32_t k = 0; k < taps; ++k, ++weight, in += 4) {
            Float4 sample;
            std::memcpy(&sample, in, sizeof(sample));
            pixel += *weight * sample;
        }
        std::memcpy(resized, &pixel, sizeof(pixel));
        resized += 4;
    }
}

template <class Sample>
inline Sample RoundedSample(float value) {
    constexpr float kHighest = std::numeric_limits<Sample>::max();
    value += 0.5f;
    const float raised = value > 0.0f ? value : 0.0f;
    return static_cast<Sample>(raised < kHighest ? raised : kHighest);
}

// Row y of a resized picture of four channels. `work` has room for a row of each picture.
template <class Sample>
void ResizeRow(const platform::ResizeAxis& columns, const platform::ResizeAxis& rows, int32_t y,
               const uint8_t* const* source, Sample* destination, float* work) {
    const int32_t count = 4 * (columns.End() - columns.Begin());
    SumDown<Sample>(rows, y, source, work, count);
    float* const resized = work + count;
    SumAcross(columns, work, resized);
    const size_t samples = 4 * columns.first.size();
    for (size_t i = 0; i < samples; ++i) destination[i] = RoundedSample<Sample>(resized[i]);
}

// Up to four rows of a resized plane from y on, which go through the lanes as the channels of a picture do.
// `work` has room for eight rows of either plane.
template <class Sample>
void ResizePlaneRows(const platform::ResizeAxis& columns, const platform::ResizeAxis& rows, int32_t y,
                     int32_t nRows, const uint8_t* const* source, uint8_t* destination, size_t stride,
                     float* work) {
    const size_t count = columns.End() - columns.Begin(), width = columns.first.size();
    float* __restrict const planar = work;
    float* __restrict const woven = work + 4 * std::max(count, width);
    for (int32_t k = 0; k < 4; ++k) {
        SumDown<Sample>(rows, y + std::min(k, nRows - 1), source, planar + k * count, count);
    }
#pragma GCC ivdep
    for (size_t i = 0; i < count; ++i) {
        for (size_t k = 0; k < 4; ++k) woven[4 * i + k] = planar[k * count + i];
    }
    SumAcross(columns, woven, planar);
#pragma GCC ivdep
    for (size_t i = 0; i < width; ++i) {
        for (size_t k = 0; k < 4; ++k) woven[k * width + i] = planar[4 * i + k];
    }
    for (int32_t k = 0; k < nRows; ++k) {
        auto* __restrict const row = reinterpret_cast<Sample*>(destination + k * stride);
        for (size_t i = 0; i < width; ++i) row[i] = RoundedSample<Sample>(woven[k * width + i]);
    }
}
