constexpr int32_t kTile = 64;  // steep turns read as many source rows at a time, which the cache holds

// The four source pixels around each pixel of a piece of an output row. A pixel is one word here, and each
// step a loop of its own: only the fetching makes no vector code.
template <class Sample>
struct Neighbours {
    using Pixel = std::conditional_t<sizeof(Sample) == 1, uint32_t, uint64_t>;
    static constexpr int kBits = 8 * sizeof(Sample);

    int32_t column[kTile], row[kTile];
    double right[kTile], down[kTile];  // shares of the next column and row
    Pixel upperLeft[kTile], lowerLeft[kTile], upperRight[kTile], lowerRight[kTile];

    void Locate(const Turn turn, int32_t left, int32_t j, int32_t count) {
        const double lastColumn = turn.nLastColumn, lastRow = turn.nLastRow;
        for (int32_t i = 0; i < count; ++i) {
            const double x = std::min(lastColumn, std::max(0.0, turn.X(left + i, j)));
            const double y = std::min(lastRow, std::max(0.0, turn.Y(left + i, j)));
            column[i] = static_cast<int32_t>(x);
            row[i] = static_cast<int32_t>(y);
            right[i] = x - column[i];
            down[i] = y - row[i];
        }
    }

    // The table of rows names the last one twice.
    void Fetch(const uint8_t* const* rows, int32_t lastColumn, int32_t count) {
        for (int32_t i = 0; i < count; ++i) {
            const uint8_t *const upper = rows[row[i]], *const lower = rows[row[i] + 1];
            const size_t here = column[i], next = std::min(column[i] + 1, lastColumn);
            std::memcpy(upperLeft + i, upper + here * sizeof(Pixel), sizeof(Pixel));
            std::memcpy(lowerLeft + i, lower + here * sizeof(Pixel), sizeof(Pixel));
            std::memcpy(upperRight + i, upper + next * sizeof(Pixel), sizeof(Pixel));
            std::memcpy(lowerRight + i, lower + next * sizeof(Pixel), sizeof(Pixel));
        }
    }

    // Alpha is that of the upper left one.
    void Blend(Pixel* __restrict blended, int32_t count) const {
        for (int32_t i = 0; i < count; ++i) {
            const double x1 = right[i], x0 = 1 - x1, y1 = down[i], y0 = 1 - y1;
            const auto channel = [&](int shift) {
                const auto of = [&](Pixel pixel) { return int32_t(pixel >> shift) & ((1 << kBits) - 1); };
                const double sum = of(upperLeft[i]) * (x0 * y0) + of(lowerLeft[i]) * (x0 * y1) +
                                   of(upperRight[i]) * (x1 * y0) + of(lowerRight[i]) * (x1 * y1);
                return static_cast<Pixel>(static_cast<int32_t>(sum + 0.5)) << shift;
            };
            blended[i] =
                channel(0) | channel(kBits) | channel(2 * kBits) | upperLeft[i] >> 3 * kBits << 3 * kBits;
        }
    }
};

template <class Sample, int32_t kChannels>
HRESULT TurnPixels(const RegionPart& part, Plane<const uint8_t* const> source, Plane<uint8_t*> destination,
                   const Turn& turn) {
    constexpr size_t kBytes = kChannels * sizeof(Sample);
    const MVRECT& area = part.destination;
    Neighbours<Sample> neighbours;
    typename Neighbours<Sample>::Pixel blended[kTile];
    for (int32_t left = area.left; left < area.right; left += kTile) {
        const int32_t count = std::min(kTile, area.right - left);
        for (int32_t j = area.top; j < area.bottom; ++j) {
            neighbours.Locate(turn, left, j, count);
            neighbours.Fetch(source.first, turn.nLastColumn, count);
            neighbours.Blend(blended, count);
            uint8_t* const out = *destination.Row(j) + left * kBytes;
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
