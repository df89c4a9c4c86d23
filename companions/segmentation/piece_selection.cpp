#include "piece_selection.h"

#include <cmath>
#include <queue>
#include <utility>

namespace pixora::segmentation {
namespace {

constexpr float kFar = 1e9f;

// In mean differences between neighbours: what each step of a way costs besides its own difference, and how
// far away a seed is assumed where there is only reason to expect one.
constexpr float kStep = 0.3f, kAssumed = 12;

// What the cut weighs. A piece costs up to kColour + kWay on either side.
constexpr float kColour = 0.5f, kWay = 2, kChange = 0.5f, kTolerance = 0.25f;
constexpr float kLikeness = 3, kAnyBorder = 0.02f;
constexpr float kNeutralTolerance = 25;
constexpr float kCareful = 0.4f;  // against the click, for a second cut that changes less

// Whole numbers, so that no rounding keeps the cut from an end.
constexpr float kCostUnit = 1 << 16;
constexpr int64_t kCertain = int64_t{1} << 40;

bool IsEmpty(const std::vector<uint8_t>& marks) {
    return std::ranges::count(marks, 1) == 0;
}

}  // namespace

PieceSelection::PieceSelection(const Superpixels& picture) : m_picture(picture) {
    for (const auto& border : picture.Borders()) {
        const float cost = kLikeness * border.length * Likeness(border) + kAnyBorder;
        m_links.push_back({border.neighbour, border.wayBack, static_cast<int32_t>(kCostUnit * cost)});
    }
    Forget();
}

// From 0 at a strong edge to 1 where there is none.
float PieceSelection::Likeness(const Superpixels::Border& border) const {
    return std::exp(-border.distance * border.distance / (2 * m_picture.MeanSquare() + 1e-3f));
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

// The length of the shortest way to each piece that does not cross a barred seed.
std::vector<float> PieceSelection::WaysFrom(std::span<const int32_t> seeds, std::span<const int32_t> guessed,
                                            Seed barred) const {
    std::vector<float> ways(Count(), kFar);
    for (const int32_t piece : guessed) ways[piece] = kAssumed * m_picture.MeanDistance();
    for (const int32_t piece : seeds) ways[piece] = 0;

    using Place = std::pair<float, int32_t>;
    std::priority_queue<Place, std::vector<Place>, std::greater<>> places;
    for (int32_t piece = 0; piece < Count(); ++piece) {
        if (ways[piece] < kFar) places.emplace(ways[piece], piece);
    }
    const float step = kStep * m_picture.MeanDistance();
    while (!places.empty()) {
        const auto [way, piece] = places.top();
        places.pop();
        if (way > ways[piece]) continue;  // it was reached on a shorter one
        for (const auto& border : m_picture.BordersOf(piece)) {
            const float next = way + border.distance + step;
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
    const std::vector<float> waysWithin = WaysFrom(within, expectedWithin, Seed::Outside),
                             waysWithout = WaysFrom(without, expectedWithout, Seed::Inside),
                             coloursWithin = ColourDistances(within),
                             coloursWithout = ColourDistances(examplesWithout);

    const float change = IsEmpty(inside) ? 0 : kChange;
    std::vector<float> leanings(Count());
    for (int32_t i = 0; i < Count(); ++i) {
        const float strange = coloursWithin[i] + 2, familiar = coloursWithout[i] + 2;
        const float far = waysWithin[i] + 1, near = waysWithout[i] + 1;
        const float colour = drawn[i] ? 0.5f : strange / (strange + familiar), way = far / (far + near);
        leanings[i] = kColour * (1 - 2 * colour) + kWay * (1 - 2 * way) + (inside[i] ? change : -change);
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

// The mean likeness across the new outline, once these pieces lie on the given side.
float PieceSelection::LikenessAround(std::span<const int32_t> changes, Marks inside, uint8_t side) const {
    for (const int32_t piece : changes) inside[piece] = side;
    float sum = 0, length = 0;
    for (const int32_t piece : changes) {
        for (const auto& border : m_picture.BordersOf(piece)) {
            if (inside[border.neighbour] == side) continue;
            sum += border.length * Likeness(border);
            length += border.length;
        }
    }
    return length > 0 ? sum / length : 1;
}

std::vector<int32_t> PieceSelection::Click(const PieceClick& click, const Marks& inside) {
    ForgetContradicted(inside);
    // A lasso or a brush leaves no seeds.
    Marks drawn = inside;
    for (const int32_t i : ReachFrom(Seeds(Seed::Inside), inside)) drawn[i] = 0;
    for (const int32_t i : click.pieces) m_seeds[i] = click.bSubtract ? Seed::Outside : Seed::Inside;

    const std::vector<float> leanings = Leanings(inside, drawn);
    const auto findChanges = [&](float fLarger) {
        const Marks cut = Cut(leanings, click.bSubtract ? -fLarger : fLarger);
        // What the cut leaves inside must still join something that was selected on purpose.
        std::vector<int32_t> meant = Seeds(Seed::Inside);
        for (int32_t i = 0; i < Count(); ++i) {
            if (drawn[i] && cut[i]) meant.push_back(i);
        }
        Marks kept(Count()), changes(Count());
        for (const int32_t i : ReachFrom(std::move(meant), cut)) kept[i] = 1;
        for (int32_t i = 0; i < Count(); ++i)
            changes[i] = inside[i] == click.bSubtract && kept[i] != inside[i];
        return ReachFrom(click.pieces, std::move(changes), click.nReach);
    };

    const float larger =
        kTolerance * std::log2(static_cast<float>(std::max(click.nTolerance, 1)) / kNeutralTolerance);
    std::vector<int32_t> changes = findChanges(larger);
    if (IsEmpty(inside)) return changes;
    // A click that runs out of the object leaves an outline that follows no edge.
    std::vector<int32_t> fewer = findChanges(larger - kCareful);
    const auto likeness = [&](std::span<const int32_t> pieces) {
        return LikenessAround(pieces, inside, !click.bSubtract);
    };
    return likeness(fewer) <= likeness(changes) ? fewer : changes;
}

}  // namespace pixora::segmentation
