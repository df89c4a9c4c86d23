// Along a row the step only rises or only falls, so a strip that ends as it begins is one value.
template <class Sample>
HRESULT DrawRamp(const RegionPart& part, Plane<const Sample>, Plane<Sample> mask, const Ramp& shared) {
    constexpr int32_t kStrip = 128;
    const Ramp ramp = shared;  // which no store to the mask can change
    const MVRECT& area = part.destination;
    for (int32_t y = area.top; y < area.bottom; ++y) {
        for (int32_t x = area.left; x < area.right; x += kStrip) {
            const int32_t count = std::min(kStrip, area.right - x), first = ramp.Step(x, y);
            Sample* const samples = mask.At(x, y);
            if (first == ramp.Step(x + count - 1, y)) {
                std::fill_n(samples, count, static_cast<Sample>(ramp.samples[first]));
                continue;
            }
            int32_t steps[kStrip];
            for (int32_t i = 0; i < count; ++i) steps[i] = ramp.Step(x + i, y);
            for (int32_t i = 0; i < count; ++i) samples[i] = static_cast<Sample>(ramp.samples[steps[i]]);
        }
    }
    return S_OK;
}
