// Blends `count` cells of two rows of the field, in pixels. False: they are all zero.
inline bool BlendCells(const WarpCell* upper, const WarpCell* lower, float share, WarpVector pixelsPerCell,
                       int32_t count, float* __restrict blended) {
    const auto* const above = reinterpret_cast<const float*>(upper);
    const auto* const below = reinterpret_cast<const float*>(lower);
    int32_t moves = 0;
    for (int32_t i = 0; i < 2 * count; i += 2) {
        const float dx = (above[i] + (below[i] - above[i]) * share) * pixelsPerCell[0];
        const float dy = (above[i + 1] + (below[i + 1] - above[i + 1]) * share) * pixelsPerCell[1];
        blended[i] = dx;
        blended[i + 1] = dy;
        moves |= (dx != 0) | (dy != 0);
    }
    return moves;
}

inline void FindShifts(const float* blended, const CellPosition* columns, ShiftedStrip& __restrict strip) {
    const int32_t first = columns[0].cell, count = strip.count;
    float cells[ShiftedStrip::kSize][4];  // the two of each pixel, fetched apart so that the blend vectorises
    for (int32_t i = 0; i < count; ++i)
        std::memcpy(cells[i], blended + 2 * (columns[i].cell - first), sizeof cells[i]);
    for (int32_t i = 0; i < count; ++i) {
        strip.dx[i] = cells[i][0] + (cells[i][2] - cells[i][0]) * columns[i].fraction;
        strip.dy[i] = cells[i][1] + (cells[i][3] - cells[i][1]) * columns[i].fraction;
    }
}

HRESULT WarpRows(const RegionPart& part, ConstWarpVectorData field, Plane<uint16_t> output,
                 const WarpParam& warp) {
    const PictureWindow& source = warp.source;
    const WarpVector pixelsPerCell{static_cast<float>(warp.across.pixelsPerCell),
                                   static_cast<float>(warp.down.pixelsPerCell)};
    // A strip lies on no more cells than a full one has pixels.
    const auto stripSize =
        static_cast<int32_t>(ShiftedStrip::kSize / std::max(warp.across.cellsPerPixel, 1.0));
    float blended[2 * (ShiftedStrip::kSize + 3)];
    ShiftedStrip strip;
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        strip.y = warp.rectOut.top + y;
        const CellPosition row = warp.down.CellOf(strip.y);
        const int32_t nextRow = std::min(row.cell + 1, field.height - 1);
        int32_t done = 0;  // the pixels from here to the strip do not move
        const auto copyUpTo = [&](int32_t x) {
            if (x == done) return;
            const uint16_t* from =
                source.pixels.At(warp.rectOut.left + done - source.nLeft, strip.y - source.nTop);
            std::copy_n(from, size_t{4} * (x - done), output.At(done, y));
        };
        for (int32_t x = 0; x < output.width; x += strip.count) {
            strip.x = warp.rectOut.left + x;
            strip.count = std::clamp(stripSize, 1, output.width - x);
            const CellPosition* const columns = warp.columns + x;
            const int32_t first = columns[0].cell;
            const int32_t count = std::min(columns[strip.count - 1].cell + 2, field.width) - first;
            if (!BlendCells(field.At(first, row.cell), field.At(first, nextRow), row.fraction, pixelsPerCell,
                            count, blended))
                continue;
            std::copy_n(blended + 2 * count - 2, 2, blended + 2 * count);  // the last column stands alone
            copyUpTo(x);
            FindShifts(blended, columns, strip);
            SampleCubicStrip(source, strip, output.At(x, y));
            done = x + strip.count;
        }
        copyUpTo(output.width);
    }
    return S_OK;
}
