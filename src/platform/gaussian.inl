// Row maths of a Gaussian blur, the same along rows and across them.

// As wide as a register. Left to itself, the compiler keeps sums in memory or makes no vectors of them.
constexpr int32_t kLanes = PIXORA_SIMD == 3 ? 16 : PIXORA_SIMD == 2 ? 8 : 4;
using Floats [[gnu::vector_size(4 * kLanes)]] = float;
using Ints [[gnu::vector_size(4 * kLanes)]] = int32_t;

inline Floats LoadLanes(const float* samples) {
    Floats lanes;
    std::memcpy(&lanes, samples, sizeof lanes);
    return lanes;
}

inline Ints LoadLanes(const uint16_t* samples) {
#if PIXORA_SIMD == 3
    constexpr __mmask16 kAll = 0xffff;  // without a mask, GCC warns of its own header
    return Ints(
        _mm512_maskz_cvtepu16_epi32(kAll, _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(samples))));
#elif PIXORA_SIMD == 2
    return Ints(_mm256_cvtepu16_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i_u*>(samples))));
#else
    return Ints(_mm_unpacklo_epi16(_mm_loadu_si64(samples), _mm_setzero_si128()));
#endif
}

// Weighs samples around each place: at(k) is the row of samples k steps away. `weights` holds one half of the
// bell, its middle first. Each result goes through finish(); `out` is none of the rows.
//
// Taps go from the smallest weight to the largest one, which keeps rounding errors small.
template <class Out, class At, class Finish>
void WeighNeighbours(Out* out, int32_t samples, const float* weights, int32_t radius, At at, Finish finish) {
    constexpr int32_t kSums = std::max(32, 4 * kLanes);  // they stay in registers while all taps pass
    if (samples < kSums) {
        for (int32_t i = 0; i < samples; ++i) {
            float sum = 0;
            for (int32_t k = radius; k > 0; --k) sum += weights[k] * static_cast<float>(at(-k)[i] + at(k)[i]);
            out[i] = finish(sum + weights[0] * static_cast<float>(at(0)[i]));
        }
        return;
    }
    for (int32_t next = 0; next < samples; next += kSums) {
        const int32_t first = std::min(next, samples - kSums);  // the last ones reach back
        Floats sums[kSums / kLanes] = {};
        for (int32_t k = radius; k > 0; --k) {
            const auto *before = at(-k) + first, *after = at(k) + first;
            for (int32_t i = 0; i < kSums / kLanes; ++i) {
                const auto pair = LoadLanes(before + i * kLanes) + LoadLanes(after + i * kLanes);
                sums[i] += weights[k] * __builtin_convertvector(pair, Floats);
            }
        }
        float results[kSums];
        for (int32_t i = 0; i < kSums / kLanes; ++i) {
            const Floats middle = __builtin_convertvector(LoadLanes(at(0) + first + i * kLanes), Floats);
            const Floats sum = sums[i] + weights[0] * middle;
            std::memcpy(results + i * kLanes, &sum, sizeof sum);
        }
        for (int32_t i = 0; i < kSums; ++i) out[first + i] = finish(results[i]);
    }
}

// Fills a row beyond the ends of a picture with its mirror image; the samples at the ends are not repeated.
// `row` begins at column `left` and ends before `right`; the picture has `width` columns, more than lie
// beyond either end.
void MirrorEnds(float* row, int32_t left, int32_t right, int32_t width) {
    for (int32_t x = left; x < 0; ++x) row[x - left] = row[-x - left];
    for (int32_t x = width; x < right; ++x) row[x - left] = row[2 * (width - 1) - x - left];
}
