/*
 * Builds slider settings for tests, either with one value per kind of slider or with numbers drawn
 * from a seed.
 */
#pragma once

#include <algorithm>
#include <random>

#include "effects/colour/colour_testing.h"
#include "effects/colour/hsl.h"

namespace pixora::testing {

inline CHSVSetting AllBands(int32_t nHue, int32_t nSaturation, int32_t nLuminance, int32_t nMaster) {
    CHSVSetting setting;
    std::ranges::fill(setting.nHue, nHue);
    std::ranges::fill(setting.nSaturation, nSaturation);
    std::ranges::fill(setting.nLuminance, nLuminance);
    setting.nMasterSaturation = nMaster;
    return setting;
}

// Each slider somewhere within -100..100.
inline CHSVSetting MixedSliders(uint32_t seed) {
    std::mt19937 random(seed);
    // Remainders from 0 to 200 become -100 to 100. The sliders share one generator, so the order
    // of the calls below decides what a seed gives to each.
    const auto slider = [&] { return static_cast<int32_t>(random() % 201) - 100; };
    CHSVSetting setting;
    std::ranges::generate(setting.nHue, slider);
    std::ranges::generate(setting.nSaturation, slider);
    std::ranges::generate(setting.nLuminance, slider);
    setting.nMasterSaturation = slider();
    return setting;
}

}  // namespace pixora::testing
