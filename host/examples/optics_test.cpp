// Lens, vignettes and grain in whole renders, where an example never goes.
#include <climits>
#include <thread>

#include "pictures_testing.h"

namespace pixora::host {
namespace {

using Change = std::function<void(TrTaskInfo&)>;

// A desk with pictures in the working space.
struct Studio {
    explicit Studio(const HostPicture& picture) : Studio(picture, picture) {}
    Studio(const HostPicture& fullSize, const HostPicture& halfSize)
        : full(fullSize), half(halfSize), desk(SourceOf(full), SourceOf(half), Variants().front()) {}

    // Clears the whole task first, so no value of an earlier push slips into this one. The version
    // goes in before change() runs, which lets a caller replace it, as PushCropAndVignette does.
    void Push(TaskID id, const Change& change, Size size = kFull) {
        Editor& editor = desk[size];
        editor.task = {};
        editor.task.eEffectVersion = EFFECT_VERSION_8;
        change(editor.task);
        editor.Push(id);
    }
    void PushLens(const LensCorrectRecord& lens) {
        Push(TASK_LENS_CORRECT, [&](auto& t) { t.lensCorrectSetting = lens; });
    }
    void PushGrain(double amount, MaskRef mask, Size size = kFull) {
        Push(TASK_GRAIN, [&](auto& t) { t.grainSetting = {.dAmount = amount, .mask = mask}; }, size);
    }
    // A crop without width pushes no crop task, so {} leaves the vignette to follow the whole
    // picture. The fields are angle, left, top, width and height: {0, 31, 17, 201, 163} ends at
    // column 232 and row 180.
    void PushCropAndVignette(const CropRegion& crop, int32_t version = EFFECT_VERSION_8) {
        if (crop.nWidth) Push(TASK_CROP_ROTATE, [&](auto& t) { t.cropRotateSetting = {crop}; });
        Push(TASK_POST_VIGNETTE, [&](auto& t) {
            t.eEffectVersion = version;
            t.vignetteSetting = {-70, 40, 60, -20};
        });
    }
    HRESULT Run(const HostPicture& output, const ROI& region = {}) {
        OutputBufferSetting record;
        output.Output().WriteRecord(record);
        desk[kFull].Start();
        return desk[kFull].Run(record, region);
    }

    // Declared first, so it is destroyed last, once the desk is gone. The pictures come before the
    // desk as well, since the desk is built from them.
    const testing::SwitchesRestored restored;
    const HostPicture full, half;
    Desk desk;
};

const LensCorrectRecord kAllStages{50, 40, -25, 100, -100, {.distortion = {-0.08, 0.02}}};

TEST(Optics, QueriesAnswerWhileBlocksRunSideBySide) {
    Studio studio(Noise(301, 277));
    IPixora2& engine = studio.desk.Engine();
    // Declared after the studio, so its destructor asks the thread to stop and joins it while the
    // engine still exists. The loop tests at its end, so the queries are made however quickly the
    // renders finish.
    const std::jthread asker([&](std::stop_token stop) {
        do {
            const LensCorrectRecord barrel{.nDistortion = 50};
            CropRect crop;
            // Made afresh in each round, because the query writes its answer over the point: (300,
            // 200) with radius 20 comes back as (297, 199) with radius 22.
            WarpPoint point{300, 200, 20};
            ASSERT_EQ(S_OK, engine.GetCropRegion(400, 300, &barrel, &crop));
            ASSERT_EQ(std::tuple(30, 23, 339, 253), std::tie(crop.x, crop.y, crop.width, crop.height));
            ASSERT_EQ(S_OK, engine.GetWarppedPointSetting(400, 300, &kAllStages, 1, &point));
            ASSERT_EQ(std::tuple(297, 199, 22), std::tie(point.nX, point.nY, point.nRadius));
        } while (!stop.stop_requested());
    });
    for (const LensCorrectRecord& lens : {kAllStages, {0, 100, 100}, {-400}}) {
        studio.PushLens(lens);
        studio.desk.Choose({});
        const HostPicture expected = studio.desk.Render(kFull);
        studio.desk.Choose({.workers = 8, .blocks = 8, .sideBySide = true});
        EXPECT_TRUE(Same(expected, studio.desk.Render(kFull))) << lens.nDistortion;
    }
}

// Only at this size do the sliders move red and blue beyond the margin that green needs.
TEST(Optics, BlocksAndRegionsOfALargePictureHaveRoomForFringes) {
    const int32_t width = testing::PictureSide(6000), height = testing::PictureSide(4000);
    HostPicture picture(width, height, PF_BGRA64, ROMMRGB_SPACE);
    for (int32_t y = 0; y < height; ++y) {
        uint16_t* const row = PixelOf(picture, 0, y);
        // The cast keeps the low 16 bits, so the values wrap and change steeply: the same channel
        // of two neighbours is 4 * 911 = 3644 apart, modulo 65536. On an even picture, a fringe
        // that lacks its source pixels could go unnoticed.
        for (int32_t i = 0; i < 4 * width; ++i) row[i] = static_cast<uint16_t>(i * 911 + y * 2741);
    }
    Studio studio(picture, Noise(8, 8));
    for (const int32_t amount : {100, -100}) {
        studio.PushLens({.nChromaticRed = amount, .nChromaticBlue = amount});
        studio.desk.Choose({.workers = 8, .blocks = 8});
        const HostPicture whole = studio.desk.Render(kFull);
        // A single pixel, and a strip of full width with 20 rows on either side of height / 8.
        // With a height of 4000 that is rows 480 to 519, as right and bottom are exclusive.
        for (const MVRECT& part : {MVRECT{width / 6, height / 2, width / 6 + 1, height / 2 + 1},
                                   {0, height / 8 - 20, width, height / 8 + 20}}) {
            // The part is rendered without the blocks of the whole, so a lack of margin in either
            // one shows as a difference.
            studio.desk.Choose({});
            EXPECT_TRUE(Same(CutOut(whole, part), studio.desk.Render(kFull, part))) << Text(part);
        }
    }
}

TEST(Optics, BadQueriesWriteNothing) {
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    const LensCorrectRecord infinite{.params2 = {.vignetting = {INFINITY}}};
    const struct {
        int32_t nWidth, nHeight;
        const LensCorrectRecord* pLens;
        HRESULT hr;
    } kCases[] = {{400, 300, nullptr, E_POINTER},
                  {0, 300, &kAllStages, E_INVALIDARG},
                  {400, (1 << 20) + 1, &kAllStages, E_INVALIDARG},
                  {400, 300, &infinite, E_INVALIDARG}};
    // 77 marks what a refused query has to leave alone; the last line reads the three marks back.
    CropRect crop{.x = 77};
    WarpPoint point{77, 77}, wild{77, 77, -1, NAN};
    for (const auto& [width, height, pLens, hr] : kCases) {
        EXPECT_EQ(hr, engine->GetCropRegion(width, height, pLens, &crop));
        EXPECT_EQ(hr, engine->GetWarppedPointSetting(width, height, pLens, 1, &point));
    }
    EXPECT_EQ(E_POINTER, engine->GetCropRegion(400, 300, &kAllStages, nullptr));
    EXPECT_EQ(E_POINTER, engine->GetWarppedPointSetting(400, 300, &kAllStages, 1, nullptr));
    EXPECT_EQ(E_INVALIDARG, engine->GetWarppedPointSetting(400, 300, &kAllStages, 2, &point));
    EXPECT_EQ(E_INVALIDARG, engine->GetWarppedPointSetting(400, 300, &kAllStages, 0, &wild));
    EXPECT_EQ(std::tuple(77, 77, 77), std::tie(crop.x, point.nX, wild.nX));
}

TEST(Optics, WildNumbersAndTinyPicturesRender) {
    std::vector<LensCorrectRecord> lenses{
        kAllStages,
        {.params1 = {.distortion = {1e300}, .chromaticRed = {-1e300}, .vignetting = {1e300}}},
        {.params1 = {.distortion = {0.1, 0, 0, 1, 0}}, .params2 = {.distortion = {0.1, 0, 0, 1, 0}}},
        {.params1 = {-1, 1, {0.1}}},
        {.params1 = {0, 0, {0.1}}}};
    // Puts both ends of int32_t into each of the first five fields in turn, which adds 10 lenses
    // to the 5 above.
    for (const int32_t end : {INT_MIN, INT_MAX}) {
        lenses.insert(lenses.end(), {{end}, {0, end}, {0, 0, end}, {0, 0, 0, end}, {0, 0, 0, 0, end}});
    }
    for (const auto& [width, height] : {std::pair{1, 1}, {3, 3}, {1, 50}, {8000, 5}, {90, 70}}) {
        Studio studio(Noise(width, height));
        IPixora2& engine = studio.desk.Engine();
        Editor& editor = studio.desk[kFull];
        studio.PushGrain(1e300,
                         editor.Send(MASK_TYPE_BRUSH, BrushMaskInfo{}, {{0, INT_MAX, INT_MIN, 5, 9, 100}}));
        studio.Push(TASK_VIGNETTE, [](auto& t) { t.vignetteSetting = {100, 0, 100, -100, 0}; });
        studio.PushCropAndVignette({});
        for (const LensCorrectRecord& lens : lenses) {
            studio.PushLens(lens);
            studio.desk.Render(kFull);
            CropRect crop;
            ASSERT_EQ(S_OK, engine.GetCropRegion(width, height, &lens, &crop));
            // However wild the lens, the crop holds at least one pixel and stays within the
            // picture. For the picture of 1 by 1 that leaves {0, 0, 1, 1} as the only answer.
            EXPECT_TRUE(
                crop.width > 0 && crop.height > 0 &&
                Contains({0, 0, width, height}, {crop.x, crop.y, crop.x + crop.width, crop.y + crop.height}));
            for (WarpPoint point :
                 {WarpPoint{INT_MIN, INT_MAX, INT_MAX}, {1, 1, INT_MIN}, {0, 0, -1, 3e38f, 3e38f}}) {
                // nY & 1 gives 1, 1 and 0 for the three points, so both settings of the fourth
                // argument get their turn.
                EXPECT_EQ(S_OK, engine.GetWarppedPointSetting(width, height, &lens, point.nY & 1, &point));
            }
        }
    }
}

TEST(Optics, AVignetteOutOfRangeLeavesThePicture) {
    Studio studio(Noise(60, 40));
    for (const VignetteSetting& setting :
         {VignetteSetting{101}, {INT_MIN}, {50, 101}, {50, 50, -1}, {50, 50, 50, INT_MAX}}) {
        for (const TaskID id : {TASK_VIGNETTE, TASK_POST_VIGNETTE})
            studio.Push(id, [&](auto& t) { t.vignetteSetting = setting; });
        EXPECT_TRUE(Same(studio.full, studio.desk.Render(kFull)));
    }
    // The mode counts too. The post vignette still has the last setting of the loop, whose
    // roundness is out of range, so it leaves no trace here either.
    studio.Push(TASK_VIGNETTE, [](auto& t) { t.vignetteSetting = {.nAmount = 50, .nMode = 2}; });
    EXPECT_TRUE(Same(studio.full, studio.desk.Render(kFull)));
}

TEST(Optics, TheVignetteOfACropIsThatOfTheCutPhoto) {
    const HostPicture photo = Noise(260, 200), cut = CutOut(photo, {31, 17, 232, 180});
    for (const int32_t version : {EFFECT_VERSION_3, EFFECT_VERSION_6}) {
        Studio cropped(photo), plain(cut);
        cropped.PushCropAndVignette({0, 31, 17, 201, 163}, version);
        plain.PushCropAndVignette({}, version);
        for (const PixelFormat format : {PF_BGR24, PF_BGRA32, PF_BGRA64}) {
            // Both runs start from equal buffers. Comparing with the untouched one as well keeps
            // two runs that write nothing from passing as equal.
            const HostPicture untouched(201, 163, format, format == PF_BGRA64 ? SRGB64_SPACE : SRGB_SPACE);
            const HostPicture a = untouched, b = untouched;
            ASSERT_EQ(S_OK, cropped.Run(a));
            ASSERT_EQ(S_OK, plain.Run(b));
            EXPECT_TRUE(a == b && a != untouched) << "version " << version << ", format " << format;
        }
    }
}

TEST(Optics, TheVignetteOfACropRefusesWhatLiesOutside) {
    Studio studio(Noise(100, 80));
    const HostPicture untouched(20, 20, PF_BGRA32, SRGB_SPACE), output = untouched;
    studio.PushCropAndVignette({0, 30, 20, 40, 40});
    // The crop covers columns 30 to 69 and rows 20 to 59, and regions are counted on the whole
    // photo. Each of these sticks out by 2 pixels on one side: left, top, right and bottom. For
    // the third, 52 + 20 = 72 goes past 70.
    for (const auto& [x, y] : {std::pair{28, 30}, {40, 18}, {52, 30}, {40, 42}}) {
        EXPECT_EQ(E_INVALIDARG, studio.Run(output, {x, y, 20, 20})) << x << ", " << y;
    }
    // This region lies within the crop, but the crop itself runs far past the photo's 100 columns,
    // and the run is where that is refused.
    studio.PushCropAndVignette({0, 30, 20, INT_MAX / 2, 40});
    EXPECT_EQ(E_INVALIDARG, studio.Run(output, {40, 30, 20, 20}));
    EXPECT_TRUE(output == untouched);

    // The output is still waiting.
    studio.PushCropAndVignette({0, 30, 20, 40, 40});
    // Only the run is called, without handing over a buffer again, so the refused runs must have
    // left the output in place. This region lies wholly within the crop.
    studio.desk[kFull].Call(&IPixora2::Image_RunAllTask, ROI{40, 30, 20, 20});
    EXPECT_FALSE(output == untouched);
}

TEST(Optics, ADraggedAmountRunsNoTaskInFront) {
    for (const TaskID dragged : {TASK_VIGNETTE, TASK_LENS_CORRECT}) {
        Studio studio(Noise(90, 70));
        studio.desk.Choose({.imageCache = true});
        studio.Push(TASK_NOISE, [](auto& t) {
            t.eEffectVersion = EFFECT_VERSION_3;
            t.noiseSetting.nLAmount = 50;
        });
        const auto drag = [&](int32_t amount) {
            studio.Push(dragged, [&](auto& t) {
                t.vignetteSetting.nAmount = t.lensCorrectSetting.nDistortion = amount;
            });
            return studio.desk.Render(kFull);
        };
        // The caches need two changes to see what is being dragged. The 40 after the expected
        // render makes the second 30 a change again rather than a repeat.
        drag(10);
        drag(20);
        const HostPicture expected = drag(30);
        drag(40);

        // Whatever started from the source again would show this.
        std::fill_n(PixelOf(studio.full, 0, 35), 4 * 90, 0);
        EXPECT_TRUE(Same(expected, drag(30))) << dragged;
        // Without the cache the render has to start from the source with its cleared row. That the
        // result differs proves the row would have shown above.
        studio.desk.Choose({});
        EXPECT_FALSE(expected == drag(30));
    }
}

TEST(Optics, MasksFollowTheLensAndReturn) {
    const auto shown = [](Studio& studio, const BrushPointInfo& dab, const GradientInfo& gradient) {
        Editor& e = studio.desk[kFull];
        const MaskRef brush = e.Send(MASK_TYPE_BRUSH, BrushMaskInfo{}, {dab}),
                      fade = e.Send(MASK_TYPE_GRADIENT, gradient);
        studio.Push(TASK_TONE_MASK, [&](auto& t) {
            AddMask(t.toneMaskSetting, brush, {.dExposure = 1});
            AddMask(t.toneMaskSetting, fade, {.dExposure = -1});
        });
        return studio.desk.Render(kFull);
    };
    // The grey of what lies outside, so that the lens shows only in the masks and in alpha
    HostPicture grey = EvenPicture(400, 300, 32768);
    for (int32_t i = 0; i < 400 * 300; ++i) PixelOf(grey, i % 400, i / 400)[3] = 65535;
    Studio studio(grey), moved(grey);
    studio.desk.Choose({.imageCache = true, .dataCache = true});
    const HostPicture asSent = shown(studio, {0, 300, 200, 20, 20, 100}, {0, 300, 200, 50, 30});

    const LensCorrectRecord lens{.nDistortion = 50};
    WarpPoint arrow{300, 200, -1, 50, 30};
    // Only the length and angle of the answer are used below. The places are written out: (300,
    // 200) is 100 and 50 from the centre, which shrink to 84 and 42 and give (284, 192), while the
    // radius goes from 20 to 17.
    Check(studio.desk.Engine().GetWarppedPointSetting(400, 300, &lens, 1, &arrow));
    studio.PushLens(lens);
    EXPECT_TRUE(Same(shown(moved, {0, 284, 192, 17, 17, 100}, {0, 284, 192, arrow.fLength, arrow.fAngle}),
                     studio.desk.Render(kFull)));
    // An empty record takes the lens away. With both caches on, masks kept in their warped form
    // would show here.
    studio.PushLens({});
    EXPECT_TRUE(Same(asSent, studio.desk.Render(kFull)));
}

TEST(Optics, GrainIsTheSameWhicheverBufferRendersFirst) {
    HostPicture full = EvenPicture(400, 300, 30000);
    PixelOf(full, 123, 45)[0] = 2000;
    for (const Size first : {kFull, kHalf}) {
        Studio studio(full, EvenPicture(200, 150, 30000));
        for (const Size size : {first, first == kFull ? kHalf : kFull}) {
            studio.PushGrain(50, studio.desk[size].Send(MASK_TYPE_BRUSH, BrushMaskInfo{}), size);
            const HostPicture result = studio.desk.Render(size);
            if (size == kHalf) {
                EXPECT_NEAR(26930, PixelOf(result, 100, 75)[1], 2);
                continue;
            }
            EXPECT_NEAR(28077, PixelOf(result, 0, 0)[0], 2);
            EXPECT_NEAR(23934, PixelOf(result, 200, 150)[1], 2);
            EXPECT_NEAR(32236, PixelOf(result, 123, 45)[2], 2);
            EXPECT_NEAR(3045, PixelOf(result, 123, 45)[0], 2);
        }
    }
}

TEST(Optics, NoGrainWhereTheMaskIsEmpty) {
    Studio studio(EvenPicture(90, 70, 30000));
    std::vector<uint8_t> plane(90 * 70);
    std::fill_n(plane.begin(), 45, 255);
    studio.PushGrain(1e300, studio.desk[kFull].SendRaw(plane));
    const HostPicture result = studio.desk.Render(kFull);
    // Column 45 is the first beyond the mask and 44 the last within it, so a mask shifted by one
    // pixel would be noticed. The huge amount makes a small leak visible.
    EXPECT_TRUE(Same(CutOut(studio.full, {45, 0, 90, 70}), CutOut(result, {45, 0, 90, 70})));
    EXPECT_NE(30000, *PixelOf(result, 44, 0));
}

TEST(Optics, AfterEachRefusedAllocationTheNextRenderIsRight) {
    const auto edit = [](Studio& studio) {
        studio.PushLens(kAllStages);
        studio.Push(TASK_VIGNETTE, [](auto& t) { t.vignetteSetting.nAmount = 80; });
        studio.PushGrain(50, studio.desk[kFull].Send(MASK_TYPE_BRUSH, BrushMaskInfo{}));
        studio.PushCropAndVignette({});
    };
    Studio fresh(Noise(90, 70));
    edit(fresh);
    const HostPicture expected = fresh.desk.Render(kFull);
    // The loop has no end of its own: each round lets one more allocation pass, until the render
    // needs no more than that.
    for (int successes = 0;; ++successes) {
        Studio studio(fresh.full);
        edit(studio);
        const HostPicture output = studio.desk.Output(kFull);
        platform::FailPagesAfter(successes);
        const HRESULT hr = studio.Run(output);
        // Lifts the limit, which the renders below depend on, and answers whether the run got by
        // without a refusal.
        if (platform::FailPagesAfter(-1)) break;
        EXPECT_EQ(E_OUTOFMEMORY, hr) << successes;
        EXPECT_TRUE(Same(studio.desk.Output(kFull), output)) << successes;
        EXPECT_TRUE(Same(expected, studio.desk.Render(kFull))) << successes;
    }
}

}  // namespace
}  // namespace pixora::host
