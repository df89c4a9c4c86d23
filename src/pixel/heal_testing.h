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
    std::vector<uint16_t> mask = std::vector<uint16_t>(pixels);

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
                mask[pixel] = dx * dx + dy * dy <= discRadius * discRadius ? kHealUnknown : kHealKnown;
            }
        }
    }

    // Both passes: every fourth pixel first, then all.
    HRESULT Heal() {
        const int32_t reducedSide = 2 * ((radius + 2) / 4) + 1;
        const size_t reduced = static_cast<size_t>(reducedSide) * reducedSide;
        std::vector<uint16_t> reducedSource(4 * reduced), reducedTarget(4 * reduced), reducedMask(reduced);
        for (int32_t y = 0; y < reducedSide && 4 * y < side; ++y) {
            for (int32_t x = 0; x < reducedSide && 4 * x < side; ++x) {
                const size_t from = static_cast<size_t>(side) * 4 * y + 4 * x;
                const size_t to = static_cast<size_t>(reducedSide) * y + x;
                std::copy_n(&source[4 * from], 4, &reducedSource[4 * to]);
                std::copy_n(&target[4 * from], 4, &reducedTarget[4 * to]);
                reducedMask[to] = mask[from];
            }
        }
        std::vector<uint16_t> prediction = target;
        const HRESULT hr = Solve(reducedSource, reducedMask, reducedSide, reducedTarget, prediction, true);
        return FAILED(hr) ? hr : Solve(source, mask, side, target, prediction, false);
    }

private:
    HRESULT Solve(const std::vector<uint16_t>& from, const std::vector<uint16_t>& unknown, int32_t width,
                  std::vector<uint16_t>& into, std::vector<uint16_t>& prediction, bool firstPass) const {
        std::vector<int32_t> x(from.size()), y(from.size()), divergence(from.size());
        GetMaskedGradient(from.data(), unknown.data(), 4, width, width, x.data(), y.data());
        GetMaskedDivergence(unknown.data(), x.data(), y.data(), 4, width, width, divergence.data());
        return CCSRMatrix().CovariantDerivativeSolver(unknown.data(), divergence.data(), 4, width, width,
                                                      65535, into.data(), prediction.data(), radius,
                                                      firstPass);
    }
};

}  // namespace pixora::testing
