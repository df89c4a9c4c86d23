#pragma once

#include "masks/shape_maker.h"

namespace pixora {

// Masks that the host painted itself. The planes stay the host's, so nobody knows whether they are still the
// same: each full render cuts them anew.
class CRawMaskAdjustment final : public ShapeMaker<RawMaskInfo> {
public:
    MaskFormat Format() const override { return {"Raw", PF_GRAY8, 255}; }
    void BeginFullRender() override { RenewAll(); }
    HRESULT GetMask(const RawMaskInfo& raw, const MVRECT& picture, const MVRECT& rect,
                    const BufferData& mask) const override;

private:
    HRESULT Check(const RawMaskInfo& rawSetting, const RecordTarget& target) const override;
    RawMaskInfo TakeIn(RawMaskInfo raw, const RecordTarget&) const override;
    bool IsSame(const RawMaskInfo&, const RawMaskInfo&) const override { return false; }
};

}  // namespace pixora
