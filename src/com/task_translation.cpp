#include "com/task_translation.h"

#include <algorithm>

#include "bridges/velmor_control.h"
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
#include "effects/light/clarity.h"
#include "effects/light/clarity_mask.h"
#include "effects/light/light.h"
#include "effects/light/saturation.h"
#include "effects/light/saturation_mask.h"
#include "effects/tone/camera_correction.h"
#include "effects/tone/dodge_burn.h"
#include "effects/tone/exposure.h"
#include "effects/tone/hdr.h"
#include "effects/tone/histogram.h"
#include "effects/tone/levels.h"
#include "effects/tone/tone.h"
#include "effects/tone/tone_curve.h"
#include "effects/tone/tone_mask.h"
#include "face/face_settings.h"
#include "geometry/crop_rotate.h"
#include "geometry/lens_correction.h"
#include "geometry/vignette.h"
#include "masks/show_mask.h"
#include "retouch/object.h"
#include "retouch/red_eye.h"
#include "retouch/skin_smoothing.h"
#include "retouch/skin_tone.h"
#include "retouch/spot.h"
#include "retouch/tooth_whitening.h"
#include "runtime/log.h"
#include "tasks/buffer_settings.h"
#include "tasks/no_setting_task.h"
#include "warp/warp_generate.h"

namespace pixora {
namespace {

// Makes settings from one record, in the order in which their tasks are added.
class TaskBuilder {
public:
    TaskBuilder(const TrTaskInfo& info, const SourceFilterContext& context)
        : m_info(info), m_context(context) {}

    TaskList vecPtrTaskInfos;
    TaskList vecPtrInfoTasks;

    bool IsVideoMode() const { return m_context.eProcessMode == PROCESS_VIDEO; }
    bool IsFinite() const { return m_bFinite; }

    // Without an identifier, that of the record or else the one of the class.
    template <class T>
    std::shared_ptr<T> Make(TaskID eTaskID = TASK_NONE) {
        SourceFilterContext context = m_context;
        if (eTaskID != TASK_NONE) context.eTaskID = eTaskID;
        auto setting = MakeSetting<T>(m_info, context);
        m_bFinite = m_bFinite && setting->IsFinite();
        return setting;
    }

    void Add(std::shared_ptr<CBaseTaskInfo> task) { vecPtrTaskInfos.push_back(std::move(task)); }
    void AddInfo(std::shared_ptr<CBaseTaskInfo> task) { vecPtrInfoTasks.push_back(std::move(task)); }

    template <class T>
    T& Add(TaskID eTaskID = TASK_NONE) {
        auto setting = Make<T>(eTaskID);
        Add(setting);
        return *setting;
    }
    template <class T>
    T& AddInfo() {
        auto setting = Make<T>();
        AddInfo(setting);
        return *setting;
    }

    // A task without parameters.
    CNoSettingTask& AddStep(TaskID eTaskID) {
        auto task = std::make_shared<CNoSettingTask>(eTaskID, m_context.eEffectVersion);
        Add(task);
        return *task;
    }
    CNoSettingTask& AddStep() { return AddStep(m_info.eTaskID); }

private:
    const TrTaskInfo& m_info;
    const SourceFilterContext m_context;
    bool m_bFinite = true;
};

template <class... T>
void Add(TaskBuilder& build) {
    (build.Add<T>(), ...);
}

// The same values serve an analysis or mask of the whole picture and the task itself.
template <class T, TaskID kFirst>
void AddTwice(TaskBuilder& build) {
    build.Add<T>(kFirst);
    build.Add<T>();
}

// Collects what is to be done, then does it.
template <class T, TaskID kApply>
void Generate(TaskBuilder& build) {
    build.Add<T>();
    build.AddStep(kApply);
}

template <class T, class Info>
void WithInfo(TaskBuilder& build) {
    const auto setting = build.Make<T>();
    if (!setting->IsNoEffect()) build.AddInfo<Info>();
    build.Add(setting);
}

void Step(TaskBuilder& build) {
    build.AddStep();
}

// Some tasks are the same in all versions and keep the first one.
void Detect(TaskBuilder& build) {
    build.AddStep().eEffectVersion = EFFECT_VERSION_3;
}

void Light(TaskBuilder& build) {
    const auto light = build.Make<CLightDetailSetting>();
    if (light->IsNoEffect()) return;
    build.Add(light);
    build.AddInfo<CLightInfoSetting>();
}

void Tone(TaskBuilder& build) {
    Light(build);
    build.Add<CExposureSetting>();
    build.Add<CToneSetting>();
}

void ToneMask(TaskBuilder& build) {
    build.Add<CExposureSetting>();
    build.Add<CMaskToneSettingArray>().eEffectVersion = EFFECT_VERSION_3;
}

void Hdr(TaskBuilder& build) {
    const auto hdr = build.Make<CHDRSetting>();
    if (hdr->IsNoEffect()) return;
    hdr->eEffectVersion = EFFECT_VERSION_3;
    if (build.IsVideoMode()) build.AddStep(TASK_VELMOR_HDR);
    build.Add(hdr);
    build.AddInfo<CHDRInfoSetting>().eEffectVersion = EFFECT_VERSION_3;
}

void Noise(TaskBuilder& build) {
    if (build.IsVideoMode()) build.AddStep(TASK_VELMOR_DENOISE);
    build.Add<CNoiseSetting>(TASK_NOISE_INFO);
    build.AddStep(TASK_RELEASE_DENOISE);
    build.Add<CNoiseSetting>();
}

void Warp(TaskBuilder& build) {
    const auto warp = build.Make<CWarpGenerateSetting>();
    if (warp->IsNoEffect()) return;
    build.AddStep(TASK_APPLY_WARP);
    build.AddInfo(warp);
}

void EyeBagRemoval(TaskBuilder& build) {
    build.AddInfo<CInternalEyeBagRemovalInfoSetting>();
    build.Add<CEyeBagRemovalSetting>();
}

// The denoise and HDR library treats films apart only from version 5 on.
bool KnowsVideoMode(TaskID eTaskID, int32_t nVersion) {
    const bool bLibrary = eTaskID == TASK_NOISE || eTaskID == TASK_NOISE_MASK || eTaskID == TASK_HDR;
    return !bLibrary || nVersion >= EFFECT_VERSION_5;
}

struct SourceFilter {
    TaskID eTaskID;
    int32_t nVersion;  // serves later versions too, up to the next row of the task
    void (*build)(TaskBuilder&);
};

constexpr SourceFilter kSourceFilters[] = {
    {TASK_BLACK_WHITE, 3, Add<CBWSetting>},
    {TASK_SPOT_REMOVE, 3, Generate<CSpotGenerateSetting, TASK_APPLY_SPOT>},
    {TASK_OUTPUT_BUFFER, 3, Add<COutputBufferSetting>},
    {TASK_DETECT_AUTO_TONE, 3, Detect},
    {TASK_DETECT_AUTO_TONE, 4, Detect},
    {TASK_EYE_ENLARGE, 7, Add<CEyeEnlargeSetting>},
    {TASK_WHITE_BALANCE, 3, Add<CWhiteBalanceSetting>},
    {TASK_WHITE_BALANCE, 4, Add<CWhiteBalanceSetting>},
    {TASK_RED_EYE_RECOVERY, 3, Add<CRedEyeRecoverySetting>},
    {TASK_HISTOGRAM, 3, Add<CHistogramSetting>},
    {TASK_LEVEL_HISTOGRAM, 3, Add<CHistogramSetting>},
    {TASK_LEVEL_RGB_HISTOGRAM, 3, Add<CHistogramSetting>},
    {TASK_TONE_CURVE_HISTOGRAM, 3, Add<CHistogramSetting>},
    {TASK_TONE_CURVE_RGB_HISTOGRAM, 3, Add<CHistogramSetting>},
    {TASK_DETECT_AUTO_WHITE_BALANCE, 3, Detect},
    {TASK_DETECT_AUTO_WHITE_BALANCE, 4, Detect},
    {TASK_VELMOR_PROPERTY, 5, Add<CVelmorProertySetting>},
    {TASK_FACE_THINNING, 7, Add<CFaceThinningSetting>},
    {TASK_WHITE_BALANCE_MASK, 3, Add<CMaskWBSettingArray>},
    {TASK_WHITE_BALANCE_MASK, 4, Add<CMaskWBSettingArray4>},
    {TASK_DETECT_RED_EYE, 3, Add<CRedEyeDetectionSetting>},
    {TASK_EYE_BAG_REMOVAL, 7, EyeBagRemoval},
    {TASK_TONE, 3, Tone},
    {TASK_TONE, 4, Tone},
    {TASK_TONE, 6, Tone},
    {TASK_TONE, 8, Tone},
    {TASK_HSL_TAT_MAP, 3, Step},
    {TASK_DETECT_SPOT, 3, Add<CSpotRemoveSetting>},
    {TASK_TONE_MASK, 3, ToneMask},
    {TASK_TONE_MASK, 4, ToneMask},
    {TASK_LEVEL, 3, Add<CToneLevelSetting>},
    {TASK_HSL_COLOR, 3, Add<CHSVSetting>},
    {TASK_SHARPNESS, 3, AddTwice<CSharpenSetting, TASK_SHARPNESS_INFO>},
    {TASK_SHARPNESS_MASK, 3, Add<CMaskSharpnessSettingArray>},
    {TASK_OBJECT_REMOVE, 3, Generate<CObjectGenerateSetting, TASK_APPLY_OBJECT>},
    {TASK_VIGNETTE, 3, AddTwice<CVignetteSetting, TASK_VIGNETTE_MASK>},
    {TASK_LENS_CORRECT, 3, AddTwice<CLensCorrectSetting, TASK_LENS_CORRECT_INFO>},
    {TASK_CROP_ROTATE, 3, Add<CCropRotateSetting>},
    {TASK_WRINKLE_REMOVE, 3, Generate<CObjectGenerateSetting, TASK_APPLY_OBJECT>},
    {TASK_CLARITY, 3, Add<CClaritySetting>},
    {TASK_MESH_WARP, 3, Warp},
    {TASK_CLARITY_MASK, 3, Add<CMaskClaritySettingArray>},
    {TASK_SATURATION, 3, Add<CSaturationSetting>},
    {TASK_LIGHT_INFO, 3, Add<CLightInfoSetting>},
    {TASK_SATURATION_MASK, 3, Add<CMaskSaturationSettingArray>},
    {TASK_POST_VIGNETTE, 3, Add<CVignetteSetting>},
    {TASK_POST_VIGNETTE, 6, Add<CVignetteSetting>},
    {TASK_TONE_CURVE_TAT_MAP, 3, Step},
    {TASK_SHOW_MASK, 3, Add<CShowMaskSetting>},
    {TASK_LEVEL_RGB, 3, Add<CToneLevelRGBSetting>},
    {TASK_TOOTH_WHITENING, 3, Add<CMaskToothSetting>},
    {TASK_DODGE_BURN, 3, Add<CMaskDodgeBurnSettingArray>},
    {TASK_TONE_CURVE, 3, Add<CToneCurveSetting>},
    {TASK_TONE_CURVE_RGB, 3, Add<CToneCurveRGBSetting>},
    {TASK_BW_TINT, 3, Add<CTintSetting>},
    {TASK_BLACK_WHITE_MASK, 3, Add<CMaskBWSetting>},
    {TASK_BLUR_MASK, 3, Add<CMaskBlurSetting>},
    {TASK_SKIN_SMOOTH, 3, Add<CSkinSmoothSetting>},
    {TASK_LIGHT, 3, Light},
    {TASK_HSL_COLOR_MASK, 3, Add<CHSVMaskSetting>},
    {TASK_EXPOSURE_MASK, 3, Add<CExposureSetting>},
    {TASK_LIQUIFY, 3, Warp},
    {TASK_COLOR_REPLACE, 3, Add<CColorReplaceSetting>},
    {TASK_COLOR_REPLACE_MASK, 3, Add<CMaskColorRepSettingArray>},
    {TASK_SPLIT_TONE, 3, Add<CSplitToneEffectSetting>},
    {TASK_CAMERA_CORRECT, 3, Add<CExposureSetting, CCameraCorrectTable>},
    {TASK_CAMERA_CORRECT, 6, Add<CExposureSetting, CCameraCorrectTable>},
    {TASK_CAMERA_CORRECT, 8, Add<CCameraCorrectExpSetting, CCameraCorrectTable>},
    {TASK_SKIN_TONE, 6, WithInfo<CSkinToneSetting, CSkinToneInfoSetting>},
    {TASK_GRAIN, 6, Add<CGrainSetting>},
    {TASK_LENS_BLUR_MASK, 7, Add<CMaskBlurInfoSetting, CMaskLensBlurSetting>},
    {TASK_BW_TINT_MASKS, 7, Add<CBWTintMaskSettingArray>},
    {TASK_MEAN_BLUR_MASKS, 7, Add<CMaskBlurSettingArray>},
    {TASK_COLOR_SPLASH, 8, WithInfo<CColorsplashSetting, CColorsplashInfoSetting>},
    {TASK_COLOR_SPLASH_MASK, 8, WithInfo<CMaskColorsplashSetting, CMaskColorsplashInfoSetting>},
    {TASK_HUE_SHIFT, 8, Add<CHueShiftSetting>},
    {TASK_VELMOR_NEW_SEGMENT, 5, Step},
    {TASK_NOISE, 3, AddTwice<CNoiseSetting, TASK_NOISE_INFO>},
    {TASK_NOISE, 4, Noise},
    {TASK_NOISE, 5, Noise},
    {TASK_NOISE_MASK, 3, Add<CMaskNoiseSettingArray>},
    {TASK_NOISE_MASK, 4, Add<CMaskNoiseSettingArray>},
    {TASK_NOISE_MASK, 5, Add<CMaskNoiseSettingArray>},
    {TASK_HDR, 3, Hdr},
    {TASK_HDR, 5, Hdr},
};

const SourceFilter* FindSourceFilter(const TrTaskInfo& info) {
    const int32_t nVersion = std::clamp<int32_t>(info.eEffectVersion, EFFECT_VERSION_3, EFFECT_VERSION_8);
    const SourceFilter* found = nullptr;
    int32_t nFirstVersion = 0;
    for (const SourceFilter& filter : kSourceFilters) {
        if (filter.eTaskID != info.eTaskID) continue;
        if (nFirstVersion == 0) nFirstVersion = filter.nVersion;
        if (filter.nVersion <= nVersion) found = &filter;
    }
    if (found) return found;
    DbgLog("[m_fnSourceFilterByVersion<V%d>] Un-expected TaskID %d. Please check it.", nVersion,
           info.eTaskID);
    if (nFirstVersion > 0)
        DbgLog("TaskID %d wants an eEffectVersion from %d on.", info.eTaskID, nFirstVersion);
    return nullptr;
}

}  // namespace

HRESULT TranslateTask(const TrTaskInfo& info, ProcessMode eProcessMode, TaskList& vecPtrTaskInfos,
                      TaskList& vecPtrInfoTasks) {
    const SourceFilter* filter = FindSourceFilter(info);
    if (!filter) return S_FALSE;
    if (!KnowsVideoMode(filter->eTaskID, filter->nVersion)) eProcessMode = PROCESS_NORMAL;
    TaskBuilder build(info, {filter->eTaskID, filter->nVersion, eProcessMode});
    filter->build(build);
    if (!build.IsFinite()) return E_INVALIDARG;
    vecPtrTaskInfos = std::move(build.vecPtrTaskInfos);
    vecPtrInfoTasks = std::move(build.vecPtrInfoTasks);
    return S_OK;
}

}  // namespace pixora
