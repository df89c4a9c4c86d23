#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "tasks/mask_testing.h"

namespace pixora::testing {

inline constexpr MVRECT kMaskPicture{0, 0, 400, 300};

struct MaskSample {
    int32_t x, y, nValue;
};

inline void ExpectSamples(const TestMask& mask, const std::vector<MaskSample>& samples) {
    for (const auto& [x, y, nValue] : samples) EXPECT_NEAR(nValue, mask.At(x, y), 1) << x << ", " << y;
}

// Whether a mask that was drawn for a rectangle is that part of the whole one.
inline bool IsPartOf(const TestMask& part, const MVRECT& rect, const TestMask& whole) {
    TestMask cut(rect.Width(), rect.Height(), whole.View().nChannelBoundary);
    for (int32_t y = 0; y < rect.Height(); ++y) {
        for (int32_t x = 0; x < rect.Width(); ++x) cut.Set(x, y, whole.At(rect.left + x, rect.top + y));
    }
    return cut == part;
}

}  // namespace pixora::testing
