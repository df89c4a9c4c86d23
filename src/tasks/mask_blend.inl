HRESULT BlendRows(const RegionPart& part, Plane<const uint16_t> target, Plane<uint16_t> picture,
                  const Blend& how) {
    constexpr int32_t kStrip = 256;
    const MaskView& mask = how.mask;
    const double perLevel = 1.0 / mask.nChannelBoundary, lift = how.lift;
    int32_t shares[kStrip];
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kStrip) {
            const int32_t count = std::min(kStrip, part.source.right - x);
            if (!mask.ReadStrip(x, y, count, shares)) continue;
            const PixelWords* const to = AsWords(target.At(x, y));
            PixelWords* const __restrict pixels = AsWords(picture.At(x, y));
            for (int32_t i = 0; i < count; ++i) {
                const double share = shares[i] * perLevel;
                const auto blend = [&](int32_t a, int32_t b) {
                    return static_cast<int32_t>(a + (b - a) * share + lift);
                };
                pixels[i].SetColour(blend(pixels[i].Blue(), to[i].Blue()),
                                    blend(pixels[i].Green(), to[i].Green()),
                                    blend(pixels[i].Red(), to[i].Red()));
            }
        }
    }
    return S_OK;
}
