// Whole pixels are made one or two at a time.
constexpr int32_t kPixels = PIXORA_SIMD >= 2 ? 2 : 1;
using Floats [[gnu::vector_size(16 * kPixels)]] = float;
using Ints [[gnu::vector_size(16 * kPixels)]] = int32_t;
using Samples [[gnu::vector_size(16 * kPixels)]] = uint16_t;
using Pixels [[gnu::vector_size(16 * kPixels)]] = uint64_t;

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
#if PIXORA_SIMD >= 2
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

// The weights of the pixels from i on, each for all lanes of its pixel. An intrinsic, since the compiler
// makes those of single lanes.
[[gnu::always_inline]] inline auto OfEachPixel(const float* weights) {
#if PIXORA_SIMD >= 2
    const auto two = __m256(_mm256_set1_pd(Load<double>(weights)));
    return _mm256_permutevar_ps(two, _mm256_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1));
#else
    return *weights;
#endif
}

// Sums down, then across, for one pixel or two. The order of the sums decides the last bit.
[[gnu::always_inline]] inline void Weigh(const Taps& taps, int32_t i, ptrdiff_t stride, float* values) {
    // A half is all four columns of one of two pixels, or two columns of the only one.
    Floats even[2], odd[2];
    for (int half = 0; half < 2; ++half) {
        const int32_t pixel = kPixels == 2 ? i + half : i, column = kPixels == 2 ? 0 : 2 * half;
        for (int k = 0; k < 4; ++k) {
            const auto row = Load<Pixels>(taps.first[pixel] + k * stride + 4 * column);
            const float weight = taps.down[k][pixel];
            const Floats a = Widened<false>(row) * weight, b = Widened<true>(row) * weight;
            even[half] = k == 0 ? a : even[half] + a;
            odd[half] = k == 0 ? b : odd[half] + b;
        }
    }
    const auto across = [&](const Floats(&halves)[2], int column) {
#if PIXORA_SIMD >= 2
        const Floats left = __builtin_shufflevector(halves[0], halves[1], 0, 1, 2, 3, 8, 9, 10, 11);
        const Floats right = __builtin_shufflevector(halves[0], halves[1], 4, 5, 6, 7, 12, 13, 14, 15);
#else
        const Floats left = halves[0], right = halves[1];
#endif
        return left * OfEachPixel(taps.across[column] + i) + right * OfEachPixel(taps.across[column + 2] + i);
    };
    const Floats sum = across(even, 0) + across(odd, 1);
    std::memcpy(values, &sum, sizeof sum);
}

// Of the four neighbours, for a tension of 0.5.
[[gnu::always_inline]] inline void SetWeights(float t, float (&weights)[4]) {
    constexpr float kSlope = 0.25f;
    weights[0] = ((2 * kSlope - kSlope * t) * t - kSlope) * t;
    weights[1] = ((2 - kSlope) * t + (kSlope - 3)) * t * t + 1;
    weights[2] = (((kSlope - 2) * t + (3 - 2 * kSlope)) * t + kSlope) * t;
    weights[3] = (kSlope * t - kSlope) * t * t;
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
        float across[4], down[4];
        SetWeights(s[i], across);
        SetWeights(t[i], down);
        for (int k = 0; k < 4; ++k) {
            taps.across[k][i] = across[k];
            taps.down[k][i] = down[k];
        }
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

// Where the cubic kernel has no room.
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
        for (int c = 0; c < 3; ++c) pixel[c] = std::min<uint32_t>(value[c], from.nChannelBoundary);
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
    for (int32_t i = 0; i < count; i += kPixels) {
        Prefetch(taps, i, stride, pixels);
        Weigh(taps, i, stride, values + 4 * i);
    }
    Round(values, 4 * count, source.pixels.nChannelBoundary, pixels);
    CopyAlpha(taps, count, pixels);
    return SampleBorder(source, strip, taps, pixels);
}

// ---- Colours that are read at places of their own ----

// Behind a lens, neighbours nearly always read neighbours. So each colour is taken out of its pixels once,
// and then sampled for a register full of them at a time.
constexpr int32_t kLanes = PIXORA_SIMD == 3 ? 16 : 8, kWindowWidth = 88 + kLanes, kWindowHeight = 16;

// Where a strip reads one of its colours.
struct ColourTaps {
    int32_t columns[kStrip], rows[kStrip];         // of the first of the 4 x 4 pixels
    float s[kStrip + kLanes], t[kStrip + kLanes];  // the way on from the second one
    MVRECT rect;                                   // around all of them

    ColourTaps(const PictureWindow& source, const ShiftedStrip& strip) {
        const int32_t x = strip.x - source.nLeft - 1, y = strip.y - source.nTop - 1, count = strip.count;
        for (int32_t i = 0; i < count; ++i) {
            columns[i] = x + i + WholePart(strip.dx[i], s[i]);
            rows[i] = y + WholePart(strip.dy[i], t[i]);
        }
        std::fill_n(s + count, kLanes, 0.0f);
        std::fill_n(t + count, kLanes, 0.0f);

        // Nearly all lie between the two at the ends, and seeing that is quicker than finding the outermost.
        const auto [left, right] = std::minmax(columns[0], columns[count - 1]);
        const auto [top, bottom] = std::minmax(rows[0], rows[count - 1]);
        rect = {left, top, right + 4, bottom + 4};
        int32_t beyond = 0;
        for (int32_t i = 0; i < count; ++i)
            beyond |= (columns[i] < left) | (columns[i] > right) | (rows[i] < top) | (rows[i] > bottom);
        for (int32_t i = 0; beyond && i < count; ++i)
            rect = Union(rect, {columns[i], rows[i], columns[i] + 4, rows[i] + 4});
    }
};

// As Weigh, for one colour of kLanes pixels that are read side by side.
[[gnu::always_inline]] inline void WeighColour(const float* first, const float* s, const float* t,
                                               float* __restrict values) {
    for (int32_t i = 0; i < kLanes; ++i) {
        float across[4], down[4], sums[4];
        SetWeights(s[i], across);
        SetWeights(t[i], down);
        for (int column = 0; column < 4; ++column) {
            const float* const top = first + i + column;
            sums[column] = top[0] * down[0] + top[kWindowWidth] * down[1] + top[2 * kWindowWidth] * down[2] +
                           top[3 * kWindowWidth] * down[3];
        }
        values[i] = (sums[0] * across[0] + sums[2] * across[2]) + (sums[1] * across[1] + sums[3] * across[3]);
    }
}

// How many of the next kLanes pixels read side by side: up to the first end.
[[gnu::always_inline]] inline int32_t CountNeighbours(const uint8_t* ends) {
    for (int32_t i = 0; i < kLanes; i += 8) {
        if (const auto eight = Load<uint64_t>(ends + i)) return i + std::countr_zero(eight) / 8 + 1;
    }
    return kLanes;
}

inline void SampleColour(const PixelBuffer& from, const ColourTaps& taps, int32_t count, int32_t colour,
                         float* values) {
    int32_t starts[kStrip];  // of each pixel's taps in the window, less its place in the strip
    for (int32_t i = 0; i < count; ++i)
        starts[i] = (taps.rows[i] - taps.rect.top) * kWindowWidth + taps.columns[i] - taps.rect.left - i;

    alignas(32) float window[kWindowHeight][kWindowWidth];
    const int32_t width = taps.rect.Width(), height = taps.rect.Height();
    for (int32_t y = 0; y < height; ++y) {
        const PixelWords* const words = AsWords(from.At(taps.rect.left, taps.rect.top + y) + colour);
        for (int32_t x = 0; x < width; ++x) window[y][x] = static_cast<float>(words[x].Blue());
        std::fill_n(window[y] + width, kLanes, 0.0f);
    }

    uint8_t ends[kStrip + kLanes]{};  // whether the next pixel reads elsewhere than beside this one
    for (int32_t i = 0; i < count - 1; ++i) ends[i] = starts[i + 1] != starts[i];
    for (int32_t i = 0; i < count;) {
        WeighColour(window[0] + starts[i] + i, taps.s + i, taps.t + i, values + i);
        i += CountNeighbours(ends + i);
    }
}

inline void FindAlpha(const PixelBuffer& from, const ColourTaps& taps, int32_t count, int32_t* alpha) {
    const uint16_t* const first = from.At(taps.rect.left, taps.rect.top) + 3;
    int32_t nearest[kStrip];
    for (int32_t i = 0; i < count; ++i) {
        const int32_t column = taps.columns[i] - taps.rect.left + (taps.s[i] < 0.5f ? 1 : 2),
                      row = taps.rows[i] - taps.rect.top + (taps.t[i] < 0.5f ? 1 : 2);
        nearest[i] = row * from.nStride + 4 * column;
    }
    for (int32_t i = 0; i < count; ++i) alpha[i] = first[nearest[i]];
}

uint64_t SampleColours(const PictureWindow& source, const ShiftedStrip (&strips)[3], uint16_t* pixels) {
    const PixelBuffer from = source.pixels;
    const int32_t count = strips[0].count;
    const ColourTaps taps[]{{source, strips[0]}, {source, strips[1]}, {source, strips[2]}};
    const bool bNear = std::ranges::all_of(taps, [&](const ColourTaps& colour) {
        return Contains(from.Rect(), colour.rect) && colour.rect.Width() <= kWindowWidth - kLanes &&
               colour.rect.Height() <= kWindowHeight;
    });
    if (!bNear) {
        uint16_t blue[4 * kStrip], red[4 * kStrip];
        SamplePixels(source, strips[0], blue);
        SamplePixels(source, strips[2], red);
        const uint64_t outside = SamplePixels(source, strips[1], pixels);
        for (int32_t i = 0; i < 4 * count; i += 4) {
            pixels[i] = blue[i];
            pixels[i + 2] = red[i + 2];
        }
        return outside;
    }

    float colours[3][kStrip + kLanes];
    int32_t alpha[kStrip];
    for (int c = 0; c < 3; ++c) SampleColour(from, taps[c], count, c, colours[c]);
    FindAlpha(from, taps[1], count, alpha);
    const auto rounded = [&](float value) {
        return std::min(std::max(static_cast<int32_t>(value + 0.5f), 0), from.nChannelBoundary);
    };
    PixelWords* const __restrict words = AsWords(pixels);
    for (int32_t i = 0; i < count; ++i) {
        words[i].blueGreen = rounded(colours[0][i]) | rounded(colours[1][i]) << 16;
        words[i].redAlpha = rounded(colours[2][i]) | alpha[i] << 16;
    }
    return 0;
}
