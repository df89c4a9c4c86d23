// Helpers for the tests of everything that runs on the thread pool.
#pragma once

#include <gtest/gtest.h>
#include <sched.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>
#include <type_traits>
#include <vector>

#include "runtime/processor_testing.h"
#include "runtime/region_kernel.h"
#include "runtime/thread_pool_holder.h"

namespace pixora::testing {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kSanitized = true;
#else
constexpr bool kSanitized = false;
#endif

// A side of a test picture: as asked for, but an eighth of it under a sanitizer.
constexpr int32_t PictureSide(int32_t side) {
    return kSanitized ? std::max(1, side / 8) : side;
}

// Repetitions of a test that hunts for races: a hundredth under a sanitizer, which sees them at once.
constexpr int32_t Repetitions(int32_t count) {
    return kSanitized ? std::max(1, count / 100) : count;
}

// A picture with padded rows and guard values before, between and behind them.
template <class T>
class GuardedPlane {
public:
    explicit GuardedPlane(int32_t width, int32_t height, int32_t step = 4, int32_t padding = 5)
        : m_nWidth(width),
          m_nHeight(height),
          m_nStep(step),
          m_nStride(static_cast<size_t>(width) * step + padding),
          m_samples(kEdge * 2 + m_nStride * height, kGuard) {
        ForEachRow([](T* row, size_t count) { std::fill_n(row, count, T{}); });
    }

    Plane<T> View() { return {m_samples.data() + kEdge, m_nWidth, m_nHeight, m_nStride, m_nStep}; }
    Plane<const T> View() const { return const_cast<GuardedPlane*>(this)->View(); }
    T& At(int32_t x, int32_t y, int32_t channel = 0) { return View().At(x, y)[channel]; }

    // Full-range noise, rich in the lowest and highest values and in equal neighbours.
    GuardedPlane& FillWithNoise(uint32_t seed = 1, uint32_t highest = static_cast<T>(~T{})) {
        std::minstd_rand random(seed);
        ForEachRow([&](T* row, size_t count) {
            for (size_t i = 0; i < count; ++i) {
                const uint32_t kind = random() % 16;
                if (kind == 0)
                    row[i] = 0;
                else if (kind == 1)
                    row[i] = static_cast<T>(highest);
                else if (kind == 2 && i > 0)
                    row[i] = row[i - 1];
                else
                    row[i] = static_cast<T>(random() % (highest + uint64_t{1}));
            }
        });
        return *this;
    }

    bool GuardsIntact() const {
        auto copy = *this;
        copy.ForEachRow([](T* row, size_t count) { std::fill_n(row, count, kGuard); });
        return std::ranges::all_of(copy.m_samples, [](T sample) { return sample == kGuard; });
    }

    // Compares guards too: what a kernel writes beside its pixels makes planes unequal.
    friend bool operator==(const GuardedPlane&, const GuardedPlane&) = default;

private:
    static constexpr T kGuard = static_cast<T>(0xA5A5A5A5);
    static constexpr size_t kEdge = 64;

    template <class F>
    void ForEachRow(F function) {
        for (int32_t y = 0; y < m_nHeight; ++y) {
            function(m_samples.data() + kEdge + m_nStride * y, static_cast<size_t>(m_nWidth) * m_nStep);
        }
    }

    int32_t m_nWidth;
    int32_t m_nHeight;
    int32_t m_nStep;
    size_t m_nStride;
    std::vector<T> m_samples;
};

// Puts the process-wide switches and the calling thread's pool back as they were at load.
class SwitchesRestored {
public:
    SwitchesRestored() = default;
    SwitchesRestored(const SwitchesRestored&) = delete;
    ~SwitchesRestored() {
        UseBestInstructionSet();
        s_bEnableSBMT = true;
        g_ThreadPoolPtr.Get()->SetEnable(true);
        g_ThreadPoolPtr.Get()->m_fnGetCoreCount();
    }
};

inline void UseWorkers(int32_t count) {
    const auto pool = g_ThreadPoolPtr.Get();
    pool->m_fnGetCoreCount();
    pool->SetMaxCount(count);
}

// How many processors the calling thread may run on.
inline int32_t UsableProcessors() {
    cpu_set_t allowed;
    sched_getaffinity(0, sizeof(allowed), &allowed);
    return CPU_COUNT(&allowed);
}

// One processor as an affinity mask, of those that the process may use or of the others; 0 without one.
inline uint32_t OneProcessor(bool usable) {
    cpu_set_t allowed;
    sched_getaffinity(0, sizeof(allowed), &allowed);
    for (int processor = 0; processor < 32; ++processor) {
        if ((CPU_ISSET(processor, &allowed) != 0) == usable) return uint32_t{1} << processor;
    }
    return 0;
}

// Calls run() with each instruction set of the processor, on 1, 3 and 8 workers and without threaded kernels,
// and expects the same answer each time. run() makes its own output, for example a GuardedPlane, and returns
// it, or whether it is right.
template <class F>
void ExpectSameInEveryWay(F run) {
    const SwitchesRestored restored;
    const auto expected = run();
    if constexpr (std::is_same_v<decltype(expected), const bool>) {
        EXPECT_TRUE(expected);
    }
    for (const InstructionSet set : AvailableInstructionSets()) {
        UseInstructionSet(set);
        for (const int32_t workers : {1, 3, 8}) {
            UseWorkers(workers);
            EXPECT_TRUE(run() == expected)
                << "instruction set " << static_cast<int>(set) << ", workers " << workers;
        }
        s_bEnableSBMT = false;
        EXPECT_TRUE(run() == expected)
            << "instruction set " << static_cast<int>(set) << ", no threaded kernels";
        s_bEnableSBMT = true;
    }
}

}  // namespace pixora::testing
