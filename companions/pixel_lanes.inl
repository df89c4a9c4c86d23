// One pixel in the four lanes of a vector, for kernels whose neighbouring pixels read from places of their
// own. Intrinsics, since the compiler widens and narrows such vectors one lane at a time.

[[gnu::always_inline]] inline Int4 LoadSamples(const uint16_t* pixel) {
#if PIXORA_SIMD
    return Int4(_mm_cvtepu16_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(pixel))));
#else
    return Int4{pixel[0], pixel[1], pixel[2], pixel[3]};
#endif
}

[[gnu::always_inline]] inline Float4 LoadPixel(const uint16_t* pixel) {
    return __builtin_convertvector(LoadSamples(pixel), Float4);
}

// Rounds lanes, of which none is below 0; above 65535 they count as that.
[[gnu::always_inline]] inline void StorePixel(uint16_t* pixel, Float4 lanes) {
    const Int4 samples = __builtin_convertvector(lanes + 0.5f, Int4);
#if PIXORA_SIMD
    _mm_storel_epi64(reinterpret_cast<__m128i*>(pixel), _mm_packus_epi32(__m128i(samples), __m128i(samples)));
#else
    for (int32_t lane = 0; lane < 4; ++lane)
        pixel[lane] = static_cast<uint16_t>(std::min(samples[lane], 65535));
#endif
}

// Between the pixels `left` and `right` of two rows.
template <Float4 (*kLoad)(const uint16_t*)>
[[gnu::always_inline]] inline Float4 Bilinear(const uint16_t* upper, const uint16_t* lower, int32_t left,
                                              int32_t right, float wayX, float wayY) {
    const Float4 a = kLoad(upper + 4 * left), b = kLoad(upper + 4 * right);
    const Float4 c = kLoad(lower + 4 * left), d = kLoad(lower + 4 * right);
    const Float4 above = a + (b - a) * wayX, below = c + (d - c) * wayX;
    return above + (below - above) * wayY;
}
