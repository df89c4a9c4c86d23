/*
 * Runs the unmasked black and white mapping as an OpenCL kernel. The task inherits its setting and
 * data from the CPU task, so the same curves and hue tables serve both, and only Process differs.
 */
#include <span>

#include "effects/colour/black_white_task.h"
#include "effects/twins.h"
#include "opencl/kernel.h"

namespace pixora {
namespace {

struct CSetBlackWhiteOCL final : CSetBlackWhite {
    HRESULT Process(const Call& call) const override {
        const HueBandTables& tables = HueBandTables::Get();
        // Stays empty when every level is 0, because the curves may then hold an earlier setting.
        // Otherwise it spans all bands, 65536 words each, from the start of band 0.
        std::span<const uint32_t> curves;
        if (call.data->bLevels) curves = {call.data->curves.Words(0), kHueBands * 65536};
        return OclGuarded("CHSVColorControl::m_fnApplyBWMappingFastINT_ProPhotoRGB_Block_OCL", [&] {
            OclLaunch(*call.source.render.pOpenCL, {"black_white.cl", "DoMappingBW"}, call.in.nWidth,
                      call.in.nHeight,
                      {OclReads(call.in), OclWrites(call.out), OclTable(curves),
                       OclTable(tables.m_nHueWeightTable), OclTable(tables.m_nBWSaturationWeightTable),
                       OclTable(tables.m_nBWSkinSaturationWeightTable)});
        });
    }
};

}  // namespace

TaskRows BlackWhiteTwins() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetBlackWhiteOCL>(TASK_BLACK_WHITE, EFFECT_VERSION_3, TaskDevice::OpenCL),
    };
    return kRows;
}

}  // namespace pixora
