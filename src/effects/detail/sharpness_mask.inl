inline void SharpenThroughMasks(const RowRun& run, const MaskAmounts& amounts,
                                const std::vector<BlurredBox>& boxes, int32_t nBoundary) {
    static_assert(RowRun::kSize <= LumiRun::kMost);
    LumiRun lumi;
    lumi.Read(run.pixels, run.count, nBoundary);
    RunOf<double> sums;
    if (amounts.Sum(run, sums)) {
        for (const BlurredBox& blurred : boxes) {
            const MVRECT part = Intersection(blurred.box, {run.x, run.y, run.x + run.count, run.y + 1});
            if (part.IsEmpty()) continue;
            uint16_t* const __restrict L = lumi.luma + (part.left - run.x);
            const double* const sum = sums + (part.left - run.x);
            const uint16_t* const blur = blurred.At(part.left, run.y);
            for (int32_t i = 0, count = part.Width(); i < count; ++i) {
                const double value = L[i] + 0.5 + (L[i] - blur[i]) * (StackedStrength(sum[i]) * 0.01);
                L[i] = static_cast<uint16_t>(std::min(std::max(static_cast<int32_t>(value), 0), nBoundary));
            }
        }
    }
    lumi.Write(run.pixels, run.count, nBoundary);
}
