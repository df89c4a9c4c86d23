#pragma once

#include <algorithm>

#include "tasks/setting.h"

namespace pixora {

// An analysis of the picture that holds until the white balance in front of it changes. The class says in
//   static bool IsSameWhiteBalance(const CBaseTaskInfo& a, const CBaseTaskInfo& b)
// what a change is. Two of these settings are never equal.
template <class Self, int32_t kKind, TaskID kTask>
struct PictureInfoSetting : Setting<Self, CBaseEffectSetting, nullptr, kKind, kTask> {
    TaskList vecTaskList;  // the tasks that the analysis was made for

    PictureInfoSetting() { this->bInfoTask = true; }

    bool IsEqual(const CBaseTaskInfo*) const override { return false; }

    // There are no parameters to copy, and the recorded list stays.
    HRESULT CopyFrom(const CBaseTaskInfo* other) override {
        return dynamic_cast<const Self*>(other) ? S_OK : E_INVALIDARG;
    }
    HRESULT CopyInfoFrom(const CBaseTaskInfo* other) override { return CopyFrom(other); }

    HRESULT MergeFromTaskList(const TaskList& tasks) override {
        if (!FindLast(tasks, kTask)) return S_OK;
        if (tasks.size() == 1 && vecTaskList.size() == 1) return S_OK;
        const CBaseTaskInfo* now = FindLast(tasks, TASK_WHITE_BALANCE);
        const CBaseTaskInfo* then = FindLast(vecTaskList, TASK_WHITE_BALANCE);
        if (now && then && Self::IsSameWhiteBalance(*now, *then)) return S_OK;
        vecTaskList = tasks;
        return S_FALSE;
    }

private:
    static const CBaseTaskInfo* FindLast(const TaskList& tasks, TaskID task) {
        const auto found = std::find_if(tasks.rbegin(), tasks.rend(),
                                        [task](const auto& entry) { return entry->eTaskID == task; });
        return found == tasks.rend() ? nullptr : found->get();
    }
};

}  // namespace pixora
