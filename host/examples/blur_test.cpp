// Blurs, focus masks and HDR as a host sees them: on pictures whose result can be calculated, and with
// modules that are missing or fail.
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <numeric>

#include "bridges/companion_testing.h"
#include "failure_testing.h"
#include "pictures_testing.h"
#include "pixel/srgb_curve.h"
#include "runtime/configuration.h"
#include "runtime/rect.h"

namespace pixora::host {
namespace {

using testing::CompanionFolder;
using testing::Probe;
using Pixel = std::array<uint16_t, 4>;

// Levels run from 0 to 65535, and one beyond that would wrap in the cast. The fourth sample makes
// the pixel opaque.
Pixel Grey(int32_t level) {
    const auto sample = static_cast<uint16_t>(level);
    return {sample, sample, sample, 65535};
}

// A const picture still hands out pixels that can be written, because const covers the handle and
// not the samples behind it. The place is not checked, so callers must stay inside the picture.
Pixel& At(const HostPicture& picture, int32_t x, int32_t y) {
    return reinterpret_cast<Pixel*>(picture.Rows().Row(y))[x];
}

void ForEachPixel(const HostPicture& picture, const std::function<void(int32_t, int32_t, Pixel&)>& visit) {
    ForEachPlace(picture.Rows().Rect(), [&](int32_t x, int32_t y) { visit(x, y, At(picture, x, y)); });
}

// Pictures are made in the 16 bit format and colour space that the engine works in, so the tests
// can expect exact samples without a conversion in between.
HostPicture Painted(int32_t width, int32_t height, const std::function<Pixel(int32_t, int32_t)>& paint) {
    HostPicture picture(width, height, PF_BGRA64, ROMMRGB_SPACE);
    ForEachPixel(picture, [&](int32_t x, int32_t y, Pixel& pixel) { pixel = paint(x, y); });
    return picture;
}

LensBlurParams Mean(double dAmount) {
    return {.eBlurType = LENS_BLUR_MEAN, .dAmount = dAmount};
}
// Shape 0 is a disc and 1 a hexagon. Mode 0 shares a light's energy out over its shape, while mode
// 1 leaves more of it.
LensBlurParams Bokeh(int32_t nStrength, int32_t mode = 0, int32_t shape = 0) {
    return {.eBlurType = LENS_BLUR_BOKEH, .settingBokeh = {nStrength, mode, shape}};
}
LensBlurParams Circular(RadialBlurSetting setting) {
    return {.eBlurType = LENS_BLUR_CIRCULAR, .settingCircular = setting};
}
LensBlurParams Zoom(RadialBlurSetting setting) {
    return {.eBlurType = LENS_BLUR_ZOOM, .settingZoom = setting};
}
LensBlurParams Motion(int32_t nLength, float fAngle = 0) {
    return {.eBlurType = LENS_BLUR_TYPE4, .settingType4 = {nLength, fAngle}};
}
// The order matters: 0 is the mean, 1 bokeh, 2 circular, 3 zoom and 4 motion. ModuleUses() picks
// by index, and tests that leave out the mean take the span from 1.
const LensBlurParams kAllTypes[] = {Mean(100), Bokeh(100, 1), Circular({70, 30, 50, 1}),
                                    Zoom({70, 30, 80, -1}), Motion(30, 40)};

// An engine with one picture in the working space, which outlives it.
struct Studio : Desk {
    // The same picture stands for both sizes, as most tests render the full one alone.
    explicit Studio(const HostPicture& full) : Studio(full, full) {}
    Studio(const HostPicture& full, const HostPicture& half)
        : Desk(SourceOf(full), SourceOf(half), Variants()[0]) {}

    // The desk is the base class and is complete before this reference is bound to its full size
    // editor.
    Editor& e = (*this)[kFull];

    // One byte for each pixel of the buffer, where 255 asks for the whole blur and 128 for about
    // half of it.
    MaskRef Even(uint8_t nValue = 255) {
        return e.SendRaw(std::vector(e.Pixels().nWidth * e.Pixels().nHeight, nValue));
    }

    // Like its siblings this returns the studio, so calls can be chained. Pushing a task a second
    // time replaces its settings and does not blur twice, which tests that reuse a studio rely on.
    Studio& Blur(double dAmount, MaskRef mask) {
        e.task.blurMaskSetting = {dAmount, mask};
        return Push(TASK_BLUR_MASK);
    }
    Studio& Blurs(const std::vector<BlurMaskSetting>& entries) {
        // The record's array has a fixed size and the copy does not check it, so the list must
        // fit. Entries left from a longer list stay in the record, and the count tells the engine
        // to pass over them.
        std::ranges::copy(entries, e.task.meanBlurMaskSetting.entries);
        e.task.meanBlurMaskSetting.nCount = static_cast<int32_t>(entries.size());
        return Push(TASK_MEAN_BLUR_MASKS);
    }
    Studio& Lens(const LensBlurParams& params, MaskRef mask) {
        e.task.lensBlurMaskSetting = {mask, params};
        return Push(TASK_LENS_BLUR_MASK);
    }
    // Every call without a mask sends a new even one, so a test that needs the same mask twice
    // must use the other overload.
    Studio& Lens(const LensBlurParams& params) { return Lens(params, Even()); }
    Studio& Hdr(const HDRSetting& setting) {
        e.task.hdrSetting = setting;
        return Push(TASK_HDR);
    }
    Studio& Exposure(double dStops) {
        // The whole tone record is replaced, so one call does not add to another.
        e.task.toneSetting = {.dExposure = dStops};
        return Push(TASK_TONE);
    }
    // All edits of a studio go through here, so they run under one effect version whatever the
    // record held before.
    Studio& Push(TaskID id) {
        e.task.eEffectVersion = EFFECT_VERSION_8;
        e.Push(id);
        return *this;
    }

    HostPicture Result() { return Render(kFull); }
};

class BlurRender : public ::testing::Test {
    // As a member it lives as long as the test does, and its destructor runs even when an ASSERT
    // leaves the test early.
    const testing::SwitchesRestored m_restored;
};
using HdrRender = BlurRender;

// ---- Mean blur ----

TEST_F(BlurRender, ThreeTasksSoftenAStepAlike) {
    // The numbers are those of a 21 pixel box applied twice. The weights add up to 441, and pixel
    // 480 reaches the bright side with a weight of 1: 63000 / 441 is 142. Pixel 499 has 210 of the
    // 441, which gives 30000, and pixel 500 has 231, which gives 33000.
    const HostPicture step = Painted(1000, 30, [](int32_t x, int32_t) { return Grey(x < 500 ? 0 : 63000); });
    Studio studio(step), several(step);
    const HostPicture result = studio.Blur(100, studio.Even()).Result();
    for (const auto& [x, level] : {std::pair{479, 0}, {480, 142}, {499, 30000}, {500, 33000}})
        EXPECT_EQ(At(result, x, 7), Grey(level));
    EXPECT_TRUE(Same(several.Blurs({{100, several.Even()}}).Result(), result));
    EXPECT_TRUE(Same(Studio(step).Lens(Mean(100)).Result(), result));
    // Half a mask gives half the way: 30000 * 128 / 255 is 15059. This also shows that the new
    // push replaced the earlier blur, since a second one on top would give another number.
    EXPECT_EQ(At(studio.Blur(100, studio.Even(128)).Result(), 499, 7), Grey(15059));
}

// Islands of a mask are blurred in boxes of their own, and lens blur takes the whole block.
TEST_F(BlurRender, EntriesEqualRendersInARowAndBoxesTheWhole) {
    // The islands begin at 0, 0.4 and 0.8 of the width, each a tenth wide, in the lower half of
    // the picture. Their strength grows downwards, so a box placed at the wrong row would show.
    const auto islands = [](Studio& studio) {
        return SendPainted(studio.e,
                           [](Place p) { return std::fmod(p.x, 0.4) < 0.1 && p.y > 0.5 ? p.y : 0; });
    };
    const HostPicture noise = Noise(601, 150);
    Studio both(noise), first(noise);
    const HostPicture once = first.Lens(Mean(70), islands(first)).Result();
    Studio second(once);
    // The entry with -5 must be passed over, although its mask covers the whole picture. The third
    // entry must start from what the first has written, as a second studio does that is given the
    // first result as its photo.
    EXPECT_TRUE(Same(both.Blurs({{70, islands(both)}, {-5, both.Even()}, {150, both.Even(200)}}).Result(),
                     second.Blur(150, second.Even(200)).Result()));
}

TEST_F(BlurRender, TransparentPixelsKeepTheirColourAndGiveNone) {
    const Pixel hidden{1000, 2000, 3000, 0};
    const HostPicture picture =
        Painted(200, 30, [&](int32_t x, int32_t) { return x < 100 ? hidden : Grey(500); });
    Studio studio(picture);
    // Here the blur reaches 8 pixels. Pixel 91 finds nothing but transparent neighbours and keeps
    // its hidden colour. Pixel 92 finds pixel 100 and takes its 500 in full, not mixed with the
    // hidden colour, while its alpha stays 0.
    const HostPicture result = studio.Blur(200, studio.Even()).Result();
    EXPECT_EQ(At(result, 91, 9), hidden);
    EXPECT_EQ(At(result, 92, 9), (Pixel{500, 500, 500, 0}));
}

// Many hosts leave the fourth byte unused.
TEST_F(BlurRender, APictureWithoutAlphaIsBlurredAsAnOpaqueOne) {
    const auto noise = [](uint16_t alpha) {
        HostPicture picture = Noise(400, 90);
        ForEachPixel(picture, [&](int32_t, int32_t, Pixel& pixel) { pixel[3] = alpha; });
        return picture;
    };
    const HostPicture unused = noise(0), opaque = noise(65535);
    const std::function<void(Studio&)> edits[] = {
        [](Studio& s) { s.Blur(200, s.Even()); },
        [](Studio& s) { s.Blurs({{200, s.Even()}}); },
        [](Studio& s) { s.Lens(Mean(200)); },
    };
    for (const auto& edit : edits) {
        Studio studio(unused), expected(opaque);
        edit(studio);
        edit(expected);
        const HostPicture result = studio.Result();
        // The alpha must come through as 0, and is then set to 65535 so that the comparison with
        // the opaque picture judges the colours.
        ForEachPixel(result, [](int32_t, int32_t, Pixel& pixel) {
            EXPECT_EQ(0, pixel[3]);
            pixel[3] = 65535;
        });
        EXPECT_TRUE(Same(expected.Result(), result));
    }
}

// ---- Focus ----

// A mask's samples are read from how far a chessboard has gone towards its blur.
TEST_F(BlurRender, FocusMasksFadeBetweenTheirDistances) {
    // A chessboard is far from its own blur at every pixel, which makes the share between sharp
    // and blurred easy to measure anywhere.
    const auto chessboard = [](int32_t x, int32_t y) { return Grey((x + y) % 2 * 60000); };
    const HostPicture pictures[] = {Painted(1000, 620, chessboard), Painted(500, 310, chessboard)};
    for (const Size size : {kFull, kHalf}) {
        Studio studio(pictures[kFull], pictures[kHalf]);
        Editor& e = studio[size];
        const auto render = [&](MaskRef mask) {
            e.task.eEffectVersion = EFFECT_VERSION_8;
            e.task.lensBlurMaskSetting = {mask, Mean(100)};
            e.Push(TASK_LENS_BLUR_MASK);
            return studio.Render(size);
        };
        // A mask of 1 everywhere gives the complete blur, the far end of the scale that sample()
        // reads from.
        const HostPicture blurred = render(SendPainted(e, [](Place) { return 1; }));
        const auto sample = [&](const HostPicture& result, int32_t right, int32_t down) {
            // Places are given in pixels of the full picture, counted from the centre of focus at
            // 500, 300. kFull is 0 and kHalf is 1, so dividing by 1 + size finds the same place in
            // either buffer.
            const int32_t x = (500 + right) / (1 + size), y = (300 + down) / (1 + size);
            const double sharp = At(pictures[size], x, y)[0];
            // The result is the share of the way from sharp to blurred, on a scale where 4096 is a
            // full mask.
            return 4096 * (At(result, x, y)[0] - sharp) / (At(blurred, x, y)[0] - sharp);
        };
        const auto band = [&](float angle, float outer = 200) {
            // The zone is given in pixels of the full picture for the preview too, so the engine
            // has to scale it.
            return render(e.Send(MASK_TYPE_LINEAR_FOCUS, LinearFocusInfo{0, 500, 300, angle, 100, outer}));
        };
        const HostPicture circle =
            render(e.Send(MASK_TYPE_CIRCLE_FOCUS, CircleFocusInfo{0, 500, 300, 100, 200, 7}));
        const HostPicture level = band(0), upright = band(90), hard = band(0, 50);
        // The fade is the curve t * t * (3 - 2 * t) between the two distances. At 125 t is 0.25,
        // and 0.0625 * 2.5 * 4096 is 640; at 150 it is half of 4096.
        for (const auto& [d, value] :
             {std::pair{100, 0}, {125, 640}, {150, 2048}, {175, 3456}, {200, 4096}}) {
            // Odd distances fall between two pixels of the half size picture, where no exact value
            // could be expected.
            if (size == kHalf && d % 2) continue;
            // The steps of 3/5 and 4/5 make a right triangle whose long side is exactly d, so a
            // distance of 125 lies at 75 right and 100 up, on whole pixels.
            EXPECT_NEAR(sample(circle, d * 3 / 5, -d * 4 / 5), value, 1) << d;
            EXPECT_NEAR(sample(level, 400, d), value, 1) << d;
            EXPECT_NEAR(sample(upright, -d, 250), value, 1) << d;
        }
        // Rows count downwards, so at 45 degrees the band runs through the point 300 right and 300
        // down, which stays sharp. At -45 the same point is 424 pixels away, far beyond the fade.
        EXPECT_EQ(sample(band(45), 300, 300), 0);
        EXPECT_EQ(sample(band(-45), 300, 300), 4096);
        // An outer distance below the inner one leaves no room for a fade, and the mask becomes a
        // hard edge at the inner distance of 100.
        EXPECT_EQ(sample(hard, 0, 100), 0);
        EXPECT_EQ(sample(hard, 0, 102), 4096);
    }
}

// ---- Lens blur ----

TEST_F(BlurRender, ALightBecomesADiscOrHexagon) {
    const HostPicture light =
        Painted(1000, 100, [](int32_t x, int32_t y) { return Grey(x == 500 && y == 50 ? 65535 : 0); });
    Studio studio(light);
    // Without mode 1 the light is shared out evenly: 65535 / 317 pixels is 207, and 65535 / 257
    // pixels of the hexagon is 255. In mode 1 the disc covers the same 317 pixels but is far
    // brighter than an even share.
    const std::tuple<LensBlurParams, int32_t, int32_t> kCases[] = {
        {Bokeh(50), 317, 207}, {Bokeh(50, 0, 1), 257, 255}, {Bokeh(50, 1), 317, 3158}};
    for (const auto& [params, nPixels, nLevel] : kCases) {
        const HostPicture result = studio.Lens(params).Result();
        // Counting levels over the whole picture proves that the shape is flat: exactly two levels
        // may occur, 0 outside and one inside.
        std::map<int32_t, int32_t> counts;
        ForEachPixel(result, [&](int32_t, int32_t, Pixel& pixel) { ++counts[pixel[1]]; });
        EXPECT_EQ(counts, (std::map<int32_t, int32_t>{{0, 100000 - nPixels}, {nLevel, nPixels}}));
        EXPECT_EQ(At(result, 510, 50), Grey(nLevel));
    }

    // At this strength the disc is about 40 pixels wide and drawn from cells, so its edge is not
    // exact. The test therefore measures width, total light and centre within tolerances.
    const HostPicture large = studio.Lens(Bokeh(100)).Result();
    double sum = 0, moment = 0;
    int32_t across = 0;
    ForEachPixel(large, [&](int32_t x, int32_t y, Pixel& pixel) {
        sum += pixel[1];
        // The mean of x + y gives the centre of the light in one number. The pixel at 500, 50 lies
        // in a cell of 2 x 2 pixels whose centre is 500.5, 50.5, so 551 is expected and not 550.
        moment += pixel[1] * (x + y);
        across += y == 50 && pixel[1] > At(large, 500, 50)[1] / 2;
    });
    EXPECT_NEAR(across, 40, 4);
    EXPECT_NEAR(sum, 65535, 0.02 * 65535);
    EXPECT_NEAR(moment / sum, 551, 0.1) << "the centre of its cell";
}

TEST_F(BlurRender, ALightSpreadsAlongItsPath) {
    const HostPicture light = Painted(1000, 1000, [](int32_t x, int32_t y) {
        return Grey(std::abs(x - 800) <= 1 && std::abs(y - 500) <= 1 ? 65535 : 0);
    });
    // Light spread evenly over a path of length L has a deviation of L / sqrt(12), so a motion of
    // 60 gives 17.3. At strength 50 the circular path is an arc of 10 degrees; 300 pixels from the
    // centre that is 52.4 pixels long, with a deviation of 15.1. Sent to one side, its middle
    // moves by half of that, 26.
    const struct {
        LensBlurParams params;
        double degrees, moved, deviation;  // of the path, and along it
    } kCases[] = {{Circular({500, 500, 50, 0}), 90, 0, 15.1},
                  {Circular({500, 500, 50, 1}), 90, 26},
                  {Zoom({500, 500, 50, 0}), 0, 0, 10.9},
                  {Zoom({500, 500, 50, 1}), 0, 20},
                  {Motion(60), 0, 0, 17.3},
                  {Motion(-60, 30), 30, 0, 17.3}};
    Studio studio(light);
    for (const auto& [params, degrees, moved, deviation] : kCases) {
        SCOPED_TRACE(params.eBlurType);
        const double c = std::cos(degrees * std::numbers::pi / 180),
                     s = std::sin(degrees * std::numbers::pi / 180);
        double sum = 0, first[2] = {}, second[2] = {};
        ForEachPixel(studio.Lens(params).Result(), [&](int32_t x, int32_t y, Pixel& pixel) {
            // The axes are turned so that the first runs along the expected path and the second
            // across it. Both are counted from the light's own place.
            const double place[] = {(x - 800) * c + (y - 500) * s, (y - 500) * c - (x - 800) * s};
            sum += pixel[1];
            for (const int i : {0, 1})
                first[i] += pixel[1] * place[i], second[i] += pixel[1] * place[i] * place[i];
        });
        const auto spread = [&](int i) { return std::sqrt(second[i] / sum - std::pow(first[i] / sum, 2)); };
        // A share of 0 would allow nothing at all, so paths that should not move get a tolerance
        // of one pixel.
        EXPECT_NEAR(first[0] / sum, moved, moved ? 0.03 * moved : 1);
        if (moved) continue;
        EXPECT_NEAR(spread(0), deviation, 0.03 * deviation);
        // The light is 3 pixels wide and so has a deviation of 0.8 across the path even without a
        // blur. The limit leaves some room for the bend of the arc.
        EXPECT_LT(spread(1), 1.5);
    }
}

TEST_F(BlurRender, AMotionIsAsLongInAPreview) {
    const auto line = [](int32_t x, int32_t) { return Grey(x == 100 ? 60000 : 0); };
    const HostPicture full = Painted(1000, 20, line), half = Painted(500, 10, line);
    Studio studio(full, half);
    Editor& e = studio[kHalf];
    e.task.eEffectVersion = EFFECT_VERSION_8;
    // The length counts in pixels of the full picture, so 54 becomes 27 in the half size one. That
    // is 13 pixels to each side of the line at 100: pixel 113 has its share of 60000 / 27 and
    // pixel 114 has nothing.
    e.task.lensBlurMaskSetting = {SendPainted(e, [](Place) { return 1; }), Motion(54)};
    e.Push(TASK_LENS_BLUR_MASK);
    const HostPicture result = studio.Render(kHalf);
    EXPECT_NEAR(At(result, 113, 5)[0], 60000 / 27, 2);
    EXPECT_EQ(At(result, 114, 5)[0], 0);
}

TEST_F(BlurRender, FlatColoursAndAlphaStay) {
    // The colours lie near 0, in the middle and at the very top, where rounding or clipping would
    // show. The alpha differs from pixel to pixel and stays within 16 bits, with 1000 + 1000 * 44
    // = 45000 at most.
    const HostPicture flat = Painted(1001, 45, [](int32_t x, int32_t y) {
        return Pixel{3, 40001, 65535, static_cast<uint16_t>(1000 + x * y)};
    });
    for (const LensBlurParams& params : kAllTypes)
        EXPECT_TRUE(Same(Studio(flat).Lens(params).Result(), flat, 1)) << params.eBlurType;
}

// ---- What the mask leaves out ----

double LevelOf(uint16_t light) {
    // Differences are judged in sRGB steps of 0 to 255, close to what the eye sees. In linear
    // light an error in the shadows would look too small.
    return 255 * EncodeSRGB(light / 65535.0);
}
Pixel GreyOfLevel(double level) {
    return Grey(std::lround(65535 * DecodeSRGB(level / 255)));
}

// 0 in a disc in the middle of 1000 x 300 pixels, 1 around it, and between them over `soft` pixels.
double AroundTheDisc(int32_t x, int32_t y, double soft) {
    // The disc's radius is 60 and the mask is 0.5 there. With a soft edge of 4 pixels it is 0 up
    // to a distance of 58 and 1 from 62 on.
    return std::clamp((std::hypot(x - 500, y - 150) - 60) / soft + 0.5, 0.0, 1.0);
}

MaskRef SendAroundTheDisc(Editor& e, double soft) {
    return SendPainted(e,
                       [&](Place p) { return AroundTheDisc(int32_t(p.x * 1000), int32_t(p.y * 300), soft); });
}

TEST_F(BlurRender, WhatTheMaskLeavesOutGivesNoLight) {
    // So narrow an edge makes the mask a plain 0 or 1 for practical purposes without a division by
    // 0.
    constexpr double kHard = 1e-9;
    const HostPicture ground = Noise(1000, 300);
    // The two photos are equal wherever the mask is above 0 and differ inside the disc alone. Any
    // difference in the result out there is light that came from the disc.
    const HostPicture subject = Painted(1000, 300, [&](int32_t x, int32_t y) {
        return AroundTheDisc(x, y, kHard) > 0 ? At(ground, x, y) : Grey(65535);
    });
    Studio without(ground), with(subject);
    const MaskRef around = SendAroundTheDisc(without.e, kHard), same = SendAroundTheDisc(with.e, kHard);
    // The mean is left out, since it blurs the whole block and does take in what lies under a mask
    // of 0.
    for (const LensBlurParams& params : std::span(kAllTypes).subspan(1)) {
        const HostPicture expected = without.Lens(params, around).Result();
        int32_t nDifferent = 0;
        ForEachPixel(with.Lens(params, same).Result(), [&](int32_t x, int32_t y, Pixel& pixel) {
            nDifferent += AroundTheDisc(x, y, kHard) > 0 && pixel != At(expected, x, y);
        });
        EXPECT_EQ(nDifferent, 0) << params.eBlurType;
    }
}

// The ring beside the disc is as wide as the blur reaches.
TEST_F(BlurRender, ASoftWhiteRimHardlyShinesIntoBlack) {
    constexpr double kSoft = 4;
    const HostPicture subject = Painted(
        1000, 300, [](int32_t x, int32_t y) { return GreyOfLevel(255 * (1 - AroundTheDisc(x, y, kSoft))); });
    Studio studio(subject);
    const MaskRef around = SendAroundTheDisc(studio.e, kSoft);
    for (const LensBlurParams& params :
         {Bokeh(100), Bokeh(100, 1), Circular({500, 0, 50, 0}), Zoom({70, 30, 80, 0}), Motion(40, 40)}) {
        double sum = 0;
        int32_t nCount = 0;
        ForEachPixel(studio.Lens(params, around).Result(), [&](int32_t x, int32_t y, Pixel& pixel) {
            // Just the ring from 62 to 82 pixels counts, the 20 pixels that the strongest disc
            // reaches on a picture of this width. Farther out the black would make the mean look
            // better than it is.
            if (AroundTheDisc(x, y, kSoft) < 1 || std::hypot(x - 500, y - 150) > 82) return;
            sum += LevelOf(pixel[1]);
            ++nCount;
        });
        EXPECT_LT(sum / nCount, 8) << params.eBlurType;
    }
}

TEST_F(BlurRender, FlatColoursStayUnderEveryMask) {
    const HostPicture flat =
        Painted(500, 200, [](int32_t, int32_t) { return Pixel{3000, 20001, 65535, 65535}; });
    Studio studio(flat);
    const MaskRef waves =
        SendPainted(studio.e, [](Place p) { return std::sin(40 * p.x) * std::cos(30 * p.y); });
    // Blending by the mask's weights must cancel out on a flat colour, whatever the mask. A wrong
    // sum of weights would show as a lighter or darker wave.
    for (const LensBlurParams& params : std::span(kAllTypes).subspan(1)) {
        double most = 0;
        ForEachPixel(studio.Lens(params, waves).Result(), [&](int32_t x, int32_t y, Pixel& pixel) {
            for (int i = 0; i < 3; ++i)
                most = std::max(most, std::abs(LevelOf(pixel[i]) - LevelOf(At(flat, x, y)[i])));
        });
        EXPECT_LT(most, 1) << params.eBlurType;
    }
}

// Each pixel has the disc that its mask asks for. The larger picture's discs are made of cells.
TEST_F(BlurRender, BokehGrowsOnTheRimOfAFocusZone) {
    for (const int32_t nWidth : {600, 1700}) {
        // At full strength the disc's radius is a fiftieth of the width: 12 pixels at 600 and 34
        // at 1700.
        const int32_t nHeight = nWidth / 4, nMost = nWidth / 50;
        Picture still = LoadSample(kStill, nWidth);
        const HostPicture photo = Painted(nWidth, nHeight, [&](int32_t x, int32_t y) {
            // The green samples of the still make a grey photo with real detail. The rows start a
            // quarter of the width down, so the still must be at least half as high as it is wide.
            return GreyOfLevel(still.Row(y + nHeight)[4 * x + 1]);
        });
        Studio studio(photo);
        const double centre = nWidth / 2, inner = 0.03 * nWidth, fade = 0.4 * nWidth;
        const MaskRef band =
            studio.e.Send(MASK_TYPE_LINEAR_FOCUS,
                          LinearFocusInfo{0, float(centre), 0, 90, float(inner), float(inner + fade)});
        const HostPicture result = studio.Lens(Bokeh(100), band).Result();
        double squares = 0, count = 0;
        // The margin is the largest radius, so the disc summed below stays inside the photo.
        ForEachPlace({nMost, nMost, nWidth - nMost, nHeight - nMost}, [&](int32_t x, int32_t y) {
            // The direct sum is slow, so one pixel in 48 is compared at the small size and one in
            // 136 at the large. The factor 7 shifts the choice from row to row.
            if ((x + 7 * y) % (4 * nMost) != 0) return;
            const double way = std::clamp((std::abs(x - centre) - inner) / fade, 0.0, 1.0);
            // The same fade as that of the focus mask, applied to the radius, so half way through
            // the fade the disc has half its full radius.
            const double radius = nMost * way * way * (3 - 2 * way);
            if (radius < 0.5) return;
            double light = 0, area = 0;
            ForEachPlace({-nMost, -nMost, nMost + 1, nMost + 1}, [&](int32_t u, int32_t v) {
                // The disc's edge is softened over one pixel. With a radius of 5, a pixel 4.5 away
                // counts in full, one 5 away by half and one 5.5 away not at all.
                const double share = std::clamp(radius + 0.5 - std::hypot(u, v), 0.0, 1.0);
                light += share * At(photo, x + u, y + v)[1];
                area += share;
            });
            squares += std::pow(LevelOf(At(result, x, y)[1]) - LevelOf(uint16_t(light / area)), 2);
            ++count;
        });
        // This is the ratio of peak to noise in decibels. 38 means a mean square error of about
        // 10, or some 3 of the 255 levels.
        EXPECT_GT(10 * std::log10(255 * 255 * count / squares), 38) << nWidth;
    }
}

TEST_F(BlurRender, EarlierEditsStay) {
    const HostPicture noise = Noise(200, 90);
    Studio studio(noise);
    studio.e.task.saturationSetting.nSaturation = -100;
    // The edits are rendered once into a picture of their own. A blur that read the photo and not
    // the result of the earlier tasks would then differ from a blur of that picture.
    const HostPicture edited = studio.Exposure(1).Push(TASK_SATURATION).Result();
    for (const LensBlurParams& params : kAllTypes)
        EXPECT_TRUE(Same(studio.Lens(params).Result(), Studio(edited).Lens(params).Result()))
            << params.eBlurType;
}

// The examples' photos are too small for cells and long paths, and too smooth to show every seam.
TEST_F(BlurRender, NoiseHasNoSeams) {
    std::vector<std::function<void(Studio&)>> edits{
        [](Studio& s) { s.Hdr({100, 30, 20, 3, 7, -20}); },
        [](Studio& s) { s.Blurs({{30, s.Even()}, {50, s.Even(200)}, {20, s.Even()}}); },
        [](Studio& s) { s.Lens(Bokeh(100, 0, 1)); },
        [](Studio& s) {
            s.Lens(Bokeh(100, 1), s.e.Send(MASK_TYPE_CIRCLE_FOCUS, CircleFocusInfo{0, 900, 60, 100, 800}));
        },
        [](Studio& s) { s.Lens(Circular({-300, 2000, 9, -1})); }};
    // These lambdas are run after the loop and hold their parameters by reference. That works
    // because kAllTypes lives as long as the program.
    for (const LensBlurParams& params : kAllTypes) edits.push_back([&](Studio& s) { s.Lens(params); });
    // The odd width and height leave incomplete steps at the right and lower edges. The second
    // picture has the same noise with its rows apart in memory.
    const HostPicture noise = Noise(1703, 131), chunked = Noise(1703, 131, true);
    for (const auto& edit : edits) {
        SCOPED_TRACE(&edit - edits.data());
        Studio studio(noise), other(chunked);
        edit(studio);
        edit(other);
        studio.Choose({.instructions = InstructionSet::Plain});
        const HostPicture whole = studio.Result();
        // The first render uses plain instructions, and this one three workers and four blocks
        // side by side. A block that lacked its neighbours' pixels would leave a seam and break
        // the equality.
        other.Choose({.workers = 3, .blocks = 4, .sideBySide = true});
        EXPECT_TRUE(Same(other.Result(), whole));
        // The parts are the last pixel, the first one, and areas in the middle. Each must equal
        // the same area cut out of the whole render, although far fewer pixels were asked for.
        for (const MVRECT& part :
             {MVRECT{1702, 130, 1703, 131}, {0, 0, 1, 1}, {1201, 64, 1240, 66}, {803, 2, 804, 99}})
            EXPECT_TRUE(Same(studio.Render(kFull, part), CutOut(whole, part))) << Text(part);
    }
}

TEST_F(BlurRender, TwoPicturesInTurnKeepTheirOwnPreparation) {
    const HostPicture first = Noise(120, 80), second = Noise(90, 100, true);
    const HostPicture expected[] = {Studio(first).Lens(kAllTypes[2]).Result(),
                                    Studio(second).Lens(kAllTypes[3]).Result()};
    // Both photos belong to one engine and differ in size and in type of blur, so a preparation
    // taken from the wrong one could not give the right pixels.
    Studio studio(first);
    Photo photo(studio.Engine(), 2, SourceOf(second));
    Editor other(photo, 1, SourceOf(second));
    other.task.eEffectVersion = EFFECT_VERSION_8;
    other.task.lensBlurMaskSetting = {SendPainted(other, [](Place) { return 1; }), kAllTypes[3]};
    other.Push(TASK_LENS_BLUR_MASK);
    studio.Lens(kAllTypes[2]).Choose({});
    // Two rounds are needed so that each photo is also rendered right after the other one has been
    // prepared.
    for (int32_t i = 0; i < 2; ++i) {
        const HostPicture result(90, 100, PF_BGRA64, ROMMRGB_SPACE);
        OutputBufferSetting output;
        result.Output().WriteRecord(output);
        other.Start();
        EXPECT_EQ(other.Run(output), S_OK);
        EXPECT_TRUE(Same(result, expected[1]));
        EXPECT_TRUE(Same(studio.Result(), expected[0]));
    }
}

// ---- HDR ----

TEST_F(HdrRender, CompressesTowardsThePivotWithoutHalos) {
    const HostPicture halves =
        Painted(1000, 50, [](int32_t x, int32_t) { return Grey(x < 500 ? 2000 : 32000); });
    // The pivot lies half way between the mean light and white, in stops: (12.97 + 16) / 2 =
    // 14.48. The dark half is 3.52 stops below it and at full strength rises by half of that: 2000
    // * 2^1.76 = 6767. The bright half is close to white, which weakens the effect, and falls from
    // 32000 to 27532. A balance of 100 spares the dark side and -100 the bright one.
    for (const auto& [nBalance, dark, bright] :
         {std::tuple{0, 6767, 27532}, {100, 2000, 27532}, {-100, 6767, 32000}}) {
        const HostPicture result = Studio(halves).Hdr({100, 20, nBalance}).Result();
        EXPECT_NEAR(At(result, 100, 20)[0], dark, 0.005 * dark);
        EXPECT_NEAR(At(result, 900, 20)[0], bright, 0.005 * bright);
        // Close to the edge each side must keep within 8 percent of its own level, where a plain
        // blur as base would leave a bright or dark seam.
        for (int32_t x = 470; x < 530; ++x)
            EXPECT_NEAR(At(result, x, 20)[0] * 1.0 / (x < 500 ? dark : bright), 1, 0.08);
    }
}

TEST_F(HdrRender, WhiteStaysWhiteUpToItsEdges) {
    const HostPicture lamp =
        Painted(1000, 50, [](int32_t x, int32_t) { return Grey(x < 500 ? 2000 : 65535); });
    const HostPicture result = Studio(lamp).Hdr({100, 20}).Result();
    // White lies at the top of the scale, where the compression fades to nothing, so exact
    // equality can be asked right up to the dark half.
    for (int32_t x = 500; x < 1000; ++x) ASSERT_EQ(At(result, x, 20), Grey(65535)) << x;
}

TEST_F(HdrRender, ScalesTheDetail) {
    const HostPicture chessboard =
        Painted(1000, 60, [](int32_t x, int32_t y) { return Grey((x + y) % 2 ? 10500 : 9500); });
    // The strength is 0, so just the detail changes, about a mean of roughly 9987. A gain of 2
    // doubles the distance from it, and a gain of 0 brings both levels close to it. With a balance
    // of 100 the dark pixels stay at 9500 and the bright ones still rise.
    const std::tuple<float, int32_t, int32_t, int32_t> kCases[] = {
        {2, 0, 9046, 11028}, {0, 0, 9977, 9998}, {2, 100, 9500, 11028}};
    for (const auto& [fGain, nBalance, dark, bright] : kCases) {
        const HostPicture result = Studio(chessboard).Hdr({0, 1, 0, fGain, 20, nBalance}).Result();
        EXPECT_NEAR(At(result, 500, 30)[0], dark, 3);
        EXPECT_NEAR(At(result, 501, 30)[0], bright, 3);
    }
}

TEST_F(HdrRender, ASmallCopyShowsNoMoreTextureThanThePhoto) {
    const auto stops = [](int32_t width) {
        const HostPicture chessboard =
            Painted(width, 60, [](int32_t x, int32_t y) { return Grey((x + y) % 2 ? 10500 : 9500); });
        // This is how many stops a bright pixel has gained. Reducing a photo makes its texture
        // finer against the pixels, so at half the width the same setting may give half the gain.
        return std::log2(At(Studio(chessboard).Hdr({0, 1, 0, 3, 1}).Result(), 501, 30)[0] / 10500.0);
    };
    EXPECT_NEAR(stops(1000) / stops(2000), 0.5, 0.01);
}

TEST_F(HdrRender, EqualsAPlainCalculationAndKeepsRatios) {
    constexpr int32_t kWidth = 200, kHeight = 23;
    const HostPicture picture = Noise(kWidth, kHeight);
    ForEachPixel(picture, [](int32_t x, int32_t y, Pixel& pixel) {
        // Patches of 9 x 7 pixels are darkened by 0 to 12 stops, so that strong edges, deep
        // shadows and near white all occur in a small picture.
        for (int i = 0; i < 3; ++i) pixel[i] >>= (x / 9 + y / 7) % 13;
    });
    using Field = std::function<double(int32_t, int32_t)>;
    // The mean is taken over a box cut off at the picture's edges and divided by the pixels that
    // are really in it. The results are stored, because the fields are nested and working them out
    // again at each read would take far too long.
    const auto mean = [](const Field& field, int32_t r) -> Field {
        std::vector<double> means;
        for (int32_t i = 0; i < kWidth * kHeight; ++i) {
            const MVRECT w =
                GrowWithin(Moved({0, 0, 1, 1}, i % kWidth, i / kWidth), r, {0, 0, kWidth, kHeight});
            double sum = 0;
            for (int32_t k = 0; k < w.Width() * w.Height(); ++k)
                sum += field(w.left + k % w.Width(), w.top + k / w.Width());
            means.push_back(sum / w.Width() / w.Height());
        }
        return [means](int32_t x, int32_t y) { return means[y * kWidth + x]; };
    };
    std::vector<double> logs;
    ForEachPixel(picture, [&](int32_t, int32_t, Pixel& p) {
        // Green counts twice in the brightness. The floor of 32 keeps the logarithm finite for a
        // black pixel.
        logs.push_back(std::log2(std::max((p[0] + 2 * p[1] + p[2]) / 4.0, 32.0)));
    });
    const Field L = [&](int32_t x, int32_t y) { return logs[y * kWidth + x]; };
    // A guided filter with the picture as its own guide: it smooths where the variance is small
    // against 0.25 and keeps strong edges. With a variance of 0 the factor a is 0 and the mean
    // remains; with 4.75 it is 0.95 and the pixel hardly changes.
    const auto guided = [&](int32_t r) -> Field {
        const Field m = mean(L, r),
                    squares = mean([&](int32_t x, int32_t y) { return L(x, y) * L(x, y); }, r);
        const Field a = [&](int32_t x, int32_t y) {
            return 1 - 0.25 / (squares(x, y) - m(x, y) * m(x, y) + 0.25);
        };
        const Field b = [&](int32_t x, int32_t y) { return m(x, y) * (1 - a(x, y)); };
        // The two averaged fields are held by value, because the returned function is used after
        // this call's own a and b are gone.
        return
            [&, a = mean(a, r), b = mean(b, r)](int32_t x, int32_t y) { return a(x, y) * L(x, y) + b(x, y); };
    };
    // The settings below give radii of 45 and 17, which come to 5 and 2 on a picture just 200
    // pixels wide.
    const Field base = guided(5), detailBase = guided(2);
    const double pivot = (std::accumulate(logs.begin(), logs.end(), 0.0) / logs.size() + 16) / 2;

    const HostPicture result = Studio(picture).Hdr({80, 45, -70, 4, 17, 40}).Result();
    int32_t nWhite = 0;
    ForEachPixel(picture, [&](int32_t x, int32_t y, Pixel& pixel) {
        const double light = std::max(L(x, y) - pivot, 0.0) / (16 - pivot);
        const double tone = (base(x, y) - pivot) * (1 - light * light), detail = L(x, y) - detailBase(x, y);
        // Strength 80 gives the 0.4. The balance of -70 leaves 0.3 of the effect above the pivot,
        // and a gain of 4 adds 3 times the detail. The detail's balance of 40 leaves 0.6 of it on
        // the dark side.
        const double stops = -0.4 * tone * (tone > 0 ? 0.3 : 1) + 3 * detail * (detail > 0 ? 1 : 0.6);
        // One factor serves all three colours, so their ratios stay. It stops where the brightest
        // of them reaches 65535.
        const double most = 65535.0 / std::max({pixel[0], pixel[1], pixel[2]}),
                     factor = std::min(std::exp2(stops), most);
        nWhite += factor == most;
        for (int i = 0; i < 3; ++i)
            ASSERT_NEAR(At(result, x, y)[i], pixel[i] * factor, 0.6 + 0.001 * pixel[i] * factor);
        ASSERT_EQ(At(result, x, y)[3], pixel[3]);
    });
    // Enough pixels must have met that limit, or the test would say nothing about it.
    EXPECT_GT(nWhite, 10);
}

TEST_F(HdrRender, VideoModeAndTheEightBitSwitchChangeNoByte) {
    const HostPicture noise = Noise(150, 70);
    const auto render = [&](bool bVideoMode) {
        Studio studio(noise);
        SetProperty(studio.Engine(), PROPERTY_VIDEO_MODE, bVideoMode);
        studio.Hdr({60, 40, 0, 2, 10}).Lens(Bokeh(100));
        return studio.Result();
    };
    const HostPicture expected = render(false);
    {
        const CompanionFolder folder;
        folder.Add("Velmor5.so");
        Probe& probe = folder.AddProbe("Draxil6.so");
        // This render goes through the probe just to see which calls it makes. The pixels are
        // compared further down, once the folder is gone and the usual modules are back.
        render(true);
        EXPECT_THAT(probe.TakeText(), ::testing::Not(::testing::HasSubstr("SetSnapshot")));
    }
    EXPECT_TRUE(Same(render(true), expected));

    Studio studio(noise);
    s_lEnableProPhotoRGB = 0;
    EXPECT_TRUE(Same(studio.Hdr({60, 40, 0, 2, 10}).Lens(Bokeh(100)).Result(), expected));
    s_lEnableProPhotoRGB = 1;
}

TEST_F(HdrRender, TheSnapshotFollowsTheAsShotWhitePoint) {
    const HostPicture noise = Noise(150, 70);
    const auto render = [](Studio& studio, int32_t nAsShot) {
        studio.e.task.whiteBalanceSetting.nWhitePointTemperature = nAsShot;
        studio.e.task.whiteBalanceSetting.nTemperature = 5000;
        return studio.Push(TASK_WHITE_BALANCE).Hdr({100, 20}).Result();
    };
    Studio used(noise), fresh(noise);
    used.Choose({.imageCache = true, .dataCache = true});
    // The first render fills the caches under a white point of 3000. The second must match a
    // studio that has rendered nothing before, so a snapshot kept from the first would show.
    render(used, 3000);
    EXPECT_TRUE(Same(render(used, 9000), render(fresh, 9000)));
}

// ---- Cache ----

TEST_F(BlurRender, OnlyItsInputAndItsValuesBlurAgain) {
    const CompanionFolder folder;
    Probe& probe = folder.AddProbe("Draxil6.so");
    const HostPicture noise = Noise(150, 70);
    Studio studio(noise);
    studio.Choose({.blocks = 2, .imageCache = true, .dataCache = true});
    // The picture is rendered in two blocks and each fetches its blurred pixels with one call, so
    // 2 means blurred anew and 0 means taken from the cache. Taking the calls also empties the
    // list for the next count.
    const auto blurs = [&] {
        studio.Result();
        return std::ranges::count_if(probe.TakeCalls(), [](const Probe::Call& call) {
            return std::string_view(call.name).starts_with("GetBokeh");
        });
    };
    CircleFocusInfo focus{0, 50, 30, 10, 20};
    const MaskRef mask = studio.e.Send(MASK_TYPE_CIRCLE_FOCUS, focus);
    studio.Exposure(1).Lens(Bokeh(50), mask);
    EXPECT_EQ(blurs(), 2);

    focus.nMaskID = mask.nMaskID;
    focus.fCenterX = 60;
    BaseMaskInfo moved(MASK_TYPE_CIRCLE_FOCUS);
    moved.pMaskEntries = &focus;
    moved.nMaskEntryCount = 1;
    // The change is sent twice, and still each of the two blocks draws the mask once. No blurred
    // pixels are fetched, as moving a zone of focus changes just how they are mixed in.
    for (int32_t i = 0; i < 2; ++i) studio.e.Send(moved);
    studio.Result();
    EXPECT_EQ(probe.TakeText(), "GenerateBokeh DrawCircleFocusMask DrawCircleFocusMask");
    // Grain comes after the blur and changes none of its input, so new values there must not cost
    // a blur.
    for (const double dAmount : {10, 20}) {
        studio.e.task.grainSetting = {.dAmount = dAmount, .mask = mask};
        studio.Push(TASK_GRAIN);
        EXPECT_EQ(blurs(), 0);
    }
    studio.Lens(Bokeh(60), mask);
    EXPECT_EQ(blurs(), 2);
    // A new exposure changes what the blur reads, though its own settings are the same.
    studio.Exposure(2);
    EXPECT_EQ(blurs(), 2);

    for (const double radius : {0.2, 0.3}) {
        studio.Lens(Bokeh(60), SendEllipse(studio.e, {.5, .5}, radius, radius));
        EXPECT_EQ(blurs(), 2) << "each mask has its own weights";
        EXPECT_EQ(blurs(), 0);
    }
    // The cached blocks were made with the weights of the last ellipse, so going back to the zone
    // of focus needs a blur of its own.
    studio.Lens(Bokeh(60), mask);
    EXPECT_EQ(blurs(), 2) << "a zone of focus has none";
}

TEST_F(BlurRender, PaintingTheMaskBlursAnew) {
    const HostPicture noise = Noise(400, 300);
    Studio studio(noise);
    const BrushPointInfo dabs[] = {{0, 100, 100, 20, 30, 100, 0, 0, 1},
                                   {0, 125, 110, 20, 30, 100, 0, 0, 1},
                                   {0, 110, 90, 5, 10, 100, 0, 1, 1},
                                   {0, 300, 250, 20, 30, 50, 0, 0, 1}};
    // The dab is taken by value, because the number of the brush mask differs between the two
    // studios.
    const auto paint = [](Studio& s, MaskRef brush, BrushPointInfo dab) {
        dab.nMaskID = brush.nMaskID;
        SendDab(s.e, dab);
    };
    const MaskRef brush = SendBrush(studio.e, {});
    studio.Lens(Bokeh(100, 1), brush);
    for (const BrushPointInfo& dab : dabs) {
        studio.Choose({.workers = 3, .blocks = 2, .imageCache = true, .dataCache = true, .fastMask = true});
        paint(studio, brush, dab);
        const HostPicture result = studio.Result();
        Studio fresh(noise);
        const MaskRef same = SendBrush(fresh.e, {});
        // The fresh studio paints all dabs up to the present one in one go: one in the first round
        // and four in the last. The other has rendered after each of them, so weights left from
        // before a dab would show.
        for (const BrushPointInfo& earlier : std::span(dabs, &dab + 1)) paint(fresh, same, earlier);
        EXPECT_TRUE(Same(fresh.Lens(Bokeh(100, 1), same).Result(), result));
    }
}

TEST_F(BlurRender, BothReleasesFreeTheBlurredBlocks) {
    const HostPicture noise = Noise(300, 200);
    Studio studio(noise);
    studio.Choose({.dataCache = true});
    const HostPicture expected = studio.Hdr({50, 20}).Lens(kAllTypes[2]).Result();
    IPixora2& engine = studio.Engine();
    for (const bool bAll : {false, true}) {
        const size_t before = platform::PagesInUse();
        EXPECT_EQ(bAll ? engine.ReleaseAllLensBlurBuffers() : engine.ReleaseLensBlurBuffers(1, kFull), S_OK);
        // A picture of 300 x 200 pixels with 8 bytes each takes 480000 bytes, and at least that
        // much must have been freed. Adding on the left avoids a subtraction that could wrap below
        // zero.
        EXPECT_LE(platform::PagesInUse() + 300 * 200 * 8, before);
        // This render proves that the blocks can be made again, and it also fills the cache that
        // the second release has to empty.
        EXPECT_TRUE(Same(studio.Result(), expected));
    }
    // The engine has one photo here, so the number 2 is refused, as is a size of 7.
    EXPECT_EQ(engine.ReleaseLensBlurBuffers(2, kFull), E_INVALIDARG);
    EXPECT_EQ(engine.ReleaseLensBlurBuffers(1, 7), E_INVALIDARG);
}

// ---- Bad input ----

struct ModuleUse {
    std::function<void(Studio&)> edit;
    std::vector<std::string> calls;  // that it makes, with rows apart if the first has "Chunk" in its name
};

std::vector<ModuleUse> ModuleUses() {
    // The index is captured by value, since the returned function runs long after this one has
    // ended.
    const auto lens = [](int32_t eType) { return [=](Studio& s) { s.Lens(kAllTypes[eType]); }; };
    return {
        {[](Studio& s) { s.Hdr({50, 20}); },
         {"QueryInterface", "SetStrength", "SetRadius", "SetBalance", "SetDetailGain", "SetDetailRadius",
          "SetDetailBalance", "GetOverlap", "SetSnapshot", "Process"}},
        {lens(1), {"QueryInterface", "GenerateBokeh", "GetBokehImage"}},
        {lens(1), {"GenerateBokehChunk"}},
        {lens(2), {"GenerateCircularBlur", "GetCircularBlurImage"}},
        {lens(2), {"GenerateCircularBlurChunk", "GetCircularBlurImageChunk"}},
        {lens(3), {"GenerateZoomBlur", "GetZoomBlurImage"}},
        {lens(3), {"GenerateZoomBlurChunk", "GetZoomBlurImageChunk"}},
        {lens(4), {"GenerateMotionBlur", "GetMotionBlurImage"}},
        {lens(4), {"GenerateMotionBlurChunk", "GetMotionBlurImage"}},
        {[](Studio& s) { s.Blur(100, s.e.Send(MASK_TYPE_CIRCLE_FOCUS, CircleFocusInfo{})); },
         {"QueryInterface", "DrawCircleFocusMask"}},
        {[](Studio& s) { s.Blur(100, s.e.Send(MASK_TYPE_LINEAR_FOCUS, LinearFocusInfo{})); },
         {"DrawLinearFocusMask"}},
    };
}

TEST_F(BlurRender, FailuresHaveTheirCodeWriteNothingAndLeaveNothing) {
    for (const auto& [edit, calls] : ModuleUses()) {
        SCOPED_TRACE(calls.back());
        // Calls with Chunk in their names are made for pictures whose rows lie apart, so the list
        // of calls decides how the noise is stored.
        const HostPicture noise = Noise(100, 40, calls[0].ends_with("Chunk"));
        Studio fresh(noise);
        edit(fresh);
        const HostPicture expected = fresh.Result();
        const auto fail = [&](Studio& studio) {
            // The caches are on so that anything a failed render had left in them would turn up in
            // the next one.
            studio.Choose({.imageCache = true, .dataCache = true});
            edit(studio);
            return FailedRender(studio);
        };
        {
            const CompanionFolder folder;
            Studio studio(noise);
            // The folder is empty at first, so the module is missing. Once it is added the same
            // studio must render correctly, which shows that the failure was not remembered.
            EXPECT_EQ(fail(studio), E_POINTER);
            folder.Add("Draxil6.so");
            EXPECT_TRUE(Same(studio.Result(), expected));
        }
        for (const std::string& call : calls) {
            const CompanionFolder folder;
            Probe& probe = folder.AddProbe("Draxil6.so");
            probe.Fail(call);
            Studio studio(noise);
            EXPECT_EQ(fail(studio), Probe::kFailure) << call;
            // The calls of the failed render are thrown away first. The next render must then make
            // the failed call again and not go on with what an unfinished one left behind.
            probe.TakeCalls();
            studio.Result();
            EXPECT_THAT(probe.TakeText(), ::testing::HasSubstr(call));
        }
    }
}

TEST_F(BlurRender, AFailedReleaseIsPassedOn) {
    const HostPicture noise = Noise(100, 40);
    for (const char* szCall :
         {"ReleaseBokehBuffers", "ReleaseFocusEffectBuffers", "ReleaseRadialBlurBuffers"}) {
        const CompanionFolder folder;
        folder.AddProbe("Draxil6.so").Fail(szCall);
        Studio studio(noise);
        // Bokeh is the one blur rendered here, and still the failure of any of the three release
        // calls must come back. The engine's release therefore goes to all kinds of blur, used or
        // not.
        studio.Lens(Bokeh(50)).Result();
        EXPECT_EQ(studio.Engine().ReleaseLensBlurBuffers(1, kFull), Probe::kFailure);
        studio.Result();
    }
}

TEST_F(BlurRender, BlocksDoNotUseAnEarlierRendersPreparation) {
    const HostPicture noise = Noise(100, 40);
    Studio studio(noise);
    studio.Choose({});
    studio.Lens(kAllTypes[3]).Result();
    // Rendering puts a preparation task in front of the blur. The check makes sure that the erase
    // below, one task from index 0, hits just that one.
    ASSERT_EQ(studio.Tasks(kFull)[0]->eTaskID, TASK_BLUR_INFO);
    studio.e.Call(&IPixora2::Image_EraseTask, 0u, 1u);
    // The preparation of the earlier render would still fit this picture, yet the blocks must fail
    // without the task and not fall back on it.
    EXPECT_EQ(FailedRender(studio), E_FAIL);
}

TEST_F(BlurRender, TheMeanAndSettingsWithoutEffectNeedNoModule) {
    const CompanionFolder folder;
    const HostPicture noise = Noise(100, 40);
    Studio studio(noise);
    // None of the three edits has an effect: the strength of 101 is beyond its range, the amount
    // is below 0 and the list is empty. They stay pushed while the lens settings below are tried,
    // so they must not ask for a module either.
    studio.Hdr({101, 20}).Blur(-1, studio.Even()).Blurs({});
    for (const LensBlurParams& params :
         {Mean(0), Bokeh(-1), Circular({5, 5, 0, 1}), Zoom({5, 5, -1, 1}), Motion(0, 9), {.eBlurType = 5}})
        EXPECT_TRUE(Same(studio.Lens(params).Result(), noise)) << params.eBlurType;
    // The mean is calculated by the engine itself, so it works with the folder empty. This line
    // also proves that the studio would have shown a change in the loop above.
    EXPECT_FALSE(Same(studio.Lens(Mean(100)).Result(), noise));
}

TEST_F(BlurRender, ValuesBeyondTheRangeCountAsItsEnd) {
    for (const auto& [width, height] : {std::pair{1, 1}, {1, 70}, {70, 1}, {61, 40}}) {
        const HostPicture noise = Noise(width, height);
        const int32_t side = std::max(width, height);
        // A centre may lie at most one longer side outside the picture. For 61 x 40 pixels that
        // puts it at 60 + 61 = 121 to the right and at -61 above.
        const float right = width - 1.0f + side, top = -1.0f * side;
        // A negative length counts by its size, and INT32_MIN has no positive partner in 32 bits,
        // so the engine must limit it without simply turning the sign. Bokeh's mode of -7 counts
        // as 1 and its shape of 9 as 0.
        const std::pair<LensBlurParams, LensBlurParams> kCases[] = {
            {Mean(1e300), Mean(10000)},
            {Bokeh(INT32_MAX, -7, 9), Bokeh(100, 1, 0)},
            {Circular({1e30f, -1e30f, 1e30f, 5}), Circular({right, top, 100, 1})},
            {Zoom({1e30f, -1e30f, 1e30f, -5}), Zoom({right, top, 100, -1})},
            {Motion(INT32_MAX, 1e30f), Motion(side, 1e30f)},
            {Motion(INT32_MIN), Motion(side)}};
        Studio studio(noise);
        // These edits are part of both renders and so cancel out in the comparison. They are here
        // to show that huge amounts and radii get through pictures as small as one pixel.
        studio.Hdr({100, 50, 0, 5, 50}).Blurs({{1e300, studio.Even()}, {1e300, studio.Even()}});
        studio.Blur(1e300,
                    studio.e.Send(MASK_TYPE_CIRCLE_FOCUS, CircleFocusInfo{0, 1e30f, -3e38f, -3e38f, 3e38f}));
        for (const auto& [beyond, end] : kCases) {
            const HostPicture expected = studio.Lens(end).Result();
            EXPECT_TRUE(Same(studio.Lens(beyond).Result(), expected)) << end.eBlurType;
        }
    }
}

}  // namespace
}  // namespace pixora::host
