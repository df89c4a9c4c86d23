// CIE L*a*b* and L*u*v* of working-space colours as integers: the CIE value times 655.35, so L is 0..65535.
#pragma once

#include <cstdint>
#include <type_traits>

#include "pixora/result.h"

namespace pixora {

// Rows hold pixels of blue, green, red and alpha; alpha stays. Kernels convert a part of a row at a time, so
// that the planes stay in the cache. Each pixel gets what the single-colour form gives.
class CLABColorContext {
public:
    CLABColorContext();

    // Single colours: red, green, blue and L, a, b. A colour brighter than white keeps its hue.
    HRESULT RGBToLAB(const uint16_t* RGB, int32_t* LAB) const;
    HRESULT LABToRGB(const int32_t* LAB, uint16_t* RGB) const;

    HRESULT RGBToLABRow(const uint16_t* pSrcBuffer, uint16_t* pLBufferDst, int32_t* pC1BufferDst,
                        int32_t* pC2BufferDst, int32_t nCount) const;
    HRESULT RGBToLRow(const uint16_t* pSrcBuffer, uint16_t* pLBufferDst, int32_t nCount) const;
    HRESULT LABToRGBRow(const uint16_t* pLBufferSrc, const int32_t* pC1BufferSrc, const int32_t* pC2BufferSrc,
                        uint16_t* pDestBuffer, int32_t nCount) const;

    // The LAB function f of X, Y or Z, all scaled by 65535.
    uint16_t m_pnXYZtoLABTable[65536];
};

class CLUVColorContext {
public:
    CLUVColorContext();

    void RGBToLUV(uint16_t R, uint16_t G, uint16_t B, int32_t& L, int32_t& u, int32_t& v) const;
    void LUVToRGB(int32_t L, int32_t u, int32_t v, uint16_t& R, uint16_t& G, uint16_t& B) const;

    void RGBToLUVRow(const uint16_t* pSrc, int32_t* L, int32_t* U, int32_t* V, int32_t nCount) const;
    void LUVToRGBRow(const int32_t* L, const int32_t* U, const int32_t* V, uint16_t* pDst,
                     int32_t nCount) const;

    // L of Y, which is scaled by 65535.
    uint16_t m_pnY2LTable[65536];
};

static_assert(std::is_trivially_destructible_v<CLABColorContext>);

extern const CLABColorContext g_LABColorContext;

}  // namespace pixora
