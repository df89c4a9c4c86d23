/*
 * Answers a detection task for one spot: reads its destination from the record, searches the
 * rendered region and writes back nSrcX and nSrcY alone. The record counts places in the picture
 * and the search counts them in the buffer, so the region's corner is taken off before the search
 * and added after it.
 */
#include "retouch/spot_detection.h"

#include "retouch/spot_source.h"
#include "runtime/saturate.h"
#include "tasks/detection_task.h"

namespace pixora {
namespace {

class CDetectSpotRemove final : public CDetectTaskProcessor<CBaseEffect, SpotSetting> {
    ColorSpace GetWorkColorSpace() const override { return SRGB_SPACE; }

    HRESULT Detect(const Call& call, SpotSetting& answer) const override {
        // The search counts alpha too, which the way to 8 bits has left at 16. No task reads the block after
        // this.
        for (int32_t y = 0; y < call.in.nHeight; ++y) {
            for (int32_t x = 0; x < call.in.nWidth; ++x) call.out.At(x, y)[3] >>= 8;
        }
        const double left = call.source.rectInput.left, top = call.source.rectInput.top;
        CSpotRemoveSetting spot;
        spot.ReadRecord(answer);
        // With a region that starts at 100, a destination of 130 becomes 30, and a source found at
        // 50 goes back as 150.
        spot.nDstX = SaturatingCast<int32_t>(spot.nDstX - left);
        spot.nDstY = SaturatingCast<int32_t>(spot.nDstY - top);
        // A failed search returns here, so the answer keeps its old source.
        CHECK_HR(DetectSpot(call.out, spot));
        answer.nSrcX = SaturatingCast<int32_t>(spot.nSrcX + left);
        answer.nSrcY = SaturatingCast<int32_t>(spot.nSrcY + top);
        return S_OK;
    }
};

}  // namespace

TaskRows SpotDetectionTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CDetectSpotRemove>(TASK_DETECT_SPOT, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
