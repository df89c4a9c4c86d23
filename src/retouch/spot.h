#pragma once

#include <vector>

#include "retouch/patch_pixels.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Covers a round spot with another place of the picture.
struct CSpotRemoveSetting final
    : RecordSetting<CSpotRemoveSetting, CSimpleEffectSetting, &TrTaskInfo::spotSetting, TASK_DETECT_SPOT,
                    TASK_SPOT_REMOVE> {
    static constexpr int32_t kClone = 0, kHeal = 1;
    static constexpr int32_t kLargestRadius = 4096;

    int64_t OuterRadius() const { return int64_t{nRadius} + nFeather; }

    // A heal also looks at the pixels around it.
    int64_t PatchRadius() const { return OuterRadius() + (nStyle == kClone ? 0 : 2); }

    static auto Parameters(auto& r) {
        return std::tie(r.nSrcX, r.nSrcY, r.nDstX, r.nDstY, r.nRadius, r.nStyle, r.nOpacity, r.nFeather);
    }

    bool IsNoEffect() const override { return nRadius == 0 && nFeather == 0; }
};

// All spots of a picture. Each one is rendered on what the earlier ones left.
struct CSpotGenerateSetting final
    : Setting<CSpotGenerateSetting, CSimpleEffectSetting, nullptr, TASK_GENERATE_SPOT> {
    std::vector<CSpotRemoveSetting> vecSpotSetting;

    static auto Parameters(auto& r) { return std::tie(r.vecSpotSetting); }

    void Read(const TrTaskInfo& info) { vecSpotSetting.emplace_back().ReadRecord(info.spotSetting); }

    void ScaleBy(const Scale& scale) override {
        for (CSpotRemoveSetting& spot : vecSpotSetting) {
            scale.Places(spot.nSrcX, spot.nSrcY, spot.nDstX, spot.nDstY, spot.nFeather);
            scale.Sizes(spot.nRadius);
        }
    }

    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        const auto* newer = SameTask(other);
        if (!newer) return E_INVALIDARG;
        Append(vecSpotSetting, newer->vecSpotSetting);
        return S_OK;
    }
};

// The squares around the two centres, as far as they lie in the picture. E_INVALIDARG if one lies outside,
// and for a style, opacity or radius out of range.
HRESULT GetSpotSrcDstROI(const CSpotRemoveSetting& spot, const MVRECT& picture, PatchRects& rects);

// Clones or heals; alpha stays. The buffers are in the working space and show the two rectangles. They may
// look at the same samples.
HRESULT ApplySpot(const CSpotRemoveSetting& spot, const PatchRects& rects, const PixelBuffer& source,
                  const PixelBuffer& destination);

// Makes a patch of a buffer that shows `rect`: its shape is the disc of the patch radius.
void ShapeAsSpot(const CSpotRemoveSetting& spot, const MVRECT& rect, const PixelBuffer& patch);

// One spot on the buffer that the task is given. The host's spots go through the store of patches instead.
TaskRows SpotTasks();

}  // namespace pixora
