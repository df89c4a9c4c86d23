HRESULT AddGrain(const RegionPart& part, Plane<const uint16_t> grain, Plane<uint16_t> pixels,
                 const GrainParam& param) {
    constexpr int32_t kStrip = 256;
    const float amount = param.fAmount, highest = param.fBoundary;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kStrip) {
            const int32_t count = std::min(kStrip, part.source.right - x);
            float mask[kStrip];
            if (!param.mask.ReadStrip(x, y, count, mask)) continue;
            const uint16_t* const texels = grain.At(x, y);
            PixelWords* const __restrict words = AsWords(pixels.At(x, y));
#pragma GCC ivdep
            for (int32_t i = 0; i < count; ++i) {
                const float change = amount * mask[i] * (texels[i] - 32768);
                // The weight is 1 - t^10: full in the middle tones, none in black and white.
                const auto grainy = [&](float sample) {
                    const float t = (2 * sample - highest) / highest, t2 = t * t, t4 = t2 * t2;
                    return LimitedSample(sample + change * (1 - t2 * t4 * t4), highest);
                };
                words[i].SetColour(grainy(words[i].Blue()), grainy(words[i].Green()), grainy(words[i].Red()));
            }
        }
    }
    return S_OK;
}
