/*
 * Keeps the brush masks of a buffer: turns the host's points into rows of dabs and draws these
 * onto masks. Prepare works out what a record adds and returns a function that puts it into
 * m_brushes. Update then makes the drawn dabs, vecPoints, from the sent ones and has to run before
 * Box and Draw, which read them. A slot remembers how many dabs it holds, so Draw adds just the
 * rest. New dabs raise `revision` alone, while Restart also raises `started`, by which CanDrawOn
 * turns older slots down.
 */
#include "masks/brush_strokes.h"

#include <algorithm>
#include <cmath>

#include "masks/mask_entries.h"
#include "runtime/check.h"
#include "runtime/rect.h"
#include "runtime/round.h"

namespace pixora {
namespace {

// ---- Strokes ----

// What one record adds to a mask.
struct Addition {
    std::optional<Dab> last;  // as in BrushInfo
    std::vector<BrushPoint> dabs = {};
    // Empty if the record has no entry for the mask; what the host said earlier then stands.
    std::optional<bool> hostInverse = {};
};

// Narrows first..last to the steps that end no further than `margin` beside 0..size.
void KeepNear(double from, double step, double size, double margin, double& first, double& last) {
    // The way from the start to both limits. From 45 with step 10, size 400 and margin 800 they
    // are -845 and 1155, or -84.5 and 115.5 steps, so `last` becomes at most 115.
    const double below = -margin - from, above = size + margin - from;
    // Without movement along this axis the steps are all near or all far. As the caller starts at
    // step 1, a `last` of 0 leaves none.
    if (step == 0.0) {
        if (below > 0.0 || above < 0.0) last = 0.0;
        return;
    }
    // A negative step swaps the two quotients, so they are sorted first.
    const auto [lowest, highest] = std::minmax({below / step, above / step});
    first = std::max(first, std::ceil(lowest));
    last = std::min(last, std::floor(highest));
}

// The host's point itself is a dab only where it starts a stroke. What is left of the way to it, less than a
// step, counts for the next point.
void AddStrokePoint(const BrushPointInfo& point, const RecordTarget& target, Addition& stroke) {
    const auto scaled = [&](int32_t nValue) { return target.Scaled(static_cast<float>(nValue)); };
    BrushPoint dab{
        {scaled(point.nX), scaled(point.nY), scaled(point.nInnerRadius), scaled(point.nOuterRadius)},
        static_cast<uint8_t>(point.nFlow),
        point.bColorAware != 0,
        point.bErase != 0};
    // The flow is checked as the host sent it, since the cast above would turn 356 into 100. An
    // invalid point draws nothing, but can still move the end of the stroke.
    const bool bValid = IsVisible(dab) && point.nFlow >= 0 && point.nFlow <= 100;
    if (point.bStrokeStart || !stroke.last) {
        if (bValid) stroke.dabs.push_back(dab);
        stroke.last = dab;
        return;
    }

    const Dab from = *stroke.last;
    // The new point's inner radius sets the spacing. From 50 to 56 with radius 20 the spacing is
    // 10, so there is no step and the stroke still ends at 50. A next point at 154 makes 10 steps,
    // with dabs at 60 to 150.
    const float spacing = 0.5f * dab.fInnerRadius, dx = dab.fX - from.fX, dy = dab.fY - from.fY;
    const float distance = std::sqrt(dx * dx + dy * dy), steps = std::trunc(distance / spacing);
    // Written with a negation so that NaN returns too, as from 0 / 0 when radius and distance are
    // zero. A zero radius alone gives infinitely many steps.
    if (!(steps >= 1.0f) || !std::isfinite(steps)) return;
    const float stepX = spacing * dx / distance, stepY = spacing * dy / distance;
    const auto moveTo = [&](double step) {
        dab.fX = from.fX + static_cast<float>(step) * stepX;
        dab.fY = from.fY + static_cast<float>(step) * stepY;
    };

    // One far point would make billions of dabs.
    double first = 1.0, last = bValid ? steps : 0.0;
    const double margin = 2.0 * std::max(target.nWidth, target.nHeight);
    KeepNear(from.fX, stepX, target.nWidth, margin, first, last);
    KeepNear(from.fY, stepY, target.nHeight, margin, first, last);
    for (int64_t i = 0; static_cast<double>(i) <= last - first; ++i) {
        moveTo(first + static_cast<double>(i));
        stroke.dabs.push_back(dab);
    }
    // Counted with `steps`, not `last`: the stroke goes on from its true end even where dabs were
    // left out as far or invalid.
    moveTo(steps);
    stroke.last = dab;
}

// ---- Renders ----

// Of two tasks that name one mask, the later decides.
std::map<int32_t, bool> InversesOfTasks(const TaskList& tasks) {
    std::map<int32_t, bool> inverses;
    for (const auto& task : tasks) {
        if (task->eCategory != CATEGORY_MASK_ARRAY) continue;
        const auto inverse = static_cast<const CBaseMaskSettingArray&>(*task).HasInverseBrush();
        // A task that says nothing about inversion leaves the answer of an earlier one in place.
        if (!inverse) continue;
        for (const MaskName& name : MasksOf(*task)) {
            if (name.eType == MASK_TYPE_BRUSH) inverses[name.nMaskID] = *inverse;
        }
    }
    return inverses;
}

void SetInverse(BrushInfo& brush, std::optional<bool> BrushInfo::* whose, std::optional<bool> inverse) {
    // Compares whether there is an answer at all as well as what it comes to. A first answer of
    // false thus restarts the mask, while a new host value behind an unchanged task value does
    // not.
    const auto look = [&] { return std::pair(brush.hostInverse || brush.taskInverse, brush.IsInverse()); };
    const auto before = look();
    brush.*whose = inverse;
    if (look() != before) brush.Restart();
}

// Twice the room where there is too little, so that a long stroke is not copied for each of its points.
void MakeRoom(size_t nMore, std::vector<BrushPoint>& dabs) {
    // With 100 dabs in a full vector, one more reserves room for 200.
    if (dabs.capacity() - dabs.size() < nMore) dabs.reserve(dabs.size() + std::max(dabs.size(), nMore));
}

// The unedited picture with its spots healed; black outside.
std::array<uint16_t, 3> ColourUnder(const Dab& dab, const MaskRender& render) {
    const HostRows& picture = render.source.picture;
    const int32_t x = Round(dab.fX), y = Round(dab.fY);
    if (x < 0 || x >= picture.nWidth || y < 0 || y >= picture.nHeight || !picture.HasSamples()) return {};
    // A healed spot goes before the picture's own pixel.
    if (std::array<uint16_t, 3> RGB; render.pSpots && render.pSpots->GetSpotPixel(x, y, RGB)) return RGB;
    // A pixel has four samples, blue first, hence the reversed order below.
    const uint16_t* pixel = reinterpret_cast<const uint16_t*>(picture.Row(y)) + size_t{4} * x;
    return {pixel[2], pixel[1], pixel[0]};
}

BrushPoint AsDrawn(BrushPoint dab, const MaskRender& render) {
    // The colour is looked up before Mapped is applied, because the dab as sent is placed in the
    // unedited picture.
    if (dab.bColorAware) {
        const auto [red, green, blue] = ColourUnder(dab, render);
        dab.SetCenterColor(red, green, blue);
    }
    return Mapped(dab, render.mappings);
}

}  // namespace

// ---- The host's records ----

HRESULT CBrushInfoContainer::AddEffectInfo(const EffectInfo& effectInfo, const RecordTarget& target) {
    const BrushPointList one{&effectInfo.brushPoint, 1};
    // The function that Prepare returns is called at once. Without entries, the inversion stays as
    // it was.
    Prepare(effectInfo.effectID == TASK_BRUSH ? one : effectInfo.brushPoints, {}, target)();
    return S_OK;
}

std::function<void()> CBrushInfoContainer::Prepare(const BaseMaskInfo& record, const RecordTarget& target) {
    return Prepare({record.pBrushPoints, record.nBrushPointCount}, EntriesOf<BrushMaskInfo>(record), target);
}

std::function<void()> CBrushInfoContainer::Prepare(const BrushPointList& points,
                                                   std::span<const BrushMaskInfo> entries,
                                                   const RecordTarget& target) {
    std::map<int32_t, Addition> additions;  // by mask
    const auto additionTo = [&](int32_t nMaskID) -> Addition& {
        // The first point of a mask in this record takes over where its stroke ended. Later ones
        // find the same Addition, so strokes of several masks may be interleaved.
        return additions.try_emplace(nMaskID, GetBrushInfo(nMaskID).last).first->second;
    };
    for (int32_t i = 0; i < points.nCount; ++i)
        AddStrokePoint(points.pPoints[i], target, additionTo(points.pPoints[i].nMaskID));
    for (const BrushMaskInfo& entry : entries) {
        DbgLog("[MaskInfo] Brush Mask ID: (%d)", entry.nMaskID);
        additionTo(entry.nMaskID).hostInverse = entry.bInverse != 0;
    }
    // Makes the entry that the function below expects to find, with room for its dabs.
    for (const auto& [nMaskID, addition] : additions)
        MakeRoom(addition.dabs.size(), m_brushes[nMaskID].vecSrcPoints);
    // The function holds `this` and stroke ends read during Prepare, so it has to run while the
    // container lives and before the same mask is prepared again.
    return [this, additions = std::move(additions)] {
        for (const auto& [nMaskID, addition] : additions) {
            BrushInfo& brush = m_brushes.at(nMaskID);
            brush.last = addition.last;
            if (!addition.dabs.empty()) brush.revision = NewRevision();
            for (const BrushPoint& dab : addition.dabs) {
                brush.vecSrcPoints.push_back(dab);
                if (!dab.bColorAware) continue;
                // An end, not a count: plain, colour-aware, plain gives 2.
                brush.nColourAwareEnd = brush.vecSrcPoints.size();
                brush.coloured = brush.revision;
            }
            if (addition.hostInverse) SetInverse(brush, &BrushInfo::hostInverse, addition.hostInverse);
        }
    };
}

HRESULT CBrushInfoContainer::Clear(const BaseMaskClearInfo& record) {
    const auto* pBrushClearInfo = RecordAs<BrushMaskClearInfo>(record);
    CHECK_PTR(pBrushClearInfo);
    RemoveBrushInfo(pBrushClearInfo->nMaskID);
    return S_OK;
}

HRESULT CBrushInfoContainer::ClearByParameter(const void* pParam) {
    RemoveBrushInfo(*static_cast<const int32_t*>(pParam));
    return S_OK;
}

void CBrushInfoContainer::ClearAll() {
    // RemoveBrushInfo empties entries but does not erase them, so the loop stays valid.
    for (const auto& entry : m_brushes) RemoveBrushInfo(entry.first);
}

void CBrushInfoContainer::Forget(int32_t nMaskID) {
    // Without this, the [] below would add an entry for an unknown mask.
    if (!m_brushes.contains(nMaskID)) return;
    RemoveBrushInfo(nMaskID);
    SetInverse(m_brushes[nMaskID], &BrushInfo::hostInverse, {});
}

void CBrushInfoContainer::RemoveBrushInfo(int32_t nMaskID) {
    const auto found = m_brushes.find(nMaskID);
    if (found == m_brushes.end()) return;
    BrushInfo& brush = found->second;
    brush.last.reset();
    // Clearing an empty mask again keeps its revision, so nothing is redrawn for it.
    if (brush.vecSrcPoints.empty()) return;
    // Keeps the two inversions and resets the rest, revisions included. Restart has to follow:
    // with `started` at 0, CanDrawOn would accept slots that still show the old strokes.
    brush = {brush.hostInverse, brush.taskInverse};
    brush.Restart();
}

// ---- Renders ----

const BrushInfo& CBrushInfoContainer::GetBrushInfo(int32_t nMaskID) const {
    const auto found = m_brushes.find(nMaskID);
    return found == m_brushes.end() ? m_neverSent : found->second;
}

std::set<int32_t> CBrushInfoContainer::PaintedMasks() const {
    std::set<int32_t> painted;
    for (const auto& [nMaskID, brush] : m_brushes) {
        if (!brush.vecSrcPoints.empty()) painted.insert(nMaskID);
    }
    return painted;
}

bool CBrushInfoContainer::Knows(const MaskName& name, const TaskList& tasks) const {
    // An answer of false counts as well; strokes alone do not.
    return GetBrushInfo(name.nMaskID).hostInverse || InversesOfTasks(tasks).contains(name.nMaskID);
}

void CBrushInfoContainer::TakeFillsOfTasks(const TaskList& tasks) {
    const std::map<int32_t, bool> inverses = InversesOfTasks(tasks);
    // An inverse mask without strokes still has to be filled, so it needs an entry too.
    for (const auto& entry : inverses) m_brushes.try_emplace(entry.first);
    for (auto& [nMaskID, brush] : m_brushes) {
        const auto inverse = inverses.find(nMaskID);
        SetInverse(brush, &BrushInfo::taskInverse,
                   inverse == inverses.end() ? std::nullopt : std::optional(inverse->second));
    }
}

void CBrushInfoContainer::Update(const MaskRender& render) {
    if (render.source.render.bHostList) TakeFillsOfTasks(*render.source.render.pTasks);
    // Other mappings or spots can change dabs that are already drawn; otherwise the new ones are
    // enough.
    const bool bAllAnew = render.mappings != m_mappings || render.spotsRevision != m_spotsRevision;
    for (auto& [nMaskID, brush] : m_brushes) {
        const size_t nOld = brush.vecPoints.size();
        brush.vecPoints.resize(brush.vecSrcPoints.size());
        bool bChanged = false;
        for (size_t i = bAllAnew ? 0 : nOld; i < brush.vecPoints.size(); ++i) {
            const BrushPoint drawn = AsDrawn(brush.vecSrcPoints[i], render);
            // Added dabs do not count as a change, as Draw can put them on top of a slot. One old
            // dab that comes out differently makes the slots useless.
            bChanged |= i < nOld && drawn != brush.vecPoints[i];
            brush.vecPoints[i] = drawn;
        }
        if (bChanged) brush.Restart();
    }
    m_mappings = render.mappings;
    m_spotsRevision = render.spotsRevision;
}

void CBrushInfoContainer::ForgetColours() {
    for (auto& [nMaskID, brush] : m_brushes) {
        if (brush.nColourAwareEnd > 0) brush.Restart();
    }
}

bool CBrushInfoContainer::CanDrawOn(const MaskName& name, const BlockMask& slot, bool bHasPicture) const {
    const BrushInfo& brush = GetBrushInfo(name.nMaskID);
    // Without a picture, a slot must already hold the last colour-aware dab: if that is the fifth,
    // a slot with three dabs is refused.
    return slot.revision >= brush.started && (bHasPicture || slot.nDabs >= brush.nColourAwareEnd);
}

MVRECT CBrushInfoContainer::Box(const MaskCall& call, const BlockMask& slot) const {
    const BrushInfo& brush = GetBrushInfo(call.name.nMaskID);
    // An inverse mask is full away from its dabs, so it covers the whole rectangle.
    return brush.IsInverse() ? slot.rect
                             : BoxOfDabs(std::span(brush.vecPoints).subspan(slot.nDabs), slot.rect);
}

HRESULT CBrushInfoContainer::Draw(const MaskCall& call, BlockMask& slot, MVRECT& rectChanged) const {
    const BrushInfo& brush = GetBrushInfo(call.name.nMaskID);
    const bool bInverse = brush.IsInverse();
    const auto dabs = std::span(brush.vecPoints).subspan(slot.nDabs);
    // Revision 0 marks a slot with nothing drawn yet. Dabs take away from an inverse mask, so that
    // one starts full.
    if (slot.revision == 0) {
        CHECK_HR(FillMask(slot.mask, bInverse ? slot.mask.nChannelBoundary : 0));
    } else {
        rectChanged = RelativeTo(BoxOfDabs(dabs, slot.box), slot.box);
    }
    const bool bLooks = call.pPicture && slot.nDabs < brush.nColourAwareEnd;
    // The call's picture shows slot.rect, but the mask shows slot.box, so the picture is cut to
    // match.
    const PixelBuffer picture = bLooks ? call.pPicture->Sub(RelativeTo(slot.box, slot.rect)) : PixelBuffer();
    CHECK_HR(DrawDabs(dabs, bInverse, bLooks ? &picture : nullptr, slot.box, slot.mask));
    slot.nDabs = brush.vecPoints.size();
    return S_OK;
}

HRESULT CBrushInfoContainer::DrawBrushMask(int32_t nMaskID, const PixelBuffer& picture, const MVRECT& rect,
                                           const BufferData& mask) const {
    // Dabs sent since the last Update are not in vecPoints yet and are missing here.
    return DrawDabs(GetBrushInfo(nMaskID).vecPoints, false, &picture, rect, mask);
}

}  // namespace pixora
