#pragma once

#include <vector>

#include "platform/pages.h"
#include "tasks/effect.h"
#include "tasks/source_info.h"
#include "warp/liquify.h"
#include "warp/warp_store.h"

namespace pixora {

// An entry of the store as far as a task applies it.
struct SelectedWarp : WarpEntry {
    MaskKeys keys = {};  // the strokes that count
    size_t nEnd = 0;     // of its points
};

// What the blocks follow. It looks at the picture's WarpField, and holds until that is next updated.
struct CWarpInfoData final : CBaseEffectData {
    ConstWarpVectorData warpVectorData;  // without cells where nothing is warped
    Revision nRevision = 0;
};

// The field of a picture, kept so that an edit costs only its own part: the last entry is continued in place
// or made again from the field before it, and new entries are added. Anything else rebuilds it.
class WarpField {
public:
    // The field has a cell for each pixel of the source, which is always the same. A cancel keeps what was
    // finished; behind any other failure all is rebuilt.
    HRESULT Update(const std::vector<SelectedWarp>& wanted, const SourceInfo& source, CWarpInfoData& info);

private:
    HRESULT Generate(const std::vector<SelectedWarp>& wanted, const SourceInfo& source,
                     std::vector<SelectedWarp>& applied);
    HRESULT BeginEntry(const SelectedWarp& entry, bool bFirst, const SourceInfo& source);

    std::vector<SelectedWarp> m_applied;
    platform::Pages m_field;    // of all these
    platform::Pages m_earlier;  // of all but the last, if there are any
    CLiquify m_liquify;         // at the end of the last
    Revision m_nRevision = 0;
};

}  // namespace pixora
