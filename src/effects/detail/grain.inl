template <class MaskSample>
HRESULT AddGrain(const RegionPart& part, Plane<const uint16_t> grain, Plane<uint16_t> pixels,
                 const GrainParam& param) {
    const float amount = param.fAmount, highest = param.fBoundary;
    const int32_t left = part.source.left, right = part.source.right;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const auto* const mask = reinterpret_cast<const MaskSample*>(param.mask.Row(y));
        const uint16_t* const texels = grain.Row(y);
        PixelWords* const __restrict words = AsWords(pixels.Row(y));
#pragma GCC ivdep
        for (int32_t x = left; x < right; ++x) {
            const float change = amount * mask[x] * (texels[x] - 32768);
            // The weight is 1 - t^10: full in the middle tones, none in black and white.
            const auto grainy = [&](float sample) {
                const float t = (2 * sample - highest) / highest, t2 = t * t, t4 = t2 * t2;
                return LimitedSample(sample + change * (1 - t2 * t4 * t4), highest);
            };
            words[x].SetColour(grainy(words[x].Blue()), grainy(words[x].Green()), grainy(words[x].Red()));
        }
    }
    return S_OK;
}
