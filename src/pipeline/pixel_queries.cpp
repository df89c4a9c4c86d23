/*
 * Answers questions about a single pixel while it borrows the image's renderer through
 * WithRenderer. The colour temperature comes from the source picture by way of the dropper
 * processor. The two map queries read what a render has left in the image cache and derive hue or
 * tone weights from it. The first step that fails ends the query, and its result goes to the
 * caller.
 */
#include "pipeline/pixel_queries.h"

#include <algorithm>

#include "effects/colour/auto_white_balance.h"
#include "effects/colour/hue_bands.h"
#include "effects/tone/tone_curve.h"
#include "pipeline/image.h"
#include "pixel/buffer_control.h"
#include "pixel/hsv.h"
#include "tasks/no_setting_task.h"

namespace pixora {
namespace {

// The cache fills a local array first, so a failed lookup leaves pixelInfo as it was.
HRESULT ReadMap(CImage& image, ImageCacheType eType, int32_t x, int32_t y, PixelInfo& pixelInfo) {
    std::array<uint16_t, 3> RGB;
    CHECK_HR(image.WithRenderer([&](Renderer& renderer, const RenderRequest&) {
        return renderer.Services().buffer.Get<CImageCacheManager>().GetCachePixel(RGB, x, y, eType);
    }));
    std::ranges::copy(RGB, pixelInfo.ROMMRGB);
    return S_OK;
}

}  // namespace

HRESULT QueryColorTemperature(CImage& image, int32_t x, int32_t y, TrTaskInfo& resultTaskInfo) {
    return image.WithRenderer([&](Renderer& renderer, const RenderRequest&) -> HRESULT {
        const CNoSettingTask task(TASK_DROPPER_TEMPERATURE, resultTaskInfo.eEffectVersion);
        const auto* const pDropProcessor =
            dynamic_cast<const Dropper*>(renderer.Factory().GetTaskProcesor(task));
        // Null also when the factory's processor for this task is not a Dropper.
        CHECK_PTR(pDropProcessor);
        const HostRows& picture = renderer.Source().source;
        if (!picture.HasSamples()) return E_INVALIDARG;
        uint16_t RGB[3];
        CHECK_HR(CBufferControl::m_fnGetPixelRGB(picture, x, y, RGB));
        return pDropProcessor->GetDropColorTemperature(RGB, resultTaskInfo.whiteBalanceSetting);
    });
}

HRESULT QueryTATMapInfo(CImage& image, int32_t x, int32_t y, PixelInfo& pixelInfo) {
    CHECK_HR(ReadMap(image, TAT_MAP_CACHE, x, y, pixelInfo));
    const auto [red, green, blue] = pixelInfo.ROMMRGB;
    auto& [hue, saturation, value] = pixelInfo.HSV;
    RGB16ToHSV(red, green, blue, hue, saturation, value);
    if (saturation != 0)
        return GetHueWeight(hue, pixelInfo.hueColor1, pixelInfo.hueColor2, pixelInfo.dWeight1,
                            pixelInfo.dWeight2);
    // A grey such as (500, 500, 500) has saturation 0 and therefore no hue to weigh: both bands
    // become -1 with weight 0.
    pixelInfo.hueColor1 = pixelInfo.hueColor2 = -1;
    pixelInfo.dWeight1 = pixelInfo.dWeight2 = 0;
    return S_OK;
}

HRESULT QueryToneCurveTATMapInfo(CImage& image, int32_t x, int32_t y, PixelInfo& pixelInfo) {
    CHECK_HR(ReadMap(image, TONE_CURVE_MAP_CACHE, x, y, pixelInfo));
    // 65535 is the top of the 16-bit samples that ReadMap delivers.
    CToneCurveControl::GetTonePixelMap(pixelInfo.ROMMRGB, 65535, pixelInfo.dToneWeight);
    return S_OK;
}

}  // namespace pixora
