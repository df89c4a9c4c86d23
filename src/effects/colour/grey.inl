// The steps that black and white shares with the tint.

// In 1/32768.
struct LuminanceWeights {
    int32_t red, green, blue;
};
constexpr LuminanceWeights kWorkingSpaceWeights{9438, 23327, 3}, kSrgbWeights{6969, 23434, 2365};

inline void Luminances(const RowStrip& strip, LuminanceWeights weights, StripOf<>& __restrict grey) {
    const PixelWords* const words = strip.Words();
    for (int32_t i = 0; i < strip.count; ++i) {
        grey[i] = (weights.red * words[i].Red() + weights.green * words[i].Green() +
                   weights.blue * words[i].Blue()) >>
                  15;
    }
}

// A pixel that has any saturation lands one above its luminance, as under band curves that change nothing.
inline void NeutralGreys(const RowStrip& strip, StripOf<>& __restrict grey) {
    Luminances(strip, kWorkingSpaceWeights, grey);
    const PixelWords* const words = strip.Words();
    for (int32_t i = 0; i < strip.count; ++i) {
        grey[i] = std::min(grey[i] + HasSaturation(words[i].Highest(), words[i].Lowest()), 65535);
    }
}

// Moves each pixel towards its new colour as far as its sample of a mask says.
template <class T>
inline void BlendByMask(const RowStrip& strip, const StripOf<T>& blue, const StripOf<T>& green,
                        const StripOf<T>& red, const StripOf<>& samples, int32_t maximum) {
    const int32_t count = strip.count;
    const double scale = 1.0 / maximum;
    PixelWords* const __restrict words = strip.Words();
    for (int32_t i = 0; i < count; ++i) {
        const double share = samples[i] * scale;
        const auto blend = [share](double from, double to) {
            return static_cast<int32_t>(from + 0.5 + (to - from) * share);
        };
        words[i].SetColour(blend(words[i].Blue(), blue[i]), blend(words[i].Green(), green[i]),
                           blend(words[i].Red(), red[i]));
    }
}
