// Row maths of a Gaussian blur, the same along rows and across them.

// Not inlined, because the blur would take three times as long.
template <class Sample>
[[gnu::noinline]] void AddPair(float* sums, const Sample* before, const Sample* after, float weight,
                               int32_t count) {
    for (int32_t i = 0; i < count; ++i) sums[i] += weight * static_cast<float>(before[i] + after[i]);
}

// Weighs samples around each place: at(k) is the row of samples k steps away. `weights` holds one half of the
// bell, its middle first. Each result goes through finish().
template <class Out, class At, class Finish>
void WeighNeighbours(Out* out, int32_t samples, const float* weights, int32_t radius, At at, Finish finish) {
    constexpr int32_t kBlock = 256;
    for (int32_t first = 0; first < samples; first += kBlock) {
        const int32_t count = std::min(kBlock, samples - first);
        float sums[kBlock] = {};
        // From the smallest weight to the largest one, which keeps rounding errors small.
        for (int32_t k = radius; k > 0; --k) {
            AddPair(sums, at(-k) + first, at(k) + first, weights[k], count);
        }
        const auto* middle = at(0) + first;
        for (int32_t i = 0; i < count; ++i) {
            out[first + i] = finish(sums[i] + weights[0] * static_cast<float>(middle[i]));
        }
    }
}

// Fills a row beyond the ends of a picture with its mirror image; the samples at the ends are not repeated.
// `row` begins at column `left` and ends before `right`; the picture has `width` columns.
void MirrorEnds(float* row, int32_t left, int32_t right, int32_t width) {
    for (int32_t x = left; x < 0; ++x) row[x - left] = row[-x - left];
    for (int32_t x = width; x < right; ++x) row[x - left] = row[2 * (width - 1) - x - left];
}
