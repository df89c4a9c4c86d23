// The part is counted in tiles.
template <class Sample>
HRESULT FindCoveredTiles(const RegionPart& part, Plane<const Sample> mask, Plane<uint8_t> tiles,
                         const Nothing&) {
    constexpr int32_t kSide = MaskCover::kTile;
    const MVRECT& area = part.destination;
    for (int32_t row = area.top; row < area.bottom; ++row) {
        uint8_t* const covered = tiles.Row(row);
        std::fill(covered + area.left, covered + area.right, 0);
        for (int32_t y = row * kSide; y < std::min((row + 1) * kSide, mask.height); ++y) {
            for (int32_t column = area.left; column < area.right; ++column) {
                if (covered[column]) continue;
                const Sample* samples = mask.At(column * kSide, y);
                const int32_t count = mask.width - column * kSide;
                covered[column] = count >= kSide ? HasAny(samples, kSide) : HasAny(samples, count);
            }
        }
    }
    return S_OK;
}
