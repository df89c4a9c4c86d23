// Every effect in whole renders, alone and among others.
#include "effects/colour/white_balance.h"
#include "effects/detail/sharpness.h"
#include "effects/light/saturation.h"
#include "effects/tone/exposure.h"
#include "effects/tone/levels.h"
#include "effects/tone/tone.h"
#include "effects/tone/tone_curve.h"
#include "geometry/crop_rotate.h"
#include "pipeline/pipeline_testing.h"

namespace pixora {
namespace {

using namespace testing;

// Both sides are odd and differ, so 6887 pixels split evenly into neither 2 nor 5 blocks, and a
// swap of width and height cannot go unseen.
constexpr int32_t kWidth = 97, kHeight = 71;

// Built on the first call and then shared by all tests, which compare against it and so must leave
// it as it is.
const HostPicture& Photo() {
    static const HostPicture photo(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1);
    return photo;
}

// A fresh engine with all its effects, one picture and a list of edits.
class Session {
public:
    // The edits are pushed once and have to outlast a render, since Render adds no more than an
    // output buffer. A constructor cannot hold a fatal assertion, hence EXPECT rather than ASSERT.
    explicit Session(const TaskList& tasks, PropertyBlock properties = kInitialProperties)
        : m_master({Photo().Rows(), 1.0f, 0, properties, &m_engines}) {
        EXPECT_EQ(S_OK, m_master.RegisterRatio(0, 1.0f, Photo().Rows()));
        Image().PushTasks(tasks, {});
    }
    CImage& Image() { return *m_master.GetImage(0); }

    // Each call has a new output just as large as the rectangle. MVRECT keeps right and bottom,
    // while the region for RunAllTask takes width and height, so they are converted here.
    HostPicture Render(const MVRECT& rect = Photo().Rows().Rect()) {
        HostPicture output(rect.Width(), rect.Height(), PF_BGRA32, SRGB_SPACE);
        Image().PushTasks({std::make_shared<COutputBufferSetting>(output.Output())}, {});
        EXPECT_EQ(S_OK, m_master.RunAllTask(0, {rect.left, rect.top, rect.Width(), rect.Height(), 0}));
        return output;
    }

private:
    // Stands ahead of m_master, which is given its address: members are built in this order and
    // destroyed in the reverse one, so the engines outlive the image that uses them.
    CEffectHandler m_engines;
    CMasterImage m_master;
};

// The edits change the picture, and always to the same bytes: for any number of blocks and workers, with
// caches on or off, for a region as for the whole.
void ExpectSameHoweverItIsCut(const TaskList& tasks) {
    const SwitchesRestored restored;
    UseWorkers(1);
    // One worker and the untouched block size give the reference for all comparisons below.
    const HostPicture whole = Session(tasks).Render();
    // Without this an effect that does nothing would pass every comparison that follows.
    EXPECT_FALSE(whole == Photo());
    for (const int32_t workers : {1, 3, 8}) {
        UseWorkers(workers);
        for (const int32_t blocks : {1, 2, 5}) {
            for (const int32_t sbmt : {0, 1}) {
                PropertyBlock properties = kInitialProperties;
                properties[RUN_SBMT] = sbmt;
                // Both caches are on for 1 and 5 blocks and off for 2, which covers the two states
                // without one more loop.
                properties[RUN_CACHE_IMAGE] = properties[RUN_CACHE_DATA] = blocks != 2;
                Session session(tasks, properties);
                // Asks for 6887, 3443 or 1377 pixels a block, as the division drops the remainder.
                session.Image().SetPixelsPerBlock(kWidth * kHeight / blocks);
                // The second run meets whatever the first has left in the session, so a stale
                // cache would show here.
                for (int run = 0; run < 2; ++run) {
                    EXPECT_TRUE(session.Render() == whole)
                        << workers << " workers, " << blocks << " blocks, " << sbmt << ", run " << run;
                }
            }
        }
    }

    // One session serves all 30 regions, so what it keeps from one region must not spoil the next.
    // The loop above has left 8 workers in use.
    Session session(tasks);
    // A fixed seed brings a failing rectangle back on the next run.
    std::minstd_rand random(1);
    for (int i = 0; i < 30; ++i) {
        // The factor of 0 or 1 puts about every second rectangle right on the left or top border;
        // the others start anywhere up to the last column or row.
        const int32_t left = random() % 2 * (random() % kWidth), top = random() % 2 * (random() % kHeight);
        // Never empty and never past the border: for left = 96 the remainder is taken by 1, which
        // gives 0 and so right = 97. About half of the rectangles reach the far border outright.
        const MVRECT rect{left, top, random() % 2 ? kWidth : left + 1 + int32_t(random() % (kWidth - left)),
                          random() % 2 ? kHeight : top + 1 + int32_t(random() % (kHeight - top))};
        // From blocks of a single pixel up to one block for the whole photo.
        session.Image().SetPixelsPerBlock(1 + random() % (kWidth * kHeight));
        HostPicture expected(rect.Width(), rect.Height(), PF_BGRA32, SRGB_SPACE);
        expected.Paste(whole, rect);
        // A fatal assertion, so the first wrong rectangle ends the loop and is printed with its
        // borders.
        ASSERT_TRUE(session.Render(rect) == expected)
            << rect.left << ' ' << rect.top << ' ' << rect.right << ' ' << rect.bottom;
    }
}

// Effect versions from 3 to 9 that look the same are neighbours: one group a look.
template <class MakeTask>
void ExpectLooks(MakeTask makeTask, const std::vector<std::vector<int32_t>>& groups) {
    // Holds one picture for each group begun so far; the last is the one that the current group
    // has to match.
    std::vector<HostPicture> looks;
    for (const auto& versions : groups) {
        for (const int32_t version : versions) {
            // The version is written into the task, so each version gets its own one.
            const std::shared_ptr<CBaseTaskInfo> task = makeTask();
            task->eEffectVersion = version;
            const HostPicture look = Session({task}).Render();
            // The first version of a group must differ from all earlier groups, not just from its
            // neighbour: for {3, 4, 5}, {6, 7}, {8, 9} version 8 is held against the looks of 3
            // and of 6. A group therefore must not name its first version twice.
            if (version == versions.front()) {
                for (const HostPicture& other : looks) EXPECT_FALSE(look == other) << version;
                looks.push_back(look);
            }
            EXPECT_TRUE(look == looks.back()) << version;
        }
    }
}

// The numbers in the calls below stand in this order: whites, blacks, brightness, contrast.
std::shared_ptr<CToneSetting> MakeTone(int32_t whites, int32_t blacks, int32_t brightness, int32_t contrast) {
    const auto tone = std::make_shared<CToneSetting>();
    tone->nWhitePoint = whites;
    tone->nBlackPoint = blacks;
    tone->nBrightness = brightness;
    tone->nContrast = contrast;
    return tone;
}

TEST(EffectsRender, Tone) {
    ExpectSameHoweverItIsCut({MakeTone(20, -10, 15, 25)});
    ExpectLooks([] { return MakeTone(60, 40, 15, 25); }, {{3, 4, 5}, {6, 7}, {8, 9}});
    EXPECT_TRUE(Session({MakeTone(0, 0, 0, 0)}).Render() == Photo());
    // Blacks of 101 make the whole setting idle, so the whites of 20 do not show either. The
    // render still succeeds, as Render checks.
    EXPECT_TRUE(Session({MakeTone(20, 101, 0, 0)}).Render() == Photo());
}

TEST(EffectsRender, Exposure) {
    const auto makeExposure = [](double dExposure) {
        const auto exposure = std::make_shared<CExposureSetting>();
        exposure->dExposure = dExposure;
        return exposure;
    };
    // The contrast behind the exposure makes the blocks carry one effect's result into the next.
    ExpectSameHoweverItIsCut({makeExposure(0.7), MakeTone(0, 0, 0, 30)});
    ExpectLooks([&] { return makeExposure(-1); }, {{3, 4, 5}, {6, 7}, {8, 9}});
    EXPECT_TRUE(Session({makeExposure(0)}).Render() == Photo());

    // Without its masks the picture would be a wrong one.
    const auto masked = makeExposure(0.7);
    // The mask is named, but no stroke is ever pushed for it.
    masked->AddMask({MASK_TYPE_BRUSH, 1});
    masked->vecMaskSetting.push_back({1.0});
    Studio studio(Photo().Rows(), kInitialProperties, {ExposureTasks()});
    studio.Push(masked);
    const HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
    const HostPicture untouched = output;
    // The render has to fail and leave the output alone, instead of exposing the whole picture as
    // if there were no mask.
    EXPECT_EQ(E_POINTER, studio.Render(output));
    EXPECT_TRUE(output == untouched);
}

TEST(EffectsRender, Sharpness) {
    // As the host's record becomes tasks.
    const auto makeSharpness = [](const std::function<void(CSharpenSetting&)>& change) {
        TaskList tasks;
        // The information record goes ahead of the edit, and both get the same values through the
        // same change.
        for (const TaskID task : {TASK_SHARPNESS_INFO, TASK_SHARPNESS}) {
            const auto sharpness = std::make_shared<CSharpenSetting>();
            sharpness->eTaskID = task;
            sharpness->nAmount = 60;
            sharpness->fRadius = 3.6f;
            sharpness->nDetail = 10;
            change(*sharpness);
            tasks.push_back(sharpness);
        }
        return tasks;
    };
    const auto asIs = [](CSharpenSetting&) {};
    ExpectSameHoweverItIsCut(makeSharpness(asIs));
    // With a mask amount set, and with an edit behind it that works on the sharpened pixels.
    TaskList edits = makeSharpness([](auto& s) { s.nMask = 60; });
    edits.push_back(MakeTone(0, 0, 0, 30));
    ExpectSameHoweverItIsCut(edits);
    EXPECT_TRUE(Session(makeSharpness([](auto& s) { s.nAmount = 0; })).Render() == Photo());
    EXPECT_TRUE(Session(makeSharpness([](auto& s) { s.nOutputMode = 7; })).Render() == Photo());

    // With caching off, nothing is kept.
    Session once(makeSharpness(asIs));
    // Counted with the session already built and its tasks pushed, so only what the render itself
    // leaves behind can make a difference. The picture that Render returns is a temporary and is
    // gone before the second count.
    const size_t used = platform::PagesInUse();
    once.Render();
    EXPECT_EQ(used, platform::PagesInUse());

    // What is kept from the last render never shows in the next.
    PropertyBlock properties = kInitialProperties;
    properties[RUN_CACHE_DATA] = 1;
    Session session({}, properties);
    // The order matters. Each entry starts again from the values of makeSharpness and changes at
    // most one field, so every step alters what the last render was kept for. A mask of 30 and
    // then 31 is the smallest step between two masked renders, and the last entry returns to the
    // first values after all the others.
    const std::function<void(CSharpenSetting&)> changes[] = {
        asIs,
        [](auto& s) { s.nAmount = 90; },
        [](auto& s) { s.fInfoRadius = 2; },
        [](auto& s) { s.fRadius = 2; },
        [](auto& s) { s.nMask = 30; },
        [](auto& s) { s.nMask = 31; },
        asIs,
    };
    for (const auto& change : changes) {
        session.Image().PushTasks(makeSharpness(change), {});
        // The long-lived session is held against a new one that has no earlier render to draw on.
        // The reference leads into the array, so the difference of the addresses is the index of
        // the change.
        EXPECT_TRUE(session.Render() == Session(makeSharpness(change)).Render()) << &change - changes;
    }

    // A refused setting writes nothing.
    const std::function<void(CSharpenSetting&)> refused[] = {
        [](auto& s) { s.nAmount = 101; },      [](auto& s) { s.nDetail = -1; },
        [](auto& s) { s.nDetail = 101; },      [](auto& s) { s.nMask = -1; },
        [](auto& s) { s.nMask = 101; },        [](auto& s) { s.nGrayLevel = -1; },
        [](auto& s) { s.nGrayLevel = 65536; }, [](auto& s) { s.fRadius = 0.4f; },
        [](auto& s) { s.fRadius = 15.5f; },    [](auto& s) { s.fInfoRadius = 15.5f; },
        [](auto& s) { s.fInfoRadius = 0; },
    };
    // One studio takes all eleven settings in turn. Each changes a single field, so no check can
    // hide behind another one.
    Studio studio(Photo().Rows(), kInitialProperties, {SharpnessTasks()});
    const HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
    const HostPicture untouched = output;
    for (const auto& change : refused) {
        for (const auto& task : makeSharpness(change)) studio.Push(task);
        // These come back as an error, unlike the output mode of 7 above, which renders as the
        // plain photo.
        EXPECT_EQ(E_INVALIDARG, studio.Render(output)) << &change - refused;
        EXPECT_TRUE(output == untouched);
    }
}

TEST(EffectsRender, CurvesAndLevels) {
    const auto levels = std::make_shared<CToneLevelSetting>();
    const auto levelsRGB = std::make_shared<CToneLevelRGBSetting>();
    const auto curves = std::make_shared<CToneCurveSetting>();
    const auto curveRGB = std::make_shared<CToneCurveRGBSetting>();
    // The list shares the four records with the variables, so the changes further down reach it as
    // well.
    const TaskList tasks{levels, levelsRGB, curves, curveRGB};
    levels->nCount = levelsRGB->nCount = 3;
    // Inputs and outputs are equal, 0 to 0, 128 to 128 and 255 to 255, which makes the levels an
    // identity. The curves are left as constructed and must be one too.
    levelsRGB->pivots = {{0, 128, 255}, {0, 128, 255}};
    for (LevelPivots& pivots : levels->channels) pivots = levelsRGB->pivots;
    EXPECT_TRUE(Session(tasks).Render() == Photo());

    // From here each record gets one value off the identity, for instance an output of 140 for the
    // input of 128.
    levels->channels[0].nOutput[1] = 140;
    levelsRGB->pivots.nInput[0] = 10;
    curves->ChannelSetting[2].nShadows = 30;
    curveRGB->nLights = -40;
    // Each one alone has to change the photo; otherwise an idle one would go unnoticed in the
    // joint render below.
    for (const auto& task : tasks) EXPECT_FALSE(Session({task}).Render() == Photo()) << task->eTaskID;
    ExpectSameHoweverItIsCut(tasks);
}

// Each crop reaches to the edges of the photo.
TEST(EffectsRender, CropsAsIfTheWholePhotoHadBeenRendered) {
    // Angle, a place in the photo, then width and height of the crop. For the quarter turns the
    // place is the pixel that becomes the top left one: with {90, 0, 70, 71, 97} the photo's
    // bottom left corner. Two regions are only one pixel wide.
    for (const CropRegion& region : {CropRegion{90, 0, kHeight - 1, kHeight, kWidth},
                                     {180, kWidth - 1, kHeight - 1, kWidth, kHeight},
                                     {-90, kWidth - 1, 0, kHeight, kWidth},
                                     {7, 0, 10, 90, 60},
                                     {-30, 30, 0, 70, 40},
                                     {180, 0, kHeight - 1, 1, kHeight},
                                     {90, 0, 0, 1, kWidth},
                                     {0, 0, 0, kWidth, kHeight}}) {
        const auto crop = std::make_shared<CCropRotateSetting>();
        // Assigns the region's part alone and leaves the rest of the task, such as its ID, as
        // constructed.
        static_cast<CropRegion&>(*crop) = region;
        Studio studio(Photo().Rows(), kInitialProperties, {CropRotateTasks()});
        studio.Push(crop);
        HostPicture output(region.nWidth, region.nHeight, PF_BGRA32, SRGB_SPACE), expected = output;
        EXPECT_EQ(S_OK, studio.Render(output));
        // The same crop made directly from the whole photo, without the pipeline and its blocks.
        EXPECT_EQ(S_OK, CCropRotate().CropRotate(Photo().Rows(), region, expected.Rows()));
        EXPECT_TRUE(output == expected) << region.fAngle;

        // A quarter turn holds every pixel once.
        for (int32_t y = 0; region.fAngle == 90 && y < region.nWidth; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                const uint8_t* const turned = output.Rows().Row(x) + (region.nWidth - 1 - y) * 4;
                ASSERT_TRUE(std::equal(turned, turned + 4, Photo().Rows().Row(y) + x * 4)) << x << ' ' << y;
            }
        }
    }
}

// The host counts in pixels of its large picture. Rounding brings the crop one pixel past the border.
TEST(EffectsRender, CropOfASmallerBuffer) {
    Studio studio(Photo().Rows(), kInitialProperties, {CropRotateTasks()});
    // Buffer 1 is half as large as the host's picture, which therefore measures 194 by 142 pixels.
    EXPECT_EQ(S_OK, studio.Master().RegisterRatio(1, 0.5f, Photo().Rows()));
    const auto crop = std::make_shared<CCropRotateSetting>();
    // Halving 1, 193 and 141 gives 0.5, 96.5 and 70.5, which round up to 1, 97 and 71. The crop
    // then asks for columns 1 to 97 of a photo whose last column is 96.
    static_cast<CropRegion&>(*crop) = {0, 1, 0, 2 * kWidth - 1, 2 * kHeight - 1};
    HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE), expected = output;
    studio.Master().GetImage(1)->PushTasks({crop, std::make_shared<COutputBufferSetting>(output.Output())},
                                           {});
    EXPECT_EQ(S_OK, studio.Master().RunAllTask(1, {}));
    // Fills 96 columns and leaves the last one of the output open.
    expected.Paste(Photo(), {1, 0, kWidth, kHeight});
    for (int32_t y = 0; y < kHeight; ++y) {
        uint8_t* const last = expected.Rows().Row(y) + (kWidth - 1) * 4;
        // The column past the border repeats the last one of the photo.
        std::copy_n(last - 4, 4, last);
    }
    EXPECT_TRUE(output == expected);
}

TEST(EffectsRender, WhiteBalanceAndSaturation) {
    const auto makeLight = [](int32_t nTemperature, int32_t nTint) {
        const auto light = std::make_shared<CWhiteBalanceSetting>();
        light->nTemperature = nTemperature;
        light->nTint = nTint;
        return light;
    };
    const auto makeSaturation = [](int32_t nSaturation) {
        const auto saturation = std::make_shared<CSaturationSetting>();
        saturation->nSaturation = nSaturation;
        return saturation;
    };
    ExpectSameHoweverItIsCut({makeLight(12000, -20), makeSaturation(40)});
    ExpectSameHoweverItIsCut({makeLight(3500, 50), MakeTone(0, 0, 0, 30), makeSaturation(-40)});
    // Only version 3 has a look of its own here.
    ExpectLooks([&] { return makeLight(12000, 0); }, {{3}, {4, 5, 6, 7, 8, 9}});
    ExpectLooks([&] { return makeSaturation(-50); }, {{3, 4, 5, 6, 7, 8, 9}});
    // A temperature of 1999 or a tint of 301 leaves the photo as it was and the render succeeds,
    // in contrast to the refusal below.
    for (const auto& light : {makeLight(5000, 0), makeLight(1999, 0), makeLight(6000, 301)}) {
        EXPECT_TRUE(Session({light, makeSaturation(0)}).Render() == Photo()) << light->nTemperature;
    }
    EXPECT_TRUE(Session({makeSaturation(101)}).Render() == Photo());

    // Nothing is known of the light that the picture was taken in.
    const auto unknown = makeLight(6000, 0);
    // The wanted temperature and tint are ordinary ones, so it is this zero that makes the render
    // fail.
    unknown->nWhitePointTemperature = 0;
    Studio studio(Photo().Rows(), kInitialProperties, {WhiteBalanceTasks()});
    studio.Push(unknown);
    const HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
    const HostPicture untouched = output;
    EXPECT_EQ(E_INVALIDARG, studio.Render(output));
    EXPECT_TRUE(output == untouched);
}

}  // namespace
}  // namespace pixora
