#pragma once

#include "masks/shape_maker.h"

namespace pixora {

// Masks that are full in the middle of a turned ellipse and fade towards its edge, or the reverse.
class CEllipseAdjustment final : public ShapeMaker<EllipseInfo> {
public:
    MaskFormat Format() const override { return {"Ellipse", PF_GRAY16, 4095}; }
    MVRECT BoxOf(const EllipseInfo& ellipse, const MVRECT& rect) const override;
    HRESULT GetMask(const EllipseInfo& ellipse, const MVRECT& picture, const MVRECT& rect,
                    const BufferData& mask) const override;

private:
    EllipseInfo TakeIn(EllipseInfo ellipse, const RecordTarget& target) const override;
    bool IsSame(const EllipseInfo& a, const EllipseInfo& b) const override;
};

}  // namespace pixora
