inline void BlendOverlay(const RowStrip& strip, const Overlay& overlay) {
    StripOf<> mask;
    if (!overlay.mask.ReadStrip(strip.x, strip.y, strip.count, mask)) return;
    const float red = overlay.red, green = overlay.green, blue = overlay.blue, perStep = overlay.sharePerStep;
    PixelWords* const __restrict pixels = strip.Words();
    for (int32_t i = 0, count = strip.count; i < count; ++i) {
        const float share = static_cast<float>(mask[i]) * perStep;
        const auto blend = [share](int32_t nSample, float colour) {
            const auto sample = static_cast<float>(nSample);
            return static_cast<int32_t>(sample + (colour - sample) * share + 0.5f);
        };
        pixels[i].SetColour(blend(pixels[i].Blue(), blue), blend(pixels[i].Green(), green),
                            blend(pixels[i].Red(), red));
    }
}
