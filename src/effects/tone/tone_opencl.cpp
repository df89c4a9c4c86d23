/*
 * Runs the tone curve on an OpenCL device for effect versions 6 and 8. The task inherits
 * everything from CSetTone except Process, which copies the whole entry array into a vector and
 * hands it to the device mapping.
 */
#include "effects/tone/tone_task.h"
#include "effects/twins.h"
#include "strategies/mapping_opencl.h"

namespace pixora {
namespace {

struct CSetToneOCL final : CSetTone {
    HRESULT Process(const Call& call) const override {
        return ApplyMappingAvoidHueShift_OCL(
            *call.source.render.pOpenCL, call.in, call.out,
            std::vector<uint32_t>(std::begin(call.data->curve.entry), std::end(call.data->curve.entry)));
    }
};

}  // namespace

TaskRows ToneTwins() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetToneOCL, CToneControl6>(TASK_TONE, EFFECT_VERSION_6, TaskDevice::OpenCL),
        MakeTaskRow<CSetToneOCL, CToneControl8>(TASK_TONE, EFFECT_VERSION_8, TaskDevice::OpenCL),
    };
    return kRows;
}

}  // namespace pixora
