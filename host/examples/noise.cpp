// Taking the grain and the coloured blotches out of a photo.
#include <algorithm>
#include <random>

#include "example.h"

namespace pixora::host {
namespace {

// Each channel gets noise with a deviation of 10 levels: the sum of four dice with 17 sides.
void PaintNoise(Picture& picture) {
    std::minstd_rand random(1);
    for (size_t i = 0; i < picture.pixels.size(); ++i) {
        int value = picture.pixels[i] - 32;
        for (uint32_t dice = random(), die = 0; die < 4; ++die, dice /= 17) value += dice % 17;
        if (i % 4 != 3) picture.pixels[i] = static_cast<uint8_t>(std::clamp(value, 0, 255));
    }
}
constexpr Sample kNoisyPortrait{"noisy_portrait", "portrait.jpg", PaintNoise};

void Noise(Editor& e) {
    e.task.noiseSetting = {.nLAmount = e.Slider(44),
                           .nLDetail = e.Slider(15),
                           .nCAmount = e.Slider(28),
                           .nCDetail = e.Slider(10)};
    e.Push(TASK_NOISE);
}

// The face loses its grain, and the left of the picture its blotches.
void NoiseMask(Editor& e) {
    const MaskRef face = e.Send(MASK_TYPE_ELLIPSE, EllipseInfo{0, e.X(.44), e.Y(.23), e.X(.16), e.Y(.2), 40});
    const MaskRef left = e.Send(MASK_TYPE_GRADIENT, GradientInfo{0, e.X(.45), e.Y(.5), float(e.X(.1))});
    AddMask(e.task.noiseMaskSetting, face, {.nLAmount = e.Slider(44), .nLDetail = e.Slider(15)});
    AddMask(e.task.noiseMaskSetting, left, {.nCAmount = e.Slider(28), .nCDetail = e.Slider(10)});
    e.Push(TASK_NOISE_MASK);
}

void AutoDenoise(Editor& e) {
    e.Call(&IPixora2::Detect_AutoDenoise, &e.task);
    e.Answer("grain, blotches", e.task.noiseSetting.nLAmount, e.task.noiseSetting.nCAmount);
    e.Push(TASK_NOISE);
}

const Examples kExamples{
    {"auto_denoise", AutoDenoise, kNoisyPortrait, EFFECT_VERSION_5},
    {.name = "noise", .tool = Noise, .sample = kNoisyPortrait, .looks = {3}},
    {.name = "noise_mask", .tool = NoiseMask, .sample = kNoisyPortrait, .looks = {3}},
};

}  // namespace
}  // namespace pixora::host
