#include <gtest/gtest.h>

#include <array>
#include <cmath>

#include "denoise_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora::testing {
namespace {

using Pixels = GuardedPlane<uint16_t>;

Pixels Denoised(const Pixels& picture, const DenoiseValues& values, float fRatio = 1, MVRECT rect = {}) {
    if (rect.IsEmpty()) rect = picture.View().Rect();
    const auto pDenoise = MakeDenoiser(values);
    DenoiseImage source = RecordOf(picture.View());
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
        for (int32_t i = 0; i < 4 * width; ++i) picture.At(0, y, i) = sample(i / 4, y, i % 4);
    }
    return picture;
}

Pixels FlatNoise(int32_t side) {
    std::mt19937 random(1);
    std::normal_distribution<double> root(128, 7.68);
    return Painted(side, side,
                   [&](int32_t, int32_t, int32_t) { return std::lround(std::pow(root(random), 2)); });
}

TEST(Denoise, OnePixelInAGreyField) {
    Pixels picture =
        Painted(101, 101, [](int32_t x, int32_t y, int32_t) { return x == 50 && y == 50 ? 20000 : 16384; });
    EXPECT_NEAR(Denoised(picture, {.nLAmount = 20}).At(50, 50), 18091, 2);
    EXPECT_NEAR(Denoised(picture, {.nLAmount = 20}).At(51, 50), 16313, 2);
    EXPECT_NEAR(Denoised(picture, {.nLAmount = 20, .nLDetail = 100}).At(50, 50), 18658, 2);
    EXPECT_NEAR(Denoised(picture, {.nLAmount = 20, .nLThird = 100}).At(50, 50), 18460, 2);
    EXPECT_NEAR(Denoised(picture, {.nLAmount = 40}, 0.5f).At(50, 50), 18091, 2);
    for (const float fRatio : {0.0f, -1.0f, 2.0f, NAN})
        EXPECT_NEAR(Denoised(picture, {.nLAmount = 20}, fRatio).At(50, 50), 18091, 2);
    EXPECT_TRUE(Denoised(picture, {.nLAmount = 20}, 1e-30f) == picture);
    EXPECT_TRUE(Denoised(picture, {.nCAmount = 20}) == picture);

    picture.At(50, 50, 0) = picture.At(50, 50, 1) = 16384;
    Pixels red = Denoised(picture, {.nCAmount = 20});
    EXPECT_NEAR(red.At(50, 50, 2), 17552, 2);
    EXPECT_NEAR(red.At(50, 50, 1), 17548, 2);
    EXPECT_NEAR(red.At(50, 50, 0), 17548, 2);
}

TEST(Denoise, FlatColoursAndAmountsOfZeroChangeNothing) {
    for (const std::array<int, 4> colour : {std::array{0, 65535, 1, 7}, {12345, 54321, 65534, 65535}}) {
        const Pixels flat = Painted(70, 33, [&](int32_t, int32_t, int32_t c) { return colour[c]; });
        EXPECT_TRUE(Denoised(flat, {100, 0, 0, 100, 0}) == flat);
    }
    const Pixels all = Painted(256, 256, [](int32_t x, int32_t y, int32_t) { return 256 * y + x; });
    EXPECT_TRUE(Denoised(all, {}) == all);
}

// Whole planes in double precision.
Pixels DenoisedNaively(Pixels picture, const DenoiseValues& values) {
    using Values = std::vector<double>;
    const int32_t width = picture.View().width, height = picture.View().height, count = width * height;
    const auto smooth = [&](const Values& plane, int32_t step) {
        Values sums(count);
        for (int32_t i = 0; i < 9 * count; ++i) {
            const int32_t at = i / 9, dx = i % 3 - 1, dy = i / 3 % 3 - 1;
            const int32_t x = std::clamp(at % width + dx * step, 0, width - 1);
            const int32_t y = std::clamp(at / width + dy * step, 0, height - 1);
            sums[at] += plane[y * width + x] * (dx ? 1 : 2) * (dy ? 1 : 2) / 16;
        }
        return sums;
    };
    const auto sample = [&](int32_t i, int32_t c) -> uint16_t& {
        return picture.At(i % width, i / width, c);
    };
    const double kAxes[3][3] = {{1, 1, 1}, {-1, 0, 1}, {1, -2, 1}}, kSquares[] = {3, 2, 6};
    const double kNoise[] = {0.8004, 0.2729, 0.1198, 0.0578, 0.0286};
    Values removed(3 * count);
    for (int32_t p = 0; p < 3; ++p) {
        Values plane(count), band(count), squares(count);
        for (int32_t i = 0; i < 3 * count; ++i)
            plane[i / 3] += std::sqrt(sample(i / 3, i % 3) / kSquares[p]) * kAxes[p][i % 3];
        for (int32_t level = 0; level < (p ? 5 : 4); ++level) {
            const Values next = smooth(plane, 1 << level);
            for (int32_t i = 0; i < count; ++i) squares[i] = std::pow(band[i] = plane[i] - next[i], 2);
            const Values energy = smooth(squares, 1 << level);
            const double T = 2 * std::pow(0.256 * (p ? values.nCAmount : values.nLAmount) * kNoise[level], 2);
            const double keep = p ? values.nCDetail : level ? values.nLThird : values.nLDetail;
            for (int32_t i = 0; i < 3 * count; ++i) {
                removed[i] += band[i / 3] * (1 - keep / 200) * T / std::max(energy[i / 3], T) *
                              kAxes[p][i % 3] / std::sqrt(kSquares[p]);
            }
            plane = next;
        }
    }
    for (int32_t i = 0; i < 3 * count; ++i) {
        const double root = std::max(std::sqrt(sample(i / 3, i % 3)) - removed[i], 0.0);
        sample(i / 3, i % 3) = std::min(std::lround(root * root), 65535L);
    }
    return picture;
}

TEST(Denoise, EqualsANaiveCalculationUpToTheBorders) {
    const DenoiseValues values{100, 10, 30, 90, 20};
    for (const auto& [width, height] : {std::pair{1, 1}, {2, 70}, {531, 3}, {67, 59}}) {
        const Pixels picture = Pixels(width, height).FillWithNoise();
        Pixels result = Denoised(picture, values), expected = DenoisedNaively(picture, values);
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t i = 0; i < 4 * width; ++i)
                ASSERT_NEAR(result.At(0, y, i), expected.At(0, y, i), i % 4 == 3 ? 0 : 1)
                    << i / 4 << ", " << y;
        }
    }
}

TEST(Denoise, RectanglesAndTilesHaveNoSeams) {
    Pixels picture = Pixels(600, 260).FillWithNoise(2, 3000);
    for (const DenoiseValues& values : {DenoiseValues{90, 0, 0, 80, 0}, {.nLAmount = 90}, {.nCAmount = 80}}) {
        Pixels whole = Denoised(picture, values);
        for (const MVRECT& rect :
             {MVRECT{0, 0, 1, 1}, {599, 259, 600, 260}, {44, 100, 556, 160}, {290, 3, 310, 257}}) {
            const auto cut = [&](int32_t x, int32_t y, int32_t c) {
                return whole.At(rect.left + x, rect.top + y, c);
            };
            EXPECT_TRUE(Denoised(picture, values, 1, rect) == Painted(rect.Width(), rect.Height(), cut));
        }
    }
    ExpectSameInEveryWay([&] { return Denoised(picture, {90, 0, 0, 80, 0}); });
}

TEST(Denoise, KeepValuesLeaveTheirShareOfFlatNoise) {
    constexpr int32_t kSide = 300;
    const Pixels picture = FlatNoise(kSide);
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
        DenoiseValues values{9, 9, 9, 9, 9}, ofChunks;
        EXPECT_EQ(MakeDenoiser()->GetAutoValues(&record, &values), S_OK);
        std::vector<uint16_t*> rows;
        for (int32_t y = 0; y < record.nHeight; ++y) rows.push_back(picture.View().Row(y));
        record.nStride = 1;
        record.pData = rows.data();
        EXPECT_EQ(MakeDenoiser()->GetAutoValuesChunk(&record, &ofChunks), S_OK);
        EXPECT_EQ(std::memcmp(&values, &ofChunks, sizeof(values)), 0);
        EXPECT_EQ(values.nLDetail | values.nLThird | values.nCDetail, 0);
        return std::pair(values.nLAmount, values.nCAmount);
    };
    const auto [nLAmount, nCAmount] = measure(FlatNoise(600));
    EXPECT_NEAR(nLAmount, 30, 1);
    EXPECT_NEAR(nCAmount, 30, 1);
    EXPECT_EQ(measure(Painted(1, 1, [](int32_t, int32_t, int32_t) { return 999; })), std::pair(0, 0));
    const auto chessboard = [](int32_t x, int32_t y, int32_t) { return (x + y) % 2 * 65535; };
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
    for (const auto& [x, y] : {std::pair{-1, 0}, {0, -1}, {13, 0}, {0, 7}, {INT32_MAX, 0}})
        EXPECT_EQ(get(x, y), E_INVALIDARG);
    EXPECT_EQ(pDenoise->GetImage(nullptr), E_POINTER);
    EXPECT_EQ(pDenoise->SetCDetail(101), E_INVALIDARG);
    pDenoise->Reset();
    EXPECT_EQ(get(0, 0), E_INVALIDARG);
    source.nStride = 158;
    EXPECT_EQ(pDenoise->SetImage(&source), E_INVALIDARG);
    EXPECT_TRUE(result == Pixels(8, 4));
}

}  // namespace
}  // namespace pixora::testing
