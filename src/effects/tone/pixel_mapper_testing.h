#pragma once

#include <gtest/gtest.h>

#include <array>

#include "tasks/task_testing.h"

namespace pixora::testing {

// Runs a task on one pixel, given and answered as blue, green and red, and refills its effect data each time.
template <TaskRows (*kRows)()>
class PixelMapper {
public:
    using Pixel = std::array<int32_t, 3>;

    Pixel operator()(const CBaseTaskInfo& setting, const Pixel& bgr) {
        constexpr uint16_t kAlpha = 4711;
        uint16_t pixel[] = {uint16_t(bgr[0]), uint16_t(bgr[1]), uint16_t(bgr[2]), kAlpha};
        PixelBuffer buffer{.pBuffer = pixel, .nWidth = 1, .nHeight = 1, .nStride = 4};
        buffer.eColorSpace = m_rig.Processor(setting).GetWorkColorSpace();
        EXPECT_FALSE(FAILED(m_rig.Run(setting, buffer)));
        EXPECT_EQ(kAlpha, pixel[3]);
        return {pixel[0], pixel[1], pixel[2]};
    }

private:
    TaskRig m_rig{kRows()};
};

}  // namespace pixora::testing
