#pragma once

#include <vector>

#include "strategies/mask_plane.h"

namespace pixora {

// Columns left to just before right of one row.
struct RowSpan {
    int32_t y = 0;
    int32_t left = 0;
    int32_t right = 0;
};

// Turns to 0 all samples of 255 that join one within the seeds by steps up, down, left and right.
inline void FloodFill(MaskPlane cells, std::vector<RowSpan> seeds) {
    while (!seeds.empty()) {
        const auto [y, first, end] = seeds.back();
        seeds.pop_back();
        uint8_t* const row = cells.Row(y);
        for (int32_t x = first; x < end && (x = FindValue(row, x, end, 255)) < end;) {
            const int32_t left = StartOfValue(row, x, 255), right = EndOfValue(row, x, cells.width, 255);
            std::memset(row + left, 0, right - left);
            if (y > 0) seeds.push_back({y - 1, left, right});
            if (y + 1 < cells.height) seeds.push_back({y + 1, left, right});
            x = right;
        }
    }
}

}  // namespace pixora
