#include "warp/warp_store.h"

#include <gtest/gtest.h>

#include "runtime/memory_testing.h"
#include "warp/warp_mask.h"

namespace pixora {
namespace {

class WarpStore : public ::testing::Test {
protected:
    HRESULT Touch(int32_t nMaskID, LiquifyMode eMode = LIQUIFY_PROTECT) {
        const LiquifyPointSetting point{.nMaskID = nMaskID, .nRadius = 5, .nMode = eMode};
        return m_store.AddLiquifyData({.pPoints = &point, .nCount = 1});
    }
    HRESULT Bend() {
        const MeshPoint point{50, 50, 60, 60};
        return m_store.AddMeshData({0, MESH_GRID_MOVE, 1, 3, 3, 1, &point}, {1.0f, 100, 100});
    }

    Kept m_kept;
    CWarpingContainer& m_store = m_kept.Get<CWarpingContainer>();
};

// A host may give each stroke a new identifier.
TEST_F(WarpStore, MasksThatAreGoneSlowNothingDown) {
    for (int32_t nMaskID = 0; nMaskID < 200; ++nMaskID) {
        m_store.ClearAll();
        testing::FailHeapAfter(100);
        EXPECT_EQ(S_OK, Guarded([&] { return Touch(nMaskID); }));
        testing::FailHeapAfter(-1);
    }
}

TEST_F(WarpStore, AMaskHasANewRevisionWheneverItShowsSomethingElse) {
    ImageServices services{m_kept};
    const SourceInfo source;
    WarpMaskMaker maker;
    Revision newest = 0;
    const auto changes = [&](int32_t nMaskID, HRESULT hrOfEdit) {
        EXPECT_EQ(S_OK, hrOfEdit);
        maker.Update({source, services});
        const Revision revision = maker.GetRevision({MASK_TYPE_WARP, 0, {nMaskID}});
        EXPECT_GE(revision, newest);
        return std::exchange(newest, revision) != revision;
    };
    EXPECT_TRUE(changes(1, Touch(1)));
    EXPECT_TRUE(changes(1, Touch(1)));
    EXPECT_FALSE(changes(1, Touch(2)));
    EXPECT_FALSE(changes(1, Touch(1, LIQUIFY_PUSH)));
    EXPECT_TRUE(changes(1, Bend()));  // ends the strokes
    EXPECT_TRUE(changes(1, m_store.ClearMeshData(1)));
    const LiquifyPointSetting protection{.nMaskID = 1, .nMode = LIQUIFY_PROTECT};
    EXPECT_TRUE(changes(1, m_store.ClearLiquifyData(protection)));
    m_store.ClearAll();
    EXPECT_TRUE(changes(1, Touch(1)));
}

}  // namespace
}  // namespace pixora
