#include "masks/brush.h"

#include "masks/brush_strokes.h"
#include "tasks/effect_task.h"
#include "tasks/mask_data.h"

namespace pixora {
namespace {

struct CInternalCreateBrush final : EffectTask<CBaseEffect, CCreateBrushSetting> {
    CInternalCreateBrush() : EffectTask({.bOnlyLooks = true}) {}

    bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const override {
        return MasksOf(a) == MasksOf(b);
    }

    // A new dab that heeds no colour leaves this revision alone, and with it the snapshots behind this task:
    // whoever reads the mask draws such dabs itself.
    Revision KeptRevision(const SourceInfo&, const CCreateBrushSetting& setting) const override {
        const auto& brushes = services().buffer.Get<CBrushInfoContainer>();
        Revision newest = 0;
        for (const MaskRef& mask : setting.vecMasks)
            newest = std::max(newest, brushes.GetBrushInfo(mask.nMaskID).coloured);
        return newest;
    }

    HRESULT Process(const Call& call) const override {
        std::vector<MaskView> masks;
        return services().buffer.Get<MaskData>().PrepareMasks(call.source, call.setting, call.in, masks);
    }
};

}  // namespace

TaskRows BrushTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CInternalCreateBrush>(TASK_CREATE_BRUSH, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
