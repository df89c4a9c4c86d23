#pragma once

#include <algorithm>
#include <array>
#include <vector>

#include "runtime/rect.h"

namespace pixora::segmentation {

// Sums kTerms values of each pixel over square windows, which end at the border of the picture. The time does
// not depend on the radius. Terms are whole numbers, so a sum is the same wherever the sliding began.
template <class Sum, size_t kTerms>
class WindowSums {
public:
    using Rows = std::array<Sum*, kTerms>;

    // addRow(y, left, count, sign, columns) adds sign times the terms of `count` pixels to the columns.
    // useRow(y, sums, pixels) gets for each row of `rect` the sums of its windows and their numbers of
    // pixels.
    template <class AddRow, class UseRow>
    void Slide(const MVRECT& rect, int32_t radius, const MVRECT& picture, AddRow addRow, UseRow useRow) {
        const MVRECT reach = GrowWithin(rect, radius, picture);
        const int32_t width = rect.Width(), span = width + 2 * radius;
        m_columns.assign(kTerms * span, 0);
        m_sums.resize(kTerms * width);
        m_pixels.resize(width);
        Rows inside, sums;
        for (size_t i = 0; i < kTerms; ++i) {
            inside[i] = &m_columns[i * span + (reach.left - rect.left + radius)];
            sums[i] = &m_sums[i * width];
        }

        int32_t top = reach.top, bottom = reach.top;
        for (int32_t y = rect.top; y < rect.bottom; ++y) {
            for (; top < y - radius; ++top) addRow(top, reach.left, reach.Width(), -1, inside);
            for (; bottom < std::min(y + radius + 1, reach.bottom); ++bottom)
                addRow(bottom, reach.left, reach.Width(), 1, inside);
            SumAlongRow(width, 2 * radius, span);
            for (int32_t x = rect.left; x < rect.right; ++x) {
                m_pixels[x - rect.left] =
                    (std::min(x + radius + 1, reach.right) - std::max(x - radius, reach.left)) *
                    (bottom - top);
            }
            useRow(y, sums, m_pixels.data());
        }
    }

private:
    // All terms advance together, so that no addition waits for the one before it.
    void SumAlongRow(int32_t width, int32_t diameter, size_t span) {
        const Sum* const columns = m_columns.data();
        Sum* __restrict const sums = m_sums.data();
        std::array<Sum, kTerms> running{};
        for (size_t i = 0; i < kTerms; ++i) {
            for (int32_t x = 0; x < diameter; ++x) running[i] += columns[i * span + x];
        }
        for (int32_t x = 0; x < width; ++x) {
            for (size_t i = 0; i < kTerms; ++i) {
                running[i] += columns[i * span + x + diameter];
                sums[i * width + x] = running[i];
                running[i] -= columns[i * span + x];
            }
        }
    }

    std::vector<Sum> m_columns;  // with zeros where the windows leave the picture
    std::vector<Sum> m_sums;
    std::vector<int32_t> m_pixels;
};

// For addRow: term(x) is that of the pixel over column x.
template <class Sum, class Term>
void AddTerms(Sum* __restrict columns, int32_t count, int32_t sign, Term term) {
    if (sign > 0) {
        for (int32_t x = 0; x < count; ++x) columns[x] += term(x);
    } else {
        for (int32_t x = 0; x < count; ++x) columns[x] -= term(x);
    }
}

// WindowSums over one term(x, y) of each pixel; use(x, y, sum, pixels) gets each window.
template <class Term, class Use>
void SlideOne(WindowSums<uint32_t, 1>& windows, const MVRECT& rect, int32_t radius, const MVRECT& picture,
              Term term, Use use) {
    const auto addRow = [&](int32_t y, int32_t left, int32_t count, int32_t sign, const auto& columns) {
        AddTerms(columns[0], count, sign, [&](int32_t x) { return term(left + x, y); });
    };
    const auto useRow = [&](int32_t y, const auto& sums, const int32_t* pixels) {
        for (int32_t x = 0; x < rect.Width(); ++x)
            use(rect.left + x, y, sums[0][x], static_cast<uint32_t>(pixels[x]));
    };
    windows.Slide(rect, radius, picture, addRow, useRow);
}

}  // namespace pixora::segmentation
