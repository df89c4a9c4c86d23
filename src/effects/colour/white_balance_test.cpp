/*
 * Tests both white balance engines: fixed results for known colours, equality with a plain
 * computation, the lights that are refused, and the answers of the dropper and the automatic
 * estimate. The helpers build on each other: Light makes a setting, DataOf prepares the data from
 * it, and Balanced sends a single pixel through the engine. Colours are written red first in the
 * tests but lie blue first in memory, so indices are turned round wherever the two meet.
 */
#include "effects/colour/white_balance.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "pixel/pixel_testing.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using testing::BufferOf;
using testing::GuardedPlane;

const CColorTemperature kEngine3;
const CColorTemperature4 kEngine4;

// The wanted light comes first and the light as shot last, so Light(6000, 0, 1666) asks for 6000 K
// in a picture shot at 1666 K.
CWhiteBalanceSetting Light(int32_t temperature, int32_t tint, int32_t asShot = 5000, int32_t asShotTint = 0) {
    CWhiteBalanceSetting setting;
    setting.nTemperature = temperature;
    setting.nTint = tint;
    setting.nWhitePointTemperature = asShot;
    setting.nWhitePointTint = asShotTint;
    return setting;
}

template <class Engine>
std::unique_ptr<CWhiteBalanceData> DataOf(const Engine& engine, const CWhiteBalanceSetting& setting) {
    // On the heap, since the blue table alone takes 128 KiB.
    auto data = std::make_unique<CWhiteBalanceData>();
    EXPECT_EQ(S_OK, engine.GenerateEffectData(setting, *data));
    return data;
}

using RGB = std::array<int32_t, 3>;
template <class Engine>
RGB Balanced(const Engine& engine, const CWhiteBalanceSetting& setting, RGB rgb) {
    // The fourth sample is no colour; its 7 must come through unchanged.
    uint16_t pixel[] = {uint16_t(rgb[2]), uint16_t(rgb[1]), uint16_t(rgb[0]), 7};
    const PixelBuffer buffer = BufferOf({pixel, 1, 1, 4, 4});
    // Input and output are the same buffer, so this also relies on the engine working in place.
    EXPECT_EQ(S_OK, engine.TemperatureMatrixMultiplyProPhotoRGB(buffer, buffer, *DataOf(engine, setting)));
    EXPECT_EQ(7, pixel[3]);
    return {pixel[2], pixel[1], pixel[0]};
}

void ExpectNear(const RGB& expected, const RGB& rgb, double tolerance) {
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(expected[i], rgb[i], tolerance) << "channel " << i;
}

TEST(WhiteBalance, Setting) {
    ExpectSettingWorks<CWhiteBalanceSetting>({.nRead = 17});
}

TEST(WhiteBalance, VersionAndModeComeFromTheContext) {
    const auto film = MakeSetting<CWhiteBalanceSetting>(
        TrTaskInfo(), {TASK_WHITE_BALANCE, EFFECT_VERSION_4, PROCESS_VIDEO});
    EXPECT_EQ(film->eProcessMode, PROCESS_VIDEO);

    const auto old = MakeSetting<CWhiteBalanceSetting>(TrTaskInfo());
    // Both settings are made from a default task info, so the difference found must come from the
    // context.
    EXPECT_FALSE(old->IsEqual(film.get()));
}

TEST(WhiteBalance, GreyInAnotherLight) {
    // Red rises most and blue least on the way to 6500 K. Version 4 stays closer to the original
    // 20000 in red and green than version 3 does.
    ExpectNear({26601, 25358, 20361}, Balanced(kEngine3, Light(6500, 0), {20000, 20000, 20000}), 2);
    ExpectNear({25407, 24067, 18685}, Balanced(kEngine4, Light(6500, 0), {20000, 20000, 20000}), 2);

    // Higher temperatures warm the picture; positive tints take green away.
    const RGB cold = Balanced(kEngine4, Light(3500, 0), {20000, 20000, 20000});
    const RGB magenta = Balanced(kEngine4, Light(5000, 80), {20000, 20000, 20000});
    EXPECT_GT(cold[2], cold[0]);
    EXPECT_LT(magenta[1], std::min(magenta[0], magenta[2]));
}

TEST(WhiteBalance, NoEffectOutOfRangeOrInTheLightAsShot) {
    // The first and the last are the light as shot; the others lie just past a limit or, with
    // -6000, far below it.
    for (const auto& light : {Light(5000, 0), Light(1999, 0), Light(50001, 0), Light(-6000, 0),
                              Light(6000, 301), Light(6000, -301), Light(7000, 9, 7000, 9)}) {
        EXPECT_TRUE(light.IsNoEffect()) << light.nTemperature << " K, tint " << light.nTint;
    }
    // The limits themselves are allowed, and a single step of tint or temperature away from the
    // light as shot already counts as an effect.
    for (const auto& light : {Light(2000, -300), Light(50000, 300), Light(5000, 1), Light(5001, 0)}) {
        EXPECT_FALSE(light.IsNoEffect()) << light.nTemperature << " K, tint " << light.nTint;
    }
}

// The matrix and the tables, one sample at a time.
RGB NaivelyBalanced(const CWhiteBalanceData& data, const uint16_t* pixel, bool bVersion3) {
    RGB result;
    for (int i = 0; i < 3; ++i) {
        const double* m = data.dTransform + 3 * i;
        // Half a level is added before the cast cuts off the fraction, so 99.6 becomes 100. The
        // clamp follows, so a sum of 70000 ends at 65535 and a negative one at 0.
        const double value = m[0] * pixel[2] + m[1] * pixel[1] + m[2] * pixel[0] + 0.5;
        result[i] = static_cast<int32_t>(std::clamp(value, 0.0, 65535.0));
    }
    // The flags of the data need no look here: a table that is switched off changes nothing, so
    // applying it gives the same colour.
    if (bVersion3) {
        const Bgr colour{result[2], result[1], result[0]};
        const Bgr mapped = AvoidHueShift(data.highlights, colour, data.highlights.Map(colour));
        return {mapped.r, mapped.g, mapped.b};
    }
    result[2] = data.p_blue_correction_table[result[2]];
    return result;
}

TEST(WhiteBalance, EqualsANaiveComputation) {
    const int32_t width = testing::PictureSide(701), height = testing::PictureSide(300);
    const auto source = GuardedPlane<uint16_t>(width, height).FillWithNoise();
    const auto check = [&](const auto& engine, const CWhiteBalanceSetting& light, int32_t sourceKind) {
        const auto data = DataOf(engine, light);
        // The input is taken by value, so the source noise stays intact for the comparison and for
        // later lights.
        const auto run = [&](GuardedPlane<uint16_t> input, GuardedPlane<uint16_t>& output) {
            PixelBuffer in = BufferOf(input.View());
            // The engine finds the kind of source at the start of the host data.
            std::memcpy(in.byHostData.data(), &sourceKind, sizeof sourceKind);
            EXPECT_EQ(S_OK, engine.TemperatureMatrixMultiplyProPhotoRGB(in, BufferOf(output.View()), *data));
        };
        GuardedPlane<uint16_t> expected(width, height, 4, 9);
        // The output starts as a copy of this noise. Equality at the end therefore also shows that
        // the fourth sample of each pixel keeps what the output held and is not copied from the
        // source.
        expected.FillWithNoise(2);
        auto output = expected;
        auto plain = std::make_unique<CWhiteBalanceData>(*data);
        // Blue is not corrected for source kind 1, so the reference gets a table that maps each
        // value to itself, while the engine still receives the real one.
        for (int32_t i = 0; i < 65536 && sourceKind == 1; ++i) plain->p_blue_correction_table[i] = i;
        for (int32_t i = 0; i < width * height; ++i) {
            const int32_t x = i % width, y = i / width;
            // The parameter is a reference, so decltype yields a reference type; compared with the
            // bare class this would always be false.
            const RGB rgb = NaivelyBalanced(*plain, source.View().At(x, y),
                                            std::is_same_v<decltype(engine), const CColorTemperature&>);
            for (int c = 0; c < 3; ++c) expected.At(x, y, c) = rgb[2 - c];
        }
        run(source, output);
        EXPECT_TRUE(output == expected) << light.nTemperature << " K, source " << sourceKind;
        testing::ExpectSameInEveryWay([&] {
            // Each run begins with a fresh copy, as working in place would otherwise balance the
            // picture again and again.
            auto again = source;
            const PixelBuffer both = BufferOf(again.View());
            EXPECT_EQ(S_OK, engine.TemperatureMatrixMultiplyProPhotoRGB(both, both, *data));
            return again;
        });
    };
    // The first two cross the whole temperature range in opposite directions, which brings large
    // factors and clipped samples; the third is a mild change.
    for (const auto& light : {Light(2000, 300, 50000, -300), Light(50000, 40, 2000), Light(6500, 0)}) {
        check(kEngine3, light, 0);
        check(kEngine4, light, 0);
        // Only version 4 has a blue correction that the kind of source can switch off.
        check(kEngine4, light, 1);
    }
}

TEST(WhiteBalance, WeakenedBlueComesBackInTheHighlights) {
    const auto data = DataOf(kEngine4, Light(12000, 0));
    // Without this the test would prove nothing, since a table that changes nothing passes all the
    // checks below.
    ASSERT_TRUE(data->bCorrectBlue);
    const auto& table = data->p_blue_correction_table;
    EXPECT_EQ(0, table[0]);
    EXPECT_NEAR(1000, table[1000], 1);
    EXPECT_EQ(65535, table[65535]);
    // The table must never fall, or a brighter blue could come out darker than a dimmer one.
    EXPECT_TRUE(std::is_sorted(std::begin(table), std::end(table)));
}

// A grey card in warm light.
TEST(WhiteBalance, DropperMakesThePickedColourGrey) {
    const double card[] = {22000, 20000, 15000};
    double T3 = 0, tint3 = 0, T4 = 0, tint4 = 0;
    ASSERT_EQ(S_OK, kEngine3.GetDropperWhiteBalanceProPhotoRGB(card, 5000, 0, &T3, &tint3, 65535));
    ASSERT_EQ(S_OK, kEngine4.GetDropperWhiteBalanceProPhotoRGB(card, 5000, 0, &T4, &tint4));
    EXPECT_NEAR(3849, T3, 1);
    EXPECT_NEAR(-11, tint3, 1);
    EXPECT_NEAR(3861, T4, 1);
    EXPECT_NEAR(-8, tint4, 1);
    // Grey means that red and blue lie within one percent of green, so within 200 for a green of
    // 20000.
    const auto expectGrey = [](const RGB& rgb) { ExpectNear({rgb[1], rgb[1], rgb[1]}, rgb, 0.01 * rgb[1]); };
    // Settings hold whole numbers, so the answer is rounded first; the tolerance of expectGrey has
    // to cover that too.
    expectGrey(Balanced(kEngine3, Light(std::lround(T3), std::lround(tint3)), {22000, 20000, 15000}));
    expectGrey(Balanced(kEngine4, Light(std::lround(T4), std::lround(tint4)), {22000, 20000, 15000}));
}

TEST(WhiteBalance, BadLightsAreRefused) {
    const double card[] = {22000, 20000, 15000};
    uint16_t pixel[] = {1000, 2000, 3000, 4000};
    double T = 7, tint = 7;
    // The first three have a light as shot that is refused, the other four a wanted light out of
    // range.
    for (const auto& light : {Light(6000, 0, 1666), Light(6000, 0, 50001), Light(6000, 0, 0), Light(1999, 0),
                              Light(50001, 0), Light(6000, 301), Light(6000, -301)}) {
        const int32_t asShot = light.nWhitePointTemperature;
        SCOPED_TRACE(::testing::Message() << light.nTemperature << " K, as shot " << asShot);
        const auto refuse = [&](const auto& engine) {
            // The data starts out filled from a good light, so the comparison below shows that a
            // refused setting leaves the earlier matrix in place.
            const auto data = DataOf(engine, Light(6000, 10));
            const auto before = std::make_unique<CWhiteBalanceData>(*data);
            double transform[9] = {7};
            EXPECT_EQ(E_INVALIDARG, engine.GenerateEffectData(light, *data));
            EXPECT_TRUE(std::ranges::equal(before->dTransform, data->dTransform));
            EXPECT_EQ(E_INVALIDARG, engine.m_fnGetRGBTransform(light, transform));
            EXPECT_EQ(7, transform[0]);
        };
        refuse(kEngine3);
        refuse(kEngine4);
        // The rest concerns the light as shot, which is fine in the four remaining cases.
        if (asShot == 5000) continue;
        T = tint = 7;
        EXPECT_EQ(E_INVALIDARG,
                  kEngine4.GetAutoWhiteBalance(BufferOf({pixel, 1, 1, 4, 4}), asShot, 0, &T, &tint));
        // Unlike the droppers, the automatic estimate leaves its results alone when it refuses a
        // light.
        EXPECT_EQ(std::pair(7.0, 7.0), std::pair(T, tint));

        // Droppers answer a failure with the light as shot, whatever it is.
        const std::pair asShotLight(double(asShot), 3.0);
        EXPECT_EQ(E_INVALIDARG,
                  kEngine3.GetDropperWhiteBalanceProPhotoRGB(card, asShot, 3, &T, &tint, 65535));
        EXPECT_EQ(asShotLight, std::pair(T, tint));
        // Reset, so that version 4 cannot pass with what version 3 has left behind.
        T = tint = 7;
        EXPECT_EQ(E_INVALIDARG, kEngine4.GetDropperWhiteBalanceProPhotoRGB(card, asShot, 3, &T, &tint));
        EXPECT_EQ(asShotLight, std::pair(T, tint));
    }

    // Tints at which the light as shot would have no luminance.
    double transform[9];
    EXPECT_EQ(E_INVALIDARG, kEngine3.m_fnGetRGBTransform(Light(6000, 0, 5000, -2717), transform));
    EXPECT_EQ(E_INVALIDARG, kEngine4.m_fnGetRGBTransform(Light(6000, 0, 5000, -2257), transform));

    // Black has no colour, so the light as shot stays.
    const double black[3] = {};
    EXPECT_EQ(E_INVALIDARG, kEngine3.GetDropperWhiteBalanceProPhotoRGB(black, 5500, 3, &T, &tint, 65535));
    EXPECT_EQ(std::pair(5500.0, 3.0), std::pair(T, tint));
    // The versions report black with different codes. The light differs from the one above, so old
    // results cannot pass here either.
    EXPECT_EQ(E_FAIL, kEngine4.GetDropperWhiteBalanceProPhotoRGB(black, 6500, 4, &T, &tint));
    EXPECT_EQ(std::pair(6500.0, 4.0), std::pair(T, tint));
}

// A grey scene in warm light.
TEST(WhiteBalance, AutomaticFindsTheLightOfAScene) {
    GuardedPlane<uint16_t> scene(61, 40);
    // The limit of 50000 leaves room for the strongest factor: 50000 * 1.05 is 52500 and still
    // fits into 16 bits.
    scene.FillWithNoise(3, 50000);
    const Plane<uint16_t> view = scene.View();
    const double light[] = {1.05, 0.95, 0.7};  // red, green, blue
    for (int32_t i = 0; i < 61 * 40; ++i) {
        uint16_t* pixel = view.At(i % 61, i / 61);
        // The fourth sample serves as the grey of the scene. A value of 40000 gives about 42000
        // red, 38000 green and 28000 blue.
        for (int c = 0; c < 3; ++c) pixel[c] = static_cast<uint16_t>(pixel[3] * light[2 - c]);
    }
    double XYZ[3], expectedT, expectedTint, T, tint;
    // The colour of the light itself, taken to XYZ, gives the reference that the estimate from the
    // noisy scene must come close to.
    CColorTemperatureBase::m_fnTransformVector(kROMMToXYZ, light, XYZ);
    ASSERT_EQ(S_OK, kEngine3.GetWhitePointValue(XYZ, &expectedT, &expectedTint));
    ASSERT_EQ(S_OK, kEngine3.GetAutoWhiteBalance(BufferOf(view), &T, &tint));
    EXPECT_NEAR(expectedT, T, 60);
    EXPECT_NEAR(expectedTint, tint, 3);

    // Version 4 answers relative to the light as shot. A blue lamp in the picture does not count.
    ASSERT_EQ(S_OK, kEngine4.GetDropperWhiteBalanceProPhotoRGB(light, 5000, 0, &expectedT, &expectedTint));
    // Ten pixels of one row get full blue and green and, in the next loop, a red of only 30000.
    // The expected light was worked out without them.
    for (int32_t x = 20; x < 30; ++x) std::fill_n(view.At(x, 7), 3, uint16_t{65535});
    for (int32_t x = 20; x < 30; ++x) view.At(x, 7)[2] = 30000;
    ASSERT_EQ(S_OK, kEngine4.GetAutoWhiteBalance(BufferOf(view), 5000, 0, &T, &tint));
    EXPECT_NEAR(expectedT, T, 10);
    EXPECT_NEAR(expectedTint, tint, 1);

    // The pixels are the same as before; only the colour space differs, and both engines must
    // refuse it.
    PixelBuffer srgb = BufferOf(view);
    srgb.eColorSpace = SRGB_SPACE;
    EXPECT_EQ(E_NOTIMPL, kEngine3.GetAutoWhiteBalance(srgb, &T, &tint));
    EXPECT_EQ(E_NOTIMPL, kEngine4.GetAutoWhiteBalance(srgb, 5000, 0, &T, &tint));
}

TEST(WhiteBalance, AutomaticOfAUniformPicture) {
    GuardedPlane<uint16_t> black(20, 10), grey = black;
    // Counts through samples, with three to a pixel and 60 to a row: i = 61 is channel 1 of the
    // first pixel in row 1.
    for (int32_t i = 0; i < 200 * 3; ++i) grey.At(i / 3 % 20, i / 60, i % 3) = 20000;
    double T = 0, tint = 0;
    // Black is a success here and returns exactly the light as shot, whereas the version 4 dropper
    // fails on black.
    ASSERT_EQ(S_OK, kEngine4.GetAutoWhiteBalance(BufferOf(black.View()), 6500, 12, &T, &tint));
    EXPECT_EQ(std::pair(6500.0, 12.0), std::pair(T, tint));
    // Grey needs no correction, so the answer is again the light as shot, now within the error of
    // the calculation.
    ASSERT_EQ(S_OK, kEngine4.GetAutoWhiteBalance(BufferOf(grey.View()), 6500, 12, &T, &tint));
    EXPECT_NEAR(6500, T, 5);
    EXPECT_NEAR(12, tint, 1);

    // Equal channels are left alone, so the middle of the scale is the light of the working space.
    ASSERT_EQ(S_OK, kEngine3.GetAutoWhiteBalance(BufferOf(grey.View()), &T, &tint));
    EXPECT_NEAR(5000, T, 10);
    ASSERT_EQ(S_OK, kEngine3.GetAutoWhiteBalance(BufferOf(black.View()), &T, &tint));
    // No particular light is expected of black in version 3, only finite numbers.
    EXPECT_TRUE(std::isfinite(T) && std::isfinite(tint));
}

// White as shot at 5000 K in a picture whose colours say something else.
TEST(WhiteBalance, AutomaticStaysPlausible) {
    // Both ends of a range are allowed, so equal ends ask for one exact value.
    struct Case {
        RGB colour;
        int32_t sourceKind;
        int32_t asShotTint;
        double lowestT, highestT, lowestTint, highestTint;
    };
    // Kinds 1 and 2 stop a strong blue at 8000 K, and kind 1 stops a strong red at 2500 K. For the
    // green picture of kind 1 the tint ends at 75, or at 105 when the tint as shot is 300. Kinds 0
    // and 3 have other, wider ranges of temperature.
    const Case cases[] = {
        {{5000, 9000, 30000}, 1, 0, 8000, 8000, -75, 75},    {{5000, 9000, 30000}, 2, 0, 8000, 8000, -75, 75},
        {{30000, 9000, 1000}, 1, 0, 2500, 2500, -75, 75},    {{9000, 30000, 9000}, 1, 0, 2500, 8000, 75, 75},
        {{9000, 30000, 9000}, 1, 300, 2500, 8000, 105, 105}, {{9000, 30000, 9000}, 0, 0, 2857, 12500, 60, 90},
        {{9000, 30000, 9000}, 3, 0, 2000, 50000, 91, 300},
    };
    for (const Case& c : cases) {
        uint16_t pixel[] = {uint16_t(c.colour[2]), uint16_t(c.colour[1]), uint16_t(c.colour[0]), 0};
        PixelBuffer picture = BufferOf({pixel, 1, 1, 4, 4});
        std::memcpy(picture.byHostData.data(), &c.sourceKind, sizeof c.sourceKind);
        double T = 0, tint = 0;
        ASSERT_EQ(S_OK, kEngine4.GetAutoWhiteBalance(picture, 5000, c.asShotTint, &T, &tint));
        EXPECT_TRUE(IsWithin(T, c.lowestT, c.highestT) && IsWithin(tint, c.lowestTint, c.highestTint))
            << "source " << c.sourceKind << ": " << T << " K, tint " << tint;
    }
}

}  // namespace
}  // namespace pixora
