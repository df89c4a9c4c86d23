/*
 * Converts single colours between RGB and XYZ, YUV, HSL, HSV and LAB, as three doubles each, and
 * between RGB bytes and an integer HSL. The constructor derives the XYZ matrices from the
 * primaries and the white point. XYZ, HSL and HSV go through GammaToLinear or LinearToGamma, so
 * they follow the context's curve; YUV calls the power helpers directly, and LAB uses the sRGB
 * curve whatever the mode. The double conversions return an error for null pointers before they
 * write.
 */
#include "pixel/rgb_context.h"

#include <algorithm>
#include <cmath>

#include "pixel/matrix3.h"
#include "pixel/srgb_curve.h"
#include "runtime/check.h"

namespace pixora {
namespace {

// One exponent for both directions, so that the two power helpers undo each other.
constexpr double kPower = 2.19921875;

// The circle, full saturation and full lightness of integer HSL, and a sixth and a third of the circle.
constexpr int32_t kFull = 65532;
// 65532 divides evenly: a sixth is 10922 and a third 21844, so the sectors of the circle meet
// without a gap.
constexpr int32_t kSixth = kFull / 6;
constexpr int32_t kThird = kFull / 3;

// Each value is read before its own place is written, so in and out may be the same array.
template <class F>
void ForEachChannel(const double* in, double* out, F function) {
    for (int i = 0; i < 3; ++i) out[i] = function(in[i]);
}

// Not for use in place: out[0] is written before in[0] is read for the second row.
void Multiply(const double* matrix, const double* in, double* out) {
    for (int i = 0; i < 3; ++i)
        out[i] = matrix[3 * i] * in[0] + matrix[3 * i + 1] * in[1] + matrix[3 * i + 2] * in[2];
}

void Set(double* out, double first, double second, double third) {
    out[0] = first;
    out[1] = second;
    out[2] = third;
}

struct Extent {
    explicit Extent(const double* rgb)
        : highest(std::max({rgb[0], rgb[1], rgb[2]})), lowest(std::min({rgb[0], rgb[1], rgb[2]})) {}
    double Chroma() const { return highest - lowest; }
    double highest, lowest;
};

// In degrees; the colour is not grey.
double Hue(const double* rgb, const Extent& extent) {
    // The highest channel picks the third of the circle and the other two the place in it. highest
    // is a copy of one of the channels, so the exact comparison holds; on a tie red goes before
    // green. For (1, 0, 0.5) this gives -0.5 sixths, -30 degrees, and so 330.
    const double red = rgb[0], green = rgb[1], blue = rgb[2];
    const double sixths = red == extent.highest     ? (green - blue) / extent.Chroma()
                          : green == extent.highest ? (blue - red) / extent.Chroma() + 2
                                                    : (red - green) / extent.Chroma() + 4;
    return sixths < 0 ? sixths * 60 + 360 : sixths * 60;
}

}  // namespace

CRGBColorContext::CRGBColorContext(double xr, double yr, double xg, double yg, double xb, double yb,
                                   double xw, double yw, GammaMode eGammaMode)
    : m_eGammaMode(eGammaMode) {
    // The white point's weights in the triangle of the primaries.
    const double area = (yg - yb) * (xr - xb) - (xg - xb) * (yr - yb);
    const double red = ((yg - yb) * (xw - xb) - (xg - xb) * (yw - yb)) / area;
    const double green = ((yw - yb) * (xr - xb) - (xw - xb) * (yr - yb)) / area;
    // The three weights add up to 1, so the third is what remains.
    const double weights[] = {red, green, 1 - red - green};
    const double x[] = {xr, xg, xb}, y[] = {yr, yg, yb};
    for (int i = 0; i < 3; ++i) {
        // The weighted y values add up to yw, so dividing by it gives white, RGB (1, 1, 1), a Y of
        // 1. Each primary fills one column, and its z is 1 - x - y.
        const double scale = weights[i] / yw;
        m_dRGBToXYZ[i] = scale * x[i];
        m_dRGBToXYZ[3 + i] = scale * y[i];
        m_dRGBToXYZ[6 + i] = scale * (1 - x[i] - y[i]);
    }
    MatrixInverse3x3(m_dRGBToXYZ, m_dXYZToRGB);
}

HRESULT CRGBColorContext::LinearToGamma(const double* linearRGB, double* gammaRGB) const {
    return m_fnLinearToGammaPower(linearRGB, gammaRGB);
}

HRESULT CRGBColorContext::m_fnLinearToGammaPower(const double* linearRGB, double* gammaRGB) const {
    CHECK_PTR(linearRGB);
    CHECK_PTR(gammaRGB);
    // In modes other than Power the values pass unchanged. In Power mode a negative value gives
    // not-a-number, as the exponent is not whole.
    ForEachChannel(linearRGB, gammaRGB,
                   [&](double x) { return m_eGammaMode == GammaMode::Power ? std::pow(x, 1 / kPower) : x; });
    return S_OK;
}

HRESULT CRGBColorContext::GammaToLinear(const double* gammaRGB, double* linearRGB) const {
    return m_fnGammaToLinearPower(gammaRGB, linearRGB);
}

HRESULT CRGBColorContext::m_fnGammaToLinearPower(const double* gammaRGB, double* linearRGB) const {
    CHECK_PTR(gammaRGB);
    CHECK_PTR(linearRGB);
    ForEachChannel(gammaRGB, linearRGB,
                   [&](double v) { return m_eGammaMode == GammaMode::Power ? std::pow(v, kPower) : v; });
    return S_OK;
}

HRESULT CRGBColorContext::RGBToXYZ(const double* RGB, double* XYZ) const {
    CHECK_PTR(RGB);
    CHECK_PTR(XYZ);
    // Through a local array, so XYZ may be the same array as RGB.
    double linear[3];
    GammaToLinear(RGB, linear);
    Multiply(m_dRGBToXYZ, linear, XYZ);
    return S_OK;
}

// Weighs the values as they come with the Y row of the matrix. Unlike RGBToXYZ it does not
// linearise them first.
HRESULT CRGBColorContext::GetLuminance(const double* RGB, double* pdLuminance) const {
    CHECK_PTR(RGB);
    CHECK_PTR(pdLuminance);
    *pdLuminance = m_dRGBToXYZ[3] * RGB[0] + m_dRGBToXYZ[4] * RGB[1] + m_dRGBToXYZ[5] * RGB[2];
    return S_OK;
}

HRESULT CRGBColorContext::GetRGBToXYZMatrix(double* Matrix) const {
    CHECK_PTR(Matrix);
    std::copy_n(m_dRGBToXYZ, 9, Matrix);
    return S_OK;
}

HRESULT CRGBColorContext::GetXYZToRGBMatrix(double* Matrix) const {
    CHECK_PTR(Matrix);
    std::copy_n(m_dXYZToRGB, 9, Matrix);
    return S_OK;
}

HRESULT CRGBColorContext::RGBToYUV(const double* RGB, double* YUV, double dOffset) const {
    CHECK_PTR(RGB);
    CHECK_PTR(YUV);
    // The first row adds up to 1 and the others nearly to 0, so a grey keeps its value as Y and
    // has U and V close to dOffset.
    constexpr double kMatrix[] = {0.299, 0.587, 0.114, -0.169, -0.332, 0.5, 0.5, -0.419, -0.0813};
    double linear[3];
    // With a mode other than Power this is a plain copy, also in an sRGB context.
    m_fnGammaToLinearPower(RGB, linear);
    Multiply(kMatrix, linear, YUV);
    YUV[1] += dOffset;
    YUV[2] += dOffset;
    return S_OK;
}

HRESULT CRGBColorContext::YUVToRGB(const double* YUV, double* RGB, double dOffset) const {
    CHECK_PTR(YUV);
    CHECK_PTR(RGB);
    const double Y = YUV[0], U = YUV[1] - dOffset, V = YUV[2] - dOffset;
    double linear[] = {Y + 1.4075 * V, Y - 0.3455 * U - 0.7169 * V, Y + 1.779 * U};
    // The offset counts as half the range: 0.5 limits the channels to 0 to 1.
    ForEachChannel(linear, linear, [&](double x) { return std::clamp(x, 0.0, 2 * dOffset); });
    return m_fnLinearToGammaPower(linear, RGB);
}

HRESULT CRGBColorContext::RGBToHSL(const double* RGB, double* HSL, double dScale) const {
    CHECK_PTR(RGB);
    CHECK_PTR(HSL);
    double rgb[3];
    GammaToLinear(RGB, rgb);
    // dScale is the linear value that becomes 1; the division comes after the curve, not before.
    ForEachChannel(rgb, rgb, [&](double x) { return x / dScale; });
    const Extent extent(rgb);
    const double L = (extent.highest + extent.lowest) * 0.5;
    if (L == 0 || extent.Chroma() == 0) {
        // Grey has no hue, which -1 marks. HSLToRGB ignores the hue when the saturation is 0, so
        // the mark does no harm there.
        Set(HSL, -1, 0, L);
    } else {
        // Highest 0.4 and lowest 0.2 give L = 0.3 and a saturation of 0.2 / 0.6 = 1/3. HSLToRGB
        // finds them again as q = 0.3 × 4/3 = 0.4 and p = 0.6 - 0.4 = 0.2.
        Set(HSL, Hue(rgb, extent), extent.Chroma() / (0 < L && L < 0.5 ? 2 * L : 2 - 2 * L), L);
    }
    return S_OK;
}

HRESULT CRGBColorContext::HSLToRGB(const double* HSL, double* RGB, double dScale) const {
    CHECK_PTR(HSL);
    CHECK_PTR(RGB);
    const double H = HSL[0] / 360, S = HSL[1], L = HSL[2];
    const double q = L < 0.5 ? L * (1 + S) : L + S - L * S;
    const double p = 2 * L - q;
    // One channel at place t on the circle: it rises from p to q in the first sixth, stays at q
    // until the half, falls until two thirds and then rests at p. The wrap covers one turn, enough
    // for hues from 0 to 360 shifted by a third.
    const auto channel = [&](double t) {
        if (S == 0) return L;
        if (t < 0) t += 1;
        if (t > 1) t -= 1;
        if (6 * t < 1) return p + (q - p) * 6 * t;
        if (2 * t < 1) return q;
        return 3 * t < 2 ? p + (q - p) * (2.0 / 3 - t) * 6 : p;
    };
    double rgb[] = {channel(H + 1.0 / 3), channel(H), channel(H - 1.0 / 3)};
    ForEachChannel(rgb, rgb, [&](double x) { return x * dScale; });
    return LinearToGamma(rgb, RGB);
}

HRESULT CRGBColorContext::RGBToHSV(const double* RGB, double* HSV, double dScale) const {
    CHECK_PTR(RGB);
    CHECK_PTR(HSV);
    double rgb[3];
    GammaToLinear(RGB, rgb);
    ForEachChannel(rgb, rgb, [&](double x) { return x / dScale; });
    const Extent extent(rgb);
    if (extent.Chroma() == 0) {
        // Grey gets hue 0 here, not the -1 of RGBToHSL.
        Set(HSV, 0, 0, extent.highest);
    } else {
        Set(HSV, Hue(rgb, extent), extent.Chroma() / extent.highest, extent.highest);
    }
    return S_OK;
}

HRESULT CRGBColorContext::HSVToRGB(const double* HSV, double* RGB, double dScale) const {
    CHECK_PTR(HSV);
    CHECK_PTR(RGB);
    const double S = HSV[1], V = HSV[2];
    // 360 degrees is the same hue as 0 and would otherwise land in a seventh sector.
    const double h = HSV[0] == 360 ? 0 : HSV[0] / 60;
    const double sector = std::floor(h), f = h - sector;
    const double p = V * (1 - S), q = V * (1 - S * f), t = V * (1 - S * (1 - f));
    // One row per sixth of the circle. A hue of 90 with S = V = 1 gives sector 1, f = 0.5, p = 0
    // and q = 0.5, so (0.5, 1, 0). A sector outside 0 to 4 takes the last row, which keeps the
    // index within the table.
    const double sectors[][3] = {{V, t, p}, {q, V, p}, {p, V, t}, {p, q, V}, {t, p, V}, {V, p, q}};
    const double grey[] = {V, V, V};
    const double* rgb = S == 0 ? grey : sectors[sector >= 0 && sector < 5 ? static_cast<int>(sector) : 5];
    double scaled[3];
    ForEachChannel(rgb, scaled, [&](double x) { return x * dScale; });
    return LinearToGamma(scaled, RGB);
}

HRESULT CRGBColorContext::RGBToLAB(const double* RGB, double* LAB, double dScale) const {
    CHECK_PTR(RGB);
    CHECK_PTR(LAB);
    constexpr double kMatrix[] = {0.4124, 0.3576, 0.1805, 0.2126, 0.7152, 0.0722, 0.0193, 0.1192, 0.95};
    constexpr double kWhite[] = {95.047, 100, 108.883};
    double linear[3], f[3];
    // Times 100, because kWhite counts Y from 0 to 100.
    ForEachChannel(RGB, linear, [&](double value) { return 100 * DecodeSRGB(value / dScale); });
    Multiply(kMatrix, linear, f);
    // f holds XYZ before this loop and the bent values after it. Small values take a straight line
    // instead of the cube root; at 0 it gives 16 / 116, which makes L exactly the 0 that black
    // should have, up to rounding.
    for (int i = 0; i < 3; ++i) {
        const double t = f[i] / kWhite[i];
        f[i] = t > 0.008856 ? std::cbrt(t) : 7.787 * t + 16.0 / 116;
    }
    Set(LAB, 116 * f[1] - 16, 500 * (f[0] - f[1]), 200 * (f[1] - f[2]));
    return S_OK;
}

HRESULT CRGBColorContext::LABToRGB(const double* LAB, double* RGB, double dScale) const {
    CHECK_PTR(RGB);
    CHECK_PTR(LAB);
    constexpr double kMatrix[] = {3.2406, -1.5372, -0.4986, -0.9689, 1.8758, 0.0415, 0.0557, -0.204, 1.057};
    const double fy = (LAB[0] + 16) / 116;
    double xyz[] = {LAB[1] / 500 + fy, fy, fy - LAB[2] / 200};
    // Undoes the bend of RGBToLAB. The cube is the original ratio to white, so it is compared with
    // the same limit as there.
    ForEachChannel(xyz, xyz, [](double f) {
        const double cube = f * f * f;
        return cube > 0.008856 ? cube : (f - 16.0 / 116) / 7.787;
    });
    // Back from ratios to XYZ with a white Y of 1, which is why xyz[1] needs no factor.
    xyz[0] *= 0.95047;
    xyz[2] *= 1.08883;
    double linear[3];
    Multiply(kMatrix, xyz, linear);
    // LAB can name colours that RGB can't show; their channels stop at 0 or dScale.
    ForEachChannel(linear, RGB, [&](double x) { return std::clamp(EncodeSRGB(x) * dScale, 0.0, dScale); });
    return S_OK;
}

void CRGBColorContext::RGBToHSLSaturation(uint8_t R, uint8_t G, uint8_t B, int32_t& H, int32_t& S,
                                          int32_t& L) const {
    const int32_t highest = std::max({R, G, B}), lowest = std::min({R, G, B});
    const int32_t sum = highest + lowest, chroma = highest - lowest;
    // The sum of two bytes reaches 510, which maps to 65532. Adding half the divisor rounds to
    // nearest, as in the divisions below.
    L = (kFull * sum + 255) / 510;
    if (chroma == 0) {
        S = 0;
        H = 2 * kThird;
        return;
    }
    // Sums up to 255 give an L of at most 32766 and take the first case. The range can't be 0,
    // since black and white have no chroma and have already returned.
    const int32_t range = L < 32767 ? sum : 510 - sum;
    S = (kFull * chroma + range / 2) / range;
    const auto hue = [&](int32_t distance) { return (distance * kSixth + chroma / 2) / chroma; };
    // For (255, 0, 128) the distance of -128 gives -5481, which the next line turns into 60051.
    H = R == highest ? hue(G - B) : G == highest ? hue(B - R) + kThird : hue(R - G) + 2 * kThird;
    if (H < 0) H += kFull;
}

void CRGBColorContext::HSLSaturationToRGB(int32_t H, int32_t S, int32_t L, uint8_t& R, uint8_t& G,
                                          uint8_t& B) const {
    if (S == 0) {
        R = G = B = static_cast<uint8_t>(static_cast<float>(L) * 255 / kFull + 0.5f);
        return;
    }
    // Brings back values up to one circle outside the range. kFull itself stays, and channel gives
    // it the same result as 0.
    const auto wrap = [](int64_t value) {
        return value < 0 ? value + kFull : value > kFull ? value - kFull : value;
    };
    // In 64 bits, because (s + kFull) * l can pass four billion.
    const int64_t s = S, l = L;
    const int64_t sum =
        l < 32767 ? ((s + kFull) * l + kFull / 2) / kFull : s + l - (s * l + kFull / 2) / kFull;
    // q and p are the highest and lowest channel, equally far from l.
    const int64_t q = wrap(sum), p = wrap(2 * l - sum);
    // The integer form of the curve in HSLToRGB. With H = 0, S = 65532 and L = 32766, q is 65532
    // and p is 0: red at 21844 gets q, green at 0 and blue at 43688 get p, which makes (255, 0,
    // 0). RGBToHSLSaturation returns the same three numbers for that colour.
    const auto channel = [&](int64_t hue) {
        const int64_t t = wrap(hue);
        int64_t value = p;
        if (t < kSixth)
            value = p + ((q - p) * t + kSixth / 2) / kSixth;
        else if (t < 3 * kSixth)
            value = q;
        else if (t < 4 * kSixth)
            value = p + ((q - p) * (4 * kSixth - t) + kSixth / 2) / kSixth;
        return static_cast<uint8_t>((255 * value + kFull / 2) / kFull);
    };
    R = channel(int64_t{H} + kThird);
    G = channel(H);
    B = channel(int64_t{H} - kThird);
}

// The x and y of red, green, blue and the white point, in this order. The mode still decides the
// curve.
CSRGBColorContext::CSRGBColorContext(GammaMode eGammaMode)
    : CRGBColorContext(0.64, 0.33, 0.3, 0.6, 0.15, 0.06, 0.3127, 0.329, eGammaMode) {}

HRESULT CSRGBColorContext::LinearToGamma(const double* linearRGB, double* gammaRGB) const {
    if (m_eGammaMode != GammaMode::SRGB) return m_fnLinearToGammaPower(linearRGB, gammaRGB);
    CHECK_PTR(linearRGB);
    CHECK_PTR(gammaRGB);
    // Dark values follow a straight line, which also keeps negative ones away from pow. The limit
    // matches that of GammaToLinear: 12.92 × 0.00304 is about 0.03928.
    ForEachChannel(linearRGB, gammaRGB, [](double x) {
        return x < 0.00304 ? 12.92 * x : 1.055 * std::pow(x, 0.4166666666666667) - 0.055;
    });
    return S_OK;
}

HRESULT CSRGBColorContext::GammaToLinear(const double* gammaRGB, double* linearRGB) const {
    // The power helper checks the pointers itself, so the checks below serve just the sRGB curve.
    if (m_eGammaMode != GammaMode::SRGB) return m_fnGammaToLinearPower(gammaRGB, linearRGB);
    CHECK_PTR(gammaRGB);
    CHECK_PTR(linearRGB);
    ForEachChannel(gammaRGB, linearRGB,
                   [](double v) { return v < 0.03928 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); });
    return S_OK;
}

}  // namespace pixora
