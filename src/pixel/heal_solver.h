// The mathematics of healing. A disc takes the texture of another place and the colours of its surroundings:
// inside, its Laplacian is that of the source patch, and on its border it meets the target.
//
// Patches are square blocks of 16-bit pixels without gaps between their rows. The mask has one value a pixel.
#pragma once

#include <cstdint>

#include "pixora/result.h"

namespace pixora {

enum HealMask : uint16_t {
    kHealKnown = 0,    // keeps its target value, which the solution meets
    kHealUnknown = 1,  // to be computed; never on the outermost rows and columns
    kHealOutside = 2,  // outside the picture; connects nothing
};

// Differences to the right and lower neighbour of each pixel, for blue, green and red. Across pixels outside
// the picture they are 0.
HRESULT GetMaskedGradient(const uint16_t* pSrc, const uint16_t* pMask, int32_t nChannels, int32_t nWidth,
                          int32_t nHeight, int32_t* pDstGradX, int32_t* pDstGradY);

HRESULT GetMaskedDivergence(const uint16_t* pMask, const int32_t* pSrcGradX, const int32_t* pSrcGradY,
                            int32_t nChannels, int32_t nWidth, int32_t nHeight, int32_t* pDstDiv);

class CCSRMatrix {
public:
    // Solves for blue, green and red of the unknown pixels; alpha stays. nBoundary is the largest sample.
    //
    // The first pass solves a patch of every fourth pixel and writes the solution, enlarged four times, into
    // pPredict, a patch of 2 * nRadius + 1 pixels a side. The second pass starts from there and writes into
    // the full patch pTar. A failure writes nothing; E_FAIL means that the system has no solution.
    HRESULT CovariantDerivativeSolver(const uint16_t* pMask, const int32_t* pDiv, int32_t nChannels,
                                      int32_t nWidth, int32_t nHeight, int32_t nBoundary, uint16_t* pTar,
                                      uint16_t* pPredict, int32_t nRadius, bool bFirstPass) const;

    // Conjugate gradients for the symmetric n x n matrix whose row i holds the values pRowptr[i] to
    // pRowptr[i + 1] - 1. Starts from pOutput and keeps it between 0 and 1; uses pInput, the right-hand side,
    // up.
    HRESULT ConjGradSolver(const int32_t* pColptr, const int32_t* pRowptr, const float* pValue,
                           double* pInput, int32_t n, double* pOutput, bool bFirstPass) const;
};

}  // namespace pixora
