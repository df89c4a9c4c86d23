/*
 * Tests creation, copying and the region views of pixel buffers, and the byte count of each
 * format. Most buffers here are headers over a GuardedPlane, which owns the samples and must live
 * as long as the header; its guards reveal writes outside the plane. Pointers are compared as well
 * as samples, since whether memory is kept, shared or new is part of what the functions promise.
 */
#include "pixel/pixel_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;

// nChannel keeps its default of 4, so the plane must have four samples a pixel.
PixelBuffer BufferOver(GuardedPlane<uint16_t>& plane) {
    const auto view = plane.View();
    PixelBuffer buffer;
    buffer.pBuffer = view.first;
    buffer.nWidth = view.width;
    buffer.nHeight = view.height;
    buffer.nStride = static_cast<int32_t>(view.stride);
    buffer.nColorDepth = 16;
    buffer.nChannelBoundary = 65535;
    return buffer;
}

TEST(PixelBuffer, CreatingAgainKeepsMemoryOfTheSameSizeAndWritesTheHeader) {
    OwnedPixelBuffer buffer;
    ASSERT_EQ(S_OK, CreatePixelBuffer(100, 50, 400, 8, 255, buffer));
    EXPECT_EQ(400 * 50, std::count(buffer.pBuffer, buffer.pBuffer + 400 * 50, 0));
    const uint16_t* samples = buffer.pBuffer;
    // Height and stride are unchanged and 90 pixels still fit into 400 samples, so the memory
    // stays while the header changes.
    ASSERT_EQ(S_OK, CreatePixelBuffer(90, 50, 400, 16, 65535, buffer));
    EXPECT_EQ(samples, buffer.pBuffer);
    EXPECT_EQ(90, buffer.nWidth);
    EXPECT_EQ(65535, buffer.nChannelBoundary);
    EXPECT_EQ(4, buffer.nChannel);
    // A mark to tell old memory from new: 400 × 50 and 200 × 100 are both 20000 samples, yet the
    // mark must be gone after the next call.
    buffer.pBuffer[7] = 1;
    ASSERT_EQ(S_OK, CreatePixelBuffer(50, 100, 200, 16, 65535, buffer));  // as many bytes in other rows
    EXPECT_EQ(0, buffer.pBuffer[7]);

    EXPECT_EQ(E_INVALIDARG, CreatePixelBuffer(0, 50, 400, 16, 65535, buffer));
    // A row of 101 pixels needs 404 samples, four more than the stride.
    EXPECT_EQ(E_INVALIDARG, CreatePixelBuffer(101, 50, 400, 16, 65535, buffer));
    // The 51st row makes the next call ask for new pages; with 50 rows and a stride of 400 in
    // place, nothing would be allocated and nothing could fail.
    platform::FailPagesAfter(0);
    EXPECT_EQ(E_OUTOFMEMORY, CreatePixelBuffer(100, 51, 400, 16, 65535, buffer));
    EXPECT_EQ(nullptr, buffer.pBuffer);
}

TEST(PixelBuffer, CopyOwnsItsSamplesAndKeepsTheHeader) {
    GuardedPlane<uint16_t> plane(33, 21);
    PixelBuffer source = BufferOver(plane.FillWithNoise());
    source.eColorSpace = ROMMRGB_SPACE;
    source.byHostData[0] = 1;
    // The last row of a view ends before its stride does.
    const PixelBuffer view = source.Sub({3, 2, 33, 21});
    OwnedPixelBuffer copy;
    ASSERT_EQ(S_OK, CopyPixelBuffer(view, copy));
    EXPECT_EQ(ROMMRGB_SPACE, copy.eColorSpace);
    EXPECT_EQ(1, copy.byHostData[0]);
    // The view is 21 - 2 = 19 rows high and 33 - 3 = 30 pixels wide, which makes 120 samples a
    // row. Padding is not compared.
    for (int32_t y = 0; y < 19; ++y) EXPECT_TRUE(std::equal(copy.Row(y), copy.Row(y) + 120, view.Row(y)));
    EXPECT_EQ(E_INVALIDARG, CopyPixelBuffer(PixelBuffer{}, copy));
}

TEST(PixelBuffer, ViewsShowTheRegionOrAllOfIt) {
    GuardedPlane<uint16_t> plane(100, 100, 4, 0);
    PixelBuffer buffer = BufferOver(plane);
    struct Case {
        MVRECT region;
        ptrdiff_t first;
        int32_t width, height;
    };
    // The first region starts at sample 20 × 400 + 10 × 4 = 8040. The next four are empty, one
    // column too far right, one too far left, and of no width, so each gives the whole buffer. The
    // last one is the whole buffer itself.
    const Case cases[] = {
        {{10, 20, 30, 40}, 20 * 400 + 40, 20, 20},
        {{0, 0, 0, 0}, 0, 100, 100},
        {{50, 0, 101, 10}, 0, 100, 100},
        {{-1, 0, 50, 10}, 0, 100, 100},
        {{9, 9, 9, 20}, 0, 100, 100},
        {{0, 0, 100, 100}, 0, 100, 100},
    };
    for (const Case& c : cases) {
        buffer.rectROI = c.region;
        PixelBuffer view;
        EXPECT_EQ(S_OK, GetSubPixelBuffer(buffer, view));
        EXPECT_EQ(c.first, view.pBuffer - buffer.pBuffer);
        EXPECT_EQ(c.width, view.nWidth);
        EXPECT_EQ(c.height, view.nHeight);
        EXPECT_EQ(400, view.nStride);
    }
    PixelBuffer view;
    EXPECT_EQ(E_INVALIDARG, GetSubPixelBuffer(PixelBuffer{}, view));
}

TEST(PixelBuffer, PairCopiesAllSamplesIntoALargerOutput) {
    GuardedPlane<uint16_t> in(20, 10, 4, 3), out(25, 12, 4, 9);
    in.FillWithNoise();
    PixelBuffer source = BufferOver(in), destination = BufferOver(out), viewIn, viewOut;
    // A full copy of the plane, to show that a call without a region writes nothing.
    const auto untouched = out;
    EXPECT_EQ(S_OK, GetSubPixelBufferPair(source, destination, viewIn, viewOut));
    EXPECT_TRUE(out == untouched);
    EXPECT_EQ(destination.pBuffer, viewOut.pBuffer);

    // 15 columns and 4 rows, up to the input's last column and row.
    source.rectROI = {5, 6, 20, 10};
    EXPECT_EQ(S_OK, GetSubPixelBufferPair(source, destination, viewIn, viewOut));
    EXPECT_TRUE(out.GuardsIntact());
    EXPECT_EQ(destination.At(5, 6), viewOut.pBuffer);
    EXPECT_EQ(15, viewOut.nWidth);
    for (int32_t y = 0; y < 4; ++y) EXPECT_TRUE(std::equal(viewIn.Row(y), viewIn.At(15, y), viewOut.Row(y)));
    // Column 19 of row 0 is outside the region but inside the input, so it is copied. Column 20
    // exists just in the wider output and keeps its 0.
    EXPECT_EQ(in.At(19, 0, 3), out.At(19, 0, 3));
    EXPECT_EQ(0, out.At(20, 0));

    // 25 × 12 pixels don't fit into 20 × 10.
    EXPECT_EQ(E_INVALIDARG, GetSubPixelBufferPair(destination, source, viewIn, viewOut));
    EXPECT_EQ(E_INVALIDARG, GetSubPixelBufferPair(source, PixelBuffer{}, viewIn, viewOut));
}

TEST(PixelBuffer, KnowsTheBytesOfEachFormat) {
    const int32_t expected[] = {3, 6, 4, 8, 1, 2};
    for (int32_t format = 0; format < 6; ++format) {
        int32_t bytes = 0;
        EXPECT_EQ(S_OK, GetBytesPerPixel(static_cast<PixelFormat>(format), bytes));
        EXPECT_EQ(expected[format], bytes);
    }
    // A value that no format has, to show that a failed call leaves the argument alone.
    int32_t bytes = 77;
    EXPECT_EQ(E_NOTIMPL, GetBytesPerPixel(static_cast<PixelFormat>(6), bytes));
    EXPECT_EQ(77, bytes);
}

}  // namespace
}  // namespace pixora
