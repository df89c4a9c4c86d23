// Tools that treat the colours of a photo differently by their hue.
#include <cmath>
#include <numbers>
#include <vector>

#include "example.h"

namespace pixora::host {
namespace {

enum Band { kRed, kOrange, kYellow, kGreen, kAqua, kBlue, kPurple, kMagenta };

// A deeper sky, with a little less of all other colours.
void Hsl(Editor& e) {
    HSLColorSetting& bands = e.task.hslColorSetting;
    bands.nHue[kBlue] = e.Slider(-5);
    bands.nSaturation[kBlue] = e.Slider(70);
    bands.nLuminance[kBlue] = e.Slider(-45);
    bands.nMasterSaturation = e.Slider(-10);
    e.Push(TASK_HSL_COLOR);
}

// The suit turns yellow, and the flag keeps its red.
void HslMask(Editor& e) {
    const MaskRef suit = SendEllipse(e, {.4, .78}, .44, .42, 5);
    HSLColorSetting bands;
    bands.nHue[kRed] = e.Slider(100);
    bands.nHue[kOrange] = e.Slider(70);
    bands.nSaturation[kOrange] = e.Slider(-20);
    bands.nLuminance[kOrange] = e.Slider(25);
    AddMask(e.task.hslColorMaskSetting, suit, bands);
    e.Push(TASK_HSL_COLOR_MASK);
}

// As through an orange filter: light skin, dark blues.
void BlackWhite(Editor& e) {
    e.task.bwSetting.nLevels[kOrange] = e.Slider(20);
    e.task.bwSetting.nLevels[kBlue] = e.Slider(-60);
    e.Push(TASK_BLACK_WHITE);
}

// Here a brush starts as the whole picture, and the stroke brings the colour of the cup back.
void BlackWhiteMask(Editor& e) {
    e.task.bwMaskSetting.mask = SendBrush(e, {{{.13, .18}, {{.48, .3}, {.48, .45}}}});
    e.task.bwMaskSetting.values.nLevels[kOrange] = e.Slider(15);
    e.Push(TASK_BLACK_WHITE_MASK);
}

// Sepia all over: a brush without strokes.
void Tint(Editor& e) {
    const MaskRef all = SendBrush(e, {});
    e.task.tintSetting = {
        .RGB = {200, e.Slider<uint16_t>(140, 100), 60}, .dAmount = e.Slider(50.0), .mask = all};
    e.Push(TASK_BW_TINT);
}

// Cold above, warm below.
void TintMasks(Editor& e) {
    const MaskRef sky = SendGradient(e, {.5, .6}, .15, 90), ground = SendGradient(e, {.5, .7}, .1, 270);
    e.task.bwTintMaskSetting = {
        .entries = {{{40, 90, 200}, e.Slider(40.0), sky}, {{200, 140, 60}, e.Slider(80.0), ground}},
        .nCount = 2};
    e.Push(TASK_BW_TINT_MASKS);
}

// Warm lights and cool shadows in a grey picture.
void SplitTone(Editor& e) {
    e.Push(TASK_BLACK_WHITE);
    e.task.splitToneSetting = {.fHighlightHue = e.Slider(45.0f),
                               .fHighlightSaturation = e.Slider(50.0f),
                               .fBalance = e.Slider(20.0f),
                               .fShadowHue = e.Slider(230.0f, 180),
                               .fShadowSaturation = e.Slider(50.0f)};
    e.Push(TASK_SPLIT_TONE);
}

void HueShift(Editor& e) {
    e.task.hueShiftSetting.fHueShift = e.Slider(0.4f);
    e.Push(TASK_HUE_SHIFT);
}

// The orange of the suit, as a dropper would pick it.
ColorSplashSetting KeepSuit(Editor& e, MaskRef mask) {
    return {.fTolerance = e.Slider(0.1f),
            .nDropperColor = {225, 100, 60},
            .eDropperColorSpace = SRGB_SPACE,
            .bEnable = 1,
            .mask = mask};
}

// The flag and the model have that colour too, and strokes take it from them.
void ColourSplash(Editor& e) {
    const BrushTip brush{.innerRadius = .09, .outerRadius = .1};
    const MaskRef strokes =
        SendBrush(e, {{brush, {{.08, 0}, {.1, .35}, {0, .52}}}, {brush, {{.83, .05}, {.83, .4}}}});
    e.task.colorSplashSetting = KeepSuit(e, strokes);
    e.Push(TASK_COLOR_SPLASH);
}

// All but the head; what stays of the colours turns green.
void ColourSplashMask(Editor& e) {
    e.task.colorSplashMaskSetting = KeepSuit(e, SendEllipse(e, {.44, .23}, .16, .21, 0, 0, true));
    e.task.colorSplashMaskSetting.fHueShift = e.Slider(0.5f);
    e.Push(TASK_COLOR_SPLASH_MASK);
}

// The same orange becomes blue.
ColorReplaceSetting BlueSuit(Editor& e) {
    return {.nSrcR = 225,
            .nSrcG = 100,
            .nSrcB = 60,
            .nTgtR = 40,
            .nTgtG = 110,
            .nTgtB = e.Slider<uint16_t>(170, 60),
            .fSrcTolerance = e.Slider(0.1f),
            .nColorSpace = SRGB_SPACE};
}

void ColourReplace(Editor& e) {
    e.task.colorReplaceSetting = BlueSuit(e);
    e.Push(TASK_COLOR_REPLACE);
}

// The flag stays as it is.
void ColourReplaceMask(Editor& e) {
    const MaskRef suit =
        SendBrush(e, {{{.17, .18}, {{.15, .95}, {.2, .68}, {.3, .56}, {.58, .56}, {.5, .95}}}});
    AddMask(e.task.colorReplaceMaskSetting, suit, BlueSuit(e));
    e.Push(TASK_COLOR_REPLACE_MASK);
}

// Cameras expose below the middle to spare the highlights, each by an amount of its own.
void CameraExposure(Editor& e) {
    e.task.cameraCorrectSetting.dExposure = e.Slider(0.5);
    e.Push(TASK_CAMERA_CORRECT);
}

// A real profile comes with the camera. This one turns hues to and fro and strengthens pale and dark colours.
void CameraProfile(Editor& e) {
    constexpr int kHues = 90, kSaturations = 30, kValues = 16;
    const double turn = e.Slider(700.0), gain = e.Slider(0.5);
    std::vector<CameraCorrectTableEntry> cells;
    for (int h = 0; h < kHues; ++h) {
        const auto offset = static_cast<int32_t>(turn * std::sin(4 * std::numbers::pi * h / kHues));
        for (double s = 0; s < kSaturations; ++s) {
            for (double v = 0; v < kValues; ++v) {
                const double factor = 1 + gain * (1 - s / kSaturations) * (1 - v / kValues / 2);
                cells.push_back({.nHueOffset = offset, .dSaturationFactor = factor});
            }
        }
    }
    e.task.cameraCorrectSetting = {.nHueDivisions = kHues,
                                   .nSatDivisions = kSaturations,
                                   .nValDivisions = kValues,
                                   .nBlacks = e.Slider(5),
                                   .nContrast = e.Slider(15),
                                   .pTable = cells.data()};
    e.Push(TASK_CAMERA_CORRECT);
}

const Examples kExamples{
    {.name = "hsl",
     .tool = Hsl,
     .sample = kLandscape,
     .bound = 16,
     .strays = 1,
     .kernels = {"UpdateMappingTable", "DoMappingHSV"}},
    {"hsl_mask", HslMask, kPortrait},
    {.name = "black_white", .tool = BlackWhite, .sample = kPortrait, .kernels = {"DoMappingBW"}},
    {"black_white_mask", BlackWhiteMask, kStill},
    {"tint", Tint, kPortrait},
    {"tint_masks", TintMasks, kLandscape, EFFECT_VERSION_7},
    {"split_tone", SplitTone, kPortrait},
    {"hue_shift", HueShift, kStill, EFFECT_VERSION_8},
    {"colour_splash", ColourSplash, kPortrait, EFFECT_VERSION_8},
    {"colour_splash_mask", ColourSplashMask, kPortrait, EFFECT_VERSION_8},
    {"colour_replace", ColourReplace, kPortrait},
    {"colour_replace_mask", ColourReplaceMask, kPortrait},
    {"camera_exposure", CameraExposure, kLandscape},
    {"camera_profile", CameraProfile, kLandscape},
};

}  // namespace
}  // namespace pixora::host
