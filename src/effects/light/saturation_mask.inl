inline int32_t ScaledSaturation(int32_t S, int32_t percent) {
    const int32_t change = (S * std::abs(percent) + 50) / 100;
    return LimitHsv(percent < 0 ? S - change : S + change);
}

inline void SaturateThroughMasks(const RowStrip& strip, const MaskAmounts& amounts) {
    HsvStrip hsv(strip);
    StripOf<> percent;
    if (amounts.Sum(strip, percent)) {
        for (int32_t i = 0, count = strip.count; i < count; ++i)
            hsv.S[i] = ScaledSaturation(hsv.S[i], percent[i]);
    }
    hsv.Store(strip.pixels);
}

inline void SaturateThroughMasksInSRGB(const RowStrip& strip, const MaskAmounts& amounts) {
    StripOf<> percent = {};
    amounts.Sum(strip, percent);
    uint16_t* pixel = strip.pixels;
    for (int32_t i = 0; i < strip.count; ++i, pixel += 4) {
        uint8_t blue = pixel[0], green = pixel[1], red = pixel[2];
        int32_t H, S, V;
        RGB8ToHSV(red, green, blue, H, S, V);
        HSVToRGB8(H, ScaledSaturation(S, percent[i]), V, red, green, blue);
        AsWords(pixel)->SetColour(blue, green, red);
    }
}
