template <class Sample, int32_t kChannels>
HRESULT TurnPixels(const RegionPart& part, Plane<const uint8_t* const> source, Plane<uint8_t*> destination,
                   const Turn& turn) {
    constexpr int32_t kTile = 64;  // steep turns read as many source rows at a time, which the cache holds
    const MVRECT& area = part.destination;
    const double lastColumn = turn.nLastColumn, lastRow = turn.nLastRow;
    for (int32_t left = area.left; left < area.right; left += kTile) {
        const int32_t right = std::min(left + kTile, area.right);
        for (int32_t j = area.top; j < area.bottom; ++j) {
            Sample* out = reinterpret_cast<Sample*>(*destination.Row(j)) + ptrdiff_t{left} * kChannels;
            for (int32_t i = left; i < right; ++i, out += kChannels) {
                const double x = std::clamp(turn.X(i, j), 0.0, lastColumn);
                const double y = std::clamp(turn.Y(i, j), 0.0, lastRow);
                const auto ix = static_cast<int32_t>(x), iy = static_cast<int32_t>(y);
                const double fx1 = x - ix, fx0 = 1 - fx1, fy1 = y - iy, fy0 = 1 - fy1;
                const double w00 = fx0 * fy0, w01 = fx0 * fy1, w10 = fx1 * fy0, w11 = fx1 * fy1;
                const uint8_t* const* row = source.Row(iy);
                const auto* p0 = reinterpret_cast<const Sample*>(row[0]) + ptrdiff_t{ix} * 4;
                const auto* p1 = reinterpret_cast<const Sample*>(row[iy < turn.nLastRow]) + ptrdiff_t{ix} * 4;
                const ptrdiff_t next = ix < turn.nLastColumn ? 4 : 0;
                for (int c = 0; c < 3; ++c) {
                    const double sum = p0[c] * w00 + p1[c] * w01 + p0[c + next] * w10 + p1[c + next] * w11;
                    out[c] = static_cast<Sample>(sum + 0.5);
                }
                if constexpr (kChannels == 4) out[3] = p0[3];
            }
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
