/*
 * Changes local contrast in two steps that the caller runs in order: GetBlur makes a wide blur,
 * then SetClarity moves the samples relative to it. The steps are apart so that one blur can serve
 * several amounts. The radius comes from the size of the whole picture, so a part of it is treated
 * as the whole would be.
 */
#include "effects/light/clarity.h"

#include <algorithm>

#include "effects/light/clarity_task.h"
#include "effects/light/clarity_weights.h"
#include "pixel/pixel_words.h"
#include "platform/prefetch.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"
#include "strategies/box_blur.h"

namespace pixora {
namespace {

struct Clarity {
    Plane<const uint16_t> blur;
    // Only a reference: the weights live in SetClarity and must outlast the run of the kernel.
    const ClarityWeights& weights;
    double dGain;
    int32_t nBoundary;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/store_colours.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/light/clarity.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

int32_t CClarityAdjuster::GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight) {
    // A picture of 4000 by 3000 gets 3000 / 64 = 46. A shorter side below 64 gives a radius of 0.
    return std::min(nImgWidth, nImgHeight) / 64;
}

HRESULT CClarityAdjuster::GetBlur(const PixelBuffer& pixelBufferIn, int32_t nImgWidth, int32_t nImgHeight,
                                  const PixelBuffer& blurMask) const {
    return CFastBlurStrategy().BlurARGB(pixelBufferIn.pBuffer, blurMask.pBuffer, pixelBufferIn.nWidth,
                                        pixelBufferIn.nHeight, pixelBufferIn.nStride, blurMask.nStride,
                                        GetNeighborSize(nImgWidth, nImgHeight));
}

HRESULT CClarityAdjuster::SetClarity(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                                     const PixelBuffer& pixelBufferBlur, double dClarity) const {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    CHECK_PTR(pixelBufferBlur.pBuffer);
    const ClarityWeights weights(pixelBufferSrc);
    // The braces fill Clarity in the order of its fields. The gain has the sign of dClarity: 60
    // gives 0.3, away from the blur, and -60 gives -0.3, towards it.
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(PushFromBlur)>::Run(
        pixelBufferSrc.View(), pixelBufferDst.View(),
        {pixelBufferBlur.View(), weights, GetGain(dClarity), pixelBufferSrc.nChannelBoundary});
}

TaskRows ClarityTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetClarity>(TASK_CLARITY, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
