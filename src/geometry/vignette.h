#pragma once

#include <vector>

#include "geometry/vignette_mask.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Darkens or lightens the picture toward its edges. The same setting serves the vignette that follows a
// crop.
struct CVignetteSetting final
    : RecordSetting<CVignetteSetting, CBaseEffectSetting, &TrTaskInfo::vignetteSetting, TASK_VIGNETTE,
                    TASK_VIGNETTE_MASK, TASK_POST_VIGNETTE> {
    static auto Look(auto& r) { return std::tie(r.nAmount, r.nMidpoint, r.nFeather, r.nRoundness, r.nMode); }
    static auto Parameters(auto& r) {
        return std::tuple_cat(Look(r), std::tie(r.nCropWidth, r.nCropHeight, r.rectCropROI));
    }

    bool HasSameParameters(const CVignetteSetting& other) const { return Look(*this) == Look(other); }

    bool IsSeenByDetections() const override { return false; }

    // A value out of range switches the vignette off.
    bool IsNoEffect() const override {
        return nAmount == 0 || !IsWithin(nAmount, -100, 100) || !IsWithin(nMidpoint, 0, 100) ||
               !IsWithin(nFeather, 0, 100) || !IsWithin(nRoundness, -100, 100);
    }

    // The effect data is the mask curve.
    bool IsEqualParam(const CBaseTaskInfo* other) const override {
        const auto* same = SameTask(other);
        return same && nMidpoint == same->nMidpoint;
    }
};

struct CVignetteData final : CBaseEffectData {
    VignetteWeights weights;
};

// The vignette of the uncropped picture.
class CVignette final : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CVignetteSetting& setting, CVignetteData& data) const {
        return CreateMaskCurveMapping(setting.nMidpoint, data.weights);
    }

    // Changes the pixels, which show the part, where they stand. The setting is in range.
    HRESULT ApplyVignette(const PixelBuffer& pixels, const PicturePart& part, const CVignetteSetting& setting,
                          const CVignetteData& data) const;

    // For each sample up to nBoundary, how far the tone curve of an amount from -300 to 300 moves it; 0 for
    // the others of 16 bits.
    static HRESULT m_fnCreateToneMapping(int32_t nBoundary, int32_t nAmount, std::vector<float>& moves);
};

TaskRows VignetteTasks();

}  // namespace pixora
