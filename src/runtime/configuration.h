// Process-wide switches of the configuration, as they are until an engine object reads the store.
#pragma once

#include <atomic>
#include <cstdint>

namespace pixora {

// On: effects work in the linear working space on 16-bit samples. Off: on sRGB with 8-bit values.
inline std::atomic<int32_t> s_lEnableProPhotoRGB{1};

// On: tasks and renders are timed for the performance records.
inline std::atomic<int32_t> s_lEnablePerf{0};

}  // namespace pixora
