/*
 * Checks single dabs, the strokes made of them and the slots they are drawn into. Draw calls
 * DrawDabs directly, while Placed sends points through a container and looks at the dabs before
 * any mapping. Results are compared with fixed samples, with a plain formula in double precision,
 * or with another way of drawing the same dabs. The random numbers start from a fixed seed, so a
 * failure can be repeated.
 */
#include <random>

#include "masks/brush.h"
#include "masks/brush_strokes.h"
#include "masks/makers_testing.h"
#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"
#include "strategies/curve_math.h"
#include "tasks/mask_data.h"

namespace pixora::testing {
namespace {

using Dabs = std::vector<BrushPoint>;

BrushPoint MakeDab(float x, float y, float inner, float outer, uint8_t nFlow) {
    return {{x, y, inner, outer}, nFlow};
}

TestMask Draw(const Dabs& dabs, bool bInverse = false, int32_t nMaximum = 4095,
              const MVRECT& rect = kMaskPicture, const PixelBuffer* pPicture = nullptr) {
    // An inverse mask is full beforehand, as dabs take away from it. Pixel 0, 0 of the mask is the
    // top left corner of `rect`.
    TestMask mask(rect.Width(), rect.Height(), nMaximum, bInverse ? nMaximum : 0);
    EXPECT_EQ(S_OK, DrawDabs(dabs, bInverse, pPicture, rect, mask.View()));
    return mask;
}

// The dabs that points of mask 0 make in a buffer of 400 x 300.
Dabs Placed(const std::vector<BrushPointInfo>& points, float fScale = 1.0f) {
    CBrushInfoContainer brushes;
    const EffectInfo info{TASK_BRUSH_LIST, {}, {points.data(), static_cast<int32_t>(points.size())}};
    EXPECT_EQ(S_OK, brushes.AddEffectInfo(info, {fScale, 400, 300}));
    return brushes.GetBrushInfo(0).vecSrcPoints;
}

TEST(Brush, DabsHaveTheirProfile) {
    const BrushPoint medium = MakeDab(100, 100, 20, 30, 60);
    ExpectSamples(Draw({MakeDab(100, 100, 20, 20, 100)}), {{115, 100, 4095}, {100, 82, 2381}, {80, 100, 0}});
    ExpectSamples(Draw({medium}), {{100, 100, 2457}, {106, 108, 1878}, {100, 120, 813}});
    // A second dab fills its share of what is left: 2457 + (4095 - 2457) * 0.6 is 3440.
    ExpectSamples(Draw({medium, medium}), {{100, 100, 3440}, {106, 108, 2895}, {100, 120, 1465}});
    ExpectSamples(Draw({MakeDab(100, 100, 10, 40, 100)}), {{110, 100, 1537}, {100, 130, 313}, {30, 100, 0}});

    // Where the bell's formula would divide by zero
    ExpectSamples(Draw({MakeDab(100, 100, 30, 20, 100)}), {{122, 100, 4095}, {123, 100, 0}});
    EXPECT_TRUE(Draw({MakeDab(100, 100, 20, 30, 0)}) == TestMask(400, 300));
}

// In double precision, from one definition to the next.
int32_t NaiveStrength(const BrushPoint& dab, int32_t dx, int32_t dy) {
    const double inner = dab.fInnerRadius, edge = dab.fOuterRadius - inner, softness = edge / inner;
    const double reach = dab.fOuterRadius + std::trunc(softness > 1 ? edge : softness * edge + 0.5);
    const double peak = std::trunc(dab.nFlow * 4095 / 100.0 + 0.5);
    const double d = std::sqrt(double(dx * dx + dy * dy)) / reach;
    if (d >= 1) return 0;
    double ramp = peak;
    // A wide edge has two slopes that meet at the inner radius, at 65 percent of the peak.
    if (softness > 1) {
        const double knee = inner / reach;
        ramp = d > knee ? (1 - d) / (1 - knee) * (0.65 * peak) + 0.5
                        : (knee - d) / knee * (0.35 * peak) + 0.5 + 0.65 * peak;
    } else {
        // A narrow edge leaves a flat core: with both radii 20 it is 15 / 20, so distance 15 still
        // has the full peak.
        const double core = softness < 0.5 ? std::trunc(0.75 * inner * (1 - 2 * softness) + 0.5) / inner : 0;
        // An outer radius below the inner one can push the core past the reach. The dab is then
        // flat up to its end, and 1 - core must not be divided by.
        if (core >= 1) return static_cast<int32_t>(peak);
        if (d > core) ramp = (1 - d) / (1 - core) * peak + 0.5;
    }
    const int32_t top = static_cast<int32_t>(peak), k = static_cast<int32_t>(ramp);
    const double sigma = peak / (1 + 3 * std::min(1.0, softness));
    const double foot = GaussianWeight(-top, sigma), height = GaussianWeight(0, sigma) - foot;
    // The two ends stay exact and bypass the bell.
    return k == 0 || k == top
               ? k
               : static_cast<int32_t>((GaussianWeight(k - top, sigma) - foot) / height * peak + 0.5);
}

TEST(Brush, EachPixelOfADabIsExact) {
    std::minstd_rand random(1);
    for (int i = 0; i < 150; ++i) {
        const int32_t inner = 1 + random() % (i % 2 ? 20 : 200);
        // One dab in five has an outer radius no larger than the inner one; the others stay below
        // three times the inner one, so both kinds of slope occur.
        const int32_t outer = i % 5 ? inner + random() % (2 * inner) : 1 + random() % inner;
        const BrushPoint dab = MakeDab(0, 0, inner, outer, random() % 101);
        const TestMask drawn = Draw({dab});
        int32_t nWrong = 0;
        for (int32_t y = 0; y < 300; ++y) {
            for (int32_t x = 0; x < 400; ++x) nWrong += drawn.At(x, y) != NaiveStrength(dab, x, y);
        }
        EXPECT_EQ(0, nWrong) << inner << ", " << outer << ", " << int{dab.nFlow};
    }
}

TEST(Brush, OneDabServesBothDepths) {
    const Dabs dabs{MakeDab(100, 100, 20, 30, 60)};
    const TestMask before = Draw(dabs);
    ExpectSamples(Draw(dabs, false, 255), {{100, 100, 153}, {110, 100, 117}, {120, 100, 51}});
    // Drawing with 255 in between must not alter what the same dab gives with 4095.
    EXPECT_TRUE(Draw(dabs) == before);
}

TEST(Brush, AStrokeIsFilledInWithDabs) {
    const Dabs dabs = Placed({{0, 50, 100, 20, 30, 60}, {0, 56, 100, 20, 30, 60}, {0, 154, 100, 20, 30, 60}});
    EXPECT_EQ(11u, dabs.size());
    ExpectSamples(Draw(dabs), {{100, 100, 3809}, {100, 120, 1962}, {170, 100, 930}});
    // What the stroke added above is taken away here: 4095 - 3809 is 286.
    ExpectSamples(Draw(dabs, true), {{100, 100, 286}, {100, 120, 2133}, {170, 100, 3165}});

    // A scale of 2 halves places and radii: 25 to 77 with spacing 5 makes 10 steps, the last at
    // 75.
    const Dabs half = Placed({{0, 50, 100, 20, 30, 60}, {0, 154, 100, 20, 30, 60}}, 2.0f);
    ASSERT_EQ(11u, half.size());
    EXPECT_EQ(MakeDab(75, 50, 10, 15, 60), half.back());
}

TEST(Brush, OnlyInvalidAndFarDabsAreLeftOut) {
    // The stroke goes on behind an invalid point.
    const Dabs dabs = Placed({{0, 50, 100, 20, 30, 60},
                              {0, 70, 100, 20, 30, 101},
                              {0, 0, 0, 0, 30, 60},
                              {0, 80, 100, 20, 30, 60}});
    // Flow 101 draws nothing but moves the stroke to 70. The zero radius gives no finite number of
    // steps and leaves it there, so the last point makes one step to 80.
    EXPECT_EQ((Dabs{MakeDab(50, 100, 20, 30, 60), MakeDab(80, 100, 20, 30, 60)}), dabs);

    // Up to column 1200 and down to row -800.
    EXPECT_EQ(116u, Placed({{0, 45, 100, 20, 30, 60}, {0, INT32_MAX, 100, 20, 30, 60}}).size());
    // Going up from row 105, 90 steps end at -795 and the next would pass -800; the starting dab
    // makes 91.
    EXPECT_EQ(91u, Placed({{0, 45, 105, 20, 30, 60}, {0, 45, INT32_MIN, 20, 30, 60}}).size());
    // The start itself is drawn however far out it is, but the steps stay in column 5000, beyond
    // 1200.
    EXPECT_EQ(1u, Placed({{0, 5000, 100, 20, 30, 60}, {0, 5000, INT32_MAX, 20, 30, 60}}).size());
    // The tiny radius makes billions of steps, which must not be walked one by one for dabs that
    // are not valid.
    EXPECT_EQ(0u, Placed({{0, 0, 0, 1, 1, 60}, {0, INT32_MAX, 0, 1, 1, 60}}, 1e7f).size());
}

TEST(Brush, ASlotKnowsWhereItsDabsAre) {
    CBrushInfoContainer brushes;
    MaskData data{{{MASK_TYPE_BRUSH, &brushes}}};
    CCreateBrushSetting task;
    task.AddMask({MASK_TYPE_BRUSH, 0});
    Kept picture;
    ImageServices services{picture};
    const SourceInfo source{.rectInput = {100, 50, 400, 300}};
    std::vector<MaskView> masks;
    // The second dab is added to the slot that the first was drawn into. Update comes before
    // PrepareMasks, which needs the drawn dabs.
    for (const int32_t x : {110, 300}) {
        brushes.AddEffectInfo({TASK_BRUSH, {0, x, 100, 20, 20, 100, 0, 0, 1}}, {1.0f, 400, 300});
        brushes.Update({source, services});
        ASSERT_EQ(S_OK, data.PrepareMasks(source, task, {}, masks));
    }
    // Positions count from the input's corner at 100, 50, so the dabs lie at 10 and 200. One box
    // around both would also cover 100.
    EXPECT_TRUE(masks[0].MayCover(10, 50, 1));
    EXPECT_FALSE(masks[0].MayCover(100, 50, 1));
    EXPECT_TRUE(masks[0].MayCover(200, 50, 1));
}

TEST(Brush, ColourAwareDabsStopAtOtherColours) {
    using Colour = std::array<uint16_t, 3>;
    const struct {
        Colour centre, pixel;
        int32_t nValue;
    } cases[] = {
        {{6000, 30000, 9000}, {6000, 27000, 9000}, 2875},
        {{6000, 30000, 9000}, {6000, 9000, 30000}, 0},
        {{20000, 20000, 20000}, {24000, 24000, 24000}, 3429},
        {{20000, 20000, 20000}, {32000, 32000, 32000}, 0},
        {{30000, 20000, 15000}, {50000, 30000, 25000}, 4095},
    };
    for (const auto& [centre, pixel, nValue] : cases) {
        GuardedPlane<uint16_t> plane(1, 1);
        // The plane holds blue first, the table red first.
        for (int c = 0; c < 3; ++c) plane.At(0, 0, c) = pixel[2 - c];
        const PixelBuffer picture = BufferOf(plane.View());
        BrushPoint dab = MakeDab(100, 100, 20, 20, 100);
        dab.bColorAware = true;
        dab.SetCenterColor(centre[0], centre[1], centre[2]);
        // The pixel is 5 away from the centre, inside the flat core, so without colours it would
        // be 4095 in each case.
        ExpectSamples(Draw({dab}, false, 4095, {105, 100, 106, 101}, &picture), {{0, 0, nValue}});
    }
}

// The whole is wider than the stretch that is drawn at once, and uses patterns where the part calculates.
TEST(Brush, ManyDabsAreTheSameInEveryWay) {
    const MVRECT whole{0, 0, 2300, 70}, part{2030, 31, 2061, 35};
    GuardedPlane<uint16_t> plane(whole.right, whole.bottom);
    const PixelBuffer picture = BufferOf(plane.FillWithNoise(1, 12000).View());
    const PixelBuffer pictureOfPart = picture.Sub(part);
    std::minstd_rand random(1);
    Dabs dabs;
    for (int i = 0; i < 200; ++i) {
        // The outer radii are 8, 17 and 26, which gives hard dabs and ones with a wide edge. Some
        // centres lie beyond the right and lower borders.
        BrushPoint& dab =
            dabs.emplace_back(MakeDab(1900 + random() % 450, random() % 90, 8, 8 + i % 3 * 9, 70));
        // One dab at the far left stretches the area to be drawn over the whole width.
        if (i == 0) dab.fX = 0;
        dab.bErase = random() % 3 == 0;
        dab.bColorAware = random() % 2;
        dab.SetCenterColor(random() % 12000, random() % 12000, random() % 12000);
    }
    for (const int32_t nMaximum : {255, 4095}) {
        const auto draw = [&] { return Draw(dabs, false, nMaximum, whole, &picture); };
        ExpectSameInEveryWay(draw);
        // A part drawn on its own, with the picture cut to match, has to equal the same pixels of
        // the whole.
        EXPECT_TRUE(IsPartOf(Draw(dabs, false, nMaximum, part, &pictureOfPart), part, draw()));
    }
}

}  // namespace
}  // namespace pixora::testing
