/*
 * Runs the exposure tasks on OpenCL wherever one table describes the whole change. The effect data
 * comes from the same engines as on the host, and its table goes to the mapping that avoids hue
 * shifts. Tasks with masks fall back to the host's Process.
 */
#include "effects/tone/exposure_task.h"
#include "effects/twins.h"
#include "strategies/mapping_opencl.h"

namespace pixora {
namespace {

// Without masks a sample's exposure depends on nothing but the sample.
HRESULT AdjustExposure_OCL(const auto& call) {
    // The entries are int32_t but are handed over as uint32_t, which C++ allows for the same
    // memory. Those above 65535 go along uncut.
    const ExposureTable& table = call.data->table;
    return ApplyMappingAvoidHueShift_OCL(*call.source.render.pOpenCL, call.in, call.out,
                                         {reinterpret_cast<const uint32_t*>(table.data()), table.size()});
}

// A block whose masks were drawn is with the host, and stays there.
template <class Engine>
struct CSetExposureMaskOCL final : CSetExposureMask<Engine> {
    // Asks for masks of the setting, whatever their amounts, so even masks that are all at 0 take
    // the way of the host.
    HRESULT Process(const typename CSetExposureMask<Engine>::Call& call) const override {
        return call.setting.vecMasks.empty() ? AdjustExposure_OCL(call)
                                             : CSetExposureMask<Engine>::Process(call);
    }
};

struct CSetCameraCorrectExpOCL final : CSetCameraCorrectExp {
    HRESULT Process(const Call& call) const override { return AdjustExposure_OCL(call); }
};

}  // namespace

// Version 3 has no row: it darkens with the curve in its effect data, which AdjustExposure_OCL
// does not read.
TaskRows ExposureTwins() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetExposureMaskOCL<CMaskExposureAdjuster6>>(TASK_EXPOSURE_MASK, EFFECT_VERSION_6,
                                                                 TaskDevice::OpenCL),
        MakeTaskRow<CSetExposureMaskOCL<CMaskExposureAdjuster8>>(TASK_EXPOSURE_MASK, EFFECT_VERSION_8,
                                                                 TaskDevice::OpenCL),
        MakeTaskRow<CSetCameraCorrectExpOCL>(TASK_CAMERA_CORRECT_EXPOSURE, EFFECT_VERSION_8,
                                             TaskDevice::OpenCL),
    };
    return kRows;
}

}  // namespace pixora
