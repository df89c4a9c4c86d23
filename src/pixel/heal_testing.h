// A heal as spot removal runs it, for tests and benchmarks: a disc of a noisy bright sky gets the texture of
// a darker place.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

#include "pixel/heal_solver.h"

namespace pixora::testing {

struct HealedSky {
    int32_t radius;  // of the patch, a little more than that of the disc
    int32_t side = 2 * radius + 1;
    size_t pixels = static_cast<size_t>(side) * side;
    std::vector<uint16_t> source = std::vector<uint16_t>(4 * pixels);
    std::vector<uint16_t> target = std::vector<uint16_t>(4 * pixels);
    std::vector<uint8_t> unknown = std::vector<uint8_t>(pixels);

    explicit HealedSky(int32_t discRadius) : radius(discRadius + 2) {
        std::minstd_rand random(1);
        std::normal_distribution<double> noise(0, 257);  // one level of 255
        for (int32_t y = 0; y < side; ++y) {
            for (int32_t x = 0; x < side; ++x) {
                const size_t pixel = static_cast<size_t>(side) * y + x;
                const double across = 1.0 * x / side, down = 1.0 * y / side;
                for (int c = 0; c < 4; ++c) {
                    const double dark = 257 * (120 + 10 * across - 6 * down) + noise(random);
                    const double bright = 257 * (244 + 4 * across + 3 * down - c) + noise(random);
                    source[4 * pixel + c] = static_cast<uint16_t>(dark);
                    target[4 * pixel + c] = static_cast<uint16_t>(std::min(bright, 65535.0));
                }
                const int32_t dx = x - radius, dy = y - radius;
                unknown[pixel] = dx * dx + dy * dy <= discRadius * discRadius;
            }
        }
    }

    HRESULT Heal() {
        const size_t stride = side;
        return SolveHeal({{source.data(), side, side, 4 * stride, 4},
                          {unknown.data(), side, side, stride},
                          {target.data(), side, side, 4 * stride, 4}});
    }
};

}  // namespace pixora::testing
