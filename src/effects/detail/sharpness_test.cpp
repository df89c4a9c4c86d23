/*
 * Checks sharpening from the single pixel up to the whole task. Studio runs the analysis and then
 * the sharpening on one picture, and Naive computes the same lightness in plain floating point for
 * comparison. Other tests call the engine directly with a hand-made analysis, so that the expected
 * numbers can be worked out on paper. The rest cover tiles, failed allocations, flat pictures and
 * samples up to 255.
 */
#include "effects/detail/sharpness.h"

#include <array>
#include <cmath>
#include <random>
#include <vector>

#include "effects/detail/sharpness_planes.h"
#include "pixel/lab_luv.h"
#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"
#include "strategies/adjuster.h"
#include "tasks/setting_testing.h"
#include "tasks/task_testing.h"

namespace pixora {
namespace {

using namespace testing;
using Picture = GuardedPlane<uint16_t>;

TEST(Sharpness, Setting) {
    ExpectSettingWorks<CSharpenSetting>({.nRead = 28});
}

// One setting class serves both tasks, so the task ID alone must keep two otherwise equal settings
// apart.
TEST(Sharpness, ServesTheAnalysisToo) {
    const auto sharpness = MakeSetting<CSharpenSetting>(TrTaskInfo(), {TASK_SHARPNESS});
    const auto analysis = MakeSetting<CSharpenSetting>(TrTaskInfo(), {TASK_SHARPNESS_INFO});
    EXPECT_EQ(analysis->eTaskID, TASK_SHARPNESS_INFO);
    EXPECT_FALSE(sharpness->IsEqual(analysis.get()));
}

// fInfoRadius keeps its default, so the analysis may use another radius than the sharpening.
CSharpenSetting Amount(int32_t nAmount, float fRadius = 3.0f) {
    CSharpenSetting setting;
    setting.nAmount = nAmount;
    setting.fRadius = fRadius;
    return setting;
}

// Soft shapes, hard edges and a little noise, in colour.
Picture MakeScene(int32_t width, int32_t height) {
    Picture picture(width, height);
    // The fixed seed gives the same picture on each call, which lets tests compare separate runs.
    std::minstd_rand random(1);
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            const double soft = 0.3 + 0.2 * std::sin(x * 0.09) * std::cos(y * 0.07);
            // Bars 23 pixels wide, in every third column and every second band of 17 rows. The
            // step is 0.45 in blue but only 0.225 in red, so the edges are coloured. With 0.5 from
            // the soft part and 0.01 of noise the sum stays below 0.96, and the cast cannot
            // overflow.
            const double hard = x / 23 % 3 == 1 && y / 17 % 2 ? 0.45 : 0;
            for (int c = 0; c < 4; ++c) {
                const double noise = random() % 400 / 40000.0;
                picture.At(x, y, c) = static_cast<uint16_t>(65535 * (soft + hard * (4 - c) / 4 + noise));
            }
        }
    }
    return picture;
}

// Runs both tasks as an image does: first the analysis, then the picture as one block, in place.
struct Studio {
    TaskRig rig{SharpnessTasks()};
    // Refers into rig, so it has to be declared after it.
    const SharpnessInfoData& info = rig.services.buffer.Get<SharpnessInfoData>();

    // The setting comes by value, since its task ID is changed for the analysis only.
    HRESULT Analyse(CSharpenSetting setting, Picture& picture) {
        setting.eTaskID = TASK_SHARPNESS_INFO;
        return rig.Run(setting, BufferOf(picture.View()));
    }
    HRESULT Sharpen(const CSharpenSetting& setting, Picture& picture) {
        const HRESULT hr = Analyse(setting, picture);
        // S_FALSE from an analysis that was already there is no failure, and the sharpening goes
        // on.
        return FAILED(hr) ? hr : rig.Run(setting, BufferOf(picture.View()));
    }
};

// ---- The same in the plainest way, for a whole picture of one tile ----

using Values = std::vector<double>;
// Results are clamped to 0 and above, so -1 cannot be a real one.
constexpr double kUnknown = -1;

struct Naive {
    int32_t width, height;

    // The border pixel itself is not repeated: with 97 rows, row -2 reads row 2 and row 97 reads
    // row 95. It reflects once only, so the radius must be smaller than the side.
    static int32_t Mirror(int32_t i, int32_t count) {
        return i < 0 ? -i : i >= count ? 2 * (count - 1) - i : i;
    }

    // A full two-dimensional Gaussian, slow but with nothing to get wrong in passes or borders.
    // Sigma follows the radius: 5 gives about 1.15. Dividing by the sum of the weights keeps a
    // flat area as it is.
    Values Blur(const Values& in, int32_t radius) const {
        const double sigma = radius / std::sqrt(18.956539154052734);
        Values out(in.size());
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) {
                double sum = 0, weights = 0;
                for (int32_t v = -radius; v <= radius; ++v) {
                    for (int32_t u = -radius; u <= radius; ++u) {
                        const double weight = std::exp(-(u * u + v * v) / (2 * sigma * sigma));
                        sum += weight * in[Mirror(y + v, height) * width + Mirror(x + u, width)];
                        weights += weight;
                    }
                }
                out[y * width + x] = sum / weights;
            }
        }
        return out;
    }

    Values Edges(const Values& luma, int32_t radius) const {
        Values edges = Blur(luma, radius);
        // The blur is rounded to tenths first, because the engine keeps it as an integer of ten
        // times its value.
        for (size_t i = 0; i < luma.size(); ++i) edges[i] = luma[i] - std::round(edges[i] * 10) / 10;
        return edges;
    }

    // The sharpened lightness.
    Values Sharpen(const Values& luma, const CSharpenSetting& s) const {
        // The counts come from the edges at fInfoRadius, while the sharpening below uses those at
        // fRadius. The 32 ranges are 2048 wide and together cover 0 to 65535.
        Values counts(32), edges = Edges(luma, static_cast<int32_t>(s.fInfoRadius));
        double strongest = 0;
        for (double& edge : edges) {
            // Rounding the difference up equals rounding the blur down: a lightness of 100 over a
            // blur of 97.4 gives 3, and over 102.4 gives -2, counted as 2.
            edge = std::fabs(std::ceil(edge));  // the blur counts without its decimal
            strongest = std::max(strongest, edge);
            ++counts[static_cast<int32_t>(edge) / 2048];
        }
        double share = 0, pivot = 0;
        // The pivot is the upper end of the range in which more than 80% of the pixels are
        // reached. With 70% in the first range and 20% in the second it is 4096, and the bound is
        // 4096 / 0.9, about 4551. A detail of 10 then sets the threshold to about 455.
        for (int32_t i = 0; i < 32 && share <= 0.8; ++i, pivot += 2048) share += counts[i] / luma.size();
        const double bound = pivot / share, threshold = s.nDetail * bound / 100;

        edges = Edges(luma, static_cast<int32_t>(s.fRadius));
        Values mask(luma.size(), 65535);
        for (double& edge : edges) {
            const double size = std::fabs(edge);
            // Sizes from pivot to strongest are squeezed into pivot to bound. Dividing by the old
            // size makes this a factor, so the sign of the edge survives.
            if (size > pivot) edge *= ((size - pivot) * (bound - pivot) / (strongest - pivot) + pivot) / size;
            edge = std::trunc(edge * 10) / 10;
        }
        // The curve below is worked out for a mask of 50 alone, so a case with another mask needs
        // points and slopes of its own.
        if (s.nMask == 50) {
            CBasicAdjuster curve(C1SPLINE_STRATEGY);
            // Slopes at the inner points, about 1, 2.5 and 1.33; both ends are flat. Each run
            // counts one more than the distance between its points, 15001 for 15000.
            const double side = 0.5 * 30000 / 15001, middle = 30000 / 15001. + 0.5;
            const double last = 0.5 * ((65535 - 62767) / (65535 - 47767 + 1.) + middle);
            curve.SetCurvePointsWithSlope({0, 17767, 32767, 47767, 65535}, {0, 2767, 32767, 62767, 65535},
                                          {0, side, middle, last, 0});
            for (size_t i = 0; i < luma.size(); ++i) {
                // An edge as large as the bound reaches the end of the table, and stronger ones
                // are held there.
                const double strength = std::fabs(edges[i]) / bound * 65535;
                mask[i] = curve.Table()[static_cast<int32_t>(std::min(strength, 65535.))];
            }
            mask = Blur(mask, 3);
        }
        Values out(luma.size());
        for (size_t i = 0; i < luma.size(); ++i) {
            const double size = std::fabs(edges[i]);
            // With a threshold of 100 an edge of 89 vanishes, one of 90 counts as 40 and one of
            // 200 as 150. With a threshold of 0 each edge counts in full.
            const double detail = size < 0.9 * threshold ? 0 : std::copysign(size - threshold / 2, edges[i]);
            out[i] = std::clamp(luma[i] + s.nAmount / 20. * detail * mask[i] / 65535, 0., 65535.);
            // Whether an edge on the threshold counts is a matter of the blur's last digit.
            if (threshold > 0 && std::fabs(size - 0.9 * threshold) < 0.2) out[i] = kUnknown;
        }
        return out;
    }
};

TEST(Sharpness, SharpensAsTheFormulaSays) {
    constexpr int32_t kWidth = 133, kHeight = 97;
    struct Case {
        int32_t nAmount;
        float fRadius;
        int32_t nDetail, nMask;
    };
    // Plain sharpening at two radii, then with a threshold, then with threshold and mask together.
    for (const Case& c : {Case{20, 5, 0, 0}, {100, 2, 0, 0}, {50, 5, 10, 0}, {50, 5, 3, 50}}) {
        CSharpenSetting setting = Amount(c.nAmount, c.fRadius);
        setting.nDetail = c.nDetail;
        setting.nMask = c.nMask;
        Picture before = MakeScene(kWidth, kHeight), grey = before, colour = before;
        EXPECT_EQ(S_OK, Studio().Sharpen(setting, colour));
        // Mode 1 puts out the sharpened lightness as grey, which can be compared with Naive
        // directly, without a way back from colour.
        setting.nOutputMode = 1;
        EXPECT_EQ(S_OK, Studio().Sharpen(setting, grey));

        Values luma;
        std::vector<std::array<int32_t, 3>> lab;
        for (int32_t y = 0; y < kHeight; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                const uint16_t* p = &before.At(x, y);
                const uint16_t rgb[] = {p[2], p[1], p[0]};
                g_LABColorContext.RGBToLAB(rgb, lab.emplace_back().data());
                luma.push_back(lab.back()[0]);
            }
        }
        const Values expected = Naive{kWidth, kHeight}.Sharpen(luma, setting);
        double worst = 0, change = 0;
        bool bSameColour = true;
        for (int32_t i = 0; i < kWidth * kHeight; ++i) {
            const int32_t x = i % kWidth, y = i / kWidth, L = grey.At(x, y);
            if (expected[i] != kUnknown) worst = std::max(worst, std::fabs(L - std::trunc(expected[i])));
            change = std::max(change, std::fabs(L - luma[i]));
            // The colour output must equal the new lightness joined with the old chroma of the
            // pixel, to the last digit.
            const int32_t sharp[] = {L, lab[i][1], lab[i][2]};
            uint16_t rgb[3];
            g_LABColorContext.LABToRGB(sharp, rgb);
            const uint16_t* p = &colour.At(x, y);
            bSameColour = bSameColour && p[0] == rgb[2] && p[1] == rgb[1] && p[2] == rgb[0] &&
                          p[3] == before.At(x, y, 3) && grey.At(x, y, 1) == L && grey.At(x, y, 2) == L;
        }
        EXPECT_LE(worst, 1) << c.nAmount << ' ' << c.nDetail << ' ' << c.nMask;
        // Guards against a pass by doing nothing: an unchanged picture would fail here.
        EXPECT_GT(change, 1000);
        EXPECT_TRUE(bSameColour);
        EXPECT_TRUE(colour.GuardsIntact() && grey.GuardsIntact());
    }
}

TEST(Sharpness, SameInEveryWay) {
    const Picture before = MakeScene(131, 67);
    CSharpenSetting setting = Amount(80);
    setting.nDetail = 10;
    // 0 takes the path without a mask and 70 the one with it.
    for (const int32_t mask : {0, 70}) {
        setting.nMask = mask;
        ExpectSameInEveryWay([&] {
            // Each run starts from the untouched picture and a new Studio, so neither pixels nor
            // an analysis carry over.
            Picture picture = before;
            EXPECT_EQ(S_OK, Studio().Sharpen(setting, picture));
            return picture;
        });
    }
}

TEST(Sharpness, StrongEdgesAreCompressed) {
    SharpnessInfo info;
    for (int32_t i = 0; i <= SharpnessInfo::kRanges; ++i) info.nRangeDivider[i] = 2048 * i;
    info.dBound = 4096;
    const CSharpness engine;
    struct Case {
        int32_t nMaxEdge, nEdge, nExpected;
    };
    // The expected values put the pivot at 2048 and the bound at 4096. For -6144 with a strongest
    // edge of 10240: 4096 above the pivot, times 2048 / 8192, is 1024, so 3072 with the sign kept.
    // Where the strongest edge is the pivot itself there is no span to divide by, and whatever
    // lies above goes straight to the bound.
    for (const Case& c : {Case{10240, 1000, 1000},
                          {10240, 10240, 4096},
                          {10240, -6144, -3072},
                          {2048, 2048, 2048},
                          {2048, 2049, 4096},
                          {2048, -30000, -4096}}) {
        info.nMaxEdge = c.nMaxEdge;
        GuardedPlane<uint16_t> luma(1, 1, 1);
        luma.At(0, 0) = 32000;
        // The engine expects ten times the blur, so this value gives back exactly nEdge as the
        // difference.
        int32_t blurred = 10 * (32000 - c.nEdge);
        const IntPixelBuffer image{
            .pBuffer = &blurred, .nWidth = 1, .nHeight = 1, .nStride = 1, .nChannel = 1};
        EXPECT_EQ(S_OK, engine.GetNormalEdge(BufferOf(luma.View()), image, info));
        EXPECT_EQ(10 * c.nExpected, blurred) << c.nMaxEdge << ' ' << c.nEdge;
    }
}

// The curve of the mask is drawn for 16 bits, and its points leave a scale of 255 by far.
TEST(Sharpness, EightBitMaskKeepsStrongEdges) {
    SharpnessInfo info;
    info.dBound = 255;
    // Against a bound of 255, 240 becomes 61680 on the scale of 16 bits and 100 becomes 25700,
    // which fall on opposite sides of the curve.
    for (const auto& [nEdge, nExpected] : {std::pair{240, 255}, {100, 0}}) {
        GuardedPlane<uint16_t> luma(9, 9, 1), mask(9, 9, 1);
        // All edges are equal, so blurring the mask cannot change its centre. The rows must be as
        // long as the stride given to the image below.
        std::vector<int32_t> edges(9 * luma.View().stride, 10 * nEdge);
        PixelBuffer buffer = BufferOf(luma.View());
        buffer.nChannelBoundary = 255;
        const IntPixelBuffer image{
            .pBuffer = edges.data(), .nWidth = 9, .nHeight = 9, .nStride = buffer.nStride, .nChannel = 1};
        CSharpenSetting setting = Amount(50);
        setting.nMask = 60;
        EXPECT_EQ(S_OK, CSharpness().GetSharpenessMask(buffer, image, BufferOf(mask.View()), setting, info));
        EXPECT_EQ(nExpected, mask.At(4, 4)) << nEdge;
    }
}

TEST(Sharpness, AnalysisCoversTheWholePicture) {
    // The picture is 36 pixels wider than one tile, so its analysis has to join two.
    constexpr int32_t kWidth = 1060, kHeight = 40, kTile = 1024;
    Picture picture = MakeScene(kWidth, kHeight), left(kTile, kHeight), right(kWidth - kTile, kHeight);
    for (int32_t y = 0; y < kHeight; ++y) {
        std::copy_n(&picture.At(0, y), 4 * kTile, &left.At(0, y));
        std::copy_n(&picture.At(kTile, y), 4 * (kWidth - kTile), &right.At(0, y));
    }
    CSharpenSetting setting = Amount(1);
    Studio whole, first, second;
    EXPECT_EQ(S_OK, whole.Analyse(setting, picture));
    EXPECT_EQ(S_OK, first.Analyse(setting, left));
    EXPECT_EQ(S_OK, second.Analyse(setting, right));
    const SharpnessInfo &sum = whole.info.sharpnessInfo, &a = first.info.sharpnessInfo,
                        &b = second.info.sharpnessInfo;
    for (int32_t i = 0; i < SharpnessInfo::kRanges; ++i) {
        // Equal sums mean that a tile is analysed like a picture of its own, mirrored at its
        // border instead of reading its neighbour.
        EXPECT_EQ(a.nRangeNumber[i] + b.nRangeNumber[i], sum.nRangeNumber[i]);
    }
    EXPECT_EQ(std::max(a.nMaxEdge, b.nMaxEdge), sum.nMaxEdge);
    EXPECT_GT(sum.nRangeNumber[1], 0u);

    // Once for each radius; a failed one leaves nothing behind.
    EXPECT_EQ(S_FALSE, whole.Analyse(setting, picture));
    // 15.5 rounds to 16 and is refused, while 15.4 below rounds to 15, the largest radius allowed.
    setting.fInfoRadius = 15.5f;
    EXPECT_EQ(E_INVALIDARG, whole.Analyse(setting, picture));
    EXPECT_FALSE(whole.info.bFilled);
    EXPECT_EQ(0, whole.info.sharpnessInfo.nRangeDivider[1]);
    setting.fInfoRadius = 15.4f;
    // Lets one more allocation succeed in each round until the analysis gets all it needs, so each
    // point of failure is met once.
    for (int allocations = 0;; ++allocations) {
        platform::FailPagesAfter(allocations);
        const HRESULT hr = whole.Analyse(setting, picture);
        // Has to be reset before the checks, which may allocate too.
        platform::FailPagesAfter(-1);
        EXPECT_EQ(hr == S_OK, whole.info.bFilled);
        if (hr == S_OK) break;
        ASSERT_EQ(E_OUTOFMEMORY, hr);
    }

    Picture flat(50, 50);
    for (int32_t y = 0; y < 50; ++y) std::fill_n(&flat.At(0, y), 4 * 50, 20000);
    const Picture before = flat;
    Studio calm;
    // Without edges all 2500 pixels fall into the first range. Their share is 1, so the pivot is
    // the end of that range and the bound is 2048 / 1.
    EXPECT_EQ(S_OK, calm.Sharpen(Amount(100), flat));
    EXPECT_EQ(2500u, calm.info.sharpnessInfo.nRangeNumber[0]);
    EXPECT_EQ(1u, calm.info.sharpnessInfo.nPivot);
    EXPECT_EQ(2048, calm.info.sharpnessInfo.dBound);
    EXPECT_EQ(0, calm.info.sharpnessInfo.nMaxEdge);
    // Three steps of slack for the way through L*a*b* and back in whole numbers.
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(20000, flat.At(25, 25, c), 3);
}

TEST(Sharpness, EightBitValuesGoThroughYUV) {
    using Pixel = std::array<uint16_t, 4>;  // blue, green, red, alpha
    struct Case {
        Pixel before;
        uint16_t nLuma;
        Pixel after;
    };
    // Pure red has a luma of 0.299 * 255, about 76. White and black come back one off in blue and
    // red, because the strip holds chroma in whole numbers. The 7 shows that alpha stays.
    for (const Case& c : {Case{{255, 255, 255, 7}, 255, {254, 255, 254, 7}},
                          {{0, 0, 0, 7}, 0, {1, 0, 1, 7}},
                          {{0, 0, 255, 7}, 76, {0, 0, 255, 7}}}) {
        Pixel pixel = c.before;
        uint16_t nLuma = 0;
        PixelBuffer buffer = BufferOf({pixel.data(), 1, 1, 4, 4}, SRGB_SPACE);
        // This boundary is what selects YUV; the buffer of the luma has no say in it.
        buffer.nChannelBoundary = 255;
        const PixelBuffer luma = BufferOf({&nLuma, 1, 1, 1, 1});
        EXPECT_EQ(S_OK, RGBToLumiColorSpace(buffer, luma));
        EXPECT_EQ(c.nLuma, nLuma);
        LumiStrip strip;
        strip.Read(pixel.data(), 1, 255);
        strip.Write(pixel.data(), 1, 255);
        EXPECT_EQ(c.after, pixel);
    }
}

}  // namespace
}  // namespace pixora
