// Results are made in groups of four lanes: the channels of one pixel, or one channel of four pixels.
constexpr int32_t kGroups = PIXORA_SIMD == 2 ? 2 : 1;
using Floats [[gnu::vector_size(16 * kGroups)]] = float;
using Ints [[gnu::vector_size(16 * kGroups)]] = int32_t;
using Samples [[gnu::vector_size(16 * kGroups)]] = uint16_t;
using Pixels [[gnu::vector_size(16 * kGroups)]] = uint64_t;

template <class Vector>
[[gnu::always_inline]] inline Vector Load(const void* from) {
    Vector vector;
    std::memcpy(&vector, from, sizeof vector);
    return vector;
}

// Pixels 0 and 2 of a vector, or 1 and 3.
template <bool kOdd>
[[gnu::always_inline]] inline Floats Widened(Pixels pixels) {
    constexpr int a = 4 * kOdd;
#if PIXORA_SIMD == 2
    constexpr int b = a + 8;
    const Samples wide =
        __builtin_shufflevector(Samples(pixels), Samples{}, a, a + 16, a + 1, a + 17, a + 2, a + 18, a + 3,
                                a + 19, b, b + 16, b + 1, b + 17, b + 2, b + 18, b + 3, b + 19);
#else
    const Samples wide = __builtin_shufflevector(Samples(pixels), Samples{}, a, a + 8, a + 1, a + 9, a + 2,
                                                 a + 10, a + 3, a + 11);
#endif
    return __builtin_convertvector(Ints(wide), Floats);
}

// What a group is made of: Read gives two or four columns of one of its rows, the others spread weights over
// the lanes. Intrinsics, since the compiler makes those of single lanes.
struct PixelGroups {
    static constexpr int32_t kPixels = 1;

    [[gnu::always_inline]] static Pixels Read(const Taps& taps, int32_t i, ptrdiff_t offset) {
        return Load<Pixels>(taps.first[i] + offset);
    }
    [[gnu::always_inline]] static float OfOneGroup(const float* weights) { return *weights; }
    [[gnu::always_inline]] static auto OfEachGroup(const float* weights) {
#if PIXORA_SIMD == 2
        const auto two = __m256(_mm256_set1_pd(Load<double>(weights)));
        return _mm256_permutevar_ps(two, _mm256_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1));
#else
        return *weights;
#endif
    }
};

// One sample of each pixel from the second vector, the others from the first.
template <int kSample, size_t... I>
[[gnu::always_inline]] inline Samples WithSample(Samples joined, Samples pixels, std::index_sequence<I...>) {
    return __builtin_shufflevector(joined, pixels, (I % 4 == kSample ? sizeof...(I) + I : I)...);
}

// One channel of four pixels takes the place of a pixel's four channels.
template <int32_t kChannel>
struct ChannelGroups {
    static constexpr int32_t kPixels = 4;

    [[gnu::always_inline]] static Pixels Read(const Taps& taps, int32_t i, ptrdiff_t offset) {
        const auto moved = [&](int lane) __attribute__((always_inline)) {
            const auto pixels = Load<Pixels>(taps.first[i + lane] + offset);
            const int shift = 16 * (lane - kChannel);
            return Samples(shift < 0 ? pixels >> -shift : pixels << shift);
        };
        constexpr std::make_index_sequence<8 * kGroups> kAll;
        const Samples two = WithSample<1>(moved(0), moved(1), kAll);
        return Pixels(WithSample<3>(WithSample<2>(two, moved(2), kAll), moved(3), kAll));
    }
    [[gnu::always_inline]] static Floats OfOneGroup(const float* weights) {
#if PIXORA_SIMD == 2
        return _mm256_broadcast_ps(reinterpret_cast<const __m128*>(weights));
#else
        return Load<Floats>(weights);
#endif
    }
    [[gnu::always_inline]] static Floats OfEachGroup(const float* weights) {
        return Load<Floats>(weights);
    }
};

// Sums down, then across, for one vector of groups. The order of the sums decides the last bit.
template <class Groups>
[[gnu::always_inline]] inline void Weigh(const Taps& taps, int32_t i, ptrdiff_t stride, float* values) {
    // A half is all four columns of one of two groups, or two columns of the only one.
    Floats even[2], odd[2];
    for (int half = 0; half < 2; ++half) {
        const int32_t pixel = kGroups == 2 ? i + half * Groups::kPixels : i,
                      column = kGroups == 2 ? 0 : 2 * half;
        for (int k = 0; k < 4; ++k) {
            const Pixels row = Groups::Read(taps, pixel, k * stride + 4 * column);
            const auto weight = Groups::OfOneGroup(taps.down[k] + pixel);
            const Floats a = Widened<false>(row) * weight, b = Widened<true>(row) * weight;
            even[half] = k == 0 ? a : even[half] + a;
            odd[half] = k == 0 ? b : odd[half] + b;
        }
    }
    const auto across = [&](const Floats(&halves)[2], int column) {
#if PIXORA_SIMD == 2
        const Floats left = __builtin_shufflevector(halves[0], halves[1], 0, 1, 2, 3, 8, 9, 10, 11);
        const Floats right = __builtin_shufflevector(halves[0], halves[1], 4, 5, 6, 7, 12, 13, 14, 15);
#else
        const Floats left = halves[0], right = halves[1];
#endif
        return left * Groups::OfEachGroup(taps.across[column] + i) +
               right * Groups::OfEachGroup(taps.across[column + 2] + i);
    };
    const Floats sum = across(even, 0) + across(odd, 1);
    std::memcpy(values, &sum, sizeof sum);
}

// Of the four neighbours, for a tension of 0.5.
[[gnu::always_inline]] inline void SetWeights(float t, float (&weights)[4][kStrip], int32_t i) {
    constexpr float kSlope = 0.25f;
    weights[0][i] = ((2 * kSlope - kSlope * t) * t - kSlope) * t;
    weights[1][i] = ((2 - kSlope) * t + (kSlope - 3)) * t * t + 1;
    weights[2][i] = (((kSlope - 2) * t + (3 - 2 * kSlope)) * t + kSlope) * t;
    weights[3][i] = (kSlope * t - kSlope) * t * t;
}

// The whole part of a shift. One that is wild or no number leaves every picture.
[[gnu::always_inline]] inline int32_t WholePart(float shift, float& fraction) {
    constexpr float kFar = 1 << 30;
    shift = std::abs(shift) < kFar ? shift : -kFar;
    const float whole = std::floor(shift);
    fraction = shift - whole;
    return static_cast<int32_t>(whole);
}

inline void FindTaps(const PictureWindow& source, const ShiftedStrip& strip, Taps& __restrict taps) {
    const PixelBuffer from = source.pixels;
    const uint32_t x = strip.x - source.nLeft - 1, y = strip.y - source.nTop - 1;
    const uint32_t nColumns = std::max(from.nWidth - 3, 0), nRows = std::max(from.nHeight - 3, 0);
    const int32_t count = strip.count, filled = (count + 7) / 8 * 8;
    uint32_t columns[kStrip], rows[kStrip];
    float s[kStrip], t[kStrip];
    int32_t nCubic = 0;
    for (int32_t i = 0; i < count; ++i) {
        const uint32_t column = x + i + WholePart(strip.dx[i], s[i]), row = y + WholePart(strip.dy[i], t[i]);
        // A window ends at the picture's border or leaves room, so this is the border test of the picture.
        taps.cubic[i] = (column < nColumns) & (row < nRows);
        nCubic += taps.cubic[i];
        columns[i] = std::min(column, nColumns - 1);
        rows[i] = std::min(row, nRows - 1);
    }
    taps.nCubic = nCubic;
    if (nCubic == 0) return;
    for (int32_t i = count; i < filled; ++i) s[i] = t[i] = columns[i] = rows[i] = 0;
    for (int32_t i = 0; i < filled; ++i) {
        SetWeights(s[i], taps.across, i);
        SetWeights(t[i], taps.down, i);
        taps.nearest[i] = (t[i] < 0.5f ? from.nStride : 2 * from.nStride) + (s[i] < 0.5f ? 7 : 11);
    }
    for (int32_t i = 0; i < filled; ++i)
        taps.first[i] =
            from.pBuffer + (size_t{rows[i]} * static_cast<uint32_t>(from.nStride) + 4 * columns[i]);
}

inline void Round(const float* values, int32_t count, int32_t nBoundary, uint16_t* __restrict samples) {
    for (int32_t i = 0; i < count; ++i)
        samples[i] = std::min(std::max(static_cast<int32_t>(values[i] + 0.5f), 0), nBoundary);
}

// Where the cubic kernel has no room. Writes the samples whose bits are set.
template <uint32_t kSamples>
uint64_t SampleBorder(const PictureWindow& source, const ShiftedStrip& strip, const Taps& taps,
                      uint16_t* pixels) {
    if (taps.nCubic == strip.count) return 0;
    const PixelBuffer from = source.pixels;
    const auto within = [](double position, int32_t size) {
        return position > 0 ? std::min(position, size - 1.0) : 0.0;
    };
    uint64_t outside = 0;
    for (int32_t i = 0; i < strip.count; ++i) {
        if (taps.cubic[i]) continue;
        const double x = strip.x + i + static_cast<double>(strip.dx[i]),
                     y = strip.y + static_cast<double>(strip.dy[i]);
        const double column = within(x - source.nLeft, from.nWidth),
                     row = within(y - source.nTop, from.nHeight);
        const Uint4 value =
            detail::Bilinear<Uint4>(from.pBuffer, from.nWidth, from.nHeight, 4, from.nStride, column, row) >>
            16;
        uint16_t* const pixel = pixels + 4 * i;
        for (int c = 0; c < 3; ++c) {
            if (kSamples >> c & 1) pixel[c] = std::min<uint32_t>(value[c], from.nChannelBoundary);
        }
        if (kSamples >> 3)
            pixel[3] = from.At(static_cast<int32_t>(column + 0.5), static_cast<int32_t>(row + 0.5))[3];
        outside |= uint64_t{!detail::IsInside(source.nPictureWidth, source.nPictureHeight, x, y)} << i;
    }
    return outside;
}

// The next row of the output will read one row further down, wherever this one goes.
[[gnu::always_inline]] inline void Prefetch(const Taps& taps, int32_t i, ptrdiff_t stride, uint16_t* pixels) {
    __builtin_prefetch(taps.first[i] + 4 * stride);
    __builtin_prefetch(pixels + 4 * i, 1);
}

inline void CopyAlpha(const Taps& taps, int32_t count, uint16_t* pixels) {
    for (int32_t i = 0; i < count; ++i) pixels[4 * i + 3] = taps.first[i][taps.nearest[i]];
}

uint64_t SamplePixels(const PictureWindow& source, const ShiftedStrip& strip, uint16_t* pixels) {
    Taps taps;
    FindTaps(source, strip, taps);
    const int32_t count = taps.nCubic ? strip.count : 0;
    const ptrdiff_t stride = source.pixels.nStride;
    float values[4 * kStrip];
    for (int32_t i = 0; i < count; i += kGroups) {
        Prefetch(taps, i, stride, pixels);
        Weigh<PixelGroups>(taps, i, stride, values + 4 * i);
    }
    Round(values, 4 * count, source.pixels.nChannelBoundary, pixels);
    CopyAlpha(taps, count, pixels);
    return SampleBorder<0b1111>(source, strip, taps, pixels);
}

template <int32_t kChannel>
uint64_t SampleChannel(const PictureWindow& source, const ShiftedStrip& strip, uint16_t* pixels) {
    Taps taps;
    FindTaps(source, strip, taps);
    const int32_t count = taps.nCubic ? strip.count : 0;
    const ptrdiff_t stride = source.pixels.nStride;
    float values[kStrip];
    for (int32_t i = 0; i < count; i += 4 * kGroups) {
        Prefetch(taps, i, stride, pixels);
        Weigh<ChannelGroups<kChannel>>(taps, i, stride, values + i);
    }
    uint16_t samples[kStrip];
    Round(values, count, source.pixels.nChannelBoundary, samples);
    for (int32_t i = 0; i < count; ++i) pixels[4 * i + kChannel] = samples[i];
    if (kChannel == 1) CopyAlpha(taps, count, pixels);
    return SampleBorder < kChannel == 1 ? 0b1010 : 1 << kChannel > (source, strip, taps, pixels);
}
