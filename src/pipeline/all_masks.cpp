#include "pipeline/all_masks.h"

#include <algorithm>

#include "face/feature_points.h"
#include "masks/brush_strokes.h"
#include "masks/ellipse.h"
#include "masks/focus_mask.h"
#include "masks/gradient.h"
#include "masks/raw_mask.h"
#include "masks/selection_mask.h"
#include "warp/warp_mask.h"
#include "warp/warp_store.h"

namespace pixora {
namespace {

// Gives a kind its classes. Most makers keep their records themselves.
template <class Store, class Maker = Store>
constexpr MaskKind KeptBy(MaskKind kind) {
    kind.store = [](Kept& kept) -> RecordStore& { return kept.Get<Store>(); };
    if constexpr (std::derived_from<Maker, MaskMaker>) {
        kind.maker = [](Kept& kept) -> MaskMaker& { return kept.Get<Maker>(); };
    }
    return kind;
}

using enum RecordHome;

constexpr MaskKind kMaskKinds[] = {
    KeptBy<CBrushInfoContainer>({MASK_TYPE_BRUSH, BufferAndInformation, {TASK_BRUSH, TASK_BRUSH_LIST}}),
    KeptBy<CGradientAdjustment>({MASK_TYPE_GRADIENT}),
    KeptBy<CEllipseAdjustment>({MASK_TYPE_ELLIPSE}),
    KeptBy<CRawMaskAdjustment>({.eType = MASK_TYPE_RAW, .bClearRecord = false}),

    KeptBy<CSelectionData>({.eType = MASK_TYPE_SELECTION, .tools = {TASK_SELECTION}, .bClearRecord = false}),

    KeptBy<CFocusAdjustment<CircleFocusInfo>>({MASK_TYPE_CIRCLE_FOCUS}),
    KeptBy<CFocusAdjustment<LinearFocusInfo>>({MASK_TYPE_LINEAR_FOCUS}),

    KeptBy<LiquifyRecords, WarpMaskMaker>({MASK_TYPE_WARP, Picture}),
    KeptBy<MeshRecords>({MASK_TYPE_MESH, Picture}),

    KeptBy<CFeaturePointsAdjuster>(
        {.eType = MASK_TYPE_FEATURE_POINTS, .bClearRecord = false, .hrNoBuffer = E_POINTER}),
};

template <class Matches>
const MaskKind* Find(Matches matches) {
    const MaskKind* found = std::ranges::find_if(kMaskKinds, matches);
    return found == std::end(kMaskKinds) ? nullptr : found;
}

}  // namespace

std::span<const MaskKind> AllMaskKinds() {
    return kMaskKinds;
}

const MaskKind* FindMaskKind(int32_t eType) {
    return Find([&](const MaskKind& kind) { return kind.eType == eType; });
}

const MaskKind* FindMaskKindOfTool(int32_t eTaskID) {
    if (eTaskID == TASK_NONE) return nullptr;
    return Find([&](const MaskKind& kind) { return std::ranges::count(kind.tools, eTaskID) > 0; });
}

std::shared_ptr<void> HoldRecordsOfPicture(Kept& picture) {
    return std::make_shared<CWarpingContainer::Hold>(picture.Get<CWarpingContainer>());
}

}  // namespace pixora
