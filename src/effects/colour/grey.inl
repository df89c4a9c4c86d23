// The steps that black and white shares with the tint.

// In 1/32768.
struct LuminanceWeights {
    int32_t red, green, blue;
};
constexpr LuminanceWeights kWorkingSpaceWeights{9438, 23327, 3}, kSrgbWeights{6969, 23434, 2365};

inline void Luminances(const RowRun& run, LuminanceWeights weights, RunOf<>& __restrict grey) {
    const PixelWords* const words = run.Words();
    for (int32_t i = 0; i < run.count; ++i) {
        grey[i] = (weights.red * words[i].Red() + weights.green * words[i].Green() +
                   weights.blue * words[i].Blue()) >>
                  15;
    }
}

// A pixel that has any saturation lands one above its luminance, as under band curves that change nothing.
inline void NeutralGreys(const RowRun& run, RunOf<>& __restrict grey) {
    Luminances(run, kWorkingSpaceWeights, grey);
    const PixelWords* const words = run.Words();
    for (int32_t i = 0; i < run.count; ++i) {
        grey[i] = std::min(grey[i] + HasSaturation(words[i].Highest(), words[i].Lowest()), 65535);
    }
}

// Moves each pixel towards its new colour as far as its sample of a mask says.
template <class T>
inline void BlendByMask(const RowRun& run, const RunOf<T>& blue, const RunOf<T>& green, const RunOf<T>& red,
                        const RunOf<>& samples, int32_t maximum) {
    const int32_t count = run.count;
    const double scale = 1.0 / maximum;
    PixelWords* const __restrict words = run.Words();
    for (int32_t i = 0; i < count; ++i) {
        const double share = samples[i] * scale;
        const auto blend = [share](double from, double to) {
            return static_cast<int32_t>(from + 0.5 + (to - from) * share);
        };
        words[i].SetColour(blend(words[i].Blue(), blue[i]), blend(words[i].Green(), green[i]),
                           blend(words[i].Red(), red[i]));
    }
}
