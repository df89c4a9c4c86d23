#pragma once

#include "bridges/companion.h"
#include "pixora/companions/clone.h"
#include "retouch/patch_pixels.h"
#include "selection/selection_line.h"
#include "tasks/masked_setting.h"

namespace pixora {

// All objects of a picture that are cloned or removed, and its wrinkles. Each is selected by a mask.
struct CObjectGenerateSetting final
    : MaskedSetting<CObjectGenerateSetting, nullptr, TASK_GENERATE_OBJECT, TrObjectInfo> {
    static auto Parameters(auto& r) {
        return std::tie(r.nMaskTaskID, r.nMaskID, r.nSelectX, r.nSelectY, r.nSelectWidth, r.nSelectHeight,
                        r.nShiftX, r.nShiftY, r.nShiftWidth, r.nShiftHeight, r.bFillSelection, r.fScale,
                        r.nCloneMode);
    }

    void Read(const TrTaskInfo& info) {
        Add(info.eTaskID == TASK_WRINKLE_REMOVE ? info.wrinkleSetting : info.objectSetting);
    }

    void ScaleBy(const Scale& scale) override {
        for (TrObjectInfo& object : vecMaskSetting) {
            scale.Places(object.nSelectX, object.nSelectY, object.nShiftX, object.nShiftY);
            scale.Sizes(object.nSelectWidth, object.nSelectHeight, object.nShiftWidth, object.nShiftHeight);
        }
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

// An object with its places in one picture.
struct ObjectRecord {
    int32_t nMaskID = 0;
    MVRECT objectSelectROI;  // the part of its box, grown by a pixel, that lands in the picture
    MVRECT objectShiftROI;   // where that lands
    float fScale = 1.0f;
    int32_t bFillSelection = 0;
    int32_t nCloneMode = 1;

    PatchRects Rects() const {
        return bFillSelection ? PatchRects{objectShiftROI, objectSelectROI}
                              : PatchRects{objectSelectROI, objectShiftROI};
    }

    friend bool operator==(const ObjectRecord&, const ObjectRecord&) = default;
};

// E_INVALIDARG if nothing is left of the box or of its other place.
HRESULT GetObjectROI(const TrObjectInfo& object, const MVRECT& picture, ObjectRecord& record);

// Copies and fills objects with the clone object of the companion module, which it makes when first needed.
class CMvObjectClone {
public:
    // The buffers are in the working space and show the record's rectangles. The source is used up; the
    // destination becomes a patch in the shape of the object's mask. E_POINTER without the module.
    HRESULT CloneObject(const ObjectRecord& record, const SelectionLineInfo& selection, const MVRECT& picture,
                        const PixelBuffer& source, const PixelBuffer& destination);

private:
    HRESULT CreateClone();

    CompanionHandle<IClone> m_pObjectClone;
};

}  // namespace pixora
