// Several short loops over a part of the row: one long loop runs out of registers.
constexpr int32_t kPart = 256;

inline void RowToHSV(const uint16_t* pixels, int32_t* __restrict hue, int32_t* __restrict saturation,
                     int32_t* __restrict value, int32_t count) {
    alignas(32) int32_t highest[kPart], chroma[kPart], primary[kPart], lean[kPart];
    for (int32_t first = 0; first < count; first += kPart) {
        const int32_t part = std::min(kPart, count - first);
        const PixelWords* const words = AsWords(pixels) + first;
        for (int32_t i = 0; i < part; ++i) {
            const Spread spread = SpreadOf(words[i].Red(), words[i].Green(), words[i].Blue());
            highest[i] = spread.highest;
            chroma[i] = spread.chroma;
            primary[i] = spread.primary;
            lean[i] = spread.lean;
        }
        for (int32_t i = 0; i < part; ++i) hue[first + i] = Hue16(chroma[i], primary[i], lean[i]);
        for (int32_t i = 0; i < part; ++i) {
            saturation[first + i] = Saturation(highest[i], chroma[i]);
            value[first + i] = ValueOfSample(highest[i]);
        }
    }
}

inline void RowFromHSV(const int32_t* hue, const int32_t* saturation, const int32_t* value, uint16_t* pixels,
                       int32_t count) {
    alignas(32) int32_t middle[kPart], lowest[kPart];
    for (int32_t first = 0; first < count; first += kPart) {
        const int32_t part = std::min(kPart, count - first);
        const int32_t *const H = hue + first, *const S = saturation + first, *const V = value + first;
        for (int32_t i = 0; i < part; ++i) middle[i] = MiddleShare(H[i], S[i]);
        for (int32_t i = 0; i < part; ++i) {
            middle[i] = SampleOfValue(Keep(V[i], middle[i]));
            lowest[i] = SampleOfValue(Keep(V[i], S[i]));
        }
        PixelWords* const __restrict words = AsWords(pixels) + first;
        for (int32_t i = 0; i < part; ++i) {
            const RGB rgb = Arrange(H[i], SampleOfValue(V[i]), middle[i], lowest[i]);
            words[i].SetColour(rgb.blue, rgb.green, rgb.red);
        }
    }
}
