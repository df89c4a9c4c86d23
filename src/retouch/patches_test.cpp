/*
 * Tests the spot side of the patch store: when revisions change, which patches outlive failures
 * and cancels, and how much memory stays in use. The fixture plays the front steps of a render on
 * a picture of fixed random values.
 */
#include "retouch/patches.h"

#include <gtest/gtest.h>

#include <random>

#include "tasks/task_testing.h"

namespace pixora {
namespace {

// Each test starts with an empty store. The task list holds a spot setting, so BeginRender leaves
// the kept patches for GenerateSpots to judge.
class Store : public ::testing::Test {
protected:
    Store() {
        CreatePixelBuffer(300, 200, 1200, 16, 65535, m_picture);
        std::generate_n(m_picture.pBuffer, 1200 * 200, std::minstd_rand(1));
        m_source = testing::TaskRig::SourceOf(m_picture);
        m_source.render.pTasks = &m_tasks;
        m_source.render.pCancelled = &m_bCancelled;
    }

    // The front steps of a render with one healed spot at each of these columns.
    HRESULT Render(std::initializer_list<int32_t> columns, bool bHostList = true) {
        CSpotGenerateSetting setting;
        for (const int32_t x : columns)
            setting.vecSpotSetting.emplace_back().ReadRecord({240, 100, x, 100, kRadius, 1, m_nOpacity});
        m_source.render.bHostList = bHostList;
        m_kept.BeginRender(m_source);
        return m_store.GenerateSpots(setting, m_source, nullptr);
    }

    static constexpr int32_t kRadius = 40;
    // With radius 40 a patch is 85 pixels wide and high, 7,225 in all.
    static constexpr size_t kPixels = (2 * kRadius + 5) * (2 * kRadius + 5);  // of a patch
    OwnedPixelBuffer m_picture;
    const TaskList m_tasks{std::make_shared<CSpotGenerateSetting>()};
    std::atomic<bool> m_bCancelled{false};
    int32_t m_nOpacity = 100;
    SourceInfo m_source;
    Kept m_kept;
    PatchStore& m_store = m_kept.Get<PatchStore>();
};

TEST_F(Store, TheRevisionOutlastsOtherRendersAndCancels) {
    ASSERT_EQ(S_OK, Render({50, 140}));
    const Revision revision = m_store.Spots().GetRevision();
    // A render without the host's list names other patches but leaves the host's list and its
    // revision alone.
    ASSERT_EQ(S_OK, Render({50}, false));
    EXPECT_NE(revision, m_store.Spots().GetRevision());

    m_bCancelled = true;
    EXPECT_EQ(E_FAIL, Render({50, 140, 60}));
    // BeginRender has emptied the names, and the cancelled call never gets to name new ones.
    EXPECT_TRUE(m_store.Spots().Named().empty());
    m_bCancelled = false;

    ASSERT_EQ(S_OK, Render({50, 140}));
    EXPECT_EQ(revision, m_store.Spots().GetRevision());
    ASSERT_EQ(S_OK, Render({140}));
    EXPECT_GT(m_store.Spots().GetRevision(), revision);
}

TEST_F(Store, AFailureSparesTheSpotsBesideIt) {
    platform::FailPagesAfter(0);
    EXPECT_EQ(E_OUTOFMEMORY, Render({50, 140}));
    s_lDumpDebugMsg = 1;
    ::testing::internal::CaptureStderr();
    EXPECT_EQ(S_OK, Render({50, 140}));
    s_lDumpDebugMsg = 0;
    const std::string log = ::testing::internal::GetCapturedStderr();
    const auto tells = [&](const char* text) { return log.find(text) != std::string::npos; };
    // The spot finished beside the failure is a cache hit, and the failed one is made now.
    EXPECT_TRUE(tells("spot cache hit") && tells("set spot")) << log;
}

TEST_F(Store, OnlyThePatchesStayInMemory) {
    const size_t before = platform::PagesInUse();
    platform::ResetPeakPages();
    for (const int32_t x : {50, 51, 52}) ASSERT_EQ(S_OK, Render({x}));
    // Four samples of two bytes make 8 bytes a pixel, so exactly one patch is left: each new
    // column drops the patch of the one before.
    EXPECT_EQ(8 * kPixels, platform::PagesInUse() - before);
    EXPECT_LE(platform::PeakPages() - before, 138 * kPixels);
}

// Each of these renders finishes one of its two spots.
TEST_F(Store, ADragWithoutAFinishedRenderPilesNothingUp) {
    ASSERT_EQ(S_OK, Render({50, 140}));
    const Revision beforeTheDrag = m_store.Spots().GetRevision();
    const size_t nBefore = platform::PagesInUse();
    for (m_nOpacity = 1; m_nOpacity <= 20; ++m_nOpacity) {
        platform::FailPagesAfter(0);
        ASSERT_EQ(E_OUTOFMEMORY, Render({50, 140}));
    }
    // Beyond the two patches of the complete list, at most one more for each of the two places may
    // remain.
    EXPECT_LE(platform::PagesInUse() - nBefore, 2 * 8 * kPixels);

    // Back at the old opacity, the patches of the last complete list are found again, and with
    // them their revision.
    m_nOpacity = 100;
    ASSERT_EQ(S_OK, Render({50, 140}));
    EXPECT_EQ(beforeTheDrag, m_store.Spots().GetRevision());
}

TEST_F(Store, SpotsAtOnePlaceSpareEachOther) {
    // The second spot has the rectangles of the first and is made on top of it. Storing the second
    // must therefore not drop the first as an outdated patch of that place.
    ASSERT_EQ(S_OK, Render({50, 50}, false));
    const Revision made = NewRevision();
    ASSERT_EQ(S_OK, Render({50, 50}));
    // Revisions grow, so a patch made again in the second render would lie above `made`.
    for (const auto& patch : m_store.Spots().Named()) EXPECT_LT(patch->revision, made);
}

}  // namespace
}  // namespace pixora
