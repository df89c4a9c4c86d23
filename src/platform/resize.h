// Resizing of pictures. An output sample is a weighted sum of source samples, first down the columns and then
// along the row; resize.inl holds the loops.
#pragma once

#include <cstdint>
#include <vector>

namespace pixora::platform {

enum class Interpolation {
    Linear = 2,
    Cubic = 4,          // Catmull-Rom
    SuperSampling = 8,  // mean of the covered area; linear where the picture grows
    Lanczos = 16,       // three lobes
};

// Where the output samples of one axis come from. All source samples named here exist.
struct ResizeAxis {
    int32_t nTaps = 0;           // source samples in each sum
    std::vector<int32_t> first;  // for each output sample, the first of them; ascending
    std::vector<float> weights;  // nTaps for each output sample, with the sum 1

    // The source samples that are read
    int32_t Begin() const { return first.front(); }
    int32_t End() const { return first.back() + nTaps; }
};

// Stretches the source samples from `begin` to just before `end` over `outputSize` samples. The range may
// reach out of the source, whose size is `sourceSize`, but overlaps it; around what they share, its edge
// repeats. The axis holds `count` of the output samples, from `first` on.
ResizeAxis MakeResizeAxis(Interpolation kind, int32_t begin, int32_t end, int32_t sourceSize,
                          int32_t outputSize, int32_t first, int32_t count);

}  // namespace pixora::platform
