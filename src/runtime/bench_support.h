// Helpers for benchmarks: the usual picture, and the memory copy that times are compared with.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <random>

#include "platform/pages.h"
#include "runtime/copy_plane.h"
#include "runtime/thread_pool_holder.h"

namespace pixora::bench {

// 24 megapixels of four 16-bit channels: soft light with grain, since neighbours in photos are alike. Noise
// would time how tables miss the cache.
class Picture {
public:
    explicit Picture(int32_t width = 6000, int32_t height = 4000)
        : m_pages(static_cast<size_t>(width) * height * 8),
          m_plane{m_pages.Data<uint16_t>(), width, height, static_cast<size_t>(width) * 4, 4} {
        std::minstd_rand random(1);
        for (int32_t y = 0; y < height; ++y) {
            uint16_t* const row = m_plane.Row(y);
            for (int32_t i = 0; i < width * 4; ++i) {
                row[i] = static_cast<uint16_t>(10 * (i / 8 + y / 4) + random() % 1024);
            }
        }
    }
    Plane<uint16_t> View() const { return m_plane; }

private:
    platform::Pages m_pages;
    Plane<uint16_t> m_plane;
};

inline void UseWorkers(int32_t count) {
    const auto pool = g_ThreadPoolPtr.Get();
    pool->m_fnGetCoreCount();
    pool->SetMaxCount(count);
}

// Seconds that a copy of the 24-megapixel picture takes now on the workers in use: the best of a few.
inline double CopySeconds() {
    static const Picture source, destination;
    double best = 1e9;
    for (int i = 0; i < 10; ++i) {
        const auto start = std::chrono::steady_clock::now();
        CopyPlane(Plane<const uint16_t>(source.View()), destination.View());
        best =
            std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// Times run() over `pixels` pixels a call: megapixels per second, and how many copies of as many pixels it
// costs. prepare() comes before each call and is not timed.
template <class F, class Prepare = void (*)()>
void Measure(benchmark::State& state, int64_t pixels, F run, Prepare prepare = [] {}) {
    const double copy = CopySeconds() * static_cast<double>(pixels) / 24e6;
    double best = 1e9;
    for (auto _ : state) {
        prepare();
        const auto start = std::chrono::steady_clock::now();
        run();
        const double seconds =
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        state.SetIterationTime(seconds);
        best = std::min(best, seconds);
    }
    state.counters["MP/s"] = static_cast<double>(pixels) / 1e6 / best;
    state.counters["best_ms"] = best * 1e3;
    state.counters["copies"] = best / copy;
}

}  // namespace pixora::bench
