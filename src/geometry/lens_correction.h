#pragma once

#include <algorithm>

#include "pixel/pixel_buffer.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Removes the faults of a lens and the convergence of lines. The same setting serves the correction of masks
// and points.
struct CLensCorrectSetting final
    : RecordSetting<CLensCorrectSetting, CSimpleEffectSetting, &TrTaskInfo::lensCorrectSetting,
                    TASK_LENS_CORRECT, TASK_LENS_CORRECT_INFO> {
    static auto Amounts(auto& r) {
        return std::tie(r.nDistortion, r.nVertical, r.nHorizontal, r.nChromaticRed, r.nChromaticBlue);
    }
    static auto Polynomial(auto& r) { return std::tie(r.dK1, r.dK2, r.dK3, r.dScale, r.dWeight); }
    static auto Profile(auto& r) {
        return std::tuple_cat(std::tie(r.dRadiusScaleNum, r.dRadiusScaleDen), Polynomial(r.distortion),
                              Polynomial(r.chromaticRed), Polynomial(r.chromaticBlue),
                              Polynomial(r.vignetting));
    }
    static auto Parameters(auto& r) {
        return std::tuple_cat(Amounts(r), Profile(r.params1), Profile(r.params2));
    }

    bool IsSeenByDetections() const override { return false; }

    bool IsNoEffect() const override {
        const LensPolynomial* polynomials[] = {&params1.distortion, &params1.chromaticRed,
                                               &params1.chromaticBlue, &params1.vignetting};
        return Amounts(*this) == std::tuple(0, 0, 0, 0, 0) &&
               std::all_of(std::begin(polynomials), std::end(polynomials), [](const LensPolynomial* p) {
                   return p->dK1 == 0.0 && p->dK2 == 0.0 && p->dK3 == 0.0;
               });
    }
};

enum LensDirection : int32_t { LENS_TO_SOURCE = 0, LENS_TO_DESTINATION = 1 };

// Takes pixels and masks through the model of lens_model.h. All calls may throw std::bad_alloc.
class CLensCorrect final : public CBaseEffect {
public:
    CLensCorrect() : CBaseEffect(false) {}

    // Makes rectROIOut of the corrected picture. The input shows rectROIIn, which holds the model's
    // GetSrcROI. What lies outside the source is grey.
    HRESULT ApplyLensCorrect(const PixelBuffer& input, const PixelBuffer& output,
                             const CLensCorrectSetting& setting, int32_t nSrcWidth, int32_t nSrcHeight,
                             const MVRECT& rectROIIn, const MVRECT& rectROIOut) const;

    // Each byte of the output is the nearest one of the input in that direction, or 0 outside: with
    // LENS_TO_SOURCE the mask as the corrected picture shows it. The output may be the input. E_INVALIDARG
    // for masks of two sizes, empty ones, and a stride shorter than a row.
    HRESULT ApplyLensCorrectMask(const BufferData& inputMask, const CLensCorrectSetting& setting,
                                 LensDirection direction, const BufferData& outputMask) const;
};

TaskRows LensCorrectTasks();

}  // namespace pixora
