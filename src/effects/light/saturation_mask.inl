inline int32_t ScaledSaturation(int32_t S, int32_t percent) {
    const int32_t change = (S * std::abs(percent) + 50) / 100;
    return LimitHsv(percent < 0 ? S - change : S + change);
}

inline void SaturateThroughMasks(const RowRun& run, const MaskAmounts& amounts) {
    HsvRun hsv(run);
    RunOf<> percent;
    if (amounts.Sum(run, percent)) {
        for (int32_t i = 0, count = run.count; i < count; ++i)
            hsv.S[i] = ScaledSaturation(hsv.S[i], percent[i]);
    }
    hsv.Store(run.pixels);
}

inline void SaturateThroughMasksInSRGB(const RowRun& run, const MaskAmounts& amounts) {
    RunOf<> percent = {};
    amounts.Sum(run, percent);
    uint16_t* pixel = run.pixels;
    for (int32_t i = 0; i < run.count; ++i, pixel += 4) {
        uint8_t blue = pixel[0], green = pixel[1], red = pixel[2];
        int32_t H, S, V;
        RGB8ToHSV(red, green, blue, H, S, V);
        HSVToRGB8(H, ScaledSaturation(S, percent[i]), V, red, green, blue);
        AsWords(pixel)->SetColour(blue, green, red);
    }
}
