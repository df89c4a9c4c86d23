#pragma once

#include "tasks/setting.h"

namespace pixora {

// A grid of points that pull the picture with them.
struct CMeshWarpSetting final : Setting<CMeshWarpSetting, CBaseWarpSetting, nullptr, 55, TASK_MESH_WARP> {
    static auto Parameters(auto& r) { return std::tie(r.nWarpMaskID); }

    bool IsNoEffect() const override { return nWarpMaskID < 0; }

    HRESULT GetMaskList(std::vector<pairMaskID>&) const override { return S_OK; }
};

}  // namespace pixora
