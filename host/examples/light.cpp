// Shadows, highlights and local contrast.
#include "example.h"

namespace pixora::host {
namespace {

// More recovery makes the highlights darker, more fill light the shadows lighter.
void Light(Editor& e) {
    e.task.toneSetting = {.nRecovery = e.Slider(50), .nFillLight = e.Slider(50)};
    e.Push(TASK_TONE);
}

void Clarity(Editor& e) {
    e.task.claritySetting.nClarity = e.Slider(80);
    e.Push(TASK_CLARITY);
}

const Examples kExamples{
    {.name = "light",
     .tool = Light,
     .sample = kPortrait,
     .looks = {3, 4, 6, 8},
     .bound = 16,
     .kernels = {"GetLuminance", "Blur_Horizontal_Gray_sub_sum", "Blur_Vertical_Gray", "GradientMask1",
                 "GradientMask2", "DoMappingWeightAndSaturationEx", "GetLumi", "ProcessImage_If",
                 "ReintroduceColor"},
     .drift = {2.5, 15}},
    {.name = "clarity",
     .tool = Clarity,
     .sample = kStill,
     .looks = {3},
     .bound = 1,
     .kernels = {"DoClarity_pipeline"}},
};

}  // namespace
}  // namespace pixora::host
