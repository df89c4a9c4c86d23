// Process-wide switches of the configuration, as they are until an engine object reads the store.
#pragma once

#include <atomic>
#include <cstdint>

namespace pixora {

// On: effects work in the linear working space on 16-bit samples. Off: on sRGB with 8-bit values.
inline std::atomic<int32_t> s_lEnableProPhotoRGB{1};

// On: tasks and renders are timed for the performance records.
inline std::atomic<int32_t> s_lEnablePerf{0};

// What the selected OpenCL device can do: 0 to 4 for OpenCL 1.0, 1.1, 1.2, 2.0 and 2.1. Memory is shared with
// it from 3 on.
inline std::atomic<int32_t> g_nOCLDevVersion{0};

}  // namespace pixora
