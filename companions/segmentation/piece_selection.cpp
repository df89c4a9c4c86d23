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

// From this height on an edge parts a thing from a plain ground.
constexpr float kClearEdge = 1;

// Where only lower edges lead to most of the picture's border, a ground may reach it however long the way is.
constexpr float kFaintEdge = 0.9f;

// What differs from a click by less than this share of what the things in front do has the same colour.
constexpr float kSameColour = 0.25f;

// What the cut weighs. A piece leans to either side by its colour, by the length of its ways to the clicks
// and by the strongest edge that it must cross on them. host/examples/magic_selection_test.cpp measures these
// weights and those below.
constexpr float kColour = 0.5f, kWay = 2, kEdge = 1, kChange = 0.5f, kTolerance = 0.25f;
constexpr float kLikeness = 3, kAnyBorder = 0.02f;
constexpr float kNeutralTolerance = 25;

// A click can mean a small thing or the large one around it, so there is a cut for each of these leanings
// towards it, from the smallest region to the largest.
constexpr std::array kSizes = {-1.5f, -1.0f, -0.5f, 0.0f, 0.5f, 1.0f, 1.5f};

// What makes a region probable, besides a strong edge around it: the click is in its middle, none of its
// pieces leans the other way, the next smaller one is nearly the same, and it is large. For a ground, what
// counts is not the middle but the share of the picture that it fills.
constexpr float kStrongest = 8;  // in mean differences; what lies beyond makes no edge clearer
constexpr float kLargestLeap = 2;
constexpr float kShortest = 0.7f;  // outline of a clear thing, in sides of a square of as many pieces
constexpr float kMiddle = 2, kShare = 0.6f, kObjection = 3, kLeap = 0.5f, kLargeness = 0.25f;

// Of a ground's pieces, so many may look like things in front of it by chance.
constexpr float kChance = 0.005f;

// Whole numbers, so that no rounding keeps the cut from an end.
constexpr float kCostUnit = 1 << 16;
constexpr int64_t kCertain = int64_t{1} << 40;

bool IsEmpty(const std::vector<uint8_t>& marks) {
    return std::ranges::count(marks, 1) == 0;
}

// Of these pieces' values; 0 without a piece.
float Median(std::span<const float> values, std::vector<int32_t> pieces) {
    if (pieces.empty()) return 0;
    const auto middle = pieces.begin() + std::ssize(pieces) / 2;
    std::ranges::nth_element(pieces, middle, {}, [&](int32_t i) { return values[i]; });
    return values[*middle];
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

PieceSelection::Marks PieceSelection::MarksOf(std::span<const int32_t> pieces) const {
    Marks marks(Count());
    for (const int32_t piece : pieces) marks[piece] = 1;
    return marks;
}

void PieceSelection::ForgetContradicted(const Marks& inside) {
    if (IsEmpty(inside)) std::ranges::fill(m_seeds, Seed::None);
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

// The pieces for which it holds and of which no click speaks.
template <class Holds>
std::vector<int32_t> PieceSelection::Expected(Holds holds) const {
    std::vector<int32_t> pieces;
    for (int32_t i = 0; i < Count(); ++i) {
        if (m_seeds[i] == Seed::None && holds(i)) pieces.push_back(i);
    }
    return pieces;
}

// What is alike is an example of the side's colours, as its clicks are.
HRESULT PieceSelection::FindDistances(Seed side, std::span<const int32_t> expected,
                                      std::span<const int32_t> alike, Distances& distances) const {
    const std::vector<int32_t> seeds = Seeds(side);
    std::vector<int32_t> examples = seeds;
    examples.insert(examples.end(), alike.begin(), alike.end());
    const Seed barred = side == Seed::Inside ? Seed::Outside : Seed::Inside;
    const auto length = [](float way, float distance) { return way + distance + kStep; };
    const auto height = [](float way, float distance) { return std::max(way, distance); };
    return RunParts(3, [&](int32_t i) {
        if (i == 0) distances.ways = WaysFrom(seeds, expected, kAssumedWay, barred, length);
        if (i == 1) distances.edges = WaysFrom(seeds, expected, kAssumedEdge, barred, height);
        if (i == 2) distances.colours = ColourDistances(examples);
        return S_OK;
    });
}

// How much each piece leans inside.
std::vector<float> PieceSelection::Leanings(const Situation& now, const Distances& within,
                                            const Distances& without) const {
    // From -1 near an outer seed to 1 near an inner one. What is close to both leans little.
    const auto nearer = [](float within, float without) { return (without - within) / (without + within); };
    const float change = IsEmpty(now.inside) ? 0 : kChange;
    std::vector<float> leanings(Count());
    for (int32_t i = 0; i < Count(); ++i) {
        const float colour = nearer(within.colours[i] + 2, without.colours[i] + 2);
        leanings[i] = kWay * nearer(within.ways[i] + 1, without.ways[i] + 1) +
                      kEdge * nearer(within.edges[i] + 0.5f, without.edges[i] + 0.5f) +
                      (now.drawn[i] ? 0 : kColour * colour) + (now.inside[i] ? change : -change);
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
std::vector<int32_t> PieceSelection::ChangesOf(const Situation& now, const Marks& cut) const {
    // What the cut leaves inside must still join something that was selected on purpose.
    std::vector<int32_t> meant = Seeds(Seed::Inside);
    for (int32_t i = 0; i < Count(); ++i) {
        if (now.drawn[i] && cut[i]) meant.push_back(i);
    }
    const Marks kept = MarksOf(ReachFrom(std::move(meant), cut));
    Marks changes(Count());
    for (int32_t i = 0; i < Count(); ++i)
        changes[i] = now.inside[i] == now.click.bSubtract && kept[i] != now.inside[i];
    return ReachFrom(now.click.pieces, std::move(changes), now.click.nReach);
}

// How probable it is that the click means these changes, apart from the leap that leads to them.
PieceSelection::Region PieceSelection::Judge(const Situation& now, std::span<const float> leanings,
                                             bool bGround, std::vector<int32_t> changes) const {
    const auto& pieces = m_picture.Pieces();
    const Marks changed = MarksOf(changes);
    std::vector<int32_t> around;
    float area = 0, objecting = 0, edge = 0, length = 0;
    for (const int32_t piece : changes) {
        const auto nPixels = static_cast<float>(pieces[piece].nPixels);
        area += nPixels;
        if ((leanings[piece] > 0) == now.click.bSubtract) objecting += nPixels;
        for (const auto& border : m_picture.BordersOf(piece)) {
            if (changed[border.neighbour]) continue;
            around.push_back(border.neighbour);
            if (now.inside[border.neighbour] != now.click.bSubtract)
                continue;  // it lies on the new side already
            edge += border.length * std::min(border.distance, kStrongest * m_picture.MeanDistance());
            length += border.length * m_picture.MeanDistance();
        }
    }
    std::ranges::sort(around);
    around.erase(std::ranges::unique(around).begin(), around.end());
    const float place = bGround
                            ? kShare * std::log(ShareWith(now.inside, area))
                            : kMiddle * std::log(Depth(now.click.pieces, around) / Depth(changes, around));
    const float size = std::log(area);

    // The outline of a speck that is left out says nothing about a thing all around it. A ground may well
    // have only a bird in front of it.
    const float side = std::sqrt(static_cast<float>(changes.size()));
    const float shortest = bGround ? 0 : kShortest * side * m_picture.MeanDistance();
    const float clearness = length > 0 ? edge / std::max(length, shortest) : 0;
    const float merit = clearness + place - kObjection * objecting / area + kLargeness * size;
    return {std::move(changes), size, merit};
}

// Whether a ground takes in most of the things that stand in front of it. Pieces that stand there one by one
// are grain.
bool PieceSelection::TakesIn(std::span<const int32_t> ground, std::span<const int32_t> things) const {
    const Marks taken = MarksOf(ground), isThing = MarksOf(things);
    int32_t nBalance = 0;
    for (const int32_t thing : things) {
        const auto borders = m_picture.BordersOf(thing);
        const auto nThings = std::ranges::count_if(
            borders, [&](const auto& border) { return isThing[border.neighbour] != 0; });
        if (2 * nThings >= std::ssize(borders)) nBalance += taken[thing] ? 1 : -1;
    }
    return static_cast<float>(nBalance) > kChance * static_cast<float>(ground.size());
}

// Of the picture, in what is inside and so many pixels more.
float PieceSelection::ShareWith(const Marks& inside, float fPixels) const {
    float all = 0;
    for (int32_t i = 0; i < Count(); ++i) {
        const auto nPixels = static_cast<float>(m_picture.Pieces()[i].nPixels);
        all += nPixels;
        if (inside[i]) fPixels += nPixels;
    }
    return fPixels / all;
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

// The changes that a click makes for some leanings. A positive fLarger makes them larger.
std::vector<int32_t> PieceSelection::FindChanges(const Situation& now, std::span<const float> leanings,
                                                 float fLarger) const {
    return ChangesOf(now, Cut(leanings, now.click.bSubtract ? -fLarger : fLarger));
}

// Finds the most probable region, given what lies outside besides the clicks that say so.
HRESULT PieceSelection::Read(const Situation& now, const Distances& within, std::span<const int32_t> outside,
                             bool bGround, Reading& reading) const {
    Distances without;
    CHECK_HR(FindDistances(Seed::Outside, outside, outside, without));
    reading.leanings = Leanings(now, within, without);
    std::array<Region, kSizes.size()> regions;
    CHECK_HR(RunParts(kSizes.size(), [&](int32_t i) {
        regions[i] = Judge(now, reading.leanings, bGround, FindChanges(now, reading.leanings, kSizes[i]));
        if (bGround && TakesIn(regions[i].changes, outside)) regions[i].fMerit = -kFar;
        return S_OK;
    }));
    for (size_t i = 0; i < regions.size(); ++i) {
        const float leap = i == 0 ? kLargestLeap : regions[i].fSize - regions[i - 1].fSize;
        regions[i].fMerit -= kLeap * std::min(leap, kLargestLeap);
    }
    const auto best = std::ranges::max_element(regions, {}, &Region::fMerit);
    reading.fLarger = kSizes[best - regions.begin()];
    reading.region = std::move(*best);
    return S_OK;
}

void PieceSelection::Follow(const Marks& inside) {
    // A mask that comes back brings back the clicks that counted then.
    const auto known = std::ranges::find(m_known, inside, &State::inside);
    if (known != m_known.end()) m_seeds = known->seeds;
    ForgetContradicted(inside);
    Remember(inside);
}

void PieceSelection::Remember(const Marks& inside) {
    constexpr size_t kMostStates = 100;
    std::erase_if(m_known, [&](const State& state) { return state.inside == inside; });
    if (m_known.size() == kMostStates) m_known.erase(m_known.begin());
    m_known.push_back({inside, m_seeds});
}

HRESULT PieceSelection::Click(const PieceClick& click, const Marks& inside, std::vector<int32_t>& changes) {
    Situation now{click, inside, inside};
    for (const int32_t i : ReachFrom(Seeds(Seed::Inside), inside)) now.drawn[i] = 0;
    for (const int32_t i : click.pieces) m_seeds[i] = click.bSubtract ? Seed::Outside : Seed::Inside;

    const auto& pieces = m_picture.Pieces();
    const auto isDrawn = [&](int32_t i) { return now.drawn[i] != 0; };
    Distances within;
    CHECK_HR(FindDistances(Seed::Inside, Expected(isDrawn), {}, within));
    const std::vector<int32_t> border = Expected([&](int32_t i) { return pieces[i].bAtBorder; });
    Reading reading;
    CHECK_HR(Read(now, within, border, false, reading));

    // Where no edge parts most of the border from what is inside, the ground may be meant, if anything stands
    // in front of it. If the border looks more like the click than those things do, and some of it has the
    // same colour, the ground reaches it. Else the click may lie on one more thing, whose edge is soft.
    const auto isParted = [&](int32_t i) { return within.edges[i] >= kClearEdge; };
    const std::vector<int32_t> things = Expected(isParted);
    const float edge = Median(within.edges, border);
    if (edge < kClearEdge && !things.empty()) {
        const float toThings = Median(within.colours, things);
        const auto isOpen = [&](int32_t i) { return pieces[i].bAtBorder && !isParted(i); };
        const auto isGround = [&](int32_t i) { return isDrawn(i) || isOpen(i); };
        const auto isSame = [&](int32_t i) { return within.colours[i] < kSameColour * toThings; };
        const std::vector<int32_t> open = Expected(isOpen);
        if (edge < kFaintEdge && Median(within.colours, border) < toThings &&
            std::ranges::any_of(open, isSame))
            CHECK_HR(FindDistances(Seed::Inside, Expected(isGround), open, within));
        Reading ground;
        CHECK_HR(Read(now, within, things, !click.bSubtract, ground));
        if (ground.region.fMerit > reading.region.fMerit) reading = std::move(ground);
    }

    const float larger =
        kTolerance * std::log2(static_cast<float>(std::max(click.nTolerance, 1)) / kNeutralTolerance);
    changes = larger == 0 ? std::move(reading.region.changes)
                          : FindChanges(now, reading.leanings, reading.fLarger + larger);
    Marks after = inside;
    for (const int32_t i : changes) after[i] = !click.bSubtract;
    if (after != inside) Remember(after);  // else nothing would tell that the host takes the click back
    return S_OK;
}

}  // namespace pixora::segmentation
