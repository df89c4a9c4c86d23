// The magnetic lasso: anchors, joined by the cheapest ways.
#include <cmath>
#include <limits>
#include <optional>

#include "cheapest_way.h"
#include "pixel/places.h"
#include "runtime/check.h"
#include "runtime/guarded.h"
#include "runtime/rect.h"
#include "tools.h"

namespace pixora::segmentation {
namespace {

constexpr int32_t kSnapReach = 10;

// The first of equals. There is at least one.
size_t IndexOfNearest(std::span<const PixelPoint> points, PixelPoint to) {
    // With no points this would return an index past the end, so callers rule out an empty list
    // first.
    return std::ranges::min_element(points, {}, [to](PixelPoint p) { return SquaredDistance(p, to); }) -
           points.begin();
}

// Little on the ridge of a clear edge, 0.9 where there is none.
float SnapCost(const ColourPlanes& picture, int32_t x, int32_t y) {
    // The sum of two parts, 0.45 for being off the ridge and up to 0.45 for weakness. A strength
    // of 10 costs 0.225 on the ridge and 0.675 beside it; from 20 on, strength costs nothing.
    const Gradient gradient = StrongestGradient(picture, x, y);
    const int32_t strength = gradient.Strength(), across = std::abs(gradient.gx),
                  down = std::abs(gradient.gy);
    // Rounds the gradient to one of eight directions, so that the pixels compared lie across the
    // edge. A gradient of (3, 10) gives (0, 1), and (6, -8) gives (1, -1).
    const int32_t dx = 2 * across < down ? 0 : gradient.gx < 0 ? -1 : 1;
    const int32_t dy = 2 * down < across ? 0 : gradient.gy < 0 ? -1 : 1;
    const auto strengthAt = [&](int32_t u, int32_t v) {
        // At the rim of the picture a neighbour would lie outside, so the nearest pixel inside
        // stands in.
        const PixelPoint place = NearestPixel(picture.Rect(), u, v);
        return StrongestGradient(picture, place.x, place.y).Strength();
    };
    // Two pixels share the ridge of a step, up to a rounding.
    const int32_t beside = std::max(strengthAt(x - dx, y - dy), strengthAt(x + dx, y + dy));
    // A strength of 14 beside 15 still counts as ridge, 13 beside 15 does not. Flat areas, where 0
    // + 1 >= 0 would hold, are kept out by the first test.
    const bool bRidge = strength > 0 && strength + 1 >= beside;
    return (bRidge ? 0 : 0.45f) + 0.45f * (1 - std::min(static_cast<float>(strength) / 20, 1.0f));
}

// Once there are anchors, m_ways has one entry fewer than m_anchors, and way i leads from anchor i
// to anchor i + 1. Changes to the anchors go through Replace, which keeps the two in step.
class SmartLasso final : public ISmartLasso {
public:
    HRESULT Begin(const OrvinImage& image) override {
        return Guarded([&] { return m_picture.Take(image); });
    }
    HRESULT End() override { return S_OK; }

    // Takes out whatever anchors there were, so the lasso starts again from this one.
    HRESULT Op6(const OrvinPoint& first) override { return Replace(0, m_anchors.size(), &first); }
    HRESULT Op8(const OrvinPoint& next) override { return Replace(m_anchors.size(), 0, &next); }

    HRESULT Op7(const OrvinPoint& pointer, int32_t nMargin, float fPull, const uint64_t&,
                const uint64_t&) override {
        if (!InRange(nMargin, 0, 1000) || !InRange(fPull, 0, 1)) return E_INVALIDARG;
        if (m_anchors.empty()) return E_FAIL;
        return Guarded([&] {
            // Only the way to the pointer changes here. The rules are stored after the search, and
            // later serve WayBetween and the closing way in Op21.
            m_loose =
                FindCheapestWay(m_picture, m_anchors.back(), m_picture.Nearest(pointer), {nMargin, fPull});
            m_rules = {nMargin, fPull};
            return S_OK;
        });
    }

    HRESULT Op9(OrvinPoint& edge, const OrvinPoint& point) override {
        const PixelPoint centre = m_picture.Nearest(point);
        const MVRECT pixel = PixelRect(centre.x, centre.y), all = m_picture.Rect();
        // SnapCost looks one pixel to either side and takes a gradient there, so the smoothed part
        // reaches two pixels beyond the search.
        const MVRECT part = GrowWithin(pixel, kSnapReach + 2, all);
        return Guarded([&]() -> HRESULT {
            ColourPlanes smoothed;
            CHECK_HR(smoothed.TakeSmoothed(m_picture, part));
            float least = std::numeric_limits<float>::max();
            ForEachPlace(GrowWithin(pixel, kSnapReach, all), [&](int32_t x, int32_t y) {
                const int64_t distance = SquaredDistance({x, y}, centre);
                // Cuts the square that is visited down to a circle.
                if (distance > kSnapReach * kSnapReach) return;
                // The smoothed part has its own origin, hence the shift. Distance costs 0.07 a
                // pixel: a clear ridge 10 pixels away costs 0.7 and still beats a flat centre at
                // 0.9, but not a ridge close by.
                const float cost = SnapCost(smoothed, x - part.left, y - part.top) +
                                   0.07f * std::sqrt(static_cast<float>(distance));
                if (cost >= least) return;
                least = cost;
                edge = {x, y};
            });
            return S_OK;
        });
    }

    // Answers with the pixel itself and 0, or with the nearest anchor and 1 if that is in reach.
    // The limit counts as reached: an anchor 3 across and 4 down is hit with a reach of 5, as 25
    // <= 25.
    HRESULT Op10(uint64_t, LassoPoint& anchor, const OrvinPoint& point, int32_t nReach) override {
        if (nReach < 0) return E_INVALIDARG;
        const PixelPoint place = m_picture.Nearest(point);
        anchor = {place.x, place.y, 0};
        if (m_anchors.empty()) return S_OK;
        const PixelPoint nearest = m_anchors[NearestAnchor(point)];
        if (SquaredDistance(nearest, place) <= int64_t{nReach} * nReach) anchor = {nearest.x, nearest.y, 1};
        return S_OK;
    }

    HRESULT Op11(const OrvinPoint& point) override {
        return m_anchors.empty() ? E_FAIL : Replace(NearestAnchor(point), 1, nullptr);
    }

    // Puts a new anchor into the nearest way. Way i ends at anchor i + 1, so that is the index the
    // new one takes. A single anchor has no ways, and the call fails.
    HRESULT Op12(const OrvinPoint& point) override {
        if (m_ways.empty()) return E_FAIL;
        const PixelPoint place = m_picture.Nearest(point);
        const auto distance = [place](const Way& way) {
            return SquaredDistance(way[IndexOfNearest(way, place)], place);
        };
        return Replace(std::ranges::min_element(m_ways, {}, distance) - m_ways.begin() + 1, 0, &point);
    }

    HRESULT Op13(const OrvinPoint& point) override {
        if (m_anchors.empty()) return E_FAIL;
        m_held = NearestAnchor(point);
        return S_OK;
    }

    HRESULT Op14(const OrvinPoint& point, const uint64_t&, const uint64_t&) override {
        // Replace forgets a held anchor that it takes out, and here it is the held one. Its index
        // stays right, since one goes and one comes, so it is put back for the next move.
        const std::optional<size_t> held = m_held;
        if (!held) return E_FAIL;
        const HRESULT hr = Replace(*held, 1, &point);
        m_held = held;
        return hr;
    }

    // GetPath writes exactly as many points as this counts, provided that nothing changes the ways
    // in between.
    HRESULT GetPathCount(int32_t* pnCount) override {
        *pnCount = 0;
        Walk(m_loose, [&](PixelPoint, bool) { ++*pnCount; });
        return S_OK;
    }

    HRESULT GetPath(LassoPoint* pPath) override {
        Walk(m_loose, [&](PixelPoint p, bool bAnchor) { *pPath++ = {p.x, p.y, bAnchor}; });
        return S_OK;
    }

    HRESULT Op21(const OrvinMask& mask) override {
        MaskPlane plane;
        CHECK_HR(GetPlane(mask, m_picture.Rect(), plane));
        if (m_anchors.empty()) return E_FAIL;
        return Guarded([&] {
            std::vector<PixelPoint> outline;
            // The closing way from the last anchor to the first is found for this call only and
            // takes the place of m_loose in the walk, so the pointer has no part in the outline.
            Walk(FindCheapestWay(m_picture, m_anchors.back(), m_anchors.front(), m_rules),
                 [&](PixelPoint p, bool) { outline.push_back(p); });
            return FillPolygon(outline, plane);
        });
    }

private:
    size_t NearestAnchor(const OrvinPoint& point) const {
        return IndexOfNearest(m_anchors, m_picture.Nearest(point));
    }

    // Calls visit(pixel, bAnchor) along all ways, joints once, and on along one more from the last anchor.
    template <class Visit>
    void Walk(const Way& last, Visit visit) const {
        if (!m_anchors.empty()) visit(m_anchors.front(), true);
        for (const Way& way : m_ways) {
            // Starts at 1 because a way begins on the pixel where the one before it ended: ways of
            // 3 and 4 pixels give 1 + 2 + 3 = 6 visits.
            for (size_t i = 1; i < way.size(); ++i) visit(way[i], i + 1 == way.size());
        }
        for (size_t i = 1; i < last.size(); ++i) visit(last[i], false);
    }

    Way WayBetween(PixelPoint from, PixelPoint to) const {
        // Ways are recognised by their ends alone. Moving one anchor therefore searches anew only
        // beside it, and the other ways keep the course they had, even if m_rules has changed
        // since.
        const auto known = std::ranges::find_if(
            m_ways, [&](const Way& way) { return way.front() == from && way.back() == to; });
        return known == m_ways.end() ? FindCheapestWay(m_picture, from, to, m_rules) : *known;
    }

    // Takes `count` anchors out and puts the new one, if any, in their place. A failure changes nothing.
    HRESULT Replace(size_t first, size_t count, const OrvinPoint* pNew) {
        return Guarded([&] {
            // The new lists grow in locals and are moved into the members at the end, so an
            // exception in a search leaves the lasso as it was.
            std::vector<PixelPoint> anchors(m_anchors.begin(), m_anchors.begin() + first);
            if (pNew) anchors.push_back(m_picture.Nearest(*pNew));
            anchors.insert(anchors.end(), m_anchors.begin() + first + count, m_anchors.end());
            std::vector<Way> ways;
            for (size_t i = 1; i < anchors.size(); ++i)
                ways.push_back(WayBetween(anchors[i - 1], anchors[i]));

            // A held anchor behind the change moves with it: with 5 anchors and one put in at 2,
            // held 3 becomes 3 + 6 - 5 = 4. An empty m_held compares less than any index and
            // passes both tests by.
            if (m_held >= first + count) {
                m_held = *m_held + anchors.size() - m_anchors.size();
            } else if (m_held >= first) {
                m_held.reset();
            }
            m_anchors = std::move(anchors);
            m_ways = std::move(ways);
            // It began at the former last anchor and may no longer join on; Op7 finds a new one.
            m_loose.clear();
            return S_OK;
        });
    }

    ColourPlanes m_picture;
    WayRules m_rules;
    std::vector<PixelPoint> m_anchors;
    std::vector<Way> m_ways;  // from each anchor to the next
    Way m_loose;              // from the last one to the pointer
    // An index into m_anchors, set by Op13 and moved along by Replace.
    std::optional<size_t> m_held;
};

}  // namespace

IOrvinObject* NewSmartLasso() {
    return new SmartLasso;
}

}  // namespace pixora::segmentation
