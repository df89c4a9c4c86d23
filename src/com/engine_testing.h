// An engine object for tests, built into the test program, so that they see its services too.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "com/engine_object.h"

namespace pixora::testing {

struct Releaser {
    void operator()(IUnknown* pObject) const { pObject->Release(); }
};
using EnginePtr = std::unique_ptr<IPixora2, Releaser>;

inline EnginePtr MakeEngine() {
    void* pEngine = nullptr;
    EXPECT_EQ(CPixora::CreateInstance(nullptr)->InnerQueryInterface(IID_IPixora2, &pEngine), S_OK);
    return EnginePtr(static_cast<IPixora2*>(pEngine));
}

// 8-bit pixels of the host, all with the same value.
struct HostPixels : BufferData {
    std::vector<uint8_t> pixels;

    HostPixels(int32_t width, int32_t height, uint8_t value = 0)
        : pixels(static_cast<size_t>(width) * height * 4, value) {
        pBuffer = pixels.data();
        nWidth = width;
        nHeight = height;
        nStride = width * 4;
        nColorDepth = 8;
        nChannelBoundary = 255;
    }

    TrTaskInfo OutputTask() {
        TrTaskInfo info;
        info.eTaskID = TASK_OUTPUT_BUFFER;
        info.outputBufferSetting.pBuffer = pBuffer;
        info.outputBufferSetting.nWidth = nWidth;
        info.outputBufferSetting.nHeight = nHeight;
        info.outputBufferSetting.nStride = nStride;
        return info;
    }
};

}  // namespace pixora::testing
