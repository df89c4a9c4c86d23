// Bilinear samples of a turned rectangle, for a piece of one of its rows at a time. Everything is inline, so
// that a kernel gets it in its own instruction set. Each step is a loop of its own: only the fetching makes
// no vector code.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>

#include "pixel/angles.h"

namespace pixora {

// Where the pixels of a rectangle that is turned about its top left corner lie in the source.
struct Turn {
    Turn(float fDegrees, int32_t nLeft, int32_t nTop, int32_t nSourceWidth, int32_t nSourceHeight)
        : nLeft(nLeft), nTop(nTop), nLastColumn(nSourceWidth - 1), nLastRow(nSourceHeight - 1) {
        const double radians = TurnInRadians(fDegrees);
        bStraight = radians == 0;
        dSine = std::sin(radians);
        dCosine = std::cos(radians);
    }

    double X(int32_t i, int32_t j) const { return nLeft + i * dCosine + j * dSine; }
    double Y(int32_t i, int32_t j) const { return nTop - i * dSine + j * dCosine; }

    int32_t nLeft, nTop;
    int32_t nLastColumn, nLastRow;  // of the source
    bool bStraight;                 // the angle is too small to count
    double dSine, dCosine;
};

// The four source pixels around each pixel of a run. Beyond the source its border repeats.
template <class Pixel>
struct TurnedRun {
    // Steep turns read as many source rows at a time, which the cache holds.
    static constexpr int32_t kSize = 64;

    // The pixels from (left, j) on. rowOf(y) is the start of a source row.
    template <class RowOf>
    [[gnu::always_inline]] TurnedRun(const Turn turn, RowOf rowOf, int32_t left, int32_t j, int32_t count)
        : count(count) {
        const double lastColumn = turn.nLastColumn, lastRow = turn.nLastRow;
        int32_t column[kSize], row[kSize];
        for (int32_t i = 0; i < count; ++i) {
            const double x = std::min(lastColumn, std::max(0.0, turn.X(left + i, j)));
            const double y = std::min(lastRow, std::max(0.0, turn.Y(left + i, j)));
            column[i] = static_cast<int32_t>(x);
            row[i] = static_cast<int32_t>(y);
            right[i] = x - column[i];
            down[i] = y - row[i];
        }
        for (int32_t i = 0; i < count; ++i) {
            // Left to itself, the compiler calls a rowOf of another instruction set three times a pixel.
            const auto below = [&](int32_t rows) __attribute__((always_inline)) {
                return reinterpret_cast<const uint8_t*>(rowOf(std::min(row[i] + rows, turn.nLastRow)));
            };
            const uint8_t *const upper = below(0), *const lower = below(1);
            const size_t here = column[i], next = std::min(column[i] + 1, turn.nLastColumn);
            // For the next row, which the processor cannot guess.
            __builtin_prefetch(below(2) + here * sizeof(Pixel));
            std::memcpy(upperLeft + i, upper + here * sizeof(Pixel), sizeof(Pixel));
            std::memcpy(lowerLeft + i, lower + here * sizeof(Pixel), sizeof(Pixel));
            std::memcpy(upperRight + i, upper + next * sizeof(Pixel), sizeof(Pixel));
            std::memcpy(lowerRight + i, lower + next * sizeof(Pixel), sizeof(Pixel));
        }
    }

    // For pixels of four samples in one word. Colours are rounded; alpha is that of the upper left pixel.
    [[gnu::always_inline]] void Blend(Pixel* __restrict blended) const {
        constexpr int kBits = 2 * sizeof(Pixel);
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

    const int32_t count;
    double right[kSize], down[kSize];  // shares of the next column and row
    Pixel upperLeft[kSize], lowerLeft[kSize], upperRight[kSize], lowerRight[kSize];
};

}  // namespace pixora
