/*
 * Runs the unmasked mapping on the CPU; the OpenCL task derives from it and replaces Process.
 */
#pragma once

#include "effects/colour/black_white.h"
#include "tasks/effect_task.h"

namespace pixora {

struct CSetBlackWhite : EffectTask<CBWControl, CBWSetting, CBWData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyBWMapping(call.in, call.out, *call.data);
    }
};

}  // namespace pixora
