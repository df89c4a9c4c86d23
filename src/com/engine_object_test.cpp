/*
 * Drives the engine through its host interface and compares result codes, task lists and output
 * bytes. The fixture gives each of its tests a new engine; Register puts a picture and its buffer
 * under identifier 1, and Render pushes an output task to that buffer before running its list, so
 * the pixels land in memory the test can compare. An image must be set before a buffer can be
 * registered under it, and both identifiers must be free before Register is called again. The
 * earlier tests work on one thread, while later ones cancel, release, fork or exit during work on
 * a buffer.
 */
#include "com/engine_object.h"

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <limits>
#include <thread>

#include "com/selection_testing.h"
#include "pipeline/master_image.h"
#include "runtime/memory_testing.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {
namespace {

using testing::HostPixels;

// Fills in just the identifier and the version; a test then sets the fields it needs, and the
// others keep the defaults of TrTaskInfo.
TrTaskInfo Task(TaskID eTaskID, int32_t nVersion = EFFECT_VERSION_LATEST) {
    TrTaskInfo info;
    info.eTaskID = eTaskID;
    info.eEffectVersion = nVersion;
    return info;
}

// GoogleTest constructs the fixture anew for each test, so images, lists and a pending cancel do
// not carry over from one test to the next. The helpers work on image 1 and buffer 1.
class EngineObject : public ::testing::Test {
protected:
    // The output task has to be in the list before the run, since it tells the engine where to
    // write. The default region is all zeros, which renders the whole picture. The answer is that
    // of the run alone; a refused push is reported by the expectation.
    HRESULT Render(HostPixels& output, const ROI& region = {}) {
        const TrTaskInfo info = output.OutputTask();
        EXPECT_EQ(m_pEngine->Image_PushTask(1, 1, &info), S_OK);
        return m_pEngine->Image_RunAllTask(1, 1, region);
    }
    // Both identifiers must be free, otherwise the assertions fail. ASSERT_EQ returns from this
    // helper only, so the calling test goes on after a failure here.
    void Register(const BufferData& picture) {
        ASSERT_EQ(m_pEngine->SetImage(1, &picture, 1.0f), S_OK);
        ASSERT_EQ(m_pEngine->RegisterImageRatio(1, 1, 1.0f, &picture), S_OK);
    }

    // The identifiers of the tasks in the list of a buffer.
    std::vector<TaskID> BufferTasks() {
        std::vector<TaskID> tasks;
        TrTaskInfo info;
        // The number of tasks read so far is the next index, so the loop ends at the first index
        // the engine refuses. Reading takes nothing out of the list.
        while (m_pEngine->Image_GetTask(1, 1, static_cast<uint32_t>(tasks.size()), &info) == S_OK)
            tasks.push_back(info.eTaskID);
        return tasks;
    }

    const testing::EnginePtr m_pEngine = testing::MakeEngine();
};

// ---- Pictures ----

TEST_F(EngineObject, IdentifiersAreTakenUntilTheyAreReleased) {
    HostPixels first(8, 6, 10), second(8, 6, 20), output(8, 6);
    Register(first);
    // A taken image identifier and a taken buffer identifier are refused with different codes. The
    // render below shows that neither refusal replaced the first pixels.
    EXPECT_EQ(m_pEngine->SetImage(1, &second, 1.0f), E_INVALIDARG);
    EXPECT_EQ(m_pEngine->RegisterImageRatio(1, 1, 1.0f, &second), E_FAIL);
    EXPECT_EQ(Render(output), S_OK);
    EXPECT_EQ(output.pixels, first.pixels);

    // Only the buffer is exchanged here; the image is still the one set from the first picture.
    // That the output then equals the second one shows that the render takes its pixels from the
    // buffer.
    EXPECT_EQ(m_pEngine->UnregisterImageRatio(1, 1), S_OK);
    EXPECT_EQ(m_pEngine->RegisterImageRatio(1, 1, 1.0f, &second), S_OK);
    EXPECT_EQ(Render(output), S_OK);
    EXPECT_EQ(output.pixels, second.pixels);

    // Releasing the image frees its buffer identifier too, or Register could not take both again.
    EXPECT_EQ(m_pEngine->ReleaseImage(1), S_OK);
    Register(first);
    EXPECT_EQ(m_pEngine->ReleaseAllImage(), S_OK);
    // With no image left the call still succeeds, so a host may repeat it.
    EXPECT_EQ(m_pEngine->ReleaseAllImage(), S_OK);
    Register(first);
}

TEST_F(EngineObject, ABufferThatCannotBeMadeIsNotRegistered) {
    HostPixels picture(8, 6);
    ASSERT_EQ(m_pEngine->SetImage(1, &picture, 1.0f), S_OK);
    BufferData unsupported = picture;  // the working space takes 16-bit samples only
    unsupported.eColorSpace = ROMMRGB_SPACE;
    EXPECT_EQ(m_pEngine->RegisterImageRatio(1, 1, 1.0f, &unsupported), E_NOTIMPL);
    // The refused registration must leave no half-made buffer behind: its identifier is unknown to
    // the task calls, and the next line can still take it.
    EXPECT_EQ(m_pEngine->Image_ClearTask(1, 1), E_INVALIDARG);
    EXPECT_EQ(m_pEngine->RegisterImageRatio(1, 1, 1.0f, &picture), S_OK);
}

TEST_F(EngineObject, PixelsMayComeWithTheBuffer) {
    HostPixels picture(8, 6, 10), output(8, 6);
    // Copies the description of the picture but not its pixels, so the image is known by its size
    // and format alone.
    BufferData later = picture;
    later.pBuffer = nullptr;
    ASSERT_EQ(m_pEngine->SetImage(1, &later, 1.0f), S_OK);
    ASSERT_EQ(m_pEngine->RegisterImageRatio(1, 1, 1.0f, &picture), S_OK);
    EXPECT_EQ(Render(output), S_OK);

    TrTaskInfo light = Task(TASK_LIGHT);  // measures the picture that was set
    light.toneSetting.nFillLight = 20;
    EXPECT_EQ(m_pEngine->Image_PushTask(1, 1, &light), S_OK);
    // The buffer has pixels, but the light task needs those of the image, whose pointer is null.
    // The push is accepted all the same, and the failure shows only in the render.
    EXPECT_TRUE(FAILED(Render(output)));

    // Without any pixels there is nothing to render.
    later.ePixelFormat = PF_BGRA64;
    later.eColorSpace = ROMMRGB_SPACE;
    // 8 pixels of 4 samples with 2 bytes each make 64 bytes a row.
    later.nStride = 64;
    ASSERT_EQ(m_pEngine->UnregisterImageRatio(1, 1), S_OK);
    // A buffer in the working space is accepted with a null pointer, so a host learns of it from
    // the render and not from the registration.
    ASSERT_EQ(m_pEngine->RegisterImageRatio(1, 1, 1.0f, &later), S_OK);
    EXPECT_TRUE(FAILED(Render(output)));
}

TEST_F(EngineObject, UnknownIdentifiersAreRefused) {
    HostPixels picture(8, 6);
    Register(picture);
    TrTaskInfo info = Task(TASK_CLARITY);
    // An unknown image, an unknown buffer of a known image, and negative values for both. The task
    // and run calls answer all three alike.
    for (const auto& [lImageID, lBufferID] : {std::pair(2, 1), {1, 2}, {-1, -1}}) {
        const HRESULT answers[] = {
            m_pEngine->Image_StartRunAllTask(lImageID, lBufferID),
            m_pEngine->Image_RunAllTask(lImageID, lBufferID, {}),
            m_pEngine->Image_CancelRunAllTask(lImageID, lBufferID),
            m_pEngine->Image_PushTask(lImageID, lBufferID, &info),
            m_pEngine->Image_PopTask(lImageID, lBufferID, &info),
            m_pEngine->Image_EraseTask(lImageID, lBufferID, 0, 1),
            m_pEngine->Image_ClearTask(lImageID, lBufferID),
            m_pEngine->Image_GetTask(lImageID, lBufferID, 0, &info),
        };
        EXPECT_THAT(answers, ::testing::Each(E_INVALIDARG)) << lImageID << ' ' << lBufferID;
    }
    EXPECT_EQ(m_pEngine->RegisterImageRatio(2, 1, 1.0f, &picture), E_INVALIDARG);
    EXPECT_EQ(m_pEngine->UnregisterImageRatio(2, 1), E_INVALIDARG);
    // Here the image is known and just the buffer is not, which this call tells apart by E_FAIL.
    EXPECT_EQ(m_pEngine->UnregisterImageRatio(1, 2), E_FAIL);
    EXPECT_EQ(m_pEngine->ReleaseImage(2), E_INVALIDARG);
}

// ---- Tasks ----

TEST_F(EngineObject, TheListOfABuffer) {
    HostPixels picture(8, 6);
    Register(picture);
    TrTaskInfo answer;
    // A value set beforehand shows whether the call writes: taking from an empty list answers S_OK
    // and leaves the structure untouched, so S_OK alone does not mean that a task was returned.
    answer.eTaskID = TASK_HDR;
    EXPECT_EQ(m_pEngine->Image_PopTask(1, 1, &answer), S_OK);
    EXPECT_EQ(answer.eTaskID, TASK_HDR) << "there was nothing to answer";

    TrTaskInfo tone = Task(TASK_TONE);
    tone.toneSetting.nFillLight = 20;
    tone.toneSetting.nContrast = 5;
    // One tone task is split by its settings into three entries. The second, equal push adds none:
    // the list holds 3 and not 6.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(m_pEngine->Image_PushTask(1, 1, &tone), S_OK);
    EXPECT_THAT(BufferTasks(), ::testing::UnorderedElementsAre(TASK_LIGHT, TASK_EXPOSURE_MASK, TASK_TONE));

    const TrTaskInfo unknown = Task(static_cast<TaskID>(1000));
    // The list of a buffer accepts an unknown identifier with S_OK and drops it, whereas PushTask
    // refuses it with E_INVALIDARG.
    EXPECT_EQ(m_pEngine->Image_PushTask(1, 1, &unknown), S_OK);
    EXPECT_EQ(BufferTasks().size(), 3u);

    // The two numbers are a first index and an end that is not included. From 1 to 1 is empty, and
    // 4 lies past the end of a list of 3; both answer S_OK and erase nothing.
    EXPECT_EQ(m_pEngine->Image_EraseTask(1, 1, 1, 1), S_OK);
    EXPECT_EQ(m_pEngine->Image_EraseTask(1, 1, 1, 4), S_OK);
    EXPECT_EQ(BufferTasks().size(), 3u);
    // Read from the list instead of written out, because the order of the three entries is not
    // fixed above. Erasing from 0 to 2 must leave exactly this one.
    const TaskID eLast = BufferTasks()[2];
    EXPECT_EQ(m_pEngine->Image_EraseTask(1, 1, 0, 2), S_OK);
    EXPECT_THAT(BufferTasks(), ::testing::ElementsAre(eLast));
    EXPECT_EQ(m_pEngine->Image_ClearTask(1, 1), S_OK);
    EXPECT_THAT(BufferTasks(), ::testing::IsEmpty());

    EXPECT_EQ(m_pEngine->Image_PopTask(1, 1, nullptr), E_POINTER);
    EXPECT_EQ(m_pEngine->Image_GetTask(1, 1, 0, nullptr), E_POINTER);
}

TEST_F(EngineObject, TheListWithoutAPicture) {
    TrTaskInfo tone = Task(TASK_TONE, EFFECT_VERSION_7);
    tone.toneSetting.dExposure = 0.5;
    tone.toneSetting.nContrast = 5;
    // Unlike the list of a buffer, this one keeps equal pushes: two pushes of two entries each
    // give indices 0 to 3.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(m_pEngine->PushTask(&tone), S_OK);

    TrTaskInfo answer;
    for (const auto& [nIndex, eTaskID] :
         {std::pair(0, TASK_EXPOSURE_MASK), {1, TASK_TONE}, {2, TASK_EXPOSURE_MASK}, {3, TASK_TONE}}) {
        EXPECT_EQ(m_pEngine->GetTask(nIndex, &answer), S_OK);
        EXPECT_EQ(answer.eTaskID, eTaskID) << nIndex;
    }
    // The structure still holds the entry at index 3. It was pushed as version 7 and comes back as
    // version 6, with its settings unchanged.
    EXPECT_EQ(answer.eEffectVersion, EFFECT_VERSION_6);
    EXPECT_EQ(answer.toneSetting.nContrast, 5);
    EXPECT_EQ(answer.toneSetting.dExposure, 0.5);
    EXPECT_EQ(m_pEngine->GetTask(4, &answer), E_FAIL);

    const TrTaskInfo unknown = Task(static_cast<TaskID>(1000));
    EXPECT_EQ(m_pEngine->PushTask(&unknown), E_INVALIDARG);
    // An empty range, and one that ends at 5 in a list of 4, answer S_FALSE here and erase
    // nothing; the list of a buffer answers S_OK to the like.
    EXPECT_EQ(m_pEngine->EraseTask(1, 1), S_FALSE);
    EXPECT_EQ(m_pEngine->EraseTask(1, 5), S_FALSE);
    // Leaves tone, exposure mask, tone. The pop below then leaves two entries, so index 2 is past
    // the end.
    EXPECT_EQ(m_pEngine->EraseTask(0, 1), S_OK);
    EXPECT_EQ(m_pEngine->PopTask(&answer), S_OK);
    EXPECT_EQ(answer.eTaskID, TASK_TONE);
    EXPECT_EQ(m_pEngine->GetTask(2, &answer), E_FAIL);
    EXPECT_EQ(m_pEngine->ClearTask(), S_OK);
    EXPECT_EQ(m_pEngine->PopTask(&answer), S_OK);
    EXPECT_EQ(m_pEngine->PopTask(nullptr), E_POINTER);
    EXPECT_EQ(m_pEngine->GetTask(0, nullptr), E_POINTER);
}

// A host may read the tables of all tasks that it has taken out of the list. Equal ones are kept once, since
// many hosts push and read back the same edits for each render.
TEST_F(EngineObject, TablesOutliveTheirTask) {
    HostPixels picture(8, 6);
    Register(picture);
    // The first and the last table are equal and the middle one differs, so the test sees both the
    // sharing and the keeping apart.
    const std::vector<int32_t> tables[] = {{0, 3, 1, 2}, {3, 2, 1, 0}, {0, 3, 1, 2}};
    TrTaskInfo own[3], buffers[3];
    for (int i = 0; i < 3; ++i) {
        // This copy is destroyed at the end of each round. The pointers read after the loop can
        // therefore be valid only if the engine keeps tables of its own.
        const std::vector<int32_t> sent = tables[i];
        TrTaskInfo curve = Task(TASK_TONE_CURVE_RGB);
        curve.toneCurveRGBSetting.bManual = 1;
        curve.toneCurveRGBSetting.nManualBoundary = 3;
        curve.toneCurveRGBSetting.nManualCount = 4;
        curve.toneCurveRGBSetting.pnManualMappingTable = sent.data();
        EXPECT_EQ(m_pEngine->PushTask(&curve), S_OK);
        EXPECT_EQ(m_pEngine->Image_PushTask(1, 1, &curve), S_OK);
        EXPECT_EQ(m_pEngine->PopTask(&own[i]), S_OK);
        EXPECT_EQ(m_pEngine->Image_PopTask(1, 1, &buffers[i]), S_OK);
    }
    const auto tableOf = [](const TrTaskInfo& info) { return info.toneCurveRGBSetting.pnManualMappingTable; };
    for (const TrTaskInfo* infos : {own, buffers}) {
        // All three are read after the last pop, so a later task must not have overwritten the
        // table of an earlier one.
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(std::vector(tableOf(infos[i]), tableOf(infos[i]) + 4), tables[i]);
        // Compares the addresses, not the contents: equal tables must be one and the same block.
        EXPECT_EQ(tableOf(infos[0]), tableOf(infos[2]));
    }
}

TEST_F(EngineObject, ATaskThatCannotBeTakenOutStaysInTheList) {
    const HostPixels picture(8, 6);
    Register(picture);
    const std::vector<int32_t> table{0, 3, 1, 2};
    TrTaskInfo curve = Task(TASK_TONE_CURVE_RGB);
    curve.toneCurveRGBSetting.bManual = 1;
    curve.toneCurveRGBSetting.nManualBoundary = 3;
    curve.toneCurveRGBSetting.nManualCount = 4;
    curve.toneCurveRGBSetting.pnManualMappingTable = table.data();
    const std::function<HRESULT(TrTaskInfo*)> kPops[] = {
        [&](TrTaskInfo* pInfo) { return m_pEngine->PopTask(pInfo); },
        [&](TrTaskInfo* pInfo) { return m_pEngine->Image_PopTask(1, 1, pInfo); }};
    for (const auto& pop : kPops) {
        // The pushes stand outside During, so that only the pop runs under refusal.
        testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
            m_pEngine->PushTask(&curve);
            m_pEngine->Image_PushTask(1, 1, &curve);
            TrTaskInfo info;
            if (FAILED(refusal.During([&] { return pop(&info); }))) {
                // An empty list would answer S_OK as well, so this line alone does not prove that
                // the task stayed. The identifier checked below does.
                EXPECT_EQ(pop(&info), S_OK);
            }
            EXPECT_EQ(info.eTaskID, TASK_TONE_CURVE_RGB);
        });
    }
}

// ---- Renders ----

TEST_F(EngineObject, BadRegionsLeaveTheOutputAlone) {
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    HostPixels picture(8, 6, 10), output(8, 6, 99);
    Register(picture);
    // Besides angles that are not finite, these are negative or half-empty sizes, an offset
    // without a size, and rectangles that leave the 8 by 6 picture. Adding the width 8 to
    // INT32_MAX would overflow 32 bits, so the bounds have to be checked without such a sum.
    for (const ROI& region : {ROI{0, 0, 0, 0, kNaN},
                              {0, 0, 8, 6, kInfinity},
                              {0, 0, -1, 6},
                              {0, 0, 8, 0},
                              {1, 0, 0, 0},
                              {0, 0, 10, 6},
                              {8, 0, 1, 1},
                              {INT32_MAX, 0, 8, 6},
                              {INT32_MIN, 0, 8, 6}}) {
        EXPECT_EQ(Render(output, region), E_INVALIDARG)
            << region.x << ' ' << region.width << ' ' << region.angle;
    }
    // The output was filled with 99, so a single byte written by a refused render would show.
    EXPECT_EQ(output.pixels, HostPixels(8, 6, 99).pixels);
    EXPECT_EQ(Render(output), S_OK);
    EXPECT_EQ(output.pixels, picture.pixels);
}

TEST_F(EngineObject, ACancelHoldsUntilTheNextStart) {
    // Large enough that a render takes a while, which makes it likely that the cancel meets one at
    // work.
    HostPixels picture(3000, 2000, 10), output(3000, 2000);
    Register(picture);
    std::atomic<int> nRenders = 0;
    std::thread renders([&] {
        while (Render(output) == S_OK) ++nRenders;
    });
    while (nRenders == 0) std::this_thread::yield();
    // The thread leaves its loop only when a render is refused, so a cancel that got lost between
    // two renders would leave the join waiting for ever.
    EXPECT_EQ(m_pEngine->Image_CancelRunAllTask(1, 1), S_OK);  // while the picture renders again
    renders.join();

    // The cancel outlasts the render it stopped and refuses new ones too, until
    // Image_StartRunAllTask lifts it.
    EXPECT_EQ(Render(output), E_FAIL);
    EXPECT_EQ(m_pEngine->Image_StartRunAllTask(1, 1), S_OK);
    EXPECT_EQ(Render(output), S_OK);
}

// In the working space the engine reads them where they are.
TEST_F(EngineObject, PixelsAreTheHostsOnceTheyAreUnregistered) {
    constexpr int32_t kWidth = 3000, kHeight = 2000;
    std::vector<uint16_t> pixels(4 * kWidth * kHeight);
    // A row takes 8 * 3000 = 24000 bytes, for 4 samples of 16 bits a pixel.
    const BufferData picture{{reinterpret_cast<uint8_t*>(pixels.data())},
                             {kWidth, kHeight, 8 * kWidth, 16, 65535, PF_BGRA64, ROMMRGB_SPACE}};
    HostPixels output(kWidth, kHeight);
    const TrTaskInfo write = output.OutputTask();
    for (const bool bWholeImage : {false, true}) {
        // The previous round left zeros in the pixels.
        std::ranges::fill(pixels, 10000);
        Register(picture);
        ASSERT_EQ(Render(output), S_OK);
        const std::vector<uint8_t> expected = output.pixels;
        std::atomic<int> nRenders = 0;
        std::thread renders([&] {
            // Calls the engine directly instead of Render, whose expectation would report the
            // refused push that normally ends this loop.
            while (m_pEngine->Image_PushTask(1, 1, &write) == S_OK &&
                   m_pEngine->Image_RunAllTask(1, 1, {}) == S_OK)
                ++nRenders;
        });
        while (nRenders == 0) std::this_thread::yield();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));  // it renders again
        if (!bWholeImage) m_pEngine->UnregisterImageRatio(1, 1);
        if (bWholeImage) m_pEngine->ReleaseImage(1);
        // The host may overwrite its memory as soon as the call above returns, so that call has to
        // wait for a running render. If it did not, zeros would reach the output and the
        // comparison below would fail.
        std::fill(pixels.rbegin(), pixels.rend(), 0);  // the last to be read first
        renders.join();
        // EXPECT_TRUE keeps a failure from printing two whole pictures.
        EXPECT_TRUE(output.pixels == expected) << bWholeImage;
        // After the first round the image is still set and must go before Register can take the
        // identifier again. After the second it is already gone, so the answer is not checked.
        m_pEngine->ReleaseImage(1);
    }
}

TEST_F(EngineObject, WhoWaitsForABufferThatLeavesIsRefused) {
    const HostPixels picture(8, 6, 10);
    const std::function<HRESULT()> kCloses[] = {[&] { return m_pEngine->UnregisterImageRatio(1, 1); },
                                                [&] { return m_pEngine->ReleaseImage(1); },
                                                [&] { return m_pEngine->ReleaseAllImage(); }};
    for (const auto& close : kCloses) {
        Register(picture);
        const auto pMasterImage = static_cast<CPixora&>(*m_pEngine).FindImage(1);
        const auto pImage = pMasterImage->GetImage(1);  // as a call has it that waits for a render
        EXPECT_EQ(close(), S_OK);
        // The callback answers S_OK, so the refusal can only come from WithRenderer, which must
        // notice that the buffer was closed after it had been found.
        EXPECT_EQ(pImage->WithRenderer([](Renderer&, const RenderRequest&) { return S_OK; }), E_INVALIDARG);
        EXPECT_EQ(pImage->ClearTask(), E_INVALIDARG);
        // UnregisterImageRatio leaves the image set, and the next round needs its identifier.
        m_pEngine->ReleaseAllImage();
    }
}

// It has neither the thread that works on the buffer nor the one that waits for it.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(EngineObject, AForkedChildReleasesWhatItsParentUses) {
    // This style forks without starting the program anew, so the child has the parent's memory and
    // locks as they are at that moment, but only the thread that forked.
    GTEST_FLAG_SET(death_test_style, "fast");
    Register(HostPixels(8, 6, 10));
    const auto pImage = static_cast<CPixora&>(*m_pEngine).FindImage(1)->GetImage(1);
    CSyncEvent working, done;
    // Stays inside the callback, and so keeps the renderer in use, until done is set.
    std::jthread worker([&] {
        pImage->WithRenderer([&](Renderer&, const RenderRequest&) {
            working.Set();
            done.Wait();
            return S_OK;
        });
    });
    working.Wait();
    std::jthread waiting([&] { pImage->ClearTask(); });
    // Nothing signals that the second thread has begun to wait, so it is given time to get there.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    const auto release = [&] {
        // If the release hangs, the signal ends the child. That is not an exit with code 0, so the
        // test fails instead of blocking.
        alarm(20);  // in place of a child that waits for ever
        m_pEngine->Release();
        // Leaves without running exit handlers or static destructors, so the test judges the
        // release alone.
        std::_Exit(0);
    };
    EXPECT_EXIT(release(), ::testing::ExitedWithCode(0), "");
    // Both threads are joined at the end of the scope, so the worker has to be let go first. The
    // events are declared before the threads and therefore outlive them.
    done.Set();
}
#endif

TEST(EngineWithoutMemory, CanBeReleased) {
    testing::RefuseEachAllocation([](testing::Refusal& refusal) {
        // Each run needs an engine of its own, since the run destroys it. It is made outside
        // During, so that just the release is put to the test.
        testing::EnginePtr engine = testing::MakeEngine();
        refusal.During([&] {
            engine.reset();
            return S_OK;
        });
    });
}

TEST_F(EngineObject, TheProcessMayEndDuringARender) {
    // This style starts the test program again and runs this test in the new process, so the child
    // does not inherit a copy of the parent's threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto renderAndExit = [this] {
        // Runs after the end of all that was made later, while the render goes on.
        std::atexit([] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });
        HostPixels picture(300, 200, 10), output(300, 200);
        Register(picture);
        std::atomic<int> nRenders = 0;
        std::thread renders([&] {
            // Runs through 1 to 100 and starts over, since 100 % 100 + 1 is 1. Each push thus
            // differs from the one before it.
            for (int32_t n = 1;; n = n % 100 + 1) {
                TrTaskInfo tone = Task(TASK_TONE);
                tone.toneSetting.nContrast = n;
                m_pEngine->Image_PushTask(1, 1, &tone);
                Render(output);
                ++nRenders;
            }
        });
        while (nRenders < 3) std::this_thread::yield();
        // exit does not unwind the stack, so the pictures and the running thread are not destroyed
        // here. Returning instead would destroy a joinable std::thread, which ends the process by
        // std::terminate.
        std::exit(0);
    };
    EXPECT_EXIT(renderAndExit(), ::testing::ExitedWithCode(0), "");
}

// So the host's settings for them hold on every thread.
TEST_F(EngineObject, AnyThreadWorksWithTheWorkersOfTheEngine) {
    HostPixels picture(300, 200, 10), output(300, 200);
    Register(picture);
    const CropRegion all{.nWidth = 300, .nHeight = 200};
    TrTaskInfo info;
    HistogramDist histogram;
    RedEyeRecoverySetting eye;
    ISelectionTool& tool = testing::SelectionToolOf(m_pEngine);
    testing::Sheet mask(300, 200, 255), selection(300, 200);
    const SelectionStroke click;
    const OvUdExpsrSetting warning;
    const LensCorrectMaskSetting lens;
    // The calls run one after another in this order, which puts MagicSelection_Begin ahead of
    // MagicSelection_Op5.
    const std::function<HRESULT()> kCalls[] = {
        [&] { return Render(output); },
        [&] { return m_pEngine->Detect_AutoTone(1, 1, &info); },
        [&] { return m_pEngine->RedEyeDetection(&picture, &all, &eye); },
        [&] { return m_pEngine->GetHistogram(&picture, &all, &histogram); },
        [&] { return m_pEngine->OvUdExpsrImage(&picture, &output, &warning); },
        [&] { return m_pEngine->RunAllTask(&picture, &output); },
        [&] { return tool.CombineSelectionMasks(&mask, nullptr, SELECTION_MASK_LENS_CORRECT, &lens, &mask); },
        [&] { return tool.PostProcessing_Op2(&mask, &selection); },
        [&] { return tool.MagicSelection_Begin(&picture); },
        [&] { return tool.MagicSelection_Op5(&click, selection.Result()); },
    };
    for (const auto& call : kCalls) {
        // A new thread for each call has no earlier work behind it, so a pool made for the calling
        // thread would raise the count. Joining at once keeps the captured references valid.
        std::thread([&] {
            const size_t nPoolsOfThreads = g_ThreadPoolPtr.ThreadInstances();
            EXPECT_EQ(call(), S_OK);
            // The difference of the addresses is the index in the list: 7 stands for
            // PostProcessing_Op2.
            EXPECT_EQ(g_ThreadPoolPtr.ThreadInstances(), nPoolsOfThreads) << "call " << &call - kCalls;
        }).join();
    }
}

TEST_F(EngineObject, ThreadsWorkOnPicturesOfTheirOwn) {
    HostPixels picture(200, 100, 10), output(200, 100);
    Register(picture);
    std::atomic<bool> bDone = false;
    std::vector<std::thread> threads;
    // Disturbs the main thread on purpose: it cancels the picture being rendered and changes a
    // property of the whole engine, without a pause.
    threads.emplace_back([&] {
        for (int32_t n = 0; !bDone; ++n) {
            EXPECT_EQ(m_pEngine->Image_CancelRunAllTask(1, 1), S_OK);
            EXPECT_EQ(m_pEngine->ConfigProperty(PROPERTY_CACHE_DATA, sizeof(n), &n), S_OK);
        }
    });
    for (const int32_t lImageID : {2, 3}) {
        // The identifier is captured by value, because the loop variable is gone before the
        // threads end.
        threads.emplace_back([&, lImageID] {
            const TrTaskInfo tone = Task(TASK_TONE);
            while (!bDone) {
                EXPECT_EQ(m_pEngine->SetImage(lImageID, &picture, 1.0f), S_OK);
                EXPECT_EQ(m_pEngine->RegisterImageRatio(lImageID, 1, 1.0f, &picture), S_OK);
                EXPECT_EQ(m_pEngine->Image_PushTask(lImageID, 1, &tone), S_OK);
                // Frees the identifier, or SetImage would be refused in the next round.
                EXPECT_EQ(m_pEngine->ReleaseImage(lImageID), S_OK);
            }
        });
    }
    // Counts finished renders only; a cancelled round is repeated and does not count towards the
    // 50.
    for (int nRendered = 0; nRendered < 50;) {
        // Cleared each time, so that matching pixels must come from this render and not from an
        // earlier one.
        output.pixels.assign(output.pixels.size(), 0);
        // Lifts a cancel from before this round. One that arrives after it can still stop the
        // render, which is why a refusal below is no failure.
        EXPECT_EQ(m_pEngine->Image_StartRunAllTask(1, 1), S_OK);
        if (Render(output) != S_OK) continue;  // cancelled
        EXPECT_EQ(output.pixels, picture.pixels);
        ++nRendered;
    }
    bDone = true;
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace pixora
