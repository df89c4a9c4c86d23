#pragma once

#include "pixel/hsv_run.h"

namespace pixora {

// The colours of a run, one channel after the other. Compiled with the kernel that uses it.
struct ColourRun {
    enum Channel { kBlue, kGreen, kRed };

    [[gnu::always_inline]] explicit ColourRun(const RowRun& run) {
        const PixelWords* const __restrict words = run.Words();
        for (int32_t i = 0, count = run.count; i < count; ++i) {
            channels[kBlue][i] = words[i].Blue();
            channels[kGreen][i] = words[i].Green();
            channels[kRed][i] = words[i].Red();
        }
        run.PrefetchNext();
    }

    // Limits the colours; alpha stays.
    [[gnu::always_inline]] void Store(const RowRun& run, int32_t nBoundary = 65535) const {
        PixelWords* const __restrict words = run.Words();
        for (int32_t i = 0, count = run.count; i < count; ++i) {
            words[i].SetColour(std::min(std::max(channels[kBlue][i], 0), nBoundary),
                               std::min(std::max(channels[kGreen][i], 0), nBoundary),
                               std::min(std::max(channels[kRed][i], 0), nBoundary));
        }
    }

    alignas(32) RunOf<> channels[3];
};

}  // namespace pixora
