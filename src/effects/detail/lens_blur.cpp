#include "effects/detail/lens_blur.h"

#include <vector>

#include "bridges/draxil_loader.h"
#include "cache/cached_task_data.h"
#include "effects/detail/mean_blur.h"
#include "runtime/copy_plane.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

const RadialBlurSetting& RadialOf(const LensBlurParams& params) {
    return params.eBlurType == LENS_BLUR_CIRCULAR ? params.settingCircular : params.settingZoom;
}

HRESULT NotSupported(const LensBlurParams& params) {
    DbgLog("Not supported!!! Blur type(%d)", params.eBlurType);
    return S_OK;
}

// The generate calls read no pixel, so they get none.
BlurImageDesc SizeOnly(int32_t nWidth, int32_t nHeight) {
    return {.width = nWidth, .height = nHeight, .regionWidth = nWidth, .regionHeight = nHeight};
}

HRESULT Generate(IBlur& blur, const SourceInfo& source, const LensBlurParams& params, bool bChunk) {
    const BlurImageDesc image = SizeOnly(source.source.nWidth, source.source.nHeight);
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

}  // namespace

bool CLensBlurControl::IsNoEffect(const LensBlurParams& params) {
    switch (params.eBlurType) {
        case LENS_BLUR_MEAN:
            return !(params.dAmount > 0);
        case LENS_BLUR_BOKEH:
            return params.settingBokeh.nStrength <= 0;
        case LENS_BLUR_CIRCULAR:
        case LENS_BLUR_ZOOM:
            return !(RadialOf(params).fStrength > 0);
        case LENS_BLUR_TYPE4:
            return params.settingType4.nValue == 0;
        default:
            return true;
    }
}

int32_t CLensBlurControl::GetNeighborSize(const SourceInfo& source, const LensBlurParams& params) {
    const int32_t width = source.source.nWidth, height = source.source.nHeight;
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
    m_nGenerated = 0;
    if (!m_pLensBlurStrategy) {
        const auto pLoader = g_DraxilLoaderPtr.Get();
        CHECK_PTR(pLoader);
        CHECK_HR(pLoader->CreateBlur(m_pLensBlurStrategy, setting.eEffectVersion));
    }
    m_bChunk = source.source.ppBuffer;
    CHECK_HR(Generate(*m_pLensBlurStrategy, source, setting.params, m_bChunk));
    m_nGenerated = source.render.nSerial;
    return S_OK;
}

HRESULT CLensBlurControl::GetBlur(const SourceInfo& source, const PixelBuffer& pixelBufferIn,
                                  const LensBlurParams& params, const PixelBuffer& pixelBufferBlur) const {
    CHECK_PTR(pixelBufferBlur.pBuffer);
    if (!IsWithin<int32_t>(params.eBlurType, LENS_BLUR_MEAN, LENS_BLUR_TYPE4)) return NotSupported(params);
    CHECK_HR(CopyPlane<uint16_t>(pixelBufferIn.View(), pixelBufferBlur.View()));
    if (params.eBlurType == LENS_BLUR_MEAN) {
        return CBlurControl::GetBlur(
            pixelBufferBlur,
            CBlurControl::GetBlurRadius(source.source.nWidth, source.source.nHeight, params.dAmount));
    }
    if (!m_pLensBlurStrategy || m_nGenerated != source.render.nSerial) return E_FAIL;
    return m_fnGetOpticalBlur(source, params, pixelBufferBlur);
}

HRESULT CLensBlurControl::m_fnGetOpticalBlur(const SourceInfo& source, const LensBlurParams& params,
                                             const PixelBuffer& pixelBufferBlur) const {
    IBlur& blur = *m_pLensBlurStrategy;
    BlurImageDesc image{.width = source.source.nWidth,
                        .height = source.source.nHeight,
                        .stride = pixelBufferBlur.nStride * 2,
                        .data = pixelBufferBlur.pBuffer,
                        .x = source.rectInput.left,
                        .y = source.rectInput.top,
                        .regionWidth = pixelBufferBlur.nWidth,
                        .regionHeight = pixelBufferBlur.nHeight};
    if (params.eBlurType == LENS_BLUR_TYPE4) return blur.GetMotionBlurImage(&image);
    if (params.eBlurType == LENS_BLUR_BOKEH) {
        // This call alone has the two sizes the other way round.
        std::swap(image.width, image.regionWidth);
        std::swap(image.height, image.regionHeight);
        const BokehSetting& bokeh = params.settingBokeh;
        return blur.GetBokehImage(&image, BokehProcessMode{bokeh.mode}, BokehShape{bokeh.shape},
                                  bokeh.nStrength);
    }

    std::vector<uint16_t*> rows;
    if (m_bChunk) {
        for (int32_t y = 0; y < pixelBufferBlur.nHeight; ++y) rows.push_back(pixelBufferBlur.Row(y));
        image.data = rows.data();
    }
    const auto circular = m_bChunk ? &IBlur::GetCircularBlurImageChunk : &IBlur::GetCircularBlurImage;
    const auto zoom = m_bChunk ? &IBlur::GetZoomBlurImageChunk : &IBlur::GetZoomBlurImage;
    const RadialBlurSetting& radial = RadialOf(params);
    return (blur.*(params.eBlurType == LENS_BLUR_CIRCULAR ? circular : zoom))(&image, radial.fStrength,
                                                                              radial.fBlurDirection);
}

HRESULT CLensBlurControl::ReleaseBuffers() {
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

    bool HasNoEffect(const CMaskBlurInfoSetting& setting) const override {
        return setting.params.eBlurType == LENS_BLUR_MEAN || CLensBlurControl::IsNoEffect(setting.params);
    }

    HRESULT Process(const Call& call) const override {
        return services().buffer.Get<CLensBlurControl>().GenerateBlur(call.source, call.setting);
    }
};

// The blurred block does not depend on the mask, so dragging the focus only blends.
struct MaskBlurTaskCache final : OwnSettingTaskCache {
    static constexpr TaskID kTaskID = TASK_LENS_BLUR_MASK;
    static constexpr const char* kContent = "lens blur mask";

    OwnedPixelBuffer pixelBufferCache;

    HRESULT CreateCache(int32_t width, int32_t height) {
        DbgLog("[DataCache] create blur mask: (%d, %d)", width, height);
        return CreateScratchBuffer(width, height, 4, pixelBufferCache);
    }
};

struct CSetLensBlurMask final : MaskedEffectTask<CBaseEffect, CMaskLensBlurSetting, void,
                                                 CachedTaskData<MaskBlurTaskCache, MaskTaskData>> {
    using Cache = CKeyedDataCache<MaskBlurTaskCache>;

    ColorSpace GetWorkColorSpace() const override { return ROMMRGB_SPACE; }

    bool HasNoEffect(const CMaskLensBlurSetting& setting) const override {
        return CLensBlurControl::IsNoEffect(setting.params);
    }

    int32_t OverlapSize(const SourceInfo& source, const CMaskLensBlurSetting& setting) const override {
        return CLensBlurControl::GetNeighborSize(source, setting.params);
    }

    HRESULT Prepare(const PrepareCall& call) const override {
        if (call.taskData.masks.empty()) return E_INVALIDARG;
        CHECK_HR(CheckMask(call.taskData.masks[0], call.in));
        const auto blur = [&](MaskBlurTaskCache& entry) {
            return services().buffer.Get<CLensBlurControl>().GetBlur(
                call.source, call.in, call.setting.params, entry.pixelBufferCache);
        };
        return call.taskData.Prepare(services(), call.source, blur);
    }

    HRESULT Process(const Call& call) const override {
        const MVRECT wanted = call.source.OutputInInput();
        return CBlurControl::ApplyBlur(call.out.Sub(wanted),
                                       call.taskData.cached->pixelBufferCache.Sub(wanted),
                                       call.taskData.masks[0].Sub(wanted));
    }
};

}  // namespace

TaskRows LensBlurTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CInternalBlurInfo>(TASK_BLUR_INFO, EFFECT_VERSION_7),
        MakeTaskRow<CSetLensBlurMask>(TASK_LENS_BLUR_MASK, EFFECT_VERSION_7),
    };
    return kRows;
}

}  // namespace pixora
