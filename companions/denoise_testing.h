/*
 * Wraps sample planes as the records a denoiser takes, and makes denoisers with their settings
 * already applied.
 */
#pragma once

#include <memory>

#include "pixora/companions/denoise.h"
#include "roles_testing.h"
#include "runtime/region_kernel.h"

namespace pixora::testing {

// The record borrows the samples, which must outlive it. Its stride counts bytes: 100 samples
// become 200.
inline DenoiseImage RecordOf(Plane<const uint16_t> pixels, int32_t nStartX = 0, int32_t nStartY = 0) {
    return {.nWidth = pixels.width,
            .nHeight = pixels.height,
            .nStride = static_cast<int32_t>(pixels.stride * 2),
            .pData = const_cast<uint16_t*>(pixels.first),
            .nStartX = nStartX,
            .nStartY = nStartY};
}

// Without an argument the defaults of DenoiseValues are still set one by one. The last owner calls
// Release, not delete.
inline std::shared_ptr<IDenoise> MakeDenoiser(const DenoiseValues& values = {}) {
    const auto pDenoise = MakeRole<IDenoise>(companions::MakeDenoise, IID_IDenoise);
    pDenoise->SetLAmount(values.nLAmount);
    pDenoise->SetLDetail(values.nLDetail);
    pDenoise->SetLThird(values.nLThird);
    pDenoise->SetCAmount(values.nCAmount);
    pDenoise->SetCDetail(values.nCDetail);
    return pDenoise;
}

}  // namespace pixora::testing
