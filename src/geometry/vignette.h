#pragma once

#include <vector>

#include "geometry/vignette_mask.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Darkens or lightens the picture toward its edges. The same setting serves the vignette that follows a
// crop.
struct CVignetteSetting final : Setting<CVignetteSetting, CBaseEffectSetting, &TrTaskInfo::vignetteSetting,
                                        TASK_VIGNETTE, TASK_VIGNETTE_MASK, TASK_POST_VIGNETTE> {
    int32_t nAmount = 0;     // -100..100, negative darkens
    int32_t nMidpoint = 0;   // 0..100, larger values keep the effect nearer to the edges
    int32_t nFeather = 100;  // 0..100, 0 is a hard edge
    int32_t nRoundness = 0;  // -100..100; 0 follows the frame, 100 is a circle, -100 a rectangle
    int32_t nMode = 1;       // 0 by tone curve, 1 by blending toward white or black; others change nothing

    // For the vignette after a crop: the size of the cropped picture and what the output shows of it
    int32_t nCropWidth = 0;
    int32_t nCropHeight = 0;
    MVRECT rectCropROI;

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
