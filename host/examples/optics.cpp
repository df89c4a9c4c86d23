// What a lens does to a photo, and what film did.
#include "example.h"

namespace pixora::host {
namespace {

// The photo was taken between two of the focal lengths that the profile knows.
void LensProfile(Editor& e) {
    LensCorrectRecord& lens = e.task.lensCorrectSetting;
    lens.params1 = {.distortion = {.dK1 = e.Slider(0.04), .dK2 = e.Slider(-0.01), .dWeight = 0.7},
                    .chromaticRed = {.dK1 = e.Slider(0.002)},
                    .chromaticBlue = {.dK1 = e.Slider(-0.002)},
                    .vignetting = {.dK1 = e.Slider(0.9), .dK2 = e.Slider(0.2), .dWeight = 0.7}};
    lens.params2 = {.distortion = {.dK1 = e.Slider(0.01), .dWeight = 0.3},
                    .vignetting = {.dK1 = e.Slider(0.5), .dWeight = 0.3}};
    e.Push(TASK_LENS_CORRECT);
}

void Perspective(Editor& e) {
    e.task.lensCorrectSetting = {.nVertical = e.Slider(-15), .nHorizontal = e.Slider(4)};
    e.Push(TASK_LENS_CORRECT);
    const CropRect crop = e.CropToLens();  // by IPixora2::GetCropRegion
    e.Answer("crop", std::array{crop.x, crop.y, crop.width, crop.height});
}

// Masks are sent as they lie on the uncorrected photo. A host asks where to show their handles.
void LensWithMasks(Editor& e) {
    e.task.lensCorrectSetting.nDistortion = e.Slider(-70);
    e.Push(TASK_LENS_CORRECT);
    AddMask(e.task.toneMaskSetting, SendBrush(e, {{{.08, .12}, {{.68, .62}}}}), {.dExposure = 1.5});
    AddMask(e.task.toneMaskSetting, SendGradient(e, {.2, .3}, .1, 20), {.dExposure = -1.5});
    e.Push(TASK_TONE_MASK);

    WarpPoint handle{e.X(.68), e.Y(.62), e.Length(.12)};
    Check(e.Engine().GetWarppedPointSetting(e.Width(), e.Height(), &e.task.lensCorrectSetting, 1, &handle));
    e.Answer("handle", std::array{handle.nX, handle.nY, handle.nRadius});
}

void Vignette(Editor& e) {
    e.task.vignetteSetting = {.nAmount = e.Slider(85),
                              .nMidpoint = e.Slider(40),
                              .nFeather = e.Slider(45),
                              .nRoundness = e.Slider(-50)};
    e.Push(TASK_VIGNETTE);
}

void VignetteByTone(Editor& e) {
    e.task.vignetteSetting = {
        .nAmount = e.Slider(-95), .nMidpoint = e.Slider(25), .nFeather = 60, .nMode = 0};
    e.Push(TASK_VIGNETTE);
}

// It follows the crop, wherever that lies.
void PostVignette(Editor& e) {
    e.task.cropRotateSetting = {{.nLeft = e.X(.1), .nTop = e.Y(0), .nWidth = e.X(.7), .nHeight = e.Y(.7)}};
    e.Push(TASK_CROP_ROTATE);
    e.task.vignetteSetting = {.nAmount = e.Slider(-90),
                              .nMidpoint = e.Slider(40),
                              .nFeather = e.Slider(60),
                              .nRoundness = e.Slider(30)};
    e.Push(TASK_POST_VIGNETTE);
}

// Its brush mask starts full, so without strokes the grain is everywhere.
void Grain(Editor& e) {
    e.task.grainSetting.mask = SendBrush(e, {});
    e.task.grainSetting.dAmount = e.Slider(30.0);
    e.Push(TASK_GRAIN);
}

const Examples kExamples{
    {.name = "lens_profile", .tool = LensProfile, .sample = kLandscape, .looks = {3}},
    {"perspective", Perspective, kLandscape},
    {"lens_with_masks", LensWithMasks, kStill},
    {.name = "vignette", .tool = Vignette, .sample = kPortrait, .looks = {3}},
    {"vignette_by_tone", VignetteByTone, kStill},
    {.name = "post_vignette", .tool = PostVignette, .sample = kPortrait, .looks = {3, 6}},
    {"grain", Grain, kPortrait, EFFECT_VERSION_6},
};

}  // namespace
}  // namespace pixora::host
