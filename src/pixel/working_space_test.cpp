/*
 * Checks the shared colour context against fixed numbers and against slower ways to the same
 * result. Single colours are pinned to known values; Convert then makes them the reference for
 * whole buffers and split planes, and the two-step path is the reference for host rows in one
 * pass. Other tests take 8-bit colours there and back, convert on two threads at once and pass
 * input that must be refused. Conversions work in place, so sources and references are kept as
 * separate copies.
 */
#include "pixel/working_space.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <thread>
#include <vector>

#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using testing::BufferOf;
using testing::GuardedPlane;
using Colour = std::array<uint16_t, 3>;  // red, green, blue

const CROMMRGBColorContext& g_context = g_ROMMRGBColorContext;

// The conversion of one colour that ColorTransform follows.
void Convert(uint16_t& red, uint16_t& green, uint16_t& blue, ColorSpace from, ColorSpace to) {
    // At most one of these conditions holds for a pair, so no colour is converted twice; a pair
    // that is not listed leaves it as it is.
    if (from == SRGB_SPACE && to == ROMMRGB_SPACE) g_context.SRGBToProPhotoRGB(red, green, blue, 65535);
    if (from == SRGB64_SPACE && to == ROMMRGB_SPACE) g_context.SRGB64ToProPhotoRGB(red, green, blue, 65535);
    if (from == ROMMRGB_SPACE && to == SRGB_SPACE) g_context.ProPhotoRGBToSRGB(red, green, blue);
    if (from == ROMMRGB_SPACE && to == SRGB64_SPACE) g_context.ProPhotoRGBToSRGB64(red, green, blue);
    for (uint16_t* value : {&red, &green, &blue}) {
        // Cut before scaling: 300 becomes 255 and then 65280, which still fits 16 bits. On the way
        // back 65535 / 256 gives 255, the fraction being dropped.
        if (from == SRGB_SPACE && to == SRGB64_SPACE) *value = std::min<uint16_t>(*value, 255) * 256;
        if (from == SRGB64_SPACE && to == SRGB_SPACE) *value /= 256;
    }
}

struct Pair {
    ColorSpace from, to;
};
constexpr Pair kPairs[] = {{SRGB_SPACE, ROMMRGB_SPACE}, {SRGB64_SPACE, ROMMRGB_SPACE},
                           {ROMMRGB_SPACE, SRGB_SPACE}, {ROMMRGB_SPACE, SRGB64_SPACE},
                           {SRGB_SPACE, SRGB64_SPACE},  {SRGB64_SPACE, SRGB_SPACE}};

TEST(WorkingSpace, TablesAndKnownColours) {
    // Decoding ends at 4096, not 4095: 128 / 255 is 0.21586 in linear light, and 0.21586 * 4096
    // gives 884. That last value is also an index, which is why the encoding table has 4097
    // entries.
    EXPECT_EQ((std::array{0, 1, 12, 884, 4060, 4096}),
              (std::array<int, 6>{
                  g_context.m_pixelSRGBFastGammaDecode[0], g_context.m_pixelSRGBFastGammaDecode[1],
                  g_context.m_pixelSRGBFastGammaDecode[10], g_context.m_pixelSRGBFastGammaDecode[128],
                  g_context.m_pixelSRGBFastGammaDecode[254], g_context.m_pixelSRGBFastGammaDecode[255]}));
    // Index 2048 is linear 0.5, which sRGB encodes as 0.7354, and 0.7354 * 255 rounds to 188.
    EXPECT_EQ((std::array{0, 1, 13, 188, 255, 255}),
              (std::array<int, 6>{
                  g_context.m_pixelSRGBFastGammaEncode[0], g_context.m_pixelSRGBFastGammaEncode[1],
                  g_context.m_pixelSRGBFastGammaEncode[16], g_context.m_pixelSRGBFastGammaEncode[2048],
                  g_context.m_pixelSRGBFastGammaEncode[4095], g_context.m_pixelSRGBFastGammaEncode[4096]}));
    // The sRGB curve starts as a straight line with slope 12.92, so the smallest step of linear
    // light already comes out as 13.
    EXPECT_EQ(13, g_context.m_pixelSRGB64FastGammaEncode[1]);

    struct Case {
        Pair pair;
        Colour in, out;
    };
    // Red of 65535 labelled as 8-bit sRGB must give the same as 255, and grey must keep three
    // equal channels. The 65532 of 16-bit white is 16383 * 4, the highest 14-bit value moved up by
    // two bits.
    const Case cases[] = {
        {{SRGB_SPACE, ROMMRGB_SPACE}, {255, 0, 0}, {34277, 5851, 1164}},
        {{SRGB_SPACE, ROMMRGB_SPACE}, {128, 128, 128}, {14144, 14144, 14144}},
        {{SRGB_SPACE, ROMMRGB_SPACE}, {255, 255, 255}, {65535, 65535, 65535}},
        {{SRGB_SPACE, ROMMRGB_SPACE}, {65535, 0, 0}, {34277, 5851, 1164}},
        {{SRGB64_SPACE, ROMMRGB_SPACE}, {65535, 65535, 65535}, {65532, 65532, 65532}},
        // 0.52302 + 0.346692, 0.08928 + 0.8627 and 0.017757 + 0.109468 of that white.
        {{SRGB64_SPACE, ROMMRGB_SPACE}, {65535, 65535, 0}, {56994, 62385, 8337}},
        {{ROMMRGB_SPACE, SRGB64_SPACE}, {65535, 65535, 65535}, {65535, 65535, 65535}},
        {{ROMMRGB_SPACE, SRGB_SPACE}, {65535, 0, 0}, {255, 0, 0}},
    };
    // Taken by value, because Convert overwrites the input, which then holds the result to
    // compare.
    for (Case c : cases) {
        Convert(c.in[0], c.in[1], c.in[2], c.pair.from, c.pair.to);
        EXPECT_EQ(c.out, c.in);
    }
}

TEST(WorkingSpace, SingleColoursOutsideTheTables) {
    uint16_t red = 300, green = 128, blue = 0;
    // Red 300 has to be cut to 255 here as well, or the result would differ from the table's for
    // 255.
    SRGB8ToROMMRGB16(red, green, blue, 65535, true);
    Colour expected{255, 128, 0};
    g_context.SRGBToProPhotoRGB(expected[0], expected[1], expected[2], 65535);
    EXPECT_EQ(expected, (Colour{red, green, blue}));

    // 16-bit values are rounded to the 8-bit table; its last entry serves the highest of them.
    const Colour in{65535, 65535, 65535};
    Colour out;
    EXPECT_EQ(S_OK, g_context.SRGBToProPhotoRGBDouble(in.data(), out.data(), 65535, 65535, true, true));
    EXPECT_EQ((Colour{65535, 65535, 65535}), out);
    // 128 / 255 decodes to 0.2158605; the ROMM curve makes 0.4266 of it.
    const Colour grey{128, 128, 128};
    EXPECT_EQ(S_OK, g_context.SRGBToProPhotoRGBDouble(grey.data(), out.data(), 255, 65535, true, true));
    // The expected value is about 27962 and not rounded, so one unit either way is allowed.
    for (const uint16_t value : out) EXPECT_NEAR(std::pow(0.2158605, 1 / 1.8) * 65535, value, 1);
    const Colour pureRed{255, 0, 0};
    EXPECT_EQ(S_OK, g_context.SRGBToProPhotoRGBDouble(pureRed.data(), out.data(), 255, 10000, true, false));
    // Without the ROMM curve the shares of red stand as they are: 0.52302, 0.08928 and 0.017757
    // times 10000, rounded to the nearest.
    EXPECT_EQ((Colour{5230, 893, 178}), out);
    EXPECT_EQ(E_POINTER, g_context.SRGBToProPhotoRGBDouble(nullptr, out.data(), 255, 65535, true, true));
}

TEST(WorkingSpace, Every8BitColourSurvives) {
    // The full run has 4096 * 4096 colours, one for each 24-bit value. A sanitized run takes 240
    // rows, 17 apart; as 17 is odd, the upper four bits of green still go through their 16 values.
    const int32_t step = testing::kSanitized ? 17 : 1;
    const testing::SwitchesRestored restored;
    GuardedPlane<uint16_t> all(4096, 4096 / step);
    for (int32_t y = 0; y < 4096 / step; ++y) {
        for (int32_t x = 0; x < 4096; ++x) {
            // x fills blue and the lower half of green, the row fills the upper half of green and
            // red. With step 1, x = 0x123 and y = 0x456 make 0x456123: blue 0x23, green 0x61, red
            // 0x45.
            const int32_t colour = (y * step) << 12 | x;
            for (int c = 0; c < 3; ++c) all.At(x, y, c) = colour >> (8 * c) & 255;
            // Alpha goes far above 255 and differs between neighbours, so a kernel that cuts or
            // mixes it up fails the comparison below.
            all.At(x, y, 3) = static_cast<uint16_t>(x * 31 + y);
        }
    }
    int32_t changed = 0;
    for (int32_t y = 0; y < 4096 / step; ++y) {
        for (int32_t x = 0; x < 4096; ++x) {
            uint16_t red = all.At(x, y, 2), green = all.At(x, y, 1), blue = all.At(x, y, 0);
            g_context.SRGBToProPhotoRGB(red, green, blue, 65535);
            g_context.ProPhotoRGBToSRGB(red, green, blue);
            changed += red != all.At(x, y, 2) || green != all.At(x, y, 1) || blue != all.At(x, y, 0);
        }
    }
    // One check of the total keeps a broken table from reporting millions of single failures.
    EXPECT_EQ(0, changed);
    for (const InstructionSet set : testing::AvailableInstructionSets()) {
        testing::UseInstructionSet(set);
        auto copy = all;
        PixelBuffer buffer = BufferOf(copy.View(), SRGB_SPACE);
        EXPECT_EQ(S_OK, g_context.ColorTransform(buffer, ROMMRGB_SPACE));
        // Without this, two calls that do nothing would pass as a perfect round trip.
        EXPECT_FALSE(copy == all);
        EXPECT_EQ(S_OK, g_context.ColorTransform(buffer, SRGB_SPACE));
        EXPECT_TRUE(copy == all) << static_cast<int>(set);
    }
}

TEST(WorkingSpace, BuffersAndPlanesEqualSingleColours) {
    for (const Pair& pair : kPairs) {
        // Widths 1 to 17 leave every possible remainder for loops that take up to 16 pixels at
        // once, and include rows too short for one such step.
        for (const int32_t width : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 6001}) {
            SCOPED_TRACE(::testing::Message() << pair.from << " to " << pair.to << ", width " << width);
            const auto source = GuardedPlane<uint16_t>(width, 9).FillWithNoise(width);
            auto expected = source;
            std::vector<GuardedPlane<uint16_t>> planes, expectedPlanes;
            for (int c = 0; c < 3; ++c) planes.emplace_back(width, 9, 1, c);
            for (int32_t y = 0; y < 9; ++y) {
                for (int32_t x = 0; x < width; ++x) {
                    // Has to come before Convert, which replaces the source samples in expected.
                    for (int c = 0; c < 3; ++c) planes[c].At(x, y) = expected.At(x, y, c);
                    // Pixels hold blue, green, red and alpha, while Convert takes red first, hence
                    // the indices 2, 1, 0.
                    Convert(expected.At(x, y, 2), expected.At(x, y, 1), expected.At(x, y, 0), pair.from,
                            pair.to);
                }
            }
            // Takes over the shape of the planes; the loops below replace the samples.
            expectedPlanes = planes;
            for (int32_t y = 0; y < 9; ++y) {
                for (int32_t x = 0; x < width; ++x) {
                    for (int c = 0; c < 3; ++c) expectedPlanes[c].At(x, y) = expected.At(x, y, c);
                }
            }
            // The lambda starts from a fresh copy in each call, since a second transform of the
            // same samples would convert them twice.
            testing::ExpectSameInEveryWay([&] {
                auto result = source;
                PixelBuffer buffer = BufferOf(result.View(), pair.from);
                EXPECT_EQ(S_OK, g_context.ColorTransform(buffer, pair.to));
                EXPECT_EQ(pair.to, buffer.eColorSpace);
                // Samples stay in 16-bit storage; depth and boundary are what tells that 8-bit
                // sRGB ends at 255.
                EXPECT_EQ(pair.to == SRGB_SPACE ? 8 : 16, buffer.nColorDepth);
                EXPECT_EQ(pair.to == SRGB_SPACE ? 255 : 65535, buffer.nChannelBoundary);
                EXPECT_TRUE(result == expected);
                return true;
            });
            testing::ExpectSameInEveryWay([&] {
                auto result = planes;
                PixelBuffer buffers[3];
                for (int c = 0; c < 3; ++c) buffers[c] = BufferOf(result[c].View(), pair.from);
                EXPECT_EQ(S_OK,
                          g_context.ColorTransformSplitBGR(buffers[0], buffers[1], buffers[2], pair.to));
                EXPECT_EQ(pair.to, buffers[2].eColorSpace);
                EXPECT_TRUE(result == expectedPlanes);
                return true;
            });
        }
    }
}

TEST(WorkingSpace, ThreadsConvertAtTheSameTime) {
    const auto source = GuardedPlane<uint16_t>(601, 97).FillWithNoise();
    // The result is later compared with an earlier run and not with the source, because 8-bit sRGB
    // brings samples above 255 back as 255 at most.
    const auto thereAndBack = [&](ColorSpace space) {
        auto result = source;
        PixelBuffer buffer = BufferOf(result.View(), space);
        EXPECT_EQ(S_OK, g_context.ColorTransform(buffer, ROMMRGB_SPACE));
        EXPECT_EQ(S_OK, g_context.ColorTransform(buffer, space));
        return result;
    };
    const auto expected8 = thereAndBack(SRGB_SPACE), expected16 = thereAndBack(SRGB64_SPACE);
    const auto repeat = [&](ColorSpace space, const GuardedPlane<uint16_t>& expected) {
        for (int i = 0; i < 20; ++i) EXPECT_TRUE(thereAndBack(space) == expected);
    };
    // The thread is joined when other is destroyed. It is declared after expected8 and the
    // lambdas, so these outlive it.
    std::jthread other(repeat, SRGB_SPACE, std::cref(expected8));
    repeat(SRGB64_SPACE, expected16);
}

TEST(WorkingSpace, HostRowsInOnePassEqualTwoSteps) {
    struct Case {
        PixelFormat format;
        ColorSpace space;
        int32_t boundary;
    };
    constexpr int32_t kWidth = 37, kHeight = 11;
    // The third case puts 8-bit colours into PF_BGRA64, so that pixel format and colour space vary
    // independently.
    for (const Case& c : {Case{PF_BGRA32, SRGB_SPACE, 255},
                          {PF_BGR24, SRGB_SPACE, 255},
                          {PF_BGRA64, SRGB_SPACE, 255},
                          {PF_BGRA64, SRGB64_SPACE, 65535}}) {
        const int32_t rowBytes = PixelLayoutOf(c.format).BytesPerPixel() * kWidth;
        auto host = GuardedPlane<uint8_t>(rowBytes, kHeight, 1, 6).FillWithNoise();
        auto result = host, expectedResult = host;
        const auto describe = [&](GuardedPlane<uint8_t>& bytes) {
            BufferData data;
            data.pBuffer = bytes.View().first;
            data.nWidth = kWidth;
            data.nHeight = kHeight;
            data.nStride = static_cast<int32_t>(bytes.View().stride);
            data.nChannelBoundary = c.boundary;
            data.ePixelFormat = c.format;
            data.eColorSpace = c.space;
            return data;
        };
        GuardedPlane<uint16_t> direct(kWidth, kHeight), steps(kWidth, kHeight);
        direct.FillWithNoise();
        PixelBuffer buffer = BufferOf(direct.View(), ROMMRGB_SPACE),
                    expected = BufferOf(steps.View(), c.space);
        // 29 by 9 pixels, smaller than the picture and away from its corner, so a read that
        // ignores the offset or runs too far shows up.
        const MVRECT rect{3, 1, 32, 10};
        const auto scaleAlpha = [&](auto scale) {  // has 8 bits beside colours of 8 bits
            // The test of the space holds for the whole loop or not at all: with SRGB64_SPACE
            // alpha already has 16 bits and stays as it is.
            for (int32_t i = 0; i < kWidth * kHeight && c.space == SRGB_SPACE; ++i) {
                uint16_t& alpha = steps.At(i % kWidth, i / kWidth, 3);
                alpha = scale(alpha);
            }
        };
        if (c.format == PF_BGR24) {
            // This format has no one-pass read, so both buffers begin with the same noise as
            // working-space colours and the write can still be compared.
            steps = direct;
            expected.eColorSpace = ROMMRGB_SPACE;
            EXPECT_EQ(E_NOTIMPL, g_context.ReadHostRowsToProPhotoRGB(describe(host), rect, buffer));
        } else {
            // Both begin equal, so the comparison also covers the pixels that the rectangle does
            // not fill.
            direct = steps;
            EXPECT_EQ(S_OK, g_context.ReadHostRowsToProPhotoRGB(describe(host), rect, buffer));
            EXPECT_EQ(S_OK, ReadHostRows(describe(host), rect, expected));
            EXPECT_EQ(S_OK, g_context.ColorTransform(expected, ROMMRGB_SPACE));
            // ColorTransform leaves alpha alone, so the two steps still hold 8 bits here. Times
            // 257 spreads them over 16: 128 becomes 32896 and 255 becomes 65535.
            scaleAlpha([](uint16_t alpha) { return std::min<int>(alpha, 255) * 257; });
        }
        EXPECT_TRUE(direct == steps);

        EXPECT_EQ(S_OK, g_context.WriteProPhotoRGBToHostRows(buffer, describe(result)));
        EXPECT_EQ(S_OK, g_context.ColorTransform(expected, c.space));
        // Undoes the factor of 257, as 32896 >> 8 is 128, and has to happen before the rows are
        // written.
        scaleAlpha([](uint16_t alpha) { return alpha >> 8; });
        EXPECT_EQ(S_OK, WriteHostRows(expected, describe(expectedResult)));
        EXPECT_TRUE(result == expectedResult);

        EXPECT_EQ(E_INVALIDARG,
                  g_context.ReadHostRowsToProPhotoRGB(describe(host), {0, 0, kWidth + 1, 1}, buffer));
        // The buffer now claims one row more than the picture has.
        buffer.nHeight = kHeight + 1;
        EXPECT_EQ(E_INVALIDARG, g_context.WriteProPhotoRGBToHostRows(buffer, describe(result)));
    }
}

TEST(WorkingSpace, RefusesWhatItCannotConvert) {
    GuardedPlane<uint16_t> plane(4, 4);
    const auto untouched = plane;
    struct Case {
        int32_t from, to;
        HRESULT result;
    };
    for (const Case& c : {Case{0, 5, E_NOTIMPL},
                          {5, 8, E_NOTIMPL},
                          {1, 5, E_INVALIDARG},
                          {5, 1, E_INVALIDARG},
                          {5, 5, S_OK}}) {
        PixelBuffer buffer = BufferOf(plane.View(), static_cast<ColorSpace>(c.from));
        EXPECT_EQ(c.result, g_context.ColorTransform(buffer, static_cast<ColorSpace>(c.to)));
        // The label stays too, so a refused buffer still describes the samples it holds.
        EXPECT_EQ(c.from, buffer.eColorSpace);
    }
    PixelBuffer mask = BufferOf(plane.View(), SRGB_SPACE), empty;
    mask.nChannel = 1;
    EXPECT_EQ(E_INVALIDARG, g_context.ColorTransform(mask, ROMMRGB_SPACE));
    EXPECT_EQ(E_POINTER, g_context.ColorTransform(empty, ROMMRGB_SPACE));
    PixelBuffer noRows = BufferOf(plane.View(), ROMMRGB_SPACE);
    // Nothing is left to convert, yet the call succeeds and relabels the buffer, as its new
    // boundary shows.
    noRows.nHeight = 0;
    EXPECT_EQ(S_OK, g_context.ColorTransform(noRows, SRGB_SPACE));
    EXPECT_EQ(255, noRows.nChannelBoundary);
    // The calls above share this plane, so one comparison shows that none of them wrote a sample.
    EXPECT_TRUE(plane == untouched);
}

}  // namespace
}  // namespace pixora
