// Bilinear samples of a turned rectangle, for a piece of one of its rows at a time. Everything is inline, so
// that a kernel gets it in its own instruction set. Each step is a loop of its own: only the fetching makes
// no vector code.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <type_traits>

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

// The four source pixels around each pixel of a strip. Beyond the source its border repeats.
template <class Pixel>
struct TurnedStrip {
    // Steep turns read as many source rows at a time, which the cache holds.
    static constexpr int32_t kSize = 64;

    // The pixels from (left, j) on. rowOf(y) is the start of a source row.
    template <class RowOf>
    [[gnu::always_inline]] TurnedStrip(const Turn turn, RowOf rowOf, int32_t left, int32_t j, int32_t count)
        : count(count) {
        const double lastColumn = turn.nLastColumn, lastRow = turn.nLastRow;
        int32_t column[kSize], nextColumn[kSize], row[kSize], nextRow[kSize];
        for (int32_t i = 0; i < count; ++i) {
            const double x = std::min(lastColumn, std::max(0.0, turn.X(left + i, j)));
            const double y = std::min(lastRow, std::max(0.0, turn.Y(left + i, j)));
            column[i] = static_cast<int32_t>(x);
            row[i] = static_cast<int32_t>(y);
            right[i] = x - column[i];
            down[i] = y - row[i];
            nextColumn[i] = std::min(column[i] + 1, turn.nLastColumn);
            nextRow[i] = std::min(row[i] + 1, turn.nLastRow);
        }
        // Left to themselves, the compiler calls these and a rowOf of another instruction set.
        const auto fetch = [&](int32_t i, auto pixels) __attribute__((always_inline)) {
            const auto from = [&](int32_t y) __attribute__((always_inline)) {
                return reinterpret_cast<const uint8_t*>(rowOf(y));
            };
            const uint8_t *const upper = from(row[i]), *const lower = from(nextRow[i]);
            const size_t here = column[i] * sizeof(Pixel), next = nextColumn[i] * sizeof(Pixel);
            constexpr size_t kBytes = pixels * sizeof(Pixel);
            std::memcpy(upperLeft + i, upper + here, kBytes);
            std::memcpy(lowerLeft + i, lower + here, kBytes);
            std::memcpy(upperRight + i, upper + next, kBytes);
            std::memcpy(lowerRight + i, lower + next, kBytes);
        };
        // Columns and rows change one way only, so the ends tell whether pixels lie side by side.
        constexpr int32_t kTogether = 8;
        for (int32_t first = 0; first < count; first += kTogether) {
            const int32_t last = first + kTogether - 1;
            if (last < count && column[last] - column[first] == kTogether - 1 && row[last] == row[first] &&
                nextColumn[last] > column[last]) {
                fetch(first, std::integral_constant<size_t, kTogether>());
            } else {
                for (int32_t i = first; i < std::min(first + kTogether, count); ++i)
                    fetch(i, std::integral_constant<size_t, 1>());
            }
        }
    }

    // For pixels of four samples in one word. Colours are rounded; alpha is that of the upper left pixel.
    [[gnu::always_inline]] void Blend(Pixel* __restrict blended) const {
        if constexpr (kBits == 16) {
            for (int32_t i = 0; i < count; ++i) blended[i] = Blended<double>(i).pixel;
        } else {
            // Sums in single precision are off by less than this, which decides few roundings.
            constexpr float kError = 1.0f / 4096;
            int32_t unsure[kSize], any = 0;
            for (int32_t i = 0; i < count; ++i) {
                const auto [pixel, margin] = Blended<float>(i);
                blended[i] = pixel;
                any |= unsure[i] = margin < kError;
            }
            for (int32_t i = 0; any && i < count; ++i) {
                if (unsure[i]) blended[i] = Blended<double>(i).pixel;
            }
        }
    }

    const int32_t count;
    double right[kSize], down[kSize];  // shares of the next column and row
    Pixel upperLeft[kSize], lowerLeft[kSize], upperRight[kSize], lowerRight[kSize];

private:
    static constexpr int kBits = 2 * sizeof(Pixel);  // of a sample

    template <class Float>
    struct Result {
        Pixel pixel;
        Float margin;  // from the nearest sum that would be rounded the other way
    };

    template <class Float>
    [[gnu::always_inline]] Result<Float> Blended(int32_t i) const {
        const auto x1 = static_cast<Float>(right[i]), x0 = 1 - x1;
        const auto y1 = static_cast<Float>(down[i]), y0 = 1 - y1;
        Result<Float> result{upperLeft[i] >> 3 * kBits << 3 * kBits, 1};
        for (const int shift : {0, kBits, 2 * kBits}) {
            const auto of = [&](Pixel pixel) {
                return static_cast<Float>(int32_t(pixel >> shift) & ((1 << kBits) - 1));
            };
            const Float sum = of(upperLeft[i]) * (x0 * y0) + of(lowerLeft[i]) * (x0 * y1) +
                              of(upperRight[i]) * (x1 * y0) + of(lowerRight[i]) * (x1 * y1) + Float(0.5);
            const auto whole = static_cast<int32_t>(sum);
            const Float above = sum - static_cast<Float>(whole);
            result.margin = std::min(result.margin, std::min(above, 1 - above));
            result.pixel |= static_cast<Pixel>(whole) << shift;
        }
        return result;
    }
};

}  // namespace pixora
