#pragma once

#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Differ only in how much saturation an exposure takes.
enum DodgeBurnType : int32_t { DODGE = 0, BURN = 1 };

struct MaskDodgeBurn {
    double dExposure = 0.0;    // -12..12; a burn, too, darkens only below 0
    double dSaturation = 0.0;  // 0 derives the saturation, any other value moves it with the exposure
    int32_t nType = DODGE;     // DodgeBurnType

    static auto Parameters(auto& r) { return std::tie(r.dExposure, r.dSaturation, r.nType); }
};

// Exposes the picture inside one mask and then inside another. Either may be missing.
struct CMaskDodgeBurnSettingArray final
    : MaskedSetting<CMaskDodgeBurnSettingArray, &TrTaskInfo::dodgeBurnSetting, TASK_DODGE_BURN,
                    MaskDodgeBurn> {
    void ReadRecord(const DodgeBurnSetting& record) {
        ReadSlot(record.dodge, DODGE);
        ReadSlot(record.burn, BURN);
    }
    void WriteRecord(DodgeBurnSetting& record) const {
        for (size_t i = 0; i < vecMaskSetting.size(); ++i) {
            const MaskDodgeBurn& entry = vecMaskSetting[i];
            DodgeBurnSlot& slot = entry.nType == DODGE ? record.dodge : record.burn;
            slot = {entry.dExposure, entry.dSaturation, vecMasks[i]};
        }
    }

    std::optional<bool> HasInverseBrush() const override { return false; }
    bool IsNoEffect() const override {
        return AmountsHaveNoEffect(vecMaskSetting, 12, &MaskDodgeBurn::dExposure);
    }

private:
    void ReadSlot(const DodgeBurnSlot& slot, DodgeBurnType eType) {
        if (slot.mask.nMaskID == -1) return;
        AddMask(slot.mask);
        vecMaskSetting.push_back({slot.dExposure, slot.dSaturation, eType});
    }
};

// Moves exposure and saturation, slot after slot. Only in the working space.
class CMaskDodgeBurnAdjuster final : public CBaseEffect {
public:
    HRESULT AdjustMaskDodgeBurn(const PixelBuffer& input, const PixelBuffer& output,
                                std::span<const MaskView> masks,
                                const CMaskDodgeBurnSettingArray& setting) const;
};

TaskRows DodgeBurnTasks();

}  // namespace pixora
