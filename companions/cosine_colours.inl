// Colours on their way to roots and back, kLanes pixels at a time.

[[gnu::always_inline]] inline Lanes SquareRoots(Lanes x) {
#if PIXORA_SIMD == 3
    return _mm512_maskz_sqrt_ps(kAllLanes, x);
#elif PIXORA_SIMD == 2
    return _mm256_sqrt_ps(x);
#else
    return _mm_sqrt_ps(x);
#endif
}

[[gnu::always_inline]] inline Lanes Size(Lanes x) {
    return Lanes(Words(x) & 0x7fffffff);
}

[[gnu::always_inline]] inline Lanes WithSign(Lanes size, Lanes sign) {
    return Lanes(Words(size) | (Words(sign) & 0x80000000));
}

// Roots keep the sign of light outside sRGB, and so do squares.
[[gnu::always_inline]] inline Lanes Roots(Lanes light) {
    return WithSign(SquareRoots(Size(light) + kOffset) - kOffsetRoot, light);
}

[[gnu::always_inline]] inline Lanes Squares(Lanes roots) {
    const Lanes a = Size(roots) + kOffsetRoot;
    return WithSign(a * a - kOffset, roots);
}

[[gnu::always_inline]] inline Lanes Weighed(const float* weights, const Lanes* colour) {
    return weights[0] * colour[0] + weights[1] * colour[1] + weights[2] * colour[2];
}

[[gnu::always_inline]] inline bool IsAny(SignedWords comparison) {
#if PIXORA_SIMD == 3
    return _mm512_movepi32_mask(__m512i(comparison)) != 0;
#elif PIXORA_SIMD == 2
    return _mm256_movemask_ps(Lanes(comparison)) != 0;
#else
    return _mm_movemask_ps(Lanes(comparison)) != 0;
#endif
}

// Noise that was cut off at black or white has left a mean too far inside; its own energy tells how far.
// Takes the roots of red, green and blue.
[[gnu::always_inline]] inline void Unclip(Lanes* roots, const Lanes* energy) {
    constexpr float kLeastWay = 1e-3f, kLeastStrength = 0.12f, kMostStrength = 2.14f;
    Lanes ways[3];
    SignedWords clipped{};
    for (int32_t c = 0; c < 3; ++c) {
        ways[c] = Most(Least(roots[c], kWhiteRoot - roots[c]), All(kLeastWay));
        clipped |= energy[c] > ways[c] * ways[c] * (0.99f * kLeastStrength);
    }
    if (!IsAny(clipped)) return;
    for (int32_t c = 0; c < 3; ++c) {
        const Lanes strength = Least(energy[c] / (ways[c] * ways[c]), All(kMostStrength));
        const Lanes shift = ways[c] * strength * (Most(strength - kLeastStrength, Lanes{}) * 0.2313f);
        roots[c] += WithSign(shift, roots[c] - kWhiteRoot / 2);
    }
}

[[gnu::always_inline]] inline Lanes Samples(Words words) {
    return __builtin_convertvector(SignedWords(words), Lanes);
}

// Picks words of two vectors by the same pattern in each four of a wide register. 4 is the first of `b`.
template <int... kPattern>
[[gnu::always_inline]] inline Words Picked(Words a, Words b) {
    constexpr int kWords[]{kPattern...};
    const auto pick = [&]<int... kAt>(std::integer_sequence<int, kAt...>) __attribute__((always_inline)) {
        return __builtin_shufflevector(a, b,
                                       (kAt / 4 * 4 + kWords[kAt % 4] % 4 + kWords[kAt % 4] / 4 * kLanes)...);
    };
    return pick(std::make_integer_sequence<int, kLanes>());
}

// Tiles are too narrow for the processor to see by itself which rows come next.
constexpr int32_t kRowsAhead = 2;
template <int kWrite>
[[gnu::always_inline]] inline void Prefetch(const PixelWords* pixels) {
    for (int32_t i = 0; i < 4 * kLanes; i += 8) __builtin_prefetch(pixels + i, kWrite);
}

#if PIXORA_SIMD >= 2
[[gnu::always_inline]] inline __m256i ReadTwoPairs(const PixelWords* pixels) {
    return _mm256_loadu2_m128i(reinterpret_cast<const __m128i_u*>(pixels + 16),
                               reinterpret_cast<const __m128i_u*>(pixels));
}

[[gnu::always_inline]] inline void WriteTwoPairs(__m256i pairs, PixelWords* pixels) {
    _mm256_storeu2_m128i(reinterpret_cast<__m128i_u*>(pixels + 16), reinterpret_cast<__m128i_u*>(pixels),
                         pairs);
}
#endif

// Two pixels of a group of four; a wide register also holds those of every fourth group behind.
[[gnu::always_inline]] inline Words ReadPairs(const PixelWords* pixels) {
#if PIXORA_SIMD == 3
    return Words(
        __builtin_shufflevector(ReadTwoPairs(pixels), ReadTwoPairs(pixels + 32), 0, 1, 2, 3, 4, 5, 6, 7));
#elif PIXORA_SIMD == 2
    return Words(ReadTwoPairs(pixels));
#else
    return Words(_mm_loadu_si128(reinterpret_cast<const __m128i_u*>(pixels)));
#endif
}

[[gnu::always_inline]] inline void WritePairs(Words pairs, PixelWords* pixels) {
#if PIXORA_SIMD == 3
    const auto words = __m512i(pairs);
    WriteTwoPairs(__builtin_shufflevector(words, words, 0, 1, 2, 3), pixels);
    WriteTwoPairs(__builtin_shufflevector(words, words, 4, 5, 6, 7), pixels + 32);
#elif PIXORA_SIMD == 2
    WriteTwoPairs(__m256i(pairs), pixels);
#else
    _mm_storeu_si128(reinterpret_cast<__m128i_u*>(pixels), __m128i(pairs));
#endif
}

// The words of 4 * kLanes pixels, dealt out to the four phases.
struct PhasedPixels {
    Words blueGreen[4], redAlpha[4];

    [[gnu::always_inline]] void Read(const PixelWords* pixels) {
        for (int32_t phase = 0; phase < 4; phase += 2) {
            const Words pairs[] = {ReadPairs(pixels + phase), ReadPairs(pixels + phase + 4),
                                   ReadPairs(pixels + phase + 8), ReadPairs(pixels + phase + 12)};
            const Words a = Picked<0, 1, 4, 5>(pairs[0], pairs[1]),
                        b = Picked<0, 1, 4, 5>(pairs[2], pairs[3]);
            const Words c = Picked<2, 3, 6, 7>(pairs[0], pairs[1]),
                        d = Picked<2, 3, 6, 7>(pairs[2], pairs[3]);
            blueGreen[phase] = Picked<0, 2, 4, 6>(a, b);
            redAlpha[phase] = Picked<1, 3, 5, 7>(a, b);
            blueGreen[phase + 1] = Picked<0, 2, 4, 6>(c, d);
            redAlpha[phase + 1] = Picked<1, 3, 5, 7>(c, d);
        }
    }

    [[gnu::always_inline]] void Write(PixelWords* pixels) const {
        for (int32_t phase = 0; phase < 4; phase += 2) {
            const Words a = Picked<0, 4, 1, 5>(blueGreen[phase], redAlpha[phase]);
            const Words b = Picked<2, 6, 3, 7>(blueGreen[phase], redAlpha[phase]);
            const Words c = Picked<0, 4, 1, 5>(blueGreen[phase + 1], redAlpha[phase + 1]);
            const Words d = Picked<2, 6, 3, 7>(blueGreen[phase + 1], redAlpha[phase + 1]);
            WritePairs(Picked<0, 1, 4, 5>(a, c), pixels + phase);
            WritePairs(Picked<2, 3, 6, 7>(a, c), pixels + phase + 4);
            WritePairs(Picked<0, 1, 4, 5>(b, d), pixels + phase + 8);
            WritePairs(Picked<2, 3, 6, 7>(b, d), pixels + phase + 12);
        }
    }
};
