#pragma once

#include "runtime/object_holder.h"

namespace pixora {

// Makes the denoise, object-clone, HDR and lens-blur objects of the Draxil libraries.
class DraxilLoader {};

inline constinit ObjectHolder<DraxilLoader> g_DraxilLoaderPtr;

}  // namespace pixora
