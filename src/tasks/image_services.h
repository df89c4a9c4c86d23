#pragma once

#include "tasks/kept.h"

namespace pixora {

// What the tasks of an image keep. Blocks run side by side, so each writes only what it has for itself, as
// its masks and cache entries. It outlives the image's task processors.
struct ImageServices {
    Kept& picture;  // shared by all buffers of the picture; a host may write it while another buffer renders
    Kept buffer;    // of this buffer alone, guarded by its lock
};

}  // namespace pixora
