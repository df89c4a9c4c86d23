#pragma once

#include "runtime/object_holder.h"

namespace pixora {

// Makes the selection objects of the Orvin library.
class OrvinLoader {};

inline constinit ObjectHolder<OrvinLoader> g_OrvinLoaderPtr;

}  // namespace pixora
