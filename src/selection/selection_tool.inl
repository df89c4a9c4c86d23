// Whether a strip reads nothing but zeros. Its ends span the box of all that it reads.
inline bool IsUnselected(ConstMaskPlane mask, const Turn& turn, int32_t left, int32_t j, int32_t count) {
    const auto span = [](double a, double b, int32_t last) {
        return std::pair(
            static_cast<int32_t>(std::clamp<double>(std::min(a, b), 0, last)),
            std::min(static_cast<int32_t>(std::clamp<double>(std::max(a, b), 0, last)) + 1, last));
    };
    const auto [first, last] = span(turn.X(left, j), turn.X(left + count - 1, j), turn.nLastColumn);
    const auto [top, bottom] = span(turn.Y(left, j), turn.Y(left + count - 1, j), turn.nLastRow);
    static constexpr uint8_t kZeros[TurnedStrip<uint8_t>::kSize + 2] = {};
    for (int32_t y = top; y <= bottom; ++y) {
        if (std::memcmp(mask.At(first, y), kZeros, last + 1 - first) != 0) return false;
    }
    return true;
}

// Down, then across, and rounded down, as stored selections were turned.
HRESULT TurnMask(const RegionPart& part, ConstMaskPlane mask, MaskPlane turned, const Turn& turn) {
    using Strip = TurnedStrip<uint8_t>;
    const auto rowOf = [mask](int32_t y) { return mask.Row(y); };
    const MVRECT& area = part.destination;
    for (int32_t j = area.top; j < area.bottom; ++j) {
        for (int32_t left = area.left; left < area.right; left += Strip::kSize) {
            const int32_t count = std::min(Strip::kSize, area.right - left);
            uint8_t* __restrict const out = turned.At(left, j);
            if (IsUnselected(mask, turn, left, j, count)) {
                std::fill_n(out, count, 0);
                continue;
            }
            const Strip strip(turn, rowOf, left, j, count);
            for (int32_t i = 0; i < count; ++i) {
                const double first =
                    (1 - strip.down[i]) * strip.upperLeft[i] + strip.down[i] * strip.lowerLeft[i];
                const double second =
                    (1 - strip.down[i]) * strip.upperRight[i] + strip.down[i] * strip.lowerRight[i];
                out[i] = static_cast<uint8_t>((1 - strip.right[i]) * first + strip.right[i] * second);
            }
        }
    }
    return S_OK;
}
