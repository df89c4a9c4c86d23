#include "pipeline/all_tasks.h"

#include "bridges/velmor_control.h"
#include "effects/colour/auto_white_balance.h"
#include "effects/colour/black_white.h"
#include "effects/colour/colour_replace.h"
#include "effects/colour/colour_splash.h"
#include "effects/colour/hsl.h"
#include "effects/colour/hsl_mask.h"
#include "effects/colour/hue_shift.h"
#include "effects/colour/split_tone.h"
#include "effects/colour/tint.h"
#include "effects/colour/white_balance.h"
#include "effects/colour/white_balance_mask.h"
#include "effects/detail/grain.h"
#include "effects/detail/lens_blur.h"
#include "effects/detail/mean_blur.h"
#include "effects/detail/noise.h"
#include "effects/detail/sharpness.h"
#include "effects/detail/sharpness_mask.h"
#include "effects/light/auto_saturation.h"
#include "effects/light/clarity.h"
#include "effects/light/clarity_mask.h"
#include "effects/light/light.h"
#include "effects/light/saturation.h"
#include "effects/light/saturation_mask.h"
#include "effects/tone/auto_tone.h"
#include "effects/tone/camera_correction.h"
#include "effects/tone/dodge_burn.h"
#include "effects/tone/exposure.h"
#include "effects/tone/hdr.h"
#include "effects/tone/histogram.h"
#include "effects/tone/levels.h"
#include "effects/tone/tone.h"
#include "effects/tone/tone_curve.h"
#include "effects/tone/tone_mask.h"
#include "effects/twins.h"
#include "face/eye_bags.h"
#include "face/eye_enlarge.h"
#include "face/face_thinning.h"
#include "geometry/crop_rotate.h"
#include "geometry/lens_correction.h"
#include "geometry/post_vignette.h"
#include "geometry/vignette.h"
#include "masks/brush.h"
#include "masks/show_mask.h"
#include "pipeline/cache_buffer_task.h"
#include "retouch/patches.h"
#include "retouch/red_eye_detection.h"
#include "retouch/skin_analysis.h"
#include "retouch/skin_smoothing.h"
#include "retouch/skin_tone.h"
#include "retouch/spot_detection.h"
#include "retouch/tooth_whitening.h"
#include "tasks/output_task.h"
#include "warp/warp_apply.h"
#include "warp/warp_generate.h"

namespace pixora {

const TaskTable& AllTasks() {
    // Never destroyed: a render may still run while the process ends.
    static const TaskTable& table = *new TaskTable({
        // clang-format off
        AutoSaturationTasks(),
        AutoToneTasks(),
        AutoWhiteBalanceTasks(),
        BlackWhiteTasks(),
        BlackWhiteTwins(),
        BrushTasks(),
        CameraCorrectionTasks(),
        ClarityMaskTasks(),
        ClarityTasks(),
        ClarityTwins(),
        ColourReplaceTasks(),
        ColourSplashTasks(),
        CropRotateTasks(),
        DodgeBurnTasks(),
        ExposureTasks(),
        ExposureTwins(),
        EyeBagTasks(),
        EyeEnlargeTasks(),
        FaceThinningTasks(),
        GrainTasks(),
        HdrTasks(),
        HistogramTasks(),
        HslMaskTasks(),
        HslTasks(),
        HslTwins(),
        HueShiftTasks(),
        kCacheTasks,
        kOutputTasks,
        LensBlurTasks(),
        LensCorrectTasks(),
        LevelTasks(),
        LightInfoTasks(),
        LightTasks(),
        LightTwins(),
        MeanBlurTasks(),
        NoiseTasks(),
        PatchTasks(),
        PostVignetteTasks(),
        RedEyeDetectionTasks(),
        RedEyeTasks(),
        SaturationMaskTasks(),
        SaturationTasks(),
        SaturationTwins(),
        SharpnessMaskTasks(),
        SharpnessTasks(),
        SharpnessTwins(),
        ShowMaskTasks(),
        SkinAnalysisTasks(),
        SkinSmoothingTasks(),
        SkinToneTasks(),
        SplitToneTasks(),
        SpotDetectionTasks(),
        SpotTasks(),
        TintTasks(),
        ToneCurveTasks(),
        ToneMaskTasks(),
        ToneTasks(),
        ToneTwins(),
        ToothWhiteningTasks(),
        VelmorTasks(),
        VignetteTasks(),
        WarpApplyTasks(),
        WarpGenerateTasks(),
        WhiteBalanceMaskTasks(),
        WhiteBalanceTasks(),
        WhiteBalanceTwins(),
        // clang-format on
    });
    return table;
}

}  // namespace pixora
