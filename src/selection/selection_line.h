#pragma once

#include <vector>

#include "selection/mask_runs.h"

namespace pixora {

// A selection as a picture keeps it, in that picture's pixels. Without runs it is empty, or inverted full.
struct SelectionLineInfo {
    std::vector<MaskRun> runs;
    int32_t nFeather = 0;  // as in SelectionMaskInfo
    int32_t nExpand = 0;
    bool bInvert = false;

    friend bool operator==(const SelectionLineInfo&, const SelectionLineInfo&) = default;
};

// The part of `rect` beside which SelectionGetMask writes only 0.
MVRECT SelectionBox(const SelectionLineInfo& line, const MVRECT& picture, int32_t nLongerSide,
                    const MVRECT& rect);

// Writes all samples of a mask that shows `rect`, a part of the picture: the selection grown and feathered,
// by shares of nLongerSide. E_INVALIDARG for a feather outside 0..100, E_FAIL for a run at a negative place.
HRESULT SelectionGetMask(const SelectionLineInfo& line, const MVRECT& picture, int32_t nLongerSide,
                         const MVRECT& rect, MaskPlane mask);

}  // namespace pixora
