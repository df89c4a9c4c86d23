/*
 * Checks the noise settings and CMvNoiseRemove, which denoises prepared regions and masked blocks.
 * Masked results are compared with a slow reference that denoises the whole picture and blends it
 * pixel by pixel. Other tests change the state between preparing and denoising, because
 * NoiseRemove depends on the region that the last preparation left. The failure cases also check
 * that the caller's pixels or values stay as they were.
 */
#include "effects/detail/noise.h"

#include "bridges/companion_testing.h"
#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"
#include "tasks/mask_testing.h"
#include "tasks/setting_testing.h"
#include "tasks/task_testing.h"

namespace pixora {
namespace {

TEST(Noise, Setting) {
    // Thirteen parameters of four bytes make 52. The comparison for masks leaves out the two
    // filter types, which makes 44.
    ExpectSettingWorks<CNoiseSetting>({.nRead = 52});
    // Without the filters
    ExpectSettingWorks<CMaskNoiseSettingArray>({.nRead = 52, .nCompared = 44});
}

TEST(Noise, EachMaskHasVersionAndMode) {
    TrTaskInfo info;
    info.noiseMaskSetting.nCount = 2;
    const auto setting =
        MakeSetting<CMaskNoiseSettingArray>(info, {TASK_NOISE_MASK, EFFECT_VERSION_5, PROCESS_VIDEO});
    // The mode moves from the array into its entries, and the array itself goes back to
    // PROCESS_NORMAL.
    EXPECT_EQ(setting->eProcessMode, PROCESS_NORMAL);
    ASSERT_EQ(setting->vecMaskSetting.size(), 2u);
    EXPECT_EQ(setting->vecMaskSetting[1].eProcessMode, PROCESS_VIDEO);
    EXPECT_EQ(setting->vecMaskSetting[1].eEffectVersion, EFFECT_VERSION_5);
    const auto photo = MakeSetting<CMaskNoiseSettingArray>(info, {TASK_NOISE_MASK, EFFECT_VERSION_5});
    // The mode of the entries has to tell the two apart, since the array's own mode no longer
    // shows it.
    EXPECT_FALSE(setting->IsEqual(photo.get()));
}

using Pixels = testing::GuardedPlane<uint16_t>;
using testing::BufferOf;

CNoiseSetting Amounts(int32_t nLAmount, int32_t nCAmount) {
    CNoiseSetting setting;
    setting.eEffectVersion = EFFECT_VERSION_5;
    setting.nLAmount = nLAmount;
    setting.nCAmount = nCAmount;
    return setting;
}

// The rows point into the picture, so it must outlive every denoiser that was prepared with them.
HostRows RowsOf(Pixels& picture) {
    return testing::TaskRig::SourceOf(BufferOf(picture.View())).picture;
}

// What the whole denoised picture gives under the mask, pixel by pixel.
void BlendNaively(Pixels& picture, const TestMask& mask, const CNoiseSetting& setting) {
    Pixels denoised = picture;
    PixelBuffer buffer = BufferOf(denoised.View());
    CMvNoiseRemove denoiser;
    ASSERT_EQ(denoiser.PreProcessNoiseInfo(RowsOf(picture), buffer.Rect(), setting), S_OK);
    ASSERT_EQ(denoiser.NoiseRemove(buffer, buffer.Rect()), S_OK);
    // If the denoiser changed nothing, the comparison of the blends would prove nothing.
    ASSERT_FALSE(denoised == picture);
    const int64_t M = mask.View().nChannelBoundary;
    for (int32_t y = 0; y < buffer.nHeight; ++y) {
        for (int32_t x = 0; x < buffer.nWidth; ++x) {
            // A mask value above the boundary counts as full. The division truncates: with m = 128
            // of 255, 100 and 200 give 38300 / 255 = 150. Alpha is not blended.
            const int64_t m = std::min<int64_t>(mask.At(x, y), M);
            for (int32_t c = 0; c < 3; ++c)
                picture.At(x, y, c) = (picture.At(x, y, c) * (M - m) + denoised.At(x, y, c) * m) / M;
        }
    }
}

TEST(Noise, MasksBlendOneAfterTheOther) {
    constexpr int32_t kWidth = 331, kHeight = 75;
    // The second mask is larger than the block, which is allowed. The islands leave most places at
    // zero and hold full, partial and too large values; 9999 counts as 4095.
    TestMask islands(kWidth, kHeight, 4095), wild(kWidth + 2, kHeight + 1, 65535);
    islands.Fill({0, 0, 32, 20}, 4095);
    islands.Fill({64, 0, 96, 32}, 1000);
    islands.Fill({160, 10, 170, 75}, 4000);
    islands.Fill({300, 70, 331, 75}, 9999);
    std::minstd_rand random(1);
    for (int32_t i = 0; i < kWidth * kHeight; ++i) wild.Set(i % kWidth, i / kWidth, random() % 65536);
    const TestMask full(kWidth, kHeight, 255, 255), half(kWidth, kHeight, 255, 128),
        empty(kWidth, kHeight, 255);

    const Pixels input = Pixels(kWidth, kHeight).FillWithNoise();
    const std::vector<const TestMask*> kCases[] = {{&full}, {&half}, {&empty}, {&islands, &wild}};
    for (const auto& masks : kCases) {
        Pixels expected = input;
        std::vector<MaskView> views;
        std::vector<CNoiseSetting> settings;
        for (const TestMask* pMask : masks) {
            views.push_back(pMask->View());
            // Each mask denoises what the one before it left, so the order matters. The size is 1
            // only at the first mask, which works on luminance and colour; a later one works on
            // colour alone.
            BlendNaively(expected, *pMask, settings.emplace_back(Amounts(views.size() == 1 ? 100 : 0, 90)));
        }
        testing::ExpectSameInEveryWay([&] {
            // Each run starts from a fresh copy, because MaskNoiseRemove writes in place. 15 is
            // the highest block index allowed.
            Pixels result = input;
            const HRESULT hr =
                CMvNoiseRemove().MaskNoiseRemove(BufferOf(result.View()), 15, {}, views, settings);
            return hr == S_OK && result == expected;
        });
    }
}

TEST(Noise, ARegionOfAChunkedPictureOutlastsTheMasks) {
    Pixels picture = Pixels(40, 30).FillWithNoise(), block = picture;
    std::vector<uint8_t*> rows;
    for (int32_t y = 0; y < 30; ++y) rows.push_back(RowsOf(picture).Row(y));
    // Prepares a region, runs masks on another buffer in between and only then reads the region.
    // The rectangle read, {10, 5, 30, 15}, lies inside the prepared one. The result must not
    // depend on whether the rows come from a table of pointers or from one plane.
    const auto denoised = [&](const HostRows& source) {
        CMvNoiseRemove denoiser;
        EXPECT_EQ(denoiser.PreProcessNoiseInfo(source, {8, 4, 38, 29}, Amounts(90, 90)), S_OK);
        for (const int32_t nVersion : {3, 4}) {  // the second replaces the block's object
            std::vector settings{Amounts(20, 0)};
            settings[0].eEffectVersion = nVersion;
            denoiser.MaskNoiseRemove(BufferOf(block.View()), 0, {}, {{TestMask(40, 30).View()}}, settings);
        }
        Pixels result(20, 10);
        PixelBuffer buffer = BufferOf(result.View());
        EXPECT_EQ(denoiser.NoiseRemove(buffer, {10, 5, 30, 15}), S_OK);
        return result;
    };
    EXPECT_TRUE(denoised(BufferDataChunk{{rows.data()}, RowsOf(picture)}) == denoised(RowsOf(picture)));
}

TEST(Noise, RefusesWhatLiesOutside) {
    Pixels picture = Pixels(30, 20).FillWithNoise(), result = Pixels(10, 10).FillWithNoise(2);
    const Pixels before = result;
    PixelBuffer buffer = BufferOf(result.View());
    const CNoiseSetting setting = Amounts(50, 50);
    CMvNoiseRemove denoiser;
    const auto prepare = [&](MVRECT rect) {
        return denoiser.PreProcessNoiseInfo(RowsOf(picture), rect, setting);
    };
    const auto masked = [&](int32_t nBlockIndex, const TestMask& mask, size_t nSettings = 1) {
        return denoiser.MaskNoiseRemove(buffer, nBlockIndex, {}, {{mask.View()}},
                                        std::vector(nSettings, setting));
    };
    // The default rectangle lies in the prepared region and has the size of the buffer, so it
    // would succeed by itself. A refusal therefore comes from what `between` did.
    const auto afterPreparing = [&](std::function<void()> between, MVRECT rect = {5, 5, 15, 15}) {
        EXPECT_EQ(prepare({5, 5, 25, 20}), S_OK);
        between();
        return denoiser.NoiseRemove(buffer, rect);
    };
    // The list is evaluated from first to last, so the first call finds nothing prepared. Then
    // come regions that leave the 30x20 picture or are empty, a rectangle that starts one column
    // too far left, and one that is 11 wide for a buffer of 10. Four steps that each drop the
    // region follow, a failed preparation among them. The last three have a block index, a mask
    // size and a number of settings that do not fit.
    const HRESULT kAnswers[] = {
        denoiser.NoiseRemove(buffer, buffer.Rect()),
        prepare({0, 0, 31, 20}),
        prepare({-1, 0, 30, 20}),
        prepare({5, 5, 5, 20}),
        afterPreparing([] {}, {4, 5, 14, 15}),
        afterPreparing([] {}, {5, 5, 16, 15}),
        afterPreparing([&] { denoiser.BeginRender({}); }),
        afterPreparing([&] { denoiser.ReleaseDenoiseObject(); }),
        afterPreparing([&] { denoiser.ReleaseDenoise(); }),
        afterPreparing([&] { prepare({}); }),
        masked(16, TestMask(10, 10, 255, 255)),
        masked(0, TestMask(10, 9, 255, 255)),
        masked(0, TestMask(10, 10, 255, 255), 2),
    };
    for (size_t i = 0; i < std::size(kAnswers); ++i) EXPECT_EQ(kAnswers[i], E_INVALIDARG) << i;
    // No refused call may have written to the buffer, which also serves as the block for the
    // masks.
    EXPECT_TRUE(result == before);
}

TEST(Noise, AFailedMeasurementLeavesTheResult) {
    const testing::CompanionFolder folder;
    Pixels picture(8, 8);
    NoiseSetting result{.nLAmount = 7};
    CMvNoiseRemove denoiser;
    // The folder holds no module yet, hence E_POINTER. Once the probe is there, version 4 is
    // refused with E_FAIL, and version 5 passes on the failure of the object itself.
    EXPECT_EQ(denoiser.GetAutoDenoise(RowsOf(picture), result, 5, false), E_POINTER);
    folder.AddProbe("Draxil5.so").Fail("GetAutoValues");
    EXPECT_EQ(denoiser.GetAutoDenoise(RowsOf(picture), result, 4, false), E_FAIL);
    EXPECT_EQ(denoiser.GetAutoDenoise(RowsOf(picture), result, 5, false), testing::Probe::kFailure);
    EXPECT_EQ(result.nLAmount, 7);
}

TEST(Noise, KnowsOnAPreviewHowMuchWasReduced) {
    CNoiseSetting noise;
    // At a scale of 4 the ratio is 1 / 4, which the setting hands on with its parameters.
    EXPECT_EQ(0.25f, Scaled(noise, 4).resize_ratio);
}

}  // namespace
}  // namespace pixora
