/*
 * Renders pictures through the master image and checks when a measurement on the information image
 * is reused, repeated or left out, how large that image is, and that buffers and threads do not
 * disturb each other. The tasks are means whose radius shows in the pixels, so a comparison with a
 * plain render tells which radius was in force. Hooks in the settings count the starts or cancel
 * in the middle of a measurement.
 */
#include "pipeline/master_image.h"

#include <chrono>
#include <thread>

#include "pipeline/pipeline_testing.h"
#include "platform/clock.h"

namespace pixora {
namespace {

using namespace testing;

// Both kinds take their radius from effect data. For kLinked the radius given here is thus only
// the fallback, used when no measurement is at hand.
std::shared_ptr<MeanSetting> MakeInfo(TaskID task, int32_t radius) {
    auto setting = MakeMean(task, radius);
    setting->bInfoTask = task == kInfo;
    setting->bFromData = true;
    return setting;
}

TEST(MasterImage, SizeOfTheInformationImage) {
    struct Case {
        int32_t width, height, infoWidth, infoHeight;
    };
    // The long side is expected to be a quarter of the picture's, but at least 1024 and never more
    // than the picture has: 8000 gives 2000, 4000 gives 1024, 800 stays. The short side follows in
    // proportion, 2000 * 1024 / 3001 = 682, and does not fall below 1.
    for (const Case& c : {Case{8000, 6000, 2000, 1500},
                          {4000, 3000, 1024, 768},
                          {3001, 2000, 1024, 682},
                          {800, 600, 800, 600},
                          {20000, 2, 5000, 1}}) {
        const platform::Pages pages(size_t{8} * c.width * c.height);
        BufferData picture;
        picture.pBuffer = pages.Data<uint8_t>();
        picture.nWidth = c.width;
        picture.nHeight = c.height;
        picture.nStride = c.width * 8;
        picture.ePixelFormat = PF_BGRA64;
        picture.eColorSpace = ROMMRGB_SPACE;
        Studio studio(picture);
        const auto info = MakeInfo(kInfo, 0);
        MVRECT seen;
        info->atStart = [&](const SourceInfo& sourceInfo) { seen = sourceInfo.picture.Rect(); };
        studio.Image().PushTasks({MakeMean(kLinked, 0)}, {info});
        // The small region does not narrow what is measured: the hook must still see the whole
        // information image. No output is pushed, as only that size counts.
        EXPECT_EQ(S_OK, studio.Master().RunAllTask(0, {0, 0, 1, 1, 0}));
        EXPECT_EQ((MVRECT{0, 0, c.infoWidth, c.infoHeight}), seen) << c.width;
    }
}

TEST(MasterImage, InformationReachesTheTaskThatBuildsOnIt) {
    HostPicture srgb(30, 30, PF_BGRA32, SRGB_SPACE, false, 1);
    Studio studio(srgb.Rows());
    const auto renderWith = [&](int32_t own, const std::shared_ptr<MeanSetting>& info) {
        // Without an info setting the list stays as the last call left it, and own is ignored.
        if (info) {
            studio.Image().ClearTask();
            studio.Image().PushTasks({MakeInfo(kLinked, own)}, {info});
        }
        HostPicture output(30, 30, PF_BGRA32, SRGB_SPACE);
        EXPECT_EQ(S_OK, studio.Render(output));
        return output;
    };
    // The reference comes from a studio of its own and from a task without effect data, so no
    // measurement can play a part in it.
    const auto plain = [&](int32_t radius) {
        Studio fresh(srgb.Rows());
        fresh.Push(MakeMean(kInPlace3, radius));
        HostPicture output(30, 30, PF_BGRA32, SRGB_SPACE);
        EXPECT_EQ(S_OK, fresh.Render(output));
        return output;
    };
    HostPicture one = plain(1), two = plain(2), three = plain(3);
    // The linked task has 3 as its own radius, so a picture like that of radius 1 proves that the
    // measured one was used.
    EXPECT_TRUE(renderWith(3, MakeInfo(kInfo, 1)) == one);
    EXPECT_TRUE(renderWith(3, {}) == one);
    EXPECT_TRUE(renderWith(3, MakeInfo(kInfo, 2)) == two);

    // While nothing changes that it depends on, the picture is measured once.
    int measured = 0;
    // The last measurement found 2, so this setting has to be measured once; the second render
    // must do with that result.
    const auto counted = MakeInfo(kInfo, 1);
    counted->atStart = [&](const SourceInfo&) { ++measured; };
    EXPECT_TRUE(renderWith(3, counted) == one);
    EXPECT_TRUE(renderWith(3, {}) == one);
    EXPECT_EQ(1, measured);

    // A measurement that fails leaves nothing behind, and the render goes on without it.
    auto failing = MakeInfo(kInfo, 1);
    // Measure writes radius 1 into its record before it returns the error. A record that was used
    // all the same would give the picture of radius 1 instead of the fallback, 3.
    failing->hrResult = E_FAIL;
    EXPECT_TRUE(renderWith(3, failing) == three);

    // A cancel for another buffer does not reach it.
    const auto undisturbed = MakeInfo(kInfo, 2);
    undisturbed->atStart = [&](const SourceInfo&) { studio.Master().CancelRunAllTask(7); };
    EXPECT_TRUE(renderWith(3, undisturbed) == two);

    // One for its own ends the render.
    const auto cancelled = MakeInfo(kInfo, 1);
    cancelled->atStart = [&](const SourceInfo&) {
        // The join makes sure that the cancel has arrived before the measurement goes on.
        std::thread([&] { studio.Master().CancelRunAllTask(0); }).join();
    };
    studio.Image().ClearTask();
    studio.Image().PushTasks({MakeInfo(kLinked, 3)}, {cancelled});
    // Both hold nothing but guard bytes, so equality afterwards means that the cancelled render
    // wrote no pixel.
    HostPicture output(30, 30, PF_BGRA32, SRGB_SPACE), untouched = output;
    EXPECT_EQ(E_FAIL, studio.Render(output));
    EXPECT_TRUE(output == untouched);
}

TEST(MasterImage, MeasuresAgainOnlyForWhatStandsInFront) {
    HostPicture srgb(30, 30, PF_BGRA32, SRGB_SPACE, false, 1), output(30, 30, PF_BGRA32, SRGB_SPACE);
    constexpr TaskRow kBalance[] = {MakeTaskRow<MeanTask<true>>(TASK_WHITE_BALANCE, 3)};
    Studio studio(srgb.Rows(), kInitialProperties, {kBalance});
    int measured = 0;
    const auto measures = [&](int32_t balance, int32_t tone, ProcessMode mode = PROCESS_NORMAL) {
        // A new object for each call, so a count of 0 shows that the reuse goes by content and not
        // by address.
        const auto info = MakeInfo(kInfo, 1);
        info->eProcessMode = mode;
        info->atStart = [&](const SourceInfo&) { ++measured; };
        studio.Image().ClearTask();
        studio.Image().PushTasks(
            {MakeMean(TASK_WHITE_BALANCE, balance), MakeMean(TASK_TONE, tone), MakeInfo(kLinked, 0)}, {info});
        EXPECT_EQ(S_OK, studio.Render(output));
        return std::exchange(measured, 0);
    };
    // A new tone radius leaves the measurement valid, while a new balance radius or another
    // process mode calls for a new one.
    EXPECT_EQ(1, measures(1, 1));
    EXPECT_EQ(0, measures(1, 1));
    EXPECT_EQ(0, measures(1, 2));
    EXPECT_EQ(1, measures(2, 2));
    EXPECT_EQ(1, measures(2, 2, PROCESS_VIDEO));

    // Nothing is measured for a task that has left the list.
    studio.Push(MakeMean(TASK_WHITE_BALANCE, 3));
    studio.Image().EraseTask(1, 2);
    EXPECT_EQ(S_OK, studio.Render(output));
    EXPECT_EQ(0, measured);
}

TEST(MasterImage, BuffersShareDataOnlyWhereItFits) {
    HostPicture srgb(30, 30, PF_BGRA32, SRGB_SPACE, false, 1);
    Studio studio(srgb.Rows()), plain(srgb.Rows());
    CMasterImage& master = studio.Master();
    EXPECT_EQ(S_OK, master.RegisterRatio(1, 0.5f, srgb.Rows()));
    // Back to buffer 0 at the end, to catch data that buffer 1 left behind. Both buffers have the
    // same pixels, but at ratio 0.5 a radius of 4 becomes 2.
    for (const int32_t buffer : {0, 1, 0}) {
        const auto mean = MakeMean(kInPlace3, 4);
        mean->bFromData = true;
        HostPicture output(30, 30, PF_BGRA32, SRGB_SPACE), expected = output;
        // Studio::Render serves buffer 0 only, so the output is pushed by hand.
        const auto target = std::make_shared<COutputBufferSetting>(output.Output());
        master.GetImage(buffer)->PushTasks({mean, target}, {});
        EXPECT_EQ(S_OK, master.RunAllTask(buffer, {}));
        plain.Push(MakeMean(kInPlace3, buffer ? 2 : 4));
        EXPECT_EQ(S_OK, plain.Render(expected));
        EXPECT_TRUE(output == expected) << buffer;
    }
}

// One thread renders, one cancels, two register, edit and release other pictures of the same engine.
TEST(MasterImage, ManyThreads) {
    const double end = platform::Seconds() + (kSanitized ? 10 : 1);
    HostPicture srgb(60, 80, PF_BGRA32, SRGB_SPACE, false, 1), expected(60, 80, PF_BGRA32, SRGB_SPACE);
    PropertyBlock properties = kInitialProperties;
    properties[RUN_SBMT] = 0;
    properties[RUN_CACHE_IMAGE] = properties[RUN_CACHE_DATA] = 1;
    Studio studio(srgb.Rows(), properties);
    CMasterImage& master = studio.Master();
    // The picture has 4800 pixels, so with 1000 to a block a render takes several blocks.
    studio.Image().SetPixelsPerBlock(1000);
    studio.Image().PushTasks({MakeMean(kInPlace3, 1), MakeMean(kInPlace2, 1), MakeMean(kOwnOutput1, 1)}, {});
    // Rendered before the other threads start, so nothing can disturb the reference.
    EXPECT_EQ(S_OK, studio.Render(expected));

    std::atomic<bool> bStop{false};
    // Plays the engine object's lock, which must keep renders and registrations apart. Cancels,
    // pushes and property changes run without it on purpose.
    std::mutex engineLock;
    std::vector<std::thread> threads;
    threads.emplace_back([&] {
        // About as often as a render takes; a cancel that is never far away would let none finish.
        for (std::minstd_rand random(1); !bStop;) {
            std::this_thread::sleep_for(std::chrono::microseconds(random() % (kSanitized ? 20'000 : 2000)));
            EXPECT_EQ(S_OK, master.CancelRunAllTask(0));
        }
    });
    for (int i = 0; i < 2; ++i) {
        threads.emplace_back([&, i] {
            while (!bStop) {
                {
                    std::lock_guard lock(engineLock);
                    EXPECT_EQ(S_OK, master.RegisterRatio(1 + i, 0.5f, srgb.Rows()));
                }
                // This pointer outlives the unregistering below, so the image is closed while
                // somebody still holds it.
                const auto image = master.GetImage(1 + i);
                image->PushTasks({MakeMean(kInPlace3, 1)}, {});
                master.ApplyProperty(properties);
                std::lock_guard lock(engineLock);
                EXPECT_EQ(S_OK, master.UnregisterRatio(1 + i));
            }
        });
    }
    int finished = 0, cancelled = 0;
    while (platform::Seconds() < end) {
        HostPicture output(60, 80, PF_BGRA32, SRGB_SPACE);
        std::lock_guard lock(engineLock);
        studio.Image().StartRunAllTask();
        if (FAILED(studio.Render(output))) {
            ++cancelled;
            continue;
        }
        ++finished;
        // Caches are on, so this also catches wrong data that a cancelled render left for the next
        // one.
        EXPECT_TRUE(output == expected);
    }
    bStop = true;
    for (std::thread& thread : threads) thread.join();
    // Were one of the two counts 0, the run would have shown nothing about that case.
    EXPECT_GT(finished, 0);
    EXPECT_GT(cancelled, 0);
}

}  // namespace
}  // namespace pixora
