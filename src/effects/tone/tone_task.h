/*
 * Ties the tone engine, its setting and its curve into a task that maps a picture with SetTone.
 */
#pragma once

#include "effects/tone/tone.h"
#include "tasks/effect_task.h"

namespace pixora {

struct CSetTone : EffectTask<CToneControl, CToneSetting, CToneData> {
    HRESULT Process(const Call& call) const override {
        return engine().SetTone(call.in, call.out, *call.data);
    }
};

}  // namespace pixora
