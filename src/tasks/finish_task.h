#pragma once

#include "pixel/host_rows.h"
#include "tasks/task_processor.h"

namespace pixora {

// What a buffer shows of a picture of this size.
struct PicturePart {
    int32_t nWidth = 0;
    int32_t nHeight = 0;
    MVRECT rect;
    int32_t nSlack = 0;  // how many pixels further outside the rounding to a scaled buffer may have put it
};

// A task that runs once on the rendered region, when all its blocks are done: the crop with its rotation and
// the vignette after it.
class CFinishTaskProcessor : public CBaseTaskProcessor {
public:
    CFinishTaskProcessor() : CBaseTaskProcessor(kGlobalTask) {}

    // Asked by the plan, so that what cannot finish is refused before a block runs.
    virtual bool CanFinish(const CBaseTaskInfo& /*task*/, const PicturePart& /*part*/) const { return true; }

    // Fills the destination, which is as large as the part's rectangle. The crop cuts that rectangle, turned
    // about its top left corner by the angle of the setting, out of the source; the position in the setting
    // does not count. The vignette darkens the source, which shows the rectangle already and may be the
    // destination.
    virtual HRESULT Finish(const CBaseTaskInfo& task, const PicturePart& part, const HostRows& source,
                           const HostRows& destination) const = 0;

protected:
    HRESULT ProcessTask(const SourceInfo&, const CBaseTaskInfo&, BaseTaskData&, const PixelBuffer&,
                        PixelBuffer&) const override {
        return E_NOTIMPL;
    }
};

}  // namespace pixora
