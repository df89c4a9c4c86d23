/*
 * Tests the exposure settings and the three engines behind them. The settings are checked for
 * reading, merging, comparing and having no effect. The engines are checked against fixed levels,
 * and then against themselves: a picture exposed through masks has to equal its pixels exposed one
 * by one with the summed amounts. Expose and ExposePixel make the effect data before each call, as
 * AdjustExposure depends on it.
 */
#include "effects/tone/exposure.h"

#include <functional>
#include <vector>

#include "pixel/plane_record.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

// Adds a mask and its amount together, since the two lists of the setting belong together by
// index.
CExposureSetting MakeExposure(double dExposure, std::initializer_list<double> masks) {
    CExposureSetting setting;
    setting.dExposure = dExposure;
    for (const double dMask : masks) {
        setting.AddMask({MASK_TYPE_BRUSH, 1});
        setting.vecMaskSetting.push_back({dMask});
    }
    return setting;
}

TEST(Exposure, Setting) {
    ExpectSettingWorks<CExposureSetting>({.nRead = 8}, [](TrTaskInfo& info) {
        // Read takes the exposure from toneSetting, but GetTrTaskInfo writes it to both records,
        // so both start with the same value.
        info.toneSetting.dExposure = info.toneMaskSetting.dExposure = 1.5;
    });
    ExpectSettingWorks<CCameraCorrectExpSetting>({.nRead = 0, .nCompared = 8}, [](TrTaskInfo& info) {
        FillRecord(info, &TrTaskInfo::cameraCorrectSetting);
    });
}

TEST(Exposure, ComesFromTheTaskAndGoesBackToBothPlaces) {
    TrTaskInfo info;
    info.toneSetting.dExposure = 1.5;
    info.cameraCorrectSetting.dExposure = 0.5;
    info.toneMaskSetting.nCount = 1;

    info.eTaskID = TASK_TONE;
    const auto tone = MakeSetting<CExposureSetting>(info);
    EXPECT_EQ(tone->dExposure, 1.5);
    EXPECT_EQ(tone->dCameraCorrectExposure, 0.0);
    EXPECT_EQ(tone->vecMaskSetting.size(), 1u);
    TrTaskInfo answer;
    EXPECT_EQ(tone->GetTrTaskInfo(answer), S_OK);
    EXPECT_EQ(answer.toneSetting.dExposure, 1.5);
    EXPECT_EQ(answer.toneMaskSetting.dExposure, 1.5);

    // The same record now counts as a camera correction, of which only the camera's exposure is
    // taken. Tone exposure and masks stay out, or merging both tasks would bring them in twice.
    info.eTaskID = TASK_CAMERA_CORRECT;
    const auto camera = MakeSetting<CExposureSetting>(info);
    EXPECT_EQ(camera->dExposure, 0.0);
    EXPECT_EQ(camera->dCameraCorrectExposure, 0.5);
    EXPECT_TRUE(camera->vecMaskSetting.empty());
    EXPECT_FALSE(camera->IsEqualParam(tone.get()));
}

TEST(Exposure, MergeKeepsWhatTheNewerTaskDoesNotSet) {
    CExposureSetting setting = MakeExposure(1.0, {0.5, 0.7});
    setting.dCameraCorrectExposure = 2.0;
    const CExposureSetting before = setting;

    // An exposure of 0 and a mask at 0 both count as not set, so the two older masks survive.
    const CExposureSetting neutral = MakeExposure(0.0, {0.0});
    EXPECT_EQ(setting.MergeFrom(&neutral), S_OK);
    EXPECT_TRUE(setting.IsEqual(&before));

    // One mask replaces the two older ones as a set; they are not merged one by one. The camera's
    // 2.0 stays, because the update has 0 there.
    const CExposureSetting update = MakeExposure(-1.0, {0.3});
    EXPECT_EQ(setting.MergeFrom(&update), S_OK);
    EXPECT_EQ(setting.dExposure, -1.0);
    EXPECT_EQ(setting.dCameraCorrectExposure, 2.0);
    EXPECT_EQ(setting.vecMasks.size(), 1u);
    EXPECT_EQ(setting.vecMaskSetting.size(), 1u);

    // Merging a setting into itself must not lose or double its masks.
    EXPECT_EQ(setting.MergeFrom(&setting), S_OK);
    EXPECT_EQ(setting.vecMaskSetting.size(), 1u);
    EXPECT_EQ(setting.MergeFrom(nullptr), E_INVALIDARG);
}

TEST(Exposure, TheHighestVersionOfItsTasksCounts) {
    // Both orders are tried, so that neither the older nor the newer task wins by its place.
    for (const auto& [first, second] : {std::pair(4, 8), {8, 4}}) {
        CExposureSetting setting, update;
        setting.eEffectVersion = first;
        update.eEffectVersion = second;
        EXPECT_EQ(S_OK, setting.MergeFrom(&update));
        EXPECT_EQ(8, setting.eEffectVersion);
    }
}

// Settings that differ only in their masks can share effect data, so IsEqualParam has to accept
// what IsEqual tells apart.
TEST(Exposure, EffectDataDoesNotDependOnMasks) {
    const CExposureSetting a = MakeExposure(1.0, {0.5}), b = MakeExposure(1.0, {0.7});
    EXPECT_FALSE(a.IsEqual(&b));
    EXPECT_TRUE(a.IsEqualParam(&b));
}

PixelBuffer Look(const GuardedPlane<uint16_t>& plane) {
    const Plane<const uint16_t> view = plane.View();
    PixelBuffer buffer;
    // PixelBuffer has no const samples. A plane passed as input only must therefore not be written
    // by the engine under test.
    buffer.pBuffer = const_cast<uint16_t*>(view.first);
    buffer.nWidth = view.width;
    buffer.nHeight = view.height;
    buffer.nStride = static_cast<int32_t>(view.stride);
    buffer.eColorSpace = ROMMRGB_SPACE;
    return buffer;
}

template <class Sample>
BufferData Mask(const GuardedPlane<Sample>& plane, int32_t nMaximum) {
    BufferData mask = Describe(plane.View());
    mask.nChannelBoundary = nMaximum;
    return mask;
}

// An engine with the data that a task would have made for it.
template <class Engine>
HRESULT Expose(const PixelBuffer& in, const PixelBuffer& out, double dEverywhere,
               const std::vector<double>& amounts = {}, const std::vector<MaskView>& masks = {}) {
    const Engine engine;
    typename Engine::Data data;
    CExposureSetting setting;
    setting.dExposure = dEverywhere;
    EXPECT_EQ(S_OK, engine.GenerateEffectData(setting, data));
    return engine.AdjustExposure(in, out, amounts, masks, data);
}

using Pixel = std::array<uint16_t, 3>;

// Exposes in place, and returns the three colours without the fourth sample.
template <class Engine>
Pixel ExposePixel(Pixel pixel, double dEverywhere, const std::vector<double>& amounts = {},
                  const std::vector<MaskView>& masks = {}) {
    GuardedPlane<uint16_t> plane(1, 1);
    std::ranges::copy(pixel, &plane.At(0, 0));
    EXPECT_EQ(S_OK, Expose<Engine>(Look(plane), Look(plane), dEverywhere, amounts, masks));
    std::copy_n(&plane.At(0, 0), 3, pixel.begin());
    return pixel;
}

TEST(Exposure, Levels) {
    // These are function pointers, which carry no default arguments, so the calls below spell out
    // the empty lists.
    constexpr auto v3 = ExposePixel<CMaskExposureAdjuster>;
    constexpr auto v6 = ExposePixel<CMaskExposureAdjuster6>;
    constexpr auto v8 = ExposePixel<CMaskExposureAdjuster8>;
    constexpr Pixel grey{10000, 10000, 10000}, orange{1000, 2000, 4000};
    GuardedPlane<uint16_t> half(1, 1, 1), full(1, 1, 1);
    half.At(0, 0) = 2048;
    full.At(0, 0) = 4095;
    const BufferData halfMask = Mask(half, 4095), fullMask = Mask(full, 4095);
    // The first case doubles 10000 to 20000 and then goes a quarter of the way to the shoulder at
    // 47063, which gives 26766. At -1 EV the amount is -999: the level is 5003 and the toe pulls
    // it down to 3824. The half mask adds 500 to the 500 of the whole picture and so meets the
    // first case again. In the last cases huge opposite amounts cancel exactly, because both are
    // limited alike before they are added.
    const struct {
        decltype(v6) expose;
        Pixel pixel;
        double dEverywhere;
        std::vector<double> amounts;
        std::vector<MaskView> masks;
        Pixel expected;
    } cases[] = {
        {v6, grey, 1, {}, {}, {26766, 26766, 26766}},
        {v6, grey, -1, {}, {}, {3824, 3824, 3824}},
        {v6, orange, 2, {}, {}, {9231, 15757, 28809}},
        {v6, grey, 0.5, {1}, {halfMask}, {26766, 26766, 26766}},
        {v6, {0, 40000, 65535}, 12, {}, {}, {0, 65535, 65535}},
        {v8, grey, 1, {}, {}, {23337, 23337, 23337}},
        {v8, orange, 2.25, {}, {}, {9559, 15805, 28296}},
        {v3, grey, 1, {}, {}, {26766, 26766, 26766}},
        {v3, grey, -1, {}, {}, {8093, 8093, 8093}},
        {v3, grey, -5.5, {}, {}, v3(grey, -5, {}, {})},
        // Amounts that no sum of 32 bits holds, and one that the masks take back.
        {v6, grey, 1, {3e6, -3e6, 1e300}, {fullMask, fullMask, fullMask}, v6(grey, 12, {}, {})},
        {v6, grey, 1, {3e6, -3e6}, {fullMask, fullMask}, {26766, 26766, 26766}},
        {v8, grey, 0, {3, 3}, {fullMask, fullMask}, v8(grey, 5, {}, {})},
        {v8, grey, 1, {1e308, -1e308}, {fullMask, fullMask}, {23337, 23337, 23337}},
    };
    for (const auto& c : cases) {
        const Pixel answer = c.expose(c.pixel, c.dEverywhere, c.amounts, c.masks);
        for (int i = 0; i < 3; ++i) {
            // One level of tolerance, as the expected numbers are written out and not computed by
            // the same code.
            EXPECT_NEAR(c.expected[i], answer[i], 1) << "case " << &c - cases << ", channel " << i;
        }
    }
}

// Row by row the samples reach higher, until some become more than 65535.
TEST(Exposure, RowsEqualSinglePixels) {
    constexpr int32_t kWidth = 131, kHeight = 8;
    auto source = GuardedPlane<uint16_t>(kWidth, kHeight).FillWithNoise();
    for (int32_t y = 0; y < kHeight; ++y) {
        // Row 0 is divided by 8 and the last row by 1. At 1 EV samples up to 32768 stay within
        // 65535, and row 6 ends at 32767, so only the last row can go beyond.
        for (int32_t i = 0; i < 4 * kWidth; ++i) source.At(i / 4, y, i % 4) /= kHeight - y;
    }
    for (const double dEV : {1.0, -0.7}) {
        const auto expose = [&](const GuardedPlane<uint16_t>& plane, int32_t nStrip) {
            const CMaskExposureAdjuster6 engine;
            CExposureData data;
            CExposureSetting setting;
            setting.dExposure = dEV;
            EXPECT_EQ(S_OK, engine.GenerateEffectData(setting, data));
            // Exposes strips of nStrip columns in place. A strip of one column leaves each pixel
            // alone in its row.
            for (int32_t x = 0; x < kWidth; x += nStrip) {
                const PixelBuffer strip = Look(plane).Sub({x, 0, x + nStrip, kHeight});
                EXPECT_EQ(S_OK, engine.AdjustExposure(strip, strip, {}, {}, data));
            }
        };
        auto expected = source;
        // The picture made column by column is the reference for the one done in full rows, whose
        // odd width of 131 also leaves a rest after any even block size.
        expose(expected, 1);
        ExpectSameInEveryWay([&] {
            auto whole = source;
            expose(whole, kWidth);
            EXPECT_TRUE(whole == expected);
            return whole;
        });
    }
}

// What three masks add up to at a pixel, as an amount for the whole picture that comes to the same.
double SumInThousandths(double dEverywhere, const std::array<double, 3>& shares) {
    double sum = std::trunc(1000 * dEverywhere + 0.5);
    for (const double share : shares) sum += std::trunc(share * 1000 + 0.5);
    // Undoes the lift that Everywhere gives to negative amounts. A sum of -599 becomes -599.9 /
    // 1000, which rounds by trunc(-599.9 + 0.5) to -599 again; without the 0.9 it would become
    // -598.
    return sum < 0 ? (sum - 0.9) / 1000 : sum / 1000;
}

template <class Engine>
void ExpectMasksAddUp(double dEverywhere,
                      const std::function<double(double, const std::array<double, 3>&)>& addUp) {
    constexpr int32_t kWidth = 75, kHeight = 5;
    const auto source = GuardedPlane<uint16_t>(kWidth, kHeight).FillWithNoise(1);
    // The masks differ in sample size, in boundary and in how far they reach beyond the picture,
    // which they may do to the right and below.
    auto bytes = GuardedPlane<uint8_t>(kWidth + 2, kHeight, 1, 3).FillWithNoise(2);
    auto words = GuardedPlane<uint16_t>(kWidth, kHeight + 1, 1, 7).FillWithNoise(3, 5000);
    auto focus = GuardedPlane<uint16_t>(kWidth, kHeight, 1, 1).FillWithNoise(4, 4096);
    // No mask covers row 0, only brightening ones row 1 and only a darkening one row 2.
    for (int32_t x = 0; x < kWidth; ++x) {
        words.At(x, 0) = words.At(x, 1) = focus.At(x, 0) = focus.At(x, 2) = 0;
        bytes.At(x, 0) = bytes.At(x, 2) = 0;
    }
    // The 5 belongs to the mask without samples, which must add nothing. That is why there are
    // four amounts but only three shares.
    const std::vector<double> amounts{1.5, -2.25, 5, 0.7};
    const std::vector<MaskView> masks{Mask(bytes, 255), Mask(words, 4095), {}, Mask(focus, 4096)};

    GuardedPlane<uint16_t> expected(kWidth, kHeight);
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x) {
            // Samples above the boundary count as full: the noise in words may pass 4095, and the
            // reference cuts it there.
            const std::array<double, 3> shares{1.5 * bytes.View().At(x, y)[0] / 255,
                                               -2.25 * std::min<int>(words.View().At(x, y)[0], 4095) / 4095,
                                               0.7 * focus.View().At(x, y)[0] / 4096};
            const uint16_t* pixel = source.View().At(x, y);
            // Each pixel is exposed alone and without masks, by the one amount that its shares add
            // up to.
            const Pixel exposed =
                ExposePixel<Engine>({pixel[0], pixel[1], pixel[2]}, addUp(dEverywhere, shares));
            std::ranges::copy(exposed, &expected.At(x, y));
            // The fourth sample is not exposed and has to come out as it was in the source.
            expected.At(x, y, 3) = pixel[3];
        }
    }
    ExpectSameInEveryWay([&] {
        auto inPlace = source, other = source;
        EXPECT_EQ(S_OK, Expose<Engine>(Look(inPlace), Look(inPlace), dEverywhere, amounts, masks));
        EXPECT_TRUE(inPlace == expected);
        // Clears only the colours, so that they have to come from the input. The fourth sample
        // already equals the source and is right whether the engine copies it or leaves it alone.
        for (int32_t i = 0; i < kWidth * kHeight; ++i) {
            for (int c = 0; c < 3; ++c) other.At(i % kWidth, i / kWidth, c) = 0;
        }
        EXPECT_EQ(S_OK, Expose<Engine>(Look(source), Look(other), dEverywhere, amounts, masks));
        EXPECT_TRUE(other == expected);
        return inPlace;
    });
}

TEST(Exposure, MasksAddUp) {
    const auto inEV = [](double dEverywhere, const std::array<double, 3>& shares) {
        return dEverywhere + shares[0] + shares[1] + shares[2];
    };
    // Covers masks on an unchanged, a brightened and a darkened picture. Version 6 rounds each
    // share before adding, while version 8 adds them in EV, hence the two sums.
    for (const double dEverywhere : {0.0, 0.8, -0.6}) {
        ExpectMasksAddUp<CMaskExposureAdjuster6>(dEverywhere, SumInThousandths);
        ExpectMasksAddUp<CMaskExposureAdjuster8>(dEverywhere, inEV);
    }
}

// Up to version 5 a curve darkens the whole picture, and the masks work on what it has left.
TEST(Exposure, MasksFollowTheDarkeningCurve) {
    const auto source = GuardedPlane<uint16_t>(33, 9).FillWithNoise();
    const auto plane = GuardedPlane<uint8_t>(33, 9, 1).FillWithNoise();
    const std::vector<MaskView> masks{Mask(plane, 255)};
    auto expected = source, answer = source;
    ASSERT_EQ(S_OK, Expose<CMaskExposureAdjuster>(Look(source), Look(expected), -1));
    // An overall exposure of 0 does not use the curve, so this second run applies nothing but the
    // mask to the darkened picture.
    ASSERT_EQ(S_OK, Expose<CMaskExposureAdjuster>(Look(expected), Look(expected), 0, {2}, masks));
    ASSERT_EQ(S_OK, Expose<CMaskExposureAdjuster>(Look(source), Look(answer), -1, {2}, masks));
    EXPECT_TRUE(answer == expected);
}

TEST(Exposure, RefusesWhatItCannotRead) {
    const auto source = GuardedPlane<uint16_t>(8, 4).FillWithNoise();
    // The mask is all 0 and would change nothing, so a refusal can only come from its description.
    const GuardedPlane<uint8_t> plane(8, 4, 1, 0);
    const BufferData good = Mask(plane, 255);
    const auto with = [&](auto field, auto value) {
        BufferData mask = good;
        mask.*field = value;
        return mask;
    };
    // Each entry breaks one field of a good 8 by 4 mask. The last one claims 16 bits a sample, for
    // which a row needs 16 bytes and the stride has only 8.
    const BufferData bad[] = {
        with(&BufferData::nWidth, 7),
        with(&BufferData::nHeight, 3),
        with(&BufferData::nStride, 7),
        with(&BufferData::nStride, -8),
        with(&BufferData::nChannelBoundary, 0),
        with(&BufferData::ePixelFormat, PF_BGRA32),
        with(&BufferData::ePixelFormat, PF_GRAY16),
    };
    auto output = source;
    const auto expectRefused = [&](auto expose) {
        for (const BufferData& mask : bad) {
            // The bad mask comes second and has an amount of 0, so it must be checked although it
            // would not be used.
            EXPECT_EQ(E_INVALIDARG, expose(Look(source), Look(output), -1, {1, 0}, {good, mask}))
                << &mask - bad;
        }
        EXPECT_EQ(E_INVALIDARG, expose(Look(source), Look(output), -1, {1, 1, 1}, {good, good}));
        PixelBuffer input = Look(source);
        input.eColorSpace = SRGB_SPACE;
        EXPECT_EQ(E_FAIL, expose(input, Look(output), -1, {}, {}));
        // The colour space is still wrong at this point, so E_POINTER also shows that pointers are
        // checked first.
        input.pBuffer = nullptr;
        EXPECT_EQ(E_POINTER, expose(input, Look(output), -1, {}, {}));
        EXPECT_EQ(E_POINTER, expose(Look(source), {}, -1, {}, {}));
        // At -1 EV the oldest engine would darken the picture before it gets to the masks, so this
        // also proves that its checks come before the curve.
        EXPECT_TRUE(output == source);
    };
    expectRefused(Expose<CMaskExposureAdjuster>);
    expectRefused(Expose<CMaskExposureAdjuster6>);
    expectRefused(Expose<CMaskExposureAdjuster8>);
}

TEST(Exposure, NoEffect) {
    // 1 and -1 cancel below version 6 but count as an effect from then on. A mask at 5 is still in
    // range; one at 5.5 switches off the mask at 1 beside it, but not an exposure of the whole
    // picture.
    const struct {
        double dExposure, dCameraCorrectExposure;
        std::vector<double> masks;
        bool bNoEffect3, bNoEffect6;
    } cases[] = {
        {0, 0, {}, true, true},         {0.5, 0, {}, false, false},   {1, -1, {0}, true, false},
        {1, -1, {1}, false, false},     {0, 0, {0, 5}, false, false}, {0, 0, {1, 5.5}, true, true},
        {-0.5, 0, {5.5}, false, false}, {0, 0, {0, 0}, true, true},
    };
    for (const auto& c : cases) {
        CExposureSetting setting = MakeExposure(c.dExposure, {});
        setting.dCameraCorrectExposure = c.dCameraCorrectExposure;
        // Adds amounts without masks, which is enough here because IsNoEffect looks at
        // vecMaskSetting alone.
        for (const double dMask : c.masks) setting.vecMaskSetting.push_back({dMask});
        for (const int32_t nVersion : {3, 4, 6, 8}) {
            setting.eEffectVersion = nVersion;
            EXPECT_EQ(nVersion < 6 ? c.bNoEffect3 : c.bNoEffect6, setting.IsNoEffect()) << &c - cases;
        }
    }
}

}  // namespace
}  // namespace pixora
