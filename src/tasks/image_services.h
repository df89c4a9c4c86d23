#pragma once

#include "tasks/kept.h"

namespace pixora {

// What the tasks of an image keep. Host calls and front tasks write it, blocks only read it. It outlives the
// image's task processors.
struct ImageServices {
    Kept& picture;  // shared by all buffers of the picture; a host may write it while another buffer renders
    Kept buffer;    // of this buffer alone, guarded by its lock
};

}  // namespace pixora
