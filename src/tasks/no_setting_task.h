#pragma once

#include "tasks/setting.h"

namespace pixora {

// A task without parameters. It keeps one place in a task list however often it is pushed.
struct CNoSettingTask final : Setting<CNoSettingTask, CBaseTaskInfo, nullptr, TASK_NONE> {
    explicit CNoSettingTask(TaskID task, int32_t nVersion = EFFECT_VERSION_3) {
        eTaskID = task;
        eEffectVersion = nVersion;
    }

    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        return other && other->eTaskID == eTaskID ? S_OK : E_INVALIDARG;
    }

    HRESULT GetTrTaskInfo(TrTaskInfo& info) const override {
        info.eTaskID = eTaskID;
        return S_OK;
    }
};

}  // namespace pixora
