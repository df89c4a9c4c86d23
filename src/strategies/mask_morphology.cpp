/*
 * Grows or shrinks a mask by a disc, dividing the rows among workers. Morph limits the radius,
 * prepares the disc's row widths and the working memory of each worker, and sees to it that the
 * source isn't overwritten while it is read. The kernel for growing or shrinking then runs over
 * the chosen area.
 */
#include "strategies/mask_morphology.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "platform/pages.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/rect.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

constexpr int32_t kStrip = 1024;  // columns whose output rows stay in the cache while a disc passes

struct Disc {
    int32_t radius = 0;
    std::vector<int32_t> halfWidths;  // for each distance from the middle row

    // Working memory: for each part, the maxima of 1, 2, 4 ... samples of one row.
    int32_t levels = 0;
    size_t samples = 0;
    platform::Pages memory;

    Disc(int32_t r, int32_t columns, int32_t parts)
        : radius(r),
          levels(std::bit_width(static_cast<uint32_t>(2 * r + 1))),
          samples(size_t{2} * r + std::min(columns, kStrip)),
          memory(platform::Pages::Scratch(samples * levels * parts)) {
        for (int32_t d = 0; d <= r; ++d) {
            // Multiplies as doubles, because the product may exceed 32 bits. For r = 5 and d = 3
            // it is the root of 2 * 8, so 4.
            halfWidths.push_back(static_cast<int32_t>(std::sqrt(double{1} * (r - d) * (r + d))));
        }
    }
    uint8_t* Windows(const RegionPart& part, int32_t level) const {
        return memory.Data<uint8_t>() + samples * (levels * part.index + level);
    }
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "platform/morphology.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/mask_morphology.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CMaskMorphStrategy::Morph(const uint8_t* pInput, uint8_t* pOutput, int32_t nImgWidth,
                                  int32_t nImgHeight, int32_t nImgStride, int32_t nRadius,
                                  const MVRECT& rectROI) {
    if (!pInput || !pOutput || nRadius == 0) return E_INVALIDARG;
    if (nImgWidth < 1 || nImgHeight < 1) return S_OK;
    Plane<const uint8_t> source{pInput, nImgWidth, nImgHeight, static_cast<size_t>(nImgStride)};
    const Plane<uint8_t> destination{pOutput, nImgWidth, nImgHeight, static_cast<size_t>(nImgStride)};
    const MVRECT area = rectROI.IsEmpty() ? source.Rect() : Intersection(source.Rect(), rectROI);

    // A disc that covers the whole plane from each of its corners changes nothing more when it grows.
    const int64_t covering = int64_t{nImgWidth} + nImgHeight;
    // Widened before abs, since the smallest 32-bit integer has no positive counterpart.
    const auto radius = static_cast<int32_t>(std::min(std::abs(int64_t{nRadius}), covering));
    const int32_t parts = RegionWorkerCount();  // each begins a radius above its rows
    const Disc disc(radius, nImgWidth, parts);
    CHECK_ALLOC(disc.memory);

    // Lives until the kernel is done, as source may point into it.
    platform::Pages copy;
    // Each output sample needs neighbours that would already be overwritten in place, so the
    // kernel reads a copy without gaps between its rows.
    if (pInput == pOutput) {
        copy = platform::Pages::Scratch(static_cast<size_t>(nImgWidth) * nImgHeight);
        CHECK_ALLOC(copy);
        const Plane<uint8_t> before{copy.Data<uint8_t>(), nImgWidth, nImgHeight,
                                    static_cast<size_t>(nImgWidth)};
        CHECK_HR(CopyPlane(source, before));
        source = before;
    } else if (area != source.Rect()) {
        // The kernel writes only inside the area, so the rest is copied first. In place it is
        // already there.
        CHECK_HR(CopyPlane(source, destination));
    }
    using Grow = RegionKernel<Split::Rows, INSTRUCTION_SETS(MoveEdges<true>)>;
    using Shrink = RegionKernel<Split::Rows, INSTRUCTION_SETS(MoveEdges<false>)>;
    const Region region{.source = area, .destination = area, .parts = parts};
    return nRadius > 0 ? Grow::Run(source, destination, disc, region)
                       : Shrink::Run(source, destination, disc, region);
}

}  // namespace pixora
