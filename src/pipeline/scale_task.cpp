#include "pipeline/scale_task.h"

#include <algorithm>

#include "effects/detail/lens_blur.h"
#include "effects/detail/noise.h"
#include "effects/detail/sharpness.h"
#include "effects/light/light.h"

namespace pixora {
namespace {

constexpr float kSmallestRadius = 1.6f;

// Strong reductions need a wider sharpening than their scale says.
float ScaleRadius(float fRadius, float fScale) {
    const float scaled = fScale <= 3.33 ? fRadius / fScale : fRadius / fScale * 7 / 15 + kSmallestRadius;
    return std::max(kSmallestRadius, scaled);
}

void ScaleBlur(LensBlurParams& params, float fScale) {
    RadialBlurSetting* blur = params.eBlurType == LENS_BLUR_CIRCULAR ? &params.settingCircular
                              : params.eBlurType == LENS_BLUR_ZOOM   ? &params.settingZoom
                                                                     : nullptr;
    if (!blur) return;
    blur->fInfo0 /= fScale;
    blur->fInfo1 /= fScale;
}

}  // namespace

void ScaleTaskInfo(CBaseTaskInfo& task, float fScale) {
    if (fScale == 1.0f) return;
    switch (task.eTaskID) {
        case TASK_SHARPNESS: {
            auto& setting = static_cast<CSharpenSetting&>(task);
            setting.fRadius = ScaleRadius(setting.fRadius, fScale);
            setting.fInfoRadius = ScaleRadius(setting.fInfoRadius, fScale);
            break;
        }
        case TASK_NOISE:
        case TASK_NOISE_INFO:
            static_cast<CNoiseSetting&>(task).resize_ratio = 1 / fScale;
            break;
        case TASK_NOISE_MASK:
            for (CNoiseSetting& setting : static_cast<CMaskNoiseSettingArray&>(task).vecMaskSetting) {
                setting.resize_ratio = 1 / fScale;
            }
            break;
        case TASK_LIGHT:
            static_cast<CLightDetailSetting&>(task).fResizeRatio = 1 / fScale;
            break;
        case TASK_LENS_BLUR_MASK:
            ScaleBlur(static_cast<CMaskLensBlurSetting&>(task).params, fScale);
            break;
        case TASK_BLUR_INFO:
            ScaleBlur(static_cast<CMaskBlurInfoSetting&>(task).params, fScale);
            break;
        default:
            break;
    }
}

}  // namespace pixora
