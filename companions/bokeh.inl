constexpr int32_t kStrip = 128;  // cells side by side; with more, their rows of sums leave the cache

// Calls take(x, weight) for the pixels from `left` to `right` of a row.
template <class Take>
[[gnu::always_inline]] inline void WeighPixels(const uint16_t* row, int32_t left, int32_t right, float lights,
                                               Take take) {
    constexpr int32_t kStrip = 256;
    float weights[kStrip];
    for (int32_t x = left; x < right; x += kStrip) {
        const int32_t count = std::min(kStrip, right - x);
        for (int32_t i = 0; i < count; ++i) {
            const PixelWords& pixel = AsWords(row)[x + i];
            const float level = static_cast<float>(pixel.Highest()) * (1.0f / 65535);
            const float own = static_cast<float>(pixel.Alpha()) * (1.0f / 65535);
            weights[i] = own * (1 + lights * own * (level * level) * (level * level));
        }
        for (int32_t i = 0; i < count; ++i) take(x + i, weights[i]);
    }
}

// A cell that the border cuts is the mean of the pixels that it has.
HRESULT GatherCells(const RegionPart& part, Plane<const uint16_t> pixels, Plane<uint16_t> cells,
                    const Grid& shared) {
    const Grid grid = shared;
    const auto edge = [&](int32_t cell, int32_t lacking, int32_t end) {
        return std::clamp(cell * grid.cell - lacking, 0, end);
    };
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        const int32_t top = edge(y, grid.top, pixels.height), bottom = edge(y + 1, grid.top, pixels.height);
        for (int32_t x = 0; x < cells.width; x += kStrip) {
            const int32_t count = std::min(kStrip, cells.width - x);
            const int32_t left = edge(x, grid.left, pixels.width),
                          right = edge(x + count, grid.left, pixels.width);
            Float4 sums[kStrip] = {};
            for (int32_t row = top; row < bottom; ++row) {
                const uint16_t* const line = pixels.Row(row);
                Float4* sum = sums;
                int32_t end = (x + 1) * grid.cell - grid.left;
                WeighPixels(line, left, right, grid.lights, [&](int32_t column, float weight) {
                    if (column == end) ++sum, end += grid.cell;
                    Float4 pixel = LoadPixel(line + 4 * column);
                    pixel[3] = 1;
                    *sum += pixel * weight;
                });
            }
            for (int32_t i = 0; i < count; ++i) {
                const int32_t width =
                    edge(x + i + 1, grid.left, pixels.width) - edge(x + i, grid.left, pixels.width);
                const float weight = std::max(sums[i][3], 1e-6f),
                            area = static_cast<float>(width) * (bottom - top);
                uint16_t* const cell = cells.At(x + i, y);
                StorePixel(cell, sums[i] / Float4{weight, weight, weight, area / kUnitWeight});
                if (cell[3] == 0 && sums[i][3] > 0) cell[3] = 1;  // so that each pixel sees at least itself
            }
        }
    }
    return S_OK;
}

// sums[i] is that of the i cells from `left` on: of their weighted colours, and of their weights. In whole
// numbers, a difference of two does not depend on where the sums began.
void SumAlongRow(const uint16_t* row, int32_t width, int32_t left, int32_t count, Uint4* sums) {
    Uint4 sum = sums[0] = Uint4{};
    for (int32_t i = 0; i < count; ++i) {
        Uint4 cell = Uint4(LoadSamples(row + 4 * std::clamp(left + i, 0, width - 1)));
        const uint32_t weight = cell[3];
        cell[3] = 1 << kWeightBits;
        sums[i + 1] = sum += (cell * weight + (1 << (kWeightBits - 1))) >> kWeightBits;
    }
}

void AddDifferences(uint32_t* __restrict totals, const Uint4* ends, const Uint4* starts, uint32_t weight,
                    int32_t count) {
    const auto *to = reinterpret_cast<const uint32_t*>(ends),
               *from = reinterpret_cast<const uint32_t*>(starts);
    for (int32_t i = 0; i < 4 * count; ++i) totals[i] += (to[i] - from[i]) * weight;
}

// Of several shapes, the largest first: they share the sums along rows, which cost as much as a small shape.
HRESULT MeansOfShapes(const RegionPart& part, Plane<const uint16_t> cells, Plane<uint16_t>,
                      const std::vector<ShapeMeans>& shapes) {
    constexpr int32_t kRing = 2 * kMostRadius + 1;
    Uint4 ring[kRing][kStrip + kRing];
    const MVRECT& area = part.destination;
    const int32_t above = shapes[0].shape.rows, reach = shapes[0].shape.reach;
    const auto sumsOf = [&](int32_t y) { return ring[(y + kRing) % kRing]; };
    for (int32_t x = area.left; x < area.right; x += kStrip) {
        const int32_t count = std::min(kStrip, area.right - x);
        for (int32_t y = area.top, next = y - above; y < area.bottom; ++y) {
            for (; next <= y + above; ++next) {
                SumAlongRow(cells.Row(std::clamp(next, 0, cells.height - 1)), cells.width, x - reach,
                            count + 2 * reach, sumsOf(next));
            }
            for (const auto& [shape, means] : shapes) {
                Uint4 totals[kStrip] = {};
                for (const auto& [row, half, weight] : shape.spans) {
                    const Uint4* const middle = sumsOf(y + row) + reach;
                    AddDifferences(reinterpret_cast<uint32_t*>(totals), middle + half + 1, middle - half,
                                   weight, count);
                }
                uint16_t* out = means.At(x, y);
                for (int32_t i = 0; i < count; ++i, out += 4) {
                    const Float4 total = __builtin_convertvector(Int4(totals[i]), Float4);
                    StorePixel(out, total * (kUnitWeight / std::max(total[3], 1.0f)));
                }
            }
        }
    }
    return S_OK;
}

HRESULT Enlarge(const RegionPart& part, Plane<const uint16_t> cells, Plane<uint16_t> pixels,
                const Enlargement& enlargement) {
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        const Neighbours rows = enlargement.rows[y];
        const auto between = [&](int32_t column) {
            const Float4 upper = LoadPixel(cells.At(column, rows.first));
            return upper + (LoadPixel(cells.At(column, rows.second)) - upper) * rows.way;
        };
        uint16_t* out = pixels.Row(y);
        const Neighbours* column = enlargement.columns.data();
        const Neighbours* const end = column + enlargement.columns.size();
        while (column < end) {
            const int32_t first = column->first, second = column->second;
            const Float4 left = between(first), step = between(second) - left;
            for (; column < end && column->first == first && column->second == second; ++column, out += 4)
                StorePixel(out, left + step * column->way);
        }
    }
    return S_OK;
}
