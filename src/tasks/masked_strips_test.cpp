/*
 * Compares the floating-point shares of MaskShare with exact integer division, the steps of
 * StackedStrength with fixed values, and the boxes of FindBlurBoxes with those of a small block.
 * The shares are tried for every sample up to each maximum, because a quotient that comes out
 * slightly too small would lose a whole unit when it is cut.
 */
#include "tasks/masked_strips.h"

#include <gtest/gtest.h>

#include "tasks/mask_testing.h"

namespace pixora {
namespace {

TEST(MaskShare, EqualsTheDivisionOfIntegers) {
    for (const int32_t maximum : {255, 4095, 4096}) {
        const TestMask mask(1, 1, maximum);
        const int64_t half = (maximum + 1) / 2;
        for (const int32_t amount : {1, -1, 37, 100, -100, -24576, 65535, 255 * 2048, -255 * 2048}) {
            for (int32_t sample = 0; sample <= maximum; ++sample) {
                const auto share = [&](ShareRounding eRounding) {
                    return MaskShare(mask.View(), eRounding, amount < 0).Of(amount, sample);
                };
                const int64_t product = int64_t{amount} * sample, up = product + half;
                ASSERT_EQ(up / maximum, share(ShareRounding::TowardsZero)) << amount << " by " << sample;
                // Integer division cuts towards zero, so a negative remainder means one less. For
                // -100 at 255 of 255, up is -25372, which gives -99 and then -100.
                ASSERT_EQ(up / maximum - (up % maximum < 0), share(ShareRounding::Down));
                ASSERT_EQ((amount < 0 ? product - half : up) / maximum, share(ShareRounding::AwayFromZero));
            }
        }
    }
}

TEST(MaskShare, FurtherMasksCountMoreUpwardsAndLessDownwards) {
    for (const auto& [sum, strength] : {std::pair(-999, -175),
                                        {-207, -151},
                                        {-200, -150},
                                        {-103, -101},
                                        {-100, -100},
                                        {0, 0},
                                        {101, 102},
                                        {200, 300},
                                        {201, 304},
                                        {999, 700}}) {
        // For -207 the parts are -100, -50 and -7 / 4, which integers cut to -1 and doubles keep
        // as -1.75.
        EXPECT_EQ(strength, StackedStrength(sum)) << sum;
    }
    EXPECT_EQ(-151.75, StackedStrength(-207.0));
}

TEST(BlurBoxes, HoldOnlyWhatIsWantedAndCovered) {
    TestMask mask(640, 320);
    for (const int32_t x : {5, 100, 330, 630}) mask.Set(x, 100, 1);
    const MaskView view = mask.View();
    const BlockWithMargin block{{.nWidth = 640, .nHeight = 320}, {64, 96, 600, 320}};
    std::vector<BlurBox> boxes;
    // The samples at 5 and 630 lie in tiles outside the wanted columns 64 to 600. The margin of
    // the first box would start at -4 and is cut to 0.
    ASSERT_EQ(S_OK, FindBlurBoxes({&view, 1}, block, 100, boxes));
    ASSERT_EQ(2u, boxes.size());
    EXPECT_EQ((MVRECT{96, 96, 128, 128}), boxes[0].box);
    EXPECT_EQ((MVRECT{0, 0, 228, 228}), boxes[0].around);
    EXPECT_EQ((MVRECT{320, 96, 352, 128}), boxes[1].box);
}

}  // namespace
}  // namespace pixora
