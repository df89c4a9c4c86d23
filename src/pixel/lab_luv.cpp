#include "pixel/lab_luv.h"

#include <algorithm>
#include <cmath>

#include "runtime/check.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

struct LAB {
    int32_t L, a, b;
};
struct Chroma {
    int32_t u, v;
};
struct RGB {
    int32_t red, green, blue;
};

// u' and v' of the white point, D50.
constexpr double kWhiteU = 0.20916005282038627;
constexpr double kWhiteV = 0.4880733845448851;

// X, Y and Z in fixed point. X of L*a*b* is relative to white, where Z equals blue.
[[gnu::always_inline]] inline int32_t WhiteX(int32_t red, int32_t green, int32_t blue) {
    return (13554 * red + 2297 * green + 533 * blue + 8192) >> 14;
}
[[gnu::always_inline]] inline int32_t LinearY(int32_t red, int32_t green, int32_t blue) {
    return (4719 * red + 11663 * green + blue + 8192) >> 14;
}

// L = 1.16 fY - 10485.6, rounded.
[[gnu::always_inline]] inline LAB ToLAB(int32_t fX, int32_t fY, int32_t fZ) {
    return {(116 * fY - 1048510) / 100, 5 * (fX - fY), 2 * (fY - fZ)};
}

// X, Y or Z from its f, both scaled by 65535. Dark colours lie on the straight part and may be negative.
[[gnu::always_inline]] inline int32_t FromF(int32_t f) {
    constexpr int32_t kHighest = 166457;  // 2.54: far above white
    const double x = std::min(f, kHighest) * (1 / 65535.0);
    const auto cube = static_cast<int32_t>(65535 * (x * x * x) + 0.5);
    const auto line = static_cast<int32_t>(8415.949659 * (x - 0.137931) + 0.5);
    // A condition would become a branch, and then there is no vector code. The limit is 0.206893.
    const int32_t bright = -(f >= 13559);
    return (cube & bright) | (line & ~bright);
}

// Not-a-number gives 0.
[[gnu::always_inline]] inline int32_t ToSample(double value) {
    const double positive = value > 0 ? value : 0;
    return static_cast<int32_t>(positive < 65535 ? positive : 65535);
}

[[gnu::always_inline]] inline RGB FromLAB(int32_t L, int32_t a, int32_t b) {
    const int32_t fY = (100 * L + 1048618) / 116;  // (L + 10485.6) / 1.16, rounded
    const double X = FromF(fY + a / 5), Y = FromF(fY), Z = FromF(fY - b / 2);
    const double red = 1.2977854 * X - 0.2556075 * Y - 0.0421779 * Z;
    const double green = -0.5251131 * X + 1.5081673 * Y + 0.0169457 * Z;
    const double scale = 65535 / std::max(std::max(red, green), std::max(Z, 65535.0));
    const auto sample = [=](double value) { return std::max(static_cast<int32_t>(value * scale), 0); };
    return {sample(red), sample(green), sample(Z)};
}

[[gnu::always_inline]] inline Chroma ToUV(int32_t L, int32_t red, int32_t green, int32_t blue) {
    const int32_t X = (13069 * red + 2215 * green + 514 * blue + 8192) >> 14;
    const int32_t Y = LinearY(red, green, blue);
    const int32_t Z = (13520 * blue + 8192) >> 14;
    const double share = 1.0 / std::max(X + 15 * Y + 3 * Z, 1);
    return {static_cast<int32_t>(13 * L * (4 * X * share - kWhiteU) + 0.5),
            static_cast<int32_t>(13 * L * (9 * Y * share - kWhiteV) + 0.5)};
}

[[gnu::always_inline]] inline RGB FromLUV(int32_t L, int32_t u, int32_t v) {
    const int32_t inRange = std::clamp(L, 0, 65535);
    const double lightness = inRange * (100 / 65535.0);
    const double root = (lightness + 16) * (1 / 116.0);
    const double Y = lightness > 8 ? root * root * root : 0.001107056 * lightness;
    // Black has Y = 0, so its chroma does not matter.
    const double share = 1.0 / std::max(13 * inRange, 1);
    const double ratio = Y / (kWhiteV + v * share);
    const double X = 2.25 * (kWhiteU + u * share) * ratio;
    const double Z = 3 * ratio - 5 * Y - X * (1 / 3.0);
    const auto sample = [](double value) { return ToSample(65535 * value + 0.5); };
    return {sample(1.3459433 * X - 0.2556075 * Y - 0.0511118 * Z),
            sample(-0.5445989 * X + 1.5081673 * Y + 0.0205351 * Z), sample(1.2118128 * Z)};
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/store_colours.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "pixel/lab_luv.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

CLABColorContext::CLABColorContext() {
    for (int i = 0; i < 65536; ++i) {
        const double t = i / 65535.0;
        m_pnXYZtoLABTable[i] =
            static_cast<uint16_t>(t > 0.008856 ? 65535 * std::cbrt(t) + 0.5 : 510321.045 * t + 9039.808085);
    }
}

HRESULT CLABColorContext::RGBToLAB(const uint16_t* RGB, int32_t* LAB) const {
    CHECK_PTR(RGB);
    CHECK_PTR(LAB);
    const auto lab = ToLAB(m_pnXYZtoLABTable[WhiteX(RGB[0], RGB[1], RGB[2])],
                           m_pnXYZtoLABTable[LinearY(RGB[0], RGB[1], RGB[2])], m_pnXYZtoLABTable[RGB[2]]);
    LAB[0] = lab.L;
    LAB[1] = lab.a;
    LAB[2] = lab.b;
    return S_OK;
}

HRESULT CLABColorContext::LABToRGB(const int32_t* LAB, uint16_t* RGB) const {
    CHECK_PTR(RGB);
    CHECK_PTR(LAB);
    const auto rgb = FromLAB(LAB[0], LAB[1], LAB[2]);
    RGB[0] = rgb.red;
    RGB[1] = rgb.green;
    RGB[2] = rgb.blue;
    return S_OK;
}

HRESULT CLABColorContext::RGBToLABRow(const uint16_t* pSrcBuffer, uint16_t* pLBufferDst,
                                      int32_t* pC1BufferDst, int32_t* pC2BufferDst, int32_t nCount) const {
    CHECK_PTR(pSrcBuffer);
    CHECK_PTR(pLBufferDst);
    CHECK_PTR(pC1BufferDst);
    CHECK_PTR(pC2BufferDst);
    INSTRUCTION_SETS(RowToLAB)::Choose()(pSrcBuffer, pLBufferDst, pC1BufferDst, pC2BufferDst, nCount,
                                         m_pnXYZtoLABTable);
    return S_OK;
}

HRESULT CLABColorContext::RGBToLRow(const uint16_t* pSrcBuffer, uint16_t* pLBufferDst, int32_t nCount) const {
    CHECK_PTR(pSrcBuffer);
    CHECK_PTR(pLBufferDst);
    INSTRUCTION_SETS(RowToL)::Choose()(pSrcBuffer, pLBufferDst, nCount, m_pnXYZtoLABTable);
    return S_OK;
}

HRESULT CLABColorContext::LABToRGBRow(const uint16_t* pLBufferSrc, const int32_t* pC1BufferSrc,
                                      const int32_t* pC2BufferSrc, uint16_t* pDestBuffer,
                                      int32_t nCount) const {
    CHECK_PTR(pLBufferSrc);
    CHECK_PTR(pC1BufferSrc);
    CHECK_PTR(pC2BufferSrc);
    CHECK_PTR(pDestBuffer);
    INSTRUCTION_SETS(RowFromLAB)::Choose()(pLBufferSrc, pC1BufferSrc, pC2BufferSrc, pDestBuffer, nCount);
    return S_OK;
}

CLUVColorContext::CLUVColorContext() {
    for (int i = 0; i < 65536; ++i) {
        const double y = i / 65535.0;
        const double lightness = y > 0.008856 ? 116 * std::cbrt(y) - 16 : 903.2963 * y;
        m_pnY2LTable[i] = static_cast<uint16_t>(65535 * lightness / 100 + 0.5);
    }
}

void CLUVColorContext::RGBToLUV(uint16_t R, uint16_t G, uint16_t B, int32_t& L, int32_t& u,
                                int32_t& v) const {
    L = m_pnY2LTable[LinearY(R, G, B)];
    const Chroma chroma = ToUV(L, R, G, B);
    u = chroma.u;
    v = chroma.v;
}

void CLUVColorContext::LUVToRGB(int32_t L, int32_t u, int32_t v, uint16_t& R, uint16_t& G,
                                uint16_t& B) const {
    const RGB rgb = FromLUV(L, u, v);
    R = rgb.red;
    G = rgb.green;
    B = rgb.blue;
}

void CLUVColorContext::RGBToLUVRow(const uint16_t* pSrc, int32_t* L, int32_t* U, int32_t* V,
                                   int32_t nCount) const {
    CHECK_PTR_VOID(L);
    CHECK_PTR_VOID(U);
    CHECK_PTR_VOID(V);
    CHECK_PTR_VOID(pSrc);
    INSTRUCTION_SETS(RowToLUV)::Choose()(pSrc, L, U, V, nCount, m_pnY2LTable);
}

void CLUVColorContext::LUVToRGBRow(const int32_t* L, const int32_t* U, const int32_t* V, uint16_t* pDst,
                                   int32_t nCount) const {
    CHECK_PTR_VOID(L);
    CHECK_PTR_VOID(U);
    CHECK_PTR_VOID(V);
    CHECK_PTR_VOID(pDst);
    INSTRUCTION_SETS(RowFromLUV)::Choose()(L, U, V, pDst, nCount);
}

}  // namespace pixora
