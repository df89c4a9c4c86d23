/*
 * Checks that a field built over many cancelled updates equals, byte for byte, one built at once,
 * and that asking again for the same warps keeps its revision.
 */
#include "warp/warp_field.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "warp/warp_testing.h"

namespace pixora::testing {
namespace {

TEST(WarpField, GoesOnBehindACancel) {
    SourceInfo source = FieldOfSize(400, 300);
    const std::vector wanted{PushedRows(5000, 16), PushedRows(5000, 15)};
    WarpField atOnce, inPieces;
    CWarpInfoData expected, result;
    ASSERT_EQ(S_OK, atOnce.Update(wanted, source, expected));

    // No round has the time for all of it.
    std::atomic<bool> bCancelled;
    source.render.pCancelled = &bCancelled;
    int32_t nRounds = 0;
    for (HRESULT hr = E_FAIL; hr != S_OK; ++nRounds) {
        ASSERT_LT(nRounds, 3000);
        // The first round is cancelled before it starts, so at least two are needed however fast
        // the machine is.
        bCancelled = nRounds == 0;
        // The thread is joined at the end of each round. Its late cancel therefore cannot reach
        // the next one.
        const std::jthread user([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            bCancelled = true;
        });
        hr = inPieces.Update(wanted, source, result);
    }
    EXPECT_GT(nRounds, 1);
    EXPECT_EQ(0, std::memcmp(expected.warpVectorData.first, result.warpVectorData.first,
                             400 * 300 * sizeof(WarpCell)));

    const Revision nRevision = result.nRevision;
    EXPECT_EQ(S_OK, inPieces.Update(wanted, source, result));
    EXPECT_EQ(nRevision, result.nRevision);
}

}  // namespace
}  // namespace pixora::testing
