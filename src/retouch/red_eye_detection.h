#pragma once

#include "pixel/host_rows.h"
#include "pixora/task_info.h"
#include "retouch/red_eye.h"
#include "tasks/task_table.h"

namespace pixora {

// Finds the red pupil in a rectangle around an eye. It tries three ways, and the level of the answer tells
// which one served: a catch-light within a red patch (100), a patch whose colour differs from the skin (80 if
// it is red, else 70), and the distance from the middle at which the redness levels off (50).
class CRedEyeDetect final : public CBaseEffect {
public:
    // The picture has four channels; the thresholds are made for 8-bit values. Only the last way, which
    // bEyeOnly asks for at once, heeds the angle and looks beyond the rectangle. E_INVALIDARG for an empty
    // rectangle, E_FAIL for one that reaches outside; the result stays then.
    HRESULT RedEyeDetection(const HostRows& source, const CropRegion& region, RedEyeRecoverySetting& result,
                            bool bEyeOnly = false) const;
};

TaskRows RedEyeDetectionTasks();

}  // namespace pixora
