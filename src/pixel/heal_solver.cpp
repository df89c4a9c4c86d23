#include "pixel/heal_solver.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "platform/pages.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

constexpr int32_t kColours = 3;

// Zero-filled memory for `count` values.
template <class T>
class Values {
public:
    explicit Values(size_t count) : m_pages(count * sizeof(T)) {}
    explicit operator bool() const { return static_cast<bool>(m_pages); }
    operator T*() const { return m_pages.template Data<T>(); }

private:
    platform::Pages m_pages;
};

// A sparse matrix: row i holds the values pRowptr[i] to pRowptr[i + 1] - 1, in the columns pColptr names.
struct CSRContent {
    Values<int32_t> pColptr;
    Values<int32_t> pRowptr;
    Values<float> pValue;

    CSRContent(size_t rows, size_t capacity) : pColptr(capacity), pRowptr(rows + 1), pValue(capacity) {}
    explicit operator bool() const { return pColptr && pRowptr && pValue; }
};

// output = matrix * vector; answers vector * output.
double Multiply(const int32_t* columns, const int32_t* rows, const float* values, int32_t n,
                const double* vector, double* output) {
    double product = 0;
    for (int32_t i = 0; i < n; ++i) {
        double sum = 0;
        for (int32_t k = rows[i]; k < rows[i + 1]; ++k) sum += values[k] * vector[columns[k]];
        output[i] = sum;
        product += sum * vector[i];
    }
    return product;
}

// A patch with its unknown pixels numbered row by row.
struct Patch {
    const uint16_t* pMask;
    int32_t nChannels;
    int32_t nWidth;
    int32_t nHeight;
    double fBoundary;
    const int32_t* pNumbers = nullptr;  // of the unknown pixels, from 1; 0 for all others

    template <class F>
    void ForEachUnknown(F function) const {
        for (int32_t y = 1; y < nHeight - 1; ++y) {
            for (int32_t x = 1; x < nWidth - 1; ++x) {
                const size_t pixel = static_cast<size_t>(nWidth) * y + x;
                if (pMask[pixel] == kHealUnknown) function(x, y, pixel);
            }
        }
    }
};

// The equations of the three colours. They share the matrix, because it depends on the mask alone.
struct System {
    int32_t n;
    CSRContent matrix;
    Values<double> sides;      // right-hand sides, n for each colour
    Values<double> solutions;  // likewise

    explicit System(int32_t unknowns)
        : n(unknowns),
          matrix(unknowns, size_t{5} * unknowns),
          sides(size_t{kColours} * unknowns),
          solutions(size_t{kColours} * unknowns) {}
    explicit operator bool() const { return matrix && sides && solutions; }

    double& Side(int32_t c, int32_t k) const { return sides[static_cast<size_t>(n) * c + k]; }
    double& Solution(int32_t c, int32_t k) const { return solutions[static_cast<size_t>(n) * c + k]; }
};

// At each unknown pixel the sum of the neighbours less the pixel for each of them is the divergence.
void FillEquations(const Patch& patch, const int32_t* pDiv, const uint16_t* pTar, const System& system) {
    int32_t k = 0, stored = 0;
    const auto store = [&](int32_t column, float value) {
        system.matrix.pColptr[stored] = column;
        system.matrix.pValue[stored++] = value;
    };
    patch.ForEachUnknown([&](int32_t, int32_t, size_t pixel) {
        system.matrix.pRowptr[k] = stored;
        for (int32_t c = 0; c < kColours; ++c) {
            system.Side(c, k) = pDiv[pixel * patch.nChannels + c] / patch.fBoundary;
        }
        float diagonal = -4.0f;
        const auto visit = [&](size_t neighbour) {
            if (const int32_t number = patch.pNumbers[neighbour]) {
                store(number - 1, 1.0f);
            } else if (patch.pMask[neighbour] == kHealKnown) {
                for (int32_t c = 0; c < kColours; ++c) {
                    system.Side(c, k) -= pTar[neighbour * patch.nChannels + c] / patch.fBoundary;
                }
            } else {
                diagonal += 1.0f;
            }
        };
        visit(pixel - patch.nWidth);
        visit(pixel - 1);
        const int32_t place = stored;
        store(k, 0.0f);
        visit(pixel + 1);
        visit(pixel + patch.nWidth);
        system.matrix.pValue[place] = diagonal;
        ++k;
    });
    system.matrix.pRowptr[k] = stored;
}

uint16_t ToSample(double value, double boundary) {
    return SaturatingCast<uint16_t>(std::clamp(value, 0.0, 1.0) * boundary + 0.5);
}

// Spreads each pixel of the reduced patch over 4 x 4 pixels of the prediction.
void WritePrediction(const Patch& patch, const System& system, const uint16_t* pTar, uint16_t* pPredict,
                     int32_t nRadius) {
    const int32_t side = 2 * nRadius + 1;
    patch.ForEachUnknown([&](int32_t x, int32_t y, size_t pixel) {
        const size_t corners[] = {pixel, pixel + 1, pixel + patch.nWidth, pixel + patch.nWidth + 1};
        for (int32_t c = 0; c < kColours; ++c) {
            const double own = system.Solution(c, patch.pNumbers[pixel] - 1);
            double values[4];
            for (int i = 0; i < 4; ++i) {
                const int32_t number = patch.pNumbers[corners[i]];
                values[i] = number ? system.Solution(c, number - 1)
                            : patch.pMask[corners[i]] == kHealKnown
                                ? pTar[corners[i] * patch.nChannels + c] / patch.fBoundary
                                : own;
            }
            for (int32_t j = 0; j < 4 && 4 * y + j < side; ++j) {
                for (int32_t i = 0; i < 4 && 4 * x + i < side; ++i) {
                    const double a = i / 4.0, b = j / 4.0;
                    const double value = (1 - b) * ((1 - a) * values[0] + a * values[1]) +
                                         b * ((1 - a) * values[2] + a * values[3]);
                    const size_t place = static_cast<size_t>(side) * (4 * y + j) + (4 * x + i);
                    pPredict[place * patch.nChannels + c] = ToSample(value, patch.fBoundary);
                }
            }
        }
    });
}

}  // namespace

HRESULT GetMaskedGradient(const uint16_t* pSrc, const uint16_t* pMask, int32_t nChannels, int32_t nWidth,
                          int32_t nHeight, int32_t* pDstGradX, int32_t* pDstGradY) {
    CHECK_PTR(pSrc);
    CHECK_PTR(pMask);
    CHECK_PTR(pDstGradX);
    CHECK_PTR(pDstGradY);
    const size_t row = static_cast<size_t>(nWidth) * nChannels;
    std::fill_n(pDstGradX, row * nHeight, 0);
    std::fill_n(pDstGradY, row * nHeight, 0);
    for (int32_t y = 0; y < nHeight - 1; ++y) {
        for (int32_t x = 0; x < nWidth - 1; ++x) {
            const uint16_t* mask = pMask + static_cast<size_t>(nWidth) * y + x;
            if (mask[0] == kHealOutside) continue;
            const size_t at = row * y + static_cast<size_t>(x) * nChannels;
            for (int32_t c = 0; c < kColours; ++c) {
                const int32_t sample = pSrc[at + c];
                if (mask[1] != kHealOutside) pDstGradX[at + c] = pSrc[at + nChannels + c] - sample;
                if (mask[nWidth] != kHealOutside) pDstGradY[at + c] = pSrc[at + row + c] - sample;
            }
        }
    }
    return S_OK;
}

HRESULT GetMaskedDivergence(const uint16_t* pMask, const int32_t* pSrcGradX, const int32_t* pSrcGradY,
                            int32_t nChannels, int32_t nWidth, int32_t nHeight, int32_t* pDstDiv) {
    CHECK_PTR(pMask);
    CHECK_PTR(pSrcGradX);
    CHECK_PTR(pSrcGradY);
    CHECK_PTR(pDstDiv);
    const size_t row = static_cast<size_t>(nWidth) * nChannels;
    std::fill_n(pDstDiv, row * nHeight, 0);
    for (int32_t y = 1; y < nHeight; ++y) {
        for (int32_t x = 1; x < nWidth; ++x) {
            if (pMask[static_cast<size_t>(nWidth) * y + x] == kHealOutside) continue;
            const size_t at = row * y + static_cast<size_t>(x) * nChannels;
            for (size_t i = at; i < at + nChannels; ++i) {
                pDstDiv[i] = pSrcGradX[i] - pSrcGradX[i - nChannels] + pSrcGradY[i] - pSrcGradY[i - row];
            }
        }
    }
    return S_OK;
}

HRESULT CCSRMatrix::CovariantDerivativeSolver(const uint16_t* pMask, const int32_t* pDiv, int32_t nChannels,
                                              int32_t nWidth, int32_t nHeight, int32_t nBoundary,
                                              uint16_t* pTar, uint16_t* pPredict, int32_t nRadius,
                                              bool bFirstPass) const {
    CHECK_PTR(pTar);
    CHECK_PTR(pMask);
    CHECK_PTR(pDiv);
    CHECK_PTR(pPredict);
    Patch patch{pMask, nChannels, nWidth, nHeight, static_cast<double>(nBoundary)};
    int32_t n = 0;
    patch.ForEachUnknown([&](int32_t, int32_t, size_t) { ++n; });
    if (n == 0) {
        DbgLog("CCSRMatrix : m_fnCovariantDerivativeSolver : No masked pixels found");
        return S_OK;
    }
    DbgLog("CCSRMatrix : m_fnCovariantDerivativeSolver : Solving (%d), (%d) with (%d) unknowns", nWidth,
           nHeight, n);
    const Values<int32_t> numbers(static_cast<size_t>(nWidth) * nHeight);
    const System system(n);
    if (!numbers || !system) {
        if (!system.matrix) DbgLog("CCSRMatrix : CSR_create Create Matrix Content Out of Memory");
        DbgLog("CCSRMatrix : m_fnCovariantDerivativeSolver Out of Memory");
        return E_OUTOFMEMORY;
    }
    patch.pNumbers = numbers;
    int32_t number = 0;
    patch.ForEachUnknown([&](int32_t, int32_t, size_t pixel) {
        for (int32_t c = 0; c < kColours; ++c) {
            system.Solution(c, number) = bFirstPass ? 0.5 : pPredict[pixel * nChannels + c] / patch.fBoundary;
        }
        numbers[pixel] = ++number;
    });
    FillEquations(patch, pDiv, pTar, system);

    const auto solve = [&](const RegionPart& part) {
        const int32_t c = kColours - 1 - part.index;  // red first
        return ConjGradSolver(system.matrix.pColptr, system.matrix.pRowptr, system.matrix.pValue,
                              &system.Side(c, 0), n, &system.Solution(c, 0), bFirstPass);
    };
    const MVRECT colours{0, 0, 1, kColours};
    const HRESULT hr = detail::RunRegion(colours, colours, Split::Rows, kColours, detail::PartCall(solve));
    if (FAILED(hr)) return hr;

    if (bFirstPass) {
        WritePrediction(patch, system, pTar, pPredict, nRadius);
        return S_OK;
    }
    patch.ForEachUnknown([&](int32_t, int32_t, size_t pixel) {
        for (int32_t c = 0; c < kColours; ++c) {
            pTar[pixel * nChannels + c] = ToSample(system.Solution(c, numbers[pixel] - 1), patch.fBoundary);
        }
    });
    return S_OK;
}

HRESULT CCSRMatrix::ConjGradSolver(const int32_t* pColptr, const int32_t* pRowptr, const float* pValue,
                                   double* pInput, int32_t n, double* pOutput, bool bFirstPass) const {
    CHECK_PTR(pColptr);
    CHECK_PTR(pRowptr);
    CHECK_PTR(pValue);
    CHECK_PTR(pInput);
    CHECK_PTR(pOutput);
    const Values<double> direction(n), product(n);
    if (!direction || !product) {
        DbgLog("CCSRMatrix : ConjGradSolver Out of Memory");
        return E_OUTOFMEMORY;
    }
    double* const residual = pInput;
    double length = 0;  // of the residual, squared
    Multiply(pColptr, pRowptr, pValue, n, pOutput, product);
    for (int32_t i = 0; i < n; ++i) {
        residual[i] -= product[i];
        direction[i] = residual[i];
        length += residual[i] * residual[i];
    }
    if (length == 0) return S_OK;

    const double tolerance = 1e-05 + (bFirstPass ? 0 : n * 0.00999 / 196344);
    const auto maxSteps = static_cast<int64_t>(std::max(10000.0, 50 * std::sqrt(n)));
    for (int64_t step = 0; step < maxSteps; ++step) {
        const double curvature = Multiply(pColptr, pRowptr, pValue, n, direction, product);
        if (curvature == 0 || !std::isfinite(curvature)) return E_FAIL;
        const double stepLength = length / curvature;
        double next = 0;
        for (int32_t i = 0; i < n; ++i) {
            residual[i] -= stepLength * product[i];
            pOutput[i] = std::clamp(direction[i] * stepLength + pOutput[i], 0.0, 1.0);
            next += residual[i] * residual[i];
        }
        if (next <= tolerance) return S_OK;
        for (int32_t i = 0; i < n; ++i) direction[i] = residual[i] + next / length * direction[i];
        length = next;
    }
    DbgLog("CCSRMatrix : ConjGradSolver stopped after (%d) steps without a solution",
           static_cast<int>(maxSteps));
    return E_FAIL;
}

}  // namespace pixora
