inline void BlendOverlay(const RowRun& run, const Overlay& overlay) {
    RunOf<> mask;
    if (!overlay.mask.ReadRun(run.x, run.y, run.count, mask)) return;
    const float red = overlay.red, green = overlay.green, blue = overlay.blue, perStep = overlay.sharePerStep;
    PixelWords* const __restrict pixels = run.Words();
    for (int32_t i = 0, count = run.count; i < count; ++i) {
        const float share = static_cast<float>(mask[i]) * perStep;
        const auto blend = [share](int32_t nSample, float colour) {
            const auto sample = static_cast<float>(nSample);
            return static_cast<int32_t>(sample + (colour - sample) * share + 0.5f);
        };
        pixels[i].SetColour(blend(pixels[i].Blue(), blue), blend(pixels[i].Green(), green),
                            blend(pixels[i].Red(), red));
    }
}
