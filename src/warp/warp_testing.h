// For tests and benchmarks that make fields without a render.
#pragma once

#include "warp/warp_field.h"

namespace pixora::testing {

inline SourceInfo FieldOfSize(int32_t nWidth, int32_t nHeight, float fHostScale = 1) {
    BufferData layout;
    layout.nWidth = nWidth;
    layout.nHeight = nHeight;
    return {.picture = layout, .fHostScale = fHostScale};
}

// A push in rows of 50 points, in which each but the first of a row makes one stamp.
inline SelectedWarp PushedRows(int32_t nStamps, float fRadius) {
    const auto liquify = std::make_shared<CLiquifyData>();
    for (int32_t i = 0; i < nStamps / 50 * 51; ++i) {
        const auto column = static_cast<float>(i % 51), row = static_cast<float>(i / 51 % 20);
        liquify->Append({.fX = fRadius * (2 + 0.4f * column),
                         .fY = fRadius * (2 + 0.8f * row),
                         .bStrokeStart = column == 0,
                         .fRadius = fRadius,
                         .nStrength = 30});
    }
    return {{liquify}, {MaskKey{}}, liquify->Count()};
}

}  // namespace pixora::testing
