/*
 * Checks colour replacement with fixed colours and against a plain computation on noise.
 * Everywhere and Within wrap the two engine calls as functions from buffer to buffer, and
 * Replacing builds their settings. NaiveReplacement restates the matching and brightness rules for
 * one pixel, and the last test adds the blending of overlapping masks.
 */
#include "effects/colour/colour_replace.h"

#include <cmath>
#include <optional>

#include "effects/colour/masked_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(ColourReplace, Setting) {
    ExpectSettingWorks<CColorReplaceSetting>({.nRead = 24});
    ExpectSettingWorks<CMaskColorRepSettingArray>({.nRead = 24});
}

CColorReplaceSetting Replacing(const Rgb& source, const Rgb& target, float fTolerance = 0.1f) {
    CColorReplaceSetting setting;
    std::tie(setting.nSrcR, setting.nSrcG, setting.nSrcB) = std::tuple_cat(source);
    std::tie(setting.nTgtR, setting.nTgtG, setting.nTgtB) = std::tuple_cat(target);
    setting.fSrcTolerance = fTolerance;
    // In this space the channels run from 0 to 65535, like the test colours.
    setting.nColorSpace = ROMMRGB_SPACE;
    return setting;
}

auto Everywhere(const CColorReplaceSetting& setting) {
    return [=](const PixelBuffer& in, const PixelBuffer& out) {
        return CColorReplace().ApplyColorReplace(in, setting, out);
    };
}

// Keeps a reference to the masks but a copy of the entries, so the masks must outlive the returned
// function.
auto Within(const TestMasks& masks, const std::vector<CColorReplaceSetting>& entries) {
    return [&masks, entries](const PixelBuffer& in, const PixelBuffer& out) {
        return CColorReplace().ApplyMaskColorReplace(in, out, masks.views, entries);
    };
}

TEST(ColourReplace, KnownColours) {
    const CColorReplaceSetting byBlue = Replacing(kOrange, kBlue);
    const TestMasks half = EvenMasks({128}), two = EvenMasks({255, 255});
    EXPECT_TRUE(IsNear({9549, 14848, 38193}, Mapped(kOrange, Everywhere(byBlue))));
    EXPECT_TRUE(IsNear({19734, 17413, 24151}, Mapped(kOrange, Within(half, {byBlue}))));
    // The highest channel, 15000, is a value of 7471. Adding 4080 gives 11551, which is 23192 as a
    // channel.
    EXPECT_TRUE(IsNear({5799, 9017, 23192}, Mapped({15000, 10500, 6000}, Everywhere(byBlue))));
    // This hue is 5100 of 36000, farther from the orange than the 1800 that tolerance 0.1 allows,
    // so the pixel stays.
    EXPECT_EQ((Rgb{30000, 27000, 10000}), Mapped({30000, 27000, 10000}, Everywhere(byBlue)));
    // The second entry looks for blue and does not match, so it must leave the result of the first
    // alone.
    EXPECT_TRUE(
        IsNear({9549, 14848, 38193}, Mapped(kOrange, Within(two, {byBlue, Replacing(kBlue, Grey(100))}))));
}

// Empty when the pixel does not match.
std::optional<Rgb> NaiveReplacement(const Rgb& rgb, const CColorReplaceSetting& r) {
    const Hsv source(Rgb{r.nSrcR, r.nSrcG, r.nSrcB}), target(Rgb{r.nTgtR, r.nTgtG, r.nTgtB});
    const auto [H, S, V] = Hsv(rgb);
    const float w = (2.0 * source.S + 0.2 * (32640 - source.S)) / 32640, t = r.fSrcTolerance;
    if (std::abs(S - source.S) > std::max(source.S, 32640 - source.S) * t * std::max(w, 1.0f)) return {};
    // A grey on either side has no usable hue, so value is compared instead.
    if (S != 0 && source.S != 0) {
        // Takes the shorter way round the circle: hues 35000 and 1000 are 2000 apart, not 34000.
        if (std::min(std::abs(H - source.H), 36000 - std::abs(H - source.H)) >
            18000 * t * (w > 1 ? 1 : 1 / w))
            return {};
    } else if (std::abs(V - source.V) > std::max(source.V, 32640 - source.V) * t) {
        return {};
    }
    const int32_t T = target.V;
    // From grey to grey the value moves by the difference of the two, and the pixel keeps its own
    // slight tint.
    if (source.S == 0 && target.S == 0) return Hsv(H, S, std::clamp(T + V - source.V, 0, 32640)).ToRgb();
    // The steps override one another, so their order counts. The limits are quarters of 32640. A
    // target of 20000 lifts 10000 to 14080; a target of 2040 turns 16000 into 16000 * 0.125 * 0.5
    // = 1000.
    int32_t value = T == 16320 ? V - 4080 : V + 4080;
    if (V > 24480) value = T > 24480 ? V / 8 + 28560 : V / 4 + 24480;
    if (T < 16320) value = V < 8160 ? V / 2 : V - 4080;
    if (T < 8160) value = int32_t(V * 0.125f * std::sqrt(T * 4 / 32640.0f));
    // A value below 4080 would go negative when the target is exactly 16320.
    return Hsv(target.H, target.S, std::clamp(value, 0, 32640)).ToRgb();
}

TEST(ColourReplace, EqualsANaiveComputation) {
    // The targets reach each brightness rule: dark, below half, exactly half (32768 becomes 16320)
    // and bright. The last entry goes from grey to grey.
    const std::vector entries{Replacing(kOrange, {100, 9000, 4000}, 0.5f),
                              Replacing({50000, 0, 900}, {20000, 0, 0}, 0.3f),
                              Replacing({40000, 35000, 36000}, {0, 32768, 9}, 0.2f),
                              Replacing(Grey(30000), kBlue, 0.6f),
                              Replacing(kBlue, Grey(60000), 0.9f),
                              Replacing(Grey(20000), Grey(50000), 0.5f)};
    for (const CColorReplaceSetting& entry : entries) {
        ExpectMapsNoiseAs(Everywhere(entry), [&](const Rgb& rgb, int32_t, int32_t) {
            return NaiveReplacement(rgb, entry).value_or(rgb);
        });
    }
    const TestMasks masks = NoiseMasks({255, 4095, 4096, 65535, 255, 4095});
    ExpectMapsNoiseAs(Within(masks, entries), [&](const Rgb& rgb, int32_t x, int32_t y) {
        Rgb result = rgb;
        for (size_t i = 0; i < entries.size(); ++i) {
            // 64 bits, because 65535 * 65535 does not fit into int32_t.
            const int64_t w = masks.masks[i].At(x, y), m = masks.views[i].nChannelBoundary;
            const auto replaced = NaiveReplacement(rgb, entries[i]);
            // Matching and blending both start from the original pixel, not from the result so
            // far, so a later match replaces an earlier one. Weight 0 leaves the earlier one
            // standing.
            for (int c = 0; c < 3 && w && replaced; ++c)
                result[c] = ((*replaced)[c] * w + rgb[c] * (m - w)) / m;
        }
        return result;
    });
}

}  // namespace
}  // namespace pixora
