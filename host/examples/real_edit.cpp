// All that a photographer does to one photo, from the camera to the print.
#include "real_edit.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace pixora::host {
namespace {

// Tilt turns the sample by this angle and Crop sets the same one, so both must go on reading one
// constant.
constexpr float kTilt = 1.5f;  // degrees

// Shares of the width and height, read by PaintFlaws and by Spots. Spots patches each speck with
// what lies .025 to its right, so a new speck must not sit where another one takes its patch.
constexpr Place kDust[] = {{.19, .09}, {.27, .16}, {.36, .07}, {.44, .19}, {.53, .11}, {.61, .21}, {.69, .08},
                           {.78, .17}, {.20, .27}, {.39, .31}, {.58, .35}, {.77, .33}, {.22, .44}, {.41, .47},
                           {.61, .50}, {.79, .52}, {.19, .61}, {.39, .64}, {.59, .67}, {.80, .70}};
constexpr double kDustRadius = .004;

// Turns the picture about its centre, against the clock.
void Tilt(Picture& picture) {
    // Read from a copy, because the loop overwrites the picture while later pixels still need the
    // old values.
    Picture level = picture;
    const double sine = std::sin(kTilt * std::numbers::pi / 180), cosine = std::sqrt(1 - sine * sine);
    const double centreX = picture.width / 2.0, centreY = picture.height / 2.0;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            const double dx = x - centreX, dy = y - centreY;
            // Goes backwards, from each pixel of the result to its place in the old picture, so no
            // pixel is left without a value. The clamp repeats the edge and keeps the neighbours
            // at int(u) + 1 and int(v) + 1 inside: with a width of 100, u ends at 98.999 and the
            // neighbour is column 99. The picture must be at least 2 by 2.
            const double u = std::clamp(centreX + cosine * dx - sine * dy, 0.0, picture.width - 1.001);
            const double v = std::clamp(centreY + sine * dx + cosine * dy, 0.0, picture.height - 1.001);
            const uint8_t* const above = level.Row(int(v)) + 4 * int(u);
            const uint8_t* const below = above + level.RowBytes();
            for (int c = 0; c < 3; ++c) {
                // With u = 10.25, values of 100 and 140 in columns 10 and 11 give 110.
                const auto across = [&](const uint8_t* p) { return p[c] + (u - int(u)) * (p[c + 4] - p[c]); };
                const double value = across(above) + (v - int(v)) * (across(below) - across(above));
                picture.Row(y)[4 * x + c] = uint8_t(value + 0.5);
            }
        }
    }
}

// A crooked camera with a dusty, noisy sensor.
void PaintFlaws(Picture& picture) {
    // The tilt comes first: specks painted before it would be turned away from the places where
    // Spots looks for them, and the grain would be smoothed by the blending.
    Tilt(picture);
    for (const Place& speck : kDust) PaintDisc(picture, speck.x, speck.y, kDustRadius, {20, 28, 44});
    AddGrain(picture);
}

// A deeper sky, light on the rocket, and clouds that stand out. Masks come before any slider, so that a drag
// does not send them again.
void LocalTone(Editor& e) {
    const MaskRef sky = SendGradient(e, {.5, .25}, .2, 90);
    const MaskRef rocket = SendBrush(e, {{{.008, .03, 60}, {{.497, .33}, {.508, .93}}}});
    const MaskRef clouds = SendBrush(e, {{{.03, .08, 60}, {{.03, .93}, {.5, .92}, {.97, .89}}}});
    // The Grain step later sets the amount alone and relies on this mask, so it needs this step
    // before it.
    e.task.grainSetting.mask = SendBrush(e, {});
    AddMask(e.task.toneMaskSetting, sky, {.dExposure = e.Slider(-.3)});
    AddMask(e.task.toneMaskSetting, rocket, {.dExposure = e.Slider(.15), .nContrast = e.Slider(15)});
    // The clouds are to stay the last mask, because the bench finds their brush as the last entry
    // of the mask list.
    AddMask(e.task.toneMaskSetting, clouds, {.nBrightness = e.Slider(20)});
    e.Push(TASK_TONE_MASK);
}

void Noise(Editor& e) {
    e.task.noiseSetting = {.nLAmount = e.Slider(12), .nLDetail = 20, .nCAmount = e.Slider(15)};
    e.Push(TASK_NOISE);
}

void Lens(Editor& e) {
    e.task.lensCorrectSetting.params1 = {.distortion = {.dK1 = e.Slider(.015), .dWeight = 1},
                                         .chromaticRed = {.dK1 = .0005, .dWeight = 1},
                                         .chromaticBlue = {.dK1 = -.0005, .dWeight = 1},
                                         .vignetting = {.dK1 = e.Slider(.4), .dWeight = 1}};
    e.Push(TASK_LENS_CORRECT);
}

void Spots(Editor& e) {
    // Asked for once, outside the loop, so that all 20 specks hang on one slider instead of 20.
    const int32_t opacity = e.Slider(100);
    for (const Place& speck : kDust) {
        e.task.spotSetting = {.nSrcX = e.X(speck.x + .025),
                              .nSrcY = e.Y(speck.y),
                              .nDstX = e.X(speck.x),
                              .nDstY = e.Y(speck.y),
                              .nRadius = e.Length(1.75 * kDustRadius),
                              .nStyle = 1,
                              .nOpacity = opacity,
                              .nFeather = e.Length(kDustRadius)};
        // The record holds one spot, so each is pushed before the next overwrites it.
        e.Push(TASK_SPOT_REMOVE);
    }
}

void WhiteBalance(Editor& e) {
    e.task.whiteBalanceSetting.nTemperature = e.Slider(5300, 5000);
    e.task.whiteBalanceSetting.nTint = e.Slider(8);
    e.Push(TASK_WHITE_BALANCE);
}

// These three share a record, and each pushes it as far as it is filled.
void Exposure(Editor& e) {
    e.task.toneSetting.dExposure = e.Slider(.4);
    e.Push(TASK_TONE);
}
void Light(Editor& e) {
    e.task.toneSetting.nRecovery = e.Slider(35);
    e.task.toneSetting.nFillLight = e.Slider(25);
    e.Push(TASK_TONE);
}
void Tone(Editor& e) {
    // After Exposure and Light the record already holds three values, so this push sends five.
    // Assigning a new record here would wipe the earlier ones.
    e.task.toneSetting.nWhitePoint = e.Slider(10);
    e.task.toneSetting.nContrast = e.Slider(15);
    e.Push(TASK_TONE);
}

void Curve(Editor& e) {
    e.task.toneCurveRGBSetting = {.nLights = e.Slider(12), .nDarks = e.Slider(-8)};
    e.Push(TASK_TONE_CURVE_RGB);
}

void Hsl(Editor& e) {
    constexpr int kOrange = 1, kBlue = 5;
    e.task.hslColorSetting.nSaturation[kOrange] = e.Slider(15);
    e.task.hslColorSetting.nHue[kBlue] = e.Slider(-8);
    e.task.hslColorSetting.nLuminance[kBlue] = e.Slider(10);
    e.Push(TASK_HSL_COLOR);
}

void Clarity(Editor& e) {
    e.task.claritySetting.nClarity = e.Slider(30);
    e.Push(TASK_CLARITY);
}

void Saturation(Editor& e) {
    e.task.saturationSetting.nSaturation = e.Slider(12);
    e.Push(TASK_SATURATION);
}

void SplitTone(Editor& e) {
    e.task.splitToneSetting = {.fHighlightHue = 40,
                               .fHighlightSaturation = e.Slider(15.0f),
                               .fShadowHue = 225,
                               .fShadowSaturation = e.Slider(10.0f)};
    e.Push(TASK_SPLIT_TONE);
}

void Sharpness(Editor& e) {
    e.task.sharpnessSetting = {.nAmount = e.Slider(25), .fRadius = e.Slider(6.0f, 5), .nDetail = 10};
    e.Push(TASK_SHARPNESS);
}

void Grain(Editor& e) {
    e.task.grainSetting.dAmount = e.Slider(5.0);
    e.Push(TASK_GRAIN);
}

void Crop(Editor& e) {
    e.task.cropRotateSetting = {{.fAngle = e.Slider(kTilt),
                                 .nLeft = e.X(.02),
                                 .nTop = e.Y(.055),
                                 .nWidth = e.X(.94),
                                 .nHeight = e.Y(.94)}};
    e.Push(TASK_CROP_ROTATE);
}

void Vignette(Editor& e) {
    e.task.vignetteSetting = {.nAmount = e.Slider(-25), .nMidpoint = 45, .nFeather = 80};
    e.Push(TASK_POST_VIGNETTE);
}

// The engine has its own order.
constexpr EditStep kSteps[] = {
    {"local tone", LocalTone},
    {"noise", Noise},
    {"lens", Lens},
    {"spots", Spots},
    {"white balance", WhiteBalance},
    {"exposure", Exposure},
    {"light", Light},
    {"tone", Tone},
    {"curve", Curve},
    {"hsl", Hsl},
    {"clarity", Clarity},
    {"saturation", Saturation},
    {"split tone", SplitTone},
    {"sharpness", Sharpness},
    {"grain", Grain},
    {"crop", Crop},
    {"vignette", Vignette},
};

}  // namespace

// Outside the unnamed namespace and declared extern in the header, which gives this constant the
// external linkage that constexpr alone would not.
constexpr Sample kFlawedLandscape{"flawed_landscape", "landscape.jpg", PaintFlaws};

// The span views a static array and stays valid for the whole run. The names matter: the bench
// leaves out the step called "noise" and finds sliders such as "exposure 1" by them.
std::span<const EditStep> RealEditSteps() {
    return kSteps;
}

void RealEdit(Editor& e) {
    // The steps fill the same e.task one after another, so what an early step leaves there is
    // still in place for a later one.
    for (const EditStep& step : kSteps) step.tool(e);
}

namespace {
// Bound and strays are those of HSL, the widest among its twins.
const Examples kExamples{{.name = "real_edit",
                          .tool = RealEdit,
                          .sample = kFlawedLandscape,
                          .firstVersion = EFFECT_VERSION_6,
                          .bound = 16,
                          .strays = 1}};
}  // namespace

}  // namespace pixora::host
