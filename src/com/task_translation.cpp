#include "com/task_translation.h"

#include <algorithm>

#include "effects/colour/colour_splash.h"
#include "effects/detail/lens_blur.h"
#include "effects/detail/noise.h"
#include "effects/detail/sharpness.h"
#include "effects/light/light.h"
#include "effects/tone/camera_correction.h"
#include "effects/tone/exposure.h"
#include "effects/tone/hdr.h"
#include "effects/tone/tone.h"
#include "effects/tone/tone_mask.h"
#include "face/face_settings.h"
#include "geometry/lens_correction.h"
#include "geometry/vignette.h"
#include "pipeline/all_tasks.h"
#include "retouch/object.h"
#include "retouch/red_eye.h"
#include "retouch/skin_tone.h"
#include "retouch/spot.h"
#include "runtime/log.h"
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

    template <class T>
    bool IsVideoModeOf() const {
        return T::ModeIn(m_context) == PROCESS_VIDEO;
    }
    bool IsFinite() const { return m_bFinite; }

    // Without an identifier, that of the record or else the one of the class.
    template <class T>
    std::shared_ptr<T> Make(TaskID eTaskID = TASK_NONE) {
        SourceFilterContext context = m_context;
        if (eTaskID != TASK_NONE) context.eTaskID = eTaskID;
        return Checked(MakeSetting<T>(m_info, context));
    }

    void Add(std::shared_ptr<CBaseTaskInfo> task) { AddTo(vecPtrTaskInfos, std::move(task)); }
    void AddInfo(std::shared_ptr<CBaseTaskInfo> task) { AddTo(vecPtrInfoTasks, std::move(task)); }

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

    // The setting that the task itself names.
    void Add(const TaskRow& row) { Add(Checked(row.makeSetting(m_info, m_context))); }

    // A task without parameters.
    CNoSettingTask& AddStep(TaskID eTaskID) {
        auto task = std::make_shared<CNoSettingTask>(eTaskID, m_context.eEffectVersion);
        Add(task);
        return *task;
    }
    CNoSettingTask& AddStep() { return AddStep(m_info.eTaskID); }

private:
    template <class T>
    std::shared_ptr<T> Checked(std::shared_ptr<T> setting) {
        m_bFinite = m_bFinite && setting->IsFinite();
        return setting;
    }

    void AddTo(TaskList& tasks, std::shared_ptr<CBaseTaskInfo> task) {
        task->bDerived = task->eTaskID != m_info.eTaskID;
        tasks.push_back(std::move(task));
    }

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

// Also while the task has no effect: the information task may be the only one that names its brush, and what
// no task names is forgotten.
template <class T, class Info>
void WithInfo(TaskBuilder& build) {
    build.AddInfo<Info>();
    build.Add<T>();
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
    if (build.IsVideoModeOf<CHDRSetting>()) build.AddStep(TASK_VELMOR_HDR);
    build.Add(hdr);
    build.AddInfo<CHDRInfoSetting>().eEffectVersion = EFFECT_VERSION_3;
}

void Noise(TaskBuilder& build) {
    if (build.IsVideoModeOf<CNoiseSetting>()) build.AddStep(TASK_VELMOR_DENOISE);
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

// Most records are read into the setting of their task, see TaskRow. These are all others.
struct SourceFilter {
    TaskID eTaskID;
    int32_t nVersion;  // serves later versions too, up to the next row of the task
    void (*build)(TaskBuilder&);
};

constexpr SourceFilter kSourceFilters[] = {
    // Several tasks
    {TASK_TONE, 3, Tone},
    {TASK_TONE, 4, Tone},
    {TASK_TONE, 6, Tone},
    {TASK_TONE, 8, Tone},
    {TASK_TONE_MASK, 3, ToneMask},
    {TASK_TONE_MASK, 4, ToneMask},
    {TASK_LIGHT, 3, Light},
    {TASK_CAMERA_CORRECT, 3, Add<CExposureSetting, CCameraCorrectTable>},
    {TASK_CAMERA_CORRECT, 6, Add<CExposureSetting, CCameraCorrectTable>},
    {TASK_CAMERA_CORRECT, 8, Add<CCameraCorrectExpSetting, CCameraCorrectTable>},
    {TASK_HDR, 3, Hdr},
    {TASK_HDR, 5, Hdr},
    {TASK_COLOR_SPLASH, 8, WithInfo<CColorsplashSetting, CColorsplashInfoSetting>},
    {TASK_COLOR_SPLASH_MASK, 8, WithInfo<CMaskColorsplashSetting, CMaskColorsplashInfoSetting>},
    {TASK_SKIN_TONE, 6, WithInfo<CSkinToneSetting, CSkinToneInfoSetting>},
    {TASK_EYE_BAG_REMOVAL, 7, WithInfo<CEyeBagRemovalSetting, CInternalEyeBagRemovalInfoSetting>},
    {TASK_SHARPNESS, 3, AddTwice<CSharpenSetting, TASK_SHARPNESS_INFO>},
    {TASK_NOISE, 3, AddTwice<CNoiseSetting, TASK_NOISE_INFO>},
    {TASK_NOISE, 4, Noise},
    {TASK_NOISE, 5, Noise},
    {TASK_LENS_BLUR_MASK, 7, Add<CMaskBlurInfoSetting, CMaskLensBlurSetting>},
    {TASK_VIGNETTE, 3, AddTwice<CVignetteSetting, TASK_VIGNETTE_MASK>},
    {TASK_LENS_CORRECT, 3, AddTwice<CLensCorrectSetting, TASK_LENS_CORRECT_INFO>},
    {TASK_MESH_WARP, 3, Warp},
    {TASK_LIQUIFY, 3, Warp},
    {TASK_SPOT_REMOVE, 3, Generate<CSpotGenerateSetting, TASK_APPLY_SPOT>},
    {TASK_OBJECT_REMOVE, 3, Generate<CObjectGenerateSetting, TASK_APPLY_OBJECT>},
    {TASK_WRINKLE_REMOVE, 3, Generate<CObjectGenerateSetting, TASK_APPLY_OBJECT>},

    // Other versions than the task has rows for; a host that gets the task back sees them
    {TASK_EXPOSURE_MASK, 3, Add<CExposureSetting>},
    {TASK_NOISE_MASK, 3, Add<CMaskNoiseSettingArray>},
    {TASK_NOISE_MASK, 4, Add<CMaskNoiseSettingArray>},
    {TASK_NOISE_MASK, 5, Add<CMaskNoiseSettingArray>},

    // No record
    {TASK_LIGHT_INFO, 3, Add<CLightInfoSetting>},
    {TASK_HSL_TAT_MAP, 3, Step},
    {TASK_TONE_CURVE_TAT_MAP, 3, Step},
    {TASK_VELMOR_NEW_SEGMENT, 5, Step},

    // Detections. Their tasks work with the question of a call, which no host pushes.
    {TASK_DETECT_AUTO_TONE, 3, Detect},
    {TASK_DETECT_AUTO_TONE, 4, Detect},
    {TASK_DETECT_AUTO_WHITE_BALANCE, 3, Detect},
    {TASK_DETECT_AUTO_WHITE_BALANCE, 4, Detect},
    {TASK_DETECT_RED_EYE, 3, Add<CRedEyeDetectionSetting>},
    {TASK_DETECT_SPOT, 3, Add<CSpotRemoveSetting>},
};

// How an effect version reads the record of a task.
struct Reading {
    int32_t nVersion = 0;  // of the tasks that come of it; 0: the version does not know the task
    void (*build)(TaskBuilder&) = nullptr;  // or else
    const TaskRow* row = nullptr;           // whose task names the setting
};

Reading FindReading(TaskID eTaskID, int32_t nVersion) {
    Reading found;
    bool bFilters = false;
    for (const SourceFilter& filter : kSourceFilters) {
        if (filter.eTaskID != eTaskID) continue;
        bFilters = true;
        if (filter.nVersion <= nVersion) found = {filter.nVersion, filter.build};
    }
    if (bFilters) return found;
    const TaskRow* row = AllTasks().Find(eTaskID, nVersion);
    return row && row->makeSetting ? Reading{row->nVersion, nullptr, row} : Reading{};
}

void LogUnknown(TaskID eTaskID, int32_t nVersion) {
    DbgLog("[m_fnSourceFilterByVersion<V%d>] Un-expected TaskID %d. Please check it.", nVersion, eTaskID);
    for (int32_t nFirst = nVersion; ++nFirst <= EFFECT_VERSION_LATEST;) {
        if (FindReading(eTaskID, nFirst).nVersion == 0) continue;
        DbgLog("TaskID %d wants an eEffectVersion from %d on.", eTaskID, nFirst);
        return;
    }
}

}  // namespace

HRESULT TranslateTask(const TrTaskInfo& info, ProcessMode eProcessMode, TaskList& vecPtrTaskInfos,
                      TaskList& vecPtrInfoTasks) {
    const int32_t nVersion = KnownVersion(info.eEffectVersion);
    const Reading reading = FindReading(info.eTaskID, nVersion);
    if (reading.nVersion == 0) {
        LogUnknown(info.eTaskID, nVersion);
        return S_FALSE;
    }
    TaskBuilder build(info, {info.eTaskID, reading.nVersion, eProcessMode});
    if (reading.build) {
        reading.build(build);
    } else {
        build.Add(*reading.row);
    }
    if (!build.IsFinite()) return E_INVALIDARG;
    vecPtrTaskInfos = std::move(build.vecPtrTaskInfos);
    vecPtrInfoTasks = std::move(build.vecPtrInfoTasks);
    return S_OK;
}

}  // namespace pixora
