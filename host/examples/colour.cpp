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

// As through an orange filter: light skin, dark blues.
void BlackWhite(Editor& e) {
    e.task.bwSetting.nLevels[kOrange] = e.Slider(20);
    e.task.bwSetting.nLevels[kBlue] = e.Slider(-60);
    e.Push(TASK_BLACK_WHITE);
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

// The orange of the suit, as a dropper would pick it, becomes blue.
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
    {"hsl", Hsl, kLandscape},
    {"black_white", BlackWhite, kPortrait},
    {"split_tone", SplitTone, kPortrait},
    {"hue_shift", HueShift, kStill, EFFECT_VERSION_8},
    {"colour_replace", ColourReplace, kPortrait},
    {"camera_profile", CameraProfile, kLandscape},
};

}  // namespace
}  // namespace pixora::host
