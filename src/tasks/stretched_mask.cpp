/*
 * Copies a found mask into the effect data and runs it through the render's mappings.
 */
#include "tasks/stretched_mask.h"

#include <utility>

#include "runtime/check.h"
#include "tasks/mask_mapping.h"

namespace pixora {

HRESULT StretchedMaskData::Take(ConstMaskPlane found, Revision nRevision, const SourceInfo& source) {
    if (m_nRevision == nRevision && Fits(source)) return S_OK;
    // A failed step leaves 0 here, so the next nonzero revision starts over.
    m_nRevision = 0;
    CHECK_HR(CopyMask(found, mask));
    m_mappings = MappingsOf(source);
    for (const auto& mapping : m_mappings) CHECK_HR(mapping->Map(mask.View()));
    m_nRevision = nRevision;
    return S_OK;
}

}  // namespace pixora
