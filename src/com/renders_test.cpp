// Renders at the edges of what a host may ask: of the picture, of its previews, and of memory.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <functional>
#include <random>

#include "com/selection_testing.h"
#include "platform/pages.h"
#include "runtime/configuration.h"
#include "runtime/memory_testing.h"

namespace pixora {
namespace {

using testing::HostPixels;

// The generator starts from its default seed, so pictures of the same size are equal in every
// test. Noise also lets a shift by a single pixel show.
HostPixels Noise(int32_t width, int32_t height) {
    HostPixels picture(width, height);
    std::ranges::generate(picture.pixels, std::minstd_rand());
    return picture;
}

// An engine with one buffer of a picture.
class Session {
public:
    // The engine is already made when the body runs, since members are initialized first.
    explicit Session(const BufferData& buffer, float fRatio = 1.0f) {
        EXPECT_EQ(S_OK, engine->SetImage(0, &buffer, 1.0f));
        EXPECT_EQ(S_OK, engine->RegisterImageRatio(0, 0, fRatio, &buffer));
    }

    // Settings stay in edits from one push to the next; the task ID tells which of them this push
    // is about.
    void Push(TaskID task) {
        edits.eTaskID = task;
        EXPECT_EQ(S_OK, engine->Image_PushTask(0, 0, &edits));
    }
    void PushOutput(HostPixels& output) {
        // Only the output setting is copied, so the other edits survive. It points into the pixels
        // of output, which must live until the run is over.
        edits.outputBufferSetting = output.OutputTask().outputBufferSetting;
        Push(TASK_OUTPUT_BUFFER);
    }
    HRESULT Run(const ROI& region = {}) { return engine->Image_RunAllTask(0, 0, region); }
    HRESULT Render(HostPixels& output, const ROI& region = {}) {
        PushOutput(output);
        return Run(region);
    }

    // Makes it the only edit, and answers it in pixels of the buffer.
    ROI Crop(const CropRegion& crop) {
        // Clearing the list first puts the crop at index 0, where it is read back below.
        EXPECT_EQ(S_OK, engine->Image_ClearTask(0, 0));
        edits.cropRotateSetting = {crop};
        Push(TASK_CROP_ROTATE);
        TrTaskInfo scaled;
        // The engine answers the crop in the scale of the buffer: with a ratio of 1/6, a width of
        // 6000 comes back as 1000.
        EXPECT_EQ(S_OK, engine->Image_GetTask(0, 0, 0, &scaled));
        const CropRegion& r = scaled.cropRotateSetting;
        return {r.nLeft, r.nTop, r.nWidth, r.nHeight, r.fAngle};
    }
    HRESULT RenderCrop(const CropRegion& crop) {
        // The output takes its size from the scaled crop, because a render of the whole list
        // delivers just the cropped part.
        const ROI size = Crop(crop);
        HostPixels output(size.width, size.height);
        return Render(output);
    }

    bool OutputWaits() {
        TrTaskInfo task;
        // E_FAIL marks the index past the last task and ends the walk.
        for (uint32_t i = 0; engine->Image_GetTask(0, 0, i, &task) != E_FAIL; ++i) {
            if (task.eTaskID == TASK_OUTPUT_BUFFER) return true;
        }
        return false;
    }

    const testing::EnginePtr engine = testing::MakeEngine();
    TrTaskInfo edits;
};

bool ShowsPartOf(const HostPixels& whole, int32_t x, int32_t y, const HostPixels& part) {
    for (int32_t row = 0; row < part.nHeight; ++row) {
        // The full stride of the part is compared, so its rows must have no padding. The factor 4
        // below turns x into bytes.
        const uint8_t* const first = part.pBuffer + row * part.nStride;
        if (!std::equal(first, first + part.nStride, whole.pBuffer + (y + row) * whole.nStride + 4 * x))
            return false;
    }
    return true;
}

TEST(Renders, ABufferWithoutPixelsRegistersButDoesNotRender) {
    for (const ColorSpace space : {SRGB64_SPACE, ROMMRGB_SPACE}) {
        // The description is complete, with 8 pixels of 8 bytes in a stride of 64, and only the
        // pixel pointer is missing. The constructor of Session expects the registration to succeed
        // all the same.
        BufferData empty{{}, {8, 8, 64, 16, 65535, PF_BGRA64, space}};
        Session session(empty);
        HostPixels output(8, 8);
        EXPECT_EQ(E_INVALIDARG, session.Render(output));
        EXPECT_EQ(E_INVALIDARG, session.Render(output, {0, 2, 8, 4}));
    }
}

TEST(Renders, WhatCannotFinishIsRefusedBeforeTheOutputIsUsedUp) {
    const HostPixels photo = Noise(7, 16);
    Session session(photo);
    HostPixels output(7, 16), corner(2, 2);
    session.edits.outputBufferSetting = output.OutputTask().outputBufferSetting;
    // The push accepts this value; the run has to refuse it, and before it takes the output off
    // the list.
    session.edits.outputBufferSetting.eColorSpace = static_cast<ColorSpace>(5);
    session.Push(TASK_OUTPUT_BUFFER);
    EXPECT_EQ(E_INVALIDARG, session.Run());
    EXPECT_TRUE(session.OutputWaits());

    // Turned by 180 degrees, a crop runs left and up from its corner. This one covers the rows 17
    // and 16, while the picture ends at row 15.
    session.Crop({180, 6, 17, 2, 2});
    EXPECT_EQ(E_INVALIDARG, session.Render(corner));
    EXPECT_TRUE(session.OutputWaits());
}

TEST(Renders, ARegionOnePixelPastTheBorderIsClipped) {
    const HostPixels photo = Noise(20, 10);
    Session session(photo);
    // Each region has a corner and a size, each expected rectangle has its four borders. The first
    // region runs from -1 to 5 and from -1 to 4, which leaves 5 x 4 pixels.
    const std::pair<ROI, MVRECT> cases[] = {
        {{-1, -1, 6, 5}, {0, 0, 5, 4}}, {{15, 7, 6, 4}, {15, 7, 20, 10}}, {{0, 0, 21, 11}, {0, 0, 20, 10}}};
    for (const auto& [region, clipped] : cases) {
        // The output has the clipped size, not the one asked for.
        HostPixels output(clipped.Width(), clipped.Height());
        EXPECT_EQ(S_OK, session.Render(output, region));
        EXPECT_TRUE(ShowsPartOf(photo, clipped.left, clipped.top, output));
    }
}

TEST(Renders, ATurnedRegionMayBeHigherThanThePicture) {
    const HostPixels photo = Noise(90, 60);
    Session session(photo);
    // At 90 degrees the crop starts in the lower left corner, and its width of 60 runs along the
    // height of the photo. The result is the whole photo, turned to 60 x 90.
    session.Crop({90, 0, 59, 60, 90});
    HostPixels whole(60, 90);
    ASSERT_EQ(S_OK, session.Render(whole));
    // Heights of 90 and 70 exceed the 60 rows of the photo, so a check that ignores the angle
    // would refuse them. Both regions start at the corner of the crop, hence the comparison at 0,
    // 0.
    for (const ROI& region : {ROI{0, 59, 60, 90, 90}, {0, 59, 30, 70, 90}}) {
        HostPixels part(region.width, region.height);
        EXPECT_EQ(S_OK, session.Render(part, region));
        EXPECT_TRUE(ShowsPartOf(whole, 0, 0, part));
    }
}

TEST(Renders, CropsOfAPhotoFitItsPreview) {
    // A photo of 6000 x 4000 at this ratio would have 666.67 rows, and the preview has only 666. A
    // crop of full height must fit nevertheless.
    const HostPixels preview(1000, 666);
    Session session(preview, 1000.0f / 6000);
    for (const CropRegion& crop :
         {CropRegion{90, 0, 3999, 4000, 6000}, {180, 5999, 3999, 6000, 4000}, {20, 589, 1413, 4130, 2753}}) {
        EXPECT_EQ(S_OK, session.RenderCrop(crop)) << crop.fAngle;
    }
    // This crop ends at 6060, 60 pixels past the photo and 10 past the preview, which is more than
    // rounding can explain.
    EXPECT_EQ(E_INVALIDARG, session.RenderCrop({0, 60, 0, 6000, 4000}));
}

TEST(Renders, EveryCropOfAPictureFitsBuffersThatWereRoundedOrCut) {
    // The fixed seed makes a failure repeatable, and the message below names the picture and crop.
    std::minstd_rand random(1);
    const auto below = [&](int32_t end) { return static_cast<int32_t>(random() % end); };
    int32_t nValid = 0;
    for (int picture = 0; picture < 60; ++picture) {
        const HostPixels photo(20 + below(20), 20 + below(20));
        // The ratio lies between 0.10 and 2.09. Adding 0.5 before the cast rounds the size of the
        // preview, adding 0 cuts it.
        const float fRatio = static_cast<float>(10 + below(200)) / 100, rounding = below(2) ? 0.5f : 0.0f;
        const HostPixels scaled(static_cast<int32_t>(photo.nWidth * fRatio + rounding),
                                static_cast<int32_t>(photo.nHeight * fRatio + rounding));
        Session full(photo), preview(scaled, fRatio);
        for (int i = 0; i < 300; ++i) {
            // Half of the angles are quarter turns, the others any whole degree. The corner ranges
            // from -2 to one past the size, so some crops are invalid on purpose.
            const CropRegion crop{static_cast<float>(below(2) ? 90 * below(4) : below(360)),
                                  below(photo.nWidth + 4) - 2, below(photo.nHeight + 4) - 2, 1 + below(20),
                                  1 + below(20)};
            // The full picture decides whether a crop is valid, and the preview must then accept
            // it too. The reverse is not asked.
            const HRESULT hr = full.RenderCrop(crop);
            ASSERT_TRUE(hr == S_OK || hr == E_INVALIDARG);
            if (hr != S_OK) continue;
            ++nValid;
            ASSERT_EQ(S_OK, preview.RenderCrop(crop)) << "picture " << picture << ", crop " << i;
        }
    }
    // Out of 18000 tries, enough must be valid for the test to mean something.
    EXPECT_GT(nValid, 3000);
}

// A bit of everything that makes tables, planes or information.
void PushEdits(Session& session) {
    TrTaskInfo& edits = session.edits;
    edits.whiteBalanceSetting.nWhitePointTemperature = 5000;
    edits.whiteBalanceSetting.nTemperature = 6000;
    edits.toneSetting.dExposure = 0.5;
    edits.toneSetting.nContrast = 30;
    edits.levelRGBSetting = {3, {{0, 64, 255}, {0, 80, 255}}};
    edits.toneCurveRGBSetting.nLights = 30;
    edits.saturationSetting.nSaturation = 20;
    edits.sharpnessSetting.nAmount = edits.sharpnessSetting.nMask = 50;
    edits.sharpnessSetting.fRadius = edits.sharpnessSetting.fInfoRadius = 3;
    // The crop of 16 x 12 sets the size of the outputs in the test that uses these edits.
    edits.cropRotateSetting = {{5, 2, 4, 16, 12}};
    for (const TaskID task : {TASK_WHITE_BALANCE, TASK_TONE, TASK_LEVEL_RGB, TASK_TONE_CURVE_RGB,
                              TASK_SATURATION, TASK_SHARPNESS, TASK_CROP_ROTATE})
        session.Push(task);
}

TEST(Renders, AfterAnyRefusedAllocationTheNextOneIsRight) {
    const HostPixels photo = Noise(24, 20);
    HostPixels expected(16, 12);
    Session undisturbed(photo);
    PushEdits(undisturbed);
    ASSERT_EQ(S_OK, undisturbed.Render(expected));

    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        Session session(photo);
        const int32_t bOn = 1;
        // With the caches on, an entry left half made by the refused run would spoil the second
        // render.
        session.engine->ConfigProperty(PROPERTY_ALL_CACHES, sizeof(bOn), &bOn);
        PushEdits(session);
        HostPixels first(16, 12), next(16, 12);
        session.PushOutput(first);
        // Only the run meets the refusal; the pushes before it and the render after it have their
        // memory.
        const HRESULT hr = refusal.During([&] { return session.Run(); });
        // A refusal may go unnoticed if the engine can do without that memory, but then the
        // picture has to be right.
        EXPECT_TRUE(FAILED(hr) || first.pixels == expected.pixels);
        EXPECT_EQ(S_OK, session.Render(next));
        EXPECT_TRUE(next.pixels == expected.pixels);
    });
}

TEST(Renders, AnEditWithoutMemoryWasNeverPushed) {
    const HostPixels photo = Noise(40, 30);
    // The result is returned rather than checked, because a refused push is one of the expected
    // outcomes.
    const auto push = [](Session& session, TaskID task) {
        // A second spot would cover more.
        session.edits.spotSetting = {
            .nSrcX = 10, .nSrcY = 10, .nDstX = 25, .nDstY = 15, .nRadius = 6, .nOpacity = 50};
        session.edits.liquifySetting.nWarpMaskID = 3;
        session.edits.eTaskID = task;
        return session.engine->Image_PushTask(0, 0, &session.edits);
    };
    for (const TaskID task : {TASK_SPOT_REMOVE, TASK_LIQUIFY}) {
        // With bAgain a failed push is repeated and has to look like a single one. Without it, the
        // picture has to look as if nothing had been pushed.
        for (const bool bAgain : {true, false}) {
            HostPixels expected(40, 30);
            Session undisturbed(photo);
            if (bAgain) push(undisturbed, task);
            ASSERT_EQ(S_OK, undisturbed.Render(expected));
            testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
                Session session(photo);
                const HRESULT hr = refusal.During([&] { return push(session, task); });
                if (FAILED(hr) && bAgain) {
                    EXPECT_EQ(S_OK, push(session, task));
                }
                HostPixels result(40, 30);
                EXPECT_EQ(S_OK, session.Render(result));
                // The second case allows for a push that succeeded despite the refusal: the edit
                // is then rightly there, while the expected picture has none.
                EXPECT_TRUE(result.pixels == expected.pixels || (SUCCEEDED(hr) && !bAgain));
            });
        }
    }
}

TEST(Renders, EffectDataIsMadeAnewForAnotherWorkingSpace) {
    const HostPixels photo = Noise(24, 20);
    Session used(photo), fresh(photo);
    HostPixels output(24, 20), expected(24, 20);
    for (Session* session : {&used, &fresh}) {
        session->edits.toneSetting.nContrast = 50;
        session->Push(TASK_TONE);
    }
    // This render makes the effect data for the first working space. The other session renders
    // only after the switch, so it cannot hold old data.
    EXPECT_EQ(S_OK, used.Render(output));
    s_lEnableProPhotoRGB = 0;
    EXPECT_EQ(S_OK, used.Render(output));
    EXPECT_EQ(S_OK, fresh.Render(expected));
    // The switch is shared by the whole process, so it goes back before later tests run. The
    // checks above are EXPECTs, which do not leave the test early.
    s_lEnableProPhotoRGB = 1;
    EXPECT_TRUE(output.pixels == expected.pixels);
}

#ifndef __SANITIZE_ADDRESS__
TEST(Renders, PagesAreKeptUntilTheLastPictureGoes) {
    HostPixels photo(64, 64), output(64, 64);
    Session first(photo), second(photo);
    ASSERT_EQ(S_OK, first.Render(output));
    first.engine->ReleaseAllImage();
    // The second session has not rendered, but its picture is still open, and that is enough to
    // keep the pages of the first.
    EXPECT_GT(platform::KeptPages(), 0u);
    second.engine->ReleaseAllImage();
    EXPECT_EQ(0u, platform::KeptPages());
}

// Companions have pages of their own, which the engine cannot count.
TEST(Renders, NothingKeepsTheMemoryOfAClosedPicture) {
    constexpr int32_t kWidth = 4000, kHeight = 3000;
    // At 4 bytes a pixel the photo takes 48 MB, so keeping even one buffer of this size would
    // break the limit of 15 below.
    const HostPixels photo(kWidth, kHeight);
    HostPixels output(kWidth, kHeight);
    // x counts bytes up to 11999, so x / 6000 is 0 in the left half and 1 in the right: a dark and
    // a lighter field with one edge.
    const testing::Sheet picture(kWidth, kHeight, [](int32_t x, int32_t) { return x / 6000 * 99; }, 0, 3);
    const testing::Sheet mask(kWidth, kHeight, 255);
    const testing::EnginePtr pEngine = testing::MakeEngine();
    ISelectionTool& tool = testing::SelectionToolOf(pEngine);
    // The sessions end inside their functions, so they are closed before memory is measured. The
    // engine behind the tool stays open, so its calls have to give back their memory themselves.
    const std::pair<const char*, std::function<void()>> kUses[] = {
        {"a render", [&] { EXPECT_EQ(S_OK, Session(photo).Render(output)); }},
        {"HDR",
         [&] {
             Session session(photo);
             session.edits.hdrSetting.nHdrParam1 = 50;
             session.Push(TASK_HDR);
             EXPECT_EQ(S_OK, session.Render(output));
         }},
        {"post-processing", [&] { EXPECT_EQ(S_OK, tool.PostProcessing_Op4(&picture, &mask, &mask)); }},
        {"a selection",
         [&] { EXPECT_EQ(S_OK, tool.MagicSelection_Begin(&picture) | tool.MagicSelection_End()); }},
    };
    const auto residentMB = [] {
        int64_t nPages = 0, nResident = 0;
        std::ifstream("/proc/self/statm") >> nPages >> nResident;
        // The second number in statm counts resident pages. With 4096 bytes each, 2560 pages give
        // 10 MB.
        return nResident * 4096 >> 20;
    };
    for (const auto& [szUse, use] : kUses) {
        // Measured anew before each use, so that what an earlier one left is not charged to the
        // next.
        const int64_t before = residentMB();
        use();
        EXPECT_LT(residentMB() - before, 15) << szUse;
    }
}
#endif

}  // namespace
}  // namespace pixora
