#pragma once

#include <memory>
#include <set>

#include "tasks/base_setting.h"

namespace pixora {

// Settings that the host got back as records. Some records point to tables of their setting, which the host
// may read for as long as this lives.
class SettingsOfHost {
public:
    void Keep(const std::shared_ptr<CBaseTaskInfo>& ptrTask) {
        if (ptrTask && HasTable(ptrTask->eTaskID)) m_settings.insert(ptrTask);
    }

private:
    static bool HasTable(TaskID eTaskID) {
        return eTaskID == TASK_TONE_CURVE || eTaskID == TASK_TONE_CURVE_RGB || eTaskID == TASK_CAMERA_CORRECT;
    }

    std::set<std::shared_ptr<CBaseTaskInfo>> m_settings;
};

}  // namespace pixora
