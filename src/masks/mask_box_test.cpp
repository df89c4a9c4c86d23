/*
 * Compares masks prepared through MaskData, as blocks of a picture get them, with the same masks
 * drawn in one go by their makers. Blocks owns the makers and the MaskData: Send stores records,
 * Prepare returns the view for a rectangle, and DrawWhole calls the maker directly on a fresh
 * buffer. ExpectShows then compares the two sample by sample. One MaskData serves all calls on a
 * Blocks, so the order of rectangles and strokes is part of what is tested. The last test bounds
 * the memory that small masks keep.
 */
#include <gmock/gmock.h>

#include <functional>
#include <random>

#include "masks/brush.h"
#include "masks/brush_strokes.h"
#include "masks/ellipse.h"
#include "masks/gradient.h"
#include "masks/makers_testing.h"
#include "masks/selection_mask.h"
#include "pixel/pixel_testing.h"
#include "platform/pages.h"
#include "runtime/kernel_testing.h"
#include "tasks/mask_data.h"

namespace pixora::testing {
namespace {

// The masks of a picture, as its blocks see them.
class Blocks {
public:
    // Only the right and bottom edges are read, so the picture has to start at (0, 0).
    explicit Blocks(const MVRECT& picture) {
        m_source.picture.nWidth = picture.right, m_source.picture.nHeight = picture.bottom;
    }

    CEllipseAdjustment ellipses;
    CGradientAdjustment gradients;
    CSelectionData selections;
    CBrushInfoContainer brushes;

    template <class Entry>
    void Send(RecordStore& store, const Entry& entry, const std::vector<BrushPointInfo>& points = {}) {
        // Each call stores a record of exactly one entry. Only brush masks pass points; for the
        // others the count is 0.
        BaseMaskInfo record;
        record.pMaskEntries = &entry;
        record.nMaskEntryCount = 1;
        record.pBrushPoints = points.data();
        record.nBrushPointCount = static_cast<int32_t>(points.size());
        EXPECT_EQ(S_OK, store.Add(record, {1.0f, m_source.picture.nWidth, m_source.picture.nHeight}));
    }

    // `input` shows the rectangle.
    MaskView Prepare(const MaskRef& mask, const MVRECT& rect, const PixelBuffer& input = {}) {
        CCreateBrushSetting task;
        task.AddMask(mask);
        // Set before the update below, which is given m_source and so sees the new rectangle.
        m_source.rectInput = rect;
        brushes.Update({m_source, m_services});
        std::vector<MaskView> masks;
        EXPECT_EQ(S_OK, m_data.PrepareMasks(m_source, task, input, masks));
        // With at(), an empty result throws instead of being read out of bounds.
        return masks.at(0);
    }

    // The same mask, drawn at once and whole.
    TestMask DrawWhole(const MaskRef& mask, const MVRECT& rect, const PixelBuffer& input = {}) const {
        // Dereferenced without a test, so the mask's type must be one of the four registered in
        // m_data.
        const MaskMaker& maker = *m_data.FindMaker(mask.nMaskType);
        TestMask drawn(rect.Width(), rect.Height(), maker.Format().nMaximum, 77);
        const MaskName name{mask.nMaskType, mask.nMaskID};
        // The box is the whole rectangle, so the maker's drawing is not narrowed to the part that
        // the mask covers.
        BlockMask slot{.mask = drawn.View(), .rect = rect, .box = rect};
        MVRECT rectChanged = kMaskPicture;
        EXPECT_EQ(S_OK, maker.Draw({m_source, name, &input}, slot, rectChanged));
        return drawn;
    }

private:
    // Holds the addresses of the makers above. They are declared first, so they are destroyed
    // after it.
    MaskData m_data{{{MASK_TYPE_ELLIPSE, &ellipses},
                     {MASK_TYPE_GRADIENT, &gradients},
                     {MASK_TYPE_SELECTION, &selections},
                     {MASK_TYPE_BRUSH, &brushes}}};
    // Must stay ahead of m_services, whose initialiser refers to it.
    Kept m_picture;
    ImageServices m_services{m_picture};
    SourceInfo m_source;
};

// The assertions end only this function at the first mismatch; the calling test goes on with its
// next case.
void ExpectShows(const TestMask& expected, const MaskView& view) {
    ASSERT_EQ(expected.View().Rect(), view.Rect());
    EXPECT_NE(nullptr, view.pBuffer);
    std::vector<int32_t> strip(view.Rect().Width());
    for (int32_t y = 0; y < view.Rect().Height(); ++y) {
        // A strip that cannot be read counts as zeros. That lets a view hold no samples where its
        // mask is empty, yet still fails if the whole mask has a value there.
        if (!view.ReadStrip(0, y, view.Rect().Width(), strip.data())) std::ranges::fill(strip, 0);
        for (int32_t x = 0; x < view.Rect().Width(); ++x)
            ASSERT_EQ(expected.At(x, y), strip[x]) << x << ", " << y;
    }
}

TEST(MaskBox, HoldsAllThatAMaskCovers) {
    Blocks blocks(kMaskPicture);
    const std::vector<MaskRun> strips{{100, 60, 40}, {90, 61, 45}, {120, 90, 5}};
    const auto select = [&](int32_t nMaskID, int32_t nFeather, int32_t nExpand, bool bInvert) {
        // The run count is fixed at 3 and has to follow the size of `strips`.
        blocks.Send(blocks.selections, SelectionMaskInfo{.nMaskID = nMaskID,
                                                         .nRunCount = 3,
                                                         .nFeather = nFeather,
                                                         .nExpand = nExpand,
                                                         .bInvert = bInvert,
                                                         .pRuns = strips.data()});
    };
    select(0, 0, 0, false);
    select(1, 100, 100, false);
    select(2, 60, -40, false);
    select(3, 100, 0, true);
    // Turned by 33 degrees, this ellipse has a box 93 wide and 82 high, from (84, 39) to (177,
    // 121). The first rectangle below lies inside it and the last one misses it.
    blocks.Send(blocks.ellipses, EllipseInfo{0, 130, 80, 41, 22, 50, 33});
    // The same shape inverted: its box is the whole rectangle, because everything outside the
    // ellipse is full.
    blocks.Send(blocks.ellipses, EllipseInfo{1, 130, 80, 41, 22, 50, 33, 1});
    // A radius of 0 gives no shape, so BoxAround returns an empty box and the mask is filled with
    // 0.
    blocks.Send(blocks.ellipses, EllipseInfo{2, 130, 80, 0, 22, 50, 33});
    blocks.Send(blocks.gradients, GradientInfo{0, 200, 150, 100, 30});
    // The loop value is both the mask's ID and its inversion: mask 0 is plain, mask 1 inverted.
    for (const uint8_t bInverse : {0, 1}) {
        blocks.Send(blocks.brushes, BrushMaskInfo{bInverse, bInverse},
                    {{bInverse, 100, 60, 10, 20, 60}, {bInverse, 160, 80, 10, 20, 60}});
    }
    const MaskRef masks[] = {{MASK_TYPE_SELECTION, 0}, {MASK_TYPE_SELECTION, 1}, {MASK_TYPE_SELECTION, 2},
                             {MASK_TYPE_SELECTION, 3}, {MASK_TYPE_ELLIPSE, 0},   {MASK_TYPE_ELLIPSE, 1},
                             {MASK_TYPE_ELLIPSE, 2},   {MASK_TYPE_GRADIENT, 0},  {MASK_TYPE_BRUSH, 0},
                             {MASK_TYPE_BRUSH, 1}};
    for (const MaskRef& mask : masks) {
        // The third rectangle and what lies in it show the slot of the second; the last one misses most
        // masks.
        for (const MVRECT& rect : {MVRECT{110, 70, 111, 71}, kMaskPicture, MVRECT{120, 50, 300, 100},
                                   MVRECT{0, 100, 130, 300}, MVRECT{390, 280, 400, 300}}) {
            SCOPED_TRACE(::testing::Message()
                         << "kind " << mask.nMaskType << ", mask " << mask.nMaskID << ", from " << rect.left);
            ExpectShows(blocks.DrawWhole(mask, rect), blocks.Prepare(mask, rect));
        }
    }
}

// Colours are gone by the time that the next dab comes, so what was drawn must be kept.
TEST(MaskBox, GrowsWithTheStrokes) {
    constexpr MVRECT kPicture{0, 0, 1500, 900}, kBlock{40, 30, 1480, 880};
    const PixelBuffer none;
    // A fixed seed, and an engine whose sequence the C++ standard defines, give the same strokes
    // in each run.
    std::minstd_rand random(3);
    for (const uint8_t bInverse : {0, 1}) {
        GuardedPlane<uint16_t> plane(kBlock.Width(), kBlock.Height());
        const PixelBuffer picture = BufferOf(plane.FillWithNoise(1, 12000).View());
        Blocks blocks(kPicture);
        const MaskRef mask{MASK_TYPE_BRUSH, 1};
        blocks.Send(blocks.brushes, BrushMaskInfo{1, bInverse});
        // Prepares the mask before it has any dabs, so that all 25 have to be added to a mask that
        // was already asked for.
        blocks.Prepare(mask, kBlock, picture);
        for (int i = 0; i < 25; ++i) {
            // Of the 25 dabs, 9 are colour-aware and 5 erase; numbers 9 and 24 are both.
            const bool bColourAware = i % 3 == 0;
            // Centres range from -50 to 1549 across and from -50 to 949 down, so some lie outside
            // the block or even the picture. Outer radii range from 12 to 51. The initialisers run
            // in the order written, which keeps the random numbers tied to their fields.
            const BrushPointInfo point{.nMaskID = 1,
                                       .nX = static_cast<int32_t>(random() % 1600) - 50,
                                       .nY = static_cast<int32_t>(random() % 1000) - 50,
                                       .nInnerRadius = 10,
                                       .nOuterRadius = 12 + static_cast<int32_t>(random() % 40),
                                       .nFlow = 80,
                                       .bColorAware = bColourAware,
                                       .bErase = i % 5 == 4,
                                       .bStrokeStart = 1};
            blocks.Send(blocks.brushes, BrushMaskInfo{1, bInverse}, {point});
            // A part is drawn on without the picture.
            if (!bColourAware) blocks.Prepare(mask, {500, 300, 800, 500});
            // DrawWhole starts from an empty buffer with all the dabs so far, while the prepared
            // mask has grown one dab at a time. Equal samples show that no dab was lost, drawn
            // twice or drawn out of order where that matters.
            ExpectShows(blocks.DrawWhole(mask, kBlock, picture), blocks.Prepare(mask, kBlock, picture));
        }
    }
}

TEST(MaskBox, ManySmallMasksTakeLittleMemory) {
    constexpr MVRECT kPicture{0, 0, 6000, 4000};
    Blocks blocks(kPicture);
    // Taken after the makers exist, so that only what the masks add is counted.
    const size_t nBefore = platform::PagesInUse();
    for (int32_t i = 0; i < 20; ++i) {
        blocks.Send(blocks.ellipses, EllipseInfo{i, 280 * i, 200 * i, 100, 100, 50, 10.0 * i});
        // The centre must be reported as covered, so a mask that was never prepared cannot pass as
        // a small one. The first ellipse is centred on the picture's corner and shows only a
        // quarter.
        EXPECT_TRUE(blocks.Prepare({MASK_TYPE_ELLIPSE, i}, kPicture).MayCover(280 * i, 200 * i, 1));
    }
    // A mask of the whole picture has 24 million samples. The box of one of these ellipses is at
    // most 283 by 283, about 80,000 samples, so the bound holds only while masks are stored by
    // their boxes.
    EXPECT_LT(platform::PagesInUse() - nBefore, 10'000'000u);
}

}  // namespace
}  // namespace pixora::testing
