// The engine looks at the picture: it proposes edits, and answers questions about its pixels.
#include <algorithm>
#include <cmath>

#include "example.h"

namespace pixora::host {
namespace {

// Detections answer in pixels of the buffer, and a push takes those of the photo.
void ToPhoto(const Editor& e, std::initializer_list<int32_t*> lengths) {
    for (int32_t* length : lengths)
        *length = int32_t(std::lround(1.0 * *length * e.Width() / e.Pixels().nWidth));
}

void AnswerTone(Editor& e) {
    const ToneSetting& tone = e.task.toneSetting;
    e.Answer("exposure", tone.dExposure);
    e.Answer("light, whites, blacks, contrast", tone.nFillLight, tone.nWhitePoint, tone.nBlackPoint,
             tone.nContrast);
}

void AnswerLight(Editor& e) {
    e.Answer("kelvin, tint", e.task.whiteBalanceSetting.nTemperature, e.task.whiteBalanceSetting.nTint);
}

void AutoTone(Editor& e) {
    e.Call(&IPixora2::Detect_AutoTone, &e.task);
    AnswerTone(e);
    e.Push(TASK_TONE);
}

void AutoWhiteBalance(Editor& e) {
    e.Call(&IPixora2::Detect_AutoWB, &e.task);
    AnswerLight(e);
    e.Push(TASK_WHITE_BALANCE);
}

void AutoSaturation(Editor& e) {
    e.Call(&IPixora2::Detect_AutoSaturation, &e.task);
    e.Answer("saturation", e.task.saturationSetting.nSaturation);
    e.Push(TASK_SATURATION);
}

// It pushes white balance and tone by itself.
void AutoSettings(Editor& e) {
    e.Call(&IPixora2::Detect_AutoSettings, &e.task);
    AnswerLight(e);
    AnswerTone(e);
    e.Push(TASK_SATURATION);
    e.Push(TASK_NOISE);
}

// The user clicks on something that should be grey.
void Dropper(Editor& e) {
    e.Call(&IPixora2::Query_ColorTemperature, e.BufferX(.6), e.BufferY(.1), &e.task);
    AnswerLight(e);
    e.Push(TASK_WHITE_BALANCE);
}

constexpr Place kEyes[] = {{.397, .196}, {.4815, .2015}};

void PaintRedEyes(Picture& picture) {
    for (const auto [x, y] : kEyes) {
        PaintDisc(picture, x, y, .0035, {170, 12, 16});
        PaintDisc(picture, x - .002, y - .002, .0012, {255, 255, 255});
    }
}
constexpr Sample kRedEyedPortrait{"red_eyed_portrait", "portrait.jpg", PaintRedEyes, kFaceOfPortrait};

// The user draws a box around each eye. The engine looks at faces as the last render has shown them.
void RedEye(Editor& e) {
    e.Render();
    for (const auto [x, y] : kEyes) {
        const int32_t reach = std::max(2, e.BufferX(.018));
        e.task.redEyeDetectionSetting = {
            {0, e.BufferX(x) - reach, e.BufferY(y) - reach, 2 * reach, 2 * reach}};
        e.Call(&IPixora2::Detect_Redeye, &e.task);
        RedEyeRecoverySetting& eye = e.task.redEyeRecoverySetting;
        e.Answer(x < .44 ? "left eye" : "right eye", eye.nCx, eye.nCy, eye.nMajor, eye.nDetectionLevel);
        ToPhoto(e, {&eye.nCx, &eye.nCy, &eye.nMajor, &eye.nMinor, &eye.nOutMajor, &eye.nOutMinor});
        eye.nDarkenLevel = e.Slider(eye.nDarkenLevel);
        e.Push(TASK_RED_EYE_RECOVERY);
    }
}

// The answer is where the host first shows the source of a new spot.
void SpotSource(Editor& e) {
    SpotSetting& spot = e.task.spotSetting;
    spot = {.nDstX = e.BufferX(.5),
            .nDstY = e.BufferY(.5),
            .nRadius = e.BufferX(.02),
            .nStyle = 1,
            .nOpacity = 100};
    e.Call(&IPixora2::Detect_CloneHeal, &e.task);
    ToPhoto(e, {&spot.nSrcX, &spot.nSrcY, &spot.nDstX, &spot.nDstY});
    e.Answer("spot, source", spot.nDstX, spot.nDstY, spot.nSrcX, spot.nSrcY);
}

// A crop takes the place of the rectangle.
void Histogram(Editor& e) {
    HistogramDist counts{.bGammaEncode = 1};
    e.task.histogramSetting = {&counts, {.nWidth = e.Pixels().nWidth, .nHeight = e.Pixels().nHeight}};
    e.Query(TASK_HISTOGRAM);
    e.Answer("levels", counts.nLuminance);
    e.Answer("peaks", counts.nPeakRed, counts.nPeakGreen, counts.nPeakBlue);
}

// The user drags on a colour, and the host moves the sliders of its two bands by their weights.
void HueMap(Editor& e) {
    PixelInfo pixel;
    e.Query(TASK_HSL_TAT_MAP);
    e.Call(&IPixora2::Query_TATMapInfo, e.BufferX(.5), e.BufferY(.6), &pixel);
    e.Answer("bands, weights", pixel.hueColor1, pixel.hueColor2, pixel.dWeight1, pixel.dWeight2);
}

// Where on the tone curves the pixel under the pointer lies.
void CurveMap(Editor& e) {
    PixelInfo pixel;
    e.Query(TASK_TONE_CURVE_TAT_MAP);
    e.Call(&IPixora2::Query_ToneCurveTATMapInfo, e.BufferX(.5), e.BufferY(.6), &pixel);
    e.Answer("all, red, green, blue", pixel.dToneWeight);
}

// Painted into the picture that the host is about to show.
void ExposureWarning(Editor& e) {
    Picture shown = e.Render();
    const BufferData pixels = Describe(shown);
    const OvUdExpsrSetting warning{
        .nOverThreshold = 245, .nUnderThreshold = 10, .nOverColor = {255, 0, 0}, .nUnderColor = {0, 0, 255}};
    Check(e.Engine().GetOvUdExpsrImage(&pixels, &pixels, &warning));

    int64_t over = 0, under = 0;
    for (size_t i = 0; i < shown.pixels.size(); i += 4) {
        over += shown.pixels[i + 2] - shown.pixels[i] == 255;
        under += shown.pixels[i] - shown.pixels[i + 2] == 255;
    }
    e.Answer("too bright, too dark", over, under);
}

const Examples kExamples{
    {.name = "auto_tone",
     .tool = AutoTone,
     .sample = kPortrait,
     .bound = 16,
     .drift = {10, 1}},  // as the light
    {"auto_white_balance", AutoWhiteBalance, kLandscape},
    {"auto_saturation", AutoSaturation, kLandscape, EFFECT_VERSION_8},
    {"auto_settings", AutoSettings, kLandscape, EFFECT_VERSION_8},
    {"dropper", Dropper, kPortrait},
    {"red_eye", RedEye, kRedEyedPortrait},
    {"spot_source", SpotSource, kStill},
    {"histogram", Histogram, kLandscape},
    {"hue_map", HueMap, kPortrait},
    {"curve_map", CurveMap, kPortrait},
    {"exposure_warning", ExposureWarning, kPortrait},
};

}  // namespace
}  // namespace pixora::host
