// Detections, queries, histograms and the warning, as a host calls them.
#include <gmock/gmock.h>

#include <climits>
#include <cmath>
#include <cstring>
#include <thread>

#include "com/engine_object.h"
#include "effects/detail/noise.h"
#include "pictures_testing.h"
#include "pixel/buffer_control.h"
#include "retouch/spot_source.h"
#include "runtime/configuration.h"
#include "runtime/memory_testing.h"

namespace pixora::host {
namespace {

using ::testing::DoubleNear;
using ::testing::ElementsAre;
using ::testing::Pointwise;
using Rgb = std::array<double, 3>;
using Numbers = std::vector<double>;
using Detection = HRESULT (IPixora2::*)(int32_t, int32_t, TrTaskInfo*);

// The cast lets fields of different integer types share one vector, and without it the braces
// would refuse the narrowing.
template <class... T>
Numbers List(T... values) {
    return {static_cast<double>(values)...};
}
// Compares element by element, with the bound itself still allowed. Lists of different lengths do
// not match.
auto Near(const Numbers& expected, double bound) {
    return Pointwise(DoubleNear(bound), expected);
}

// In the working space, or 8-bit sRGB.
HostPicture Painted(int32_t width, int32_t height, const std::function<Rgb(int32_t, int32_t)>& colour,
                    int bits = 16) {
    HostPicture picture(width, height, bits == 16 ? PF_BGRA64 : PF_BGRA32,
                        bits == 16 ? ROMMRGB_SPACE : SRGB_SPACE);
    for (int32_t y = 0; y < height; ++y) {
        uint8_t* const row = picture.Rows().Row(y);
        // Here i counts samples, four to a pixel in the order blue, green, red, alpha. 2 - i % 4
        // turns that into an index of Rgb: i = 4 is the blue of pixel 1 and reads colour[2], i = 6
        // is its red and reads colour[0].
        for (int32_t i = 0; i < 4 * width; ++i) {
            // Adding 0.5 before the cut rounds to the nearest integer, so colours must lie between
            // 0 and the largest sample of the depth. The opaque alpha of 65535 becomes 255 when it
            // is cut to 8 bits below.
            const auto value = static_cast<uint16_t>(i % 4 == 3 ? 65535 : colour(i / 4, y)[2 - i % 4] + 0.5);
            bits == 16 ? reinterpret_cast<uint16_t*>(row)[i] = value : row[i] = static_cast<uint8_t>(value);
        }
    }
    return picture;
}
HostPicture Flat(Rgb colour, int32_t width = 64, int32_t height = 64, int bits = 16) {
    return Painted(width, height, [&](int32_t, int32_t) { return colour; }, bits);
}
// A horizontal ramp over 256 columns. Dividing by 255 makes the last column reach `to` exactly.
// The tint scales each channel, so Ramp(0, 40000, {1, 0.9, 0.7}) ends in (40000, 36000, 28000).
HostPicture Ramp(double from, double to, Rgb tint = {1, 1, 1}) {
    return Painted(256, 64, [&](int32_t x, int32_t) {
        const double grey = from + (to - from) * x / 255;
        return Rgb{grey * tint[0], grey * tint[1], grey * tint[2]};
    });
}

// Copies row by row, because the two pictures need not have the same distance between rows.
HostPicture Photograph(const char* file) {
    Picture photo = ReadPicture(ProjectFile("samples/") + file);
    HostPicture picture(photo.width, photo.height, PF_BGRA32, SRGB_SPACE);
    for (int32_t y = 0; y < photo.height; ++y)
        std::copy_n(photo.Row(y), photo.RowBytes(), picture.Rows().Row(y));
    return picture;
}

// The block points into the picture's own memory, so the picture has to outlive it. An empty
// region stands for the whole picture.
BufferData Block(const HostPicture& picture, const MVRECT& region = {}) {
    BufferData block{{picture.Rows().Row(0)}, picture.Rows()};
    block.rectROI = region;
    return block;
}
// For pictures whose rows are reached through a table of pointers. Like Block(), it borrows the
// memory.
BufferDataChunk Chunks(const HostPicture& picture) {
    return {{picture.Rows().ppBuffer}, picture.Rows()};
}
// The samples come back at the depth of the picture: 0 to 255 from an 8-bit one, 0 to 65535 from a
// 16-bit one.
Numbers ColourAt(const HostPicture& picture, int32_t x, int32_t y) {
    uint16_t RGB[3] = {};
    CBufferControl::m_fnGetPixelRGB(picture.Rows(), x, y, RGB);
    return List(RGB[0], RGB[1], RGB[2]);
}

// An engine with one picture, whose record is `task`.
struct Lab {
    // A row table decides between the chunk calls and the block calls, so a test chooses the path
    // through the engine by the picture it passes. The same pixels serve as the image and as its
    // buffer 1, the pair that the other methods name as (1, 1).
    explicit Lab(const HostPicture& pixels, float fScale = 1) : picture(pixels) {
        if (picture.Rows().ppBuffer) {
            const BufferDataChunk rows = Chunks(picture);
            Check(engine->SetImageChunk(1, &rows, fScale));
            Check(engine->RegisterImageRatioChunk(1, 1, 1, &rows));
        } else {
            const BufferData block = Block(picture);
            Check(engine->SetImage(1, &block, fScale));
            Check(engine->RegisterImageRatio(1, 1, 1, &block));
        }
    }
    // Hands back the raw result for tests that expect a failure; Detect() is the same call for
    // those that need an answer. Both write into `task`, so a later detection starts from the
    // record that the earlier one left.
    HRESULT Try(Detection detect) { return (*engine.*detect)(1, 1, &task); }
    const TrTaskInfo& Detect(Detection detect) {
        Check(Try(detect));
        return task;
    }
    // Sends the whole current record under the given ID. Settings that a detection has just
    // written can therefore be pushed as they are.
    void Push(TaskID id) {
        task.eTaskID = id;
        Check(engine->Image_PushTask(1, 1, &task));
    }
    void Crop(const CropRegion& crop) {
        task.cropRotateSetting = {crop};
        Push(TASK_CROP_ROTATE);
    }
    // The record carries a pointer to `counts`, which is filled during the run, so `counts` has to
    // live until then.
    void Count(TaskID id, HistogramDist& counts, const CropRegion& region) {
        task.histogramSetting = {&counts, region};
        Push(id);
    }
    void Want(const HostPicture& output) {
        output.Output().WriteRecord(task.outputBufferSetting);
        Push(TASK_OUTPUT_BUFFER);
    }
    // The start call comes first because it lifts an earlier cancel. Calling Image_RunAllTask
    // without it leaves the cancel in force, which AskingChangesNothing relies on.
    HRESULT Run(const ROI& region = {}) {
        Check(engine->Image_StartRunAllTask(1, 1));
        return engine->Image_RunAllTask(1, 1, region);
    }
    // Without a region the output has the size of the picture. A test that has pushed a crop
    // passes the region itself, so that the output gets the size of the crop.
    HostPicture Render(const ROI& region = {}, PixelFormat format = PF_BGRA64) {
        const HostRows rows = picture.Rows();
        HostPicture output(region.width ? region.width : rows.nWidth,
                           region.width ? region.height : rows.nHeight, format,
                           format == PF_BGRA64 ? ROMMRGB_SPACE : SRGB_SPACE);
        Want(output);
        Check(Run(region));
        return output;
    }
    // Reads the engine's own task objects by asking for index 0, 1, 2 and so on until there is no
    // further one. The pointers are shared, so two lists compare equal when they hold the very
    // same objects.
    TaskList Tasks() {
        TaskList tasks;
        const auto image = static_cast<CPixora&>(*engine).FindImage(1)->GetImage(1);
        for (std::shared_ptr<CBaseTaskInfo> next; image->GetTask(uint32_t(tasks.size()), next) == S_OK;)
            tasks.push_back(next);
        return tasks;
    }

    // The order of these members matters, as they are destroyed from the last to the first: the
    // engine goes before the picture whose memory it was given, and the switches are put back when
    // both are gone.
    const testing::SwitchesRestored restored;
    const HostPicture picture;
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    TrTaskInfo task;
};

// The exposure in hundredths, so that one bound serves all.
Numbers Tone(const TrTaskInfo& task) {
    // Recovery and fill light are expected to be equal, so the check here lets the list carry one
    // number for the two.
    const ToneSetting& tone = task.toneSetting;
    EXPECT_EQ(tone.nRecovery, tone.nFillLight);
    return List(std::round(100 * tone.dExposure), tone.nFillLight, tone.nWhitePoint, tone.nBlackPoint,
                tone.nContrast);
}
Numbers Light(const TrTaskInfo& task) {
    return List(task.whiteBalanceSetting.nTemperature, task.whiteBalanceSetting.nTint);
}
// Leaves out the angle and the darkening, which tests compare apart where they matter.
Numbers Eye(const RedEyeRecoverySetting& eye) {
    return List(eye.nCx, eye.nCy, eye.nMajor, eye.nMinor, eye.nOutMajor, eye.nOutMinor, eye.nDetectionLevel);
}

// ---- Automatic settings ----

TEST(Analysis, ProposesATone) {
    // One black and one white column frame a ramp from about 1170 to 44830. The picture thus spans
    // the full range although nearly all of its pixels are darker, and the expected answer is
    // contrast in place of fill light.
    const HostPicture framed = Painted(256, 64, [](int32_t x, int32_t) {
        const double grey = x == 0 ? 0 : x == 255 ? 65535 : 1000 + 44000.0 * x / 255;
        return Rgb{grey, grey, grey};
    });
    // The numbers follow Tone(): exposure in hundredths, fill light, white point, black point,
    // contrast. The 83 in the second row is an exposure of 0.83.
    const std::pair<HostPicture, Numbers> cases[] = {
        {Ramp(0, 65535), {-3, 64, 40, 0, 0}},
        {Ramp(500, 12000), {83, 29, 75, 50, 0}},
        {Ramp(0, 2000), {159, 56, 75, 0, 0}},
        {framed, {-4, 0, 0, 0, 36}},
        {Photograph("portrait.jpg"), {67, 37, 35, 0, 0}},
    };
    for (const auto& [picture, expected] : cases) {
        Lab lab(picture);
        // Set to a value no detection proposes here, to show that the answer replaces the whole
        // tone and not just the fields it computes.
        lab.task.toneSetting.nBrightness = 9;
        EXPECT_THAT(Tone(lab.Detect(&IPixora2::Detect_AutoTone)), Near(expected, 2));
        EXPECT_EQ(0, lab.task.toneSetting.nBrightness);
    }

    // Two greys so close that they fall into neighbouring steps of 256: 12153 / 256 is 47.5 and
    // 12373 / 256 is 48.3.
    const auto twoGreys = [](int32_t x, int32_t) {
        return x < 32 ? Rgb{12153, 12153, 12153} : Rgb{12373, 12373, 12373};
    };
    // Pictures with next to no spread of tones, down to a single pixel and a single row. No
    // particular answer is expected, but it must stay in range: exposure within two stops, the two
    // light values and the white point from 0 to 75, the black point from 0 to 50 and the contrast
    // within 50.
    for (const HostPicture& picture : {Flat({}), Flat({65535, 65535, 65535}), Flat({900, 800, 700}, 1, 1),
                                       Flat({900, 800, 700}, 2050, 1), Painted(64, 64, twoGreys)}) {
        EXPECT_THAT(Tone(Lab(picture).Detect(&IPixora2::Detect_AutoTone)),
                    ElementsAre(DoubleNear(0, 200), DoubleNear(37.5, 37.5), DoubleNear(37.5, 37.5),
                                DoubleNear(25, 25), DoubleNear(0, 50)));
    }
}

// The proposal is pushed as the user's tone and asked for again. If the detection measured the
// picture after that tone, it would find it brightened already and answer with less.
TEST(Analysis, ToneStartsFromTheCamerasExposureAndNotTheUsers) {
    Lab lab(Ramp(500, 12000));
    const Numbers first = Tone(lab.Detect(&IPixora2::Detect_AutoTone));
    lab.Push(TASK_TONE);
    EXPECT_EQ(first, Tone(lab.Detect(&IPixora2::Detect_AutoTone)));
    lab.task.eEffectVersion = EFFECT_VERSION_6;
    // The camera's exposure does count: with one stop added there, the proposal has to fall by
    // more than 0.10.
    lab.task.cameraCorrectSetting.dExposure = 1;
    lab.Push(TASK_CAMERA_CORRECT);
    EXPECT_LT(Tone(lab.Detect(&IPixora2::Detect_AutoTone))[0], first[0] - 10);
}

TEST(Analysis, ToneWithoutTheWorkingSpaceLeavesTheLightAlone) {
    Lab lab(Ramp(0, 2000));
    s_lEnableProPhotoRGB = 0;
    // The result is kept and the switch turned back on before anything is checked. The same ramp
    // gets a fill light of 56 in ProposesATone, where the switch is on; here the light stays at 0
    // and the exposure alone brightens.
    const HRESULT hr = lab.Try(&IPixora2::Detect_AutoTone);
    s_lEnableProPhotoRGB = 1;
    EXPECT_EQ(S_OK, hr);
    EXPECT_GT(lab.task.toneSetting.dExposure, 0);
    EXPECT_EQ(0, lab.task.toneSetting.nFillLight);
}

TEST(Analysis, ProposesAWhiteBalanceAndPicksAGrey) {
    // `lab` is asked for the balance of a whole ramp and `picked` for that of one pixel. Both
    // colours have a similar cast: 22000, 20000, 15000 is about 1 to 0.91 to 0.68.
    Lab lab(Ramp(0, 40000, {1, 0.9, 0.7})), picked(Flat({22000, 20000, 15000}));
    // These edits of two stops and 9000 kelvin are in place when the pixel is queried, and the
    // expected answers near 3850 show that they do not carry over into it.
    picked.task.toneSetting.dExposure = 2;
    picked.task.whiteBalanceSetting.nTemperature = 9000;
    for (const TaskID id : {TASK_TONE, TASK_WHITE_BALANCE}) picked.Push(id);
    // The two effect versions compute differently: for the whole picture version 3 leaves the tint
    // at 0, while version 4 answers with -16.
    for (const auto& [version, whole, pixel] :
         {std::tuple(3, List(3909, 0), List(3849, -11)), {4, {3872, -16}, {3861, -8}}}) {
        lab.task.eEffectVersion = picked.task.eEffectVersion = version;
        EXPECT_THAT(Light(lab.Detect(&IPixora2::Detect_AutoWB)), Near(whole, 2));
        EXPECT_EQ(S_OK, picked.engine->Query_ColorTemperature(1, 1, 63, 5, &picked.task));
        EXPECT_THAT(Light(picked.task), Near(pixel, 2));
    }
    // Closes the circle by applying the last proposal, that of version 4. The tinted ramp must
    // then come out grey, with red and blue within one percent of green.
    lab.Push(TASK_WHITE_BALANCE);
    const Numbers grey = ColourAt(lab.Render(), 128, 9);
    EXPECT_THAT(grey, Near({grey[1], grey[1], grey[1]}, grey[1] / 100));
}

TEST(Analysis, ProposesSaturationAndNoiseRemoval) {
    // The second case paints these as three stripes of 21 columns. Less of that picture is of the
    // first colour, and the proposal drops from 14 to 12.
    const Rgb thirds[] = {{24000, 20000, 14000}, {20000, 20000, 30000}, {20000, 20000, 20000}};
    const std::pair<HostPicture, int32_t> cases[] = {
        {Flat(thirds[0]), 14},
        {Painted(63, 8, [&](int32_t x, int32_t) { return thirds[x / 21]; }), 12},
        {Photograph("landscape.jpg"), 21},
        {Photograph("portrait.jpg"), 0},
        {Ramp(0, 65535), 0},
    };
    for (const auto& [picture, expected] : cases) {
        Lab lab(picture);
        // The stale 77 has to be overwritten even where the proposal is 0, which would otherwise
        // look the same as no answer.
        lab.task.saturationSetting.nSaturation = 77;
        EXPECT_EQ(expected, lab.Detect(&IPixora2::Detect_AutoSaturation).saturationSetting.nSaturation);
    }

    Lab lab(Noise(90, 70));
    NoiseSetting expected;
    // The reference comes from calling the noise removal directly. The check for a positive amount
    // keeps the comparison below from passing on two empty settings.
    ASSERT_EQ(S_OK,
              CMvNoiseRemove().GetAutoDenoise(lab.picture.Rows(), expected, EFFECT_VERSION_LATEST, false));
    EXPECT_GT(expected.nLAmount, 0);
    // A leftover value in a field of the setting. The byte comparison covers the whole struct, so
    // the detection has to replace this one too.
    lab.task.noiseSetting.nLHostValue1 = 7;
    EXPECT_EQ(
        0, std::memcmp(&expected, &lab.Detect(&IPixora2::Detect_AutoDenoise).noiseSetting, sizeof expected));
}

TEST(Analysis, ProposesAllAtOnceAndTheSameAgain) {
    Lab lab(Photograph("landscape.jpg"));
    lab.task.eEffectVersion = EFFECT_VERSION_3;
    // A copy, since Detect() returns a reference to lab.task and the second call writes over it.
    const TrTaskInfo first = lab.Detect(&IPixora2::Detect_AutoSettings);
    EXPECT_THAT(Light(first), Near({4222, -36}, 2));
    EXPECT_THAT(Tone(first), Near({69, 11, 15, 0, 0}, 2));
    // Nothing was pushed by this test, so the combined detection itself has put its white balance
    // and tone on the picture. This sets it apart from the detections in kDetections, which must
    // leave the task list as it is.
    EXPECT_TRUE(HasTaskId(lab.Tasks(), TASK_WHITE_BALANCE) && HasTaskId(lab.Tasks(), TASK_TONE));
    // The second call finds the tasks of the first in place and still has to give the same answer,
    // so a repeated click changes nothing.
    lab.Detect(&IPixora2::Detect_AutoSettings);
    EXPECT_EQ(Light(first), Light(lab.task));
    EXPECT_EQ(Tone(first), Tone(lab.task));
    EXPECT_EQ(first.saturationSetting.nSaturation, lab.task.saturationSetting.nSaturation);
}

// ---- Red eyes ----

HostPicture Pupil(Rgb red, bool bCatchLight) {
    // A disc of radius 10 around (104, 70) on skin colour. The catch light, a white dot of radius
    // 2, sits up and to the left of the centre but inside the disc, so it is tested first.
    const auto colour = [&](int32_t x, int32_t y) {
        if (bCatchLight && std::hypot(x - 102, y - 68) <= 2) return Rgb{255, 255, 255};
        return std::hypot(x - 104, y - 70) <= 10 ? red : Rgb{200, 160, 140};
    };
    return Painted(200, 160, colour, 8);
}

TEST(Analysis, FindsAPupil) {
    // The region gives an angle, then left, top, width and height, so this one covers columns 70
    // to 133 and rows 45 to 100 and holds the whole pupil.
    const CropRegion box{0, 70, 45, 64, 56};
    const std::pair<HostPicture, Numbers> cases[] = {
        {Pupil({150, 30, 35}, true), {104, 70, 10, 10, 30, 30, 100}},
        {Pupil({150, 30, 35}, false), {104, 70, 14, 14, 42, 42, 70}},
        {Pupil({190, 40, 45}, false), {104, 70, 14, 14, 42, 42, 80}},
    };
    // Asks in two ways: RedEyeDetection gets the pixels in the call, while Detect_Redeye uses the
    // registered picture. Both must find the same eye. In the expected numbers the outer axes are
    // three times the inner ones, as in 14 and 42.
    for (const auto& [picture, expected] : cases) {
        Lab lab(picture);
        RedEyeRecoverySetting direct;
        const BufferData block = Block(picture);
        EXPECT_EQ(S_OK, lab.engine->RedEyeDetection(&block, &box, &direct));
        EXPECT_EQ(expected, Eye(direct));
        // The second rectangle is turned by 90 degrees. The answer is given in coordinates of the
        // picture, so it must not depend on how the search was laid out.
        for (const CropRegion& search : {box, CropRegion{90, 74, 105, 64, 56}}) {
            lab.task.redEyeDetectionSetting = {search};
            const RedEyeRecoverySetting& eye = lab.Detect(&IPixora2::Detect_Redeye).redEyeRecoverySetting;
            EXPECT_EQ(expected, Eye(eye));
            // The darkening is compared for the eye with a catch light, the one case that reaches
            // level 100.
            if (eye.nDetectionLevel == 100) {
                EXPECT_THAT(List(direct.nDarkenLevel, eye.nDarkenLevel), ElementsAre(35, 35));
            }
        }
    }
}

TEST(Analysis, FindsTheTipOfAConeInALargeRectangle) {
    // Red stays at 200 while green and blue grow with the distance from (770, 590): at 100 pixels
    // the colour is (200, 80, 70), and from 200 pixels on it is plain skin. There is no edge to
    // find, so the test allows for some play in the size.
    const auto cone = [](int32_t x, int32_t y) {
        const double way = std::min(std::hypot(x - 770, y - 590) / 200, 1.0);
        return Rgb{200, 160 * way, 140 * way};
    };
    Lab lab(Painted(1500, 1200, cone, 8));
    lab.task.redEyeDetectionSetting = {{0, 0, 0, 1500, 1200}};
    const RedEyeRecoverySetting& eye = lab.Detect(&IPixora2::Detect_Redeye).redEyeRecoverySetting;
    EXPECT_THAT(List(eye.nCx, eye.nCy, eye.nDetectionLevel), Near({770, 590, 50}, 2));
    EXPECT_NEAR(46, eye.nMajor, 4);
}

// An ellipse with an outer one three times as large, between which the correction fades out.
RedEyeRecoverySetting EyeAt(int32_t x, int32_t y, float fAngle = 0, int32_t nDarkenLevel = 50) {
    return {.nCx = x,
            .nCy = y,
            .nMajor = 10,
            .nMinor = 6,
            .fAngle = fAngle,
            .nOutMajor = 30,
            .nOutMinor = 18,
            .nDarkenLevel = nDarkenLevel};
}

TEST(Analysis, GreysAPupil) {
    // At the centre the pixel turns into a dark grey. Between the ellipses the three channels are
    // mixed back by one share: 13 pixels to the right it is about 0.452, so red is 2705 + 0.452 *
    // (30000 - 2705) = 15042 and green is 2705 + 0.452 * (6000 - 2705) = 4194. At 31 pixels, past
    // the outer axis of 30, the colour is untouched.
    const Numbers red{30000, 6000, 5000};
    const struct {
        RedEyeRecoverySetting eye;
        int32_t x, y;
        Numbers expected;
    } cases[] = {
        {EyeAt(100, 80), 100, 80, {2705, 2705, 2705}},
        {EyeAt(100, 80, 0, 100), 100, 80, {1907, 1907, 1907}},
        {EyeAt(100, 80), 113, 80, {15042, 4194, 3742}},
        {EyeAt(100, 80), 120, 80, {28635, 5835, 4885}},
        {EyeAt(100, 80), 131, 80, red},
        {EyeAt(100, 80, 30), 111, 87, {15649, 4267, 3793}},
        {{.nCx = 100, .nCy = 80}, 100, 80, red},
        {EyeAt(INT_MAX, INT_MIN, 1e30f), 100, 80, red},
    };
    // In the turned case the offset (11, 7) lies 13.0 along an axis at 30 degrees and 0.6 beside
    // it, so it comes close to the value 13 pixels along the level axis. The last two cases, an
    // eye without axes and one at the limits of int, must leave the picture as it was.
    for (const auto& c : cases) {
        Lab lab(Flat({red[0], red[1], red[2]}, 200, 160));
        lab.task.redEyeRecoverySetting = c.eye;
        lab.Push(TASK_RED_EYE_RECOVERY);
        EXPECT_THAT(ColourAt(lab.Render(), c.x, c.y), Near(c.expected, 1)) << c.x << ", " << c.y;
    }
}

TEST(Analysis, TurnedEyesAreTheSameInBlocksAndRegions) {
    const testing::SwitchesRestored restored;
    const HostPicture picture = Noise(200, 160);
    Desk desk(Block(picture), Block(picture), Variants().front());
    for (const RedEyeRecoverySetting& eye : {EyeAt(30, 30), EyeAt(100, 80, 37)}) {
        desk[kFull].task.redEyeRecoverySetting = eye;
        desk[kFull].Push(TASK_RED_EYE_RECOVERY);
    }
    const HostPicture whole = desk.Render(kFull);
    // Both eyes must have left a mark, or the comparisons of blocks and regions would pass without
    // testing anything.
    EXPECT_NE(ColourAt(picture, 30, 30), ColourAt(whole, 30, 30));
    EXPECT_NE(ColourAt(picture, 100, 80), ColourAt(whole, 100, 80));
    // The picture in one piece serves as the reference, and from here on the work is divided. The
    // edges at column 105, row 83 and column 97 all cut through the turned eye at (100, 80), where
    // a wrong origin would show.
    desk.Choose({.workers = 3, .blocks = 7, .sideBySide = true, .imageCache = true});
    for (const MVRECT& part : {MVRECT{}, MVRECT{105, 83, 200, 160}, MVRECT{0, 0, 97, 160}})
        EXPECT_TRUE(Same(CutOut(whole, part), desk.Render(kFull, part))) << Text(part);
}

TEST(Analysis, AnEyeFollowsTheLens) {
    // A flat picture shows nothing of the lens correction itself, so any difference comes from the
    // eye.
    const HostPicture red = Flat({30000, 6000, 5000}, 400, 300);
    const auto withEye = [&](Lab& lab, int32_t x, int32_t y, int32_t radius) {
        lab.task.redEyeRecoverySetting = {x, y, radius, radius, 0, 0, 0, 0, 2 * radius, 2 * radius, 50};
        lab.Push(TASK_RED_EYE_RECOVERY);
    };
    // Large enough for the eye at either place: with their outer radii of 40 and 34 they reach
    // from column 250 to 340.
    const ROI around{240, 140, 120, 120};
    Lab lab(red), moved(red);
    SetProperty(*lab.engine, PROPERTY_ALL_CACHES, 1);
    withEye(lab, 300, 200, 20);
    // Where the distortion of 50 takes the first eye. Its offset from the centre (200, 150)
    // shrinks from (100, 50) to (84, 42), a factor of 0.84, and the radius of 20 becomes 16.8,
    // rounded to 17.
    withEye(moved, 284, 192, 17);
    const HostPicture plain = lab.Render(around);
    // Going back to 0 after 50 has to bring back the first rendering. With the caches on, a result
    // that still holds the moved eye must not be used again.
    for (const int32_t nDistortion : {50, 0}) {
        lab.task.lensCorrectSetting.nDistortion = nDistortion;
        lab.Push(TASK_LENS_CORRECT);
        EXPECT_TRUE(Same(nDistortion ? moved.Render(around) : plain, lab.Render(around)));
        TrTaskInfo kept;
        // The eye moves for the rendering alone. The record kept by the engine must still have the
        // coordinates that were pushed, since the next change of the lens starts from them.
        Check(lab.engine->Image_GetTask(1, 1, uint32_t(lab.Tasks().size() - 1), &kept));
        EXPECT_EQ(Eye(lab.task.redEyeRecoverySetting), Eye(kept.redEyeRecoverySetting));
    }
}

// ---- Asking changes nothing ----

constexpr Detection kDetections[] = {&IPixora2::Detect_AutoTone,    &IPixora2::Detect_AutoWB,
                                     &IPixora2::Detect_AutoDenoise, &IPixora2::Detect_AutoSaturation,
                                     &IPixora2::Detect_Redeye,      &IPixora2::Detect_CloneHeal};

// Clears the record, runs the single detections in turn and gathers their answers in one list, so
// that two rounds can be compared at once. `claimed` is a task ID left in the record, which must
// make no difference to the answers.
Numbers AskAll(Lab& lab, TaskID claimed = TASK_NONE) {
    TrTaskInfo& task = lab.task = {};
    task.eTaskID = claimed;
    task.redEyeDetectionSetting = {{0, 30, 20, 40, 36}};
    task.spotSetting = {.nDstX = 40, .nDstY = 30, .nRadius = 4, .nFeather = 1};
    for (const Detection detect : kDetections) lab.Detect(detect);
    Numbers all = List(task.noiseSetting.nLAmount, task.saturationSetting.nSaturation, task.spotSetting.nSrcX,
                       task.spotSetting.nSrcY, task.redEyeRecoverySetting.nDarkenLevel);
    for (const Numbers& more : {Tone(task), Light(task), Eye(task.redEyeRecoverySetting)}) Append(all, more);
    return all;
}

// Puts a full set of edits on the picture, so that a detection that disturbs any of them shows in
// the rendering.
void EditAll(Lab& lab) {
    const BrushMaskInfo mask{.nMaskID = 1};
    const BrushPointInfo dab{1, 50, 40, 15, 25, 100, 0, 0, 1};
    BaseMaskInfo brush = RecordOf(MASK_TYPE_BRUSH, mask);
    brush.pBrushPoints = &dab;
    brush.nBrushPointCount = 1;
    // The brush is handed over before the tasks, because the exposure mask pushed below refers to
    // it by its mask ID of 1.
    Check(lab.engine->Image_AddEffectInfo(1, 1, &brush));
    TrTaskInfo& task = lab.task = {};
    task.noiseSetting = {.nLAmount = 30};
    task.whiteBalanceSetting.nTemperature = 4500;
    task.sharpnessSetting = {.nAmount = 50, .fRadius = 4, .fInfoRadius = 8};
    task.vignetteSetting = {-50, 40};
    task.toneSetting.nFillLight = 30;
    task.redEyeRecoverySetting = EyeAt(70, 50);
    AddMask(task.toneMaskSetting, {MASK_TYPE_BRUSH, 1}, {.dExposure = -1});
    for (const TaskID id : {TASK_NOISE, TASK_WHITE_BALANCE, TASK_SHARPNESS, TASK_VIGNETTE, TASK_TONE,
                            TASK_EXPOSURE_MASK, TASK_RED_EYE_RECOVERY})
        lab.Push(id);
    lab.Crop({0, 10, 8, 100, 80});
}

TEST(Analysis, AskingChangesNothing) {
    Lab source(Photograph("still.jpg"));
    const HostPicture picture = source.Render({240, 120, 128, 96});
    // The same pixels once more, but with rows that lie apart, which sends this Lab through the
    // chunk calls.
    HostPicture rowsApart = Noise(128, 96, true);
    rowsApart.Paste(picture, picture.Rows().Rect());
    for (const int32_t scale : {1, 2}) {
        // EditAll() gives its crop in pixels of the full-size photograph, whereas the region of a
        // render counts pixels of the picture at hand. At scale 2 the crop of 100 by 80 is
        // therefore rendered as 50 by 40.
        const ROI crop{10 / scale, 8 / scale, 100 / scale, 80 / scale};
        Lab unasked(picture, float(scale)), chunked(rowsApart, float(scale)), lab(picture, float(scale));
        for (Lab* each : {&unasked, &chunked, &lab}) EditAll(*each);
        const HostPicture expected = unasked.Render(crop),
                          blank(crop.width, crop.height, PF_BGRA64, ROMMRGB_SPACE);

        const HostPicture output = blank;
        HistogramDist counts;
        // An output and a histogram are already waiting when the detections run. If one of them
        // worked through the user's tasks, it would fill these too early, which the checks after
        // AskAll() would notice.
        lab.Want(output);
        lab.Count(TASK_LEVEL_HISTOGRAM, counts, {});
        const TaskList tasks = lab.Tasks();
        const Numbers answers = AskAll(lab);
        // Compares the task objects themselves, so even an equal copy in place of one would be
        // noticed.
        EXPECT_EQ(tasks, lab.Tasks());
        EXPECT_TRUE(output == blank && counts.nTotal == 0);
        // The run after the questions must still deliver what the picture that was not asked
        // delivers, to the output and to the histogram.
        ASSERT_EQ(S_OK, lab.Run());
        EXPECT_TRUE(Same(expected, output));
        EXPECT_GT(counts.nTotal, 0u);
        EXPECT_EQ(answers, AskAll(lab, TASK_DETECT_SPOT));
        EXPECT_EQ(answers, AskAll(chunked));

        // A cancelled picture still has to answer questions, and answering must not lift the
        // cancel. The run below leaves out the start call of Lab::Run(), so it has to fail as long
        // as the cancel holds.
        Check(lab.engine->Image_CancelRunAllTask(1, 1));
        EXPECT_EQ(answers, AskAll(lab));
        lab.Want(output);
        EXPECT_EQ(E_FAIL, lab.engine->Image_RunAllTask(1, 1, {})) << "the cancel was taken back";

        SetProperty(*lab.engine, PROPERTY_ALL_CACHES, 1);
        for (int i = 0; i < 2; ++i) lab.Render(crop);  // the second takes the snapshot
        EXPECT_EQ(answers, AskAll(lab));
        // The picture is made inside the function whose log is captured but is needed after it,
        // hence the optional.
        std::optional<HostPicture> rendered;
        const std::string log = LogOf([&] { rendered = lab.Render(crop); });
        const HostPicture& again = *rendered;
        // The log shows that the render began from the snapshot and did not run the red-eye step
        // again. Had the questions thrown the snapshot away, the picture would be right but the
        // work would be done twice.
        EXPECT_THAT(log, ::testing::HasSubstr("[m_fnGetStartIndexFromGroup]"));
        EXPECT_THAT(log, ::testing::Not(::testing::HasSubstr("CSetRedeyeRecovery")));
        EXPECT_TRUE(Same(expected, again));
    }
}

// Pushing the ID of a detection has to succeed, as Lab::Push() checks the result, and yet no task
// may come of it: the picture is rendered unchanged and the list is empty.
TEST(Analysis, APushedDetectionIsPassedOver) {
    Lab lab(Noise(40, 30));
    lab.task.redEyeDetectionSetting = {{0, 5, 5, 20, 20}};
    lab.task.spotSetting = {.nDstX = 20, .nDstY = 15, .nRadius = 3};
    for (const TaskID id :
         {TASK_DETECT_AUTO_TONE, TASK_DETECT_AUTO_WHITE_BALANCE, TASK_DETECT_RED_EYE, TASK_DETECT_SPOT})
        lab.Push(id);
    EXPECT_TRUE(Same(lab.picture, lab.Render()));
    EXPECT_TRUE(lab.Tasks().empty());
}

TEST(Analysis, ToneWithoutMemoryAnswersSoAndKeepsNoPages) {
    Lab lab(Ramp(500, 12000));
    const Numbers expected = Tone(lab.Detect(&IPixora2::Detect_AutoTone));
    // Counted after a first detection that succeeded, so pages that stay in use from then on do
    // not look like a leak.
    const size_t nPages = platform::PagesInUse();
    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        lab.task.toneSetting = {};
        const HRESULT hr = refusal.During([&] { return lab.Try(&IPixora2::Detect_AutoTone); });
        // Either the call fails and the tone is still the cleared one, which Numbers(5) stands for
        // with its five zeros, or it succeeds with the full answer. A half-written tone fits
        // neither.
        EXPECT_EQ(FAILED(hr) ? Numbers(5) : expected, Tone(lab.task));
        EXPECT_LE(platform::PagesInUse(), nPages);
    });
}

// ---- Histograms ----

using Counts = std::vector<std::vector<uint32_t>>;  // red, green, blue, the largest

// Brings the four arrays of 256 counts into the shape of PlainCount(). The one named for luminance
// is compared with the count of the largest channel.
Counts CountsOf(const HistogramDist& dist) {
    Counts counts;
    for (const uint32_t* channel : {dist.nRed, dist.nGreen, dist.nBlue, dist.nLuminance})
        counts.emplace_back(channel, channel + 256);
    return counts;
}

// The slow reference count. It expects 16-bit samples, as dividing by 256 sorts them into the 256
// steps: 40000 goes to step 156 and 65535 to step 255. An empty rectangle means the whole picture.
Counts PlainCount(const HostPicture& picture, MVRECT rect = {}, bool bMerge = false) {
    if (rect.IsEmpty()) rect = picture.Rows().Rect();
    Counts counts(4, std::vector<uint32_t>(256));
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        for (int32_t x = rect.left; x < rect.right; ++x) {
            Numbers colour = ColourAt(picture, x, y);
            colour.push_back(std::ranges::max(colour));
            for (size_t c = 0; c < 4; ++c) ++counts[c][size_t(colour[c] / 256)];
        }
    }
    // When merging, red, green and blue each get the highest of their three counts in a step. The
    // count of the largest channel stays as it was.
    for (size_t i = 0; bMerge && i < 256; ++i)
        counts[0][i] = counts[1][i] = counts[2][i] = std::max({counts[0][i], counts[1][i], counts[2][i]});
    return counts;
}

TEST(Analysis, HistogramsCountThePictureAtTheirPlace) {
    // Each histogram stands in front of the edit of its row.
    constexpr std::pair<TaskID, TaskID> kSteps[] = {{TASK_LEVEL_HISTOGRAM, TASK_LEVEL},
                                                    {TASK_LEVEL_RGB_HISTOGRAM, TASK_LEVEL_RGB},
                                                    {TASK_TONE_CURVE_HISTOGRAM, TASK_TONE_CURVE_RGB},
                                                    {TASK_TONE_CURVE_RGB_HISTOGRAM, TASK_SHARPNESS},
                                                    {TASK_HISTOGRAM, TASK_NONE}};
    // A region without a crop, a straight crop in full and in part, and the same two for a crop
    // turned by -9 degrees, where the region has to carry the angle as well.
    const struct {
        CropRegion crop;
        ROI region;
    } cases[] = {{{}, {30, 20, 60, 50}},
                 {{0, 20, 10, 90, 70}, {}},
                 {{0, 20, 10, 90, 70}, {30, 20, 60, 50}},
                 {{-9, 30, 8, 70, 60}, {}},
                 {{-9, 30, 8, 70, 60}, {30, 8, 40, 30, -9}}};
    for (const auto& [crop, region] : cases) {
        SCOPED_TRACE(::testing::Message() << "crop " << crop.nWidth << ", region " << region.width);
        const ROI result =
            region.width ? region : ROI{crop.nLeft, crop.nTop, crop.nWidth, crop.nHeight, crop.fAngle};
        // Without a crop the histogram keeps to its rectangle, measured from the corner of the
        // rendered region: 5, 3, 40, 30 covers columns 5 to 44 and rows 3 to 32. Behind a crop
        // that rectangle is expected to have no effect, and the whole result is counted.
        const MVRECT counted = crop.nWidth ? MVRECT{} : MVRECT{5, 3, 45, 33};
        Lab lab(Noise(128, 96));
        SetProperty(*lab.engine, PROPERTY_ALL_CACHES, 1);
        const LevelPivots pivots{{20, 128, 230}, {0, 150, 255}};
        lab.task.levelSetting = {3, {pivots, pivots, pivots}};
        lab.task.levelRGBSetting = {3, pivots};
        lab.task.toneCurveRGBSetting = {.nLights = -40};
        lab.task.sharpnessSetting = {.nAmount = 60, .fRadius = 5, .fInfoRadius = 8};
        if (crop.nWidth) lab.Crop(crop);
        std::vector<Counts> expected;
        // Builds the reference step by step. Rendering before each edit is pushed shows the
        // picture just as the histogram in front of that edit should see it.
        for (const auto& [histogram, edit] : kSteps) {
            expected.push_back(
                PlainCount(lab.Render(result), counted, histogram == TASK_TONE_CURVE_HISTOGRAM));
            if (edit != TASK_NONE) lab.Push(edit);
        }
        const HostPicture picture = lab.Render(result);
        // The second round repeats the first with the caches filled, and the third leaves out the
        // output, as histograms have to be counted without one too.
        for (const bool bOutput : {true, true, false}) {
            HistogramDist dists[5];
            // The histograms are pushed after all the edits and must still count the picture in
            // front of theirs. Their place follows from the kind of task, not from the order of
            // the pushes.
            for (size_t i = 0; i < 5; ++i) lab.Count(kSteps[i].first, dists[i], {0, 5, 3, 40, 30});
            const HostPicture output(result.width, result.height, PF_BGRA64, ROMMRGB_SPACE);
            if (bOutput) lab.Want(output);
            ASSERT_EQ(S_OK, lab.Run(region));
            EXPECT_TRUE(!bOutput || Same(picture, output));
            for (size_t i = 0; i < 5; ++i)
                EXPECT_EQ(expected[i], CountsOf(dists[i])) << "task " << kSteps[i].first;
            // The total is the area of the whole result even where fewer pixels are counted: in
            // the first case it is 60 * 50 = 3000, while the rectangle holds 1200.
            EXPECT_EQ(uint32_t(result.width * result.height), dists[4].nTotal);
        }
    }
}

TEST(Analysis, AHistogramBehindACropCountsAnOutputOfThreeSamples) {
    Lab lab(Noise(64, 48));
    const ROI crop{8, 6, 41, 30};
    lab.Crop({0, crop.x, crop.y, crop.width, crop.height});
    // Rendered before the histogram is pushed, to show that counting leaves the output of three
    // samples a pixel as it was.
    const HostPicture expected = lab.Render(crop, PF_BGR24);
    HistogramDist dist;
    lab.Count(TASK_HISTOGRAM, dist, {});
    EXPECT_TRUE(expected == lab.Render(crop, PF_BGR24));
    // The reference takes the 8-bit output as a new picture and renders it into the working space
    // before counting. The histogram thus describes the output after its rounding to 8 bits, but
    // on the scale of the working space.
    EXPECT_EQ(PlainCount(Lab(lab.Render(crop, PF_BGRA32)).Render()), CountsOf(dist));
}

// ---- Pixels ----

TEST(Analysis, MapsAnswerBesideARender) {
    // The left half is orange and the right half grey, so that one picture offers a pixel with a
    // hue and one without.
    Lab lab(Painted(
        64, 64, [](int32_t x, int32_t) { return x < 32 ? Rgb{30000, 25000, 10000} : Rgb{900, 900, 900}; }));
    const auto render = [&] {
        for (const TaskID id : {TASK_HSL_TAT_MAP, TASK_TONE_CURVE_TAT_MAP}) lab.Push(id);
        lab.Render();
    };
    // The maps come into being with a render, so one has to finish before the first question, or
    // the early queries would fail.
    render();
    // Declared after `lab`, so the thread is joined before the engine and the record go away.
    // While it runs, it alone uses lab.task, and the queries below write to records of their own.
    const std::jthread renders([&] {
        for (int i = 0; i < 20; ++i) render();
    });
    for (int i = 0; i < 20; ++i) {
        PixelInfo pixel;
        TrTaskInfo picked;
        EXPECT_EQ(S_OK, lab.engine->Query_TATMapInfo(1, 1, 31, 63, &pixel));
        // The hue is in hundredths of a degree: 60 * (25000 - 10000) / (30000 - 10000) = 45
        // degrees. The other two run up to 32640: 20000 / 30000 of it is 21760, and 30000 / 65535
        // of it is 14942.
        EXPECT_THAT(pixel.HSV, ElementsAre(4500, 21760, 14942));
        EXPECT_THAT(List(pixel.hueColor1, pixel.hueColor2, pixel.dWeight1, pixel.dWeight2),
                    Near({1, 2, 0.4, 0.6}, 1e-9));
        EXPECT_EQ(S_OK, lab.engine->Query_ToneCurveTATMapInfo(1, 1, 0, 0, &pixel));
        EXPECT_DOUBLE_EQ(25000 / 65535.0, pixel.dToneWeight[0]);
        // Column 32 is the first grey one. It has no hue, so both colour indices are -1 and their
        // weights are 0.
        EXPECT_EQ(S_OK, lab.engine->Query_TATMapInfo(1, 1, 32, 0, &pixel));
        EXPECT_EQ(List(-1, -1, 0, 0), List(pixel.hueColor1, pixel.hueColor2, pixel.dWeight1, pixel.dWeight2));
        EXPECT_EQ(E_FAIL, lab.engine->Query_TATMapInfo(1, 1, INT_MAX, INT_MAX, &pixel));
        EXPECT_EQ(S_OK, lab.engine->Query_ColorTemperature(1, 1, 32, 0, &picked));
    }
}

TEST(Analysis, DescribesAPixel) {
    Lab lab(Flat({200, 120, 40}, 4, 4, 8));
    const BufferData narrow = Block(lab.picture);
    // With both flags set, hue and saturation are computed from the working-space values and not
    // from the samples: 60 * (27873 - 12316) / (37719 - 12316) gives 36.74 degrees. With bCalcHSV
    // alone, as further down, the samples count, and 200, 120, 40 gives 30 degrees.
    PixelInfo pixel{.bCalcROMMRGB = 1, .bCalcHSV = 1};
    EXPECT_EQ(S_OK, lab.engine->GetPixelInfo(&narrow, 3, 3, &pixel));
    EXPECT_THAT(pixel.RGB, ElementsAre(200, 120, 40));
    EXPECT_THAT(pixel.ROMMRGB, ElementsAre(37719, 27873, 12316));
    EXPECT_THAT(pixel.HSV, ElementsAre(3674, 21982, 18786));
    pixel = {.bCalcHSV = 1};
    EXPECT_EQ(S_OK, lab.engine->GetPixelInfo(&narrow, 0, 0, &pixel));
    EXPECT_THAT(pixel.HSV, ElementsAre(3000, 26112, 25600));

    HostPicture rowsApart = Noise(4, 4, true);
    // Multiplying by 257 stretches 255 to 65535 exactly. The colour is the same one at 16 bits, so
    // the same HSV has to come out.
    rowsApart.Paste(Flat({200 * 257, 120 * 257, 40 * 257}), {0, 0, 4, 4});
    const BufferDataChunk wide = Chunks(rowsApart);
    pixel = {.bCalcHSV = 1};
    EXPECT_EQ(S_OK, lab.engine->GetPixelInfoChunk(&wide, 1, 2, &pixel));
    EXPECT_THAT(pixel.HSV, ElementsAre(3000, 26112, 25600));
    pixel = {.bCalcROMMRGB = 1};
    EXPECT_EQ(S_OK, lab.engine->GetPixelInfoChunk(&wide, 1, 2, &pixel));
    // A 16-bit sample just goes through the power curve: 120 / 255 = 0.471 becomes 0.658, or about
    // 43100 of 65535. The 8-bit path above gives 27873 for the same green, as it converts the
    // colour as well.
    EXPECT_NEAR(65535 * std::pow(120 / 255.0, 1 / 1.8), pixel.ROMMRGB[1], 0.5);
}

TEST(Analysis, ProposesTheSourceOfASpot) {
    const HostPicture picture = Noise(160, 120);
    const std::pair<CropRegion, MVRECT> cases[] = {{{}, {47, 27, 113, 93}},
                                                   {{0, 70, 20, 80, 48}, {70, 27, 113, 68}},
                                                   {{-9, 70, 20, 60, 48}, {47, 27, 113, 93}}};
    // The search covers 33 pixels on each side of the spot at (80, 60), hence 47 to 113 and 27 to
    // 93. A straight crop clips it: one that begins at column 70 and ends at row 68 leaves 70 to
    // 113 and 27 to 68. A turned crop does not.
    for (const auto& [crop, searched] : cases) {
        Lab lab(picture);
        OwnedPixelBuffer pixels;
        // The expected source is found by a direct search in the cut-out, rendered before any edit
        // is made. The coordinates are shifted by the corner of the cut-out on the way in, as in
        // 80 - 47 = 33, and back again for the comparison.
        Check(
            CBufferControl::m_fnPreProcessInputBufferROI(lab.Render({}, PF_BGRA32).Rows(), pixels, searched));
        CSpotRemoveSetting expected;
        expected.ReadRecord(
            {.nDstX = 80 - searched.left, .nDstY = 60 - searched.top, .nRadius = 6, .nFeather = 2});
        Check(DetectSpot(pixels, expected));

        if (crop.nWidth) lab.Crop(crop);
        // Three stops more light would blow out much of the noise. As the reference was made
        // without them, the detection has to search the picture before the tone.
        lab.task.toneSetting.dExposure = 3;
        lab.Push(TASK_TONE);
        lab.task.spotSetting = {.nDstX = 80, .nDstY = 60, .nRadius = 6, .nFeather = 2};
        const SpotSetting& spot = lab.Detect(&IPixora2::Detect_CloneHeal).spotSetting;
        EXPECT_EQ(List(expected.nSrcX + searched.left, expected.nSrcY + searched.top, 80, 60),
                  List(spot.nSrcX, spot.nSrcY, spot.nDstX, spot.nDstY));
        // A source on top of its own target would be no source at all.
        EXPECT_NE(List(80, 60), List(spot.nSrcX, spot.nSrcY));
    }
}

// ---- The warning ----

// Paints a rectangle of `in` into `out` at (x, y), as slowly as it is told.
HostPicture Warned(const HostPicture& in, const MVRECT& rect, HostPicture out, int32_t x, int32_t y,
                   const OvUdExpsrSetting& setting) {
    // `out` came in by value, so the changes stay in a copy and the caller can use the same
    // picture for several expectations.
    const bool bWideIn = in.Rows().nColorDepth == 16, bWideOut = out.Rows().nColorDepth == 16;
    for (int32_t v = 0; v < rect.Height(); ++v) {
        const uint8_t* const from = in.Rows().Sub(rect).Row(v);
        // The one-pixel rectangle merely serves to find the address of the corner. Row(v) then
        // steps down from there through the rows of the picture.
        uint8_t* const to = out.Rows().Sub({x, y, x + 1, y + 1}).Row(v);
        for (int32_t i = 0; i < 4 * rect.Width(); ++i) {
            const Numbers colour = ColourAt(in, rect.left + i / 4, rect.top + v);
            const double luma = (30 * colour[0] + 59 * colour[1] + 11 * colour[2]) / 100;
            int32_t value = bWideIn ? reinterpret_cast<const uint16_t*>(from)[i] : from[i];
            // A pixel right at a threshold is painted too. The luma is that of the whole pixel,
            // taken from the input, so its three colours change together and the alpha keeps its
            // value. The test for the lower threshold comes second and wins if both apply.
            if (i % 4 != 3 && luma >= setting.nOverThreshold) value = setting.nOverColor[2 - i % 4];
            if (i % 4 != 3 && luma <= setting.nUnderThreshold) value = setting.nUnderColor[2 - i % 4];
            // From 16 to 8 bits the low byte is dropped, for the warning colours as well: 250 *
            // 257 = 64250 becomes 250. From 8 to 16 bits the value is kept and not stretched, so
            // 200 stays 200.
            bWideOut ? reinterpret_cast<uint16_t*>(to)[i] = uint16_t(value)
                     : to[i] = uint8_t(bWideIn ? value >> 8 : value);
        }
    }
    return out;
}

TEST(Analysis, WarnsAsANaiveLoopDoes) {
    const Lab lab(Flat({}));
    IPixora2& engine = *lab.engine;
    // 37 columns do not divide by 4, 8 or 16, so code that takes several pixels at a time is left
    // with a remainder. `part` and `shifted` are both 27 by 13.
    const MVRECT all{0, 0, 37, 21}, part{3, 2, 30, 15}, shifted{7, 5, 34, 18};
    // The plain loop is the same for every instruction set, so each of them has to produce the
    // same bytes.
    for (const InstructionSet set : testing::AvailableInstructionSets()) {
        testing::UseInstructionSet(set);
        for (const auto& [from, to] : {std::pair(PF_BGRA32, PF_BGRA32),
                                       {PF_BGRA64, PF_BGRA64},
                                       {PF_BGRA64, PF_BGRA32},
                                       {PF_BGRA32, PF_BGRA64}}) {
            // Brings the thresholds and colours to the depth of the input: 170 becomes 43690 at 16
            // bits.
            const int32_t step = from == PF_BGRA64 ? 257 : 1;
            const OvUdExpsrSetting setting{
                170 * step, 80 * step, {250 * step, 2, 3}, {-1, -1}, {4, 5, 240 * step}};
            const HostPicture in(37, 21, from, SRGB_SPACE, false, 1), blank(37, 21, to, SRGB_SPACE);
            // Runs one of the two block calls into a fresh copy and returns it. In place, source
            // and result are the same copy, so `in` is left for the next comparison.
            const auto after = [&](auto method, const MVRECT& inRegion, const MVRECT& outRegion,
                                   bool bInPlace = false) {
                const HostPicture out = bInPlace ? in : blank;
                const BufferData source = Block(bInPlace ? out : in, inRegion),
                                 result = Block(out, outRegion);
                EXPECT_EQ(S_OK, (engine.*method)(&source, &result, &setting));
                return out;
            };
            const HostPicture whole = Warned(in, all, blank, 0, 0, setting);
            // No luma reaches INT_MAX or falls to -1, so nothing is painted and what remains is
            // the plain conversion between the formats.
            const HostPicture copy = Warned(in, all, blank, 0, 0, {INT_MAX, -1});
            EXPECT_TRUE(whole == after(&IPixora2::GetOvUdExpsrImage, {}, all));
            EXPECT_TRUE(Warned(in, part, blank, 7, 5, setting) ==
                        after(&IPixora2::GetOvUdExpsrImage, part, shifted));
            EXPECT_TRUE(Warned(in, part, in, 7, 5, setting) ==
                        after(&IPixora2::GetOvUdExpsrImage, part, shifted, true));
            // This call writes the whole picture and warns inside the part alone, so the
            // expectation starts from the converted copy. GetOvUdExpsrImage writes nothing outside
            // its region, and the expectations above start from the blank picture or, in place,
            // from the input.
            EXPECT_TRUE(Warned(in, part, copy, 3, 2, setting) == after(&IPixora2::OvUdExpsrImage, part, {}));
            const HostPicture inPlace = Warned(in, part, in, 3, 2, setting);
            EXPECT_TRUE(inPlace == after(&IPixora2::OvUdExpsrImage, part, {}, true));

            const HostPicture inApart(37, 21, from, SRGB_SPACE, true, 1),
                outApart(37, 21, to, SRGB_SPACE, true);
            const BufferDataChunk source = Chunks(inApart), result = Chunks(outApart);
            EXPECT_EQ(S_OK, engine.GetOvUdExpsrImageChunk(&source, &result, &setting));
            EXPECT_TRUE(whole == outApart);

            SetProperty(engine, PROPERTY_IN_PLACE_EFFECT, 1);
            // Both are made before the call, because with the property on the call may paint into
            // `in` itself: a 16-bit input carries the warning afterwards, while an 8-bit one stays
            // as it was.
            const HostPicture before = in, expected = Warned(in, part, copy, 3, 2, setting);
            EXPECT_TRUE(expected == after(&IPixora2::OvUdExpsrImage, part, {}));
            EXPECT_TRUE(in == (from == PF_BGRA64 ? inPlace : before));
            // Off again, or the next pair of formats would begin with the property set.
            SetProperty(engine, PROPERTY_IN_PLACE_EFFECT, 0);
        }
    }
}

TEST(Analysis, WarnsOfEveryGreyAtAThreshold) {
    const Lab lab(Flat({}));
    for (const int32_t white : {255, 65535}) {
        const HostPicture in = Flat({}, 1, 1, white == 255 ? 8 : 16), out = in;
        const BufferData source = Block(in), result = Block(out);
        // Rewrites the colour of the single pixel and asks again, which keeps the full run through
        // 16 bits quick. The alpha is left alone.
        const auto warned = [&](int32_t grey, int32_t over, int32_t under) {
            // The casts to void give both arms one type, since std::fill_n returns pointers of
            // different types here.
            white == 255 ? void(std::fill_n(source.pBuffer, 3, grey))
                         : void(std::fill_n(reinterpret_cast<uint16_t*>(source.pBuffer), 3, grey));
            const OvUdExpsrSetting setting{over, under, {1, 2, 3}, {}, {4, 5, 6}};
            Check(lab.engine->GetOvUdExpsrImage(&source, &result, &setting));
            return ColourAt(out, 0, 0);
        };
        // The weights of the luma add up to 100, so the luma of a grey has to be that grey
        // exactly. One rounded down would miss the upper threshold, and one rounded up the lower.
        for (int32_t grey = 1; grey < white; ++grey) {
            ASSERT_EQ(List(1, 2, 3), warned(grey, grey, 0)) << grey;
            ASSERT_EQ(List(4, 5, 6), warned(grey, white, grey)) << grey;
        }
        // With both thresholds at 99 the grey 99 is not painted, but white is, since the pair then
        // counts as the two ends of the range.
        EXPECT_EQ(List(99, 99, 99), warned(99, 99, 99)) << "equal thresholds stand for black and white";
        EXPECT_EQ(List(1, 2, 3), warned(white, 99, 99));
    }
}

// ---- Times and versions ----

TEST(Analysis, ADetectionLeavesOneRecordOfItsKind) {
    Lab lab(Ramp(0, 40000));
    uint32_t count = 77;
    // With the property off there is nothing to report, and the count has to keep its 77.
    EXPECT_EQ(S_FALSE, lab.engine->Query_PerformanceInfo(1, 1, &count, nullptr));
    EXPECT_EQ(77u, count);
    SetProperty(*lab.engine, PROPERTY_PERFORMANCE, 1);
    const auto detections = [&] {
        // The assignment sets the room offered to the engine and the size of the vector in one go.
        // The call then replaces the count with the number of records it wrote.
        std::vector<PerformanceRecord> records(count = 500);
        EXPECT_EQ(S_OK, lab.engine->Query_PerformanceInfo(1, 1, &count, records.data()));
        std::vector<std::string> names;
        for (uint32_t i = 0; i < count; ++i) {
            if (records[i].nCategory == PERFORMANCE_DETECTION) names.push_back(records[i].name);
        }
        return names;
    };
    std::vector<std::string> expected = detections();  // the records outlive the engines of other tests
    lab.Detect(&IPixora2::Detect_AutoWB);
    lab.Detect(&IPixora2::Detect_AutoSettings);
    // The cleared record has no rectangle to search, so this detection is refused, and a refused
    // one leaves no record.
    EXPECT_EQ(E_INVALIDARG, lab.Try(&IPixora2::Detect_Redeye));
    // The combined detection counts as one, although it proposes several settings.
    Append(expected, {"Detect Auto WB", "Detect Auto Settings"});
    EXPECT_EQ(expected, detections());

    PerformanceRecord two[2];
    // There is room for two records but one is announced, so the second has to stay empty.
    EXPECT_EQ(S_OK, lab.engine->Query_PerformanceInfo(1, 1, &(count = 1), two));
    EXPECT_TRUE(count == 1 && two[0].name[0] && !two[1].name[0]);
    SetProperty(*lab.engine, PROPERTY_PERFORMANCE, 0);
}

TEST(Analysis, ComparesEffectVersions) {
    const Lab lab(Flat({}));
    const struct {
        int32_t ids[2], versions[2], newIds[2], newVersions[2], count, newCount;
        HRESULT expected;
    } cases[] = {
        {{}, {}, {}, {}, 0, 0, S_OK},
        {{1, 2}, {3, 3}, {1, 2}, {3, 3}, 1, 2, S_FALSE},
        {{1, 2}, {3, 7}, {1, 2}, {4, 7}, 2, 2, S_OK},
        {{1, 2}, {7, 8}, {1, 2}, {7, 9}, 2, 2, S_FALSE},
        {{4}, {3}, {5}, {3}, 1, 1, S_FALSE},
        {{1, 2}, {3, 8}, {2, 1}, {8, 4}, 2, 2, S_OK},
        {{1, 2}, {3, 6}, {2, 1}, {7, 3}, 2, 2, S_FALSE},
    };
    // The entries are matched by ID and not by position, as the swapped rows show. Going from
    // version 3 to 4 still counts as the same effect, going from 6 to 7 or from 8 to 9 does not,
    // and a different ID or number of entries gives S_FALSE.
    for (const auto& c : cases) {
        EXPECT_EQ(c.expected, lab.engine->CompareEffectVersion(c.ids, c.versions, c.count, c.newIds,
                                                               c.newVersions, c.newCount))
            << &c - cases;
        // Without a list of versions the answer is S_FALSE even where there is nothing to compare,
        // as in the first row.
        EXPECT_EQ(S_FALSE, lab.engine->CompareEffectVersion(c.ids, c.versions, c.count, c.newIds, nullptr,
                                                            c.newCount));
    }
}

// ---- Bad input ----

// No call of these tests may write anything.
class BadAnalysis : public ::testing::Test {
protected:
    using Change = std::function<void(TrTaskInfo&)>;

    // Runs after each test and looks at the places the calls could have written to. They were
    // filled beforehand with values such as -7 and 7, so that even a stray zero shows.
    void TearDown() override {
        EXPECT_TRUE(output == blank);
        EXPECT_EQ(List(-7, 7, 7, 0),
                  List(eye.nCx, pixel.RGB[0], pixel.ROMMRGB[0], picked.whiteBalanceSetting.nTemperature));
    }

    // The calls stand in braces, which are evaluated from left to right, so those that change the
    // tasks of the picture run in the order they are written.
    static void ExpectAll(HRESULT expected, const std::vector<HRESULT>& answers) {
        EXPECT_THAT(answers, ::testing::Each(expected));
    }

    // Keeps the bytes of the record and not a copy of the struct, so the comparison covers all of
    // it, padding included. A refused detection must leave the record exactly as it was.
    HRESULT Detect(Detection method, const Change& change, int32_t image = 1, int32_t buffer = 1) {
        change(lab.task = {});
        std::vector<uint8_t> before(sizeof lab.task);
        std::memcpy(before.data(), &lab.task, before.size());
        const HRESULT hr = (e.*method)(image, buffer, &lab.task);
        EXPECT_EQ(0, std::memcmp(before.data(), &lab.task, before.size()));
        return hr;
    }
    HRESULT DetectIn(Detection method, int32_t image, int32_t buffer) {
        const auto asIs = [](TrTaskInfo&) {};
        return Detect(method, asIs, image, buffer);
    }
    HRESULT FindEye(CropRegion region) {
        return Detect(&IPixora2::Detect_Redeye, [&](auto& t) { t.redEyeDetectionSetting = {region}; });
    }
    HRESULT FindSource(SpotSetting spot) {
        return Detect(&IPixora2::Detect_CloneHeal, [&](auto& t) { t.spotSetting = spot; });
    }
    HRESULT Render(TaskID id, const Change& change) {
        // Drops the refused task of the call before, which would otherwise make this run fail for
        // the wrong reason.
        Check(e.Image_ClearTask(1, 1));
        change(lab.task = {});
        // The push itself has to succeed, as Lab::Push() checks it. The bad setting is reported by
        // the run.
        lab.Push(id);
        lab.Want(output);
        return lab.Run();
    }
    // `dist` is a copy that lives until the run is over, so the pointer in the record stays valid.
    HRESULT Count(TaskID id, HistogramDist dist, CropRegion region) {
        return Render(id, [&](auto& t) { t.histogramSetting = {&dist, region}; });
    }
    // Takes a plain function pointer, so the lambdas passed to it cannot capture anything.
    static BufferData With(BufferData buffer, void (*change)(BufferData&)) {
        change(buffer);
        return buffer;
    }

    // The order matters here: `e` needs the engine of `lab`, and `in` and `out` point into the
    // pictures declared before them.
    Lab lab{Noise(40, 30)};
    IPixora2& e = *lab.engine;
    const HostPicture blank{40, 30, PF_BGRA64, ROMMRGB_SPACE}, output = blank;
    const BufferData in = Block(lab.picture), out = Block(output);
    const OvUdExpsrSetting warning{60000, 9};
    // In `far` the left edge and the width are both INT_MAX, so their sum does not fit into 32
    // bits. It has to be refused without that addition overflowing.
    const CropRegion box{0, 5, 5, 20, 20}, far{0, INT_MAX, 5, INT_MAX, 20};
    RedEyeRecoverySetting eye{.nCx = -7};
    PixelInfo pixel{.RGB = {7}, .ROMMRGB = {7}};
    TrTaskInfo picked;
};

TEST_F(BadAnalysis, RefusesNullPointers) {
    // The picture and the buffer exist, so the missing record is the one thing wrong.
    for (const Detection method : kDetections) EXPECT_EQ(E_POINTER, (e.*method)(1, 1, nullptr));
    ExpectAll(E_POINTER, {
                             e.Detect_AutoSettings(1, 1, nullptr),
                             e.Query_ColorTemperature(1, 1, 0, 0, nullptr),
                             e.Query_TATMapInfo(1, 1, 0, 0, nullptr),
                             e.GetPixelInfo(&in, 0, 0, nullptr),
                             e.GetPixelInfoChunk(nullptr, 0, 0, &pixel),
                             e.RedEyeDetection(&in, nullptr, &eye),
                             e.RedEyeDetection(&in, &box, nullptr),
                             e.OvUdExpsrImage(&in, &out, nullptr),
                             e.GetOvUdExpsrImageChunk(nullptr, nullptr, &warning),
                         });
}

TEST_F(BadAnalysis, RefusesInvalidArguments) {
    // Each of these is off by the least amount: the region ends at column 41 of 40, the result is
    // one row short, and 65536 is one more than a 16-bit sample can hold.
    const BufferData outside = Block(output, {1, 0, 41, 30});
    const BufferData small = With(out, [](auto& b) { b.nHeight = 29; });
    const BufferData unbounded =
        With(in, [](auto& b) { b.eColorSpace = SRGB64_SPACE, b.nChannelBoundary = 65536; });
    const OvUdExpsrSetting glaring{60000, 9, {0, 65536, 0}};
    const CropRegion empty{0, 5, 5, 0, 20}, noAngle{NAN, 5, 5, 20, 20};
    // Neither picture 2 nor buffer 2 was registered.
    for (const Detection method : kDetections)
        ExpectAll(E_INVALIDARG, {DetectIn(method, 2, 1), DetectIn(method, 1, 2)});
    // Most of these lie just past a limit: the search from column 22 ends at 42 in a picture of
    // 40, the pixel at column 40 is the first one outside, a darkening of 101 exceeds 100, and the
    // upper limit of 256 exceeds the last step, 255.
    ExpectAll(
        E_INVALIDARG,
        {
            DetectIn(&IPixora2::Detect_AutoSettings, 1, 2),
            e.Query_ToneCurveTATMapInfo(2, 1, 0, 0, &pixel),
            Detect(&IPixora2::Detect_AutoDenoise, [](auto& t) { t.eEffectVersion = 4; }),
            Detect(&IPixora2::Detect_AutoSaturation, [](auto& t) { t.eEffectVersion = 7; }),
            FindEye({}),
            FindEye(noAngle),
            FindEye({0, 22, 5, 20, 20}),
            FindEye(far),
            e.RedEyeDetection(&in, &empty, &eye),
            e.RedEyeDetection(&in, &noAngle, &eye),
            FindSource({.nDstX = INT_MIN, .nDstY = 9, .nRadius = 3}),
            e.Query_ColorTemperature(1, 1, 40, 0, &picked),
            Render(TASK_RED_EYE_RECOVERY, [](auto& t) { t.redEyeRecoverySetting = EyeAt(9, 9, 0, 101); }),
            Render(TASK_RED_EYE_RECOVERY, [](auto& t) { t.redEyeRecoverySetting = {.nMinor = 1}; }),
            Count(TASK_HISTOGRAM, {.nUpperLimit = 256}, box),
            e.GetOvUdExpsrImage(&in, &out, &glaring),
            e.GetOvUdExpsrImage(&in, &small, &warning),
            e.OvUdExpsrImage(&in, &small, &warning),
            e.GetOvUdExpsrImage(&in, &outside, &warning),
            e.OvUdExpsrImage(&unbounded, &out, &warning),
            e.GetPixelInfo(&unbounded, 0, 0, &pixel),
            e.RedEyeDetection(&unbounded, &box, &eye),
        });
}

TEST_F(BadAnalysis, FailsOutsideThePictureAndOnOtherFormats) {
    const BufferData three = With(in, [](auto& b) { b.ePixelFormat = PF_BGR48; });
    const BufferData grey = With(in, [](auto& b) { b.ePixelFormat = PF_GRAY8; });
    // Ends one column past the picture. RedEyeDetection answers this with E_FAIL, while
    // Detect_Redeye refuses a region that sticks out with E_INVALIDARG.
    const CropRegion beyond{0, 21, 5, 20, 20};
    // The two map queries at the end fail for another reason: no map has been rendered for this
    // picture yet.
    ExpectAll(E_FAIL, {
                          e.RedEyeDetection(&in, &beyond, &eye),
                          e.RedEyeDetection(&in, &far, &eye),
                          Count(TASK_LEVEL_HISTOGRAM, {}, {0, 22, 5, 20, 20}),
                          FindSource({.nDstX = 9, .nDstY = 9}),
                          e.RedEyeDetection(&grey, &box, &eye),
                          e.GetOvUdExpsrImage(&three, &out, &warning),
                          e.GetPixelInfo(&three, 0, 0, &pixel),
                          e.GetPixelInfo(&in, 0, 30, &pixel),
                          e.Query_TATMapInfo(1, 1, 0, 0, &pixel),
                          e.Query_ToneCurveTATMapInfo(1, 1, 0, 0, &pixel),
                      });
}

}  // namespace
}  // namespace pixora::host
