/*
 * Blurs a picture where a mask asks for it. The mean blur goes through CBlurControl alone, while
 * the other kinds need an IBlur object that the loader creates and CLensBlurControl keeps. Two
 * tasks share that control: the first has the object prepare for the render, the second keeps the
 * finished blurs in a cache and blends them into the output by the mask. Their order matters,
 * since GetBlur refuses an optical blur for a render whose serial GenerateBlur has not noted.
 */
#include "effects/detail/lens_blur.h"

#include <algorithm>
#include <span>
#include <vector>

#include "bridges/draxil_loader.h"
#include "cache/cached_task_data.h"
#include "effects/detail/mean_blur.h"
#include "pixel/pixel_words.h"
#include "runtime/copy_plane.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

// Gives the zoom values for each type other than circular, so callers may ask before they have
// looked at the type.
const RadialBlurSetting& RadialOf(const LensBlurParams& params) {
    return params.eBlurType == LENS_BLUR_CIRCULAR ? params.settingCircular : params.settingZoom;
}

HRESULT NotSupported(const LensBlurParams& params) {
    DbgLog("Not supported!!! Blur type(%d)", params.eBlurType);
    // An unknown type counts as success, so CHECK_HR in the callers lets the render go on.
    return S_OK;
}

// The generate calls read no pixel, so they get none.
BlurImageDesc SizeOnly(int32_t nWidth, int32_t nHeight) {
    return {.width = nWidth, .height = nHeight, .regionWidth = nWidth, .regionHeight = nHeight};
}

// The size that counts depends on the type: bokeh is prepared for the master picture, circular and
// zoom for the picture at hand, and type 4 gets both. The choice of bChunk has to be remembered
// for fetching the circular and zoom images.
HRESULT Generate(IBlur& blur, const SourceInfo& source, const LensBlurParams& params, bool bChunk) {
    const BlurImageDesc image = SizeOnly(source.picture.nWidth, source.picture.nHeight);
    const BlurImageDesc master = SizeOnly(source.nMasterWidth, source.nMasterHeight);
    const RadialBlurSetting& radial = RadialOf(params);
    switch (params.eBlurType) {
        case LENS_BLUR_BOKEH:
            return bChunk ? blur.GenerateBokehChunk(&master) : blur.GenerateBokeh(&master);
        case LENS_BLUR_CIRCULAR:
            return bChunk ? blur.GenerateCircularBlurChunk(&image, radial.fInfo0, radial.fInfo1)
                          : blur.GenerateCircularBlur(&image, radial.fInfo0, radial.fInfo1);
        case LENS_BLUR_ZOOM:
            return bChunk ? blur.GenerateZoomBlurChunk(&image, radial.fInfo0, radial.fInfo1)
                          : blur.GenerateZoomBlur(&image, radial.fInfo0, radial.fInfo1);
        case LENS_BLUR_TYPE4:
            return (blur.*(bChunk ? &IBlur::GenerateMotionBlurChunk : &IBlur::GenerateMotionBlur))(
                &image, static_cast<float>(params.settingType4.nValue), params.settingType4.fValue,
                master.width, master.height);
        default:
            return NotSupported(params);
    }
}

// The way from a sharper picture to a blur, while the mask rises from one sample to the other.
struct BlurStep {
    PixelBuffer blur;
    int32_t nBegin, nEnd;
};

// Each step begins where the one before ends.
struct BlurSteps {
    MaskView mask;
    std::vector<BlurStep> steps;
};

}  // namespace
}  // namespace pixora

// BlurSteps stands above this because the kernel BlendSteps, which comes in here, receives it.
#define PIXORA_INL "effects/detail/lens_blur.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

bool HasNoBlur(const LensBlurParams& params) {
    switch (params.eBlurType) {
        case LENS_BLUR_MEAN:
            // Written as a negation, so that NaN counts as no blur too.
            return !(params.dAmount > 0);
        case LENS_BLUR_BOKEH:
            return params.settingBokeh.nStrength <= 0;
        case LENS_BLUR_CIRCULAR:
        case LENS_BLUR_ZOOM:
            return !(RadialOf(params).fStrength > 0);
        case LENS_BLUR_TYPE4:
            // A negative value is a blur as well, and only 0 is none.
            return params.settingType4.nValue == 0;
        default:
            return true;
    }
}

// Says how many pixels around a block the blur draws on, which CSetLensBlurMask hands on as its
// overlap. An unknown type needs none.
int32_t CLensBlurControl::GetNeighborSize(const SourceInfo& source, const LensBlurParams& params) {
    const int32_t width = source.picture.nWidth, height = source.picture.nHeight;
    // The names are bound by position, so they depend on the order of the fields in
    // RadialBlurSetting. For types that are not radial they hold the zoom values and stay unused.
    const auto [fCenterX, fCenterY, fStrength, fDirection] = RadialOf(params);
    switch (params.eBlurType) {
        case LENS_BLUR_MEAN:
            return 2 * CBlurControl::GetBlurRadius(width, height, params.dAmount);
        case LENS_BLUR_BOKEH:
            return BokehSize(width, height, params.settingBokeh.nStrength).Reach();
        case LENS_BLUR_CIRCULAR:
            return BlurPath::Circular(width, height, fCenterX, fCenterY, fStrength, fDirection).Reach();
        case LENS_BLUR_ZOOM:
            return BlurPath::Zoom(width, height, fCenterX, fCenterY, fStrength, fDirection).Reach();
        case LENS_BLUR_TYPE4:
            return BlurPath::Motion(width, height, static_cast<float>(params.settingType4.nValue),
                                    params.settingType4.fValue, source.nMasterWidth, source.nMasterHeight)
                .Reach();
        default:
            return 0;
    }
}

HRESULT CLensBlurControl::GenerateBlur(const SourceInfo& source, const CMaskBlurInfoSetting& setting) {
    // Cleared first and set last. If a step in between fails, the serial of an earlier render is
    // gone, and the control does not pass for prepared.
    m_nGenerated = 0;
    // The object is created once and kept until ReleaseBuffers, so the effect version of a setting
    // counts only when there is none yet.
    if (!m_pLensBlurStrategy) {
        const auto pLoader = g_DraxilLoaderPtr.Get();
        CHECK_PTR(pLoader);
        CHECK_HR(pLoader->CreateBlur(m_pLensBlurStrategy, setting.eEffectVersion));
    }
    // Kept for GetOpticalBlur, so that a circular or zoom image is fetched by the same variant,
    // chunk or plain, that was generated here.
    m_bChunk = source.picture.ppBuffer;
    CHECK_HR(Generate(*m_pLensBlurStrategy, source, setting.params, m_bChunk));
    m_nGenerated = source.render.nSerial;
    return S_OK;
}

HRESULT CLensBlurControl::GetBlur(const SourceInfo& source, const PixelBuffer& pixelBufferIn,
                                  const LensBlurParams& params, const MaskView* pMask,
                                  std::span<const OwnedPixelBuffer> blurs) const {
    const PixelBuffer& pixelBufferBlur = blurs[0];
    CHECK_PTR(pixelBufferBlur.pBuffer);
    // The check relies on mean being the first and type 4 the last of the supported values.
    if (!IsWithin<int32_t>(params.eBlurType, LENS_BLUR_MEAN, LENS_BLUR_TYPE4)) return NotSupported(params);
    // The mean blur needs neither the prepared object nor the mask: the input is copied and then
    // blurred in place.
    if (params.eBlurType == LENS_BLUR_MEAN) {
        CHECK_HR(CopyPlane<uint16_t>(pixelBufferIn.View(), pixelBufferBlur.View()));
        return CBlurControl::GetBlur(
            pixelBufferBlur,
            CBlurControl::GetBlurRadius(source.picture.nWidth, source.picture.nHeight, params.dAmount));
    }
    // The object is missing before the first GenerateBlur, and its state is out of date when that
    // call was made for another render.
    if (!m_pLensBlurStrategy || m_nGenerated != source.render.nSerial) return E_FAIL;
    // The optical blurs work in place as well, so the buffer first gets the input. The weights are
    // null for a zone of focus.
    CHECK_HR(RegionKernel<Split::Rows, INSTRUCTION_SETS(CopyWithWeights)>::Run(
        pixelBufferIn.View(), pixelBufferBlur.View(), pMask));
    return GetOpticalBlur(source, params, blurs);
}

HRESULT CLensBlurControl::GetOpticalBlur(const SourceInfo& source, const LensBlurParams& params,
                                         std::span<const OwnedPixelBuffer> blurs) const {
    const PixelBuffer& pixelBufferBlur = blurs[0];
    IBlur& blur = *m_pLensBlurStrategy;
    // Width and height are those of the whole picture, while x, y and the region tell which part
    // the buffer holds. The buffer's stride counts samples of two bytes, so 160 samples become 320
    // bytes.
    BlurImageDesc image{.width = source.picture.nWidth,
                        .height = source.picture.nHeight,
                        .stride = pixelBufferBlur.nStride * 2,
                        .data = pixelBufferBlur.pBuffer,
                        .x = source.rectInput.left,
                        .y = source.rectInput.top,
                        .regionWidth = pixelBufferBlur.nWidth,
                        .regionHeight = pixelBufferBlur.nHeight};
    if (params.eBlurType == LENS_BLUR_TYPE4) return blur.GetMotionBlurImage(&image);
    if (params.eBlurType == LENS_BLUR_BOKEH) {
        // Here alone the two sizes are the other way round.
        std::swap(image.width, image.regionWidth);
        std::swap(image.height, image.regionHeight);
        const BokehSetting& bokeh = params.settingBokeh;
        const BokehProcessMode mode{bokeh.mode};
        const BokehShape shape{bokeh.shape};
        // One buffer gets the full blur alone. Otherwise there have to be three, the second for
        // half of the radius and the third for a quarter.
        if (blurs.size() == 1) return blur.GetBokehImage(&image, mode, shape, bokeh.nStrength);
        return blur.GetBokehSteps(&image, blurs[1].pBuffer, blurs[2].pBuffer, mode, shape, bokeh.nStrength);
    }

    // The chunk calls take a list of row pointers instead of the pixels. It is declared outside
    // the branch because image.data points into it until the call at the end.
    std::vector<uint16_t*> rows;
    if (m_bChunk) {
        for (int32_t y = 0; y < pixelBufferBlur.nHeight; ++y) rows.push_back(pixelBufferBlur.Row(y));
        image.data = rows.data();
    }
    const auto circular = m_bChunk ? &IBlur::GetCircularBlurImageChunk : &IBlur::GetCircularBlurImage;
    const auto zoom = m_bChunk ? &IBlur::GetZoomBlurImageChunk : &IBlur::GetZoomBlurImage;
    const RadialBlurSetting& radial = RadialOf(params);
    // Type 4 and bokeh have returned by now and mean never comes here, so what is not circular is
    // zoom.
    return (blur.*(params.eBlurType == LENS_BLUR_CIRCULAR ? circular : zoom))(&image, radial.fStrength,
                                                                              radial.fBlurDirection);
}

HRESULT CLensBlurControl::ReleaseBuffers() {
    // Moved into a local first, so that the object leaves with this scope even if one of the
    // releases fails and returns early. The next GenerateBlur then creates a new one.
    const CompanionHandle<IBlur> pLensBlurStrategy = std::move(m_pLensBlurStrategy);
    if (!pLensBlurStrategy) return S_OK;
    CHECK_HR(pLensBlurStrategy->ReleaseBokehBuffers());
    CHECK_HR(pLensBlurStrategy->ReleaseFocusEffectBuffers());
    CHECK_HR(pLensBlurStrategy->ReleaseRadialBlurBuffers());
    return S_OK;
}

namespace {

struct CInternalBlurInfo final : EffectTask<CBaseEffect, CMaskBlurInfoSetting> {
    CInternalBlurInfo() : EffectTask(kFrontTask) {}

    HRESULT Process(const Call& call) const override {
        // The result goes into the shared control, not into the output. CSetLensBlurMask gets the
        // same control from services() and finds the prepared object there.
        return services().buffer.Get<CLensBlurControl>().GenerateBlur(call.source, call.setting);
    }
};

bool IsFocus(const CBaseMaskSettingArray& setting) {
    // One focus mask among several is enough to treat the whole setting as a zone of focus.
    return std::ranges::any_of(setting.vecMasks, [](const MaskRef& mask) {
        return mask.nMaskType == MASK_TYPE_CIRCLE_FOCUS || mask.nMaskType == MASK_TYPE_LINEAR_FOCUS;
    });
}

// On the rim of a focus zone, half sharp and half blurred would look like detail under fog.
bool GrowsOnRim(const CMaskLensBlurSetting& setting) {
    // The smaller blurs come from GetBokehSteps, so the other types blend with a single one.
    return setting.params.eBlurType == LENS_BLUR_BOKEH && IsFocus(setting);
}

// The mask by which pixels weigh. A zone of focus is none, so dragging it only blends.
std::vector<MaskName> WeightsOf(const CBaseTaskInfo& task) {
    const auto& setting = static_cast<const CMaskLensBlurSetting&>(task);
    if (setting.params.eBlurType == LENS_BLUR_MEAN || IsFocus(setting)) return {};
    return MasksOf(setting);
}

struct MaskBlurTaskCache final : BaseTaskCache {
    static constexpr TaskID kTaskID = TASK_LENS_BLUR_MASK;
    static constexpr const char* kContent = "lens blur mask";

    // The blur and, where it grows on a rim, those of half and of a quarter of its radius.
    std::vector<OwnedPixelBuffer> blurs = std::vector<OwnedPixelBuffer>(1);

    HRESULT CreateCache(int32_t width, int32_t height) {
        DbgLog("[DataCache] create blur mask: (%d, %d)", width, height);
        // Only the whole blur gets its buffer here, as the setting that decides on the other two
        // is not at hand. Prepare adds those.
        return CreateScratchBuffer(width, height, 4, blurs[0]);
    }

    static bool IsSettingChanged(const CBaseTaskInfo& previous, const CBaseTaskInfo& current) {
        // For equal settings, two zones of focus compare as empty lists and the blur is kept.
        // Another weighting mask has another name and calls for a new blur.
        return !previous.IsEqual(&current) || WeightsOf(previous) != WeightsOf(current);
    }
    // Without weights no mask goes into the blur, so it need not follow a revision.
    static bool FollowsRevision(const CBaseTaskInfo& setting) { return !WeightsOf(setting).empty(); }
};

struct CSetLensBlurMask final : MaskedEffectTask<CBaseEffect, CMaskLensBlurSetting, void,
                                                 CachedTaskData<MaskBlurTaskCache, MaskTaskData>> {
    using Cache = CKeyedDataCache<MaskBlurTaskCache>;

    ColorSpace GetWorkColorSpace() const override { return ROMMRGB_SPACE; }

    int32_t OverlapSize(const SourceInfo& source, const CMaskLensBlurSetting& setting) const override {
        return CLensBlurControl::GetNeighborSize(source, setting.params);
    }

    HRESULT Prepare(const PrepareCall& call) const override {
        if (call.taskData.masks.empty()) return E_INVALIDARG;
        CHECK_HR(CheckMask(call.taskData.masks[0], call.in));
        return call.taskData.Prepare(services(), call.source, [&](MaskBlurTaskCache& entry) -> HRESULT {
            const auto& control = services().buffer.Get<CLensBlurControl>();
            // The mean blur is handed the mask too, but GetBlur does not read it.
            const MaskView* const pWeights = IsFocus(call.setting) ? nullptr : &call.taskData.masks[0];
            // The buffer from CreateCache stays in front. With a size of 1 the span below is empty
            // and nothing more is allocated.
            entry.blurs.resize(GrowsOnRim(call.setting) ? 3 : 1);
            for (OwnedPixelBuffer& blur : std::span(entry.blurs).subspan(1))
                CHECK_HR(CreateScratchBuffer(call.in.nWidth, call.in.nHeight, 4, blur));
            return control.GetBlur(call.source, call.in, call.setting.params, pWeights, entry.blurs);
        });
    }

    HRESULT Process(const Call& call) const override {
        // The input has a margin around the wanted block for the reach of the blur. Picture, mask
        // and blurs are cut by the same rectangle, so their samples keep lying over one another.
        const MVRECT wanted = call.source.OutputInInput();
        const PixelBuffer picture = call.out.Sub(wanted);
        const MaskView mask = call.taskData.masks[0].Sub(wanted);
        const auto blur = [&](size_t i) { return call.taskData.cached->blurs[i].Sub(wanted); };
        if (call.setting.params.eBlurType == LENS_BLUR_MEAN)
            return CBlurControl::ApplyBlur(picture, blur(0), mask);
        const int32_t nWhole = mask.nChannelBoundary;
        BlurSteps steps{mask, {{blur(0), 0, nWhole}}};
        if (GrowsOnRim(call.setting)) {
            // With a mask up to 255 the steps are 0 to 63, 63 to 127 and 127 to 255, from the
            // smallest blur to the whole one. Each end is the same expression as the next
            // beginning, so integer division leaves no gap.
            steps.steps = {
                {blur(2), 0, nWhole / 4}, {blur(1), nWhole / 4, nWhole / 2}, {blur(0), nWhole / 2, nWhole}};
        }
        // The picture is both the sharp source and the target, so the blend replaces it where it
        // stands.
        return RegionKernel<Split::Rows, INSTRUCTION_SETS(BlendSteps)>::Run(picture.View(), picture.View(),
                                                                            steps);
    }
};

}  // namespace

TaskRows LensBlurTasks() {
    // The rows belong together: without the first task in a render, the second one fails for
    // optical blurs it has to make anew.
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CInternalBlurInfo>(TASK_BLUR_INFO, EFFECT_VERSION_7),
        MakeTaskRow<CSetLensBlurMask>(TASK_LENS_BLUR_MASK, EFFECT_VERSION_7),
    };
    return kRows;
}

}  // namespace pixora
