#pragma once

#include "masks/shape_maker.h"

namespace pixora {

// Masks that are full on one side of a line and empty on the other, with 256 steps of an S-curve between.
class CGradientAdjustment final : public ShapeMaker<GradientInfo> {
public:
    MaskFormat Format() const override { return {"Gradient", PF_GRAY16, 4095}; }
    HRESULT GetMask(const GradientInfo& gradient, const MVRECT& picture, const MVRECT& rect,
                    const BufferData& mask) const override;

private:
    GradientInfo TakeIn(GradientInfo gradient, const RecordTarget& target) const override;
    bool IsSame(const GradientInfo& a, const GradientInfo& b) const override;
};

}  // namespace pixora
