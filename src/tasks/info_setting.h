#pragma once

#include "tasks/setting.h"

namespace pixora {

// An analysis of the whole picture that has no parameters.
template <class Self, TaskID kTask>
struct PictureInfoSetting : Setting<Self, CBaseEffectSetting, nullptr, kTask> {
    static constexpr bool kInfoTask = true;
};

}  // namespace pixora
