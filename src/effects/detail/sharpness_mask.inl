inline void SharpenThroughMasks(const RowStrip& strip, const MaskAmounts& amounts,
                                const std::vector<BlurredBox>& boxes, int32_t nBoundary) {
    static_assert(RowStrip::kSize <= LumiStrip::kMost);
    LumiStrip lumi;
    lumi.Read(strip.pixels, strip.count, nBoundary);
    StripOf<double> sums;
    if (amounts.Sum(strip, sums)) {
        for (const BlurredBox& blurred : boxes) {
            const MVRECT part =
                Intersection(blurred.box, {strip.x, strip.y, strip.x + strip.count, strip.y + 1});
            if (part.IsEmpty()) continue;
            uint16_t* const __restrict L = lumi.luma + (part.left - strip.x);
            const double* const sum = sums + (part.left - strip.x);
            const uint16_t* const blur = blurred.At(part.left, strip.y);
            for (int32_t i = 0, count = part.Width(); i < count; ++i) {
                const double value = L[i] + 0.5 + (L[i] - blur[i]) * (StackedStrength(sum[i]) * 0.01);
                L[i] = static_cast<uint16_t>(std::min(std::max(static_cast<int32_t>(value), 0), nBoundary));
            }
        }
    }
    lumi.Write(strip.pixels, strip.count, nBoundary);
}
