// The tools of the segmentation module, as a host uses them.
#include <climits>
#include <cmath>
#include <set>
#include <thread>

#include "bridges/companion_testing.h"
#include "com/selection_testing.h"
#include "runtime/kernel_testing.h"
#include "runtime/memory_testing.h"

namespace pixora::testing {
namespace {

using Segmentation = SelectionTest;
using Path = std::vector<std::array<int32_t, 3>>;  // x, y, flag
using Anchors = std::vector<std::pair<int32_t, int32_t>>;

// Red on grey, of radius 80 in the middle; a small one in the corner.
Sheet Discs(bool bSecond = false) {
    // The discs do not touch, and they differ from the ground in red alone, by 120. They cover
    // 20081 and 317 pixels, numbers that the tests below count on.
    return Painted(400, 300, [=](int32_t x, int32_t y) {
        const bool bRed = std::hypot(x - 200, y - 150) <= 80 || (bSecond && std::hypot(x - 30, y - 30) <= 10);
        return Rgb{bRed ? 180 : 60, 60, 60};
    });
}

// ---- Magic selection ----

Sheet Click(ISelectionTool& tool, SelectionStroke stroke, Sheet mask = Sheet()) {
    // The mask comes in by value, so the caller's sheet stays as it was and can be compared with
    // the result. Without one, the click starts from an empty sheet.
    EXPECT_EQ(S_OK, tool.MagicSelection_Op5(&stroke, mask.Result()));
    return mask;
}

// The share of pixels that are selected in one of the masks only.
double Difference(const Sheet& a, const Sheet& b) {
    // Compares the exact values, so a partly selected pixel counts as different from a full one.
    // On a 400 by 300 sheet, a limit of 0.005 allows fewer than 600 such pixels.
    const Sheet apart(a.nWidth, a.nHeight,
                      [&](int32_t x, int32_t y) { return a.At(x, y) != b.At(x, y) ? 255 : 0; });
    return static_cast<double>(apart.Selected()) / (a.nWidth * a.nHeight);
}

// A red disc with highlights and a dark band, and a second one, on a wall; all of it with grain.
bool InFirst(int32_t x, int32_t y) {
    return std::hypot(x - 200, y - 150) <= 80;
}
bool InSecond(int32_t x, int32_t y) {
    return std::hypot(x - 60, y - 60) <= 45;
}
// The fixed seed makes the same picture on every run. The centres of the discs are about 166 apart
// and the radii add up to 125, so wall lies between them.
Sheet Furry() {
    std::minstd_rand random(7);
    return Painted(400, 300, [&](int32_t x, int32_t y) {
        // Grain runs from -8 to 8. The cast comes before the subtraction because the generator's
        // numbers are unsigned and would wrap below zero.
        const int32_t grain = static_cast<int32_t>(random() % 17) - 8;
        if (!InFirst(x, y) && !InSecond(x, y)) return Rgb{120 + grain, 130 + grain, 140 + grain};
        // Four of every 37 columns are lighter by 60, and rows 171 to 184 are darker by 40; where
        // both meet, the light wins. The channels stay between 2 and 238, so nothing is clipped.
        const int32_t light = x % 37 < 4 ? 60 : y > 170 && y < 185 ? -40 : 0;
        return Rgb{170 + grain + light, 60 + grain + light, 50 + grain + light};
    });
}
const Sheet kFirst(400, 300, [](int32_t x, int32_t y) { return InFirst(x, y) ? 255 : 0; });
const Sheet kBoth(400, 300, [](int32_t x, int32_t y) { return InFirst(x, y) || InSecond(x, y) ? 255 : 0; });

TEST_F(Segmentation, AMagicClickTakesAnObjectWithItsGrain) {
    const Sheet picture = Furry();
    ASSERT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
    // Wipes the picture after Begin: the clicks must work from what the tool took over, not from
    // the host's buffer.
    std::fill_n(picture.pBuffer, picture.nStride * picture.nHeight, 0);
    // The 77 is neither selected nor empty, so a pixel that the replay fails to write would show
    // up.
    Sheet mask, replayed(400, 300, 77);
    std::vector<SelectionStroke> strokes;
    // The first two clicks add a disc each, and the third, with a 1 in the fourth place, takes the
    // second disc away again.
    for (const auto& [stroke, expected] : {std::pair{SelectionStroke{220, 130, 4, 0, 25, 0}, &kFirst},
                                           {{60, 60, 4, 0, 25, 0}, &kBoth},
                                           {{60, 60, 4, 1, 25, 0}, &kFirst}}) {
        strokes.push_back(stroke);
        EXPECT_EQ(S_OK, tool.MagicSelection_Op5(&stroke, mask.Result()));
        EXPECT_LT(Difference(*expected, mask), 0.005) << strokes.size();
        // Replays the whole list of strokes so far in one call. The result must equal the mask
        // that grew click by click, to the last pixel.
        EXPECT_EQ(S_OK, tool.MagicSelection_Op10(replayed.Result(), strokes.data(), 0, strokes.size()));
        EXPECT_TRUE(mask == replayed) << strokes.size();
    }
}

TEST_F(Segmentation, AMagicClickTakesTheThingThatItHitsInTheMiddle) {
    // The badge lies wholly inside the coat: its far rim is 45 + 25 = 70 from the coat's centre,
    // and the coat's radius is 100.
    const auto isBadge = [](int32_t x, int32_t y) { return std::hypot(x - 245, y - 150) <= 25; };
    const auto isCoat = [](int32_t x, int32_t y) { return std::hypot(x - 200, y - 150) <= 100; };
    const Sheet picture = Painted(400, 300, [&](int32_t x, int32_t y) {
        return isBadge(x, y) ? Rgb{90, 90, 170} : isCoat(x, y) ? Rgb{170, 90, 60} : Rgb{120, 130, 140};
    });
    ASSERT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
    const Sheet badge(400, 300, [&](int32_t x, int32_t y) { return isBadge(x, y) ? 255 : 0; }),
        coat(400, 300, [&](int32_t x, int32_t y) { return isCoat(x, y) ? 255 : 0; });
    EXPECT_LT(Difference(badge, Click(tool, {245, 150, 4, 0, 25, 0})), 0.005);
    // This click is 65 from the badge's centre and so hits the coat. The limit of 0.02 is 2400
    // pixels, more than the roughly 1960 of the badge, so the coat may come with or without it.
    EXPECT_LT(Difference(coat, Click(tool, {180, 150, 4, 0, 25, 0})), 0.02);
}

TEST_F(Segmentation, MagicAndMatteAreTheSameInEveryWay) {
    const Sheet picture = Furry();
    // Each run starts with its own Begin and so inherits nothing from the one before. Both masks
    // are returned, because the matte builds on the hard one and either could differ.
    ExpectSameInEveryWay([&] {
        EXPECT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
        const Sheet hard = Click(tool, {220, 130, 4, 0, 25, 0});
        Sheet matte;
        EXPECT_EQ(S_OK, tool.AlphaMatting_Begin(&picture, &hard, &matte, 13));
        return std::pair(hard, matte);
    });
}

// Hosts undo, paint and lasso between clicks.
TEST_F(Segmentation, MagicGoesOnFromTheMaskOfTheHost) {
    const Sheet picture = Discs(true);
    const SelectionStroke large{200, 150, 4, 0, 25, 0}, small{30, 30, 2, 0, 25, 0};
    ASSERT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
    // The large click in between must leave no trace: the small click repeated on an empty mask
    // has to give the same result as before.
    const Sheet fresh = Click(tool, small);
    const Sheet largeOnly = Click(tool, large);
    EXPECT_TRUE(fresh == Click(tool, small)) << "an empty mask begins anew";

    ASSERT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
    // Joins both results into a mask that the tool has not made since its last Begin. Taking the
    // small disc away must leave the large one, so the tool has to read the host's mask and not
    // rely on its own strokes.
    const Sheet drawn(400, 300, [&](int32_t x, int32_t y) { return fresh.At(x, y) | largeOnly.At(x, y); });
    EXPECT_TRUE(largeOnly == Click(tool, {30, 30, 2, 1, 25, 0}, drawn)) << "what a lasso drew stays";
}

// A call that runs out of memory must change neither the mask nor what the tool remembers. The
// second half shows in the next click, which has to give the same result as if the lost call had
// not been made.
TEST_F(Segmentation, AMagicClickWithoutMemoryNeverHappened) {
    const Sheet picture = Furry();
    const SelectionStroke first{220, 130, 4, 0, 25, 0}, second{60, 60, 4, 0, 25, 0};
    // Two strokes that remove and one that adds. The first call below uses just the first of them,
    // the second call all three.
    const SelectionStroke lost[] = {{45, 50, 4, 1, 25, 0}, {70, 75, 4, 1, 25, 0}, {300, 250, 4, 0, 25, 0}};
    ASSERT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
    const Sheet before = Click(tool, first), expected = Click(tool, second, before);
    const std::function<HRESULT(Sheet&)> kCalls[] = {
        [&](Sheet& mask) { return tool.MagicSelection_Op5(lost, mask.Result()); },
        [&](Sheet& mask) { return tool.MagicSelection_Op10(mask.Result(), lost, 0, std::size(lost)); },
    };
    for (const auto& call : kCalls) {
        bool bHappened = true;
        // Grants 100 more allocations on each round, which moves the refusal further into the
        // call. The loop ends with the first round in which nothing was refused.
        for (int32_t nGranted = 0; bHappened; nGranted += 100) {
            ASSERT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
            Sheet mask = Click(tool, first);
            // Set up after Begin and the first click, so that the refusal falls into the call
            // under test.
            Refusal refusal(FailHeapAfter, nGranted);
            const HRESULT hr = refusal.During([&] { return call(mask); });
            bHappened = refusal.Happened();
            // A call may get by in spite of a refusal; its mask is then a proper result and not
            // the earlier one.
            if (SUCCEEDED(hr)) continue;
            EXPECT_TRUE(mask == before) << "call " << &call - kCalls << " after " << nGranted;
            EXPECT_TRUE(Click(tool, second, mask) == expected)
                << "call " << &call - kCalls << " after " << nGranted;
        }
    }
}

TEST_F(Segmentation, ToleranceMakesAMagicClickLarger) {
    // Neighbouring columns differ by at most 1 per channel, so there is no edge that could stop
    // the growth; the tolerance alone decides how far it goes.
    const Sheet picture = Painted(400, 300, [](int32_t x, int32_t) { return Rgb{x / 2, 90, 200 - x / 2}; });
    ASSERT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
    int64_t smaller = 0;
    for (const uint8_t tolerance : {0, 25, 60, 255}) {
        const int64_t selected = Click(tool, {200, 150, 4, 0, tolerance, 0}).Selected();
        // The counts must rise strictly. As the first is compared with 0, even tolerance 0 has to
        // select something, and tolerance 60 must stay short of what 255 takes.
        EXPECT_GT(selected, smaller) << int32_t{tolerance};
        smaller = selected;
    }
}

TEST_F(Segmentation, MagicTakesAColourEverywhere) {
    const Sheet picture = Discs(true);
    ASSERT_EQ(S_OK, tool.MagicSelection_Begin(&picture));
    // With a 1 in the last place, the click also reaches the disc that it does not touch. Red and
    // grey are 120 apart, so 119 still keeps the ground out and 120 lets it in.
    EXPECT_EQ(20081 + 317, Click(tool, {200, 150, 0, 0, 119, 1}).Selected());
    EXPECT_EQ(400 * 300, Click(tool, {200, 150, 0, 0, 120, 1}).Selected());
    // Removing works across the picture too: from a full mask, tolerance 0 takes out both discs
    // and leaves the ground whole.
    EXPECT_EQ(400 * 300 - 20081 - 317, Click(tool, {200, 150, 80, 1, 0, 1}, Sheet(400, 300, 255)).Selected());
}

// ---- Magnetic lasso ----

Path PathOf(ISelectionTool& tool) {
    int32_t count = 0;
    EXPECT_EQ(S_OK, tool.MagneticLasso_GetPathCount(&count));
    // One element more than needed, so that data() points to real memory even if the path is
    // empty.
    std::vector<LassoPoint> points(count + 1);
    EXPECT_EQ(S_OK, tool.MagneticLasso_GetPath(points.data()));
    Path path;
    for (int32_t i = 0; i < count; ++i) path.push_back({points[i].x, points[i].y, points[i].bFlag});
    return path;
}

// Begin drops any lasso that the tool still had, so the path depends on the picture and these
// anchors alone.
Path Lasso(ISelectionTool& tool, const Sheet& picture, const Anchors& anchors) {
    EXPECT_EQ(S_OK, tool.MagneticLasso_Begin(&picture));
    for (const auto& [x, y] : anchors) EXPECT_EQ(S_OK, tool.MagneticLasso_Op8(x, y));
    return PathOf(tool);
}

// The strength of the edge at a pixel, after Sobel: the strongest of the three channels, from 0 to
// 255. Samples beyond the border repeat the border pixel.
int32_t Edge(const Sheet& picture, int32_t x, int32_t y) {
    int32_t strongest = 0;
    for (int32_t c = 0; c < 3; ++c) {
        int32_t gx = 0, gy = 0;
        for (int32_t i = 0; i < 9; ++i) {
            const int32_t dx = i % 3 - 1, dy = i / 3 - 1;
            const int32_t sample = picture.At(3 * std::clamp(x + dx, 0, picture.nWidth - 1) + c,
                                              std::clamp(y + dy, 0, picture.nHeight - 1));
            // The middle row or column weighs 2 and the outer ones 1, which adds up to 4. After
            // the division by 4, a straight step from 60 to 100 therefore has the strength 40.
            // Slanted edges can exceed 255 and are capped.
            gx += dx * (2 - dy * dy) * sample;
            gy += dy * (2 - dx * dx) * sample;
        }
        strongest = std::max(strongest, (std::abs(gx) + std::abs(gy)) / 4);
    }
    return std::min(strongest, 255);
}

TEST_F(Segmentation, LassoClingsToARim) {
    const Sheet picture = Discs();
    // The anchors lie exactly on the circle, a quarter turn apart.
    const Anchors rim{{280, 150}, {200, 230}, {120, 150}, {200, 70}};
    const Path path = Lasso(tool, picture, rim);
    Anchors flagged;
    for (const auto& [x, y, bAnchor] : path) {
        EXPECT_NEAR(80, std::hypot(x - 200, y - 150), 1.5);
        if (bAnchor) flagged.emplace_back(x, y);
    }
    EXPECT_EQ(rim, flagged);
    // A set drops repeated points, so equal sizes mean that the path does not visit a pixel twice.
    EXPECT_EQ(path.size(), std::set(path.begin(), path.end()).size());
    Sheet mask(400, 300, 77);
    EXPECT_EQ(S_OK, tool.MagneticLasso_Op21(mask.Result()));
    // The way back from the last anchor to the first must follow the rim as well. A straight line
    // there would cut off about 1830 pixels, while 2 per cent allows about 400.
    EXPECT_NEAR(20081, mask.Selected(), 0.02 * 20081);
    // Making the mask leaves the lasso as it was, so the host can go on with it.
    EXPECT_EQ(path, PathOf(tool));

    LassoPoint found;
    // The pointer is 3 and 4 away from the anchor at 200, 70, a distance of exactly 5. A reach of
    // 5 finds the anchor; with 4 the pointer's own place comes back, without the flag.
    EXPECT_EQ(S_OK, tool.MagneticLasso_Op10(0, &found, 203, 74, 5));
    EXPECT_EQ(std::tuple(200, 70, 1), std::tuple(found.x, found.y, found.bFlag));
    EXPECT_EQ(S_OK, tool.MagneticLasso_Op10(0, &found, 203, 74, 4));
    EXPECT_EQ(std::tuple(203, 74, 0), std::tuple(found.x, found.y, found.bFlag));
}

TEST_F(Segmentation, LassoSnapsToTheEdgeUnderThePointer) {
    // The step of 20 gives equally strong edges in columns 19 and 20, and the step of 70 does so
    // in columns 29 and 30.
    const Sheet steps = Painted(60, 40, [](int32_t x, int32_t) {
        return Rgb{0, x < 20 ? 0 : x < 30 ? 20 : 90, 0};
    });
    ASSERT_EQ(S_OK, tool.MagneticLasso_Begin(&steps));
    // Of two equally strong columns, the one nearer to the pointer wins: 18 goes to 19 but 22 to
    // 20. From 3 the nearest edge is 16 columns away, too far to pull. The row stays, as the edges
    // run straight down.
    for (const auto& [from, to] : Anchors{{3, 3}, {18, 19}, {22, 20}, {27, 29}, {36, 30}}) {
        int32_t x = 0, y = 0;
        EXPECT_EQ(S_OK, tool.MagneticLasso_Op9(&x, &y, from, 17));
        EXPECT_EQ(std::pair(to, 17), std::pair(x, y));
    }
}

// Works out the cheapest cost by brute force and compares it with the cost of the tool's way. The
// ways themselves are not compared, because several may cost the same.
TEST_F(Segmentation, AWayCostsWhatANaiveSearchFinds) {
    struct Case {
        int32_t fromX, fromY, toX, toY;
        int32_t nMargin = 40;
        float fPull = 1;
    };
    constexpr int32_t kWidth = 50, kHeight = 40;
    std::minstd_rand random(3);
    const Sheet picture = Painted(kWidth, kHeight, [&](int32_t, int32_t) {
        const int32_t level = random() % 64;
        return Rgb{level, level, level};
    });
    const Case cases[] = {
        {44, 12, 4, 15},
        {44, 12, 4, 15, 3, 0.3f},
        {44, 12, 4, 15, 0},
        {44, 12, 4, 15, 5, 0},
        // Both ends next to one border, or one of them a pixel too far away.
        {44, 9, 4, 3},
        {44, 10, 4, 3},
        {44, 39, 4, 30},
        {44, 39, 4, 29},
        {9, 37, 2, 3},
        {10, 37, 2, 3},
        {40, 37, 49, 3},
        {39, 37, 49, 3},
        {0, 9, 39, 4},   // only the upper border counts, though one end lies on the left one
        {2, 25, 25, 2},  // around a corner
    };
    for (const auto& [fromX, fromY, toX, toY, nMargin, fPull] : cases) {
        SCOPED_TRACE(::testing::Message()
                     << fromX << ", " << fromY << " to " << toX << ", " << toY << ", margin " << nMargin);
        // A border of the picture is followed if both ends lie within the ten pixels next to it.
        // In a width of 50 that means columns 0 to 9 or 40 to 49; an end in column 10 or 39 is too
        // far away.
        const auto isFollowed = [](int32_t place, int32_t size, int32_t from, int32_t to) {
            return (place == 0 && std::max(from, to) < 10) ||
                   (place == size - 1 && std::min(from, to) >= size - 10);
        };
        // The price of a step depends on the pixel it enters. Straight steps count 5 and diagonal
        // ones 7, close to the true ratio of 1.41. A straight step costs 5 * 256 = 1280 on flat
        // ground but 5 * 16 = 80 at strength 60, the least that a followed border has. Pull 0
        // makes edges count for nothing.
        const auto step = [&](int32_t u, int32_t v, int32_t x, int32_t y) {
            const bool bFollowed = isFollowed(x, kWidth, fromX, toX) || isFollowed(y, kHeight, fromY, toY);
            const int32_t edge = std::max(Edge(picture, x, y), bFollowed ? 60 : 0);
            return (u != x && v != y ? 7 : 5) * (1024 / (4 + static_cast<int32_t>(fPull * edge)));
        };
        // The way may leave the box around its two ends by nMargin pixels, but not the picture.
        const int32_t left = std::max(std::min(fromX, toX) - nMargin, 0),
                      right = std::min(std::max(fromX, toX) + nMargin, kWidth - 1),
                      top = std::max(std::min(fromY, toY) - nMargin, 0),
                      bottom = std::min(std::max(fromY, toY) + nMargin, kHeight - 1);
        // Half of INT_MAX stands for unreached and leaves room to add a step without overflow.
        std::vector<std::vector<int32_t>> costs(kHeight, std::vector(kWidth, INT_MAX / 2));
        costs[fromY][fromX] = 0;
        // Sweeps until a whole pass lowers nothing; the exchange resets the flag at the start of
        // each pass.
        for (bool bLowered = true; std::exchange(bLowered, false);) {
            for (int32_t y = top; y <= bottom; ++y) {
                for (int32_t x = right; x >= left; --x) {
                    // The window also holds the pixel itself and pixels outside the box. Neither
                    // can lower a cost: a step costs more than 0, and pixels outside keep the
                    // unreached value.
                    ForWindow(picture, x, y, 1, [&](int32_t u, int32_t v) {
                        const int32_t cost = costs[v][u] + step(u, v, x, y);
                        if (cost < costs[y][x]) costs[y][x] = cost, bLowered = true;
                    });
                }
            }
        }
        Lasso(tool, picture, {{fromX, fromY}});
        EXPECT_EQ(S_OK, tool.MagneticLasso_Op7(toX, toY, nMargin, fPull, 0, 0));
        Path way = PathOf(tool);
        int32_t cost = 0;
        for (size_t i = 1; i < way.size(); ++i) {
            // Successive points must be direct neighbours, or the sum below would price steps that
            // do not exist.
            EXPECT_EQ(1, std::max(std::abs(way[i][0] - way[i - 1][0]), std::abs(way[i][1] - way[i - 1][1])));
            cost += step(way[i - 1][0], way[i - 1][1], way[i][0], way[i][1]);
        }
        EXPECT_EQ(costs[toY][toX], cost);
        // The exchange checks that the end is still loose and then marks it as an anchor. Setting
        // the anchor there must therefore keep the way just as it was shown, margin and pull
        // included.
        EXPECT_EQ(0, std::exchange(way.back()[2], 1)) << "the pointer is no anchor";
        EXPECT_EQ(S_OK, tool.MagneticLasso_Op8(toX, toY));
        EXPECT_EQ(way, PathOf(tool));
    }
}

// The folds inside the object are the only edge of the picture.
TEST_F(Segmentation, LassoFollowsTheBorderThatCutsAnObjectOff) {
    // The fold has a strength of 40. Both anchors lie in the last ten rows of 90, so the bottom
    // row counts as at least 60 and is cheaper than a detour up to rows 74 and 75.
    const Sheet folds = Painted(120, 90, [](int32_t, int32_t y) { return Rgb{0, y < 75 ? 60 : 100, 0}; });
    for (const auto& [x, y, bAnchor] : Lasso(tool, folds, {{10, 87}, {110, 89}})) EXPECT_GE(y, 87) << x;
}

TEST_F(Segmentation, AnEditedLassoEqualsAFreshOne) {
    const Sheet picture = NoisyPicture(120, 100);
    // The comparison needs a tool of its own, because its Begin would wipe out the lasso being
    // edited.
    const EnginePtr pOther = MakeEngine();
    const auto expect = [&](HRESULT hr, const Anchors& anchors) {
        EXPECT_EQ(S_OK, hr);
        EXPECT_EQ(Lasso(SelectionToolOf(pOther), picture, anchors), PathOf(tool));
    };
    Lasso(tool, picture, {{10, 10}, {100, 10}, {100, 90}, {10, 90}});
    // Leaves a loose way to the pointer, which must not show up in any of the later paths.
    EXPECT_EQ(S_OK, tool.MagneticLasso_Op7(50, 50, 40, 1, 0, 0));
    // Takes hold of the nearest anchor: 100, 90 is about 14 away and the others more than 70. Op14
    // then moves the held anchor.
    EXPECT_EQ(S_OK, tool.MagneticLasso_Op13(90, 80));
    expect(tool.MagneticLasso_Op14(110, 70, 0, 0), {{10, 10}, {100, 10}, {110, 70}, {10, 90}});
    // The new anchor goes between the two whose way it is close to, not to the end. The hold has
    // to stay with the same anchor, although its place in the list moves from 2 to 3.
    expect(tool.MagneticLasso_Op12(50, 2), {{10, 10}, {50, 2}, {100, 10}, {110, 70}, {10, 90}});
    // Column 999 is brought back to 119, the last one of the picture.
    expect(tool.MagneticLasso_Op14(999, 80, 0, 0), {{10, 10}, {50, 2}, {100, 10}, {119, 80}, {10, 90}});
    // Removing the first anchor moves the held one forward again, and the next line still has to
    // move the right one.
    expect(tool.MagneticLasso_Op11(0, 0), {{50, 2}, {100, 10}, {119, 80}, {10, 90}});
    expect(tool.MagneticLasso_Op14(90, 60, 0, 0), {{50, 2}, {100, 10}, {90, 60}, {10, 90}});
    // This time the nearest anchor is the held one, so the hold ends with it.
    expect(tool.MagneticLasso_Op11(88, 60), {{50, 2}, {100, 10}, {10, 90}});
    EXPECT_EQ(E_FAIL, tool.MagneticLasso_Op14(1, 1, 0, 0)) << "the held anchor has gone";
    expect(tool.MagneticLasso_Op6(7, 7), {{7, 7}});
    // The last anchor can be removed too, even from 43 pixels away in both directions, and leaves
    // an empty path.
    expect(tool.MagneticLasso_Op11(50, 50), {});
}

// ---- Soft masking and post-processing ----

// An object of one colour, left of column 100, fades into its ground within ten pixels. Far inside it has a
// spot of the ground's colour.
TEST_F(Segmentation, MatteFollowsTheColoursOnlyNearTheOutline) {
    const Sheet picture = Painted(400, 300, [](int32_t x, int32_t y) {
        // The colour changes by 12 per column from 95 to 105. At column 100 it is halfway, where a
        // matte of about 127 is expected.
        const int32_t way = x < 20 && y < 40 ? 120 : 12 * std::clamp(x - 95, 0, 10);
        return Rgb{200 - way, 80 + way, 60};
    });
    const Sheet matte;
    for (const int32_t radius : {15, 20, 40}) {
        // The hard outline may lie 3 columns to either side of the middle; the matte must still
        // end up where the colours put it.
        for (const int32_t outline : {97, 100, 103}) {
            const Sheet hard(400, 300, [=](int32_t x, int32_t) { return x < outline ? 255 : 0; });
            ASSERT_EQ(S_OK, tool.AlphaMatting_Begin(&picture, &hard, &matte, radius));
            // S_OK is 0, so the joined codes equal S_OK only if both calls succeeded. A contrast
            // of 1 leaves the matte as it is.
            EXPECT_EQ(S_OK, tool.AlphaMatting_Op8(1, 128) | tool.AlphaMatting_Op18(&hard, &matte));
            for (int32_t x = 90; x < 110; ++x)
                EXPECT_NEAR(25.5 * std::clamp(105 - x, 0, 10), matte.At(x, 200), 12) << radius << ": " << x;
            // The spot looks like the ground but lies far from the outline, so the hard mask has
            // the last word there.
            EXPECT_EQ(255, matte.At(10, 10)) << radius;
        }
    }

    // The single call of Op4 must give the same matte as Begin does with radius 2.
    const Sheet hard(400, 300, [](int32_t x, int32_t) { return x < 100 ? 255 : 0; }), other;
    ASSERT_EQ(S_OK, tool.AlphaMatting_Begin(&picture, &hard, &matte, 2));
    EXPECT_EQ(S_OK, tool.PostProcessing_Op4(&picture, &hard, &other));
    EXPECT_TRUE(matte == other);
}

// What each pixel weighs, and how much of it the hard mask decides.
struct Trust {
    std::vector<double> weights, hard;

    Trust(const Sheet& mask, int32_t radius) {
        const int32_t width = mask.nWidth, count = width * mask.nHeight;
        std::vector<double> values(count);
        for (int32_t i = 0; i < count; ++i) values[i] = mask.At(i % width, i / width) / 255.0;
        // Blurring twice turns the hard mask into a measure of distance: values near 0 or 1 lie
        // far from the outline, and values near 0.5 lie on it.
        for (int32_t round = 0; round < 2; ++round) {
            std::vector<double> blurred(count);
            for (int32_t i = 0; i < count; ++i) {
                const int32_t n = ForWindow(mask, i % width, i / width, radius, [&](int32_t u, int32_t v) {
                    blurred[i] += values[v * width + u];
                });
                blurred[i] /= n;
            }
            values = blurred;
        }
        for (const double value : values) {
            // Certainty is 0 on the outline and 1 far from it. A blurred value of 0.98 gives 0.96,
            // hence a weight of about 0.93 and a share of 0.6 for the hard mask. At 0.5 the weight
            // is 0.05, which is never 0, so a window always has something to divide by.
            const double sure = std::abs(2 * value - 1);
            weights.push_back(0.05 + 0.95 * sure * sure);
            hard.push_back(std::max(10 * sure - 9, 0.0));
        }
    }
};

// a and b of one window, by elimination.
std::array<double, 4> NaiveFit(const Sheet& picture, const Sheet& hard, const std::vector<double>& weights,
                               int32_t x, int32_t y, int32_t radius, double softness) {
    // Fits the hard mask as a weighted linear function of the three channels: fit[0] to fit[2] are
    // the factors and fit[3] is the constant. Three passes are needed, since the means depend on
    // the total weight and the products on the means.
    double means[4] = {}, rows[3][4] = {}, n = 0;
    const auto value = [&](int32_t i, int32_t u, int32_t v) {
        return i < 3 ? picture.At(3 * u + i, v) : hard.At(u, v);
    };
    const auto weight = [&](int32_t u, int32_t v) { return weights[v * hard.nWidth + u]; };
    ForWindow(hard, x, y, radius, [&](int32_t u, int32_t v) { n += weight(u, v); });
    ForWindow(hard, x, y, radius, [&](int32_t u, int32_t v) {
        for (int32_t i = 0; i < 4; ++i) means[i] += weight(u, v) * value(i, u, v) / n;
    });
    ForWindow(hard, x, y, radius, [&](int32_t u, int32_t v) {
        // Twelve numbers in three rows: the first three columns hold how the channels vary
        // together, the fourth how each varies with the mask.
        for (int32_t i = 0; i < 12; ++i)
            rows[i / 4][i % 4] +=
                weight(u, v) * (value(i / 4, u, v) - means[i / 4]) * (value(i % 4, u, v) - means[i % 4]) / n;
    });
    // Keeps the system solvable when the window has a single colour and everything else is 0. A
    // larger softness also makes the factors smaller.
    for (int32_t i = 0; i < 3; ++i) rows[i][i] += softness * softness;
    // Clears each pivot's column in the other rows, so that a diagonal remains. Rows need not be
    // swapped, because the term added above keeps the pivots positive.
    for (int32_t pivot = 0; pivot < 3; ++pivot) {
        for (int32_t i = 0; i < 3; ++i) {
            const double factor = i == pivot ? 0 : rows[i][pivot] / rows[pivot][pivot];
            for (int32_t k = 0; k < 4; ++k) rows[i][k] -= factor * rows[pivot][k];
        }
    }
    std::array<double, 4> fit{0, 0, 0, means[3]};
    // Stores each factor and takes its share off the mean of the mask in one go; what remains is
    // the constant.
    for (int32_t i = 0; i < 3; ++i) fit[3] -= (fit[i] = rows[i][3] / rows[i][i]) * means[i];
    return fit;
}

TEST_F(Segmentation, AllFourStepsAgreeWithNaiveOnes) {
    constexpr int32_t kWidth = 200, kHeight = 75;
    const Sheet picture = NoisyPicture(kWidth, kHeight), kept(kWidth, kHeight), matte(kWidth, kHeight);
    const Sheet hard(kWidth, kHeight,
                     [](int32_t x, int32_t y) { return std::hypot(x - 80, y - 20) < 41 ? 255 : 0; });
    const Trust trust(hard, 3);
    std::vector<std::array<double, 4>> fits;
    for (int32_t i = 0; i < kWidth * kHeight; ++i)
        fits.push_back(NaiveFit(picture, hard, trust.weights, i % kWidth, i / kWidth, 5, 9));
    const auto rounded = [](double value) { return std::lround(std::clamp(value, 0.0, 255.0)); };
    // Averages the fits around a pixel by their weights and applies them to the pixel's own
    // colour. The result is then drawn towards the hard mask by the trusted share, and the
    // contrast is stretched about 100: 140 becomes 160.
    const Sheet guided(kWidth, kHeight, [&](int32_t x, int32_t y) {
        double sum = 0, n = 0;
        ForWindow(hard, x, y, 2, [&](int32_t u, int32_t v) {
            const double weight = trust.weights[v * kWidth + u];
            n += weight;
            for (int32_t i = 0; i < 4; ++i)
                sum += weight * fits[v * kWidth + u][i] * (i < 3 ? picture.At(3 * x + i, y) : 1);
        });
        const double fitted = std::clamp(sum / n, 0.0, 255.0);
        const double followed = fitted + (hard.At(x, y) - fitted) * trust.hard[y * kWidth + x];
        return rounded(100 + 1.5 * (rounded(followed) - 100));
    });
    const Sheet expected(kWidth, kHeight, [&](int32_t x, int32_t y) {
        // Three parts blurred and one part not, then inverted and halved. A flat guided value of
        // 155 comes out as 50. The intermediate values are rounded because each step hands on
        // whole levels.
        return rounded(0.5 * (255 - rounded(0.75 * BoxMean(guided, x, y, 5) + 0.25 * guided.At(x, y))));
    });
    ASSERT_EQ(S_OK, tool.AlphaMatting_Begin(&picture, &hard, &matte, 50));
    EXPECT_EQ(S_OK, tool.AlphaMatting_Op7(9) | tool.AlphaMatting_Op8(1.5f, 100) |
                        tool.AlphaMatting_Op9(0.75f, 5) | tool.AlphaMatting_Op11(3, true) |
                        tool.AlphaMatting_Op12(0.5f));
    EXPECT_EQ(S_OK, tool.AlphaMatting_Op15(&kept, &matte));
    // The settings shape the matte and leave the hard mask alone.
    EXPECT_TRUE(hard == kept);
    EXPECT_LE(LargestDifference(expected, matte), 1);

    for (const float fShare : {1.0f, 0.25f}) {
        Sheet mixed = RandomMask(101, 57, 2);
        // Worked out before the call, because mixed is both input and output and its old values
        // are gone afterwards. A share of 1 copies the matte, and 0.25 keeps three quarters of
        // what was there.
        const Sheet cut(101, 57, [&](int32_t x, int32_t y) {
            return rounded(fShare * matte.At(x + 33, y + 11) + (1 - fShare) * mixed.At(x, y));
        });
        // Places the 101 by 57 sheet on the picture: 33 + 101 = 134 and 11 + 57 = 68.
        mixed.rectROI = {33, 11, 134, 68};
        EXPECT_EQ(S_OK, tool.AlphaMatting_Op13(fShare, &mixed, &mixed));
        EXPECT_TRUE(cut == mixed) << fShare;
    }
}

TEST_F(Segmentation, PiecesJoinTheHardMask) {
    const Sheet picture = NoisyPicture(40, 30), kept(40, 30), matte(40, 30);
    const Sheet hard(40, 30, [](int32_t x, int32_t) { return x < 20 ? 255 : 0; });
    // The last column has exactly 100, the limit passed to Op6, and does not count; 101 does.
    Sheet piece(12, 10, [](int32_t x, int32_t) { return x < 11 ? 101 : 100; });
    piece.rectROI = {10, 0, 22, 10};  // with the shift, columns 16 to 26 of rows 0 to 5 count
    // The edit runs as the argument, so it is done before the masks are fetched. A failure gives
    // -1, which no count can equal.
    const auto selected = [&](HRESULT hr) {
        return (hr | tool.AlphaMatting_Op15(&kept, &matte)) ? -1 : kept.Selected();
    };
    // The piece has 11 columns and 6 rows inside the picture, 66 pixels. Columns 16 to 19 overlap
    // the mask, which is 24 pixels, so 42 are new.
    for (const auto& [eMode, nSelected] : {std::pair{MATTING_REPLACE, 66},
                                           {MATTING_ADD, 600 + 42},
                                           {MATTING_SUBTRACT, 600 - 24},
                                           {MATTING_INTERSECT, 24}}) {
        ASSERT_EQ(S_OK, tool.AlphaMatting_Begin(&picture, &hard, &matte, 0));
        // With radius 0 the matte is the hard mask itself.
        EXPECT_TRUE(hard == matte);
        EXPECT_EQ(S_OK, tool.AlphaMatting_Op5(eMode));
        EXPECT_EQ(nSelected, selected(tool.AlphaMatting_Op6(0, 0, 6, -4, 100, &piece))) << eMode;
    }
    // Works on the 4 by 6 pixels left by the last mode. One pixel goes from each side, also from
    // row 0 at the picture's border, which leaves 2 by 4.
    EXPECT_EQ(2 * 4, selected(tool.AlphaMatting_Op10(1, false)));
    // The 20 pixels are the 4 by 6 block without its corners, or the 2 by 4 one with a row or
    // column added on each side.
    EXPECT_EQ(4 * 6 - 4, selected(tool.AlphaMatting_Op10(1, true)));
}

TEST_F(Segmentation, PostProcessingTakesSpecksAndCorners) {
    const auto inSquare = [](int32_t x, int32_t y) { return x >= 100 && x < 200 && y >= 100 && y < 200; };
    // The values 127 and 128 lie on either side of the limit, so the square is selected and the
    // rest is not. A speck outside and a hole inside are added next.
    const Sheet mask(400, 300, [&](int32_t x, int32_t y) { return inSquare(x, y) ? 128 : 127; });
    mask.At(30, 30) = 255;
    mask.At(150, 150) = 0;
    // The same sheet is input and output.
    EXPECT_EQ(S_OK, tool.PostProcessing_Op2(&mask, &mask));
    // The distance to the nearer side, 0 for 100 and for 199. A sum of at most 1 marks the corner
    // pixel and its two neighbours, so three pixels go at each corner.
    const auto fromSide = [](int32_t i) { return std::min(i - 100, 199 - i); };
    EXPECT_TRUE(mask == Sheet(400, 300, [&](int32_t x, int32_t y) {
                    return inSquare(x, y) && fromSide(x) + fromSide(y) > 1 ? 255 : 0;
                }));
}

// ---- The module's objects ----

TEST(SegmentationModule, NoObjectOutlivesItsTool) {
    const CompanionFolder folder;
    // The probe takes the module's place and notes the calls made to it. It is put there before
    // the engine exists.
    Probe& probe = folder.AddProbe("Orvin.so", "orvin_probe.so");
    const Sheet picture = NoisyPicture(4, 4), mask(4, 4);
    EnginePtr pEngine = MakeEngine();
    ISelectionTool& tool = SelectionToolOf(pEngine);
    // The second Begin must release the first object before it makes another, so one is left.
    EXPECT_EQ(S_OK, tool.MagicSelection_Begin(&picture) | tool.MagicSelection_Begin(&picture));
    EXPECT_EQ(1, probe.nLiving);
    // Even if the module's End fails, the host gets S_OK and the object is released. The call
    // comes from another thread to show that the object is not tied to the one that made it.
    probe.Fail("End");
    std::jthread([&] { EXPECT_EQ(S_OK, tool.MagicSelection_End()); }).join();
    EXPECT_EQ("Create Begin Release Create Begin End Release", probe.TakeText());

    // If Begin fails, the new object must go again and its error reaches the host; if no object
    // can be made, the answer is E_POINTER.
    probe.Fail("Begin");
    EXPECT_EQ(Probe::kFailure, tool.MagicSelection_Begin(&picture));
    probe.Fail("Create");
    EXPECT_EQ(E_POINTER, tool.MagicSelection_Begin(&picture));
    EXPECT_EQ(0, probe.nLiving);

    // The thread that made the lasso ends here, but its object has to live on.
    std::jthread([&] { EXPECT_EQ(S_OK, tool.MagneticLasso_Begin(&picture)); }).join();
    probe.Fail("GetPathCount");
    LassoPoint point;
    // GetPath asks for the count first, so a failure there comes back as its own.
    EXPECT_EQ(Probe::kFailure, tool.MagneticLasso_GetPath(&point));
    // Empties the record, so that the text below begins with the post-processing.
    probe.TakeCalls();
    // Unlike Begin, these calls share one object: Create appears once for two calls. With the
    // lasso's, two are now alive.
    EXPECT_EQ(S_OK, tool.PostProcessing_Op2(&mask, &mask) | tool.PostProcessing_Op2(&mask, &mask));
    EXPECT_EQ("Create Op2(2) Op2(2)", probe.TakeText());
    EXPECT_EQ(2, probe.nLiving);
    // Releases both objects with the engine. The reference to the tool must not be used after
    // this.
    pEngine.reset();
    EXPECT_EQ(0, probe.nLiving);
}

TEST(SegmentationModule, IsLookedForUntilItIsWhole) {
    const Sheet picture = NoisyPicture(4, 4), mask(4, 4);
    const EnginePtr pEngine = MakeEngine();
    ISelectionTool& tool = SelectionToolOf(pEngine);
    // One engine goes through all four rounds, so an early failure must not be remembered. The
    // complete module comes last, after no file, a different library and one that lacks an entry;
    // each is put there under the name that the engine looks for.
    for (const std::string file : {"", "probe.so", "orvin_without_release.so", "Orvin.so"}) {
        const CompanionFolder folder;
        if (!file.empty()) folder.Add("Orvin.so", file);
        const HRESULT hr = file == "Orvin.so" ? S_OK : E_POINTER;
        EXPECT_EQ(hr, tool.MagicSelection_Begin(&picture)) << file;
        EXPECT_EQ(hr, tool.PostProcessing_Op2(&mask, &mask)) << file;
    }
}

}  // namespace
}  // namespace pixora::testing
