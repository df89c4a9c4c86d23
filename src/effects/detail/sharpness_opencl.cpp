/*
 * Runs steps of the sharpening and of its analysis on an OpenCL device, by overriding single
 * methods of the processor's tasks. WithLumaOfDevice gives both tasks the same conversion to
 * lightness. The rest of the work stays in the base classes, and the numbers handed to the kernels
 * come from the same functions that the processor uses: EdgeScaleOf, PlanSharpening, BeginCounting
 * and SumUp.
 */
#include <vector>

#include "effects/detail/sharpness_steps.h"
#include "effects/detail/sharpness_task.h"
#include "effects/twins.h"
#include "opencl/kernel.h"
#include "pixel/lab_luv.h"

namespace pixora {
namespace {

// Blur, mask and the grey views stay with the processor. So all planes are the host's, and are lent.
constexpr char kFile[] = "sharpness.cl";

// Derives from the task it is given, so that one override serves both the sharpening and the
// analysis.
template <class Task>
struct WithLumaOfDevice : Task {
    HRESULT GetLuma(const SourceInfo& source, const PixelBuffer& in, const PixelBuffer& luma) const override {
        return OclGuarded("CSharpness::m_fnProPhotoRGBToLAB_OCL", [&] {
            OclLaunch(*source.render.pOpenCL, {kFile, "ProPhotoRGB48toLAB"}, in.nWidth, in.nHeight,
                      {OclReads(in), OclWrites(luma), OclTable(g_LABColorContext.m_pnXYZtoLABTable)});
        });
    }
};

struct CSetSharpnessOCL final : WithLumaOfDevice<CSetSharpness> {
    HRESULT GetNormalEdge(const SourceInfo& source, const PixelBuffer& luma,
                          const IntPixelBuffer& image) const override {
        return OclGuarded("CSharpness::m_fnGetNormalEdge_OCL", [&] {
            OclLaunch(*source.render.pOpenCL, {kFile, "ApplyNormalEdge"}, luma.nWidth, luma.nHeight,
                      {OclReads(luma), OclWrites(image), OclValue(EdgeScaleOf(analysis().sharpnessInfo))});
        });
    }

    HRESULT Process(const Call& call) const override {
        CMemoryPool& pool = *call.source.render.pOpenCL;
        return OclGuarded("CSharpness::m_fnLABToProPhotoRGB_OCL", [&]() -> HRESULT {
            // The base class works on the processor, so both buffers have to be brought back to
            // the host before it touches them.
            if (call.setting.nOutputMode != OUTPUT_COLOUR) {
                pool.ToHost(call.in.pBuffer);
                pool.ToHost(call.out.pBuffer);
                return CSetSharpness::Process(call);
            }
            Sharpening how;
            // Also checks the setting, so a value out of range returns before the kernel is
            // launched. With nMask at 0, how.mask is an empty plane.
            CHECK_HR(PlanSharpening(call.in.nChannelBoundary, call.taskData.cached->ImageBuffer,
                                    call.taskData.cached->MaskBuffer, call.setting, analysis().sharpnessInfo,
                                    how));
            OclLaunch(pool, {kFile, "LABToProPhotoRGB48"}, call.in.nWidth, call.in.nHeight,
                      {OclReads(call.in), OclWrites(call.out), OclReads(how.edges), OclReads(how.mask),
                       OclValue(how.fGain), OclValue(how.fThreshold),
                       OclTable(g_LABColorContext.m_pnXYZtoLABTable)});
            return S_OK;
        });
    }
};

struct CInternalSharpnessInfoOCL final : WithLumaOfDevice<CInternalSharpnessInfo> {
    HRESULT AddEdges(const SourceInfo& source, const PixelBuffer& luma, const IntPixelBuffer& image,
                     SharpnessInfo& info) const override {
        return OclGuarded("GetSharpenessInfo_Accelerator_ROIProc_OCL", [&] {
            // One counter for each row: the launch has luma.nHeight items, and none shares its
            // counts with another.
            std::vector<RangeCount> rows(luma.nHeight);
            // Shows the counters to the device as a plane of 34 integers a row: the two extremes,
            // then 32 counts. This relies on nMaxEdge being the first member of RangeCount, with
            // nMinEdge and the counts right behind it. A change to that struct has to be matched
            // here and in the kernel.
            const Plane<int32_t> numbers{&rows[0].nMaxEdge, 2 + SharpnessInfo::kRanges, luma.nHeight,
                                         sizeof(RangeCount) / sizeof(int32_t)};
            OclLaunch(*source.render.pOpenCL, {kFile, "GetSharpenessInfo_Accelerator_ROIProc"}, luma.nHeight,
                      1,
                      {OclReads(luma), OclReads(image), OclValue(luma.nWidth),
                       OclValue(BeginCounting(luma.nChannelBoundary, info)), OclWrites(numbers)});
            // Merges the rows as the processor merges its parts, so earlier extremes and counts in
            // info are kept.
            SumUp(rows, info);
        });
    }
};

}  // namespace

TaskRows SharpnessTwins() {
    static constexpr TaskRow kRows[] = {
        IntelOnly(MakeTaskRow<CSetSharpnessOCL>(TASK_SHARPNESS, EFFECT_VERSION_3, TaskDevice::OpenCL)),
        IntelOnly(MakeTaskRow<CInternalSharpnessInfoOCL>(TASK_SHARPNESS_INFO, EFFECT_VERSION_3,
                                                         TaskDevice::OpenCL)),
    };
    return kRows;
}

}  // namespace pixora
