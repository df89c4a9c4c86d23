/*
 * Tests the clone object on pictures small enough to work out the results by hand. A patch owns
 * the samples and mask values of one picture, together with the records that point at them. A test
 * tells a new object the picture's size, then the source and, for a fill, its mask. Copy or Fill
 * then writes into the destination patch, whose samples are compared.
 */
#include "pixora/companions/clone.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "roles.h"

namespace pixora::testing {
namespace {

// One grey for three planes of 8 x 6 pixels, with a full mask.
struct Patch {
    // The records below point into these two vectors, so a copied Patch would still point at the
    // samples of the first. The vectors come first because the records take their addresses during
    // construction.
    std::vector<uint16_t> samples;
    std::vector<uint8_t> values = std::vector<uint8_t>(48, 255);
    CloneImage image;
    CloneMask mask;

    Patch(int32_t left, int32_t top, uint16_t grey)
        : samples(3 * 48, grey),
          image{.rect = {left, top, left + 8, top + 6},
                .nStride = 16,
                .pRed = &samples[0],
                .pGreen = &samples[48],
                .pBlue = &samples[96]},
          mask{image.rect, 8, values.data()} {}
};

std::shared_ptr<IClone> MakeClone() {
    void* pObject = nullptr;
    companions::MakeClone(IID_IClone, &pObject);
    return {static_cast<IClone*>(pObject), [](IClone* p) { p->Release(); }};
}

// The destination is 20,000 with 30,000 in its last column, and the source flat.
TEST(Clone, TheEdgeIsKnownUnlessItIsThePicturesBorder) {
    // At a width of 9, column 8 lies outside the rectangle, so the right side is a known edge and
    // its 30,000 carries over to the first column. At 8 all four sides are borders, and the
    // source's 50,000 is expected even when darkening.
    const struct {
        int32_t nPictureWidth;
        CloneMode eMode;
        int32_t nFirstColumn;
    } kCases[] = {{9, CLONE_SEAMLESS, 30000}, {9, CLONE_MATCH_COLOUR, 30000}, {9, CLONE_DARKEN, 20000},
                  {8, CLONE_SEAMLESS, 50000}, {8, CLONE_MATCH_COLOUR, 50000}, {8, CLONE_DARKEN, 50000}};
    for (const auto& [nPictureWidth, eMode, nFirstColumn] : kCases) {
        Patch source(0, 0, 50000), destination(0, 0, 20000);
        for (size_t i = 7; i < destination.samples.size(); i += 8) destination.samples[i] = 30000;
        const auto pClone = MakeClone();
        ASSERT_EQ(S_OK, pClone->SetPictureSize(nPictureWidth, 6));
        ASSERT_EQ(S_OK, pClone->SetCopySource(&source.image, &source.mask));
        ASSERT_EQ(S_OK, pClone->Copy(&destination.image, nullptr, eMode));
        for (size_t i = 0; i < destination.samples.size(); i += 8)
            ASSERT_NEAR(nFirstColumn, destination.samples[i], 257) << nPictureWidth << ", mode " << eMode;
    }
}

TEST(Clone, BlendsByTheMaskAndRounds) {
    Patch source(20, 20, 1000), destination(10, 10, 0);
    destination.values[0] = 0;
    destination.values[1] = 1;
    destination.values[2] = 128;
    const auto pClone = MakeClone();
    pClone->SetPictureSize(100, 100);
    pClone->SetFillSource(&source.image);
    pClone->SetFillMask(&destination.mask);
    ASSERT_EQ(S_OK, pClone->Fill(&destination.image, &source.mask, CLONE_COPY));
    // Green begins at sample 48. Of 1000, 1/255 is 3.9 and 128/255 is 501.96, so 4 and 502 show
    // rounding to the nearest.
    EXPECT_EQ((std::vector<uint16_t>{0, 4, 502, 1000}),
              std::vector(&destination.samples[48], &destination.samples[52]));
}

// One column in three is bright, and one row in three is selected.
TEST(Clone, AThirdOfTheSizeShowsTheMeans) {
    Patch source(0, 0, 0), destination(10, 10, 0);
    for (size_t i = 0; i < source.samples.size(); ++i) source.samples[i] = i % 8 % 3 == 0 ? 60000 : 0;
    for (size_t i = 0; i < source.values.size(); ++i) source.values[i] = i / 8 % 3 == 0 ? 255 : 0;
    source.image.rect = source.mask.rect = {0, 0, 6, 6};
    destination.image.rect = {10, 10, 12, 12};
    const auto pClone = MakeClone();
    pClone->SetPictureSize(100, 100);
    pClone->SetCopySource(&source.image, &source.mask);
    ASSERT_EQ(S_OK, pClone->Copy(&destination.image, nullptr, CLONE_COPY));
    // Each pixel stands for 3 x 3 of the source: the mean sample is 20,000 and the mean mask 85 of
    // 255, which gives 6666.7. Rows are still 8 samples apart, so the second one begins at 8.
    for (const size_t i : {0, 1, 8, 9}) EXPECT_EQ(destination.samples[i], 6667) << i;
}

TEST(Clone, RefusesMissingCallsAndBadRecords) {
    Patch source(20, 20, 1000), destination(10, 10, 0);
    const auto pClone = MakeClone();
    const auto copy = [&] { return pClone->Copy(&destination.image, &destination.mask, CLONE_COPY); };
    const auto fill = [&] { return pClone->Fill(&destination.image, &source.mask, CLONE_COPY); };
    pClone->SetCopySource(&source.image, &source.mask);
    EXPECT_EQ(E_FAIL, copy());
    pClone->SetPictureSize(100, 100);
    // A source given before the picture's size does not count, even once the size is known.
    EXPECT_EQ(E_FAIL, copy());
    pClone->SetCopySource(&source.image, &source.mask);
    pClone->SetFillSource(&source.image);
    EXPECT_EQ(E_FAIL, fill());
    EXPECT_EQ(E_POINTER, pClone->SetCopySource(&source.image, nullptr));
    // The refused call has also dropped the source that was set before it.
    EXPECT_EQ(E_FAIL, copy());

    // The mask is now one row shorter than the image, which Copy has to report.
    --source.mask.rect.bottom;
    pClone->SetCopySource(&source.image, &source.mask);
    EXPECT_EQ(E_INVALIDARG, copy());
    source.image.nStride = 14;
    EXPECT_EQ(E_INVALIDARG, pClone->SetFillSource(&source.image));
    EXPECT_EQ(std::vector<uint16_t>(3 * 48), destination.samples);
}

}  // namespace
}  // namespace pixora::testing
