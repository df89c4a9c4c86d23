#pragma once

#include "tasks/masked_setting.h"

namespace pixora {

// All objects of a picture that are cloned or removed, and its wrinkles. Each is selected by a mask.
struct CObjectGenerateSetting final
    : MaskedSetting<CObjectGenerateSetting, nullptr, 61, TASK_GENERATE_OBJECT, TrObjectInfo> {
    static auto Parameters(auto& r) {
        return std::tie(r.nMaskTaskID, r.nMaskID, r.nSelectX, r.nSelectY, r.nSelectWidth, r.nSelectHeight,
                        r.nShiftX, r.nShiftY, r.nShiftWidth, r.nShiftHeight, r.bFillSelection, r.fScale,
                        r.nCloneMode);
    }

    void Read(const TrTaskInfo& info) {
        Add(info.eTaskID == TASK_WRINKLE_REMOVE ? info.wrinkleSetting : info.objectSetting);
    }

    // An object that comes again with the same mask takes the place of its earlier version.
    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        const auto* newer = SameTask(other);
        if (!newer) return E_INVALIDARG;
        for (const TrObjectInfo& object : newer->vecMaskSetting) {
            const auto same = std::find_if(vecMaskSetting.begin(), vecMaskSetting.end(), [&](const auto& o) {
                return MapMaskTaskID(o.nMaskTaskID) == MapMaskTaskID(object.nMaskTaskID) &&
                       o.nMaskID == object.nMaskID;
            });
            if (same == vecMaskSetting.end()) {
                Add(object);
            } else {
                *same = object;
            }
        }
        return S_OK;
    }

private:
    void Add(const TrObjectInfo& object) {
        AddMask({object.nMaskTaskID, object.nMaskID});
        vecMaskSetting.push_back(object);
    }
};

}  // namespace pixora
