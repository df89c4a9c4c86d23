/*
 * Moves noise from pictures in host memory through CBufferControl into 16-bit sample buffers and
 * back, and compares the samples that arrive with those that left. HostPicture owns the host's
 * side and offers the same pixels as one block or as a table of row pointers, so one test body can
 * run both forms. Typed tests repeat this for 8-bit and 16-bit samples, while plain tests pin what
 * depends on one depth: use in place, the byte that is written and the refusals. Preparing comes
 * before writing back, because the first call gives the buffer the size and the channel boundary
 * that the second relies on.
 */
#include "pixel/buffer_control.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <vector>

#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::GuardedPlane;
using Control = CBufferControl;

// A host picture of 8- or 16-bit BGRA with padded rows, offered in both forms.
template <class T>
class HostPicture {
public:
    // Padding counts samples, not bytes: 33 pixels of 16 bits with padding 4 make a stride of 136
    // samples, which the layout states as 272 bytes.
    HostPicture(int32_t width, int32_t height, int32_t padding) : m_plane(width, height, 4, padding) {
        const auto view = m_plane.View();
        for (int32_t y = 0; y < height; ++y) m_rows.push_back(reinterpret_cast<uint8_t*>(view.Row(y)));
        BufferLayout layout;
        layout.nWidth = width;
        layout.nHeight = height;
        layout.nStride = static_cast<int32_t>(view.stride * sizeof(T));
        layout.nColorDepth = 8 * sizeof(T);
        layout.nChannelBoundary = std::numeric_limits<T>::max();
        layout.ePixelFormat = sizeof(T) == 1 ? PF_BGRA32 : PF_BGRA64;
        layout.eColorSpace = sizeof(T) == 1 ? SRGB_SPACE : ROMMRGB_SPACE;
        // A mark without influence on the pixels. The tests look for it in the buffers to see that
        // the host's own data travels along.
        layout.byHostData[0] = 1;
        m_layout = layout;
    }
    // The row pointers lead into this object's plane, so a copied picture would still point at the
    // pixels of the first one.
    HostPicture(const HostPicture&) = delete;

    // Both forms point into this object and are valid only while it lives. A block gives the first
    // row and leaves the others to the stride; a chunk lists the address of each row.
    BufferData Block() { return {{m_rows[0]}, m_layout}; }
    BufferDataChunk Rows() { return {{m_rows.data()}, m_layout}; }
    HostRows Form(bool chunk) { return chunk ? HostRows(Rows()) : HostRows(Block()); }
    GuardedPlane<T>& Pixels() { return m_plane; }

private:
    GuardedPlane<T> m_plane;
    std::vector<uint8_t*> m_rows;
    BufferLayout m_layout;
};

template <class T>
class HostPictures : public ::testing::Test {};
using SampleTypes = ::testing::Types<uint8_t, uint16_t>;
TYPED_TEST_SUITE(HostPictures, SampleTypes);

// Sends a region through a buffer into a second picture and compares that whole picture, so a
// stray write beside the region shows as well as a wrong sample inside it.
TYPED_TEST(HostPictures, RegionsComeBackBitForBitAndNothingElseIsWritten) {
    const int32_t width = 301, height = 67;
    HostPicture<TypeParam> source(width, height, 6);
    source.Pixels().FillWithNoise(1);
    // The whole picture, a region with a margin on each side, and the single last pixel, where
    // reading one column or row too far would leave the picture.
    const MVRECT regions[] = {
        {0, 0, width, height}, {3, 5, width - 2, height - 1}, {width - 1, height - 1, width, height}};
    for (const MVRECT& region : regions) {
        for (const bool chunk : {false, true}) {
            // Builds its target and buffer anew, so each call starts from the same noise and the
            // results can be compared with each other.
            const auto throughBuffer = [&] {
                HostPicture<TypeParam> target(width, height, 10);
                target.Pixels().FillWithNoise(2);
                HostRows host = target.Form(chunk);
                host.rectROI = region;
                OwnedPixelBuffer buffer;
                EXPECT_EQ(S_OK, Control::m_fnPreProcessInputBufferROI(source.Form(chunk), buffer, region));
                // The copy has rows without padding, whatever the host's stride: the second region
                // is 296 pixels wide and gives 1184 samples.
                EXPECT_EQ(region.Width() * 4, buffer.nStride);
                EXPECT_EQ(1, buffer.byHostData[0]);
                EXPECT_EQ(source.Block().eColorSpace, buffer.eColorSpace);
                EXPECT_EQ(source.Pixels().At(region.left, region.top, 2), buffer.pBuffer[2]);
                EXPECT_EQ(S_OK, Control::m_fnPostProcessOutputBufferROI(host, buffer));
                return target.Pixels();
            };
            testing::ExpectSameInEveryWay(throughBuffer);

            // Same seed and padding as the target, so the two differ only where the region is
            // copied in.
            GuardedPlane<TypeParam> expected(width, height, 4, 10);
            expected.FillWithNoise(2);
            for (int32_t y = region.top; y < region.bottom; ++y) {
                std::copy(&source.Pixels().At(region.left, y), &source.Pixels().At(region.right, y),
                          &expected.At(region.left, y));
            }
            EXPECT_TRUE(throughBuffer() == expected) << "chunk " << chunk << ", left " << region.left;
        }
    }
}

TYPED_TEST(HostPictures, PairsComeBackWhole) {
    for (const bool chunk : {false, true}) {
        HostPicture<TypeParam> source(33, 21, 2), target(33, 21, 4);
        source.Pixels().FillWithNoise();
        const auto untouched = source.Pixels();
        OwnedPixelBuffer in, out;
        ASSERT_EQ(S_OK, Control::m_fnPreProcessBuffer(source.Form(chunk), target.Form(chunk), in, out));
        // Stands in for an effect that changes nothing. It goes row by row because the strides can
        // differ: 16-bit blocks used in place have 134 samples per row here and 136 there.
        for (int32_t y = 0; y < 21; ++y) std::copy(in.Row(y), in.At(33, y), out.Row(y));
        EXPECT_EQ(S_OK, Control::m_fnPostProcessOutputBuffer(target.Form(chunk), out));
        for (int32_t y = 0; y < 21; ++y) {
            EXPECT_TRUE(
                std::equal(&source.Pixels().At(0, y), &source.Pixels().At(33, y), &target.Pixels().At(0, y)));
        }
        EXPECT_TRUE(target.Pixels().GuardsIntact());
        EXPECT_TRUE(source.Pixels() == untouched);
    }
}

TEST(BufferControl, SixteenBitBlocksAreUsedInPlaceUnlessACopyIsForced) {
    HostPicture<uint16_t> host(33, 21, 4);
    const BufferData block = host.Block();
    OwnedPixelBuffer buffer;
    ASSERT_EQ(S_OK, Control::m_fnPreProcessInputBuffer(block, buffer));
    EXPECT_EQ(&host.Pixels().At(0, 0), buffer.pBuffer);
    EXPECT_EQ(136, buffer.nStride);
    // The buffer is the host's own memory here, so success means that there was nothing to copy.
    EXPECT_EQ(S_OK, Control::m_fnPostProcessOutputBuffer(block, buffer));
    ASSERT_EQ(S_OK, Control::m_fnPreProcessInputBuffer(block, buffer, true));
    EXPECT_NE(&host.Pixels().At(0, 0), buffer.pBuffer);
    // 33 pixels of 4 samples, without the host's 4 samples of padding: the forced copy has rows of
    // its own.
    EXPECT_EQ(132, buffer.nStride);

    BufferData region = block;
    region.rectROI = {0, 0, 33, 21};
    OwnedPixelBuffer out;
    ASSERT_EQ(S_OK, Control::m_fnPreProcessBufferROI(region, region, buffer, out));
    EXPECT_EQ(&host.Pixels().At(0, 0), out.pBuffer);
    // One column less than the picture is enough to give the output memory of its own, which the
    // next check shows by looking for an address outside the host's pixels.
    region.rectROI.right = 32;
    ASSERT_EQ(S_OK, Control::m_fnPreProcessBufferROI(region, region, buffer, out));
    EXPECT_FALSE(out.pBuffer >= &host.Pixels().At(0, 0) && out.pBuffer <= &host.Pixels().At(32, 20));
}

// The boundary of the buffer, not its colour depth, decides which byte is written: the depth stays
// 8 in both rounds, yet 255 takes the low byte and 65535 the high one.
TEST(BufferControl, TheRightByteArrives) {
    HostPicture<uint8_t> host(16, 16, 0);
    BufferData block = host.Block();
    block.rectROI = {0, 0, 16, 16};
    for (const int32_t boundary : {255, 65535}) {
        OwnedPixelBuffer in, out;
        ASSERT_EQ(S_OK, Control::m_fnPreProcessBufferROI(block, block, in, out));
        EXPECT_EQ(255, out.nChannelBoundary);
        EXPECT_EQ(8, out.nColorDepth);
        out.nChannelBoundary = boundary;
        for (int32_t i = 0; i < 1024; ++i) {
            // The low byte of 255 tells cutting from rounding. For i = 300 the sample is 44 * 256
            // + 255 = 11519, which must arrive as 44, while rounding would give 45.
            out.pBuffer[i] = static_cast<uint16_t>(boundary == 255 ? i % 256 : i % 256 * 256 + 255);
        }
        ASSERT_EQ(S_OK, Control::m_fnPostProcessOutputBufferROI(block, out));
        for (int32_t i = 0; i < 1024; ++i) ASSERT_EQ(i % 256, host.Pixels().View().first[i]);
    }
}

TEST(BufferControl, ThreeBytePicturesLoseAlphaOnly) {
    GuardedPlane<uint16_t> samples(17, 3, 4, 0);
    samples.FillWithNoise();
    OwnedPixelBuffer buffer;
    ASSERT_EQ(S_OK, CreatePixelBuffer(17, 3, 68, 16, 65535, buffer));
    std::copy_n(samples.View().first, 17 * 3 * 4, buffer.pBuffer);
    testing::ExpectSameInEveryWay([&] {
        GuardedPlane<uint8_t> output(18, 4, 3, 2);  // larger than the buffer
        BufferData host;
        host.pBuffer = output.View().first;
        host.nWidth = 18;
        host.nHeight = 4;
        host.nStride = static_cast<int32_t>(output.View().stride);
        host.nChannelBoundary = 255;
        host.ePixelFormat = PF_BGR24;
        // Called directly, since m_fnPostProcessOutputBuffer accepts neither three-byte pixels nor
        // a host picture of another size. Here the host may be larger than the buffer.
        EXPECT_EQ(S_OK, WriteHostRows(buffer, host));
        for (int32_t y = 0; y < 3; ++y) {
            for (int32_t i = 0; i < 17 * 3; ++i) {
                // i runs over the colours of a row: i = 50 is channel 2 of pixel 16. The fourth
                // sample of each pixel has no place in the output.
                EXPECT_EQ(samples.At(i / 3, y, i % 3) >> 8, output.At(i / 3, y, i % 3));
            }
            // The column to the right of the buffer's 17 keeps the 0 it started with.
            EXPECT_EQ(0, output.At(17, y));
        }
        EXPECT_TRUE(output.GuardsIntact());
        return output;
    });
}

TYPED_TEST(HostPictures, PlanesAndPixelsSplitColours) {
    HostPicture<TypeParam> host(41, 13, 2);
    host.Pixels().FillWithNoise();
    for (const bool chunk : {false, true}) {
        std::vector<OwnedPixelBuffer> planes(3);
        // A span of fixed size needs exactly three elements, which is why the vector is created
        // with three.
        ASSERT_EQ(S_OK, Control::m_fnPreProcessInputBufferBGR(
                            host.Form(chunk), std::span<OwnedPixelBuffer, 3>(planes), {2, 1, 40, 12}));
        for (int32_t i = 0; i < 38 * 11; ++i) {
            const int32_t x = i % 38, y = i / 38;
            uint16_t RGB[3];
            ASSERT_EQ(S_OK, Control::m_fnGetPixelRGB(host.Form(chunk), x + 2, y + 1, RGB));
            for (int32_t c = 0; c < 3; ++c) {
                // Planes are tightly packed and start at the region's corner: i = 40 is x = 2, y =
                // 1 in the plane and pixel (4, 2) of the host.
                ASSERT_EQ(host.Pixels().At(x + 2, y + 1, c), planes[c].pBuffer[i]);
                // Planes run blue, green, red, but a single pixel is answered as red, green, blue,
                // hence the reversed index.
                ASSERT_EQ(host.Pixels().At(x + 2, y + 1, c), RGB[2 - c]);
            }
        }
        EXPECT_EQ(1, planes[0].nChannel);
    }
}

TEST(BufferControl, SourceRegionsAreCopied) {
    HostPicture<uint16_t> host(41, 13, 2);
    host.Pixels().FillWithNoise();
    OwnedPixelBuffer source, copy;
    ASSERT_EQ(S_OK, Control::m_fnPreProcessInputBuffer(host.Block(), source));
    // Starts below any possible duration, so the check also shows that the time was written. 0 is
    // allowed for a clock too coarse to notice the copy.
    double seconds = -1;
    ASSERT_EQ(S_OK, Control::m_fnCopySourceROI(source, copy, {5, 6, 41, 13}, &seconds));
    EXPECT_GE(seconds, 0);
    EXPECT_EQ(ROMMRGB_SPACE, copy.eColorSpace);
    EXPECT_EQ(1, copy.byHostData[0]);
    EXPECT_EQ(36 * 4, copy.nStride);
    // The region is 36 x 7 pixels from (5, 6), so row 0 of the copy is row 6 of the host.
    for (int32_t y = 0; y < 7; ++y) {
        EXPECT_TRUE(std::equal(copy.Row(y), copy.At(36, y), &host.Pixels().At(5, y + 6)));
    }
}

TEST(BufferControl, BadRegionsAreRefused) {
    HostPicture<uint8_t> host(20, 10, 4);
    host.Pixels().FillWithNoise();
    const auto untouched = host.Pixels();
    OwnedPixelBuffer buffer, out, planes[3];
    constexpr int32_t kFar = std::numeric_limits<int32_t>::max();
    // Each of the first four passes one edge by a single pixel, and the fifth is empty. The width
    // of the last one does not fit into 32 bits, so a check that relies on the width alone could
    // be misled by the overflow.
    const MVRECT regions[] = {{-1, 0, 20, 10}, {0, -1, 20, 10}, {0, 0, 21, 10},
                              {0, 0, 20, 11},  {7, 0, 7, 10},   {-kFar, 0, kFar, 10}};
    for (const MVRECT& rect : regions) {
        SCOPED_TRACE(&rect - regions);
        BufferData block = host.Block();
        EXPECT_EQ(E_INVALIDARG, Control::m_fnPreProcessInputBufferROI(block, buffer, rect));
        EXPECT_EQ(E_INVALIDARG, Control::m_fnPreProcessInputBufferROI(host.Rows(), buffer, rect));
        EXPECT_EQ(E_INVALIDARG, Control::m_fnPreProcessInputBufferBGR(block, planes, rect));
        block.rectROI = rect;
        EXPECT_EQ(E_INVALIDARG, Control::m_fnPreProcessBufferROI(block, block, buffer, out));
        EXPECT_EQ(E_INVALIDARG, Control::m_fnPostProcessOutputBufferROI(block, buffer));
    }
    EXPECT_TRUE(host.Pixels() == untouched);

    ASSERT_EQ(S_OK, CreatePixelBuffer(7, 7, 28, 8, 255, buffer));
    // The region lies inside the picture but is one column wider than the buffer, so the row
    // reader has to compare it with both.
    EXPECT_EQ(E_INVALIDARG, ReadHostRows(host.Rows(), {0, 0, 8, 7}, buffer));
    EXPECT_EQ(E_INVALIDARG, ReadHostRows(host.Rows(), {0, 0, 7, 8}, buffer));
    // No rows to read: ReadHostRows accepts this and leaves the buffer's samples at 0, while the
    // functions of CBufferControl refuse an empty region.
    EXPECT_EQ(S_OK, ReadHostRows(host.Rows(), {3, 5, 10, 5}, buffer));
    EXPECT_EQ(7 * 28, std::count(buffer.pBuffer, buffer.pBuffer + 7 * 28, 0));
}

TEST(BufferControl, BadInputStopsAtTheDoor) {
    HostPicture<uint8_t> host(20, 10, 4);
    host.Pixels().FillWithNoise();
    const auto untouched = host.Pixels();
    OwnedPixelBuffer buffer;
    // Takes a good block, spoils it with the given change and hands it in, so each case differs
    // from valid input in one point only.
    const auto whole = [&](auto change) {
        BufferData block = host.Block();
        change(block);
        return Control::m_fnPreProcessInputBuffer(block, buffer);
    };
    const auto chunk = [&](auto change) {
        BufferDataChunk rows = host.Rows();
        change(rows);
        return Control::m_fnPreProcessInputBuffer(rows, buffer);
    };
    const auto writeBack = [&](int32_t width, int32_t height) {
        CreatePixelBuffer(width, height, width * 4, 8, 255, buffer);
        return Control::m_fnPostProcessOutputBuffer(host.Block(), buffer);
    };
    const auto pixel = [&](int32_t x, int32_t y) {
        uint16_t RGB[3];
        return Control::m_fnGetPixelRGB(host.Rows(), x, y, RGB);
    };
    // Functions rather than results, so that each call runs in the loop below, in this order. They
    // share one buffer, and a case may find what an earlier one left in it.
    const std::pair<HRESULT, std::function<HRESULT()>> cases[] = {
        {E_POINTER, [&] { return whole([](BufferData& data) { data.pBuffer = nullptr; }); }},
        {E_POINTER, [&] { return chunk([](BufferDataChunk& data) { data.ppBuffer = nullptr; }); }},
        {E_NOTIMPL, [&] { return whole([](BufferData& data) { data.ePixelFormat = PF_GRAY16; }); }},
        {E_NOTIMPL, [&] { return chunk([](BufferDataChunk& data) { data.ePixelFormat = PF_BGR24; }); }},
        {E_FAIL, [&] { return writeBack(19, 10); }},
        {E_FAIL, [&] { return writeBack(20, 11); }},
        {E_INVALIDARG, [&] { return pixel(20, 0); }},
        {E_INVALIDARG, [&] { return pixel(0, -1); }},
        {E_POINTER, [&] { return Control::m_fnGetPixelRGB(host.Block(), 0, 0, nullptr); }},
        {E_POINTER, [&] { return Control::m_fnCopySourceROI(PixelBuffer{}, buffer, {0, 0, 1, 1}); }},
        {E_OUTOFMEMORY,
         [&] {
             // Gives the memory back first. A buffer that already has the right size would be
             // kept, and the failing allocation would not be reached.
             buffer = {};
             platform::FailPagesAfter(0);
             return whole([](BufferData&) {});
         }},
    };
    for (const auto& [expected, run] : cases)
        EXPECT_EQ(expected, run()) << "case " << &run - &cases[0].second;
    EXPECT_TRUE(host.Pixels() == untouched);
}

}  // namespace
}  // namespace pixora
