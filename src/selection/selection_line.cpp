/*
 * Turns stored runs into a soft-edged mask for one rectangle of a picture. SelectionGetMask
 * converts the percentages to pixel radii, decodes the runs into a scratch mask, grows it,
 * feathers it and copies the wanted part out. SelectionBox starts from the same radii, so its box
 * and the mask agree on how far a selection reaches.
 */
#include "selection/selection_line.h"

#include <algorithm>
#include <cstdlib>

#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/rect.h"
#include "runtime/round.h"
#include "strategies/box_blur.h"
#include "strategies/mask_edges.h"

namespace pixora {
namespace {

struct Radii {
    int32_t nExpand = 0;
    int32_t nFeather = 0;
};

// Growing by half the feather keeps most of the soft edge outside what was selected.
Radii RadiiOf(const SelectionLineInfo& line, const MVRECT& picture, int32_t nLongerSide) {
    const auto pixels = [&](double share, int32_t percent) {
        return Round<int64_t>(share * nLongerSide * percent / 100);
    };
    // With a longer side of 4000, a feather of 50 becomes 0.025 * 4000 * 50 / 100 = 50 pixels. An
    // expand of 20 becomes 10 pixels plus half that feather, 35 in all.
    const int64_t feather = pixels(0.025, line.nFeather);
    const int64_t expand = pixels(0.0125, line.nExpand) + feather / 2;
    const int64_t widest = int64_t{picture.Width()} + picture.Height();
    return {static_cast<int32_t>(std::clamp(expand, -widest, widest)),
            FitBoxRadius(static_cast<int32_t>(feather), picture.Width(), picture.Height())};
}

MVRECT BoxOf(std::span<const MaskRun> runs) {
    MVRECT box;
    for (const MaskRun& run : runs) box = Union(box, RectOf(run));
    return box;
}

// All that has a bearing on `rect`. Around the runs it holds the whole window of each sample above 0.
MVRECT WorkArea(const SelectionLineInfo& line, const Radii& radii, const MVRECT& picture,
                const MVRECT& rect) {
    const MVRECT area = GrowWithin(rect, int64_t{std::abs(radii.nExpand)} + radii.nFeather, picture);
    if (line.bInvert) return area;
    // One feather is how far the blur carries a selected sample, the second is the window such a
    // sample is averaged from. Shrinking adds nothing, so a negative expand counts as 0.
    return GrowWithin(BoxOf(line.runs), int64_t{std::max(radii.nExpand, 0)} + 2 * radii.nFeather, area);
}

}  // namespace

MVRECT SelectionBox(const SelectionLineInfo& line, const MVRECT& picture, int32_t nLongerSide,
                    const MVRECT& rect) {
    if (line.bInvert) return rect;
    const Radii radii = RadiiOf(line, picture, nLongerSide);
    return GrowWithin(BoxOf(line.runs), int64_t{std::max(radii.nExpand, 0)} + radii.nFeather, rect);
}

HRESULT SelectionGetMask(const SelectionLineInfo& line, const MVRECT& picture, int32_t nLongerSide,
                         const MVRECT& rect, MaskPlane mask) {
    if (line.nFeather < 0 || line.nFeather > 100) return E_INVALIDARG;
    if (std::ranges::any_of(line.runs, IsMisplaced)) return E_FAIL;
    const Radii radii = RadiiOf(line, picture, nLongerSide);
    if (radii.nFeather == 0 && radii.nExpand == 0) return DecodeMaskRuns(line.runs, mask, rect, line.bInvert);

    DbgLog("CSelectionTool::SelectionGetMask nFeather(%d)", radii.nFeather);
    const MVRECT area = WorkArea(line, radii, picture, rect);
    const MVRECT shown = Intersection(rect, area);
    // The copy at the end covers only `shown`, so the samples beside it have to be cleared here
    // first.
    if (shown != rect) CHECK_HR(FillPlane(mask, 0));
    if (shown.IsEmpty()) return S_OK;

    OwnedMask drawn;
    CHECK_HR(CreateScratchBuffer(area.Width(), area.Height(), 1, drawn));
    CHECK_HR(DecodeMaskRuns(line.runs, drawn.View(), area, line.bInvert));
    CHECK_HR(GrowMask(drawn, radii.nExpand));
    CHECK_HR(FeatherMask(drawn, radii.nFeather));
    // The same rectangle is needed in two coordinate systems: relative to the scratch mask and
    // relative to the caller's mask.
    return CopyPlane(drawn.Sub(RelativeTo(shown, area)).View(), SubPlane(mask, RelativeTo(shown, rect)));
}

}  // namespace pixora
