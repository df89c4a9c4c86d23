// The loop of the effects that work in HSV: a run of pixels goes to H, S and V, through the effect's steps
// and back. Each step is a short loop over the run that either calculates, in vectors, or looks up.
#pragma once

#include <algorithm>
#include <cstdint>

#include "pixel/hsv.h"
#include "pixel/look_up.h"
#include "pixel/pixel_buffer.h"
#include "pixel/pixel_words.h"
#include "platform/prefetch.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"

namespace pixora {

// Neighbours in a row, few enough for all that is known of them to stay in the nearest cache.
struct RowRun {
    static constexpr int32_t kSize = 256;

    uint16_t* pixels;
    int32_t count;
    int32_t x = 0, y = 0;  // of the first one in its buffer

    PixelWords* Words() const { return AsWords(pixels); }

    // For those who work on a run: the next one arrives meanwhile.
    [[gnu::always_inline]] void PrefetchNext() const { platform::Prefetch(Words(), count, kSize); }
};

// One number for each pixel of a run.
template <class T = int32_t>
using RunOf = T[RowRun::kSize];

struct HsvRun {
    explicit HsvRun(const RowRun& run) : count(run.count) {
        RGB16ToHSVRow(run.pixels, H, S, V, count);
        run.PrefetchNext();
    }
    void Store(uint16_t* pixels) const { HSVToRGB16Row(H, S, V, pixels, count); }

    alignas(32) RunOf<> H, S, V;
    const int32_t count;
};

// Gives the pixels whose number in `taken` is not 0 new colours. Alpha stays.
[[gnu::always_inline]] inline void TakeColours(const RowRun& run, const RunOf<PixelWords>& colours,
                                               const RunOf<>& taken) {
    PixelWords* const __restrict words = run.Words();
    for (int32_t i = 0, count = run.count; i < count; ++i) {
        const uint32_t bits = taken[i] != 0 ? ~0u : 0u;
        words[i].blueGreen ^= (words[i].blueGreen ^ colours[i].blueGreen) & bits;
        words[i].redAlpha ^= (words[i].redAlpha ^ colours[i].redAlpha) & bits & 65535;
    }
}

// Limits a saturation or value.
[[gnu::always_inline]] constexpr int32_t LimitHsv(int32_t level) {
    return std::min(std::max(level, 0), kHsvFull);
}

// Effects whose numbers are those of 16-bit samples would turn 8-bit work black or push it past 255.
inline HRESULT Needs16Bits(const PixelBuffer& buffer) {
    return buffer.nChannelBoundary == 255 ? E_NOTIMPL : S_OK;
}

namespace detail {

template <class Change>
HRESULT ChangeRunsOfPart(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                         const Change& change) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += RowRun::kSize) {
            const RowRun run{destination.At(x, y), std::min(RowRun::kSize, part.source.right - x), x, y};
            if (run.pixels != source.At(x, y)) std::copy_n(source.At(x, y), 4 * run.count, run.pixels);
            change(run);
        }
    }
    return S_OK;
}

}  // namespace detail

// Calls the kernel(run, arguments...) of INSTRUCTION_SETS(kernel) for all pixels, on all workers. A kernel
// changes its run in place and may leave pixels alone; where the buffers differ, the run is copied first.
template <class Kernels, class... Arguments>
HRESULT ChangeRuns(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                   const Arguments&... arguments) {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    const auto change = [&, kernel = Kernels::Choose()](const RowRun& run) { kernel(run, arguments...); };
    constexpr auto kPart = &detail::ChangeRunsOfPart<std::remove_const_t<decltype(change)>>;
    return RegionKernel<Split::Rows, OneInstructionSet<kPart>>::Run(pixelBufferSrc.View(),
                                                                    pixelBufferDst.View(), change);
}

}  // namespace pixora
