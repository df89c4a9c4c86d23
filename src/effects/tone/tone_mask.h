#pragma once

#include "effects/tone/tone.h"
#include "tasks/masked_setting.h"

namespace pixora {

// Brightness and contrast, -100..100 for each mask. The exposure in the same record is a task of its own.
struct CMaskToneSettingArray final
    : MaskedSetting<CMaskToneSettingArray, &TrTaskInfo::toneMaskSetting, 24, TASK_TONE_MASK, CToneSetting> {
    static auto Parameters(auto& r) { return std::tie(r.nBrightness, r.nContrast); }
};

}  // namespace pixora
