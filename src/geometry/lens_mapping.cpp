/*
 * Carries dabs, gradients and mask selections from the uncorrected picture to the corrected one.
 * Points go through LensGeometry towards the destination, while masks are handed to CLensCorrect
 * with the direction to the source. UpdateSetting shares one immutable Mapping until geometry or
 * size changes, and a holder of an older one keeps it alive.
 */
#include "geometry/lens_mapping.h"

#include "geometry/lens_model.h"
#include "pixel/plane_record.h"
#include "runtime/check.h"
#include "runtime/saturate.h"
#include "selection/mask_runs.h"

namespace pixora {

struct CLensCorrectMapper::Mapping final : MaskMapping {
    const CLensCorrectSetting setting;
    const LensGeometry lens;

    Mapping(const CLensCorrectSetting& from, int32_t nWidth, int32_t nHeight)
        : setting(from), lens(from, nWidth, nHeight) {}

    // In whole pixels, as a host gets them when it asks where to show the dab.
    void Map(Dab& dab) const override {
        const auto whole = [](float value) { return SaturatingCast<int32_t>(value + 0.5f); };
        WarpPoint point{whole(dab.fX), whole(dab.fY), whole(dab.fOuterRadius)};
        // A radius that rounds to 0 leaves both radii as they are, which also keeps the ratio
        // below from dividing by 0.
        const bool bHasRadius = point.nRadius > 0;
        lens.MapPoint(LENS_TO_DESTINATION, point);
        dab.fX = static_cast<float>(point.nX);
        dab.fY = static_cast<float>(point.nY);
        if (!bHasRadius) return;
        // Needs the old outer radius, so it comes before the next line: 10 of 20 with a new radius
        // of 17 gives 8.5.
        dab.fInnerRadius = static_cast<float>(point.nRadius * (double{dab.fInnerRadius} / dab.fOuterRadius));
        dab.fOuterRadius = static_cast<float>(point.nRadius);
    }

    void Map(GradientInfo& gradient) const override {
        // MapArrow and not MapPoint, which would take a real length or angle of -1 for a missing
        // arrow.
        WarpPoint point{gradient.nCenterX, gradient.nCenterY, -1, gradient.fDistance, gradient.fAngle};
        lens.MapArrow(LENS_TO_DESTINATION, point);
        gradient = {gradient.nMaskID, point.nX, point.nY, point.fLength, point.fAngle};
    }

    HRESULT Map(std::vector<MaskRun>& selection) const override {
        OwnedMask samples;
        CHECK_HR(CreateScratchBuffer(lens.Width(), lens.Height(), 1, samples));
        CHECK_HR(DecodeMaskRuns(selection, samples.View(), samples.Rect(), false));
        CHECK_HR(Map(samples.View()));
        return EncodeMaskRuns(samples.View(), samples.Rect(), selection);
    }

    HRESULT Map(const MaskPlane& plane) const override {
        const BufferData mask = Describe(plane);
        return CLensCorrect().ApplyLensCorrectMask(mask, setting, LENS_TO_SOURCE, mask);
    }
};

std::shared_ptr<const MaskMapping> CLensCorrectMapper::UpdateSetting(const CLensCorrectSetting& setting,
                                                                     int32_t nWidth, int32_t nHeight) {
    if (!LensGeometry::Moves(setting)) return nullptr;
    // The kept setting may differ from the new one in values that move nothing.
    const bool bSame = m_pMapping && LensGeometry::MoveAlike(m_pMapping->setting, setting) &&
                       m_pMapping->lens.Width() == nWidth && m_pMapping->lens.Height() == nHeight;
    if (!bSame) m_pMapping = std::make_shared<Mapping>(setting, nWidth, nHeight);
    return m_pMapping;
}

}  // namespace pixora
