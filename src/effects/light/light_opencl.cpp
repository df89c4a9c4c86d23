/*
 * Runs the light task on an OpenCL device for versions 4, 6 and 8. Version 4 replaces the making
 * of the mask and the mapping but inherits the caching and margins of CSetLight. Versions 6 and 8
 * share one filter that goes from the device to the host for its pyramid and back again.
 * OclGuarded wraps the device work and supplies the HRESULT, and LightTwins lists the tasks with
 * their versions.
 */
#include "effects/light/light_opencl.h"

#include "effects/light/light_task.h"
#include "effects/twins.h"
#include "opencl/kernel.h"
#include "strategies/box_blur_opencl.h"

namespace pixora {

constexpr char kMaskFile[] = "light_mask.cl";

HRESULT GetLumiGradientMask_OCL(CMemoryPool& pool, const PixelBuffer& pixelBufferSrc, const MaskRadii& radii,
                                float fGradientMin, const PixelBuffer& pixelBufferMask) {
    if (!(fGradientMin < 0)) return E_INVALIDARG;
    const int32_t width = pixelBufferSrc.nWidth, height = pixelBufferSrc.nHeight;
    // The table is the 16-bit one whatever the boundary of the source.
    const std::span<const uint32_t> power = LightMaskTable(65535);
    return OclGuarded("CLightDetailControl4::GetGradientMask_Block_OCL", [&] {
        const auto luminance = pool.AllocPlane<uint16_t>(width, height),
                   blur = pool.AllocPlane<uint16_t>(width, height);
        // Float, because it carries the sum of logarithmic differences across the passes of the
        // loop.
        const auto gradient = pool.AllocPlane<float>(width, height);
        OclLaunch(pool, {kMaskFile, "GetLuminance"}, width, height,
                  {OclReads(pixelBufferSrc), OclWrites(luminance), OclTable(power)});
        const CBlurStrategyOCL meanBlur(pool, luminance);
        // One blur plane serves all three radii, so GradientMask1 has to take in each blur before
        // the next overwrites it. The flag i == 0 tells the kernel which pass is the first, as the
        // gradient plane is not filled beforehand.
        for (size_t i = 0; i < radii.size(); ++i) {
            meanBlur.BlurLuminance(blur, radii[i]);
            OclLaunch(pool, {kMaskFile, "GradientMask1"}, width, height,
                      {OclReads(luminance), OclReads(blur), OclWrites(gradient), OclValue<int32_t>(i == 0),
                       OclTable(LightLogTable<float>())});
        }
        // Turns the finished sum into mask samples, so it can only follow the last pass.
        OclLaunch(pool, {kMaskFile, "GradientMask2"}, width, height,
                  {OclReads(gradient), OclWrites(pixelBufferMask), OclValue(fGradientMin), OclTable(power)});
    });
}

namespace {

// The mask is the host's, as the cache keeps it, and is lent.
struct CSetLight4OCL final : CSetLight<CLightDetailControl4> {
    // Works on the whole input with its margin, as the blurs need the neighbours; Process cuts the
    // margin off later.
    HRESULT MakeMask(const PrepareCall& call, const MaskRadii& radii,
                     const PixelBuffer& gradientMask) const override {
        return GetLumiGradientMask_OCL(*call.source.render.pOpenCL, call.in, radii,
                                       call.data->lightInfo.fMinGradient, gradientMask);
    }

    HRESULT Process(const Call& call) const override {
        const CLightDetailData& data = *call.data;
        const auto exponentials = CRGBDetailMappingStrategy::Exponentials();
        const auto fWeight = static_cast<float>(data.GradientWeight());
        // Input, output and mask are cut by the same rectangle, which keeps their pixels aligned
        // in the kernel.
        const MVRECT wanted = call.source.OutputInInput();
        return OclGuarded("CRGBDetailMappingStrategy::DoMappingWeightAndSaturationEx_OCL", [&] {
            OclLaunch(*call.source.render.pOpenCL, {kMaskFile, "DoMappingWeightAndSaturationEx"},
                      wanted.Width(), wanted.Height(),
                      {OclReads(call.in.Sub(wanted)), OclWrites(call.out.Sub(wanted)),
                       OclReads(call.taskData.cached->gradientMask.Sub(wanted)), OclValue(fWeight),
                       OclTable(data.curve.entry), OclTable(LightLogTable<float>()), OclTable(exponentials),
                       OclTable(data.saturation.mapping), OclTable(data.saturation.weighting)});
        });
    }
};

// Luminance, sample images and colour are the device's work, the pyramid between them the processor's.
HRESULT ProcessOCL(CMemoryPool& pool, const PixelBuffer& in, const PixelBuffer& out, const FilterPlace& place,
                   std::span<const LightTones> curves) {
    constexpr char kFile[] = "light_detail.cl";
    using Filter = CLightDetailFilter;
    const int32_t width = in.nWidth, height = in.nHeight;
    // One plane per sample intensity, interleaved as kIntensity channels.
    const auto samples = pool.AllocPlane<float>(width, height, Filter::kIntensity);
    const auto luminance = pool.AllocPlane<float>(width, height),
               filtered = pool.AllocPlane<float>(width, height);
    OclLaunch(pool, {kFile, "GetLumi"}, width, height, {OclReads(in), OclWrites(luminance)});
    // Covers the margin as well, since the pyramid built from these samples reaches beyond the
    // wanted part.
    OclLaunch(pool, {kFile, "ProcessImage_If"}, width, height,
              {OclReads(luminance), OclWrites(samples), OclTable(curves), OclValue(Filter::kAlpha)});

    // BlendAndCollapse runs on the processor, so the planes must be on the host first. That
    // includes `filtered`, which holds nothing yet but is where the result is written.
    for (const float* const plane : {samples.first, luminance.first, filtered.first}) pool.ToHost(plane);
    CHECK_HR(Filter::BlendAndCollapse(luminance, samples, filtered, place));

    // Sub counts from the corner of the input, so the wanted rectangle is first made relative to
    // it. Colour is restored only there, which leaves the margin out of the output.
    const MVRECT wanted = RelativeTo(place.rectWanted, place.rectInput);
    OclLaunch(pool, {kFile, "ReintroduceColor"}, wanted.Width(), wanted.Height(),
              {OclReads(in.Sub(wanted)), OclWrites(out.Sub(wanted)), OclReads(luminance.Sub(wanted)),
               OclReads(filtered.Sub(wanted)), OclValue(Filter::kColourOffset)});
    return S_OK;
}

// Only Process differs from the processor's task; curves and margin are inherited, so both devices
// work on the same regions.
template <class Engine>
struct CSetLight6OCL final : CSetLight6<Engine> {
    HRESULT Process(const typename CSetLight6OCL::Call& call) const override {
        return OclGuarded("CLightDetailFilter::ProcessOCL", [&] {
            return ProcessOCL(*call.source.render.pOpenCL, call.in, call.out, FilterPlace::Of(call.source),
                              call.data->Curves());
        });
    }
};

}  // namespace

// Version 4 is offered on every OpenCL device these rows reach, the other two only under
// IntelOnly. The rows are static so that they outlive the call.
TaskRows LightTwins() {
    static constexpr TaskRow kRows[] = {
        LightRow<CSetLight4OCL>(EFFECT_VERSION_4, TaskDevice::OpenCL),
        IntelOnly(LightRow<CSetLight6OCL<CLightDetailControl6>>(EFFECT_VERSION_6, TaskDevice::OpenCL)),
        IntelOnly(LightRow<CSetLight6OCL<CLightDetailControl8>>(EFFECT_VERSION_8, TaskDevice::OpenCL)),
    };
    return kRows;
}

}  // namespace pixora
