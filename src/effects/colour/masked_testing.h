// Masks for the pictures of colour_testing.h.
#pragma once

#include <random>
#include <vector>

#include "effects/colour/colour_testing.h"
#include "tasks/mask_testing.h"

namespace pixora::testing {

struct TestMasks {
    TestMask& Add(TestMask mask) {
        views.push_back(mask.View());
        return masks.emplace_back(std::move(mask));
    }

    std::vector<TestMask> masks;
    std::vector<MaskView> views;
};

// Of one pixel each, with a maximum of 255 unless it is given.
inline TestMasks EvenMasks(const std::vector<int32_t>& samples, const std::vector<int32_t>& maxima = {}) {
    TestMasks made;
    for (size_t i = 0; i < samples.size(); ++i)
        made.Add({1, 1, i < maxima.size() ? maxima[i] : 255, samples[i]});
    return made;
}

// For ExpectMapsNoiseAs. A third of the rows is empty, and so are a third of the other samples.
inline TestMasks NoiseMasks(const std::vector<int32_t>& maxima) {
    TestMasks made;
    std::minstd_rand random(5);
    for (const int32_t maximum : maxima) {
        TestMask& mask = made.Add({kNoiseWidth, kNoiseHeight, maximum});
        for (int32_t y = 0; y < kNoiseHeight; ++y) {
            if (random() % 3 == 0) continue;
            for (int32_t x = 0; x < kNoiseWidth; ++x) {
                mask.Set(x, y, std::clamp<int32_t>(random() % (3 * maximum) - maximum, 0, maximum));
            }
        }
    }
    return made;
}

}  // namespace pixora::testing
