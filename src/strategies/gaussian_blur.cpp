/*
 * Blurs 16-bit planes with a Gaussian bell, either in float or in integer arithmetic. The public
 * calls settle radius and sigma, then BlurAsGiven computes half a bell, sets aside working memory
 * for all parts and hands both to a kernel that runs over the rows in parallel. SetParam fixes the
 * sigma that later blurs of the same object use, whereas the radius comes with each call.
 * GaussianBlur needs no object and derives sigma from its own argument.
 */
#include "strategies/gaussian_blur.h"

#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/pages.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

// A blur into 32-bit samples keeps one more decimal digit.
template <class Sample>
constexpr uint32_t kTimes = sizeof(Sample) == 4 ? 10 : 1;

constexpr uint32_t kWeightOfAll = 32768;  // of the integer weights, give or take rounding
constexpr int32_t kStrip = 2048;          // columns that stay in the cache with all rows around them

template <class Weight, class Sample>
struct GaussianRun {
    int32_t radius = 0;
    std::vector<Weight> weights;  // one half of the bell, its middle first
    size_t samples = 0;           // working memory of each part
    platform::Pages memory;

    // The parts' memories lie one behind the other, samples apart, so the allocation must cover as
    // many parts as the kernel is run with.
    Sample* MemoryOf(const RegionPart& part) const { return memory.Data<Sample>() + samples * part.index; }
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "platform/gaussian.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/gaussian_blur.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// One half of a bell whose weights sum up to 1, its middle first.
std::vector<double> HalfBell(int32_t radius, double sigma) {
    std::vector<double> bell(radius + 1, 1.0);
    // The middle counts once, the other weights twice, for both sides. Radius 1 and sigma 1 give 1
    // and 0.6065, the sum 2.2131, and so the weights 0.4519 and 0.2741.
    double sum = 1.0;
    for (int32_t k = 1; k <= radius; ++k) {
        const double distance = k / sigma;
        bell[k] = std::exp(-0.5 * distance * distance);
        sum += 2.0 * bell[k];
    }
    for (double& weight : bell) weight /= sum;
    return bell;
}

enum class Arithmetic { Float, Integer };

// A full radius ends where the bell has sunk to 1 / 13,000 of its height.
double SigmaOf(float fRadius) {
    const float squared = fRadius * fRadius;
    return std::sqrt(squared / 18.956539154052734);
}

template <class Sample>
HRESULT BlurAsGiven(Plane<const uint16_t> source, Plane<Sample> destination, int32_t radius, double sigma,
                    Arithmetic arithmetic) {
    const int32_t nWidth = source.width;
    if (radius > 0 && sigma == 0.0) {
        DbgLog(" CGaussianBlurStrategy : m_fn1DGaussianValue dStdDev error Warning\n");
        // With radius 0 the float branch below is taken, whichever arithmetic was asked for.
        radius = 0;
    }
    const std::vector<double> bell = HalfBell(radius, sigma);

    // Radius 0 copies; the integer weights would round there.
    if (arithmetic == Arithmetic::Float || radius == 0) {
        const int32_t parts = RegionPartCount();
        GaussianRun<float, float> run{radius, {bell.begin(), bell.end()}};
        // Room for one strip with a margin of radius on both sides: 5,000 columns and radius 10
        // take 2,048 + 20 floats per part.
        run.samples = size_t{2} * radius + std::min(nWidth, kStrip);
        run.memory = platform::Pages::Scratch(run.samples * parts * sizeof(float));
        CHECK_ALLOC(run.memory);
        using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(BlurInFloat<Sample>)>;
        return Kernel::Run(source, destination, run, {.parts = parts});
    }

    DbgLog(" CGaussianBlurStrategy : m_fnGen1DGaussianMask nRadius : %d standard deviation : %f", radius,
           sigma);
    GaussianRun<uint32_t, uint16_t> run{radius};
    for (const double weight : bell) {
        // Adding 0.5 before the cut rounds to the nearest. The weights 0.4519 and 0.2741 become
        // 14807 and 8981, which sum up to 32769 over the whole bell.
        run.weights.push_back(static_cast<uint32_t>(weight * kWeightOfAll + 0.5));
    }
    // The middle is the largest weight; if it rounds to 0, so do all others and the result would
    // be black.
    if (run.weights[0] == 0) {
        DbgLog(" CGaussianBlurStrategy : BlurARGB Gaussian sum error location 1 \n");
        return E_FAIL;
    }
    const int32_t parts = RegionWorkerCount();  // each begins by filling its ring of rows
    // Holds 2 · radius + 1 rows of full width for each part. Starting with size_t keeps the
    // product out of 32-bit arithmetic.
    run.samples = (size_t{2} * radius + 1) * nWidth;
    run.memory = platform::Pages::Scratch(run.samples * parts * sizeof(uint16_t));
    if (!run.memory) {
        DbgLog("CGaussianBlurStrategy : BlurARGB pTmpBuffer or pTmpBufferIdx memory error \n");
        return E_OUTOFMEMORY;
    }
    using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(BlurInIntegers<Sample>)>;
    return Kernel::Run(source, destination, run, {.parts = parts});
}

template <class Sample>
HRESULT Blur(const uint16_t* pInput, Sample* pOutput, int32_t nWidth, int32_t nHeight, int32_t nStride,
             int32_t nRadius, double sigma, Arithmetic arithmetic) {
    CHECK_PTR(pInput);
    CHECK_PTR(pOutput);
    // An empty image counts as done, but only after the pointers have been checked.
    if (nWidth < 1 || nHeight < 1) return S_OK;
    const Plane<const uint16_t> source{pInput, nWidth, nHeight, static_cast<size_t>(nStride)};
    const Plane<Sample> destination{pOutput, nWidth, nHeight, static_cast<size_t>(nStride)};
    // Keeps the window of 2 · radius + 1 samples within the shorter side: 5 allows radius 2, 4
    // only 1. Larger radii are cut down silently, negative ones become 0.
    const int32_t largest = (std::min(nWidth, nHeight) - 1) / 2;
    return BlurAsGiven(source, destination, std::clamp(nRadius, 0, largest), sigma, arithmetic);
}

}  // namespace

// fRadius only shapes the bell, nRadius says where it is cut off. Unlike Blur, this refuses an
// unfit radius instead of limiting it, and it allows windows wider than the image: a side of 5
// accepts radius 4.
HRESULT GaussianBlur(Plane<const uint16_t> source, Plane<uint16_t> destination, float fRadius,
                     int32_t nRadius) {
    CHECK_PTR(source.first);
    CHECK_PTR(destination.first);
    if (nRadius < 0 || nRadius >= std::min(source.width, source.height)) return E_INVALIDARG;
    return BlurAsGiven(source, destination, nRadius, SigmaOf(fRadius), Arithmetic::Float);
}

HRESULT CGaussianBlurStrategy::SetParam(const GaussianBlurParam* pParam) {
    CHECK_PTR(pParam);
    if (pParam->nType != 1) return E_FAIL;
    // An fSigma of exactly -1 asks for a sigma derived from fRadius. A refused parameter leaves
    // the earlier sigma in place.
    m_dSigma = pParam->fSigma == -1.0f ? SigmaOf(pParam->fRadius) : pParam->fSigma;
    return S_OK;
}

HRESULT CGaussianBlurStrategy::BlurLuminance(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth,
                                             int32_t nHeight, int32_t nStride, int32_t nRadius) {
    return Blur(pInput, pOutput, nWidth, nHeight, nStride, nRadius, m_dSigma, Arithmetic::Integer);
}

HRESULT CGaussianBlurStrategy::BlurARGB(const uint16_t* pInput, int32_t* pOutput, int32_t nWidth,
                                        int32_t nHeight, int32_t nStride, int32_t nRadius) {
    return Blur(pInput, pOutput, nWidth, nHeight, nStride, nRadius, m_dSigma, Arithmetic::Integer);
}

// Differs from CGaussianBlurStrategy in the arithmetic alone: the weights stay fractions, so none
// of them is rounded to a multiple of 1 / 32768.
HRESULT CGaussianBlurIppStrategy::BlurLuminance(const uint16_t* pInput, uint16_t* pOutput, int32_t nWidth,
                                                int32_t nHeight, int32_t nStride, int32_t nRadius) {
    return Blur(pInput, pOutput, nWidth, nHeight, nStride, nRadius, m_dSigma, Arithmetic::Float);
}

HRESULT CGaussianBlurIppStrategy::BlurARGB(const uint16_t* pInput, int32_t* pOutput, int32_t nWidth,
                                           int32_t nHeight, int32_t nStride, int32_t nRadius) {
    return Blur(pInput, pOutput, nWidth, nHeight, nStride, nRadius, m_dSigma, Arithmetic::Float);
}

}  // namespace pixora
