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

const Examples kExamples{
    {.name = "noise", .tool = Noise, .sample = kNoisyPortrait, .looks = {3}},
};

}  // namespace
}  // namespace pixora::host
