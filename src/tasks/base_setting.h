// The bases of all settings. A settings object describes one task: which one, in which version, and its
// parameters. Tasks share their settings, so an object in a task list is no longer changed.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "pixora/masks.h"
#include "pixora/result.h"
#include "pixora/task_info.h"
#include "tasks/scale.h"

namespace pixora {

struct CBaseTaskInfo;

using TaskList = std::vector<std::shared_ptr<CBaseTaskInfo>>;

enum SettingCategory : int32_t {
    CATEGORY_NONE = 0,
    CATEGORY_NO_SETTING = 1,
    CATEGORY_SIMPLE = 2,
    CATEGORY_EFFECT = 3,  // its task builds effect data before the blocks run, as masked tasks do
    CATEGORY_CROP = 4,
    CATEGORY_WARP = 5,
    CATEGORY_MASK_ARRAY = 6,
};

enum ProcessMode : int32_t {
    PROCESS_NORMAL = 1,
    PROCESS_VIDEO = 2,
};

struct SettingHeader {
    TaskID eTaskID = TASK_NONE;
    SettingCategory eCategory = CATEGORY_NONE;
    int32_t eEffectVersion = EFFECT_VERSION_3;
    bool bInfoTask = false;  // measures the whole picture, so its render runs in one block
    bool bDerived = false;   // a step that comes with the record of another task, each time that is pushed
    ProcessMode eProcessMode = PROCESS_NORMAL;
};

struct CBaseTaskInfo : SettingHeader {
    virtual ~CBaseTaskInfo() = default;

    virtual std::shared_ptr<CBaseTaskInfo> DeepCopy() const = 0;

    // Same task with the same parameters. Most classes leave out the effect version, and which masks they
    // name: MasksOf tells those.
    virtual bool IsEqual(const CBaseTaskInfo*) const { return false; }

    // Brings places and sizes from the host's coordinates to those of a buffer.
    virtual void ScaleBy(const Scale&) {}

    // The task would leave the picture as it is.
    virtual bool IsNoEffect() const { return false; }

    // Detections look at the picture as it is with the edits in front of them, without those that say no.
    virtual bool IsSeenByDetections() const { return true; }

    // Takes in a newer setting of the same task. Any answer but S_OK: the newer one replaces this one.
    virtual HRESULT MergeFrom(const CBaseTaskInfo*) { return S_FALSE; }

    // Writes the task into the host's record and leaves the records of other tasks alone.
    virtual HRESULT GetTrTaskInfo(TrTaskInfo& info) const = 0;

    // No parameter is infinite or not a number.
    virtual bool IsFinite() const { return true; }

protected:
    explicit CBaseTaskInfo(SettingCategory category = CATEGORY_NO_SETTING) { eCategory = category; }
    CBaseTaskInfo(const CBaseTaskInfo&) = default;
    CBaseTaskInfo& operator=(const CBaseTaskInfo&) = default;
};

struct CSimpleEffectSetting : CBaseTaskInfo {
protected:
    explicit CSimpleEffectSetting(SettingCategory category = CATEGORY_SIMPLE) : CBaseTaskInfo(category) {}
};

struct CBaseEffectSetting : CBaseTaskInfo {
    // As IsEqual, but only for parameters that the task's effect data depends on.
    virtual bool IsEqualParam(const CBaseTaskInfo* other) const { return IsEqual(other); }

protected:
    explicit CBaseEffectSetting(SettingCategory category = CATEGORY_EFFECT) : CBaseTaskInfo(category) {}
};

struct CBaseCropSetting : CBaseTaskInfo, CropRegion {
    static auto Region(auto& r) { return std::tie(r.fAngle, r.nLeft, r.nTop, r.nWidth, r.nHeight); }

protected:
    CBaseCropSetting() : CBaseTaskInfo(CATEGORY_CROP) {}
};

struct CBaseWarpSetting : CSimpleEffectSetting {
    int32_t nWarpMaskID = -1;

protected:
    CBaseWarpSetting() : CSimpleEffectSetting(CATEGORY_WARP) {}
};

template <class T>
void Append(std::vector<T>& to, const std::vector<T>& from) {
    to.insert(to.end(), from.begin(), from.end());
}

// For what counts once, however often a host pushes it.
template <class T>
void AppendNew(std::vector<T>& to, const std::vector<T>& from) {
    for (const T& value : from) {
        if (std::ranges::find(to, value) == to.end()) to.push_back(value);
    }
}

// A host may name the kind of a mask by the tool that made it.
constexpr int32_t MapMaskTaskID(int32_t nMaskType) {
    switch (nMaskType) {
        case TASK_BRUSH:
            return MASK_TYPE_BRUSH;
        case TASK_GRADIENT:
            return MASK_TYPE_GRADIENT;
        case TASK_SELECTION:
            return MASK_TYPE_SELECTION;
        default:
            return nMaskType;
    }
}

struct CBaseMaskSettingArray : CBaseEffectSetting {
    std::vector<MaskRef> vecMasks;  // by their MaskType

    void AddMask(const MaskRef& mask) { vecMasks.push_back({MapMaskTaskID(mask.nMaskType), mask.nMaskID}); }

    // The masks in their order. All warp masks are one, with identifier 0.
    std::vector<MaskRef> GetMaskList() const;

    // Whether strokes take away from a full mask, or add to an empty one. Without an answer, the host says.
    virtual std::optional<bool> HasInverseBrush() const { return {}; }

    // What is left of the task on a picture without masks. Null: nothing.
    virtual std::shared_ptr<CBaseTaskInfo> WithoutMasks() const { return nullptr; }

protected:
    CBaseMaskSettingArray() : CBaseEffectSetting(CATEGORY_MASK_ARRAY) {}
};

}  // namespace pixora
