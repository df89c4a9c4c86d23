#include "strategies/box_blur.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <limits>
#include <utility>

#include "platform/prefetch.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

// What one kind of blur reads and writes, and how it is shared out.
template <class SampleType, int32_t kLanesOfPixel, Split kSplitOfKind, bool kOnlyOpaquePixels = false>
struct BlurKind {
    using Sample = SampleType;
    static constexpr int32_t kLanes = kLanesOfPixel;
    static constexpr Split kSplit = kSplitOfKind;
    static constexpr bool kOpaqueOnly = kOnlyOpaquePixels;
    static constexpr int32_t kWords = kLanes + kOpaqueOnly;  // of the sums of one column
};
using Picture = BlurKind<uint16_t, 4, Split::Columns4>;
using OpaquePicture = BlurKind<uint16_t, 4, Split::Rows, true>;
using Luminance = BlurKind<uint16_t, 1, Split::Columns4>;
using Alpha = BlurKind<uint8_t, 1, Split::Columns4>;

struct BoxMeanRun {
    int32_t radius = 0;
    int32_t width = 0;
    int32_t height = 0;
    int32_t top = 0;  // the rows that the picture has, counted from the first one of this run
    int32_t bottom = 0;
    bool continued = false;                        // the column sums hold the window of the row above
    std::atomic<bool>* pbLeavesColours = nullptr;  // set where a window has no opaque pixel
    SubSumCache& sums;                             // of each part
    const platform::Pages& zeros;
};

constexpr int32_t kChunk = 64;  // pixels divided at once

}  // namespace
}  // namespace pixora

#define PIXORA_INL "strategies/box_blur.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Gives each part zeroed memory for its column sums; a continued run must find it as the band above left it.
template <class Kind>
HRESULT PrepareSums(const BoxMeanRun& run, SubSumCache& sums, int32_t parts) {
    if (!run.continued) sums = SubSumCache(parts);
    if (sums.empty()) return E_FAIL;
    const auto split = Kind::kSplit == Split::Rows ? SplitRows : SplitColumns4;
    for (int32_t i = 0; i < parts; ++i) {
        const MVRECT area = split({0, 0, run.width, run.height}, i, parts);
        if (area.IsEmpty()) continue;
        const size_t columns = size_t{2} * run.radius + 1 + area.Width();
        const size_t bytes = columns * Kind::kWords * sizeof(uint32_t);
        if (!run.continued) {
            sums[i] = platform::Pages(bytes);
            CHECK_ALLOC(sums[i]);
        }
        if (sums[i].Size() != bytes) return E_FAIL;
    }
    return S_OK;
}

template <class Kind, class Sample = typename Kind::Sample>
HRESULT Blur(const Sample* pInput, Sample* pOutput, int32_t nWidth, int32_t nHeight, int32_t nInStride,
             int32_t nOutStride, int32_t nRadius, SubSumCache* pCache = nullptr,
             CacheMode eMode = CacheMode::WholeImage, std::atomic<bool>* pbLeavesColours = nullptr) {
    CHECK_PTR(pInput);
    CHECK_PTR(pOutput);
    if (nWidth < 1 || nHeight < 1) return S_OK;
    const Plane<const Sample> source{pInput, nWidth, nHeight, static_cast<size_t>(nInStride), Kind::kLanes};
    const Plane<Sample> destination{pOutput, nWidth, nHeight, static_cast<size_t>(nOutStride), Kind::kLanes};
    if (nRadius <= 0) return CopyPlane(source, destination);

    if (!pCache) eMode = CacheMode::WholeImage;
    const bool isFirst = eMode == CacheMode::WholeImage || eMode == CacheMode::FirstBand;
    const bool isLast = eMode == CacheMode::WholeImage || eMode == CacheMode::LastBand;
    SubSumCache ownSums;
    SubSumCache& sums = eMode == CacheMode::WholeImage ? ownSums : *pCache;
    const platform::Pages zeros(static_cast<size_t>(nWidth) * Kind::kLanes * sizeof(Sample));
    CHECK_ALLOC(zeros);
    // A window that covers the whole buffer from every pixel gains nothing by growing.
    const int32_t radius = isFirst && isLast ? std::min(nRadius, std::max(nWidth, nHeight)) : nRadius;
    const BoxMeanRun run{
        .radius = radius,
        .width = nWidth,
        .height = nHeight,
        .top = isFirst ? 0 : std::numeric_limits<int32_t>::min(),
        .bottom = isLast ? nHeight : std::numeric_limits<int32_t>::max(),
        .continued = !isFirst,
        .pbLeavesColours = pbLeavesColours,
        .sums = sums,
        .zeros = zeros,
    };
    // The number of workers may change between two bands.
    const int32_t parts = run.continued ? static_cast<int32_t>(sums.size()) : RegionWorkerCount();
    HRESULT hr = PrepareSums<Kind>(run, sums, parts);
    if (SUCCEEDED(hr)) {
        using Kernel = RegionKernel<Kind::kSplit, INSTRUCTION_SETS(BoxMean<Kind>)>;
        hr = Kernel::Run(source, destination, run, {.parts = parts});
    }
    if (FAILED(hr)) sums.clear();
    return hr;
}

}  // namespace

int32_t FitBoxRadius(int32_t nRadius, int32_t nPictureWidth, int32_t nPictureHeight) {
    return std::min(nRadius, (std::min(nPictureWidth, nPictureHeight) - 1) / 2);
}

HRESULT CFastBlurStrategy::BlurARGB_Horizontal(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth,
                                               int32_t nHeight, int32_t nInStride, int32_t nOutStride,
                                               int32_t nRadius) {
    CHECK_PTR(pInput);
    if (nWidth < 1 || nHeight < 1) return S_OK;
    // The means of all are laid first, but only where some are needed. If the first pixel is transparent,
    // most likely all are: many hosts leave alpha unused.
    for (bool bMeansOfAll = pInput[3] == 0;; bMeansOfAll = true) {
        if (bMeansOfAll) CHECK_HR(BlurARGB(pInput, pOutput, nWidth, nHeight, nInStride, nOutStride, nRadius));
        std::atomic<bool> bLeavesColours = false;
        CHECK_HR(Blur<OpaquePicture>(pInput, pOutput, nWidth, nHeight, nInStride, nOutStride, nRadius,
                                     nullptr, CacheMode::WholeImage, &bLeavesColours));
        if (bMeansOfAll || !bLeavesColours) return S_OK;
    }
}

HRESULT CFastBlurStrategy::BlurLuminance(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth,
                                         int32_t nHeight, int32_t nStride, int32_t nRadius) {
    return Blur<Luminance>(pInput, pOutput, nWidth, nHeight, nStride, nStride, nRadius);
}

HRESULT CFastBlurStrategy::BlurAlpha(const uint8_t* pInput, uint8_t* pOutput, int32_t nWidth, int32_t nHeight,
                                     int32_t nStride, int32_t nRadius) {
    return Blur<Alpha>(pInput, pOutput, nWidth, nHeight, nStride, nStride, nRadius);
}

HRESULT CFastBlurStrategy::BlurARGB(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth,
                                    int32_t nHeight, int32_t nInStride, int32_t nOutStride, int32_t nRadius,
                                    SubSumCache* pCache, CacheMode eMode) {
    return Blur<Picture>(pInput, pOutput, nWidth, nHeight, nInStride, nOutStride, nRadius, pCache, eMode);
}

}  // namespace pixora
