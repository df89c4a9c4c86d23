/*
 * Runs the saturation engine as a task; a derived task can replace Process and keep the rest.
 */
#pragma once

#include "effects/light/saturation.h"
#include "tasks/effect_task.h"

namespace pixora {

class CSetSaturation : public EffectTask<CSaturationControl, CSaturationSetting> {
    HRESULT Process(const Call& call) const override {
        CHECK_HR(engine().SetSaturationEffect(call.in, call.out, call.setting));
        return S_OK;
    }
};

}  // namespace pixora
