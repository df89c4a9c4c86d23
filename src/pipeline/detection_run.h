// A detection is a render of a list of its own: the edits that count for it, then its task. It leaves the
// list of the buffer, its caches and a cancel as they are, and after a failure the record too. Positions are
// pixels of the buffer.
#pragma once

#include "pixora/result.h"
#include "pixora/task_info.h"

namespace pixora {

class CImage;

// Each fills its part of the record, for the effect version that stands there. E_INVALIDARG for a version
// that does not have the detection.
HRESULT DetectAutoTone(CImage& image, TrTaskInfo& resultTaskInfo);
HRESULT DetectColorTemperature(CImage& image, TrTaskInfo& resultTaskInfo);
HRESULT DetectAutoSaturation(CImage& image, TrTaskInfo& resultTaskInfo);
HRESULT DetectAutoDenoise(CImage& image, TrTaskInfo& resultTaskInfo);

// E_INVALIDARG for a place that is empty or not in the picture, but E_FAIL for a spot without a size.
HRESULT DetectRedeye(CImage& image, TrTaskInfo& taskInfo);
HRESULT DetectCloneHeal(CImage& image, TrTaskInfo& taskInfo);

}  // namespace pixora
