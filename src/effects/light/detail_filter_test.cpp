/*
 * Checks the detail filter against a slow double-precision pyramid written here, and against its
 * own results from separate steps and from windows. Curves draws the tone curves and Filtered runs
 * the filter in place, while NaivelyFiltered takes the same input through Image and
 * BlendedPyramid. Scenes are built twice for that comparison, so the noise under them has to
 * repeat from call to call.
 */
#include "effects/light/detail_filter.h"

#include <cmath>

#include "effects/light/light.h"
#include "effects/light/light_testing.h"

namespace pixora {
namespace {

using namespace testing;
using Picture = GuardedPlane<uint16_t>;

CLightDetailData6 Curves(int32_t nRecovery, int32_t nFillLight,
                         const LightInfoResult& info = EvenLightInfo()) {
    CLightDetailSetting setting;
    setting.nRecovery = nRecovery;
    setting.nFillLight = nFillLight;
    CLightDetailData6 data;
    EXPECT_EQ(CLightDetailControl8().GenerateEffectData(setting, info, data), S_OK);
    return data;
}

Picture Filtered(Picture picture, const CLightDetailData6& data) {
    const PixelBuffer buffer = BufferOf(picture.View());
    EXPECT_EQ(CLightDetailFilter(data.Curves())
                  .Process(buffer, buffer, FilterPlace::Whole(buffer.nWidth, buffer.nHeight)),
              S_OK);
    return picture;
}

// Soft light from black to white with hard edges, under grain.
Picture Scene(int32_t width, int32_t height) {
    Picture picture(width, height);
    picture.FillWithNoise();
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            const double light =
                (1 + std::sin(x / 37.0) * std::cos(y / 23.0)) * ((x / 50 + y / 31) % 3 ? 0.55 : 0.1);
            // Light runs from 0 to 1.1 and is lower in a third of the 50 x 31 tiles. At 0, 0 it is
            // 0.1, so the first channel gets 5000 plus up to 819 of noise. The cap is needed
            // because a double beyond 65535 has no defined conversion to uint16_t.
            for (int32_t c = 0; c < 3; ++c) {
                uint16_t& sample = picture.At(x, y, c);
                sample = static_cast<uint16_t>(std::min(light * (50000 + 5000 * c + sample / 8), 65535.0));
            }
        }
    }
    return picture;
}

// The filter as a textbook has it: whole planes, two-dimensional kernels, double precision.
struct Image {
    int32_t w, h;
    // Built from w and h, so it has to stay declared after them. Down and Up add to it and rely on
    // the zeros.
    std::vector<double> v = std::vector<double>(static_cast<size_t>(w) * h);

    double& operator()(int32_t x, int32_t y) { return v[y * w + x]; }
    bool Has(int32_t x, int32_t y) const { return x >= 0 && x < w && y >= 0 && y < h; }

    // Halves both sides, rounding down, with weights 1 3 3 1 each way. Taps outside the image are
    // dropped and the rest divided by their own sum: the top left corner keeps 3 3 1 each way, 49
    // in all instead of 64.
    Image Down() {
        Image d{w / 2, h / 2};
        for (int32_t p = 0; p < d.w * d.h; ++p) {
            double weights = 0;
            for (int32_t i = 0; i < 16; ++i) {
                const int32_t x = p % d.w * 2 - 1 + i % 4, y = p / d.w * 2 - 1 + i / 4, u[] = {1, 3, 3, 1};
                if (!Has(x, y)) continue;
                d.v[p] += u[i % 4] * u[i / 4] * (*this)(x, y);
                weights += u[i % 4] * u[i / 4];
            }
            d.v[p] /= weights;
        }
        return d;
    }
    // Puts the samples on the even positions and smooths with 1 2 1. The odd positions add nothing
    // yet count in the weights, so away from the edges a flat level comes out at a quarter, 4 of
    // 16. BlendedPyramid subtracts and adds back through this same method, which evens that out.
    Image Up(int32_t width, int32_t height) {
        Image d{width, height};
        for (int32_t p = 0; p < width * height; ++p) {
            double weights = 0;
            for (int32_t i = 0; i < 9; ++i) {
                const int32_t x = p % width - 1 + i % 3, y = p / width - 1 + i / 3, u[] = {1, 2, 1};
                if (!d.Has(x, y)) continue;
                weights += u[i % 3] * u[i / 3];
                if (x % 2 == 0 && y % 2 == 0 && Has(x / 2, y / 2))
                    d.v[p] += u[i % 3] * u[i / 3] * (*this)(x / 2, y / 2);
            }
            d.v[p] /= weights;
        }
        return d;
    }
};

// Splits the sample images into detail bands, blends each band by the luminance of its own level
// and sums up on the way back. It halves at most seven times and stops once a side is 20 or less:
// 96 x 88 goes to 48 x 44, 24 x 22 and 12 x 11.
Image BlendedPyramid(Image luminance, std::vector<Image> samples, int32_t level = 0) {
    Image result{luminance.w, luminance.h};
    if (level < 7 && luminance.w > 20 && luminance.h > 20) {
        std::vector<Image> coarser;
        for (Image& sample : samples) {
            // The coarser image has to be taken before the subtraction turns the sample into its
            // detail band.
            const Image expanded = coarser.emplace_back(sample.Down()).Up(result.w, result.h);
            for (size_t p = 0; p < result.v.size(); ++p) sample.v[p] -= expanded.v[p];
        }
        result = BlendedPyramid(luminance.Down(), coarser, level + 1).Up(result.w, result.h);
    }
    for (size_t p = 0; p < result.v.size(); ++p) {
        const double t = luminance.v[p] * 4;
        // A luminance of 0.3 gives t = 1.2, so 0.8 of image 1 and 0.2 of image 2. The limit of 2
        // keeps k + 1 inside the four images; a luminance of 0.9 therefore extrapolates with -0.6
        // and 1.6.
        const int32_t k = std::min(static_cast<int32_t>(t), 2);
        result.v[p] += (1 - (t - k)) * samples[k].v[p] + (t - k) * samples[k + 1].v[p];
    }
    return result;
}

Picture NaivelyFiltered(Picture picture, std::span<const LightTones> curves) {
    const int32_t w = picture.View().width, h = picture.View().height;
    Image luminance{w, h};
    std::vector<Image> samples(4, luminance);
    for (int32_t p = 0; p < w * h; ++p) {
        const uint16_t* pixel = picture.View().At(p % w, p / w);
        // The look-up truncates, so up to there the precision is part of the rule.
        const float L = (pixel[0] * 0.114f + (pixel[1] * 0.587f + pixel[2] * 0.299f)) / 65535, v = 65535 * L;
        const double a = curves[static_cast<size_t>(v)].FillLight() - v,
                     b = curves[static_cast<size_t>(v)].Recovery() - v;
        // Detail is strengthened where a lift or a lowering also wins in the sum. With a = 3000
        // and b = -1000, c is 0.0305 and the gain 0.366.
        const double c = (a + b) / 65535, gain = (a > 0 && c > 0) || (b < 0 && c < 0) ? 12 * std::abs(c) : 0;
        luminance.v[p] = L;
        for (int32_t i = 0; i < 4; ++i) {
            const double d = L - i / 4.0;
            samples[i].v[p] = L + c + gain * d * std::exp(-d * d / 2);
        }
    }
    const Image result = BlendedPyramid(luminance, samples);
    for (int32_t p = 0; p < w * h; ++p) {
        uint16_t* pixel = picture.View().At(p % w, p / w);
        double q = std::max((std::min(result.v[p], 1.0) + 0.02) / (luminance.v[p] + 0.02), 0.7);
        // One factor for three colours keeps their proportions. The largest must stay within
        // 65535, so 40000 allows at most 1.638, and the 1 avoids dividing by zero for black.
        q = std::min(q, 65535.0 / std::max({pixel[0], pixel[1], pixel[2], uint16_t{1}}));
        for (int32_t c = 0; c < 3; ++c) pixel[c] = static_cast<uint16_t>(pixel[c] * q);
    }
    return picture;
}

TEST(DetailFilter, AgreesWithANaivePyramid) {
    const auto data = Curves(60, 80);
    // The last two sizes are too narrow to be halved even once, and 21 x 100 is halved exactly
    // once.
    for (const auto& [width, height] : {std::pair{1095, 175}, {96, 88}, {21, 100}, {5, 400}, {1, 1}}) {
        Picture filtered = Filtered(Scene(width, height), data);
        Picture naive = NaivelyFiltered(Scene(width, height), data.Curves());
        int32_t worst = 0;
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t i = 0; i < 4 * width; ++i) {
                worst = std::max(worst, std::abs(filtered.View().Row(y)[i] - naive.View().Row(y)[i]));
            }
        }
        EXPECT_LE(worst, 6) << width << " x " << height;
        EXPECT_TRUE(filtered.GuardsIntact());
    }
}

TEST(DetailFilter, IsTheSameInEveryWay) {
    const auto data = Curves(-100, 100);
    ExpectSameInEveryWay([&] { return Filtered(Picture(531, 171).FillWithNoise(), data); });
}

TEST(DetailFilter, FlatStaysFlat) {
    const auto flat = [](std::array<uint16_t, 3> colour) {
        Picture picture(331, 173);
        for (int32_t p = 0; p < 331 * 173; ++p)
            std::ranges::copy(colour, picture.View().At(p % 331, p / 331));
        return picture;
    };
    Picture picture = flat({10000, 20000, 30000});
    CLightInfoSetting setting;
    setting.eEffectVersion = EFFECT_VERSION_8;
    LightInfoResult info;
    ASSERT_EQ(CLightInfo().FindValley(BufferOf(picture.View()), setting, info), S_OK);
    // The three results fit one common factor of about 1.2237, each product truncated.
    EXPECT_TRUE(Filtered(picture, Curves(0, 70, info)) == flat({12236, 24473, 36710}));

    const Picture white = flat({65535, 65535, 65535});
    EXPECT_TRUE(Filtered(white, Curves(0, 80)) == white);
}

TEST(DetailFilter, BlendsFinishedSampleImagesToTheSameLuminance) {
    const auto data = Curves(60, 80);
    const CLightDetailFilter filter(data.Curves());
    Picture picture = Scene(555, 91);
    const FilterPlace whole = FilterPlace::Whole(555, 91);
    GuardedPlane<float> luminance(555, 91, 1), samples(555, 91, 4), direct = luminance, inSteps = luminance;
    ASSERT_EQ(filter.FilterLuminance(BufferOf(picture.View()), direct.View(), whole), S_OK);
    ASSERT_EQ(filter.GetSampleImages(BufferOf(picture.View()), luminance.View(), samples.View()), S_OK);
    ASSERT_EQ(filter.BlendAndCollapse(luminance.View(), samples.View(), inSteps.View(), whole), S_OK);
    EXPECT_TRUE(inSteps == direct);
    EXPECT_FALSE(direct == luminance);
}

// Every side is odd at every level, which is where a window reaches furthest.
TEST(DetailFilter, AWindowWithItsMarginEqualsTheWhole) {
    constexpr int32_t width = kSanitized ? 191 : 1407, height = kSanitized ? 223 : 1535;
    const int32_t margin = CLightDetailFilter::GetMargin(width, height);
    // Going up and down one level reaches 3 pixels of that level. Four halvings give 3 * (1 + 2 +
    // 4 + 8) = 45, seven give 3 * 127 = 381.
    EXPECT_EQ(margin, kSanitized ? 45 : 381);
    const auto data = Curves(100, 100);
    const CLightDetailFilter filter(data.Curves());
    Picture picture(width, height), windows(width, height);
    Picture whole = Filtered(picture.FillWithNoise(), data);

    std::vector<MVRECT> rects = {{0, 0, 1, 1},
                                 {width - 1, height - 1, width, height},
                                 {0, height - 1, width, height},
                                 {width - 1, 0, width, height},
                                 {0, 0, width, 1},
                                 {0, 0, 1, height}};
    for (int32_t grid = 1; grid <= 128 && 5 * grid < width; grid *= 2) {
        // Small windows around multiples of the grid step, so they start just before, on and just
        // after a sample of a coarser level.
        for (const int32_t at : {3 * grid - 1, 3 * grid, 4 * grid, 4 * grid + 1})
            rects.push_back({at, at + grid, at + 9, at + grid + 2});
    }
    for (const MVRECT& wanted : rects) {
        const MVRECT input{std::max(wanted.left - margin, 0), std::max(wanted.top - margin, 0),
                           std::min(wanted.right + margin, width), std::min(wanted.bottom + margin, height)};
        // The window goes in together with the size of the whole picture, because the number of
        // levels and the sample grid follow from that and not from the window.
        ASSERT_EQ(filter.Process(BufferOf(picture.View()).Sub(input), BufferOf(windows.View()).Sub(input),
                                 {width, height, input, wanted}),
                  S_OK);
        for (int32_t y = wanted.top; y < wanted.bottom; ++y) {
            for (int32_t x = wanted.left; x < wanted.right; ++x) {
                ASSERT_TRUE(std::equal(&whole.At(x, y), &whole.At(x, y, 3), &windows.At(x, y)))
                    << x << ", " << y;
            }
        }
    }
    // Away from the picture's edges, a window that brings no margin has to be refused.
    const MVRECT bare{60, 60, 90, 90};
    const PixelBuffer part = BufferOf(picture.View()).Sub(bare);
    EXPECT_EQ(filter.Process(part, part, {width, height, bare, bare}), E_INVALIDARG);
}

}  // namespace
}  // namespace pixora
