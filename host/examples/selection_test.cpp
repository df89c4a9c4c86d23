// Selections in whole renders, where an example never goes.
#include "pictures_testing.h"
#include "runtime/performance_center.h"
#include "runtime/task_names.h"
#include "selection_tools.h"

namespace pixora::host {
namespace {

// A square over columns and rows 100 to 199 of a grey photo, which is brightened by one stop.
class SelectedSquare {
public:
    // The second buffer shows the same photo at another width, always in the ratio 4 to 3. The
    // runs stay in pixels of the full photo, whichever buffer is rendered.
    explicit SelectedSquare(int32_t otherWidth = 200)
        : m_full(EvenPicture(400, 300, 10000)),
          m_other(EvenPicture(otherWidth, otherWidth * 3 / 4, 10000)),
          desk(SourceOf(m_full), SourceOf(m_other), Variants().front()) {
        for (int16_t y = 100; y < 200; ++y) runs.push_back({100, y, 100});
    }

    // The entry only points to runs, so a test that alters runs has to send them again.
    void Send(int32_t nFeather = 0, int32_t nExpand = 0, Size size = kFull) {
        const SelectionMaskInfo entry{1,     0,          static_cast<int32_t>(runs.size()), nFeather, nExpand,
                                      false, runs.data()};
        desk[size].Send(RecordOf(MASK_TYPE_SELECTION, entry));
    }
    // The exposure refers to selection 1, so a Send must come before the render; without it Run
    // gives E_INVALIDARG. The call below is qualified because this method hides the free function
    // of the same name.
    void Expose(Size size = kFull) {
        desk[size].task.eEffectVersion = EFFECT_VERSION_6;
        host::Expose(desk[size], {TASK_SELECTION, 1}, 1);
    }
    // Replaces the whole lens setting, so distortions do not add up from call to call.
    void Distort(int32_t nDistortion) {
        desk[kFull].task.lensCorrectSetting = {.nDistortion = nDistortion};
        desk[kFull].Push(TASK_LENS_CORRECT);
    }
    // Hands back the result instead of checking it, for tests that expect a failure.
    HRESULT Run(const HostPicture& output) {
        desk[kFull].Start();
        return desk.Run(kFull, output);
    }

private:
    // Declared first and so destroyed last: the switches are restored once the desk is gone. The
    // pictures likewise come before the desk that is built on them.
    const testing::SwitchesRestored m_restored;
    const HostPicture m_full, m_other;

public:
    Desk desk;
    std::vector<MaskRun> runs;
};

TEST(SelectionRender, BuffersOfAnyRatioShowASolidSquare) {
    for (const int32_t width : {400, 200, 800}) {
        SelectedSquare square(width);
        square.Send(0, 0, kHalf);
        square.Expose(kHalf);
        const HostPicture result = square.desk.Render(kHalf);
        // Columns 100 to 199 of 400 become the second quarter of any width: 50 to 99 of 200, or
        // 200 to 399 of 800. Rows scale alike, and at 800 each run has to fill two rows without a
        // gap.
        const int32_t first = width / 4, end = width / 2;
        const int32_t bottom = width == 200 ? end + 1 : end;  // row 199 is rounded to 100
        for (int32_t y = 0; y < width * 3 / 4; ++y) {
            // The columns on both sides of each vertical edge, tested in every row.
            for (const int32_t x : {first - 1, first, end - 1, end}) {
                const bool bInside = x >= first && x < end && y >= first && y < bottom;
                ASSERT_NEAR(bInside ? 26766 : 10000, GreenAt(result, x, y), 1)
                    << width << ": " << x << ", " << y;
            }
        }
    }
}

TEST(SelectionRender, BlocksAndRegionsHaveNoSeams) {
    for (const int32_t nExpand : {100, 0, -300}) {
        SelectedSquare square;
        square.Send(100, nExpand);
        square.Expose();
        square.desk.Choose({});
        const HostPicture whole = square.desk.Render(kFull);
        // The selection must show at all, or the comparisons below would hold for an untouched
        // picture.
        EXPECT_GT(GreenAt(whole, 150, 150), GreenAt(whole, 95, 150));
        square.desk.Choose({.workers = 8, .blocks = 8, .sideBySide = true});
        EXPECT_TRUE(Same(whole, square.desk.Render(kFull))) << nExpand;
        // Single pixels along a diagonal from (75, 79) to (123, 127), which crosses the top and
        // the left edge of the square. With a feather this wide, each depends on parts of the mask
        // outside the region rendered.
        for (int32_t i = 75; i < 125; i += 3) {
            const MVRECT pixel{i, i + 4, i + 1, i + 5};
            ASSERT_TRUE(Same(CutOut(whole, pixel), square.desk.Render(kFull, pixel))) << nExpand << ": " << i;
        }
    }
}

TEST(SelectionRender, OnlyAChangedSelectionRunsItsTaskAgain) {
    SelectedSquare square;
    Editor& e = square.desk[kFull];
    square.desk.Choose({.imageCache = true, .dataCache = true});
    SetProperty(e.Engine(), PROPERTY_PERFORMANCE, 1);
    square.Expose();
    int32_t nSaturation = 0;
    // Sends the selection, renders, and tells whether the task that makes the exposure's mask ran.
    // An identical selection sent again must not count as a change.
    const auto exposes = [&](int32_t nExpand) {
        square.Send(0, nExpand);
        // A new saturation gives each render something to do, yet leaves a grey photo as it is.
        e.task.saturationSetting.nSaturation = ++nSaturation;
        e.Push(TASK_SATURATION);
        // Column 95 lies five pixels outside the square and is lit only once the selection grows.
        // 20000 separates the plain 10000 from the brightened 26766.
        EXPECT_EQ(nExpand > 0, GreenAt(square.desk.Render(kFull), 95, 150) > 20000);
        std::vector<PerformanceRecord> records;
        g_PerformanceCenter.GetRecords(e.ImageID(), e.BufferID(), records);
        return std::ranges::any_of(records, [](const PerformanceRecord& record) {
            return record.nCategory == PERFORMANCE_TASK_4 && record.name == GetTaskName(TASK_EXPOSURE_MASK);
        });
    };
    EXPECT_TRUE(exposes(0));
    exposes(0);  // leaves the snapshot
    EXPECT_FALSE(exposes(0));
    EXPECT_TRUE(exposes(100));
    SetProperty(e.Engine(), PROPERTY_PERFORMANCE, 0);
}

TEST(SelectionRender, FollowsTheLensWithoutDrifting) {
    SelectedSquare square;
    square.desk.Choose({.imageCache = true, .dataCache = true});
    square.Send();
    square.Expose();
    const HostPicture straight = square.desk.Render(kFull);
    square.Distort(-60);
    const HostPicture first = square.desk.Render(kFull);

    // The expected outline comes from a second route: the tool turns the same runs into a mask and
    // bends it with the same lens. The render has to light exactly the pixels this mask holds.
    const auto tool = square.desk[kFull].SelectionTool();
    const Canvas mask(400, 300);
    const LensCorrectMaskSetting lens{{.nDistortion = -60}};
    Check(tool->SelectionPathToMask(100, square.runs.data(), mask.Buffer(), false));
    Check(tool->CombineSelectionMasks(mask.Buffer(), mask.Buffer(), SELECTION_MASK_LENS_CORRECT, &lens,
                                      mask.Buffer()));
    for (int32_t y = 60; y < 240; ++y) {
        for (int32_t x = 60; x < 240; ++x)
            ASSERT_EQ(mask.samples[400 * y + x] > 0, GreenAt(first, x, y) > 20000) << x << ", " << y;
    }
    // Columns 98 and 101 lie on either side of the square's left edge. The lens must move both by
    // more than 4 pixels, and each must stay on its side of the edge.
    for (const int32_t x : {98, 101}) {
        WarpPoint point{x, 110, -1};
        Check(square.desk.Engine().GetWarppedPointSetting(400, 300, &lens.lensCorrect, 1, &point));
        EXPECT_GT(std::abs(point.nX - x), 4);
        EXPECT_EQ(x > 100, GreenAt(first, point.nX, point.nY) > 20000);
    }

    // Ten other distortions from -73 to 80, none of them -60 or 0. Going back must then give
    // identical pixels, which it would not if each mapping started from the mask already bent by
    // the one before.
    for (int32_t i = 1; i <= 10; ++i) {
        square.Distort(17 * i - 90);
        square.desk.Render(kFull);
    }
    square.Distort(-60);
    EXPECT_TRUE(Same(first, square.desk.Render(kFull)));
    square.Distort(0);
    EXPECT_TRUE(Same(straight, square.desk.Render(kFull)));
}

TEST(SelectionRender, AFailedMappingFailsTheRenderAndIsTriedAgain) {
    SelectedSquare square;
    square.desk.Choose({.imageCache = true, .dataCache = true});
    square.Send();
    square.Expose();
    square.Distort(-60);
    const HostPicture expected = square.desk.Render(kFull), output = square.desk.Output(kFull);
    bool bRefused = true;
    // Allows one more page allocation in each round, and ends with the first round in which none
    // was refused.
    for (int32_t successes = 0; bRefused; ++successes) {
        // Another distortion in between, so that the mask for -60 has to be mapped again under the
        // shortage.
        square.Distort(30);
        square.desk.Render(kFull);
        square.Distort(-60);
        platform::FailPagesAfter(successes);
        const HRESULT hr = square.Run(output);
        bRefused = !platform::FailPagesAfter(-1);
        EXPECT_TRUE(hr == S_OK || hr == E_OUTOFMEMORY) << successes;
        // After a failure the next render, with memory back, must be right: nothing half mapped
        // may stay in the caches.
        ASSERT_TRUE(Same(expected, hr == S_OK ? output : square.desk.Render(kFull))) << successes;
    }
}

TEST(SelectionRender, LivesUntilAllIsCleared) {
    SelectedSquare square;
    Editor& e = square.desk[kFull];
    const HostPicture output = square.desk.Output(kFull);
    square.Expose();
    // The exposure names a selection that has not been sent yet.
    EXPECT_EQ(E_INVALIDARG, square.Run(output));
    // A feather of 101 is out of range, while 100 is accepted in the tests above. Neither failure
    // may touch the output.
    square.Send(101);
    EXPECT_EQ(E_INVALIDARG, square.Run(output));
    EXPECT_TRUE(output == square.desk.Output(kFull));

    square.Send();
    const HostPicture expected = square.desk.Render(kFull);
    // Clearing the tasks keeps the selection: pushing the mask task again, without another Send,
    // restores the picture. Clearing all effect info drops it, and the render fails as at the
    // start.
    e.Call(&IPixora2::Image_ClearTask);
    square.desk.Render(kFull);
    e.Push(TASK_TONE_MASK);
    EXPECT_TRUE(Same(expected, square.desk.Render(kFull)));
    e.Call(&IPixora2::Image_ClearAllEffectInfo);
    EXPECT_EQ(E_INVALIDARG, square.Run(output));
}

TEST(SelectionRender, AClickSelectsTheSameForAPreviewAndTheExport) {
    const std::pair<Sample, Place> things[] = {{kPortrait, {.38, .65}},  // the suit
                                               {kPortrait, {.77, .85}},  // the helmet
                                               {kPortrait, {.44, .24}},  // the face
                                               {kStill, {.36, .5}},      // the cup with its saucer
                                               {kStill, {.2, .6}}};      // the left of the saucer
    for (const auto& [sample, place] : things) {
        const Picture photo = LoadSample(sample, 600), preview = LoadSample(sample, 150);
        std::vector<uint8_t> white(photo.pixels.size(), 255);
        // The tools see the picture, and the engine gets white paper, which shows the selection alone.
        const auto onPaper = [&](const Picture& picture) {
            Source source(picture);
            // The white pixels are as many as the photo has, enough for the smaller preview as
            // well, and outlive each source that points to them.
            std::get<BufferData>(source.given).pBuffer = white.data();
            return source;
        };
        // Both calls start with a fresh engine and the same full photo; only the buffer differs.
        // The result is brought to the preview's size so that the two can be compared pixel by
        // pixel.
        const auto select = [&](const Picture& buffer) {
            const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
            Photo known(*engine, 1, onPaper(photo));
            Editor editor(known, 1, onPaper(buffer));
            const MagicClick click{place.x, place.y, .01, false, 25};
            Expose(editor, SendSurroundings(editor, {&click, 1}), -5);
            return Resized(editor.Render(), preview.width, preview.height);
        };
        const Picture shown = select(preview), exported = select(photo);
        double both = 0, any = 0;
        // One channel of each pixel is enough, as the paper is white.
        for (size_t i = 0; i < shown.pixels.size(); i += 4) {
            both += std::min(shown.pixels[i], exported.pixels[i]) >= 128;
            any += std::max(shown.pixels[i], exported.pixels[i]) >= 128;
        }
        // The pixels selected in both, divided by those selected in either: 970 of 1000 would
        // pass. If neither selects anything, 0 / 0 is not a number and fails too.
        EXPECT_GT(both / any, 0.95) << sample.name << " " << place.x << ", " << place.y;
    }
}

}  // namespace
}  // namespace pixora::host
