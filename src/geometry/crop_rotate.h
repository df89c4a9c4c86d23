#pragma once

#include "pixel/host_rows.h"
#include "tasks/finish_task.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Cuts a turned rectangle out of the rendered picture.
struct CCropRotateSetting final
    : Setting<CCropRotateSetting, CBaseCropSetting, &TrTaskInfo::cropRotateSetting, TASK_CROP_ROTATE> {
    static auto Parameters(auto& r) { return Region(r); }

    void ScaleBy(const Scale& scale) override {
        scale.Places(nLeft, nTop);
        scale.Sizes(nWidth, nHeight);
    }
};

// The rectangle is turned about its top left corner, so that with a positive angle the picture turns
// clockwise. Colours are bilinear samples, alpha is that of the pixel to the upper left. Below a thousandth
// of a radian the rectangle is copied.
class CCropRotate final : public CBaseEffect {
public:
    CCropRotate() : CBaseEffect(false) {}

    // Fills the destination, which has the size of the region. Both pictures have 8 or both have 16 bits; the
    // source has four samples a pixel, and of the destinations only PF_BGR24 has less. E_INVALIDARG for
    // others and for an angle that is not finite, E_FAIL for a region that leaves the source; then nothing is
    // written. Less than two pixels outside, and nSlack more, the border repeats; left of the source and
    // above it, a rectangle that is copied has only nSlack.
    HRESULT CropRotate(const HostRows& source, const CropRegion& region, const HostRows& destination,
                       int32_t nSlack = 0) const;
};

TaskRows CropRotateTasks();

}  // namespace pixora
