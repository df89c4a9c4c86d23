/*
 * Rewrites the pixel values of one setting in place, so that a render on a reduced buffer works at
 * the same spots as on the host's picture. The task identifier picks the concrete type, and a
 * helper for that type divides its coordinates, sizes or radii. Effects that take a ratio get the
 * inverse of the scale instead. Settings of other tasks pass through unchanged. The divided values
 * replace the old ones, so a second call on the same setting scales them twice.
 */
#include "pipeline/scale_task.h"

#include <algorithm>

#include "effects/detail/lens_blur.h"
#include "effects/detail/noise.h"
#include "effects/detail/sharpness.h"
#include "effects/detail/sharpness_mask.h"
#include "effects/detail/sharpness_planes.h"
#include "effects/light/light.h"
#include "retouch/object.h"
#include "retouch/red_eye.h"
#include "retouch/spot.h"
#include "runtime/round.h"

namespace pixora {
namespace {

// To the nearest pixel.
template <class... Value>
void ScalePixels(float fScale, Value&... values) {
    ((values = Round(static_cast<float>(values) / fScale)), ...);
}

// What was there keeps at least a pixel.
void ScaleCrop(CropRegion& crop, float fScale) {
    // Each value is rounded by itself, so the far edge can move by a pixel: at scale 2, left 101
    // and width 5 become 51 and 3 and end at 54, while 106 / 2 is 53.
    ScalePixels(fScale, crop.nLeft, crop.nTop, crop.nWidth, crop.nHeight);
    if (crop.nWidth == 0) crop.nWidth = 1;
    if (crop.nHeight == 0) crop.nHeight = 1;
}

void ScaleSpot(CSpotRemoveSetting& spot, float fScale) {
    ScalePixels(fScale, spot.nSrcX, spot.nSrcY, spot.nDstX, spot.nDstY, spot.nRadius, spot.nFeather);
    // Only the radius is held at 1; the feather may round down to 0.
    spot.nRadius = std::max(spot.nRadius, 1);
}

void ScaleObject(TrObjectInfo& object, float fScale) {
    ScalePixels(fScale, object.nSelectX, object.nSelectY, object.nShiftX, object.nShiftY);
    for (int32_t* pSize :
         {&object.nSelectWidth, &object.nSelectHeight, &object.nShiftWidth, &object.nShiftHeight}) {
        // Sizes go one by one because each is lifted to 1 after rounding, while the positions
        // above may become 0.
        ScalePixels(fScale, *pSize);
        *pSize = std::max(*pSize, 1);
    }
}

constexpr float kSmallestRadius = 1.6f;

// The render judges the radius that the host sent: a bad one stays so, and a good one does not get there.
void SetScaledRadius(float& fRadius, float fScaled) {
    // This looks at the host's value, before the clamp below could turn a bad radius into a valid
    // one.
    if (!IsSharpnessRadius(fRadius)) return;
    fRadius = std::clamp<float>(fScaled, kSmallestRadius, kLargestSharpnessRadius);
}

// Strong reductions need a wider sharpening than their scale says.
void ScaleRadius(float& fRadius, float fScale) {
    const float scaled = fRadius / fScale;
    // Radius 8 at scale 4 gives 2, then 2 * 7 / 15 + 1.6, about 2.53. A scale of 3.33f still
    // counts as weak, since that float lies just below the double 3.33.
    SetScaledRadius(fRadius, fScale <= 3.33 ? scaled : scaled * 7 / 15 + kSmallestRadius);
}

void ScaleBlur(LensBlurParams& params, float fScale) {
    RadialBlurSetting* blur = params.eBlurType == LENS_BLUR_CIRCULAR ? &params.settingCircular
                              : params.eBlurType == LENS_BLUR_ZOOM   ? &params.settingZoom
                                                                     : nullptr;
    // Other blur types keep their values.
    if (!blur) return;
    blur->fInfo0 /= fScale;
    blur->fInfo1 /= fScale;
}

}  // namespace

// The casts below are unchecked, so eTaskID must match the real type of the setting.
void ScaleTaskInfo(CBaseTaskInfo& task, float fScale) {
    // Leaves even a radius below kSmallestRadius alone.
    if (fScale == 1.0f) return;
    switch (task.eTaskID) {
        case TASK_SHARPNESS: {
            auto& setting = static_cast<CSharpenSetting&>(task);
            ScaleRadius(setting.fRadius, fScale);
            ScaleRadius(setting.fInfoRadius, fScale);
            break;
        }
        case TASK_SHARPNESS_MASK:
            for (auto& entry : static_cast<CMaskSharpnessSettingArray&>(task).vecMaskSetting) {
                // Masks have no widening for strong reductions: 8 at scale 4 becomes 2.
                SetScaledRadius(entry.fRadius, entry.fRadius / fScale);
            }
            break;
        case TASK_CROP_ROTATE:
            ScaleCrop(static_cast<CBaseCropSetting&>(task), fScale);
            break;
        case TASK_RED_EYE_RECOVERY: {
            auto& eye = static_cast<CRedEyeRecoverySetting&>(task);
            ScalePixels(fScale, eye.nCx, eye.nCy, eye.nMajor, eye.nMinor, eye.nOutMajor, eye.nOutMinor);
            break;
        }
        case TASK_GENERATE_SPOT:
            for (auto& spot : static_cast<CSpotGenerateSetting&>(task).vecSpotSetting)
                ScaleSpot(spot, fScale);
            break;
        case TASK_GENERATE_OBJECT:
            for (auto& object : static_cast<CObjectGenerateSetting&>(task).vecMaskSetting)
                ScaleObject(object, fScale);
            break;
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
