// FixHue and AvoidHueShiftEX of mapping_rules.h once more, for AVX2 and a whole strip. Tone, curves, exposure
// and vignettes spend their time on them. Here samples stay 16 bits wide, which the compiler cannot be
// brought to, and that takes a third less time. Follows mapping_strip.inl.

#if PIXORA_SIMD >= 2

using Words [[gnu::vector_size(32)]] = uint16_t;
using WordPairs [[gnu::vector_size(32)]] = uint32_t;

inline Words Least(Words a, Words b) {
    return a < b ? a : b;
}
inline Words Most(Words a, Words b) {
    return a > b ? a : b;
}
inline Words Between(Words value, Words a, Words b) {
    return Most(Least(a, b), Least(Most(a, b), value));
}

// The colours of sixteen pixels, in an order that needs no move between the halves of a register.
struct SixteenPixels {
    Words b, g, r;

    void Load(const uint16_t* pixels) {
        const auto four = [&](int i) {
            return _mm256_loadu_ps(reinterpret_cast<const float*>(pixels) + 8 * i);
        };
        const auto blueGreen = [&](int i) { return __m256i(_mm256_shuffle_ps(four(i), four(i + 1), 0x88)); };
        const auto redAlpha = [&](int i) { return __m256i(_mm256_shuffle_ps(four(i), four(i + 1), 0xdd)); };
        b = Words(LowWords(blueGreen(0), blueGreen(2)));
        g = Words(HighWords(blueGreen(0), blueGreen(2)));
        r = Words(LowWords(redAlpha(0), redAlpha(2)));
    }

    // Alpha stays.
    void Store(uint16_t* pixels) const {
        const auto eight = [&](__m256i blueGreen, __m256i red, __m256i_u* out) {
            out[0] = _mm256_blend_epi16(_mm256_unpacklo_epi32(blueGreen, red), out[0], 0x88);
            out[1] = _mm256_blend_epi16(_mm256_unpackhi_epi32(blueGreen, red), out[1], 0x88);
        };
        auto* const out = reinterpret_cast<__m256i_u*>(pixels);
        eight(LowWords(__m256i(b), __m256i(g)), __m256i(r), out);
        eight(HighWords(__m256i(b), __m256i(g)), _mm256_srli_epi32(__m256i(r), 16), out + 2);
    }

    void Sort(Words& min, Words& mid, Words& max) const {
        min = Least(Least(b, g), r);
        mid = Between(r, b, g);
        max = Most(Most(b, g), r);
    }

    // Other samples in the place of these: the middle one, the largest and the smallest.
    SixteenPixels Mapped(Words mid, Words newMid, Words max, Words newMax, Words newMin) const {
        const auto mapped = [&](Words sample) {
            return sample == mid ? newMid : sample == max ? newMax : newMin;
        };
        return {mapped(b), mapped(g), mapped(r)};
    }

    // One word out of each pair of `a` and of `b`, in turns.
    static __m256i LowWords(__m256i a, __m256i b) {
        return _mm256_blend_epi16(a, _mm256_slli_epi32(b, 16), 0xaa);
    }
    static __m256i HighWords(__m256i a, __m256i b) {
        return _mm256_blend_epi16(_mm256_srli_epi32(a, 16), b, 0xaa);
    }
};

// part * whole / span, rounded half up, where part is at most span. Single precision misses by less than a
// hundredth, and the remainder tells on which side of the half the true quotient lies.
inline WordPairs Share(WordPairs part, WordPairs whole, WordPairs span) {
    const auto real = [&](WordPairs value) { return _mm256_cvtepi32_ps(__m256i(value)); };
    const auto below = WordPairs(_mm256_cvttps_epi32(real(part) * real(whole) / real(span)));
    const auto remainder = Int8(part * whole - below * span);
    return below - WordPairs(remainder + remainder >= Int8(span));  // true is -1
}

inline Words PlacesBetween(Words min, Words mid, Words max, Words newMin, Words newMax) {
    const auto part = WordPairs(mid - min), span = WordPairs(Most(max - min, Words{} + 1));
    const auto whole = WordPairs(Most(newMin, newMax) - Least(newMin, newMax));
    const auto way = Words(Share(part & 65535, whole & 65535, span & 65535) |
                           Share(part >> 16, whole >> 16, span >> 16) << 16);
    return newMax >= newMin ? newMin + way : newMin - way;
}

template <auto kRule, auto kOther>
constexpr bool kIsRule = false;
template <auto kRule>
constexpr bool kIsRule<kRule, kRule> = true;

// A shortcut for ChangeSamples. It declines other rules, and a strip with a sample above nHighest; up to
// there all entries have 16 bits.
template <auto kRule, class Entry>
bool MapKeepingHues(const Entry* table, uint16_t nHighest, const uint16_t* in, uint16_t* out) {
    constexpr bool kWithinTable = kIsRule<kRule, &AvoidHueShiftEX>;
    if (!kWithinTable && !kIsRule<kRule, &FixHue>) return false;

    constexpr int32_t kCount = PixelStrip::kSize / 16;
    SixteenPixels pixels[kCount];
    Words min[kCount], mid[kCount], max[kCount], largest{};
    for (int32_t i = 0; i < kCount; ++i) {
        pixels[i].Load(in + 64 * i);
        pixels[i].Sort(min[i], mid[i], max[i]);
        largest = Most(largest, max[i]);
    }
    if (_mm256_movemask_epi8(__m256i(largest > nHighest))) return false;

    Words newMin[kCount], mappedMid[kCount], newMax[kCount];
    const auto map = [&](const Words* samples, Words* mapped) {
        LookUpWords(table, reinterpret_cast<const uint16_t*>(samples), PixelStrip::kSize,
                    reinterpret_cast<uint16_t*>(mapped));
    };
    map(min, newMin);
    map(max, newMax);
    if (kWithinTable) map(mid, mappedMid);

    for (int32_t i = 0; i < kCount; ++i) {
        Words newMid = PlacesBetween(min[i], mid[i], max[i], newMin[i], newMax[i]);
        if (kWithinTable) newMid = Between(newMid, mid[i], mappedMid[i]);
        pixels[i].Mapped(mid[i], newMid, max[i], newMax[i], newMin[i]).Store(out + 64 * i);
    }
    return true;
}

// KeepHues for sixteen pixels.
template <bool kIfAllMoved>
inline void KeepSixteenHues(const int32_t* blue, const int32_t* green, const int32_t* red, uint16_t* pixels) {
    SixteenPixels from;
    from.Load(pixels);
    const auto& [b, g, r] = from;
    Words min, mid, max;
    from.Sort(min, mid, max);
    const auto inOrder = [&](const int32_t* samples) {
        const auto eight = [&](int32_t i) {
            const auto* const lanes = reinterpret_cast<const __m256i*>(samples + i);
            return _mm256_permute4x64_epi64(_mm256_loadu_si256(lanes), 0xd8);
        };
        return Words(SixteenPixels::LowWords(eight(0), eight(8)));
    };
    const Words newB = inOrder(blue), newG = inOrder(green), newR = inOrder(red);
    const auto mappedFrom = [&](Words sample) { return b == sample ? newB : g == sample ? newG : newR; };
    const Words newMin = mappedFrom(min), newMax = mappedFrom(max);
    const Words mappedMid = newB + newG + newR - newMin - newMax;
    Words newMid = Between(PlacesBetween(min, mid, max, newMin, newMax), mid, mappedMid);
    const auto bAllMoved = (newB != b) & (newG != g) & (newR != r);
    if (kIfAllMoved) newMid = bAllMoved ? newMid : mappedMid;
    from.Mapped(mid, newMid, max, newMax, newMin).Store(pixels);
}

#else

template <auto kRule, class Entry>
bool MapKeepingHues(const Entry*, uint16_t, const uint16_t*, uint16_t*) {
    return false;
}

#endif

// AvoidHueShiftEX for pixels of four samples, which were mapped to other blue, green and red of up to 16
// bits. With kIfAllMoved, it leaves those to their mapped samples of which one stayed where it was.
template <bool kIfAllMoved = false>
void KeepHues(const int32_t* blue, const int32_t* green, const int32_t* red, int32_t count,
              uint16_t* pixels) {
    int32_t i = 0;
#if PIXORA_SIMD >= 2
    for (; i + 16 <= count; i += 16)
        KeepSixteenHues<kIfAllMoved>(blue + i, green + i, red + i, pixels + 4 * i);
#endif
    PixelWords* const __restrict words = AsWords(pixels);
    for (; i < count; ++i) {
        const Bgr from{words[i].Blue(), words[i].Green(), words[i].Red()}, to{blue[i], green[i], red[i]};
        const SortedPixel sorted(from, to);
        const bool bKeeps = !kIfAllMoved || ((from.b != to.b) & (from.g != to.g) & (from.r != to.r));
        const Bgr result = sorted.MappedWithinTable(bKeeps ? sorted.HueKeepingMid() : sorted.mappedMid);
        words[i].SetColour(result.b, result.g, result.r);
    }
}
