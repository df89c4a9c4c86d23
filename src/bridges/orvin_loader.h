#pragma once

#include "runtime/object_holder.h"

namespace pixora {

// Stands for the Orvin library, which selects objects. Nothing loads it yet.
class OrvinLoader {};

inline constinit ObjectHolder<OrvinLoader> g_OrvinLoaderPtr;

}  // namespace pixora
