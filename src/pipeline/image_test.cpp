/*
 * Renders small pictures through the whole engine and compares the bytes with a plain reference
 * that uses no blocks, or with the source where nothing may change. Further tests cover refused
 * calls, failures, cancels, the choice and order of tasks, and memory. A Studio holds the engine
 * with one registered picture; tests push tasks into it, and render into a HostPicture. Mean tasks
 * serve as edits, because a radius makes a pixel depend on its neighbours and their hooks can
 * fail, cancel or record at a chosen block.
 */
#include "pipeline/image.h"

#include <thread>

#include "pipeline/pipeline_testing.h"
#include "platform/clock.h"
#include "runtime/configuration.h"

namespace pixora {
namespace {

using namespace testing;

struct Format {
    PixelFormat format;
    ColorSpace space;
    bool bRowsApart = false;
};

// The radii add up to 15, so a pixel of the result can depend on input 15 pixels away. Blocks that
// bring too small a margin therefore give other bytes at their borders.
TaskList FiveMeans() {
    return {MakeMean(kInPlace3, 3), MakeMean(kInPlace5, 5), MakeMean(kOwnOutput4, 4), MakeMean(kInPlace2, 2),
            MakeMean(kOwnOutput1, 1)};
}

// Means of the whole picture, one after another and without any block.
void RenderNaively(HostPicture& source, const TaskList& tasks, HostPicture& output) {
    const HostRows rows = source.Rows();
    OwnedPixelBuffer picture, result;
    // The stride is exactly four samples for each pixel, which lets the loops below reach the
    // alpha of pixel i at i * 4 + 3.
    CreatePixelBuffer(rows.nWidth, rows.nHeight, rows.nWidth * 4, 16, 65535, picture);
    ReadHostRows(rows, rows.Rect(), picture);
    picture.eColorSpace = rows.eColorSpace;
    g_ROMMRGBColorContext.ColorTransform(picture, ROMMRGB_SPACE);
    // Alpha is widened by hand to the full 16-bit range: 255 * 257 = 65535, and 0 stays 0.
    if (rows.eColorSpace == SRGB_SPACE) {
        for (int32_t i = 0; i < rows.nWidth * rows.nHeight; ++i) picture.pBuffer[i * 4 + 3] *= 257;
    }
    for (const auto& task : tasks) {
        // Mean reads the copy and writes the picture. Working in place would average neighbours
        // that are already averaged.
        CopyPixelBuffer(picture, result);
        Mean(result, result.Rect(), picture, picture.Rect(), static_cast<const MeanSetting&>(*task).nRadius);
    }
    const HostRows to = output.Rows();
    if (to.eColorSpace == SRGB_SPACE) {
        // Undoes the widening exactly: 200 * 257 = 51400, and 51400 >> 8 is 200 again.
        for (int32_t i = 0; i < rows.nWidth * rows.nHeight; ++i) picture.pBuffer[i * 4 + 3] >>= 8;
    }
    g_ROMMRGBColorContext.ColorTransform(picture, to.eColorSpace);
    EXPECT_EQ(S_OK, WriteHostRows(picture, to));
}

TEST(Render, OutputAloneBringsThePictureBack) {
    constexpr int32_t kWidth = 1001, kHeight = 667;
    for (const bool bRowsApart : {false, true}) {
        HostPicture romm(kWidth, kHeight, PF_BGRA64, ROMMRGB_SPACE, bRowsApart, 1), before = romm;
        // The output has the other row layout than the source, so each of the two layouts is read
        // once and written once.
        HostPicture output(kWidth, kHeight, PF_BGRA64, ROMMRGB_SPACE, !bRowsApart);
        Studio studio(romm.Rows());
        EXPECT_EQ(S_OK, studio.Render(output));
        EXPECT_TRUE(output == romm);
        EXPECT_TRUE(romm == before);
    }

    HostPicture srgb(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1), before = srgb;
    Studio studio(srgb.Rows());
    HostPicture same(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
    EXPECT_EQ(S_OK, studio.Render(same));
    EXPECT_TRUE(same == srgb);

    // In these formats the output cannot equal the source byte for byte, so the reference with an
    // empty task list tells what the conversion alone must give.
    for (const Format& f : {Format{PF_BGR24, SRGB_SPACE},
                            {PF_BGRA64, SRGB64_SPACE},
                            {PF_BGRA64, SRGB_SPACE},
                            {PF_BGRA64, ROMMRGB_SPACE}}) {
        HostPicture output(kWidth, kHeight, f.format, f.space, true), expected = output;
        EXPECT_EQ(S_OK, studio.Render(output));
        RenderNaively(srgb, {}, expected);
        EXPECT_TRUE(output == expected) << f.format << ' ' << f.space;
    }
    EXPECT_TRUE(srgb == before);
}

TEST(Render, OpaqueStaysOpaque) {
    HostPicture srgb(5, 5, PF_BGRA32, SRGB_SPACE, false, 1), output(5, 5, PF_BGRA64, SRGB64_SPACE);
    // Column 3 of row 2 is made opaque. Widening by a shift alone would give 65280 and miss the
    // 65535 expected below.
    srgb.Rows().Row(2)[4 * 3 + 3] = 255;
    EXPECT_EQ(S_OK, Studio(srgb.Rows()).Render(output));
    EXPECT_EQ(65535, reinterpret_cast<uint16_t*>(output.Rows().Row(2))[4 * 3 + 3]);
}

// Without the wide working space tasks have 8-bit colours.
TEST(Render, AlphaKeepsItsHighByteInTheNarrowSpace) {
    HostPicture romm(5, 5, PF_BGRA64, ROMMRGB_SPACE, false, 1);
    HostPicture narrow(5, 5, PF_BGRA32, SRGB_SPACE), wide(5, 5, PF_BGRA64, SRGB64_SPACE);
    Studio studio(romm.Rows());
    // A mean of radius 0 changes no pixel, but it puts a task between source and output.
    studio.Push(MakeMean(kInPlace3, 0));
    // This switch is global, so it is set back before the checks; otherwise later tests would run
    // in the narrow space.
    s_lEnableProPhotoRGB = 0;
    EXPECT_EQ(S_OK, studio.Render(narrow));
    EXPECT_EQ(S_OK, studio.Render(wide));
    s_lEnableProPhotoRGB = 1;
    const uint16_t alpha = reinterpret_cast<uint16_t*>(romm.Rows().Row(2))[4 * 3 + 3];
    // The narrow output gets the high byte, for example 0xAB of 0xABCD, while the wide one must
    // still get all 16 bits although the task worked with 8-bit colours.
    EXPECT_EQ(alpha >> 8, narrow.Rows().Row(2)[4 * 3 + 3]);
    EXPECT_EQ(alpha, reinterpret_cast<uint16_t*>(wide.Rows().Row(2))[4 * 3 + 3]);
}

TEST(Render, SameBytesHoweverItIsCut) {
    // UseWorkers changes a setting that outlives the test; this object puts it back when the scope
    // ends, also after a failed check.
    const SwitchesRestored restored;
    const int32_t kWidth = PictureSide(101), kHeight = PictureSide(403);
    const TaskList tasks = FiveMeans();
    HostPicture srgb(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1);
    HostPicture expected(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
    // One reference serves all 48 combinations of workers, blocks, order and caches, since none of
    // them may change a byte.
    RenderNaively(srgb, tasks, expected);

    for (const int32_t workers : {1, 3, 8}) {
        UseWorkers(workers);
        for (const int32_t blocks : {1, 2, 5, 8}) {
            for (const int32_t sbmt : {0, 1}) {
                for (const int32_t caches : {0, 1}) {
                    PropertyBlock properties = kInitialProperties;
                    properties[RUN_SBMT] = sbmt;
                    properties[RUN_CACHE_IMAGE] = properties[RUN_CACHE_DATA] = caches;
                    // Each combination gets a studio of its own, so no render can lean on what an
                    // earlier one has left in it.
                    Studio studio(srgb.Rows(), properties);
                    studio.Image().SetPixelsPerBlock(kWidth * kHeight / blocks);
                    studio.Image().PushTasks(tasks, {});
                    HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
                    EXPECT_EQ(S_OK, studio.Render(output));
                    EXPECT_TRUE(output == expected)
                        << workers << ' ' << blocks << ' ' << sbmt << ' ' << caches;
                }
            }
        }
    }
}

TEST(Render, RegionEqualsTheSameRectangleOfTheWhole) {
    constexpr int32_t kWidth = 97, kHeight = 71;
    HostPicture romm(kWidth, kHeight, PF_BGRA64, ROMMRGB_SPACE, true, 1);
    HostPicture whole(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
    RenderNaively(romm, FiveMeans(), whole);
    Studio studio(romm.Rows());
    studio.Image().PushTasks(FiveMeans(), {});

    // The seed is fixed, so a failure comes back with the same region in the next run.
    std::minstd_rand random(1);
    for (int i = 0; i < 200; ++i) {
        // About one draw in three puts a side on the picture's edge, where margins are cut off;
        // purely random sides would seldom land there.
        const int32_t left = random() % 3 ? random() % kWidth : 0,
                      top = random() % 3 ? random() % kHeight : 0;
        // Adding 1 keeps the region from being empty: with left = 90 the side falls between 91 and
        // 97, the width of the picture.
        const int32_t right = random() % 3 ? left + 1 + random() % (kWidth - left) : kWidth;
        const int32_t bottom = random() % 3 ? top + 1 + random() % (kHeight - top) : kHeight;
        // Every tenth region is a single pixel, starting with the first.
        const MVRECT rect = i % 10 ? MVRECT{left, top, right, bottom} : MVRECT{left, top, left + 1, top + 1};
        // Anything from one pixel for a block up to the whole picture in one.
        studio.Image().SetPixelsPerBlock(1 + random() % (kWidth * kHeight));
        HostPicture output(rect.Width(), rect.Height(), PF_BGRA32, SRGB_SPACE), expected = output;
        // The region is given by width and height, unlike MVRECT, which has right and bottom.
        EXPECT_EQ(S_OK, studio.Render(output, {rect.left, rect.top, rect.Width(), rect.Height(), 0}));
        expected.Paste(whole, rect);
        ASSERT_TRUE(output == expected)
            << rect.left << ' ' << rect.top << ' ' << rect.right << ' ' << rect.bottom;
    }
}

TEST(Render, RefusesBadCalls) {
    constexpr int32_t kWidth = 40, kHeight = 30;
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN(), kInfinity = 1.0f / 0.0f;
    HostPicture srgb(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1);
    // The rows lie apart so that one case below can take away the pointer of a single row.
    HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, true), untouched = output;
    Studio studio(srgb.Rows());
    studio.Push(MakeMean(kInPlace3, 3));

    // One bad call: its region, what it breaks in an otherwise good output setting, and the answer
    // it must get.
    struct Case {
        ROI region;
        std::function<void(COutputBufferSetting&)> spoil;
        HRESULT hr = E_INVALIDARG;
    };
    const auto asIs = [](COutputBufferSetting&) {};
    // The regions are empty, reach over a side, lie wholly outside, overflow when a side is added
    // up, or have a scale that is not usable. The settings have a size that does not match, a
    // stride one byte short (159 for 40 pixels of 4 bytes), an odd stride for 16-bit samples
    // (321), a missing last row, or a format that is not supported.
    const Case cases[] = {
        {{5, 5, -3, 5, 0}, asIs},
        {{5, 5, 5, 0, 0}, asIs},
        {{5, 0, 0, 0, 0}, asIs},
        {{0, 0, kWidth + 2, 5, 0}, asIs},
        {{0, 0, 5, kHeight + 9, 0}, asIs},
        {{-2, 0, 5, 5, 0}, asIs},
        {{-1, 0, 1, 5, 0}, asIs},
        {{kWidth - 3, 0, 5, 5, 0}, asIs},
        {{INT32_MAX, INT32_MIN, 5, 5, 0}, asIs},
        {{5, 5, 5, 5, kNaN}, asIs},
        {{5, 5, 5, 5, kInfinity}, asIs},
        {{5, 5, 20, 20, 1e30f}, asIs},
        {{}, [](auto& o) { --o.nWidth; }},
        {{}, [](auto& o) { --o.nHeight; }},
        {{}, [](auto& o) { o.nStride = kWidth * 4 - 1; }},
        {{}, [](auto& o) { std::tie(o.nStride, o.ePixelFormat) = std::tuple(kWidth * 8 + 1, PF_BGRA64); }},
        {{}, [](auto& o) { o.ppBuffer[kHeight - 1] = nullptr; }},
        {{}, [](auto& o) { o.ePixelFormat = PF_BGR48; }, E_NOTIMPL},
    };
    for (const Case& c : cases) {
        // Each case spoils a new setting, so no damage is carried into the next one.
        const auto setting = std::make_shared<COutputBufferSetting>(output.Output());
        c.spoil(*setting);
        studio.Push(setting);
        EXPECT_EQ(c.hr, studio.Master().RunAllTask(0, c.region)) << &c - cases;
        // A refused call may not have written a single row, not even when only the last row is
        // missing.
        EXPECT_TRUE(output == untouched) << &c - cases;
        // Still the mean and one output: a pushed output setting takes the place of the one
        // before.
        EXPECT_EQ(2u, studio.Tasks().size());
    }
    EXPECT_EQ(E_INVALIDARG, studio.Master().RunAllTask(1, {}));
    PropertyBlock properties = kInitialProperties;
    properties[RUN_OPENCL] = 1;
    studio.Master().ApplyProperty(properties);
    // This region was refused as an argument above, so the OpenCL answer comes first. The render
    // after it succeeds although the property is still set.
    EXPECT_EQ(PIXORA_E_OPENCL, studio.Master().RunAllTask(0, {5, 0, 0, 0, 0}));
    EXPECT_EQ(S_OK, studio.Render(output));
    EXPECT_EQ(1u, studio.Tasks().size());

    CMasterImage& master = studio.Master();
    HostPicture apart(4, 4, PF_BGRA64, ROMMRGB_SPACE, true, 1);
    for (const float ratio : {0.0f, -1.0f, kNaN}) {
        EXPECT_EQ(E_INVALIDARG, master.RegisterRatio(1, ratio, srgb.Rows()));
    }
    EXPECT_EQ(E_INVALIDARG, master.RegisterRatio(1, 1.0f, apart.Rows()));
    // Buffer 0 exists since the studio was made, and an ID cannot be registered twice.
    EXPECT_EQ(E_FAIL, master.RegisterRatio(0, 1.0f, srgb.Rows()));
    // Buffer 1 is unknown, which shows that none of the refused calls above has registered it.
    EXPECT_EQ(E_FAIL, master.UnregisterRatio(1));
}

// Edits, cancels, failures and renders in any order: a finished render is that of a fresh engine.
TEST(Render, NothingHalfDoneLasts) {
    const SwitchesRestored restored;
    constexpr int32_t kWidth = 24, kHeight = 60;
    constexpr TaskID kTasks[] = {kInPlace3, kInPlace5, kOwnOutput4, kInPlace2, kOwnOutput1};
    HostPicture srgb(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1);
    PropertyBlock properties = kInitialProperties;
    properties[RUN_CACHE_IMAGE] = properties[RUN_CACHE_DATA] = 1;
    Studio studio(srgb.Rows(), properties);
    CImage& image = studio.Image();

    std::minstd_rand random(1);
    int finished = 0;
    for (int step = 0; step < 1000; ++step) {
        // Six of the sixteen values change the list or the properties and go on to the next step.
        // The other ten leave the switch and render.
        switch (random() % 16) {
            case 0:
            case 1:
            case 2:
            case 3: {
                // Often a late task with the same margin as before, so that what the caches hold may serve
                const auto mean = MakeMean(kTasks[std::max(random() % 5, random() % 5)], random() % 2);
                mean->bFromData = random() % 2;
                mean->bMerge = random() % 2;
                studio.Push(mean);
                continue;
            }
            case 4:
                image.EraseTask(random() % 3, 1 + random() % 3);
                continue;
            case 5: {
                // The caches and blocks are on in about seven of eight draws, because stale data
                // can only show while something is kept.
                properties[RUN_CACHE_IMAGE] = random() % 8 > 0;
                properties[RUN_CACHE_DATA] = random() % 8 > 0;
                properties[RUN_BLOCK_PROCESSING] = random() % 8 > 0;
                properties[RUN_SBMT] = random() % 2;
                properties[RUN_FORCE_REGEN_EFFECT_DATA] = random() % 2;
                studio.Master().ApplyProperty(properties);
                // A block gets the pixels of 10, 20, 30 or 40 of the 60 rows.
                image.SetPixelsPerBlock(kWidth * (10 + random() % 4 * 10));
                continue;
            }
        }
        const TaskList before = studio.Tasks();
        TaskList spoiled = before;
        // 0 makes a task fail, 1 its data, 2 cancels at some block, and 3 to 5 leave the list as
        // it is. An empty list has no task to spoil.
        const uint32_t kind = before.empty() ? 3 : random() % 6;
        if (kind < 3) {
            auto& task = spoiled[random() % before.size()];
            // The two lists share their settings, so the task is copied first; otherwise the
            // damage would also be in the list that is put back later.
            task = task->DeepCopy();
            auto& mean = static_cast<MeanSetting&>(*task);
            if (kind == 0) mean.hrResult = E_FAIL;
            if (kind == 1) mean.hrData = E_FAIL;
            if (kind == 2) {
                mean.atStart = [&image,
                                block = static_cast<int32_t>(random() % 3)](const SourceInfo& source) {
                    // The cancel comes from another thread, as from a host, and is joined so that
                    // it has surely happened before the task goes on.
                    if (source.nBlockIndex == block) std::thread([&] { image.CancelRunAllTask(); }).join();
                };
            }
            testing::SetTasks(image, spoiled);
        }

        // One render in eight starts at row 7, so that blocks lie elsewhere than those the caches
        // may hold.
        const int32_t top = random() % 8 ? 0 : 7;
        const ROI region{0, top, kWidth, kHeight - top, 0};
        HostPicture output(region.width, region.height, PF_BGRA32, SRGB_SPACE), expected = output;
        const HRESULT hr = studio.Render(output, region);
        EXPECT_EQ(spoiled, studio.Tasks());
        // Only a failing task has to fail the render. A cancel meant for block 2, for instance,
        // never happens if there are just two blocks.
        EXPECT_TRUE(kind || FAILED(hr));
        testing::SetTasks(image, before);
        // A cancel stays in force until this call, so without it all later renders would fail.
        image.StartRunAllTask();
        // A failed render has no picture to compare. What it may have left behind is tested by the
        // steps that follow.
        if (FAILED(hr)) continue;

        ++finished;
        Studio fresh(srgb.Rows());
        TaskList copies;
        // The fresh engine gets its own copies, so it shares no setting with the engine under
        // test.
        for (const auto& task : before) copies.push_back(task->DeepCopy());
        testing::SetTasks(fresh.Image(), copies);
        EXPECT_EQ(S_OK, fresh.Render(expected, region));
        ASSERT_TRUE(output == expected) << "step " << step;
    }
    // Guards the test itself: if nearly all renders failed, the comparison above would prove
    // little.
    EXPECT_GT(finished, 100);
}

TEST(Render, FailureOfTheTopmostBlockIsTheAnswer) {
    HostPicture srgb(20, 80, PF_BGRA32, SRGB_SPACE, false, 1);
    for (const int32_t sbmt : {0, 1}) {
        PropertyBlock properties = kInitialProperties;
        properties[RUN_SBMT] = sbmt;
        Studio studio(srgb.Rows(), properties);
        studio.Image().SetPixelsPerBlock(20 * 12);
        const auto failing = MakeMean(kInPlace3, 0);
        std::atomic<int32_t> finished = 0;
        failing->atStart = [&](const SourceInfo& sourceInfo) {
            // Blocks from the third on fail by an exception, which the render has to turn into
            // E_OUTOFMEMORY.
            if (sourceInfo.nBlockIndex >= 2) throw std::bad_alloc();
            // The lower edge of block 1 is the number of rows that must arrive, however the engine
            // has cut the picture.
            if (sourceInfo.nBlockIndex == 1) finished = sourceInfo.rectOutput.bottom;
        };
        studio.Push(failing);
        HostPicture output(20, 80, PF_BGRA32, SRGB_SPACE), expected = output;
        EXPECT_EQ(E_OUTOFMEMORY, studio.Render(output));
        // Blocks 0 and 1 are delivered in spite of the failure, and the rows below keep what the
        // output held before.
        expected.Paste(srgb, {0, 0, 20, finished});
        EXPECT_TRUE(output == expected) << sbmt;
    }
}

// The task waits until the cancel is through, so a cancel that waited for the render would never end.
TEST(Render, CancelGetsThrough) {
    HostPicture srgb(20, 20, PF_BGRA32, SRGB_SPACE, false, 1);
    HostPicture output(20, 20, PF_BGRA32, SRGB_SPACE), untouched = output;
    Studio studio(srgb.Rows());
    const auto cancelled = MakeMean(kInPlace3, 1), next = MakeMean(kInPlace5, 1);
    cancelled->atStart = [&](const SourceInfo&) {
        std::thread([&] {
            double shortest = 1;  // of a few, because the system may suspend the thread
            for (int i = 0; i < 10; ++i) {
                const double start = platform::Seconds();
                EXPECT_EQ(S_OK, studio.Master().CancelRunAllTask(0));
                shortest = std::min(shortest, platform::Seconds() - start);
            }
            // The task stands still in join() while this is measured, so a short time proves that
            // the cancel does not wait for it.
            EXPECT_LT(shortest, 0.005);
        }).join();
    };
    next->atStart = [](const SourceInfo&) { ADD_FAILURE() << "ran after the cancel"; };
    studio.Image().PushTasks({cancelled, next}, {});
    EXPECT_EQ(E_FAIL, studio.Render(output));
    // Now the first task may not start either: the cancel also stops renders that begin after it.
    cancelled->atStart = next->atStart;
    EXPECT_EQ(E_FAIL, studio.Render(output));
    EXPECT_TRUE(output == untouched);

    // The hooks are removed before the restart, because they would now report a failure for tasks
    // that rightly run.
    cancelled->atStart = next->atStart = {};
    studio.Image().StartRunAllTask();
    EXPECT_EQ(S_OK, studio.Render(output));
}

TEST(Render, TakesTheNearestLowerVersion) {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<MeanTask<true>>(TASK_CAMERA_CORRECT, 3),
        MakeTaskRow<MeanTask<false>>(TASK_CAMERA_CORRECT, 6),
        MakeTaskRow<MeanTask<true>>(TASK_CAMERA_CORRECT, 8),
    };
    const TaskTable table({kRows});
    // Version 7 lies between rows 6 and 8 and takes 6. Version 0 lies below all rows and still
    // gets the lowest one.
    for (const auto& [version, row] : {std::pair{9, 2}, {8, 2}, {7, 1}, {6, 1}, {5, 0}, {0, 0}}) {
        EXPECT_EQ(&kRows[row], table.Find(TASK_CAMERA_CORRECT, version)) << version;
    }

    HostPicture srgb(20, 20, PF_BGRA32, SRGB_SPACE, false, 1), output(20, 20, PF_BGRA32, SRGB_SPACE);
    Studio studio(srgb.Rows());
    studio.Push(MakeMean(TASK_CAMERA_CORRECT, 3));  // no row for it here
    // A task without a row is passed over; it does not fail the render.
    EXPECT_EQ(S_OK, studio.Render(output));
    EXPECT_TRUE(output == srgb);
}

// The camera correction runs before tone from version 7 on, and behind it in older lists.
TEST(Render, TakesTheOrderOfWhatIsLeftInTheList) {
    constexpr TaskRow kCamera[] = {MakeTaskRow<MeanTask<true>>(TASK_CAMERA_CORRECT, 3)};
    HostPicture srgb(8, 8, PF_BGRA32, SRGB_SPACE, false, 1), output(8, 8, PF_BGRA32, SRGB_SPACE);
    Studio studio(srgb.Rows(), kInitialProperties, {kCamera});
    std::vector<TaskID> ran;
    for (const auto& [task, version] :
         {std::pair{TASK_CAMERA_CORRECT, 3}, {TASK_TONE, 3}, {TASK_HSL_COLOR, 8}}) {
        const auto mean = MakeMean(task, 1);
        mean->eEffectVersion = version;
        // The hook runs after the loop has ended, so it keeps its own copy of the ID and refers
        // only to the list outside.
        mean->atStart = [&ran, id = task](const SourceInfo&) { ran.push_back(id); };
        studio.Push(mean);
    }
    EXPECT_EQ(S_OK, studio.Render(output));
    // The HSL task of version 8 makes this a new list, so the camera correction comes first
    // although its own version is 3. The exchange empties the record for the second run.
    EXPECT_EQ((std::vector{TASK_CAMERA_CORRECT, TASK_TONE, TASK_HSL_COLOR}), std::exchange(ran, {}));
    studio.Push(std::make_shared<COutputBufferSetting>(output.Output()));  // first, because each push sorts
    studio.Image().EraseTask(2, 3);
    EXPECT_EQ(S_OK, studio.Master().RunAllTask(0, {}));
    // Without the HSL task the highest version left is 3, so the older order holds. The run has to
    // find this out itself, since no push has sorted the list after the erasure.
    EXPECT_EQ((std::vector{TASK_TONE, TASK_CAMERA_CORRECT}), ran);
}

TEST(Render, MemoryComesBack) {
    const SwitchesRestored restored;
    UseWorkers(2);  // three would get three blocks
    constexpr int32_t kWidth = 400, kHeight = 300, kPixels = kWidth * kHeight;
    // Memory is counted in whole pages of 4096 bytes: 960000 bytes take 235 pages, or 962560
    // bytes.
    const auto pagesOf = [](size_t bytes) { return (bytes + 4095) / 4096 * 4096; };
    HostPicture srgb(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1);
    HostPicture romm(kWidth, kHeight, PF_BGRA64, ROMMRGB_SPACE, false, 1);
    HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE);
    const size_t before = platform::PagesInUse();
    Studio none(romm.Rows());
    // This picture already has the format and space of the working picture, so registering it
    // takes no pages.
    EXPECT_EQ(before, platform::PagesInUse());
    Studio studio(srgb.Rows());
    const size_t registered = platform::PagesInUse();
    // An 8-bit picture costs at most one working copy, at 8 bytes for each pixel.
    EXPECT_LE(registered - before, pagesOf(kPixels * 8));

    // 30001 pixels, just over a quarter of the 120000.
    studio.Image().SetPixelsPerBlock(kPixels / 4 + 1);
    studio.Push(MakeMean(kOwnOutput4, 0));
    // Starts the peak anew, so that it tells of the renders and not of the registering.
    platform::ResetPeakPages();
    for (int i = 0; i < 100; ++i) EXPECT_EQ(S_OK, studio.Render(output));
    EXPECT_EQ(registered, platform::PagesInUse());
    // Each of the two workers may hold one buffer of a quarter of the picture at a time, however
    // many blocks there are.
    EXPECT_LE(platform::PeakPages() - registered, 2 * pagesOf(kPixels / 4 * 8));
}

}  // namespace
}  // namespace pixora
