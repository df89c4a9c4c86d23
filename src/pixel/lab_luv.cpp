#include "pixel/lab_luv.h"

#include <algorithm>
#include <cmath>

#include "pixel/look_up.h"
#include "pixel/pixel_words.h"
#include "platform/prefetch.h"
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
constexpr float kWhiteU = 0.20916005f;
constexpr float kWhiteV = 0.48807338f;

// X, Y and Z in fixed point. X of L*a*b* is relative to white, where Z equals blue.
[[gnu::always_inline]] inline int32_t WhiteX(int32_t red, int32_t green, int32_t blue) {
    return (13554 * red + 2297 * green + 533 * blue + 8192) >> 14;
}
[[gnu::always_inline]] inline int32_t LinearY(int32_t red, int32_t green, int32_t blue) {
    return (4719 * red + 11663 * green + blue + 8192) >> 14;
}

// Rounds. Not-a-number gives 0.
[[gnu::always_inline]] inline int32_t ToSample(float value) {
    const float positive = value > 0 ? value : 0;
    return static_cast<int32_t>((positive < 65535 ? positive : 65535) + 0.5f);
}

// The conversions calculate in single precision, which comes in eight lanes. Divisions of integers would take
// longer than all the rest; below two million this product is exact.
[[gnu::always_inline]] inline int32_t Share(int32_t value, float share) {
    return static_cast<int32_t>(static_cast<float>(value) * share);
}

// L = 1.16 fY - 10485.6, rounded.
[[gnu::always_inline]] inline LAB ToLAB(int32_t fX, int32_t fY, int32_t fZ) {
    const float L = 1.16f * static_cast<float>(fY) - 10485.1f;
    return {static_cast<int32_t>(L), 5 * (fX - fY), 2 * (fY - fZ)};
}

constexpr float kCube = 1 / (65535.0 * 65535.0);  // of a number scaled by 65535

// X, Y or Z from its f, both scaled by 65535: the cube of f, or below 0.206893 the straight line that goes on
// from there. Dark colours may be negative. With a condition in place of the sum, the compiler would make no
// vector code.
[[gnu::always_inline]] inline float FromF(int32_t f) {
    constexpr int32_t kStraight = 13559, kHighest = 166457;  // 2.54: far above white
    constexpr float kSlope = 1 / 7.787;
    const int32_t limited = std::min(f, kHighest), bent = std::max(limited, kStraight);
    const auto x = static_cast<float>(bent);
    const float value = kCube * (x * x * x) + kSlope * static_cast<float>(limited - bent);
    return static_cast<float>(static_cast<int32_t>(value + 0.5f));
}

[[gnu::always_inline]] inline RGB FromLAB(int32_t L, int32_t a, int32_t b) {
    const auto fY = static_cast<int32_t>((static_cast<float>(L) + 10486.18f) * (1 / 1.16f));
    const float X = FromF(fY + Share(a, 0.2f)), Y = FromF(fY), Z = FromF(fY - Share(b, 0.5f));
    const float red = 1.2977854f * X - 0.2556075f * Y - 0.0421779f * Z;
    const float green = -0.5251131f * X + 1.5081673f * Y + 0.0169457f * Z;
    // The surplus keeps greys grey: their sums may come out a trifle below the sample, and are truncated.
    const float scale = 65535.03f / std::max(std::max(red, green), std::max(Z, 65535.0f));
    const auto sample = [=](float value) { return std::max(static_cast<int32_t>(value * scale), 0); };
    return {sample(red), sample(green), sample(Z)};
}

[[gnu::always_inline]] inline Chroma ToUV(int32_t L, int32_t red, int32_t green, int32_t blue) {
    const int32_t X = (13069 * red + 2215 * green + 514 * blue + 8192) >> 14;
    const int32_t Y = LinearY(red, green, blue);
    const int32_t Z = (13520 * blue + 8192) >> 14;
    const float share = 1 / static_cast<float>(std::max(X + 15 * Y + 3 * Z, 1));
    const auto scale = static_cast<float>(13 * L);
    return {static_cast<int32_t>(scale * (static_cast<float>(4 * X) * share - kWhiteU) + 0.5f),
            static_cast<int32_t>(scale * (static_cast<float>(9 * Y) * share - kWhiteV) + 0.5f)};
}

// Y of L, both scaled by 65535: a cube, or below L* = 8 a straight line through 0.
[[gnu::always_inline]] inline float YFromL(float L) {
    const float f = (L + 10485.6f) * (1 / 1.16f);
    const float cube = kCube * (f * f * f), line = 0.1107056f * L;
    return L > 5242.8f ? cube : line;
}

[[gnu::always_inline]] inline RGB FromLUV(int32_t L, int32_t u, int32_t v) {
    const auto inRange = static_cast<float>(std::clamp(L, 0, 65535));
    const float Y = YFromL(inRange);
    // u' and v', both times 13 L. Black has Y = 0, so its chroma does not matter.
    const float scale = 13 * std::max(inRange, 1.0f);
    const float scaledU = kWhiteU * scale + static_cast<float>(u);
    const float ratio = Y / (kWhiteV * scale + static_cast<float>(v));
    const float X = 2.25f * scaledU * ratio;
    const float Z = 3 * scale * ratio - 5 * Y - X * (1 / 3.0f);
    return {ToSample(1.3459433f * X - 0.2556075f * Y - 0.0511118f * Z),
            ToSample(-0.5445989f * X + 1.5081673f * Y + 0.0205351f * Z), ToSample(1.2118128f * Z)};
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/store_colours.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "pixel/lab_luv.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

const CLABColorContext g_LABColorContext;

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
