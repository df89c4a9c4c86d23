#include "face/face_mapping.h"

#include <limits>

namespace pixora {

struct FaceMapper::Mapping final : MaskMapping {
    const FaceWarps warps;

    explicit Mapping(FaceWarps all) : warps(std::move(all)) {}

    using MaskMapping::Map;
    void Map(Dab& dab) const override {
        FeaturePoint point{dab.fX, dab.fY};
        for (const auto& warp : warps) point = std::visit([&](const auto& w) { return w.Move(point); }, warp);

        // Amounts and points have no limits, but a dab must stay one that a host could have sent.
        constexpr double kFarthest = std::numeric_limits<int32_t>::max();
        if (!(std::abs(point.x) < kFarthest && std::abs(point.y) < kFarthest)) return;
        dab.fX = static_cast<float>(point.x);
        dab.fY = static_cast<float>(point.y);
    }
};

void FaceMapper::SetWarps(FaceWarps warps) {
    if (m_pMapping && m_pMapping->warps == warps) return;
    m_pMapping = warps.empty() ? nullptr : std::make_shared<Mapping>(std::move(warps));
}

std::shared_ptr<const MaskMapping> FaceMapper::GetMaskMapping() const {
    return m_pMapping;
}

}  // namespace pixora
