// The loop of the effects that change each pixel by itself. They get strips of pixels, and each of their
// steps is a short loop over the strip that either calculates, in vectors, or looks up.
#pragma once

#include <algorithm>
#include <cstdint>

#include "pixel/look_up.h"
#include "pixel/pixel_buffer.h"
#include "pixel/pixel_words.h"
#include "platform/prefetch.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"

namespace pixora {

// Neighbours in a row, few enough for all that is known of them to stay in the nearest cache.
struct RowStrip {
    static constexpr int32_t kSize = 256;

    uint16_t* pixels;
    int32_t count;
    int32_t x = 0, y = 0;  // of the first one in its buffer

    PixelWords* Words() const { return AsWords(pixels); }

    // For those who work on a strip: the next one arrives meanwhile.
    [[gnu::always_inline]] void PrefetchNext() const { platform::Prefetch(Words(), count, kSize); }
};

// One number for each pixel of a strip.
template <class T = int32_t>
using StripOf = T[RowStrip::kSize];

// Gives the pixels whose number in `taken` is not 0 new colours. Alpha stays.
[[gnu::always_inline]] inline void TakeColours(const RowStrip& strip, const StripOf<PixelWords>& colours,
                                               const StripOf<>& taken) {
    PixelWords* const __restrict words = strip.Words();
    for (int32_t i = 0, count = strip.count; i < count; ++i) {
        const uint32_t bits = taken[i] != 0 ? ~0u : 0u;
        words[i].blueGreen ^= (words[i].blueGreen ^ colours[i].blueGreen) & bits;
        words[i].redAlpha ^= (words[i].redAlpha ^ colours[i].redAlpha) & bits & 65535;
    }
}

// Effects whose numbers are those of 16-bit samples would turn 8-bit work black or push it past 255.
inline HRESULT Needs16Bits(const PixelBuffer& buffer) {
    return buffer.nChannelBoundary == 255 ? E_NOTIMPL : S_OK;
}

namespace detail {

template <class Change>
HRESULT ChangeStripsOfPart(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                           const Change& change) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += RowStrip::kSize) {
            const RowStrip strip{destination.At(x, y), std::min(RowStrip::kSize, part.source.right - x), x,
                                 y};
            if (strip.pixels != source.At(x, y)) std::copy_n(source.At(x, y), 4 * strip.count, strip.pixels);
            change(strip);
        }
    }
    return S_OK;
}

}  // namespace detail

// Calls the kernel(strip, arguments...) of INSTRUCTION_SETS(kernel) for all pixels, on all workers. A kernel
// changes its strip in place and may leave pixels alone; where the buffers differ, the strip is copied first.
template <class Kernels, class... Arguments>
HRESULT ChangeStrips(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                     const Arguments&... arguments) {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    const auto change = [&, kernel = Kernels::Choose()](const RowStrip& strip) {
        kernel(strip, arguments...);
    };
    constexpr auto kPart = &detail::ChangeStripsOfPart<std::remove_const_t<decltype(change)>>;
    return RegionKernel<Split::Rows, OneInstructionSet<kPart>>::Run(pixelBufferSrc.View(),
                                                                    pixelBufferDst.View(), change);
}

}  // namespace pixora
