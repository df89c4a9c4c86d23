#pragma once

#include "runtime/object_holder.h"

namespace pixora {

// Makes the denoise and HDR objects of the Velmor library, on a thread of its own.
class VelmorLoaderAdapter {};

inline constinit ObjectHolder<VelmorLoaderAdapter> g_VelmorLoaderPtr;

}  // namespace pixora
