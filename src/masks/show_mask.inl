HRESULT BlendOverlay(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                     const Overlay& overlay) {
    constexpr int32_t kRun = 128;
    const MVRECT& area = part.source;
    const float red = overlay.red, green = overlay.green, blue = overlay.blue, perStep = overlay.sharePerStep;
    for (int32_t y = area.top; y < area.bottom; ++y) {
        for (int32_t x = area.left; x < area.right; x += kRun) {
            const int32_t count = std::min(kRun, area.right - x);
            if (source.first != destination.first)
                std::copy_n(source.At(x, y), 4 * count, destination.At(x, y));
            int32_t mask[kRun];
            if (!overlay.mask.ReadRun(x, y, count, mask)) continue;
            PixelWords* const pixels = AsWords(destination.At(x, y));
            for (int32_t i = 0; i < count; ++i) {
                const float share = static_cast<float>(mask[i]) * perStep;
                const auto blend = [share](int32_t nSample, float colour) {
                    const auto sample = static_cast<float>(nSample);
                    return static_cast<int32_t>(sample + (colour - sample) * share + 0.5f);
                };
                pixels[i].SetColour(blend(pixels[i].Blue(), blue), blend(pixels[i].Green(), green),
                                    blend(pixels[i].Red(), red));
            }
        }
    }
    return S_OK;
}
