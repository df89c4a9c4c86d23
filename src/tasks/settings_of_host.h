#pragma once

#include <memory>
#include <set>

#include "tasks/base_setting.h"

namespace pixora {

// Settings that the host got back as records. Those that lend a table live as long as this.
class SettingsOfHost {
public:
    void Keep(const std::shared_ptr<CBaseTaskInfo>& ptrTask) {
        if (ptrTask && ptrTask->LendsTable()) m_settings.insert(ptrTask);
    }

private:
    std::set<std::shared_ptr<CBaseTaskInfo>> m_settings;
};

}  // namespace pixora
