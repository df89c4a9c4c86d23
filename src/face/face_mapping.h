#pragma once

#include <variant>
#include <vector>

#include "face/eye_enlarge.h"
#include "face/face_thinning.h"
#include "tasks/mask_mapping.h"

namespace pixora {

// In the order in which the picture is warped.
using FaceWarps = std::vector<std::variant<EyeWarp, ThinningWarp>>;

// Keeps the centres of dabs on the skin that they were painted on. All other masks stay.
class FaceMapper {
public:
    void SetWarps(FaceWarps warps);

    // The same object for as long as the warps stay; null without any.
    std::shared_ptr<const MaskMapping> GetMaskMapping() const;

private:
    struct Mapping;

    std::shared_ptr<const Mapping> m_pMapping;
};

}  // namespace pixora
