#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "pipeline/all_tasks.h"
#include "pixel/host_rows.h"
#include "runtime/round.h"

namespace pixora {

// Run-time switches that the host sets for all its images.
enum RunProperty : int32_t {
    RUN_CACHE_IMAGE,       // keep pictures between the tasks of a block for the next render
    RUN_CACHE_DATA,        // keep masks and blurs of expensive tasks for the next render
    RUN_BLOCK_PROCESSING,  // cut large regions into blocks
    RUN_SBMT,              // one block after another on all workers; off: blocks side by side
    RUN_OPENCL,
    RUN_MULTI_THREAD,
    RUN_FAST_MASK,
    RUN_VIDEO_MODE,
    RUN_PERF,
    RUN_FORCE_REGEN_EFFECT_DATA,  // make tables and curves anew for each render
    RUN_BLOCK_DIVIDE,             // smaller blocks for very large regions
    RUN_PROPERTY_COUNT,
};
using PropertyBlock = std::array<int32_t, RUN_PROPERTY_COUNT>;
inline constexpr PropertyBlock kInitialProperties{0, 0, 1, 1, 0, 1, 0, 0, 0, 0, 0};

// Whether one picture can be this many times as large as another.
inline bool IsScale(float fScale) {
    return std::isfinite(fScale) && fScale > 0.0f;
}

// What an image is made of. The services belong to the engine object and outlive the image.
struct ImageProperty {
    HostRows buffer{BufferData{}};  // the host's picture at full size
    float fScale = 1.0f;            // pixels of the host's coordinates for each pixel of the buffer
    PropertyBlock nPropertyValues = kInitialProperties;
    CEffectHandler* pEffectHandler = nullptr;
    const TaskTable* pTaskTable = &AllTasks();

    // For a buffer that shows the picture at fRatio of its size.
    SourceInfo SourceAt(float fRatio, const HostRows& rows) const {
        const auto inCoordinates = [&](int32_t nSide) { return std::max(Round(double{fScale} * nSide), 1); };
        return {.picture = rows,
                .fHostScale = fScale / fRatio,
                .nMasterWidth = inCoordinates(buffer.nWidth),
                .nMasterHeight = inCoordinates(buffer.nHeight)};
    }
};

}  // namespace pixora
