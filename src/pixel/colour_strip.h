#pragma once

#include "pixel/change_strips.h"

namespace pixora {

// The colours of a strip, one channel after the other. Compiled with the kernel that uses it.
struct ColourStrip {
    enum Channel { kBlue, kGreen, kRed };

    [[gnu::always_inline]] explicit ColourStrip(const RowStrip& strip) {
        const PixelWords* const __restrict words = strip.Words();
        for (int32_t i = 0, count = strip.count; i < count; ++i) {
            channels[kBlue][i] = words[i].Blue();
            channels[kGreen][i] = words[i].Green();
            channels[kRed][i] = words[i].Red();
        }
        strip.PrefetchNext();
    }

    // Limits the colours; alpha stays.
    [[gnu::always_inline]] void Store(const RowStrip& strip, int32_t nBoundary = 65535) const {
        PixelWords* const __restrict words = strip.Words();
        for (int32_t i = 0, count = strip.count; i < count; ++i) {
            words[i].SetColour(std::min(std::max(channels[kBlue][i], 0), nBoundary),
                               std::min(std::max(channels[kGreen][i], 0), nBoundary),
                               std::min(std::max(channels[kRed][i], 0), nBoundary));
        }
    }

    alignas(32) StripOf<> channels[3];
};

}  // namespace pixora
