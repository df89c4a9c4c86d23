// Strips of blocks, as many side by side as a register has lanes.

constexpr int32_t kLanes = PIXORA_SIMD == 3 ? 16 : PIXORA_SIMD == 2 ? 8 : 4;
using Lanes [[gnu::vector_size(4 * kLanes)]] = float;
using Words [[gnu::vector_size(4 * kLanes)]] = uint32_t;
using SignedWords [[gnu::vector_size(4 * kLanes)]] = int32_t;

[[gnu::always_inline]] inline Lanes Load(const float* from) {
    Lanes lanes;
    std::memcpy(&lanes, from, sizeof lanes);
    return lanes;
}

[[gnu::always_inline]] inline void Store(float* to, Lanes lanes) {
    std::memcpy(to, &lanes, sizeof lanes);
}

[[gnu::always_inline]] inline Lanes All(float value) {
    return Lanes{} + value;
}

#if PIXORA_SIMD == 3
constexpr __mmask16 kAllLanes = 0xffff;  // without a mask, GCC warns of its own header
#endif

// Intrinsics, where the compiler would compare and choose.
[[gnu::always_inline]] inline Lanes Least(Lanes a, Lanes b) {
#if PIXORA_SIMD == 3
    return _mm512_maskz_min_ps(kAllLanes, a, b);
#elif PIXORA_SIMD == 2
    return _mm256_min_ps(a, b);
#else
    return _mm_min_ps(a, b);
#endif
}

[[gnu::always_inline]] inline Lanes Most(Lanes a, Lanes b) {
#if PIXORA_SIMD == 3
    return _mm512_maskz_max_ps(kAllLanes, a, b);
#elif PIXORA_SIMD == 2
    return _mm256_max_ps(a, b);
#else
    return _mm_max_ps(a, b);
#endif
}

// The cosine transform of eight values. Forward and back together multiply by 8.
constexpr float kCos1 = 0.98078528f, kSin1 = 0.19509032f, kCos3 = 0.83146961f, kSin3 = 0.55557023f;
constexpr float kRoot2 = 1.41421356f, kBig = 1.30656296f, kSmall = 0.54119610f;

[[gnu::always_inline]] inline void Forward(Lanes* x) {
    const Lanes s0 = x[0] + x[7], s1 = x[1] + x[6], s2 = x[2] + x[5], s3 = x[3] + x[4];
    const Lanes d0 = x[0] - x[7], d1 = x[1] - x[6], d2 = x[2] - x[5], d3 = x[3] - x[4];
    const Lanes e0 = s0 + s3, e1 = s1 + s2, f0 = s0 - s3, f1 = s1 - s2;
    const Lanes a = d0 * kCos3 - d3 * kSin3, b = d0 * kSin3 + d3 * kCos3;
    const Lanes c = d1 * kCos1 - d2 * kSin1, d = d1 * kSin1 + d2 * kCos1;
    const Lanes ad = a + d, bc = b + c;
    x[0] = e0 + e1, x[4] = e0 - e1;
    x[2] = f0 * kBig + f1 * kSmall, x[6] = f0 * kSmall - f1 * kBig;
    x[1] = ad + bc, x[7] = ad - bc;
    x[3] = (a - d) * kRoot2, x[5] = (b - c) * kRoot2;
}

// Blocks fade in straight lines towards their rims, so that those that overlap continue a slope. With the
// same weight everywhere they would leave steps of two pixels in it.
constexpr float kFade[4] = {0.25f, 0.75f, 1.25f, 1.75f};

[[gnu::always_inline]] inline void Back(Lanes* x) {
    const Lanes p = x[0] + x[4], q = x[0] - x[4];
    const Lanes f0 = x[2] * kBig + x[6] * kSmall, f1 = x[2] * kSmall - x[6] * kBig;
    const Lanes s0 = p + f0, s3 = p - f0, s1 = q + f1, s2 = q - f1;
    const Lanes ad = x[1] + x[7], bc = x[1] - x[7], r3 = x[3] * kRoot2, r5 = x[5] * kRoot2;
    const Lanes a = ad + r3, d = ad - r3, b = bc + r5, c = bc - r5;
    const Lanes d0 = a * kCos3 + b * kSin3, d3 = b * kCos3 - a * kSin3;
    const Lanes d1 = c * kCos1 + d * kSin1, d2 = d * kCos1 - c * kSin1;
    x[0] = s0 + d0, x[7] = s0 - d0, x[1] = s1 + d1, x[6] = s1 - d1;
    x[2] = s2 + d2, x[5] = s2 - d2, x[3] = s3 + d3, x[4] = s3 - d3;
    for (int32_t i = 0; i < 4; ++i) x[i] *= kFade[i], x[7 - i] *= kFade[i];
}

// Eight rows, transformed down their columns a few lanes ahead of the blocks, so that all stays in the
// nearest cache.
template <int32_t kWidth>
class Strip {
public:
    template <int32_t kRows>
    Strip(Ring<PhasedRow<kWidth>, kRows>& rows, int32_t top, StripMemory<kWidth>& memory) : m_memory(memory) {
        for (int32_t y = 0; y < 8; ++y) m_rows[y] = &rows[top + y];
    }

    void TransformColumns(int32_t plane, int32_t lane) const {
        for (int32_t phase = 0; phase < 4; ++phase) {
            Lanes x[8];
            for (int32_t y = 0; y < 8; ++y) x[y] = Load(&m_rows[y]->at[plane][phase][lane]);
            Forward(x);
            for (int32_t v = 0; v < 8; ++v) Store(&m_memory.columns[plane][v][phase][lane], x[v]);
        }
    }

    // Row v of the transforms of blocks that begin at column `first` of each four.
    [[gnu::always_inline]] void TransformRow(int32_t plane, int32_t v, int32_t first, int32_t lane,
                                             Lanes* x) const {
        for (int32_t u = 0; u < 8; ++u)
            x[u] = Load(&m_memory.columns[plane][v][(first + u) & 3][lane + ((first + u) >> 2)]);
        Forward(x);
    }

    // Adds what goes from these rows to `removed`. means[plane][n] goes from the mean of block n; without
    // them all means stay.
    template <bool kWeighted>
    void Shrink(const Shrinkage& shrinkage, LaneSpan blocks, const float (*means)[kWidth],
                Ring<PhasedRow<kWidth>>& removed, int32_t top) const {
        const int32_t first = FirstColumn(top);
        const int32_t nPlanes = shrinkage.bColour && HasColour(top) ? 3 : 1;
        for (int32_t plane = 0; plane < nPlanes; ++plane) TransformColumns(plane, blocks.from);
        for (int32_t lane = blocks.from; lane < blocks.to; lane += kLanes) {
            for (int32_t plane = 0; plane < nPlanes; ++plane) TransformColumns(plane, lane + kLanes);
            Lanes luminance[64];
            ShrinkBlocks<kWeighted, 0, 1>(shrinkage.luminance, shrinkage.weight, first, lane, means,
                                          luminance);
            if (nPlanes > 1)
                ShrinkBlocks<kWeighted, 1, 2>(shrinkage.colour, shrinkage.weight, first, lane, means,
                                              luminance);
            for (int32_t plane = 0; plane < nPlanes; ++plane) RemoveColumns(plane, lane, removed, top);
        }
    }

private:
    // Shrinks planes together, by the sum of their energies. Colour also stays where luminance does.
    template <bool kWeighted, int32_t kFirst, int32_t kCount>
    [[gnu::always_inline]] void ShrinkBlocks(const Curves& curves, const float* weight, int32_t first,
                                             int32_t lane, const float (*means)[kWidth],
                                             Lanes* luminance) const {
        Lanes x[kCount][64], across[80];  // `across` sums the energies of three neighbours in a row
        for (int32_t u = 0; u < 8; ++u) across[u] = across[72 + u] = Lanes{};
        for (int32_t v = 0; v < 8; ++v) {
            Lanes e[8];
            for (int32_t plane = 0; plane < kCount; ++plane) {
                Lanes* const row = x[plane] + 8 * v;
                TransformRow(kFirst + plane, v, first, lane, row);
                for (int32_t u = 0; u < 8; ++u) e[u] = plane ? e[u] + row[u] * row[u] : row[u] * row[u];
            }
            if (kWeighted) {
                for (int32_t u = 0; u < 8; ++u) e[u] *= weight[8 * v + u];
            }
            if (v == 0) e[0] = Lanes{};  // the mean is no texture
            Lanes* const sums = across + 8 * (v + 1);
            sums[0] = e[0] + e[1], sums[7] = e[6] + e[7];
            for (int32_t u = 1; u < 7; ++u) sums[u] = e[u - 1] + e[u + 1] + e[u];
        }
        for (int32_t v = 0; v < 8; ++v) {
            const Lanes most[] = {All(curves.most[v / 4]), All(curves.most[1])};
            const Lanes start[] = {All(curves.start[v / 4]), All(curves.start[1])};
            for (int32_t u = 0; u < 8; ++u) {
                const int32_t k = 8 * v + u;
                Lanes energy = across[k + 8] + across[k] + across[k + 16];
                if (kFirst == 0)
                    luminance[k] = energy;
                else
                    energy += luminance[k] * curves.luminance;
                const Lanes share = Least(Most(start[u / 4] - energy * curves.fall[k], Lanes{}), most[u / 4]);
                for (int32_t plane = 0; plane < kCount; ++plane) x[plane][k] *= share;
            }
            for (int32_t plane = 0; plane < kCount; ++plane) {
                Lanes* const row = x[plane] + 8 * v;
                if (v == 0) row[0] = means ? Load(&means[kFirst + plane][lane]) : Lanes{};
                Back(row);
                // The right half of each block lies over the left half of the next.
                for (int32_t u = 0; u < 4; ++u) {
                    const int32_t phase = (first + u) & 3, at = lane + ((first + u) >> 2);
                    Store(&m_memory.leftHalves[kFirst + plane][v][phase][at], row[u]);
                    Store(&m_memory.rightHalves[kFirst + plane][v][phase][at + 1], row[u + 4]);
                }
            }
        }
    }

    void RemoveColumns(int32_t plane, int32_t lane, Ring<PhasedRow<kWidth>>& removed, int32_t top) const {
        for (int32_t phase = 0; phase < 4; ++phase) {
            Lanes x[8];
            for (int32_t v = 0; v < 8; ++v)
                x[v] = Load(&m_memory.leftHalves[plane][v][phase][lane]) +
                       Load(&m_memory.rightHalves[plane][v][phase][lane]);
            Back(x);
            for (int32_t y = 0; y < 8; ++y) {
                float* const row = &removed[top + y].at[plane][phase][lane];
                Store(row, Load(row) + x[y]);
            }
        }
    }

    const PhasedRow<kWidth>* m_rows[8];
    StripMemory<kWidth>& m_memory;
};
