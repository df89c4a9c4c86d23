/*
 * Tests the gradient, ellipse and raw mask makers on a picture of 400 by 300, and the revisions of
 * ShapeMaker. Draw calls GetMask directly with entries already in picture pixels, so nothing is
 * checked or scaled there. Only the last test sends records through Add. ExpectSameEverywhere
 * compares parts with the whole mask, since blocks are drawn one by one and have to fit together.
 */
#include <cmath>

#include "masks/ellipse.h"
#include "masks/gradient.h"
#include "masks/makers_testing.h"
#include "masks/raw_mask.h"
#include "runtime/kernel_testing.h"

namespace pixora::testing {
namespace {

// Onto samples that hold something else.
template <class Maker, class Entry>
TestMask Draw(const Entry& entry, const MVRECT& rect = kMaskPicture) {
    const Maker maker;
    TestMask mask(rect.Width(), rect.Height(), maker.Format().nMaximum, 77);
    EXPECT_EQ(S_OK, maker.GetMask(entry, kMaskPicture, rect, mask.View()));
    return mask;
}

template <class Maker, class Entry>
void ExpectSameEverywhere(const Entry& entry) {
    ExpectSameInEveryWay([&] { return Draw<Maker>(entry); });
    // Two full rows, a part with odd borders inside the picture, and the last pixel alone.
    for (const MVRECT rect : {MVRECT{0, 0, 400, 2}, MVRECT{133, 101, 290, 187}, MVRECT{399, 299, 400, 300}}) {
        EXPECT_TRUE(IsPartOf(Draw<Maker>(entry, rect), rect, Draw<Maker>(entry)));
    }
}

TEST(Gradient, FadesAlongItsAngle) {
    // -690 is 30 less two full turns, so both angles have to give the same samples.
    for (const float fAngle : {30.0f, -690.0f}) {
        ExpectSamples(Draw<CGradientAdjustment>(GradientInfo{0, 200, 150, 100, fAngle}),
                      {{50, 50, 4095}, {160, 130, 3555}, {210, 150, 1668}, {250, 200, 180}, {350, 250, 0}});
    }
    ExpectSameEverywhere<CGradientAdjustment>(GradientInfo{0, 200, 150, 100, 30});
}

TEST(Gradient, WithoutDistanceItsEdgeIsStraight) {
    const std::pair<float, MVRECT> cases[] = {
        {0, {0, 0, 200, 300}}, {90, {0, 0, 400, 150}}, {180, {201, 0, 400, 300}}, {-90, {0, 151, 400, 300}}};
    // A distance of -1 counts as none. The line through the centre stays empty in all four: at 0
    // degrees columns 0 to 199 are full, at 180 degrees those from 201.
    for (const auto& [fAngle, full] : cases) {
        TestMask expected(400, 300);
        expected.Fill(full, 4095);
        EXPECT_TRUE(Draw<CGradientAdjustment>(GradientInfo{0, 200, 150, -1, fAngle}) == expected) << fAngle;
    }
}

TEST(Ellipse, FadesTowardsItsEdge) {
    EllipseInfo ellipse{0, 200, 150, 120, 60, 50, 30};
    ExpectSamples(Draw<CEllipseAdjustment>(ellipse),
                  {{200, 150, 4095}, {260, 185, 2971}, {230, 130, 3210}, {260, 115, 0}, {0, 0, 0}});
    ExpectSameEverywhere<CEllipseAdjustment>(ellipse);
    ellipse.bInverse = 1;
    ExpectSamples(Draw<CEllipseAdjustment>(ellipse),
                  {{200, 150, 0}, {260, 185, 4095 - 2971}, {260, 115, 4095}, {399, 299, 4095}});

    // Upright, the pixels are the cells, which mirror about a corner.
    ExpectSamples(Draw<CEllipseAdjustment>(EllipseInfo{0, 10, 10, 10, 10, 100}),
                  {{15, 10, 1581}, {4, 9, 1581}});
}

TEST(Ellipse, WithoutShapeItIsItsOutside) {
    // No width, negative sizes, a value of 100.5 where 50 stands elsewhere, and an ellipse wholly
    // right of the picture. Each leaves only the outside, which the inversion makes full.
    for (const EllipseInfo& ellipse : {EllipseInfo{0, 200, 150, 0, 60, 50, 0, 1},
                                       {0, 200, 150, -120, -60, 50, 0, 1},
                                       {0, 200, 150, 120, 60, 100.5, 0, 1},
                                       {0, 900, 150, 120, 60, 50, 0, 1}}) {
        EXPECT_TRUE(Draw<CEllipseAdjustment>(ellipse) == TestMask(400, 300, 4095, 4095));
    }
}

TEST(RawMask, IsCutInvertedAndFeathered) {
    TestMask plane(400, 300, 255);
    plane.Fill({0, 0, 200, 300}, 255);
    RawMaskInfo raw{.mask = plane.View()};
    EXPECT_TRUE(Draw<CRawMaskAdjustment>(raw) == plane);
    raw.nFeather = 100;
    // The radius is 10, so each sample is the mean of 21. At 190 the box reaches 200, the first
    // empty column: 255 * 20 / 21 gives 242. At 209 only one full column is left: 12.
    ExpectSamples(Draw<CRawMaskAdjustment>(raw, {0, 0, 400, 2}),
                  {{189, 1, 255}, {190, 1, 242}, {200, 1, 121}, {209, 1, 12}, {210, 1, 0}});

    // The entry still views this plane, so the new samples are seen without another entry.
    // Inverted, 90 becomes 165.
    plane.Fill({150, 5, 300, 180}, 90);
    raw.bInverse = 1;
    ExpectSamples(Draw<CRawMaskAdjustment>(raw), {{100, 50, 0}, {250, 50, 165}, {350, 50, 255}});
    ExpectSameEverywhere<CRawMaskAdjustment>(raw);
    // Asks for a radius far larger than the picture, which has to be limited the same way for a
    // part as for the whole.
    raw.nFeather = INT32_MAX;
    ExpectSameEverywhere<CRawMaskAdjustment>(raw);
}

TEST(ShapeMaker, TheRevisionFollowsWhatIsDrawn) {
    CGradientAdjustment maker;
    const MaskName name{MASK_TYPE_GRADIENT, 7};
    const auto send = [&](int32_t nMaskID, int32_t nCenterX) {
        const GradientInfo gradient{nMaskID, nCenterX};
        BaseMaskInfo record(MASK_TYPE_GRADIENT);
        record.pMaskEntries = &gradient;
        record.nMaskEntryCount = 1;
        // At a scale of 4 the centres 100 and 101 both fall on pixel 25, and 104 on 26. Only the
        // last one is a change.
        EXPECT_EQ(S_OK, maker.Add(record, {4.0f}));
        return maker.GetRevision(name);
    };
    const Revision first = send(7, 100);
    EXPECT_EQ(first, send(7, 101));  // the same pixel
    // Another mask has its own revision and leaves that of mask 7 alone.
    EXPECT_EQ(first, send(8, 50));
    const Revision moved = send(7, 104);
    EXPECT_GT(moved, first);
    maker.Forget(7);
    const Revision gone = maker.GetRevision(name);
    EXPECT_GT(gone, moved);
    EXPECT_FALSE(maker.Knows(name, {}));
    // A forgotten mask has nothing left to compare with, so even the same entry gets a new
    // revision.
    EXPECT_GT(send(7, 104), gone);
}

}  // namespace
}  // namespace pixora::testing
