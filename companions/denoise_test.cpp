/*
 * Tests the denoise object through its interface, above all against a slow second calculation in
 * double precision. Pictures are painted by a function or filled with noise, and Denoised sends
 * them through a new object and checks the guards around the result. NaiveDenoiser takes the same
 * steps one block after the other: roots of light, their means, what is to be removed from both,
 * and the way back to samples. The other tests check properties, such as flat colours that stay,
 * tiles without seams, measured amounts and refused calls.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>

#include "denoise_testing.h"
#include "runtime/kernel_testing.h"
#include "runtime/rect.h"

namespace pixora::testing {
namespace {

using Pixels = GuardedPlane<uint16_t>;

struct Place {
    int32_t x = 0, y = 0;
};

// Runs the object once. `rect` is relative to the picture, and an empty one asks for all of it;
// `start` is where the picture lies in a larger one, which sets its place on the grid of blocks.
Pixels Denoised(const Pixels& picture, const DenoiseValues& values, float fRatio = 1, MVRECT rect = {},
                Place start = {}) {
    if (rect.IsEmpty()) rect = picture.View().Rect();
    const auto pDenoise = MakeDenoiser(values);
    DenoiseImage source = RecordOf(picture.View(), start.x, start.y);
    source.resize_ratio = fRatio;
    Pixels result(rect.Width(), rect.Height());
    const DenoiseImage wanted = RecordOf(result.View(), rect.left, rect.top);
    EXPECT_EQ(pDenoise->SetImage(&source), S_OK);
    EXPECT_EQ(pDenoise->GetImage(&wanted), S_OK);
    EXPECT_TRUE(result.GuardsIntact());
    return result;
}

template <class Sample>
Pixels Painted(int32_t width, int32_t height, Sample sample) {
    Pixels picture(width, height);
    for (int32_t y = 0; y < height; ++y) {
        // At column 0 the index i runs on through the whole row, four samples to a pixel. The
        // samples are asked for in this fixed order, on which repeatable noise depends.
        for (int32_t i = 0; i < 4 * width; ++i) picture.At(0, y, i) = sample(i / 4, y, i % 4);
    }
    return picture;
}

Pixels FlatNoise(int32_t side) {
    // The fixed seed gives the same picture on each call. The roots spread by 7.68, which is 30
    // times the 0.256 of one amount, and zero is more than 16 deviations away, so squaring loses
    // no sign.
    std::mt19937 random(1);
    std::normal_distribution<double> root(128, 7.68);
    return Painted(side, side,
                   [&](int32_t, int32_t, int32_t) { return std::lround(std::pow(root(random), 2)); });
}

TEST(Denoise, FlatColoursAndAmountsOfZeroChangeNothing) {
    for (const std::array<int, 4> colour : {std::array{0, 65535, 1, 7}, {12345, 54321, 65534, 65535}}) {
        const Pixels flat = Painted(70, 33, [&](int32_t, int32_t, int32_t c) { return colour[c]; });
        EXPECT_TRUE(Denoised(flat, {100, 0, 0, 100, 0}) == flat);
    }
    // 256 * y + x takes each of the 65,536 values once, so every grey has to survive the way to
    // roots and back exactly.
    const Pixels all = Painted(256, 256, [](int32_t x, int32_t y, int32_t) { return 256 * y + x; });
    EXPECT_TRUE(Denoised(all, {}) == all);
    // So small a ratio leaves noise whose square is 0 in single precision. It has to count as no
    // noise, or the curves would be divided by zero.
    EXPECT_TRUE(Denoised(all, {100, 0, 0, 100, 0}, 1e-30f) == all);
}

TEST(Denoise, ARatioOutOfRangeCountsAsOne) {
    const Pixels noise = FlatNoise(40), expected = Denoised(noise, {40, 0, 0, 40, 0});
    // Shows that a valid ratio does change the result; otherwise the equalities below would prove
    // nothing.
    EXPECT_FALSE(Denoised(noise, {40, 0, 0, 40, 0}, 0.5f) == expected);
    for (const float fRatio : {0.0f, -1.0f, 2.0f, NAN})
        EXPECT_TRUE(Denoised(noise, {40, 0, 0, 40, 0}, fRatio) == expected);
}

using Colour = std::array<double, 3>;  // red, green and blue, or Y, U and V
using Block = std::array<double, 64>;

// Colours at the places of a rectangle.
struct Field {
    MVRECT rect;
    // Starts with zeros, on which Removed adds up its blocks. The size is taken from `rect`, which
    // must therefore be declared before it.
    std::vector<Colour> colours = std::vector<Colour>(rect.Width() * rect.Height());

    Colour& At(int32_t x, int32_t y) { return colours[(y - rect.top) * rect.Width() + x - rect.left]; }
};

// Sample x of the cosine wave with frequency u. The divisors give each wave a length of 1, so the
// transform keeps the variance of white noise, and the same table read the other way round is its
// inverse.
double Wave(int32_t u, int32_t x) {
    return std::cos((2 * x + 1) * u * std::numbers::pi / 16) / (u ? 2 : std::sqrt(8));
}

// One direction of the cosine transform, by its definition. It turns the block over, so two make the whole.
Block Transformed(const Block& block, bool bBack) {
    static const Block kWaves = [] {
        Block waves;
        for (int32_t i = 0; i < 64; ++i) waves[i] = Wave(i / 8, i % 8);
        return waves;
    }();
    Block result{};
    // Each step adds one product. For i = 77, `to` is 1, `from` is 1 and `line` is 5: sample 13 of
    // the block, in column 5, goes times wave 1 at place 1 into result 41, which is row 5. Columns
    // become rows, and a second call turns them back.
    for (int32_t i = 0; i < 512; ++i) {
        const int32_t to = i / 64, from = i / 8 % 8, line = i % 8;
        result[8 * line + to] += kWaves[bBack ? 8 * from + to : 8 * to + from] * block[8 * from + line];
    }
    return result;
}

// The whole method in double precision, one block after the other. Places are those on the grid.
class NaiveDenoiser {
public:
    NaiveDenoiser(const DenoiseValues& values, double ratio) : m_values(values) {
        // An amount of 100 is 40 above 60 and counts as 100 + 1600 / 32 = 150, a deviation of 38.4
        // at a ratio of 1.
        const double above = std::max(values.nLAmount - 60, 0);
        m_noise[0] = ratio * 0.256 * (values.nLAmount + above * above / 32);
        m_noise[1] = ratio * 0.256 * 1.9 * values.nCAmount;
    }

    Pixels Denoise(Pixels picture, Place start) const {
        const int32_t width = picture.View().width, height = picture.View().height;
        // At least 64 places of margin on each side, so that the blocks over a border pixel, and
        // the means these need, are complete. Places outside the picture repeat its nearest border
        // pixel. Left and top are multiples of 32, so the blocks begin where the grid has them.
        Field roots{{-64, -64, (start.x + width + 79) & ~15, (start.y + height + 79) & ~15}};
        ForEach(roots, [&](int32_t x, int32_t y) {
            return RootsOf(
                &picture.At(std::clamp(x - start.x, 0, width - 1), std::clamp(y - start.y, 0, height - 1)));
        });
        // Mean x covers the columns 4 x to 4 x + 7. With a right end of 144 the last one is 34,
        // which covers 136 to 143, so no mean reads beyond the roots.
        Field means{{-16, -16, roots.rect.right / 4 - 1, roots.rect.bottom / 4 - 1}};
        ForEach(means, [&](int32_t x, int32_t y) {
            Colour sum{};
            // Dividing the sum of 64 pixels by 8 and not by 64 gives the very number that the
            // transform has as coefficient 0. What is removed from a mean can so be put into a
            // block unchanged.
            for (int32_t i = 0; i < 192; ++i)
                sum[i / 64] += roots.At(4 * x + i % 8, 4 * y + i / 8 % 8)[i / 64] / 8;
            return sum;
        });
        // The order matters: what the means lose is needed as coefficient 0 of the blocks of
        // roots.
        Field fromMeans = Removed(means, nullptr), removed = Removed(roots, &fromMeans);
        for (int32_t i = 0; i < width * height; ++i) {
            const int32_t x = i % width, y = i / width;
            // Reads the roots and not the picture, so overwriting the picture pixel by pixel does
            // no harm.
            WriteClean(roots.At(x + start.x, y + start.y), removed, x + start.x, y + start.y,
                       &picture.At(x, y));
        }
        return picture;
    }

private:
    static void ForEach(Field& field, auto colour) {
        for (int32_t y = field.rect.top; y < field.rect.bottom; ++y) {
            for (int32_t x = field.rect.left; x < field.rect.right; ++x) field.At(x, y) = colour(x, y);
        }
    }

    static Colour RootsOf(const uint16_t* pixel) {
        constexpr double kToSRGB[3][3] = {{2.05627441, -0.79296875, -0.263305664},
                                          {-0.211914062, 1.24902344, -0.037109375},
                                          {-0.0152587891, -0.14050293, 1.15576172}};
        Colour c;
        for (int32_t i = 0; i < 3; ++i) {
            // Pixels hold blue, green and red in this order, and the matrix has red first.
            const double light =
                kToSRGB[i][0] * pixel[2] + kToSRGB[i][1] * pixel[1] + kToSRGB[i][2] * pixel[0];
            // Light can be negative, as the working space holds colours outside sRGB. The root
            // keeps the sign: 9 becomes 1, and -9 becomes -1.
            c[i] = std::copysign(std::sqrt(std::abs(light) + 16) - 4, light);
        }
        return {(c[0] + c[1] + c[2]) / std::sqrt(3), (c[0] - c[2]) / std::sqrt(2),
                (c[0] - 2 * c[1] + c[2]) / std::sqrt(6)};
    }

    // The inverse of the turn in RootsOf. Both are linear, so it also serves for differences such
    // as the removed part.
    static Colour ToRGB(const Colour& c) {
        const double Y = c[0] / std::sqrt(3), U = c[1] / std::sqrt(2), V = c[2] / std::sqrt(6);
        return {Y + V + U, Y - 2 * V, Y + V - U};
    }

    // The variance of white noise in a coefficient of means, which have half of their pixels in common with
    // their neighbours.
    static double NoiseInMeans(int32_t k) {
        // Row and column directions are independent, so their variances multiply. Neighbouring
        // means share half of their pixels and so half of their variance, and those farther apart
        // share none. For u = 0 the eight places give 1 and the 14 neighbouring pairs 14 / 8 / 2 =
        // 0.875, in all 1.875.
        double noise[2] = {};
        for (int32_t i = 0; i < 128; ++i) {
            const int32_t u = i / 64 ? k / 8 : k % 8, x = i / 8 % 8, distance = std::abs(x - i % 8);
            if (distance < 2) noise[i / 64] += Wave(u, x) * Wave(u, i % 8) / (distance + 1);
        }
        return noise[0] * noise[1];
    }

    // Without pFromMeans the field is that of the means itself.
    Field Removed(Field& field, Field* pFromMeans) const {
        Block noise;
        for (int32_t k = 0; k < 64; ++k) noise[k] = pFromMeans ? 1 : NoiseInMeans(k);
        Field removed{field.rect};
        for (int32_t y = field.rect.top; y + 8 <= field.rect.bottom; y += 2) {
            // The rows 0, 2, 4 and 6 begin at the columns 0, 2, 2 and 0, and then it repeats.
            const int32_t first = (y & 7) == 2 || (y & 7) == 4 ? 2 : 0;
            for (int32_t x = field.rect.left + first; x + 8 <= field.rect.right; x += 4) {
                Block planes[3];
                for (int32_t i = 0; i < 192; ++i)
                    planes[i / 64][i % 64] = field.At(x + i % 8, y + i / 8 % 8)[i / 64];
                for (Block& plane : planes) plane = Transformed(Transformed(plane, false), false);
                Shrink(planes, noise, pFromMeans);
                for (int32_t p = 0; p < 3; ++p) {
                    // Has to follow Shrink, which also scales coefficient 0. In the field of means
                    // nothing of it goes, as there is no coarser field to judge it.
                    planes[p][0] = pFromMeans ? BetweenMeans(*pFromMeans, x, y)[p] : 0;
                    const Block gone = Transformed(Transformed(planes[p], true), true);
                    // Colour is shrunk in every second row of blocks, and they count twice.
                    const double weight = p == 0 ? 1 : y % 4 == 0 ? 2 : 0;
                    // Over each pixel away from the rim the fades of luminance blocks sum up to 8,
                    // hence the division. Colour has half as many blocks, whose double weight
                    // gives 8 again.
                    for (int32_t i = 0; i < 64; ++i)
                        removed.At(x + i % 8, y + i / 8)[p] +=
                            weight * Fade(i % 8) * Fade(i / 8) * gone[i] / 8;
                }
            }
        }
        return removed;
    }

    // Rises from 0.25 over 0.75 and 1.25 to 1.75 and falls the same way, so two blocks four
    // columns apart add up to 2 at each column they share.
    static double Fade(int32_t i) { return 2 - std::abs(7 - 2 * i) / 4.0; }

    // Blocks begin at even places, but means only at every fourth. For x = 6 it takes the means 1
    // and 2, which begin at 4 and 8; for x = 8 it takes mean 2 twice. The shift rounds down for
    // negative places too, where a division would not.
    static Colour BetweenMeans(Field& means, int32_t x, int32_t y) {
        Colour sum{};
        for (int32_t i = 0; i < 12; ++i)
            sum[i / 4] += means.At((x + i % 2 * 2) >> 2, (y + i / 2 % 2 * 2) >> 2)[i / 4] / 4;
        return sum;
    }

    // Leaves of each coefficient what is to be removed.
    void Shrink(Block (&planes)[3], const Block& noise, bool bFine) const {
        // One energy for luminance and one for U and V together, so both colour differences shrink
        // by the same factor and the hue of what goes is kept. Coefficient 0 has no part in it.
        Block energies[2];
        for (int32_t k = 0; k < 64; ++k) {
            energies[0][k] = k ? std::pow(planes[0][k], 2) / noise[k] : 0;
            energies[1][k] = k ? (std::pow(planes[1][k], 2) + std::pow(planes[2][k], 2)) / noise[k] : 0;
        }
        // At least one of the two amounts must be above 0, or this is 0 / 0.
        const double ratio = m_noise[1] / std::max(m_noise[0], m_noise[1]);
        for (int32_t k = 0; k < 64; ++k) {
            double around[2] = {};
            int32_t count = 0;
            for (int32_t i = 0; i < 9; ++i) {
                const int32_t u = k % 8 + i % 3 - 1, v = k / 8 + i / 3 - 1;
                // Leaves out places beyond the block and coefficient 0. The average is then over 4
                // coefficients at k = 63, 8 at k = 9 and 9 further inside.
                if (u < 0 || u > 7 || v < 0 || v > 7 || u + v == 0) continue;
                for (int32_t group = 0; group < 2; ++group) around[group] += energies[group][8 * v + u];
                ++count;
            }
            // Strong luminance makes colour at the same place stay, so coloured edges are not
            // washed out.
            around[1] += around[0] * ratio * ratio / 2;
            for (int32_t p = 0; p < 3; ++p) {
                const double least = p == 0 ? 1.6 : bFine ? 5 : 10;
                const bool bFinest = bFine && std::max(k % 8, k / 8) > 3;
                const int32_t keep = p ? m_values.nCDetail : bFinest ? m_values.nLDetail : m_values.nLThird;
                const double variances = around[p > 0] / (count * std::pow(m_noise[p > 0], 2));
                // All goes up to `least` variances, half at 2.5 times as many and nothing from 4
                // times. A keep value of 50 limits what goes to three quarters, and 100 to one
                // half.
                planes[p][k] *= (1 - keep / 200.0) * std::clamp((4 - variances / least) / 3, 0.0, 1.0);
            }
        }
    }

    static void WriteClean(const Colour& before, Field& removed, int32_t x, int32_t y, uint16_t* pixel) {
        constexpr double kFromSRGB[3][3] = {{0.523013351, 0.34670178, 0.130284869},
                                            {0.0892639938, 0.862700171, 0.0480358351},
                                            {0.0177566039, 0.109453487, 0.872789909}};
        const double white = std::sqrt(65535 + 16) - 4;
        Colour clean, energy{};
        for (int32_t p = 0; p < 3; ++p) clean[p] = before[p] - removed.At(x, y)[p];
        clean = ToRGB(clean);
        for (int32_t i = 0; i < 128; ++i) {  // 16 columns, of which those in the middle count twice
            // For x = 9 these are the columns 4 to 15, with 8 to 11 twice. The four columns from a
            // multiple of 4 on thus share one energy.
            const int32_t column = (x & ~3) + (i % 16 < 12 ? i % 16 - 4 : i % 16 - 12);
            const Colour gone = ToRGB(removed.At(column, y + i / 16 - 4));
            for (int32_t c = 0; c < 3; ++c) energy[c] += gone[c] * gone[c] / 128;
        }
        for (int32_t c = 0; c < 3; ++c) {
            const bool bDark = clean[c] < white / 2;
            // The distance to the nearer end, black or white. The lower limit keeps the division
            // sound for roots at or beyond an end.
            const double way = std::max(bDark ? clean[c] : white - clean[c], 1e-3);
            const double strength = std::min(energy[c] / (way * way), 2.14);
            // Moves the root towards that end where much was removed close to it. At the highest
            // strength, 2.14 * 2.02 * 0.2313 is just below 1, so the correction reaches the end
            // but does not pass it.
            clean[c] += (bDark ? -1 : 1) * way * strength * std::max(strength - 0.12, 0.0) * 0.2313;
            clean[c] = std::copysign(std::pow(std::abs(clean[c]) + 4, 2) - 16, clean[c]);
        }
        for (int32_t c = 0; c < 3; ++c) {
            const double light =
                kFromSRGB[c][0] * clean[0] + kFromSRGB[c][1] * clean[1] + kFromSRGB[c][2] * clean[2];
            // Adding a half makes the cast round, and the clamp must come before it. The fourth
            // sample is not written and stays.
            pixel[2 - c] = static_cast<uint16_t>(std::clamp(light + 0.5, 0.0, 65535.0));
        }
    }

    DenoiseValues m_values;
    double m_noise[2];  // the deviation to remove from luminance and from colour
};

TEST(Denoise, EqualsANaiveCalculationUpToTheBorders) {
    struct Case {
        int32_t width, height;
        DenoiseValues values;
        float fRatio = 1;
        Place start;
    };
    // The sizes include pictures smaller than a block and one wider than a tile of 512 columns;
    // the starts include a negative one and one far beyond the period of the grid.
    const Case kCases[] = {
        {1, 1, {40, 0, 0, 40, 0}},
        {2, 70, {100, 10, 30, 90, 20}},
        {531, 3, {100, 10, 30, 90, 20}, 1, {7, 1000}},
        {67, 59, {60, 0, 0, 0, 0}, 1, {-3, 5}},
        {67, 59, {0, 0, 0, 60, 50}},
        {67, 59, {60, 100, 0, 30, 0}, 0.5f, {9, 14}},
    };
    for (const auto& [width, height, values, fRatio, start] : kCases) {
        for (const uint32_t highest : {65535, 3000}) {
            const Pixels picture = Pixels(width, height).FillWithNoise(1, highest);
            Pixels result = Denoised(picture, values, fRatio, {}, start);
            const Place onGrid{start.x & 31, start.y & 31};
            Pixels expected = NaiveDenoiser(values, fRatio).Denoise(picture, onGrid);
            // Makes sure that noise really was removed. A single pixel is repeated all around,
            // hence flat, and stays as it is.
            ASSERT_EQ(expected == picture, width == 1);
            for (int32_t y = 0; y < height; ++y) {
                for (int32_t i = 0; i < 4 * width; ++i)
                    ASSERT_NEAR(result.At(0, y, i), expected.At(0, y, i), i % 4 == 3 ? 0 : 1)
                        << i / 4 << ", " << y << " of " << width << " x " << height;
            }
        }
    }
}

Pixels CutOut(Pixels& picture, const MVRECT& rect) {
    return Painted(rect.Width(), rect.Height(), [&](int32_t x, int32_t y, int32_t c) {
        return picture.At(rect.left + x, rect.top + y, c);
    });
}

TEST(Denoise, RectanglesPartsAndTilesHaveNoSeams) {
    Pixels picture = Pixels(600, 260).FillWithNoise(2, 3000);
    for (const DenoiseValues& values : {DenoiseValues{90, 0, 0, 80, 0}, {.nLAmount = 90}, {.nCAmount = 80}}) {
        Pixels whole = Denoised(picture, values);
        // The whole picture is cut into tiles 304 columns wide: half of 600, rounded up to a
        // multiple of 16. The last rectangle lies across that seam.
        for (const MVRECT& rect :
             {MVRECT{0, 0, 1, 1}, {599, 259, 600, 260}, {53, 100, 556, 160}, {290, 3, 310, 257}}) {
            const Pixels expected = CutOut(whole, rect);
            EXPECT_TRUE(Denoised(picture, values, 1, rect) == expected);
            // A margin of 60 is more than the 44 pixels the method reads around a pixel. With its
            // start passed on, the cut out part has its blocks at the same places, so the results
            // must be equal to the bit.
            const MVRECT around = GrowWithin(rect, 60, picture.View().Rect());
            EXPECT_TRUE(Denoised(CutOut(picture, around), values, 1, RelativeTo(rect, around),
                                 {around.left, around.top}) == expected);
        }
    }
    ExpectSameInEveryWay([&] { return Denoised(picture, {90, 0, 0, 80, 0}); });
}

// All of a block but its mean goes, so what stays is made of means alone.
TEST(Denoise, SoftSlopesHaveNoSteps) {
    const Pixels slope =
        Painted(160, 160, [](int32_t x, int32_t y, int32_t) { return 12000 + 80 * x + 60 * y; });
    Pixels result = Denoised(slope, {60, 0, 0, 60, 0});
    for (const Place& next : {Place{1, 0}, {0, 1}}) {
        double steps[2] = {};  // from even places, and from odd ones
        // Stays 47 pixels away from the borders, where the repeated pixels bend the slope. Blocks
        // begin at even places, so a step between blocks would show up in one of the two sums.
        for (int32_t i = 48; i < 112; ++i)
            steps[i % 2] += result.At(i + next.x, i + next.y, 1) - result.At(i, i, 1);
        EXPECT_NEAR(steps[0] / steps[1], 1, 0.05);
    }
}

TEST(Denoise, KeepValuesLeaveTheirShareOfFlatNoise) {
    constexpr int32_t kSide = 300;
    const Pixels picture = FlatNoise(kSide);
    // A keep value of 100 leaves half of each removed coefficient and 50 a quarter. The rest, up
    // to 12 percent, is noise that even a value of 0 does not take away.
    for (const auto& [nKeep, nPercent] : {std::pair{0, 12}, {50, 30}, {100, 53}}) {
        Pixels result = Denoised(picture, {30, nKeep, nKeep, 30, nKeep});
        double squares = 0;
        for (int32_t i = 0; i < 3 * kSide * kSide; ++i)
            squares += std::pow(std::sqrt(result.At(i / 3 % kSide, i / 3 / kSide, i % 3)) - 128, 2);
        EXPECT_NEAR(100 * std::sqrt(squares / (3 * kSide * kSide)) / 7.68, nPercent, 2);
    }
}

TEST(Denoise, MeasuresNoise) {
    const auto measure = [](Pixels picture) {
        DenoiseImage record = RecordOf(picture.View());
        // The nines show that all five values are overwritten: the three keep values must come
        // back as 0.
        DenoiseValues values{9, 9, 9, 9, 9}, ofChunks;
        EXPECT_EQ(MakeDenoiser()->GetAutoValues(&record, &values), S_OK);
        std::vector<uint16_t*> rows;
        for (int32_t y = 0; y < record.nHeight; ++y) rows.push_back(picture.View().Row(y));
        // No valid stride, to show that separate rows are found by their pointers alone.
        record.nStride = 1;
        record.pData = rows.data();
        EXPECT_EQ(MakeDenoiser()->GetAutoValuesChunk(&record, &ofChunks), S_OK);
        EXPECT_EQ(std::memcmp(&values, &ofChunks, sizeof(values)), 0);
        EXPECT_EQ(values.nLDetail | values.nLThird | values.nCDetail, 0);
        return std::pair(values.nLAmount, values.nCAmount);
    };
    const auto [nLAmount, nCAmount] = measure(FlatNoise(600));
    // What noise of 30 in each sample of the working space is in the luminance and colours of sRGB.
    EXPECT_NEAR(nLAmount, 35.4, 3);
    EXPECT_NEAR(nCAmount, 28.4, 1.5);
    EXPECT_EQ(measure(Painted(1, 1, [](int32_t, int32_t, int32_t) { return 999; })), std::pair(0, 0));
    const auto chessboard = [](int32_t x, int32_t y, int32_t) { return (x + y) % 2 * 65535; };
    // The picture has more pixels than are measured, so strips are skipped: 119 of the 125 that
    // would fit. The pattern is grey, which leaves colour at 0, while luminance stops at its
    // limit.
    EXPECT_EQ(measure(Painted(1100, 1000, chessboard)), std::pair(100, 0));
}

TEST(Denoise, RefusesWhatItCannotWriteSafely) {
    const Pixels picture = Pixels(20, 10).FillWithNoise();
    Pixels result(8, 4);
    const auto pDenoise = MakeDenoiser({.nLAmount = 20});
    const auto get = [&](int32_t x, int32_t y) {
        const DenoiseImage record = RecordOf(result.View(), x, y);
        return pDenoise->GetImage(&record);
    };
    EXPECT_EQ(get(0, 0), E_INVALIDARG);
    DenoiseImage source = RecordOf(picture.View());
    ASSERT_EQ(pDenoise->SetImage(&source), S_OK);
    // For 8 x 4 pixels out of 20 x 10 the last valid places are 12 and 6. Adding the width to
    // INT32_MAX would overflow.
    for (const auto& [x, y] : {std::pair{-1, 0}, {0, -1}, {13, 0}, {0, 7}, {INT32_MAX, 0}})
        EXPECT_EQ(get(x, y), E_INVALIDARG);
    EXPECT_EQ(pDenoise->GetImage(nullptr), E_POINTER);
    EXPECT_EQ(pDenoise->SetCDetail(101), E_INVALIDARG);
    pDenoise->Reset();
    EXPECT_EQ(get(0, 0), E_INVALIDARG);
    // Twenty pixels of four 16-bit samples need 160 bytes.
    source.nStride = 158;
    EXPECT_EQ(pDenoise->SetImage(&source), E_INVALIDARG);
    EXPECT_TRUE(result == Pixels(8, 4));
}

}  // namespace
}  // namespace pixora::testing
