// Pictures in the working space whose results can be calculated, and what else the tests of the tools share.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <string>

#include "example_testing.h"
#include "pipeline/masks_testing.h"
#include "pixel/places.h"
#include "runtime/configuration.h"

namespace pixora::host {

using testing::PixelOf;
using testing::RecordOf;

// Most of its colours lie outside sRGB; alpha is noise too.
inline HostPicture Noise(int32_t width, int32_t height, bool bRowsApart = false) {
    return {width, height, PF_BGRA64, ROMMRGB_SPACE, bRowsApart, 1};
}

// All four samples have the value.
inline HostPicture EvenPicture(int32_t width, int32_t height, uint16_t value) {
    return testing::WorkingPhoto(width, height, value);
}

// colour(x, y) answers red, green and blue.
inline HostPicture OpaquePicture(int32_t width, int32_t height,
                                 const std::function<std::array<int32_t, 3>(int32_t, int32_t)>& colour) {
    HostPicture picture = EvenPicture(width, height, 65535);
    ForEachPlace({0, 0, width, height}, [&](int32_t x, int32_t y) {
        std::ranges::reverse_copy(colour(x, y), PixelOf(picture, x, y));
    });
    return picture;
}

// A pixel tells where it was read: red by its column, green by its row.
inline HostPicture RampPicture(int32_t width, int32_t height, int32_t slope, int32_t blue = 0) {
    return OpaquePicture(width, height,
                         [=](int32_t x, int32_t y) { return std::array{slope * x, slope * y, blue}; });
}

inline int32_t GreenAt(const HostPicture& picture, int32_t x, int32_t y) {
    return PixelOf(picture, x, y)[1];
}

inline Source SourceOf(const HostPicture& picture) {
    const HostRows rows = picture.Rows();
    Source source(BufferData{{rows.Row(0)}, rows});
    if (rows.ppBuffer) source.given = BufferDataChunk{{rows.ppBuffer}, rows};
    return source;
}

// What the engine logs meanwhile, which tells the work that a render has done.
inline std::string LogOf(const std::function<void()>& work) {
    ::testing::internal::CaptureStderr();
    s_lDumpDebugMsg = 1;
    work();
    s_lDumpDebugMsg = 0;
    return ::testing::internal::GetCapturedStderr();
}

}  // namespace pixora::host
