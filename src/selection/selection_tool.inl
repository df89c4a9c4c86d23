// Down, then across, and rounded down, as stored selections were turned.
HRESULT TurnMask(const RegionPart& part, ConstMaskPlane mask, MaskPlane turned, const Turn& turn) {
    using Run = TurnedRun<uint8_t>;
    const auto rowOf = [mask](int32_t y) { return mask.Row(y); };
    const MVRECT& area = part.destination;
    for (int32_t j = area.top; j < area.bottom; ++j) {
        for (int32_t left = area.left; left < area.right; left += Run::kSize) {
            const Run run(turn, rowOf, left, j, std::min(Run::kSize, area.right - left));
            uint8_t* __restrict const out = turned.At(left, j);
            for (int32_t i = 0; i < run.count; ++i) {
                const double first = (1 - run.down[i]) * run.upperLeft[i] + run.down[i] * run.lowerLeft[i];
                const double second = (1 - run.down[i]) * run.upperRight[i] + run.down[i] * run.lowerRight[i];
                out[i] = static_cast<uint8_t>((1 - run.right[i]) * first + run.right[i] * second);
            }
        }
    }
    return S_OK;
}
