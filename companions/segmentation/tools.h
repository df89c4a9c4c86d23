// The four objects of the module.
#pragma once

#include "pixora/companions/segmentation.h"

namespace pixora::segmentation {

IOrvinObject* NewMagicSelection();
IOrvinObject* NewSmartLasso();
IOrvinObject* NewSoftMasking();
IOrvinObject* NewPostProcessing();

}  // namespace pixora::segmentation
