/*
 * Checks the mapping strategies against slow computations written out pixel by pixel, and against
 * a few known pixels. A table of entries goes through an adjuster to become a RuleTable, which a
 * strategy then lays onto photo-like pictures, noise and very narrow planes. The naive side sorts
 * the three colour samples of each pixel, computes in 64-bit integers or doubles, and has to agree
 * bit for bit. Other tests cover refused arguments, work in place, several threads on one table,
 * and colour models, where a small tolerance is allowed. The tests of detail mapping share a
 * fixture with saturation tables and a gradient plane.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <thread>

#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"
#include "strategies/adjuster.h"
#include "strategies/mapping_colour_space.h"
#include "strategies/mapping_detail.h"

namespace pixora {
namespace {

using testing::BufferOf;
using testing::GuardedPlane;
using Entries = std::vector<uint32_t>;

constexpr int32_t kBoundary = 65535;

// Limits before converting, because a negative double has no defined value as an unsigned integer.
// Fractions are cut off, not rounded: 1.4 * 1 + 500 gives the entry 501.
template <class F>
Entries Filled(F function) {
    Entries table(65536);
    for (int32_t i = 0; i <= kBoundary; ++i) {
        table[i] = static_cast<uint32_t>(std::clamp<double>(function(double(i)), 0, kBoundary));
    }
    return table;
}

const Entries kIdentity = Filled([](double i) { return i; });
// White from 46454 on: 1.4 * 46453 + 500 is 65534.2, and the next sample passes 65535.
const Entries kBrighter = Filled([](double i) { return 1.4 * i + 500; });
// Clips at both ends: samples up to 13846 become 0, and those from 64258 on become 65535.
const Entries kDarker = Filled([](double i) { return 1.3 * i - 18000; });
const Entries kSteep = Filled([](double i) { return 3 * (i - 20000); });
// Turns the order round, so the largest sample of a pixel gets the smallest entry and the mapped
// range runs backwards.
const Entries kInverted = Filled([](double i) { return kBoundary - i; });
// Rises and falls by turns, so the mapped middle sample may lie outside the two others.
const Entries kWavy = Filled([](double i) { return i + 20000 * std::sin(i / 3000); });

// Soft light with colour and grain, such as a camera sees it.
GuardedPlane<uint16_t> Photo(int32_t width, int32_t height) {
    // The seed is fixed, so each call with the same size gives the same picture.
    GuardedPlane<uint16_t> photo(width, height);
    std::minstd_rand random(7);
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            for (int32_t c = 0; c < 4; ++c) {
                // Swings between 0 and 72000, so the brightest parts are cut off at 65535 and
                // clipped areas occur too. The shift by c gives the channels different values, and
                // with them a hue.
                const double light = 36000 + 36000 * std::sin(x * 0.013 + c * 0.4) * std::cos(y * 0.021);
                photo.At(x, y, c) = static_cast<uint16_t>(std::clamp(light + random() % 900, 0.0, 65535.0));
            }
        }
    }
    return photo;
}

// The two large pictures have widths that differ by 2, one smooth and one noisy. Widths from 0 to
// 17 add the empty plane and short rows, where a loop that takes several pixels at once has to
// deal with the remainder.
std::vector<GuardedPlane<uint16_t>> Pictures() {
    const int32_t side = testing::PictureSide(800);
    std::vector<GuardedPlane<uint16_t>> pictures{Photo(side + 1, side / 2),
                                                 GuardedPlane<uint16_t>(side + 3, side / 2).FillWithNoise()};
    for (int32_t width = 0; width <= 17; ++width) {
        pictures.push_back(GuardedPlane<uint16_t>(width, 3).FillWithNoise(width));
    }
    return pictures;
}

// Takes the way through the adjuster, so the clip indices come from the code under test, while
// NaiveTable finds its own.
RuleTable RulesFrom(const Entries& entries) {
    CBasicAdjuster adjuster;
    EXPECT_EQ(S_OK, adjuster.SetMappingTable(entries.data(), kBoundary));
    RuleTable table;
    EXPECT_EQ(S_OK, adjuster.GetRuleTable(table));
    return table;
}

// A kind of mapping with its table.
template <auto kApply>
auto Laying(const RuleTable& table) {
    // The lambda keeps a reference to the table, which has to outlive it. The strategy is a
    // template argument and needs no capture.
    return [&](const PixelBuffer& from, const PixelBuffer& to) { return kApply(table, from, to); };
}
constexpr auto kPlain = &CRGBMappingStrategy::ApplyMapping;
constexpr auto kAvoid = &CRGBMappingStrategy::ApplyMappingAvoidHueShift;
constexpr auto kAvoidEX = &CRGBMappingStrategy::ApplyMappingAvoidHueShiftEX;
constexpr auto kFixed = &CRGBHueFixedMappingStrategy::ApplyMapping;

// Lays apply(source, destination) onto all pictures and expects naive(in, out) for each pixel of three
// samples.
template <class Apply, class Naive>
void ExpectEachPixel(Apply apply, Naive naive) {
    for (auto& source : Pictures()) {
        const auto view = source.View();
        GuardedPlane<uint16_t> expected(view.width, view.height, 4, 9);
        for (int32_t y = 0; y < view.height; ++y) {
            for (int32_t x = 0; x < view.width; ++x) {
                // Expected and actual pictures get the same mark in the fourth sample. The naive
                // functions leave it alone, so a strategy that writes there fails the comparison.
                expected.At(x, y, 3) = 4711;
                naive(view.At(x, y), expected.View().At(x, y), x, y);
            }
        }
        testing::ExpectSameInEveryWay([&] {
            // A new destination for each call, so that pixels from an earlier run can't hide ones
            // that were not written.
            GuardedPlane<uint16_t> result(view.width, view.height, 4, 9);
            for (int32_t y = 0; y < view.height; ++y) {
                for (int32_t x = 0; x < view.width; ++x) result.At(x, y, 3) = 4711;
            }
            EXPECT_EQ(S_OK, apply(BufferOf(view), BufferOf(result.View())));
            return result == expected;
        });
    }
}

// The channels of a pixel: the first that is the largest, of the others the first that is the smallest.
struct Order {
    int max = 0, min = 0, mid;
    // The three indices differ even for equal samples, since min steps over max. For 5, 5, 2 they
    // are max 0, min 2 and mid 1; for three equal samples max 0, min 1 and mid 2.
    explicit Order(const uint16_t* s) {
        while (s[max] < std::max({s[0], s[1], s[2]})) ++max;
        while (min == max || s[min] > std::min({s[0], s[1], s[2]})) ++min;
        // The indices 0, 1 and 2 add up to 3.
        mid = 3 - max - min;
    }
};

// Needs max > min, as it divides by the difference; callers deal with grey pixels themselves. The
// way is computed without a sign, because integer division cuts towards 0 and would round a
// falling range differently. For 20000, 20001, 60000 onto 45535...5535 the way is (40000 + 20000)
// / 40000 = 1, which gives 45534.
int64_t Between(int64_t min, int64_t mid, int64_t max, int64_t newMin, int64_t newMax) {
    const int64_t diff = max - min;
    const int64_t way = ((mid - min) * std::abs(newMax - newMin) + diff / 2) / diff;
    return newMax >= newMin ? newMin + way : newMin - way;
}

enum Rule { Fixed, Avoid, AvoidEX };

// A table with the first input that becomes white and the last one that becomes black.
struct NaiveTable {
    // Has to stay the first member, since the two searches below read it while they initialise
    // theirs.
    const Entries& t;
    // The search stops before the last entry, so a table without white gives 65535. For kInverted
    // it gives 0.
    int64_t white = std::find(t.begin(), t.end() - 1, kBoundary) - t.begin();
    // Searches from the end and stops at entry 0, so a table without black gives 0.
    int64_t black = t.rend() - std::find(t.rbegin(), t.rend() - 1, 0) - 1;
};

void MapNaively(Rule rule, const NaiveTable& table, const uint16_t* s, uint16_t* d) {
    const auto& [t, white, black] = table;
    const Order c(s);
    const int64_t max = s[c.max], mid = s[c.mid], min = s[c.min], M = kBoundary, half = (M + 1) / 2;
    const int64_t tMax = t[max], tMid = t[mid], tMin = t[min], span = tMax - tMin;
    // Three equal samples have no range to keep a place in, so the table alone decides.
    int64_t m = max == min ? tMid : Between(min, mid, max, tMin, tMax);
    if (rule == Avoid) {
        // The narrower the mapped span, the further m goes towards tMid: not at all for a span of
        // 65535, and the whole way for a span of 0. It applies only if the table doesn't lower the
        // middle sample, so it and the next line exclude each other.
        if (tMid >= mid && max > white) m += ((M - span) * (tMid - m) + half) / M;
        // The same for black, but counted from tMid: a span of 0 leaves tMid, and a full span
        // leaves m as it was.
        if (tMid < mid && min < black) m = tMid + (span * (m - tMid) + half) / M;
    }
    // Fixed goes without this limit, so its middle sample may move further than the table sends
    // it, or the other way.
    if (rule != Fixed) m = std::clamp(m, std::min(mid, tMid), std::max(mid, tMid));
    d[c.max] = static_cast<uint16_t>(tMax);
    d[c.min] = static_cast<uint16_t>(tMin);
    d[c.mid] = static_cast<uint16_t>(m);
}

TEST(Mapping, KeepsTheHueAsANaiveComputationDoes) {
    for (const Entries* t : {&kIdentity, &kBrighter, &kDarker, &kSteep, &kInverted, &kWavy}) {
        const RuleTable table = RulesFrom(*t);
        const NaiveTable naive{*t};
        const auto naively = [&](Rule rule) {
            // rule is captured by value because it is a parameter of the outer lambda, which has
            // returned by the time this one runs.
            return [&naive, rule](auto* s, auto* d, int, int) { MapNaively(rule, naive, s, d); };
        };
        ExpectEachPixel(Laying<kAvoid>(table), naively(Avoid));
        ExpectEachPixel(Laying<kAvoidEX>(table), naively(AvoidEX));
        ExpectEachPixel(Laying<kFixed>(table), naively(Fixed));
    }
}

TEST(Mapping, KeepsTheHueOfKnownPixels) {
    struct Case {
        HRESULT (*apply)(const RuleTable&, const PixelBuffer&, const PixelBuffer&);
        Entries table;
        std::vector<uint16_t> pixel, expected;
    };
    // Black up to 40000, then straight up to white. For the first pixel the table gives 0, 0,
    // 65535, and keeping the hue gives 37000 * 65535 / 63535, rounded 38165. The smallest sample
    // is below the black clip, but the span is full, so nothing is pulled towards 0.
    const Entries deepBlack = Filled([](double i) { return (i - 40000) * kBoundary / 25535; });
    const Case cases[] = {
        {kAvoid, deepBlack, {2000, 39000, 65535, 7}, {0, 38165, 65535, 7}},
        {kFixed, kInverted, {20000, 20001, 60000, 7}, {45535, 45534, 5535, 7}},
    };
    for (const Case& c : cases) {
        // A copy, because the mapping works in place and the cases are const.
        auto pixel = c.pixel;
        const PixelBuffer buffer = BufferOf({pixel.data(), 1, 1, 4, 4});
        EXPECT_EQ(S_OK, c.apply(RulesFrom(c.table), buffer, buffer));
        EXPECT_EQ(c.expected, pixel);
    }
}

TEST(Mapping, MapsEachSample) {
    const RuleTable table = RulesFrom(kWavy);
    ExpectEachPixel(Laying<kPlain>(table), [&](auto* s, auto* d, int, int) {
        for (int c = 0; c < 3; ++c) d[c] = static_cast<uint16_t>(kWavy[s[c]]);
    });
    // The naive side writes the first sample alone, so the others have to stay as they are in a
    // new plane.
    ExpectEachPixel(Laying<&COneChannelMappingStrategy::ApplyMapping>(table),
                    [&](auto* s, auto* d, int, int) { d[0] = static_cast<uint16_t>(kWavy[s[0]]); });

    // The plain mapping also takes planes with one sample per pixel. Here source and destination
    // are the same, so the expected samples are worked out before it runs.
    auto mask = GuardedPlane<uint16_t>(33, 5, 1, 3).FillWithNoise();
    auto expected = mask;
    for (int32_t i = 0; i < 33 * 5; ++i) {
        expected.At(i % 33, i / 33) = static_cast<uint16_t>(kWavy[mask.At(i % 33, i / 33)]);
    }
    EXPECT_EQ(S_OK, kPlain(table, BufferOf(mask.View()), BufferOf(mask.View())));
    EXPECT_TRUE(mask == expected);
}

// Each channel has its own weight between the old sample and its entry, here 1000 and 64535. A
// quarter of the way is 1000 + 15883.75, rounded 16884. There are three weights, and the fourth
// sample stays.
TEST(Mapping, GoesAPartOfTheWay) {
    const RuleTable table = RulesFrom(kInverted);
    const auto apply = &CRGBMappingStrategy::ApplyMappingWithWeight;
    uint16_t pixel[] = {1000, 1000, 1000, 1000};
    const double weights[] = {0, 0.25, 1};
    const PixelBuffer buffer = BufferOf({pixel, 1, 1, 4, 4});
    EXPECT_EQ(S_OK, apply(table, buffer, buffer, weights));
    EXPECT_EQ((std::vector<uint16_t>{1000, 16884, 64535, 1000}), std::vector(pixel, pixel + 4));
    EXPECT_EQ(E_POINTER, apply(table, buffer, buffer, nullptr));
}

TEST(Mapping, IdentityReturnsThePictureBitForBit) {
    const RuleTable table = RulesFrom(kIdentity);
    for (auto& picture : Pictures()) {
        const auto original = picture;
        const PixelBuffer buffer = BufferOf(picture.View());
        // The strategies run one after another on the same memory, so a deviation in an earlier
        // one is still there at the end. The hue rules have to be exact too: a middle sample
        // placed between unchanged neighbours comes out where it was.
        for (const auto apply : {kPlain, kAvoid, kAvoidEX}) EXPECT_EQ(S_OK, apply(table, buffer, buffer));
        EXPECT_TRUE(picture == original);
    }
}

TEST(Mapping, WritesNothingWhenRefused) {
    // 65535 is odd, so no sample is its own inverse, and a plain mapping that wrote anything would
    // be noticed.
    const RuleTable table = RulesFrom(kInverted);
    auto picture = GuardedPlane<uint16_t>(9, 9).FillWithNoise();
    const auto original = picture;
    // smaller is one row short, and none has no memory.
    const PixelBuffer whole = BufferOf(picture.View()), smaller = whole.Sub({0, 0, 9, 8}), none;
    for (const auto apply : {kPlain, kAvoid}) {
        EXPECT_EQ(E_POINTER, apply(table, none, whole));
        EXPECT_EQ(E_POINTER, apply(table, whole, none));
        EXPECT_EQ(E_INVALIDARG, apply(table, whole, smaller));
    }
    EXPECT_TRUE(picture == original);
}

TEST(Mapping, TablesKnowWhereTheyClip) {
    const RuleTable table = RulesFrom(kSteep);
    EXPECT_EQ(kSteep[30000], table.entry[30000]);
    // 3 * (41845 - 20000) is exactly 65535, and 20000 is the last sample that gives 0, as 20001
    // gives 3.
    EXPECT_EQ(std::pair(41845, 20000), std::pair(table.nWhiteClipIndex, table.nBlackClipIndex));
}

TEST(Mapping, BlocksShareOneTable) {
    const RuleTable table = RulesFrom(kBrighter);
    const auto source = Photo(64, 64);
    const auto apply = [&](GuardedPlane<uint16_t>& picture) {
        const PixelBuffer buffer = BufferOf(picture.View());
        for (int i = 0; i < 4; ++i) EXPECT_EQ(S_OK, kAvoid(table, buffer, buffer));
    };
    auto expected = source;
    apply(expected);
    std::vector blocks(8, source);
    std::vector<std::jthread> threads;
    // Each thread works on its own block and only reads the table. The blocks are captured by
    // reference, so the vector must not grow meanwhile.
    for (auto& block : blocks) threads.emplace_back([&] { apply(block); });
    // Destroying a jthread joins it. The comparison below has to wait for that, or it would read
    // blocks still being written.
    threads.clear();
    for (const auto& block : blocks) EXPECT_TRUE(block == expected);
}

TEST(Mapping, ColourModelsKeepTheirOtherComponents) {
    const RuleTable table = RulesFrom(kIdentity);
    for (const auto apply : {&CHSLMappingStrategy::ApplyMapping, &CHSVMappingStrategy::ApplyMapping}) {
        for (auto& picture : Pictures()) {
            const auto original = picture;
            const PixelBuffer buffer = BufferOf(picture.View());
            ASSERT_EQ(S_OK, apply(table, buffer, buffer));
            // With a width of 0 the loop doesn't run, so the division by the width is never
            // reached.
            for (int32_t i = 0; i < buffer.nWidth * buffer.nHeight * 4; ++i) {
                const int32_t x = i / 4 % buffer.nWidth, y = i / 4 / buffer.nWidth;
                const int32_t before = original.View().At(x, y)[i % 4], after = picture.At(x, y, i % 4);
                // The way into the colour model and back may cost 1 per sample, but the fourth
                // sample has to be exact.
                ASSERT_LE(std::abs(after - before), i % 4 == 3 ? 0 : 1);
            }
        }
    }
}

TEST(Mapping, ColourModelsSendTheirComponentThroughTheTable) {
    struct Case {
        HRESULT (*apply)(const RuleTable&, const PixelBuffer&, const PixelBuffer&);
        std::array<uint16_t, 3> in, out;
    };
    // Half the lightness or value of a dark colour is half of each sample. L* 50 is 46.63 % in sRGB.
    const Case cases[] = {
        {&CHSLMappingStrategy::ApplyMapping, {10000, 20000, 30000}, {5000, 10000, 15000}},
        {&CHSVMappingStrategy::ApplyMapping, {20000, 40000, 60000}, {10000, 20000, 30000}},
        {&CLABMappingStrategy::ApplyMapping, {65535, 65535, 65535}, {30560, 30560, 30560}},
    };
    const RuleTable half = RulesFrom(Filled([](double i) { return i / 2; }));
    for (const Case& c : cases) {
        GuardedPlane<uint16_t> pixel(1, 1);
        std::ranges::copy(c.in, &pixel.At(0, 0));
        const PixelBuffer buffer = BufferOf(pixel.View());
        ASSERT_EQ(S_OK, c.apply(half, buffer, buffer));
        // A failure prints the index of the case.
        for (int32_t i = 0; i < 3; ++i) EXPECT_NEAR(c.out[i], pixel.At(0, 0, i), 20) << &c - cases;
    }
}

TEST(Mapping, BrighterLightnessLeavesNearWhiteBright) {
    GuardedPlane<uint16_t> picture(16, 256);
    const Plane<uint16_t> view = picture.View();
    for (int32_t i = 0; i < 4096; ++i) {
        for (int32_t c = 0; c < 3; ++c) {
            // The three lowest hexadecimal digits of i choose the darkening of the channels, so
            // 4096 pixels hold every combination of 16 steps. For i = 0x123 they are 3, 2 and 1
            // steps, or 64335, 64735 and 65135. The darkest sample is 59535.
            view.At(i % 16, i / 16)[c] = static_cast<uint16_t>(kBoundary - (i >> 4 * c) % 16 * 400);
        }
    }
    ASSERT_EQ(S_OK, CLABMappingStrategy::ApplyMapping(RulesFrom(kBrighter), BufferOf(view), BufferOf(view)));
    for (int32_t i = 0; i < 4096; ++i) {
        // A sample that ran past 65535 and wrapped round would turn up here as a low value.
        for (int32_t c = 0; c < 3; ++c) ASSERT_GT(view.At(i % 16, i / 16)[c], 55000) << i;
    }
}

TEST(Mapping, NoSaturationIsGrey) {
    const auto apply = &CHSLSaturationMappingStrategy::ApplyMapping;
    uint16_t pixel[] = {20, 200, 90, 7};
    const PixelBuffer buffer = BufferOf({pixel, 1, 1, 4, 4});
    EXPECT_EQ(S_OK, apply(RulesFrom(kIdentity), buffer, buffer));
    EXPECT_EQ((std::vector<uint16_t>{20, 200, 90, 7}), std::vector(pixel, pixel + 4));
    // Round brackets make 65536 entries of 0, where braces would make a single entry. Without
    // saturation each sample becomes the lightness, (20 + 200) / 2 = 110.
    EXPECT_EQ(S_OK, apply(RulesFrom(Entries(65536)), buffer, buffer));
    EXPECT_EQ((std::vector<uint16_t>{110, 110, 110, 7}), std::vector(pixel, pixel + 4));
}

struct Detail : ::testing::Test {
    std::unique_ptr<SaturationTables> saturation = std::make_unique<SaturationTables>();
    // Has to cover each of the pictures, since a gradient smaller than the picture is refused.
    GuardedPlane<uint16_t> gradient = GuardedPlane<uint16_t>(900, 450, 1, 3).FillWithNoise(3);

    Detail() {
        // Raises saturations below 15000 and lowers those above.
        std::ranges::copy(Filled([](double i) { return 0.8 * i + 3000; }), saturation->mapping);
        std::ranges::copy(Filled([](double i) { return kBoundary - i / 2; }), saturation->weighting);
    }

    HRESULT Brighten(const RuleTable& table, const PixelBuffer& from, const PixelBuffer& to, double dWeight,
                     const PixelBuffer& by) const {
        return CRGBDetailMappingStrategy::DoMappingWeightAndSaturationEx(table, *saturation, from, to, by,
                                                                         dWeight);
    }
};

// Negative values become 0, and halves go up.
int64_t Rounded(double value) {
    return static_cast<int64_t>(std::max(value, 0.0) + 0.5);
}

template <class Table>
double Power(const Table& table, double x) {
    // x is a natural logarithm. Entry i of the table stands for 65536 to the power of i / 65535,
    // so one unit of x is about 5909 entries. The index is limited to the last entry, whose value
    // is 65536.
    return x > 0 ? table(std::min(std::trunc(x * 5909.0 + 0.5), 65535.0)) : 0;
}

// Limits before narrowing to 16 bits: the power table reaches 65536, which would otherwise be
// written as 0.
void Write(uint16_t* d, const Order& c, int64_t max, int64_t mid, int64_t min) {
    d[c.max] = static_cast<uint16_t>(std::min<int64_t>(max, kBoundary));
    d[c.mid] = static_cast<uint16_t>(std::min<int64_t>(mid, kBoundary));
    d[c.min] = static_cast<uint16_t>(std::min<int64_t>(min, kBoundary));
}

TEST_F(Detail, GradientEqualsANaiveComputation) {
    const double amount = 0.6875;
    const auto power = [](double i) { return std::exp(i / 65535 * std::log(65536.0)); };
    for (const Entries* t : {&kIdentity, &kBrighter, &kDarker, &kInverted}) {
        const RuleTable table = RulesFrom(*t);
        ExpectEachPixel(
            [&](const auto& from, const auto& to) {
                return Brighten(table, from, to, amount, BufferOf(gradient.View()));
            },
            [&](auto* s, auto* d, int x, int y) {
                const Order c(s);
                const int64_t max = s[c.max], mid = s[c.mid], min = s[c.min], tMax = (*t)[max];
                // The weight is added to a logarithm, so it multiplies the sample, by at most e to
                // the power of 0.6875, just under 2.
                const double w = gradient.At(x, y) / 65535.0 * amount;
                // Adding 1 gives an entry of 0 the logarithm 0, which Power turns back into 0 if
                // there is no weight.
                int64_t newMax = Rounded(Power(power, std::log(tMax + 1.0) + w));
                int64_t newMid = Rounded(Power(power, std::log((*t)[mid] + 1.0) + w));
                double sat = max ? double(max - min) / max : 0;
                // Only where the table brightens: the result must not fall below the source, and
                // the saturation moves towards its mapped value, the more the sample was raised.
                // newMax can't be 0 in the division, as an entry of at least 1 already gives 2.
                if (max < tMax) {
                    newMax = std::max(newMax, max);
                    newMid = std::max(newMid, mid);
                    sat += (saturation->mapping[Rounded(sat * 65535)] / 65535.0 - sat) *
                           (1 - double(max) / newMax) * saturation->weighting[max] / 65535;
                }
                // The smallest sample follows from the largest and the saturation, and stays at or
                // below the middle one.
                const int64_t newMin = std::min(Rounded(newMax * (1 - sat)), newMid);
                if (max != min) newMid = Between(min, mid, max, newMin, newMax);
                Write(d, c, newMax, newMid, newMin);
            });
    }
}

TEST_F(Detail, LevelsEqualANaiveComputation) {
    std::vector<double> logs(65536), powers(65536), weights(65536);
    for (int32_t i = 0; i < 65536; ++i) {
        logs[i] = std::log(i + 1.0);
        powers[i] = std::exp(i / 65535.0 * std::log(65536.0));
        weights[i] = 1 - i / 80000.0;
    }
    const double amount = 7.3, low = 400, high = 60000, average = 44001 / 3.0;
    // Level from 3000 on, so that base and the last entry are both 30000 and rise is 0, which
    // takes the branch with factor 1.
    const Entries flat = Filled([](double i) { return i < 3000 ? 10 * i : 30000; });
    for (const Entries* t : {&kIdentity, &kBrighter, &kInverted, &flat}) {
        const RuleTable table = RulesFrom(*t);
        // Holds pointers into the three vectors, which have to live as long as it is used.
        const DetailLevels levels{low, high, average, amount, logs.data(), powers.data(), weights.data()};
        const double range = high - low;
        // The entry for 0.8 of the average becomes the new low end. Here that is (11733.6 - 400) /
        // 59600 * 65535, so entry 12462.
        const double base = (*t)[Rounded((average * 0.8 - low) / range * 65535)];
        const double rise = (*t)[65535] - base, factor = rise == 0 ? 1 : range / rise;
        ExpectEachPixel(
            [&](const auto& from, const auto& to) {
                return CRGBDetailMappingStrategy::ApplyMappingDetailFnv(table, from, to,
                                                                        BufferOf(gradient.View()), levels);
            },
            [&](auto* s, auto* d, int x, int y) {
                const Order c(s);
                const int64_t max = s[c.max], mid = s[c.mid], min = s[c.min];
                const double w = gradient.At(x, y) / 65535.0 * amount / 10;
                const auto level = [&](int64_t sample) {
                    // Stretches low...high onto the whole table. Samples below 400 take entry 0,
                    // and those above 60000 the last one.
                    const auto i = Rounded(std::min((sample - low) * (65535 / range), 65535.0));
                    const double v = weights[i] * w + logs[(*t)[i]];
                    const double e = Power([&](double j) { return powers[int(j)]; }, v);
                    // Without a gradient, an entry equal to base lands on low and the last entry
                    // on high, apart from the rounding of the power table.
                    return Rounded((e - base) * factor + low);
                };
                int64_t newMax = level(max), newMid = level(mid), newMin = level(min);
                if (max < (*t)[max]) {
                    newMax = std::max(newMax, max);
                    newMid = std::max(newMid, mid);
                    newMin = std::max(newMin, min);
                }
                const double newSat = newMax ? double(newMax - newMin) / newMax : 0;
                const double oldSat = max ? double(max - min) / max : 0;
                // The saturation is two fifths that of the new samples and three fifths that of
                // the source. The smallest sample is then derived from it, replacing its own
                // level.
                newMin = Rounded(newMax * (1 - (0.4 * newSat + 0.6 * oldSat)));
                if (max != min) {
                    // Keeps the hue only as far as the middle sample stays between its source and
                    // its own new level.
                    newMid = std::clamp(Between(min, mid, max, newMin, newMax), std::min(newMid, mid),
                                        std::max(newMid, mid));
                }
                Write(d, c, newMax, newMid, newMin);
            });
    }
}

// White shows the rounding: the logarithm of 65536 times 5909 is 65532.9, so entry 65533 is read,
// which is 65514. The 1 added before the logarithm isn't taken off again, so 100 becomes 101. The
// weight is 0, so the gradient has no influence.
TEST_F(Detail, IdentityKeepsGreyWithinTheTablesRounding) {
    uint16_t pixels[] = {65535, 65535, 65535, 5, 32768, 32768, 32768, 5,
                         1000,  1000,  1000,  5, 100,   100,   100,   5};
    const PixelBuffer buffer = BufferOf({pixels, 4, 1, 16, 4});
    EXPECT_EQ(S_OK, Brighten(RulesFrom(kIdentity), buffer, buffer, 0, BufferOf(gradient.View())));
    EXPECT_EQ((std::vector<uint16_t>{65514, 65514, 65514, 5, 32757, 32757, 32757, 5, 1001, 1001, 1001, 5, 101,
                                     101, 101, 5}),
              std::vector(pixels, pixels + 16));
}

TEST_F(Detail, RefusesSmallGradients) {
    GuardedPlane<uint16_t> picture(9, 9);
    // One row less than the picture.
    const PixelBuffer whole = BufferOf(picture.View()), small = BufferOf(gradient.View()).Sub({0, 0, 9, 8});
    EXPECT_EQ(E_INVALIDARG, Brighten(RulesFrom(kIdentity), whole, whole, 1, small));
    EXPECT_EQ(E_POINTER, Brighten(RulesFrom(kIdentity), whole, whole, 1, {}));
}

}  // namespace
}  // namespace pixora
