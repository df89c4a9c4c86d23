// One part of a mask. The disc is a stack of rows: each input row is added to all output rows that it
// reaches, as wide as the disc is there.
template <bool kGrow>
HRESULT MoveEdges(const RegionPart& part, Plane<const uint8_t> source, Plane<uint8_t> destination,
                  const Disc& disc) {
    const MVRECT& area = part.destination;
    const int32_t r = disc.radius;
    for (int32_t x = area.left, end; x < area.right; x = end) {
        end = std::min(x + kStrip, area.right);
        const int32_t count = end - x, reach = count + 2 * r;
        const int32_t left = std::max(0, x - r), right = std::min(source.width, end + r);
        for (int32_t y = area.top; y < area.bottom; ++y)
            std::fill_n(destination.At(x, y), count, kGrow ? 0 : 255);

        for (int32_t y = area.top - r; y < area.bottom + r; ++y) {
            // Outside the picture the mask is 0.
            uint8_t* const row = disc.Windows(part, 0);
            std::fill_n(row, reach, 0);
            if (y >= 0 && y < source.height)
                std::copy_n(source.At(left, y), right - left, row + left - (x - r));
            for (int32_t level = 1; level < disc.levels; ++level) {
                const int32_t half = 1 << (level - 1);
                DoubleWindows<kGrow>(disc.Windows(part, level), disc.Windows(part, level - 1), half,
                                     reach - 2 * half + 1);
            }
            for (int32_t to = std::max(area.top, y - r); to < std::min(area.bottom, y + r + 1); ++to) {
                const int32_t half = disc.halfWidths[std::abs(to - y)];
                const int32_t level = std::bit_width(static_cast<uint32_t>(2 * half + 1)) - 1;
                const uint8_t* const windows = disc.Windows(part, level) + r;
                AddWindows<kGrow>(destination.At(x, to), windows - half, windows + half + 1 - (1 << level),
                                  count);
            }
        }
    }
    return S_OK;
}
