#include "cheapest_way.h"

#include "pixel/places.h"
#include "runtime/rect.h"

namespace pixora::segmentation {
namespace {

struct Step {
    int32_t dx, dy;
    uint32_t length;
};
constexpr Step kSteps[] = {{1, 0, 5}, {-1, 0, 5}, {0, 1, 5},  {0, -1, 5},
                           {1, 1, 7}, {-1, 1, 7}, {1, -1, 7}, {-1, -1, 7}};

// Where the photo cuts an object off, its border takes the place of the object's edge. Only a border that
// both ends of a way are close to is meant; others would draw it off the object.
constexpr int32_t kBorderReach = 10, kBorderStrength = 60;

// No step costs more than 7 * 256, so all costs that wait fit a ring of buckets, which takes the place of a
// heap.
constexpr uint32_t kBuckets = 2048;

struct Cell {
    uint32_t cost = 0;  // of the cheapest way here so far; 0 keeps the search out of the frame around the box
    uint16_t weight = 0;  // of a step onto it
    uint8_t step = 0;     // the last of that way
};

// The cells of a box and a frame of one pixel.
class Field {
public:
    // What lies outside `inner` counts as an edge.
    Field(const ColourPlanes& picture, const MVRECT& box, const MVRECT& inner, float fPull)
        : m_box(box), m_stride(box.Width() + 2), m_cells(m_stride * (box.Height() + 2)) {
        std::array<uint16_t, 256> weights;
        for (int32_t e = 0; e < 256; ++e)
            weights[e] =
                static_cast<uint16_t>(1024 / (4 + static_cast<int32_t>(fPull * static_cast<float>(e))));
        for (int32_t y = box.top; y < box.bottom; ++y) {
            for (int32_t x = box.left; x < box.right; ++x) {
                const int32_t least = Contains(inner, PixelRect(x, y)) ? 0 : kBorderStrength;
                const int32_t strength = std::max(StrongestGradient(picture, x, y).Strength(), least);
                *At({x, y}) = {UINT32_MAX, weights[strength]};
            }
        }
    }

    Cell* At(PixelPoint p) { return &m_cells[m_stride * (p.y - m_box.top + 1) + (p.x - m_box.left + 1)]; }

    // Visits the cells in the order of their costs, until that of the goal is known.
    void Spread(Cell* pStart, const Cell* pGoal) {
        std::vector<std::vector<Cell*>> buckets(kBuckets);
        pStart->cost = 0;
        buckets[0].push_back(pStart);
        for (uint32_t cost = 0; cost < pGoal->cost; ++cost) {
            std::vector<Cell*>& due = buckets[cost % kBuckets];
            for (Cell* const pCell : due) {
                if (pCell->cost != cost) continue;  // it was reached more cheaply after all
                for (uint8_t i = 0; i < std::size(kSteps); ++i) {
                    Cell& next = pCell[m_stride * kSteps[i].dy + kSteps[i].dx];
                    const uint32_t total = cost + kSteps[i].length * next.weight;
                    if (total >= next.cost) continue;
                    next = {total, next.weight, i};
                    buckets[total % kBuckets].push_back(&next);
                }
            }
            due.clear();
        }
    }

private:
    const MVRECT m_box;
    const ptrdiff_t m_stride;
    std::vector<Cell> m_cells;
};

// The picture without the borders that both ends are close to.
MVRECT WithoutBorders(const MVRECT& picture, const MVRECT& ends) {
    MVRECT inner = picture;
    if (ends.right <= kBorderReach) ++inner.left;
    if (ends.bottom <= kBorderReach) ++inner.top;
    if (picture.right - ends.left <= kBorderReach) --inner.right;
    if (picture.bottom - ends.top <= kBorderReach) --inner.bottom;
    return inner;
}

}  // namespace

Gradient StrongestGradient(const ColourPlanes& picture, int32_t x, int32_t y) {
    const auto [left, top] = NearestPixel(picture.Rect(), x - 1, y - 1);
    const auto [right, bottom] = NearestPixel(picture.Rect(), x + 1, y + 1);
    Gradient strongest{};
    int32_t most = 0;
    for (int32_t c = 0; c < 3; ++c) {
        const uint8_t *above = picture.Row(c, top), *here = picture.Row(c, y),
                      *below = picture.Row(c, bottom);
        const int32_t gx =
            above[right] - above[left] + 2 * (here[right] - here[left]) + below[right] - below[left];
        const int32_t gy =
            below[left] - above[left] + 2 * (below[x] - above[x]) + below[right] - above[right];
        const int32_t sum = std::abs(gx) + std::abs(gy);
        if (sum <= most) continue;
        most = sum;
        strongest = {gx, gy};
    }
    return strongest;
}

Way FindCheapestWay(const ColourPlanes& picture, PixelPoint from, PixelPoint to, const WayRules& rules) {
    const MVRECT all = picture.Rect(), ends = Union(PixelRect(from.x, from.y), PixelRect(to.x, to.y));
    Field field(picture, GrowWithin(ends, rules.nMargin, all), WithoutBorders(all, ends), rules.fPull);
    field.Spread(field.At(from), field.At(to));
    Way way{to};
    while (way.back() != from) {
        const Step& step = kSteps[field.At(way.back())->step];
        way.push_back({way.back().x - step.dx, way.back().y - step.dy});
    }
    std::ranges::reverse(way);
    return way;
}

}  // namespace pixora::segmentation
