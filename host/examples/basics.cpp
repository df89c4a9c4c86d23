// The sliders that nearly every photo gets, and the crop.
#include "example.h"

namespace pixora::host {
namespace {

// The temperature's second argument equals the white point set just before it, 5000, which is also
// what the neutral record in basics_test.cpp holds.
void WhiteBalance(Editor& e) {
    WhiteBalanceSetting& light = e.task.whiteBalanceSetting;
    light.nWhitePointTemperature = 5000;  // a raw photo would know its own
    light.nTemperature = e.Slider(4000, 5000);
    light.nTint = e.Slider(-8);
    e.Push(TASK_WHITE_BALANCE);
}

void Exposure(Editor& e) {
    // Just this one field is written, so the rest of the tone record keeps its values. Tone()
    // below pushes the same task but replaces the whole record.
    e.task.toneSetting.dExposure = e.Slider(-0.8);
    e.Push(TASK_TONE);
}

void Tone(Editor& e) {
    // Assigning a whole record puts the fields not named here, dExposure among them, back to their
    // defaults. An exposure set earlier in the same record would be lost.
    e.task.toneSetting = {.nWhitePoint = e.Slider(30),
                          .nBlackPoint = e.Slider(10),
                          .nBrightness = e.Slider(25),
                          .nContrast = e.Slider(30)};
    e.Push(TASK_TONE);
}

// All channels are spread to the full range, then blue is lifted in the middle.
void Levels(Editor& e) {
    // The pivots are read in pairs: input 15 goes to 0, 128 stays, and 200 goes to 255, so what
    // lies between spreads over the full range.
    e.task.levelRGBSetting = {
        .nCount = 3, .pivots = {.nInput = {e.Slider(15), 128, e.Slider(200, 255)}, .nOutput = {0, 128, 255}}};
    e.Push(TASK_LEVEL_RGB);

    const LevelPivots same{.nInput = {0, 128, 255}, .nOutput = {0, 128, 255}};
    const LevelPivots lifted{.nInput = {0, 128, 255}, .nOutput = {0, e.Slider(145, 128), 255}};
    // Blue is the third channel here, although a PF_BGRA64 pixel stores it first.
    e.task.levelSetting = {.nCount = 3, .channels = {same, same, lifted}};
    e.Push(TASK_LEVEL);
}

// An S by regions for all channels, then a free curve for blue that fades the shadows.
void ToneCurve(Editor& e) {
    e.task.toneCurveRGBSetting = {.nLights = e.Slider(30), .nDarks = e.Slider(-25)};
    e.Push(TASK_TONE_CURVE_RGB);

    // Channels 0 and 1 keep what the record holds. For blue, black rises from 0 to 0.1, the middle
    // stays at 0.5 and white falls from 1 to 0.93.
    e.task.toneCurveSetting.channels[2] = {
        .nPointCount = 3, .fPointX = {0, 0.5f, 1}, .fPointY = {e.Slider(0.1f), 0.5f, e.Slider(0.93f, 1)}};
    e.Push(TASK_TONE_CURVE);
}

void Saturation(Editor& e) {
    e.task.saturationSetting.nSaturation = e.Slider(45);
    e.Push(TASK_SATURATION);
}

void Sharpness(Editor& e) {
    // The radii take 2 as their second argument, not 0, because a radius of 0 is refused.
    e.task.sharpnessSetting = {.nAmount = e.Slider(60),
                               .fRadius = e.Slider(3.6f, 2),
                               .fInfoRadius = e.Slider(8.0f, 2),
                               .nDetail = e.Slider(10),
                               .nMask = e.Slider(30)};
    e.Push(TASK_SHARPNESS);
}

// The engine turns the rectangle about its top left corner.
void Crop(Editor& e) {
    // Left and width add up to .18 + .68 = .86, top and height to .01 + .85 = .86, so before it is
    // turned the rectangle ends inside the photo.
    e.task.cropRotateSetting = {{.fAngle = e.Slider(-7.0f),
                                 .nLeft = e.X(.18),
                                 .nTop = e.Y(.01),
                                 .nWidth = e.X(.68),
                                 .nHeight = e.Y(.85)}};
    e.Push(TASK_CROP_ROTATE);
}

// The short entries fill name, tool and sample by position, so these must stay the first three
// members in that order. Exposure and tone list the same kernel because both push TASK_TONE.
const Examples kExamples{
    {.name = "white_balance",
     .tool = WhiteBalance,
     .sample = kStill,
     .looks = {3, 4},
     .bound = 1,
     .kernels = {"colorTemperature"}},
    {.name = "exposure",
     .tool = Exposure,
     .sample = kPortrait,
     .looks = {3, 6, 8},
     .kernels = {"DoMappingAvoidHueShiftEX_Fast"}},
    {.name = "tone",
     .tool = Tone,
     .sample = kLandscape,
     .looks = {3, 6, 8},
     .kernels = {"DoMappingAvoidHueShiftEX_Fast"}},
    {"levels", Levels, kLandscape},
    {"tone_curve", ToneCurve, kPortrait},
    {.name = "saturation",
     .tool = Saturation,
     .sample = kLandscape,
     .looks = {3},
     .bound = 2,
     .kernels = {"ApplySaturationProPhotoRGB_LAB"}},
    {.name = "sharpness",
     .tool = Sharpness,
     .sample = kStill,
     .bound = 2,
     .kernels = {"ProPhotoRGB48toLAB", "GetSharpenessInfo_Accelerator_ROIProc", "ApplyNormalEdge",
                 "LABToProPhotoRGB48"}},
    {"crop", Crop, kStill},
};

}  // namespace
}  // namespace pixora::host
