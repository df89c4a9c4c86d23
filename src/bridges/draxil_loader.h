#pragma once

#include "runtime/object_holder.h"

namespace pixora {

// Stands for the Draxil libraries: denoise, object clone, HDR and lens blur. Nothing loads them yet.
class DraxilLoader {};

inline constinit ObjectHolder<DraxilLoader> g_DraxilLoaderPtr;

}  // namespace pixora
