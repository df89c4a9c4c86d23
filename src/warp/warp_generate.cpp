#include "warp/warp_generate.h"

#include "tasks/information_task.h"
#include "warp/warp_field.h"

namespace pixora {
namespace {

// The entries of which the setting names something that moves pixels.
std::vector<SelectedWarp> GetWarpData(const WarpState& state, const CWarpGenerateSetting& setting) {
    MaskKeys keys;
    for (const CLiquifySetting& liquify : setting.vecLiquifySetting) {
        if (liquify.nWarpMaskID >= 0) keys.insert({false, liquify.nWarpMaskID});
        if (liquify.nBrushMaskID >= 0) keys.insert({true, liquify.nBrushMaskID});
    }
    std::vector<SelectedWarp> selected;
    for (const WarpEntry& entry : state.entries) {
        if (entry.mesh) {
            const auto isNamed = [&](const CMeshWarpSetting& mesh) { return entry.IsMesh(mesh.nWarpMaskID); };
            if (entry.HasEffect() && std::ranges::any_of(setting.vecMeshSetting, isNamed))
                selected.push_back({entry});
            continue;
        }
        // Protection behind the last warp point holds nothing back.
        size_t nEnd = 0;
        for (const auto& [key, strokes] : entry.liquify->Masks()) {
            if (!key.bProtect && keys.contains(key)) nEnd = std::max(nEnd, strokes.nEnd);
        }
        if (nEnd > 0) selected.push_back({entry, keys, nEnd});
    }
    return selected;
}

// Each effect version has a record, and all share the field. Only the record of its last user holds.
struct SharedField {
    WarpField field;
    std::optional<int32_t> nLastVersion;
};

// It looks at the store after each change of that; the record stays unless the selected entries differ.
struct CSetGenerateWarp final : InformationTask<CBaseEffect, CWarpGenerateSetting, CWarpInfoData> {
    CSetGenerateWarp() : InformationTask(kFrontTask) {}

    Revision KeptRevision(const SourceInfo&, const CWarpGenerateSetting& setting) const override {
        const auto& nLastVersion = services().picture.Get<SharedField>().nLastVersion;
        return nLastVersion && nLastVersion != setting.eEffectVersion ? NewRevision() : Store()->nRevision;
    }
    HRESULT Measure(const Call& call, CWarpInfoData& record) const override {
        auto& shared = services().picture.Get<SharedField>();
        shared.nLastVersion = call.setting.eEffectVersion;
        return shared.field.Update(GetWarpData(*Store(), call.setting), call.source, record);
    }
    bool IsSameRecord(const CWarpInfoData& then, const CWarpInfoData& now) const override {
        return then.nRevision == now.nRevision;
    }

    std::shared_ptr<const WarpState> Store() const {
        return services().picture.Get<CWarpingContainer>().ForRender();
    }
};

}  // namespace

TaskRows WarpGenerateTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetGenerateWarp>(TASK_GENERATE_WARP, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
