/*
 * Works out for one axis which source samples make each output sample, and with what weights.
 * MakeResizeAxis takes the weights from the overlap of areas where SuperSampling shrinks, and
 * otherwise from the curves of WeightAt around a centre. It then moves places outside the source
 * onto its edge and scales the weights to the sum 1.
 */
#include "platform/resize.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace pixora::platform {
namespace {

double Sinc(double x) {
    return x == 0 ? 1 : std::sin(std::numbers::pi * x) / (std::numbers::pi * x);
}

// The weight of a source sample at a distance from the position asked for.
double WeightAt(Interpolation kind, double distance) {
    const double d = std::abs(distance);
    switch (kind) {
        case Interpolation::Cubic:
            if (d < 1) return (1.5 * d - 2.5) * d * d + 1;
            return d < 2 ? ((2.5 - 0.5 * d) * d - 4) * d + 2 : 0;
        case Interpolation::Lanczos:
            return d < 3 ? Sinc(d) * Sinc(d / 3) : 0;
        default:
            return std::max(0.0, 1 - d);
    }
}

}  // namespace

ResizeAxis MakeResizeAxis(Interpolation kind, int32_t begin, int32_t end, int32_t sourceSize,
                          int32_t outputSize, int32_t first, int32_t count) {
    const double step = (static_cast<double>(end) - begin) / outputSize;
    const bool area = kind == Interpolation::SuperSampling && step > 1;
    // An area of 2.5 samples that starts at 0.9 ends at 3.4 and touches 4, hence one more than the
    // step rounded up.
    const int32_t reach = area                             ? static_cast<int32_t>(std::ceil(step)) + 1
                          : kind == Interpolation::Cubic   ? 4
                          : kind == Interpolation::Lanczos ? 6
                                                           : 2;
    const int32_t lowest = std::max(begin, 0);
    const int32_t highest = std::min(end, sourceSize) - 1;

    ResizeAxis axis;
    axis.nTaps = std::min(reach, highest - lowest + 1);
    axis.first.resize(count);
    axis.weights.resize(static_cast<size_t>(count) * axis.nTaps);
    std::vector<double> weights(reach);
    for (int32_t i = 0; i < count; ++i) {
        int32_t left;
        if (area) {
            // With step 2.5, output 1 covers 2.5 to 5 and gets 0.5, 1, 1 and 0 from source sample
            // 2 on.
            const double from = (first + i) * step, to = from + step;
            left = static_cast<int32_t>(from);
            for (int32_t k = 0; k < reach; ++k) {
                weights[k] = std::max(0.0, std::min(to, left + k + 1.0) - std::max(from, left + k + 0.0));
            }
        } else {
            // From 2 samples to 4, output 1 is at 0.25 and takes 0.75 of sample 0 and 0.25 of
            // sample 1.
            const double position = (first + i + 0.5) * step - 0.5;
            left = static_cast<int32_t>(std::floor(position)) - reach / 2 + 1;
            for (int32_t k = 0; k < reach; ++k) weights[k] = WeightAt(kind, position - (left + k));
        }
        const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
        axis.first[i] = std::clamp(begin + left, lowest, highest - axis.nTaps + 1);
        float* out = &axis.weights[static_cast<size_t>(i) * axis.nTaps];
        for (int32_t k = 0; k < reach; ++k) {
            // Adds, since several taps may meet on one edge sample: in the case of 2 to 4, output
            // 0 takes 0.25 for place -1 and 0.75 for place 0, both from sample 0.
            out[std::clamp(begin + left + k, lowest, highest) - axis.first[i]] +=
                static_cast<float>(weights[k] / sum);
        }
    }
    return axis;
}

}  // namespace pixora::platform
