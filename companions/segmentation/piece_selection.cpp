#include "piece_selection.h"

#include <array>
#include <cmath>
#include <queue>
#include <utility>

#include "runtime/check.h"
#include "runtime/region_kernel.h"

namespace pixora::segmentation {
namespace {

constexpr float kFar = 1e9f;

// Lengths and heights of ways are in mean differences between neighbours. kStep is what each step costs
// besides its own difference; the others say how far away a seed is assumed where there is only reason to
// expect one.
constexpr float kStep = 0.3f, kAssumedWay = 12, kAssumedEdge = 0.5f;

// What the cut weighs. A piece leans to either side by its colour, by the length of its ways to the clicks
// and by the strongest edge that it must cross on them.
constexpr float kColour = 0.5f, kWay = 2, kEdge = 1, kChange = 0.5f, kTolerance = 0.25f;
constexpr float kLikeness = 3, kAnyBorder = 0.02f;
constexpr float kNeutralTolerance = 25;

// A click can mean a small thing or the large one around it, so there is a cut for each of these leanings
// towards it, from the smallest region to the largest.
constexpr std::array kSizes = {-1.5f, -1.0f, -0.5f, 0.0f, 0.5f, 1.0f, 1.5f};

// What makes a region probable, besides a strong edge around it: the click is in its middle, none of its
// pieces leans the other way, the next smaller one is nearly the same, and it is large.
constexpr float kStrongest = 8;  // in mean differences; what lies beyond makes no edge clearer
constexpr float kLargestLeap = 2;
constexpr float kMiddle = 2, kObjection = 3, kLeap = 0.5f, kLargeness = 0.25f;

// Whole numbers, so that no rounding keeps the cut from an end.
constexpr float kCostUnit = 1 << 16;
constexpr int64_t kCertain = int64_t{1} << 40;

bool IsEmpty(const std::vector<uint8_t>& marks) {
    return std::ranges::count(marks, 1) == 0;
}

}  // namespace

PieceSelection::PieceSelection(const Superpixels& picture) : m_picture(picture) {
    const float spread = 2 * picture.MeanSquare() + 1e-3f;
    for (const auto& border : picture.Borders()) {
        const float likeness = std::exp(-border.distance * border.distance / spread);
        const float cost = kLikeness * border.length * likeness + kAnyBorder;
        m_links.push_back({border.neighbour, border.wayBack, static_cast<int32_t>(kCostUnit * cost)});
    }
    Forget();
}

std::vector<int32_t> PieceSelection::Seeds(Seed kind) const {
    std::vector<int32_t> seeds;
    for (int32_t i = 0; i < Count(); ++i) {
        if (m_seeds[i] == kind) seeds.push_back(i);
    }
    return seeds;
}

void PieceSelection::ForgetContradicted(const Marks& inside) {
    if (IsEmpty(inside)) Forget();
    for (int32_t i = 0; i < Count(); ++i) {
        if (m_seeds[i] == (inside[i] ? Seed::Outside : Seed::Inside)) m_seeds[i] = Seed::None;
    }
}

// These pieces, and the marked ones that join them within some steps.
std::vector<int32_t> PieceSelection::ReachFrom(std::vector<int32_t> pieces, Marks among,
                                               int32_t nSteps) const {
    for (const int32_t piece : pieces) among[piece] = 0;
    for (size_t i = 0; nSteps > 0 && i < pieces.size(); --nSteps) {
        for (const size_t end = pieces.size(); i < end; ++i) {
            for (const auto& border : m_picture.BordersOf(pieces[i])) {
                if (std::exchange(among[border.neighbour], 0)) pieces.push_back(border.neighbour);
            }
        }
    }
    return pieces;
}

// The least way to each piece that does not cross a barred seed. extend(way, distance) answers a way that
// goes on across one more border.
template <class Extend>
std::vector<float> PieceSelection::WaysFrom(std::span<const int32_t> seeds, std::span<const int32_t> guessed,
                                            float fGuess, Seed barred, Extend extend) const {
    std::vector<float> ways(Count(), kFar);
    for (const int32_t piece : guessed) ways[piece] = fGuess;
    for (const int32_t piece : seeds) ways[piece] = 0;

    using Place = std::pair<float, int32_t>;
    std::priority_queue<Place, std::vector<Place>, std::greater<>> places;
    for (int32_t piece = 0; piece < Count(); ++piece) {
        if (ways[piece] < kFar) places.emplace(ways[piece], piece);
    }
    const float unit = 1 / std::max(m_picture.MeanDistance(), 1e-3f);
    while (!places.empty()) {
        const auto [way, piece] = places.top();
        places.pop();
        if (way > ways[piece]) continue;  // it was reached on a shorter one
        for (const auto& border : m_picture.BordersOf(piece)) {
            const float next = extend(way, border.distance * unit);
            if (next >= ways[border.neighbour] || m_seeds[border.neighbour] == barred) continue;
            ways[border.neighbour] = next;
            places.emplace(next, border.neighbour);
        }
    }
    return ways;
}

// From the colour of each piece to the nearest among the examples.
std::vector<float> PieceSelection::ColourDistances(std::span<const int32_t> examples) const {
    const auto& pieces = m_picture.Pieces();
    std::vector<float> distances(Count(), kFar);
    for (const int32_t example : examples) {
        const LabColour colour = pieces[example].colour;
        for (int32_t i = 0; i < Count(); ++i)
            distances[i] = std::min(distances[i], SquaredDistance(pieces[i].colour, colour));
    }
    for (float& distance : distances) distance = std::sqrt(distance);
    return distances;
}

// How much each piece leans inside, given the last answer and what of it no click accounts for.
std::vector<float> PieceSelection::Leanings(const Marks& inside, const Marks& drawn) const {
    const std::vector<int32_t> within = Seeds(Seed::Inside), without = Seeds(Seed::Outside);
    std::vector<int32_t> expectedWithin, expectedWithout, examplesWithout = without;
    for (int32_t i = 0; i < Count(); ++i) {
        if (m_seeds[i] != Seed::None) continue;
        if (drawn[i]) expectedWithin.push_back(i);
        if (!m_picture.Pieces()[i].bAtBorder) continue;
        expectedWithout.push_back(i);
        examplesWithout.push_back(i);
    }
    const auto length = [](float way, float distance) { return way + distance + kStep; };
    const auto height = [](float way, float distance) { return std::max(way, distance); };
    const auto fromWithin = [&](float fGuess, auto extend) {
        return WaysFrom(within, expectedWithin, fGuess, Seed::Outside, extend);
    };
    const auto fromWithout = [&](float fGuess, auto extend) {
        return WaysFrom(without, expectedWithout, fGuess, Seed::Inside, extend);
    };
    const std::vector<float> waysWithin = fromWithin(kAssumedWay, length),
                             waysWithout = fromWithout(kAssumedWay, length),
                             edgesWithin = fromWithin(kAssumedEdge, height),
                             edgesWithout = fromWithout(kAssumedEdge, height),
                             coloursWithin = ColourDistances(within),
                             coloursWithout = ColourDistances(examplesWithout);

    // From -1 near an outer seed to 1 near an inner one. What is close to both leans little.
    const auto nearer = [](float within, float without) { return (without - within) / (without + within); };
    const float change = IsEmpty(inside) ? 0 : kChange;
    std::vector<float> leanings(Count());
    for (int32_t i = 0; i < Count(); ++i) {
        leanings[i] = kWay * nearer(waysWithin[i] + 1, waysWithout[i] + 1) +
                      kEdge * nearer(edgesWithin[i] + 0.5f, edgesWithout[i] + 0.5f) +
                      (drawn[i] ? 0 : kColour * nearer(coloursWithin[i] + 2, coloursWithout[i] + 2)) +
                      (inside[i] ? change : -change);
    }
    return leanings;
}

// Marks what lies inside. A positive fMore favours the inside.
PieceSelection::Marks PieceSelection::Cut(std::span<const float> leanings, float fMore) const {
    std::vector<int64_t> amounts(Count());
    for (int32_t i = 0; i < Count(); ++i) {
        amounts[i] = m_seeds[i] == Seed::None     ? std::llround(kCostUnit * (leanings[i] + fMore))
                     : m_seeds[i] == Seed::Inside ? kCertain
                                                  : -kCertain;
    }
    return FindLeastCut(m_picture.FirstBorders(), m_links, std::move(amounts));
}

// The pieces that take the side of the click, out of a cut.
std::vector<int32_t> PieceSelection::ChangesOf(const PieceClick& click, const Marks& inside,
                                               const Marks& drawn, const Marks& cut) const {
    // What the cut leaves inside must still join something that was selected on purpose.
    std::vector<int32_t> meant = Seeds(Seed::Inside);
    for (int32_t i = 0; i < Count(); ++i) {
        if (drawn[i] && cut[i]) meant.push_back(i);
    }
    Marks kept(Count()), changes(Count());
    for (const int32_t i : ReachFrom(std::move(meant), cut)) kept[i] = 1;
    for (int32_t i = 0; i < Count(); ++i) changes[i] = inside[i] == click.bSubtract && kept[i] != inside[i];
    return ReachFrom(click.pieces, std::move(changes), click.nReach);
}

// How probable it is that the click means these changes, apart from the leap that leads to them.
PieceSelection::Region PieceSelection::Judge(const PieceClick& click, const Marks& inside,
                                             std::span<const float> leanings,
                                             std::vector<int32_t> changes) const {
    const auto& pieces = m_picture.Pieces();
    Marks changed(Count());
    for (const int32_t piece : changes) changed[piece] = 1;
    std::vector<int32_t> around;
    float area = 0, objecting = 0, edge = 0, length = 0;
    for (const int32_t piece : changes) {
        const auto nPixels = static_cast<float>(pieces[piece].nPixels);
        area += nPixels;
        if ((leanings[piece] > 0) == click.bSubtract) objecting += nPixels;
        for (const auto& border : m_picture.BordersOf(piece)) {
            if (changed[border.neighbour]) continue;
            around.push_back(border.neighbour);
            if (inside[border.neighbour] != click.bSubtract) continue;  // it lies on the new side already
            edge += border.length * std::min(border.distance, kStrongest * m_picture.MeanDistance());
            length += border.length * m_picture.MeanDistance();
        }
    }
    std::ranges::sort(around);
    around.erase(std::ranges::unique(around).begin(), around.end());
    const float middle = Depth(click.pieces, around) / Depth(changes, around), size = std::log(area);
    const float merit = (length > 0 ? edge / length : 0) + kMiddle * std::log(middle) -
                        kObjection * objecting / area + kLargeness * size;
    return {std::move(changes), size, merit};
}

// How far the deepest of these pieces lies from those around them and from the picture's border.
float PieceSelection::Depth(std::span<const int32_t> pieces, std::span<const int32_t> around) const {
    const auto& all = m_picture.Pieces();
    const auto width = static_cast<float>(m_picture.Rect().Width()),
               height = static_cast<float>(m_picture.Rect().Height()),
               half = static_cast<float>(m_picture.Side()) / 2;
    float deepest = 1;  // not 0, since a bent piece can lie around the middle of another
    for (const int32_t piece : pieces) {
        const float x = all[piece].x, y = all[piece].y;
        const float toBorder = std::min({x, y, width - x, height - y}) + half;
        float nearest = toBorder * toBorder;
        for (const int32_t i : around) {
            const float dx = x - all[i].x, dy = y - all[i].y;
            nearest = std::min(nearest, dx * dx + dy * dy);
        }
        deepest = std::max(deepest, nearest);
    }
    return std::sqrt(deepest);
}

HRESULT PieceSelection::Click(const PieceClick& click, const Marks& inside, std::vector<int32_t>& changes) {
    ForgetContradicted(inside);
    // A lasso or a brush leaves no seeds.
    Marks drawn = inside;
    for (const int32_t i : ReachFrom(Seeds(Seed::Inside), inside)) drawn[i] = 0;
    for (const int32_t i : click.pieces) m_seeds[i] = click.bSubtract ? Seed::Outside : Seed::Inside;

    const std::vector<float> leanings = Leanings(inside, drawn);
    const auto findChanges = [&](float fLarger) {
        return ChangesOf(click, inside, drawn, Cut(leanings, click.bSubtract ? -fLarger : fLarger));
    };
    std::array<Region, kSizes.size()> regions;
    CHECK_HR(RunParts(kSizes.size(), [&](int32_t i) {
        regions[i] = Judge(click, inside, leanings, findChanges(kSizes[i]));
        return S_OK;
    }));
    for (size_t i = 0; i < regions.size(); ++i) {
        const float leap = i == 0 ? kLargestLeap : regions[i].fSize - regions[i - 1].fSize;
        regions[i].fMerit -= kLeap * std::min(leap, kLargestLeap);
    }
    const auto best = std::ranges::max_element(regions, {}, &Region::fMerit);

    const float larger =
        kTolerance * std::log2(static_cast<float>(std::max(click.nTolerance, 1)) / kNeutralTolerance);
    changes = larger == 0 ? std::move(best->changes) : findChanges(kSizes[best - regions.begin()] + larger);
    return S_OK;
}

}  // namespace pixora::segmentation
