#pragma once

#include "tasks/setting.h"

namespace pixora {

// The light that the picture was taken in and the one it should look like.
struct CWhiteBalanceSetting final : Setting<CWhiteBalanceSetting, CBaseEffectSetting,
                                            &TrTaskInfo::whiteBalanceSetting, 1, TASK_WHITE_BALANCE> {
    static constexpr bool kVersionCounts = true;
    static constexpr bool kHasVideoMode = true;

    int32_t nWhitePointTemperature = 5000;  // as shot, kelvin
    int32_t nWhitePointTint = 0;
    int32_t nTemperature = 5000;  // wanted, 2000..50000 kelvin
    int32_t nTint = 0;            // wanted, -300..300; positive toward green
    uint8_t bFlag = 1;            // kept for the host

    static auto Parameters(auto& r) {
        return std::tie(r.nWhitePointTemperature, r.nWhitePointTint, r.nTemperature, r.nTint, r.bFlag);
    }
};

// Whether two white-balance tasks ask for the same light.
inline bool HasSameTarget(const CBaseTaskInfo& a, const CBaseTaskInfo& b) {
    const auto& first = static_cast<const CWhiteBalanceSetting&>(a);
    const auto& second = static_cast<const CWhiteBalanceSetting&>(b);
    return first.nTemperature == second.nTemperature && first.nTint == second.nTint;
}

}  // namespace pixora
