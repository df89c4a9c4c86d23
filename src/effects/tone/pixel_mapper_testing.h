#pragma once

#include <gtest/gtest.h>

#include <array>
#include <memory>

#include "tasks/task_processor.h"

namespace pixora::testing {

// Runs a task on one pixel, given and answered as blue, green and red, and refills its effect data each time.
template <class Task, class Engine>
class PixelMapper {
public:
    using Pixel = std::array<int32_t, 3>;

    PixelMapper() { m_task.Connect(&m_engine, nullptr); }

    Pixel operator()(const CBaseTaskInfo& setting, const Pixel& bgr) {
        EXPECT_EQ(S_OK, m_task.m_fnCreateEffectData(setting, {}, nullptr, m_pData));
        constexpr uint16_t kAlpha = 4711;
        uint16_t pixel[] = {uint16_t(bgr[0]), uint16_t(bgr[1]), uint16_t(bgr[2]), kAlpha};
        PixelBuffer buffer{.pBuffer = pixel, .nWidth = 1, .nHeight = 1, .nStride = 4};
        BaseTaskData taskData;
        taskData.pEffectData = m_pData.get();
        EXPECT_EQ(S_OK, m_task.DoTask({}, {}, setting, taskData, buffer, buffer));
        EXPECT_EQ(kAlpha, pixel[3]);
        return {pixel[0], pixel[1], pixel[2]};
    }

private:
    const Engine m_engine;
    Task m_task;
    std::unique_ptr<CBaseEffectData> m_pData;
};

}  // namespace pixora::testing
