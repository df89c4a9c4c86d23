#pragma once

#include <vector>

#include "tasks/setting.h"

namespace pixora {

// Covers a round spot with another place of the picture.
struct CSpotRemoveSetting final : Setting<CSpotRemoveSetting, CSimpleEffectSetting, &TrTaskInfo::spotSetting,
                                          47, TASK_DETECT_SPOT, TASK_SPOT_REMOVE> {
    int32_t nSrcX = 0;  // centre of the place to copy from
    int32_t nSrcY = 0;
    int32_t nDstX = 0;  // centre of the spot
    int32_t nDstY = 0;
    int32_t nRadius = 0;
    int32_t nStyle = 0;    // 0 clone, 1 heal
    int32_t nOpacity = 1;  // 0..100 percent
    int32_t nFeather = 0;  // width of the soft rim around the radius

    static auto Parameters(auto& r) {
        return std::tie(r.nSrcX, r.nSrcY, r.nDstX, r.nDstY, r.nRadius, r.nStyle, r.nOpacity, r.nFeather);
    }
};

// All spots of a picture. Each one is rendered on what the earlier ones left.
struct CSpotGenerateSetting final
    : Setting<CSpotGenerateSetting, CSimpleEffectSetting, nullptr, 60, TASK_GENERATE_SPOT> {
    std::vector<CSpotRemoveSetting> vecSpotSetting;

    static auto Parameters(auto& r) { return std::tie(r.vecSpotSetting); }

    void Read(const TrTaskInfo& info) { vecSpotSetting.emplace_back().ReadRecord(info.spotSetting); }

    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        const auto* newer = SameTask(other);
        if (!newer) return E_INVALIDARG;
        Append(vecSpotSetting, newer->vecSpotSetting);
        return S_OK;
    }
};

}  // namespace pixora
