#pragma once

#include <cstdint>

#include "pixel/host_rows.h"

namespace pixora {

// What a render reads from, and which part of it the current block covers.
struct SourceInfo {
    HostRows source{BufferData{}};
    float fScale = 1.0f;      // size of the picture against the one that the host set
    float fHostScale = 1.0f;  // pixels of the host's coordinates for each pixel of the picture

    MVRECT rectInput;   // what the task group reads, in the picture's coordinates
    MVRECT rectOutput;  // what it must produce
    MVRECT rectBlock;   // the block's own share of the result
    int32_t nBlockIndex = 0;
    int32_t nBlockCount = 1;
};

}  // namespace pixora
