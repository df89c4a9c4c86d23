#pragma once

#include <memory>

#include "geometry/lens_correction.h"
#include "tasks/mask_mapping.h"

namespace pixora {

// Keeps the brushes, gradients and selections of a buffer on the things that they were painted on.
class CLensCorrectMapper {
public:
    // The same mapping for as long as the setting moves things alike; null where it moves nothing.
    std::shared_ptr<const MaskMapping> UpdateSetting(const CLensCorrectSetting& setting, int32_t nWidth,
                                                     int32_t nHeight);

private:
    struct Mapping;
    std::shared_ptr<const Mapping> m_pMapping;
};

}  // namespace pixora
