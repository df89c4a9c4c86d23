#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "pixel/host_rows.h"
#include "pixel/pixel_buffer.h"
#include "tasks/base_setting.h"
#include "tasks/revision.h"

namespace pixora {

class CMemoryPool;
class MaskMapping;

// In the order in which the picture is warped. Whoever keeps the chain that it has mapped with can tell by ==
// whether a mapping changed, came or went.
using MaskMappings = std::vector<std::shared_ptr<const MaskMapping>>;

// The most blocks that a render has.
inline constexpr int32_t kMaxBlocks = 8;

// What holds for one render from its first step to its last.
struct RenderContext {
    Revision nSerial = 0;              // tells what this render has prepared from what an earlier one has
    const TaskList* pTasks = nullptr;  // its whole list, sorted, with the tasks that have no effect
    const MaskMappings* pMappings = nullptr;  // how they move masks; known behind the front steps
    MVRECT rectFront;                         // all that its blocks read
    bool bHostList = false;  // it renders the host's edits, so what they do not name may be forgotten
    bool bCaches = false;    // it may change what is kept for the next render
    bool bFaces = false;     // its blocks begin with what the face run has made of the source
    bool bVideoMode = false;
    const std::atomic<bool>* pCancelled = nullptr;
    CMemoryPool* pOpenCL = nullptr;  // its device and the memory shared with that; null: no twin runs

    bool IsCancelled() const { return pCancelled && *pCancelled; }
};

// What a render reads from, and which part of it the current block covers.
struct SourceInfo {
    HostRows picture{BufferData{}};
    float fHostScale = 1.0f;   // pixels of the host's coordinates for each pixel of the picture
    int32_t nMasterWidth = 0;  // of the picture that the host's coordinates refer to
    int32_t nMasterHeight = 0;
    RenderContext render;

    MVRECT rectInput;   // what the task reads, in the picture's coordinates
    MVRECT rectOutput;  // what it must produce. In place, the rest of the input may be left in any state.
    MVRECT rectBlock;   // the block's own share of the result
    int32_t nBlockIndex = 0;
    int32_t nBlockOverlap = 0;  // the most rows that the inputs of two neighbouring blocks share

    // Where the output lies in the input buffer.
    MVRECT OutputInInput() const { return RelativeTo(rectOutput, rectInput); }
};

}  // namespace pixora
