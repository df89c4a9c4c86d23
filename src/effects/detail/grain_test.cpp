/*
 * Checks the grain from the setting down to the pixels: which changes of a setting count, that the
 * noise is one fixed sequence with 1 and with 3 workers, how textures are shared or refused, and
 * that the effect scales with the range of the samples. Some texels are compared with fixed
 * values, so a generator that yields other ones fails here.
 */
#include "effects/detail/grain.h"

#include "effects/detail/grain_texture.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Grain, Setting) {
    // The test's values of the other two differ by less than counts.
    ExpectSettingWorks<CGrainSetting>({.nRead = 24, .nCompared = 8});
}

TEST(Grain, ANewAmountKeepsTheTexture) {
    const CGrainSetting setting;
    CGrainSetting other;
    other.dAmount = 1.0;
    EXPECT_FALSE(setting.IsEqual(&other));
    EXPECT_TRUE(setting.IsEqualParam(&other));
    other.dAmount = 0.0;
    // Half of the tolerance of 0.001 still counts as equal. The next addition brings the
    // difference to 0.0015, which does not.
    other.dGrainParam3 += 0.0005;
    EXPECT_TRUE(setting.IsEqual(&other));
    other.dGrainParam3 += 0.001;
    EXPECT_FALSE(setting.IsEqual(&other));
    EXPECT_FALSE(setting.IsEqualParam(&other));
}

TEST(Grain, TheTextureIsOneSequenceOnAnyNumberOfWorkers) {
    const auto texture = [](size_t count) {
        std::vector<uint16_t> texels(count);
        EXPECT_EQ(S_OK, GenerateGrainTexture(texels.data(), count));
        return texels;
    };
    const std::vector<uint16_t> known = texture(280 * 210);
    EXPECT_EQ((std::vector<uint16_t>{29187, 28121, 31810}), texture(3));
    EXPECT_EQ(31353, known.back());

    // Long enough for several rounds, and for values beyond black and white
    const std::vector<uint16_t> longer = texture(400'000);
    EXPECT_TRUE(std::equal(known.begin(), known.end(), longer.begin()));
    const testing::SwitchesRestored restored;
    // A round makes at most 128 * 1024 texels for each part, so a single part needs at least four
    // rounds for 400000.
    for (const int32_t workers : {1, 3}) {
        testing::UseWorkers(workers);
        EXPECT_TRUE(texture(longer.size()) == longer);
    }
}

TEST(Grain, TheLongestTextureServesAllAndAGiantOneIsRefused) {
    SourceInfo source{.picture = BufferData{{}, {400, 300}}};
    const CGrain engine;
    CGrainData data, ofNextPicture;
    ASSERT_EQ(S_OK, engine.InitGrainData(source, data));
    EXPECT_EQ(size_t{280 * 210}, data.Texels());
    // Both sides round to 0 and are raised to 1. One texel is then enough, and the second picture
    // gets the very same pages.
    source.fHostScale = 1e-9f;
    EXPECT_TRUE(data.Fits(source));
    ASSERT_EQ(S_OK, engine.InitGrainData(source, ofNextPicture));
    EXPECT_EQ(data.pTexture, ofNextPicture.pTexture);

    source.fHostScale = 2;
    ASSERT_EQ(S_OK, engine.InitGrainData(source, ofNextPicture));
    EXPECT_EQ(size_t{560 * 420}, ofNextPicture.Texels());
    EXPECT_EQ(size_t{280 * 210}, data.Texels()) << "another picture still uses it";
    // The sides become 38080 and 28560, which makes about 1.09 billion texels, just over 2^30.
    source.fHostScale = 136;
    EXPECT_FALSE(data.Fits(source));
    EXPECT_EQ(E_OUTOFMEMORY, engine.InitGrainData(source, data));
}

TEST(Grain, EightBitsGetTheirShare) {
    const SourceInfo source{.picture = BufferData{{}, {40, 30}}};
    CGrainData data;
    ASSERT_EQ(S_OK, CGrain().InitGrainData(source, data));
    OwnedPixelBuffer grain;
    ASSERT_EQ(S_OK, CreateScratchBuffer(40, 30, 1, grain));
    ASSERT_EQ(S_OK, CGrain().StretchTexture(source, {0, 0, 40, 30}, data, grain));
    CGrainSetting setting;
    setting.dAmount = 300;
    std::vector<uint8_t> full(40 * 30, 255);
    const auto grainy = [&](int32_t nBoundary) {
        std::vector<uint16_t> samples(4 * 40 * 30);
        // The factor is 1 for the narrow range and 257 for the wide one, so both start as the same
        // picture: 255 becomes 65535.
        for (size_t i = 0; i < samples.size(); ++i) samples[i] = i % 256 * (nBoundary / 255);
        const PixelBuffer pixels{samples.data(), 40, 30, 160, 16, nBoundary};
        const BufferData mask{{full.data()}, {40, 30, 40, 8, 255, PF_GRAY8}};
        EXPECT_EQ(S_OK, CGrain().ApplyGrainMask(pixels, mask, grain, source, setting));
        return samples;
    };
    const std::vector<uint16_t> narrow = grainy(255), wide = grainy(65535);
    // The narrow samples hold whole levels only, hence a tolerance of about one level.
    for (size_t i = 0; i < wide.size(); ++i) ASSERT_NEAR(wide[i] / 257.0, narrow[i], 1.001);
}

}  // namespace
}  // namespace pixora
