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

const Examples kExamples{
    {.name = "lens_profile", .tool = LensProfile, .sample = kLandscape, .looks = {3}},
    {"perspective", Perspective, kLandscape},
    {.name = "vignette", .tool = Vignette, .sample = kPortrait, .looks = {3}},
    {"vignette_by_tone", VignetteByTone, kStill},
    {.name = "post_vignette", .tool = PostVignette, .sample = kPortrait, .looks = {3, 6}},
};

}  // namespace
}  // namespace pixora::host
