#pragma once

#include <memory>

#include "tasks/mask_maker.h"
#include "warp/warp_store.h"

namespace pixora {

// Draws protect strokes as a mask for other tasks. One that has no strokes is empty.
class WarpMaskMaker final : public MaskMaker {
public:
    MaskFormat Format() const override;
    bool Knows(const MaskName&, const TaskList&) const override { return true; }
    Revision GetRevision(const MaskName& name) const override;
    void Update(const MaskRender& render) override;
    bool CanDrawOn(const MaskName& name, const BlockMask& slot, bool bHasPicture) const override;
    HRESULT Draw(const MaskCall& call, BlockMask& slot, MVRECT& rectChanged) const override;

private:
    std::shared_ptr<const WarpState> m_state = std::make_shared<WarpState>();  // as the last render saw it
};

}  // namespace pixora
