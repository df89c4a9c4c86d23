/*
 * Runs the saturation through OpenCL. The task derives from the one that calls the engine and
 * replaces its Process; the sign of the setting picks one of two kernels, each launched with its
 * own lookup table. The row at the end registers it for OpenCL under the same task number.
 */
#include "effects/light/saturation_task.h"
#include "effects/twins.h"
#include "opencl/kernel.h"

namespace pixora {
namespace {

struct CSetSaturationOCL final : CSetSaturation {
    HRESULT Process(const Call& call) const override {
        const auto launch = [&](const char* szRoutine, const char* szKernel, const auto& table) {
            return OclGuarded(szRoutine, [&] {
                OclLaunch(*call.source.render.pOpenCL, {"saturation.cl", szKernel}, call.in.nWidth,
                          call.in.nHeight,
                          {OclReads(call.in), OclWrites(call.out), OclValue(100 + call.setting.nSaturation),
                           OclTable(table)});
            });
        };
        // Zero would take the path below. Both kernels get the strength as a factor in percent: 50
        // arrives as 150, -100 as 0.
        if (call.setting.nSaturation > 0) {
            return launch("CSaturationControl::ApplySaturationProPhotoRGB_LAB_OCL",
                          "ApplySaturationProPhotoRGB_LAB", g_LABColorContext.m_pnXYZtoLABTable);
        }
        return launch("CSaturationControl::ApplySaturationProPhotoRGB_LUV_OCL",
                      "ApplySaturationProPhotoRGB_LUV", engine().LUVContext().m_pnY2LTable);
    }
};

}  // namespace

TaskRows SaturationTwins() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetSaturationOCL>(TASK_SATURATION, EFFECT_VERSION_3, TaskDevice::OpenCL),
    };
    return kRows;
}

}  // namespace pixora
