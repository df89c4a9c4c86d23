#pragma once

#include <cmath>

#include "tasks/setting.h"

namespace pixora {

// Film grain inside a mask.
struct CGrainSetting final
    : Setting<CGrainSetting, CBaseMaskSettingArray, &TrTaskInfo::grainSetting, 45, TASK_GRAIN> {
    double dAmount = 0.0;        // 0..100 percent
    double dGrainParam2 = 25.0;  // this and the next only make a new texture when they change
    double dGrainParam3 = 50.0;

    static auto Parameters(auto& r) { return std::tie(r.dAmount, r.dGrainParam2, r.dGrainParam3); }

    // A new amount keeps the texture.
    bool IsEqualParam(const CBaseTaskInfo* other) const override {
        const auto* same = SameTask(other);
        return same && HasSameTexture(*same);
    }
    bool HasSameParameters(const CGrainSetting& other) const {
        return dAmount == other.dAmount && HasSameTexture(other);
    }

private:
    bool HasSameTexture(const CGrainSetting& other) const {
        return std::abs(dGrainParam2 - other.dGrainParam2) <= 0.001 &&
               std::abs(dGrainParam3 - other.dGrainParam3) <= 0.001;
    }
};

}  // namespace pixora
