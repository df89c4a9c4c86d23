inline void FindTaps(const PictureWindow& source, const ShiftedRun& run, Taps& __restrict taps) {
    const int32_t x = run.x - source.nLeft, y = run.y - source.nTop, stride = source.pixels.nStride;
    const int32_t lastColumn = source.pixels.nWidth - 3, lastRow = source.pixels.nHeight - 3;
    const auto split = [](float shift, float& fraction) {
        constexpr float kFar = 1 << 24;
        shift = shift > -kFar ? shift : -kFar;
        shift = shift < kFar ? shift : kFar;
        int32_t whole = static_cast<int32_t>(shift);
        whole -= static_cast<float>(whole) > shift;
        fraction = shift - static_cast<float>(whole);
        return whole;
    };
    for (int32_t i = 0; i < run.count; ++i) {
        float s, t;
        const int32_t column = x + i + split(run.dx[i], s), row = y + split(run.dy[i], t);
        taps.column[i] = column;
        taps.row[i] = row;
        taps.across[i] = s;
        for (int k = 0; k < 4; ++k) {
            taps.down[k][i] =
                ((kWeights[k][0] * t + kWeights[k][1]) * t + kWeights[k][2]) * t + kWeights[k][3];
        }
        taps.nearest[i] = (t < 0.5f ? stride : 2 * stride) + (s < 0.5f ? 7 : 11);
        // A window ends at the picture's border or leaves room, so this is the border test of the picture.
        taps.cubic[i] = (column >= 1) & (column <= lastColumn) & (row >= 1) & (row <= lastRow);
    }
}

// Two of the channels of 4 x 4 pixels, weighted: the low halves of their words (blue and red) or
// the high ones (green and alpha). Lanes 0 and 2 add up to the first channel, 1 and 3 to the second.
template <bool kHigh>
[[gnu::always_inline]] inline Float4 WeighPixels(const uint16_t* first, ptrdiff_t stride, const Taps& taps,
                                                 int32_t i) {
    Float8 sum;
    for (int k = 0; k < 4; ++k) {
        Uint8 words;
        std::memcpy(&words, first + k * stride, sizeof words);
        words = kHigh ? words >> 16 : words & 65535;
        const Float8 row = __builtin_convertvector(reinterpret_cast<Int8>(words), Float8);
        sum = k == 0 ? row * taps.down[k][i] : sum + row * taps.down[k][i];
    }
    Float8 weights;
    for (int power = 0; power < 4; ++power) {
        const float a = kWeights[0][power], b = kWeights[1][power];
        const float c = kWeights[2][power], d = kWeights[3][power];
        const Float8 factor{a, a, b, b, c, c, d, d};
        weights = power == 0 ? factor : weights * taps.across[i] + factor;
    }
    sum *= weights;
    return __builtin_shufflevector(sum, sum, 0, 1, 2, 3) + __builtin_shufflevector(sum, sum, 4, 5, 6, 7);
}

inline int32_t Rounded(float value, int32_t nBoundary) {
    return std::min(std::max(static_cast<int32_t>(value + 0.5f), 0), nBoundary);
}

uint64_t SamplePixels(const PictureWindow& source, const ShiftedRun& run, uint16_t* pixels) {
    const PixelBuffer from = source.pixels;
    const int32_t count = run.count;
    Taps taps;
    FindTaps(source, run, taps);

    float values[4 * ShiftedRun::kSize];
    uint16_t alpha[ShiftedRun::kSize];
    for (int32_t i = 0; i < count; ++i) {
        Float4 value{};
        if (taps.cubic[i]) [[likely]] {
            const uint16_t* first = from.Row(taps.row[i] - 1) + ptrdiff_t{4} * (taps.column[i] - 1);
            // Of the four rows only the last is not in the cache yet.
            __builtin_prefetch(first + ptrdiff_t{3} * from.nStride + 8 * ShiftedRun::kSize);
            __builtin_prefetch(pixels + 4 * i, 1);
            const Float4 low = WeighPixels<false>(first, from.nStride, taps, i);
            const Float4 high = WeighPixels<true>(first, from.nStride, taps, i);
            value = __builtin_shufflevector(low, high, 0, 4, 1, 5) +
                    __builtin_shufflevector(low, high, 2, 6, 3, 7);
            alpha[i] = first[taps.nearest[i]];
        }
        std::memcpy(values + 4 * i, &value, sizeof value);
    }
    for (int32_t i = 0; i < 4 * count; ++i) pixels[i] = Rounded(values[i], from.nChannelBoundary);

    uint64_t outside = 0;
    for (int32_t i = 0; i < count; ++i) {
        if (taps.cubic[i]) [[likely]] {
            pixels[4 * i + 3] = alpha[i];
        } else {
            outside |= uint64_t{SampleNearBorder(source, run, i, 0, 3, pixels + 4 * i)} << i;
        }
    }
    return outside;
}

uint64_t SampleChannel(const PictureWindow& source, const ShiftedRun& run, int32_t channel,
                       uint16_t* pixels) {
    const PixelBuffer from = source.pixels;
    const int32_t count = run.count;
    Taps taps;
    FindTaps(source, run, taps);

    float halves[4 * ShiftedRun::kSize];
    for (int32_t i = 0; i < count; ++i) {
        Float4 value{};
        if (taps.cubic[i]) [[likely]] {
            const uint16_t* first = from.Row(taps.row[i] - 1) + ptrdiff_t{4} * (taps.column[i] - 1);
            value = channel == 1 ? WeighPixels<true>(first, from.nStride, taps, i)
                                 : WeighPixels<false>(first, from.nStride, taps, i);
        }
        std::memcpy(halves + 4 * i, &value, sizeof value);
    }
    uint16_t samples[ShiftedRun::kSize];
    for (int32_t i = 0; i < count; ++i) {
        const float* lanes = halves + 4 * i;
        const float first = lanes[0] + lanes[2], second = lanes[1] + lanes[3];
        samples[i] = Rounded(channel == 2 ? second : first, from.nChannelBoundary);
    }

    uint64_t outside = 0;
    for (int32_t i = 0; i < count; ++i) {
        if (taps.cubic[i]) [[likely]] {
            pixels[4 * i + channel] = samples[i];
        } else {
            outside |= uint64_t{SampleNearBorder(source, run, i, channel, channel, pixels + 4 * i)} << i;
        }
    }
    return outside;
}
