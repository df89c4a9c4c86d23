/*
 * Checks ApplyWarp against a plain calculation in double precision, pixel by pixel. The test
 * blends the shifts of four field cells, converts them to pixels and lets InterpolatePixel give
 * the expected colour. Places where rounding alone decides the outcome are left out of the
 * comparison.
 */
#include "warp/warp_apply.h"

#include <gtest/gtest.h>

#include <random>

#include "pixel/interpolate.h"

namespace pixora {
namespace {

// For a picture that is larger than its field, as large, and far smaller.
TEST(WarpApply, SamplesAsASinglePixelWould) {
    constexpr int32_t kColumns = 201, kRows = 23;
    // The fixed seed gives the same field and pictures in each run.
    std::minstd_rand random(1);
    std::vector<WarpCell> cells(kColumns * kRows);
    for (int32_t i = 0; i < kColumns * kRows; ++i) {
        // Shifts from -2 to 2 cells in steps of 0.001. Columns 40 to 130 keep the value that a
        // cell is created with.
        const auto shift = [&] { return static_cast<float>(random() % 4001) / 1000 - 2; };
        if (i % kColumns < 40 || i % kColumns > 130)
            cells[i].v = WarpVector{KeptInside(shift(), i % kColumns, kColumns),
                                    KeptInside(shift(), i / kColumns, kRows)};
    }
    const ConstWarpVectorData field{cells.data(), kColumns, kRows, kColumns};

    for (const auto& [width, height] : {std::pair{433, 51}, {kColumns, kRows}, {31, 7}, {2, 2}}) {
        OwnedPixelBuffer in, out;
        for (OwnedPixelBuffer* buffer : {&in, &out}) {
            // The stride is 12 elements longer than the 4 channels of a row, so confusing it with
            // the width would show.
            ASSERT_EQ(S_OK, CreatePixelBuffer(width, height, 4 * width + 12, 16, 65535, *buffer));
        }
        std::generate_n(in.pBuffer, in.nStride * height, std::ref(random));
        ASSERT_EQ(S_OK, CWarpingHandler().ApplyWarp({in, 0, 0, width, height}, out, field, in.Rect()));

        // Cells for each pixel. Dividing a shift by this turns cells into pixels: at a width of 2,
        // rx is 200, and a shift of 2 cells is 0.01 pixels.
        const double rx = (kColumns - 1.0) / (width - 1), ry = (kRows - 1.0) / (height - 1);
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) {
                double px = x, py = y;
                for (int32_t i = 0; i < 4; ++i) {
                    // i counts through the 2 by 2 cells around the position, its low bit choosing
                    // the column and its high bit the row.
                    const int32_t column = int32_t(x * rx) + i % 2, row = int32_t(y * ry) + i / 2;
                    const double weight = (1 - std::abs(x * rx - column)) * (1 - std::abs(y * ry - row));
                    const WarpVector v =
                        field.At(std::min(column, kColumns - 1), std::min(row, kRows - 1))->v;
                    // At the last pixel the second column would be 201, behind the field. Its
                    // weight is zero up to rounding, so the minimum above only keeps the read
                    // inside.
                    px += weight * v[0] / rx;
                    py += weight * v[1] / ry;
                }
                px = std::clamp(px, 0.0, width - 1.0);
                py = std::clamp(py, 0.0, height - 1.0);
                // On the very line between the cubic and the bilinear rule, rounding chooses.
                const auto isOnLine = [](double p, int32_t size) {
                    return std::min(std::abs(p - 1), std::abs(p - (size - 2))) < 1e-5;
                };
                if (isOnLine(px, width) || isOnLine(py, height)) continue;
                // So it does between two of the 256 steps that the bilinear rule has.
                const auto isOnStep = [](double p) {
                    return p != std::round(p) && std::abs(std::remainder(p, 1 / 256.0)) < 1e-5;
                };
                const bool bCubic = detail::HasCubicNeighbours(width, height, px, py);
                if (!bCubic && (isOnStep(px) || isOnStep(py))) continue;
                uint16_t expected[3];
                InterpolatePixel(in.pBuffer, width, height, in.nStride, px, py, expected, 0.5f);
                for (int32_t c = 0; c < 3; ++c)
                    ASSERT_NEAR(expected[c], out.At(x, y)[c], 1) << x << ", " << y << " of " << width;
                const auto isTie = [](double p) { return std::abs(p - std::floor(p) - 0.5) < 1e-5; };
                if (isTie(px) || isTie(py)) continue;
                // The fourth channel is not blended but taken from the nearest source pixel, so it
                // must match exactly. Halfway between two pixels either may be chosen, hence the
                // skip before.
                ASSERT_EQ(in.At(int32_t(px + 0.5), int32_t(py + 0.5))[3], out.At(x, y)[3]);
            }
        }
    }
}

}  // namespace
}  // namespace pixora
