template <class Sample, int32_t kChannels>
HRESULT TurnPixels(const RegionPart& part, Plane<const uint8_t* const> source, Plane<uint8_t*> destination,
                   const Turn& turn) {
    using Pixel = std::conditional_t<sizeof(Sample) == 1, uint32_t, uint64_t>;
    using Strip = TurnedStrip<Pixel>;
    constexpr size_t kBytes = kChannels * sizeof(Sample);
    const auto rowOf = [rows = source.first](int32_t y) { return rows[y]; };
    const MVRECT& area = part.destination;
    Pixel blended[Strip::kSize];
    for (int32_t left = area.left; left < area.right; left += Strip::kSize) {
        const int32_t count = std::min(Strip::kSize, area.right - left);
        for (int32_t j = area.top; j < area.bottom; ++j) {
            Strip(turn, rowOf, left, j, count).Blend(blended);
            uint8_t* const out = *destination.Row(j) + left * kBytes;
            // The processor does not see which lines come next down a strip, and would wait for each.
            const uint8_t* const next = *destination.Row(std::min(j + 1, area.bottom - 1)) + left * kBytes;
            for (size_t i = 0; i < count * kBytes; i += 64) __builtin_prefetch(next + i, 1);
            for (int32_t i = 0; i < count; i += 64 / sizeof(Pixel)) {
                const auto x = static_cast<int32_t>(turn.X(left + i, j + 3)),
                           y = static_cast<int32_t>(turn.Y(left + i, j + 3));
                platform::Prefetch(rowOf(std::clamp(y, 0, turn.nLastRow)), x * sizeof(Pixel), 1);
            }
            for (int32_t i = 0; i < count; ++i) std::memcpy(out + i * kBytes, blended + i, kBytes);
        }
    }
    return S_OK;
}

template <class Sample, int32_t kChannels>
HRESULT CopyPixels(const RegionPart& part, Plane<const uint8_t* const> source, Plane<uint8_t*> destination,
                   const Turn& turn) {
    const MVRECT& area = part.destination;
    for (int32_t j = area.top; j < area.bottom; ++j) {
        const int32_t row = std::clamp(turn.nTop + j, 0, turn.nLastRow);
        const auto* in = reinterpret_cast<const Sample*>(*source.Row(row));
        auto* out = reinterpret_cast<Sample*>(*destination.Row(j)) + ptrdiff_t{area.left} * kChannels;
        for (int32_t i = area.left; i < area.right; ++i, out += kChannels) {
            std::copy_n(in + ptrdiff_t{4} * std::clamp(turn.nLeft + i, 0, turn.nLastColumn), kChannels, out);
        }
    }
    return S_OK;
}
