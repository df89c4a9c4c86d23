#pragma once

#include <algorithm>

#include "effects/tone/channel_tables.h"
#include "tasks/effect_task.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

inline constexpr int32_t kMaxLevelPivots = 5;

// A curve for each channel through pairs of input and output levels.
struct CToneLevelSetting final
    : RecordSetting<CToneLevelSetting, CBaseEffectSetting, &TrTaskInfo::levelSetting, TASK_LEVEL> {
    static auto Parameters(auto& r) {
        return std::tie(r.nCount, r.channels[0].nInput, r.channels[0].nOutput, r.channels[1].nInput,
                        r.channels[1].nOutput, r.channels[2].nInput, r.channels[2].nOutput);
    }

    void ReadRecord(const Record& record) {
        Setting::ReadRecord(record);
        nCount = std::clamp(nCount, 0, kMaxLevelPivots);
    }

    bool IsNoEffect() const override;
};

// One such curve for all channels together.
struct CToneLevelRGBSetting final
    : RecordSetting<CToneLevelRGBSetting, CBaseEffectSetting, &TrTaskInfo::levelRGBSetting, TASK_LEVEL_RGB> {
    static auto Parameters(auto& r) { return std::tie(r.nCount, r.pivots.nInput, r.pivots.nOutput); }

    void ReadRecord(const Record& record) {
        Setting::ReadRecord(record);
        nCount = std::clamp(nCount, 0, kMaxLevelPivots);
    }

    bool IsNoEffect() const override;
};

struct CToneLevelData final : ChannelTables {};

struct CToneLevelRGBData final : CBaseEffectData {
    RuleTable curve;
};

// Sends the input levels to the output levels and everything between them along.
class CToneLevelControl final : public CBaseEffect {
public:
    // E_INVALIDARG for a level that is not from 0 to 255, except in 8-bit work.
    HRESULT GenerateEffectData(const CToneLevelSetting& setting, CToneLevelData& data) const;
    HRESULT GenerateEffectData(const CToneLevelRGBSetting& setting, CToneLevelRGBData& data) const;

    HRESULT ApplyToneMapping(const PixelBuffer& in, const PixelBuffer& out, const CToneLevelData& data) const;
    HRESULT ApplyToneRGBMapping(const PixelBuffer& in, const PixelBuffer& out,
                                const CToneLevelRGBData& data) const;
};

TaskRows LevelTasks();

}  // namespace pixora
