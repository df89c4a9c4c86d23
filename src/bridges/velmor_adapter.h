#pragma once

#include "runtime/object_holder.h"

namespace pixora {

// Stands for the Velmor library: denoise and HDR of films. Nothing loads it yet.
class VelmorLoaderAdapter {};

inline constinit ObjectHolder<VelmorLoaderAdapter> g_VelmorLoaderPtr;

}  // namespace pixora
