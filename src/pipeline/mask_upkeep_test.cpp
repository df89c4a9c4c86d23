/*
 * Tests masks from outside, by rendering through an Easel and reading mask samples back from the
 * pixels. Most expectations come from a second engine that is given the same strokes without
 * caches, or from a note of which tasks had to run. The later tests register two buffers and use
 * an information task that writes what it measures into s_measured and s_nFaces, which the fixture
 * then reads. Renders have side effects here: one whose list stops naming a mask ends that mask,
 * so the order of sending and rendering matters within each test.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "face/feature_points.h"
#include "masks/brush_strokes.h"
#include "pipeline/masks_testing.h"
#include "runtime/memory_testing.h"
#include "tasks/mask_testing.h"

namespace pixora::testing {
namespace {

using ::testing::ElementsAre;

constexpr int32_t kWidth = 200, kHeight = 152;

// Built once and shared between tests. PixelOf gives write access even to a const picture, so a
// test that changes pixels needs a photo of its own.
const HostPicture& Black() {
    static const HostPicture photo = WorkingPhoto(kWidth, kHeight, 0);
    return photo;
}
const HostPicture& Noise() {
    static const HostPicture photo = WorkingPhoto(kWidth, kHeight, 9000, 1);
    return photo;
}

// The sample of a brush mask that is shown in white on black.
int32_t MaskAt(const HostPicture& shown, int32_t x, int32_t y) {
    // Scales to 0..4095 with rounding, where white stands at half the 16-bit range: 32768 gives
    // (65536 * 4095 + 32767) / 65535 = 4095, and 16384 gives 2048. Even a sample of 65535 stays
    // within int32_t.
    return (PixelOf(shown, x, y)[0] * 2 * 4095 + 32767) / 65535;
}

Points Dab(int32_t x, int32_t y, bool bColorAware = false, MaskRef brush = kBrush) {
    return {{brush.nMaskID, x, y, 20, 20, 100, bColorAware, 0, 1}};
}

// A mask task without parameters, which leaves the picture as it is.
struct NamingSetting final : Setting<NamingSetting, CBaseMaskSettingArray, nullptr, TASK_NONE> {
    std::optional<bool> inverse;

    NamingSetting(TaskID task, MaskRef mask, std::optional<bool> bInverse = {}) : inverse(bInverse) {
        eTaskID = task;
        // Lets the same setting serve in the effect list and, with kInfo, in the information list.
        bInfoTask = task == kInfo;
        AddMask(mask);
    }
    std::optional<bool> HasInverseBrush() const override { return inverse; }
};

TEST(MasksInRenders, ExposureAndOverlayFollowTheMask) {
    const HostPicture grey = WorkingPhoto(kWidth, kHeight, 10000);
    Easel easel(grey);
    const auto colourAt = [](const HostPicture& picture, int32_t x) {
        const uint16_t* pixel = PixelOf(picture, x, 50);
        // Pixels lie in the order blue, green, red; this turns them round to match the expected
        // triples.
        return std::array<int32_t, 3>{pixel[2], pixel[1], pixel[0]};
    };
    const auto expect = [&](const std::shared_ptr<CBaseTaskInfo>& task, std::array<int32_t, 3> inside) {
        // Both masks are sent before each render, because the round before named only one of them
        // and so may have ended the other.
        easel.Paint(Dab(30, 50));
        easel.Send({1, 100, 50, 20});
        const HostPicture picture = easel.Render({task});
        for (int c = 0; c < 3; ++c) EXPECT_NEAR(inside[c], colourAt(picture, 30)[c], 1);
        // Outside the mask the grey must come back exactly, while inside a rounding difference of
        // 1 is allowed.
        EXPECT_THAT(colourAt(picture, 150), ElementsAre(10000, 10000, 10000));
    };
    for (const int32_t nVersion : {3, 6}) expect(Exposing({kBrush}, 1, nVersion), {26766, 26766, 26766});
    expect(Showing(kBrush, {255, 0, 0, 255, SRGB_SPACE}), {22139, 7926, 5582});
    expect(Showing(kGradient, {999, -5, 0, 255, SRGB_SPACE}), {26994, 7096, 3815});
    expect(Showing(kBrush, {255, 0, 100, 255, ROMMRGB_SPACE}), {37768, 5000, 17850});
}

// Three ways to send the same 500 points must give the same picture: all at once, in 20 steps
// between cached and cancelled renders, and singly plus as a list with several workers. The fixed
// seed repeats the same points in every run.
TEST(MasksInRenders, StrokesAreTheSameHoweverTheyAreSent) {
    std::minstd_rand random(1);
    Points points;
    for (int i = 0; i < 500; ++i) {
        const auto below = [&](int32_t n) { return static_cast<int32_t>(random() % n); };
        points.push_back({1, below(kWidth), below(kHeight), 12 + below(3), 14 + below(20), below(101),
                          below(9) == 0, below(3) == 0, below(4) != 0});
    }
    const TaskList show{Showing(kBrush)};
    Easel atOnce(Noise());
    atOnce.Paint(points);
    const HostPicture expected = atOnce.Render(show);

    Easel inSteps(Noise(), {RUN_CACHE_IMAGE});
    const auto cancels = MakeMean(kBeforeExposure, 0);
    cancels->atStart = [&](const SourceInfo&) { inSteps.Image().CancelRunAllTask(); };
    // The number of points must stay a multiple of 25, or `first` would step past end() instead of
    // meeting it.
    for (auto first = points.begin(); first != points.end(); first += 25) {
        inSteps.Paint({first, first + 25});
        const bool bCancel = random() % 3 == 0;
        // Flips the radius between 0 and 1 at each cancelled round. The mean then differs from the
        // one last rendered and has to run, and only a mean that runs reaches atStart and cancels.
        cancels->nRadius ^= bCancel;
        EXPECT_EQ(bCancel ? E_FAIL : S_OK,
                  inSteps.Render(bCancel ? TaskList{cancels, show[0]} : show, inSteps.Blank()));
        inSteps.Image().StartRunAllTask();
    }
    EXPECT_TRUE(inSteps.Render(show) == expected);

    const SwitchesRestored restored;
    UseWorkers(4);
    Easel sideBySide(Noise());
    PropertyBlock properties = kInitialProperties;
    properties[RUN_SBMT] = 0;
    sideBySide.Master().ApplyProperty(properties);
    // 30400 / 4 + 1 = 7601 pixels to a block, so the picture is drawn in several blocks.
    sideBySide.Image().SetPixelsPerBlock(kWidth * kHeight / 4 + 1);
    sideBySide.Paint({});
    // Point 0 goes alone and the other 499 as a list, which makes up the same 500. The empty Paint
    // before it brings the mask into being.
    EXPECT_EQ(S_OK, sideBySide.Image().AddEffectInfo({TASK_BRUSH, points[0]}));
    EXPECT_EQ(S_OK, sideBySide.Image().AddEffectInfo({TASK_BRUSH_LIST, {}, {&points[1], 499}}));
    EXPECT_TRUE(sideBySide.Render(show) == expected);
}

// Buffer 1 has half the size, yet both buffers get the same numbers in their records. Pixel (x, y)
// of the small picture must therefore show what (2x, 2y) shows in the full one.
TEST(MasksInRenders, OneRecordLiesOnTheSameThingsInEveryBuffer) {
    const HostPicture half = WorkingPhoto(kWidth / 2, kHeight / 2, 0);
    Easel easel(Black());
    ASSERT_EQ(S_OK, easel.Master().RegisterRatio(1, 0.5f, half.Rows()));
    const Points stroke{{1, 40, 60, 20, 32, 60}, {1, 150, 60, 20, 32, 60}};
    const GradientInfo gradient{1, 100, 70, 50, 30};
    const EllipseInfo ellipse{1, 100, 70, 80, 60, 50, 30};
    const BaseMaskInfo records[] = {RecordOf(MASK_TYPE_GRADIENT, gradient),
                                    RecordOf(MASK_TYPE_ELLIPSE, ellipse)};
    for (const int32_t nBufferID : {1, 0}) {
        easel.Paint(stroke, false, nBufferID);
        for (const BaseMaskInfo& record : records)
            ASSERT_EQ(S_OK, easel.Master().AddEffectInfo(nBufferID, record));
    }
    // Each round names one kind of mask. The records of the later kinds have not been named yet,
    // so they outlast the earlier renders.
    for (const MaskType eType : {MASK_TYPE_BRUSH, MASK_TYPE_GRADIENT, MASK_TYPE_ELLIPSE}) {
        const HostPicture full = easel.Render({Showing({eType, 1})}),
                          small = WorkingPhoto(kWidth / 2, kHeight / 2, 1);
        testing::SetTasks(*easel.Master().GetImage(1),
                          {Showing({eType, 1}), std::make_shared<COutputBufferSetting>(small.Output())});
        ASSERT_EQ(S_OK, easel.Master().RunAllTask(1, {}));
        int32_t nWorst = 0, nHighest = 0, nSteepest = 0;
        for (int32_t y = 0; y < kHeight / 2; ++y) {
            for (int32_t x = 0; x < kWidth / 2; ++x) {
                const int32_t nFull = MaskAt(full, 2 * x, 2 * y);
                nWorst = std::max(nWorst, std::abs(MaskAt(small, x, y) - nFull));
                // The steepest change over one diagonal step sets the tolerance. If neighbours
                // differ by up to 100, the two sizes may differ by less than 200.
                nSteepest = std::max(nSteepest, std::abs(MaskAt(full, 2 * x + 1, 2 * y + 1) - nFull));
                nHighest = std::max(nHighest, MaskAt(small, x, y));
            }
        }
        EXPECT_LT(nWorst, 2 * nSteepest) << eType;  // less than a pixel of the preview apart
        // Shows that the mask was really drawn in the small buffer, near the full 4095.
        EXPECT_GT(nHighest, 3500) << eType;
    }
}

TEST(MasksInRenders, SomeTasksDecideHowTheirBrushStarts) {
    Easel easel(Black(), {RUN_CACHE_IMAGE});
    // Reads (100, 100), where no dab lies, so the answer is the value the brush starts with. The
    // second render of the same list checks that the caches keep it.
    const auto outside = [&](std::optional<bool> bInverse, MaskRef itsMask) {
        const TaskList tasks{Exposing({kBrush}, 0), Showing(kBrush),
                             std::make_shared<NamingSetting>(TASK_GRAIN, itsMask, bInverse)};
        easel.Render(tasks);
        return MaskAt(easel.Render(tasks), 100, 100);
    };
    EXPECT_EQ(4095, outside(true, kBrush));  // which was never sent
    // Here no task decides how the brush starts, and without a record the render is refused.
    EXPECT_EQ(E_INVALIDARG, easel.Render({Showing(kBrush)}, easel.Blank()));
    easel.Paint({});
    // The wish to invert is tied to the gradient here, so the brush keeps the start of its own
    // record.
    EXPECT_EQ(0, outside(true, kGradient));
    EXPECT_EQ(4095, outside(true, kBrush));
    EXPECT_EQ(0, outside({}, kBrush));
    easel.Paint({}, true);
    // The task's false outweighs the inverted record. In the next line it speaks for another
    // brush, and the record holds again.
    EXPECT_EQ(0, outside(false, kBrush));
    EXPECT_EQ(4095, outside(false, kOtherBrush));
}

// ---- Caches ----

class MaskCaches : public ::testing::Test {
protected:
    std::shared_ptr<MeanSetting> Counting(TaskID task, int32_t nRadius) {
        const auto mean = MakeMean(task, nRadius);
        // A mean that is served from a cache never starts, so its absence from m_started is what
        // shows that the cache was used.
        mean->atStart = [this, task](const SourceInfo&) { m_started.push_back(task); };
        return mean;
    }
    void Paint(const Points& points) {
        m_easel.Paint(points);
        // Kept so that Render can replay all strokes so far in a fresh engine.
        m_points.insert(m_points.end(), points.begin(), points.end());
    }

    // Which of the means had to run. The picture is that of a fresh engine.
    std::vector<TaskID> Render(int32_t nEarly = 1, int32_t nLater = 1) {
        const TaskList tasks{Counting(kBeforeBrush, nEarly), Counting(kBeforeExposure, nLater),
                             Exposing({kBrush, kGradient}, 1), MakeMean(kInPlace2, 1)};
        Easel fresh(Noise());
        fresh.Paint(m_points);
        fresh.Send(m_gradient);
        const HostPicture expected = fresh.Render(tasks);
        m_easel.Send(m_gradient);
        // Must follow the fresh render, which runs the same counting tasks and would leave its own
        // entries.
        m_started.clear();
        EXPECT_TRUE(m_easel.Render(tasks) == expected);
        return m_started;
    }

    Easel m_easel{Noise(), {RUN_CACHE_IMAGE, RUN_CACHE_DATA}};
    Points m_points;
    GradientInfo m_gradient{1, 100, 70, 50, 30};
    std::vector<TaskID> m_started;
};

// The radii stay the same throughout, so only the masks can make a mean run. Moving the gradient
// or adding a plain dab spares both means. The first colour-aware dab after the snapshots makes
// both run, and the next one only the mean behind the brush task.
TEST_F(MaskCaches, AChangedMaskSpoilsOnlyWhatLiesBehindItsTask) {
    Paint(Dab(50, 50, true));
    Render();
    Paint(Dab(60, 50));
    Render();
    for (int i = 0; i < 2; ++i) {
        m_gradient.nCenterX += 9;
        m_easel.Send(m_gradient);  // and once more, unchanged, with the render
        EXPECT_THAT(Render(), ElementsAre());
        Paint(Dab(80, 60 + 9 * i));
        EXPECT_THAT(Render(), ElementsAre());
    }
    Paint(Dab(120, 90, true));
    EXPECT_THAT(Render(), ElementsAre(kBeforeBrush, kBeforeExposure));
    Paint(Dab(130, 90, true));
    EXPECT_THAT(Render(), ElementsAre(kBeforeExposure));
    for (const auto& task : m_easel.Tasks())
        EXPECT_EQ(1, task->eTaskID & 0xF) << task->eTaskID;  // effects only
}

TEST_F(MaskCaches, ColourAwareDabsFollowThePictureInFrontOfThem) {
    Paint(Dab(50, 50, true));
    // Radii in front of and behind the brush task. The pairs repeat a render, change the early
    // mean from 1 to 0, repeat, change only the later one, and change the early one again. Render
    // compares each with a fresh engine, so dabs with outdated colours would show.
    for (const auto& [nEarly, nLater] : {std::pair{1, 1}, {1, 1}, {0, 1}, {0, 1}, {0, 2}, {2, 2}})
        Render(nEarly, nLater);
}

// A render from the snapshot lacks the picture that they have looked at.
TEST(MasksInRenders, ColourAwareDabsStayWhereTheNextOneFindsNoMemory) {
    const TaskList tasks{MakeMean(kBeforeExposure, 2), Exposing({kBrush}, 1)};
    Easel fresh(Noise());
    for (const Points& points : {Dab(30, 50, true), Dab(150, 50)}) fresh.Paint(points);
    const HostPicture expected = fresh.Render(tasks), output = fresh.Blank();
    RefuseEachAllocation([&](Refusal& refusal) {
        Easel easel(Noise(), {RUN_CACHE_IMAGE});
        easel.Paint(Dab(30, 50, true));
        // Only the exposure changes from 1 to 2, so the second render can start from a snapshot
        // behind the mean.
        for (const double dEV : {1, 2}) easel.Render({tasks[0], Exposing({kBrush}, dEV)});
        easel.Paint(Dab(150, 50));
        refusal.During([&] { return easel.Render(tasks, output); });
        // Whatever failed inside During, the next render must show both dabs, the colour-aware one
        // included.
        EXPECT_TRUE(easel.Render(tasks) == expected);
    });
}

TEST(MasksInRenders, WhatTheHostOwnsIsReadAnew) {
    const HostPicture photo = WorkingPhoto(kWidth, kHeight, 0);
    std::vector<uint8_t> plane(kWidth * kHeight);
    RawMaskInfo raw{1};
    raw.mask.pBuffer = plane.data();
    raw.mask.nStride = kWidth;
    Easel cached(photo, {RUN_CACHE_IMAGE});
    ASSERT_EQ(S_OK, cached.Master().AddEffectInfo(0, RecordOf(MASK_TYPE_RAW, raw)));
    // The plane changes without a new record. The second 0 lets the caches settle, so that 255
    // must get past them.
    for (const uint8_t nValue : {0, 0, 255}) {
        plane[0] = nValue;
        EXPECT_EQ(nValue ? 4095 : 0, MaskAt(cached.Render({Showing({MASK_TYPE_RAW, 1})}), 0, 0));
    }

    Easel plain(photo);
    plain.Paint(Dab(50, 50, true));
    EXPECT_EQ(4095, MaskAt(plain.Render({Showing(kBrush)}), 55, 50));
    // Changes the host's photo in place. Without caches the dab has to look again, and red 60000
    // no longer matches the black at its centre, so the sample falls from 4095 to 0.
    PixelOf(photo, 55, 50)[2] = 60000;
    EXPECT_EQ(0, MaskAt(plain.Render({Showing(kBrush)}), 55, 50));
}

// ---- Tasks that move or paste pixels ----

struct Shift final : MaskMapping {
    void Map(pixora::Dab& dab) const override { dab.fX += 10; }
    void Map(GradientInfo& gradient) const override { gradient.nCenterX += 10; }
};

struct ShiftingTask final : MeanTask<true>, MovesMasks {
    std::shared_ptr<const MaskMapping> GetMaskMapping(const CBaseTaskInfo&,
                                                      const SourceInfo&) const override {
        return shift;
    }
    // One object for the life of the task, so successive renders get the same pointer.
    const std::shared_ptr<const Shift> shift = std::make_shared<Shift>();
};

struct RedSpotTask final : EffectTask<CBaseEffect, MeanSetting>, PastesSpots {
    bool GetSpotPixel(int32_t x, int32_t, std::array<uint16_t, 3>& RGB) const override {
        // The colour is set everywhere, but the return value limits the spot to x below 100.
        RGB = {60000, 0, 0};
        return x < 100;
    }
    Revision KeptRevision(const SourceInfo&, const MeanSetting&) const override { return revision; }
    // Leaves the picture alone, so the red reaches only those who ask GetSpotPixel.
    HRESULT Process(const Call&) const override { return S_OK; }
    const Revision revision = NewRevision();
};

constexpr TaskRow kMovingTasks[] = {MakeTaskRow<ShiftingTask>(TASK_LENS_CORRECT, 3),
                                    MakeTaskRow<RedSpotTask>(TASK_APPLY_SPOT, 3)};

// The expected engine has no moving task and gets every stroke and the gradient already shifted by
// dx.
TEST(MasksInRenders, AMappingMovesThemUntilItGoes) {
    const TaskList plain{Exposing({kBrush, kGradient}, 1)}, moving{MakeMean(TASK_LENS_CORRECT, 0), plain[0]};
    Easel easel(Noise(), {RUN_CACHE_IMAGE, RUN_FAST_MASK}, kMovingTasks);
    int32_t nSteps = 0;
    for (const int32_t dx : {0, 10, 10, 0}) {
        Easel expected(Noise());
        ++nSteps;
        for (int32_t i = 1; i <= nSteps; ++i) expected.Paint(Dab(30 * i + dx, 50));
        // nSteps / 3 is 0, 0, 1, 1. Step 2 thus brings the mapping with an unchanged gradient,
        // step 3 changes the gradient under the same mapping, and step 4 takes the mapping away
        // from an unchanged gradient.
        expected.Send({1, 100 + nSteps / 3 + dx, 70, 50, 30});
        easel.Paint(Dab(30 * nSteps, 50));
        easel.Send({1, 100 + nSteps / 3, 70, 50, 30});
        EXPECT_TRUE(easel.Render(dx ? moving : plain) == expected.Render(plain)) << nSteps;
    }
}

TEST(MasksInRenders, ADabOnASpotTakesItsColourWhileItIsThere) {
    Easel easel(Black(), {RUN_CACHE_IMAGE}, kMovingTasks);
    easel.Paint(Dab(50, 50, true));
    easel.Paint(Dab(150, 50, true));
    const HostPicture healed = easel.Render({MakeMean(TASK_APPLY_SPOT, 0), Showing(kBrush)});
    // The dab at x = 50 takes red from the spot while the picture there stays black, so nothing
    // matches. The dab at 150 lies outside the spot and matches.
    EXPECT_EQ(0, MaskAt(healed, 50, 50));
    EXPECT_EQ(4095, MaskAt(healed, 150, 50));
    // Without the spot task the same dab looks at the black picture again, so its old colour must
    // not be kept.
    EXPECT_EQ(4095, MaskAt(easel.Render({Showing(kBrush)}), 50, 50));
}

// ---- Lifetime ----

TEST(MaskLifetime, EndsWithTheFirstRenderThatNoLongerNamesIt) {
    Easel easel(Black());
    const size_t nBefore = platform::PagesInUse();
    easel.Paint(Dab(50, 50));
    easel.Send({1, 100, 70, 50, 30});
    easel.Paint(Dab(50, 50, false, kOtherBrush));  // waits for its task
    easel.Render({MakeMean(kInPlace2, 0), Showing(kBrush), Exposing({kGradient}, 0)});
    EXPECT_GT(platform::PagesInUse(), nBefore);

    // None of the next three renders may end the masks: this one still names them, though its
    // exposure of 0 does nothing, the second fails, and the third does not come from the host's
    // list.
    easel.Render({Exposing({kBrush, kGradient}, 0)});
    EXPECT_EQ(E_INVALIDARG, easel.Render({}, easel.Blank(), {-2, 0, 5, 5}));
    easel.Image().WithRenderer([](Renderer& renderer, const RenderRequest&) { return renderer.Render({}); });
    EXPECT_EQ(4095, MaskAt(easel.Render({Showing(kBrush), Exposing({kGradient}, 0)}), 50, 50));

    easel.Render({});
    // Back to the first count although kOtherBrush still has a dab, as the last line shows:
    // strokes that wait undrawn take no pages.
    EXPECT_EQ(nBefore, platform::PagesInUse());
    EXPECT_EQ(E_INVALIDARG, easel.Render({Showing(kBrush)}, easel.Blank()));
    EXPECT_EQ(E_INVALIDARG, easel.Render({Showing(kGradient)}, easel.Blank()));
    easel.Paint({});
    EXPECT_EQ(0, MaskAt(easel.Render({Showing(kBrush)}), 50, 50));
    EXPECT_EQ(4095, MaskAt(easel.Render({Showing(kOtherBrush)}), 50, 50));
}

// The brush is inverted, so cleared places read 4095 and a new dab reads 0. That shows the strokes
// are gone while the inversion stays.
TEST(MaskLifetime, ClearingTakesStrokesAndKeepsTheRest) {
    Easel easel(Black(), {RUN_CACHE_IMAGE});
    const TaskList tasks{Showing(kBrush), Exposing({kGradient}, 1)};
    BrushMaskClearInfo record;
    record.nMaskID = kBrush.nMaskID;
    const std::function<void()> clears[] = {
        [&] { easel.ClearStrokes(kBrush); },
        [&] { EXPECT_EQ(S_OK, easel.Master().ClearEffectInfo(0, record)); },
        [&] { EXPECT_EQ(S_OK, easel.Master().ClearAllEffectInfo(0)); }};
    // Sent once for all three rounds, so the gradient has to survive each way of clearing.
    easel.Send({1, 100, 70, 50, 30});
    for (const auto& clear : clears) {
        easel.Paint(Dab(50, 50), true);
        easel.Render(tasks);
        easel.Paint(Dab(100, 50), true);  // never rendered
        const size_t nBefore = platform::PagesInUse();
        clear();
        EXPECT_LT(platform::PagesInUse(), nBefore);
        EXPECT_EQ(S_OK,
                  easel.Image().AddEffectInfo({TASK_BRUSH, {1, 150, 50, 20, 20, 100}}));  // starts a stroke
        const HostPicture shown = easel.Render(tasks);
        EXPECT_EQ(4095, MaskAt(shown, 50, 50));
        EXPECT_EQ(4095, MaskAt(shown, 110, 50));
        EXPECT_EQ(0, MaskAt(shown, 150, 50));
    }
}

// ---- The information image ----

std::vector<int32_t> s_measured;
size_t s_nFaces = 0;

// Draws its brush onto a mask of its own and notes the sample at (50, 50), and how many faces there are.
struct BrushInfoTask final : InformationTask<CBaseEffect, NamingSetting, MeanData> {
    const CBrushInfoContainer& Brushes() const { return services().buffer.Get<CBrushInfoContainer>(); }
    const CFeaturePointsAdjuster& Faces() const { return services().buffer.Get<CFeaturePointsAdjuster>(); }
    // The newer of the two revisions counts, so a new stroke or a new face makes the task measure
    // again, and otherwise the last result holds. The setting must name at least one mask.
    Revision KeptRevision(const SourceInfo&, const NamingSetting& setting) const override {
        return std::max(Brushes().GetBrushInfo(setting.vecMasks[0].nMaskID).revision, Faces().GetRevision());
    }
    HRESULT Measure(const Call& call, MeanData&) const override {
        // Filled with 255, so that a sample of 0 can only come from DrawBrushMask writing it.
        const TestMask mask(call.in.nWidth, call.in.nHeight, 255);
        CHECK_HR(Brushes().DrawBrushMask(call.setting.vecMasks[0].nMaskID, call.in, call.source.rectInput,
                                         mask.View()));
        s_measured.push_back(mask.At(50, 50));
        s_nFaces = Faces().GetSrcFPtsMapRef().size();
        return S_OK;
    }
};

constexpr int32_t kMeasuringVersion = 4;  // above that of the usual information task
constexpr TaskRow kMeasuringRows[] = {MakeTaskRow<BrushInfoTask>(kInfo, kMeasuringVersion)};

// Two buffers of a picture, and strokes in the reduced one that they share.
class SharedStrokes : public ::testing::Test {
protected:
    SharedStrokes() { Register(1); }

    CMasterImage& Master() { return m_easel.Master(); }
    void Register(int32_t nBufferID) {
        ASSERT_EQ(S_OK, Master().RegisterRatio(nBufferID, 1.0f, Black().Rows()));
    }
    void Paint(int32_t nBufferID = 0) { m_easel.Paint(kHalfFlow, false, nBufferID); }

    // Renders a buffer whose edits name the mask or don't. Empty where the last measurement still holds.
    std::vector<int32_t> Measured(int32_t nBufferID, bool bNamed = true) {
        const auto image = Master().GetImage(nBufferID);
        const TaskList tasks{MakeMean(kLinked, 0)}, infoTasks{std::make_shared<NamingSetting>(kInfo, kBrush)};
        // Both need version 4 to be served by kMeasuringRows.
        tasks[0]->eEffectVersion = infoTasks[0]->eEffectVersion = kMeasuringVersion;
        image->ClearTask();
        // Without this the buffer renders an empty list and thereby gives up its claim on the
        // mask.
        if (bNamed) image->PushTasks(tasks, infoTasks);
        s_measured.clear();
        EXPECT_EQ(S_OK, Master().RunAllTask(nBufferID, {}));
        return s_measured;
    }

    // A flow of 50 covers half of what is left: the first dab gives 128 of 255, a second one adds
    // half of the remaining 127 and reaches 192. The tests tell by this how many dabs are there.
    const Points kHalfFlow{{1, 50, 50, 20, 20, 50, 1, 0, 1}};
    Easel m_easel{Black(), {}, kMeasuringRows};
};

TEST_F(SharedStrokes, ComeFromAllBuffers) {
    EXPECT_THAT(Measured(0), ElementsAre(0));
    Paint(1);
    EXPECT_THAT(Measured(0), ElementsAre(128));
    // Empty, because the measurement made for buffer 0 is shared and still holds.
    EXPECT_THAT(Measured(1), ElementsAre());
    Paint(0);
    EXPECT_THAT(Measured(1), ElementsAre(128 + 64));

    // These reach only the buffer, and one list still names the mask.
    m_easel.Image().AddEffectInfo({TASK_BRUSH, kHalfFlow[0]});
    Master().ClearAllEffectInfo(0);
    Measured(0, false);
    // Buffer 1 still names the mask, so nothing has changed. Once it stops too, the strokes go and
    // the next measurement is 0.
    EXPECT_THAT(Measured(1), ElementsAre());
    Measured(1, false);
    EXPECT_THAT(Measured(1), ElementsAre(0));

    Paint();
    EXPECT_THAT(Measured(0), ElementsAre(128));
    BrushMaskClearInfo record;
    record.nMaskID = record.bInfoImage = 1;
    // Buffer 9 was never registered, yet the call succeeds, as the record asks for the information
    // image.
    EXPECT_EQ(S_OK, Master().ClearEffectInfo(9, record));
    EXPECT_THAT(Measured(0), ElementsAre(0));
}

TEST_F(SharedStrokes, WaitForABufferThatHasYetToRender) {
    Paint();
    EXPECT_THAT(Measured(0), ElementsAre(128));
    // This stroke reaches buffer 1 alone and is not rendered yet. It is enough to keep the shared
    // strokes when buffer 0 stops naming the mask, so nothing is measured anew.
    Master().GetImage(1)->AddEffectInfo({TASK_BRUSH, kHalfFlow[0]});
    Measured(0, false);
    EXPECT_THAT(Measured(1), ElementsAre());
}

// Every buffer gets the BrushMaskInfo, and no call takes that back.
TEST_F(SharedStrokes, DoNotWaitForABufferWithoutStrokes) {
    m_easel.Paint({}, false, 1);
    // Strokes left over from the first round would make the second read 192.
    for (int i = 0; i < 2; ++i) {
        Paint();
        EXPECT_THAT(Measured(0), ElementsAre(128));
        Measured(0, false);
    }
}

TEST_F(SharedStrokes, GoWithTheirBuffer) {
    // The middle round leaves without a render. If its strokes stayed behind, the last round would
    // measure 192.
    for (const bool bRendered : {true, false, true}) {
        Paint();
        if (bRendered) {
            EXPECT_THAT(Measured(0), ElementsAre(128));
        }
        EXPECT_EQ(S_OK, Master().UnregisterRatio(0));
        Register(0);  // a preview of another size, which gets its strokes anew
    }
}

TEST_F(SharedStrokes, ComeBehindTheRenderForWhichTheyWait) {
    Paint();
    EXPECT_THAT(Measured(0), ElementsAre(128));
    std::jthread host;
    const auto render = MakeMean(kBeforeExposure, 0);
    render->atStart = [&](const SourceInfo&) {
        // Keeps a second start of the mean from sending the stroke again.
        if (host.joinable()) return;
        host = std::jthread([&] { Paint(); });
        // Gives the other thread time to arrive while this render is still running.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    };
    m_easel.Render({render});  // forgets the mask
    host.join();
    // The old stroke went with the render and the new one came after it. 192 would mean that the
    // old one stayed, 0 that the new one was forgotten too.
    EXPECT_THAT(Measured(0), ElementsAre(128));
}

TEST_F(SharedStrokes, StandNowhereWithoutMemory) {
    const BrushMaskInfo entry{1};
    BaseMaskInfo stroke = RecordOf(MASK_TYPE_BRUSH, entry);
    const BrushPointInfo points[] = {kHalfFlow[0], {1, 150, 50, 20, 20, 50, 1, 0, 1}};
    stroke.pBrushPoints = points;
    stroke.nBrushPointCount = 2;
    const auto send = [&] { return Master().AddEffectInfo(0, stroke); };
    RefuseEachAllocation([&](Refusal& refusal) {
        // Ends the strokes of the round before, so that each round starts from nothing.
        Measured(0, false);
        if (FAILED(refusal.During(send))) {
            // The refused call must leave no part of the stroke behind, or sending it again would
            // give 192 at (50, 50).
            EXPECT_EQ(S_OK, send());
        }
        EXPECT_THAT(Measured(0), ElementsAre(128));
    });
}

TEST_F(SharedStrokes, GoWithABufferThatLeavesWithoutMemory) {
    RefuseEachAllocation([&](Refusal& refusal) {
        Paint();
        EXPECT_THAT(Measured(0), ElementsAre(128));
        // Leaving has to succeed even when memory is refused, and to take the strokes along, or
        // the next round would not read 128.
        EXPECT_EQ(S_OK, refusal.During([&] { return Master().UnregisterRatio(0); }));
        Register(0);
    });
}

// The shared picture gets them with the render of their buffer.
TEST_F(SharedStrokes, FacesWithoutMemoryAreNowhere) {
    FaceFeaturePoints face;
    size_t nSent = 0;
    RefuseEachAllocation([&](Refusal& refusal) {
        // A new face each round, so an accepted record adds one to the count and a refused one
        // must add none.
        ++face.nFaceID;
        const BaseMaskInfo record = RecordOf(MASK_TYPE_FEATURE_POINTS, face);
        nSent += SUCCEEDED(refusal.During([&] { return Master().AddEffectInfo(0, record); }));
        // If nothing new arrived, the task may not run; s_nFaces then keeps its last count, which
        // still equals nSent.
        Measured(0);
        EXPECT_EQ(nSent, s_nFaces);
    });
}

}  // namespace
}  // namespace pixora::testing
