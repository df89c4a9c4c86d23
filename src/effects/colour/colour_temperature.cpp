/*
 * Converts temperature and tint to XYZ and back, and builds the matrices that carry colours from
 * one light to another. The way from a temperature looks up two neighbouring lines of equal
 * temperature with LinePlace; the way back finds them with ColourPlace, and both interpolate in
 * reciprocal temperature. GetTransform turns the wanted and the as-shot light into XYZ with the
 * locus pair, and m_fnDumpTransform uses the cross-point pair against the white of sRGB. Both then
 * join at m_fnGetAdaptationMatrix and InSpace.
 */
#include "effects/colour/colour_temperature.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>

#include "effects/colour/white_balance.h"
#include "pixel/matrix3.h"
#include "runtime/check.h"

namespace pixora {
namespace {

constexpr double kLowest = 2000, kHighest = 50000;  // kelvin
constexpr double kHighestTint = 300;
// A tint of 300 lies 0.05 from the locus, so a distance of 0.01 is a tint of 60.
constexpr double kTintScale = 0.05 / kHighestTint;  // chromaticity for each step of the host's tint

// CIE 1960 chromaticity.
struct UV {
    double u, v;
};

double Distance(UV a, UV b) {
    return std::hypot(a.u - b.u, a.v - b.v);
}

// The scale of XYZ cancels out. Black would divide zero by zero, so callers ask IsBlack first. D50
// (0.9642, 1, 0.8249) gives about (0.2092, 0.3254).
UV ChromaticityOf(const double* XYZ) {
    const double sum = XYZ[0] + 15 * XYZ[1] + 3 * XYZ[2];
    return {4 * XYZ[0] / sum, 6 * XYZ[1] / sum};
}

struct XY {
    double x, y;
    explicit XY(UV c) : x(3 * c.u / (2 * c.u - 8 * c.v + 4)), y(2 * c.v / (2 * c.u - 8 * c.v + 4)) {}
};

// A line of equal colour temperature: where it meets the locus of glowing bodies, and its slope; then where
// it meets the line before it, and how far that crossing lies from the locus.
struct TEMPERATUREDATA {
    UV locus;
    double slope;
    UV crossing{DBL_MIN, DBL_MIN};
    double crossingDistance = DBL_MIN;

    // Measured straight up in v, so it is cheaper than DistanceTo but has the same sign: positive
    // on the redder side near the locus. It serves where the sign alone matters.
    double DistanceAlongV(UV c) const { return (c.v - locus.v) - slope * (c.u - locus.u); }
    double DistanceTo(UV c) const { return DistanceAlongV(c) / std::sqrt(1 + slope * slope); }
};

constexpr int kLines = 31;

// Reciprocal temperatures.
constexpr std::array<double, kLines> kReciprocals = {
    DBL_MIN, 1e-5,    2e-5,    3e-5,    4e-5,    5e-5,    6e-5,    7e-5,    8e-5,    9e-5,   1e-4,
    1.25e-4, 1.5e-4,  1.75e-4, 2e-4,    2.25e-4, 2.5e-4,  2.75e-4, 3e-4,    3.25e-4, 3.5e-4, 3.75e-4,
    4e-4,    4.25e-4, 4.5e-4,  4.75e-4, 5e-4,    5.25e-4, 5.5e-4,  5.75e-4, 6e-4};

// Robertson, 1968.
const std::array<TEMPERATUREDATA, kLines> kIsotherms = [] {
    std::array<TEMPERATUREDATA, kLines> lines{{
        {{0.18006, 0.26352}, -0.24341}, {{0.18066, 0.26589}, -0.25479}, {{0.18133, 0.26846}, -0.26876},
        {{0.18208, 0.27119}, -0.28539}, {{0.18293, 0.27407}, -0.30470}, {{0.18388, 0.27709}, -0.32675},
        {{0.18494, 0.28021}, -0.35156}, {{0.18611, 0.28342}, -0.37915}, {{0.18740, 0.28668}, -0.40955},
        {{0.18880, 0.28997}, -0.44278}, {{0.19032, 0.29326}, -0.47888}, {{0.19462, 0.30141}, -0.58204},
        {{0.19962, 0.30921}, -0.70471}, {{0.20525, 0.31647}, -0.84901}, {{0.21142, 0.32312}, -1.0182},
        {{0.21807, 0.32909}, -1.2168},  {{0.22511, 0.33439}, -1.4512},  {{0.23247, 0.33904}, -1.7298},
        {{0.24010, 0.34308}, -2.0637},  {{0.24792, 0.34655}, -2.4681},  {{0.25591, 0.34951}, -2.9641},
        {{0.26400, 0.35200}, -3.5814},  {{0.27218, 0.35407}, -4.3633},  {{0.28039, 0.35577}, -5.3762},
        {{0.28863, 0.35714}, -6.7262},  {{0.29685, 0.35823}, -8.5955},  {{0.30505, 0.35907}, -11.324},
        {{0.31320, 0.35968}, -15.628},  {{0.32129, 0.36011}, -23.325},  {{0.32931, 0.36038}, -40.770},
        {{0.33724, 0.36051}, -116.45},
    }};
    const auto rounded = [](double value) { return std::round(value * 1e6) / 1e6; };
    const auto interceptOf = [](const TEMPERATUREDATA& line) {
        return line.locus.v - line.slope * line.locus.u;
    };
    for (int i = 1; i < kLines; ++i) {
        TEMPERATUREDATA& line = lines[i];
        const TEMPERATUREDATA& last = lines[i - 1];
        const double u = (interceptOf(line) - interceptOf(last)) / (last.slope - line.slope);
        const UV crossing{u, interceptOf(line) + line.slope * u};
        line.crossing = {rounded(crossing.u), rounded(crossing.v)};
        line.crossingDistance = rounded(Distance(crossing, line.locus));
    }
    return lines;
}();

// The next line below a temperature and the weight that it has against the line before it.
struct LinePlace {
    int line = 0;  // 0: none, for not-a-number
    double weight = 0;

    explicit LinePlace(double dTemperature) {
        const double r = 1 / dTemperature;
        if (r < kReciprocals[1]) line = 1;
        for (int k = 2; k < kLines && line == 0; ++k) {
            if (r < kReciprocals[k]) line = k;
        }
        if (line > 0) weight = (r - kReciprocals[line - 1]) / (kReciprocals[line] - kReciprocals[line - 1]);
    }

    double Slope() const { return std::lerp(kIsotherms[line - 1].slope, kIsotherms[line].slope, weight); }
};

// A colour between two lines of equal temperature, by the angles at which it is seen from their crossing.
struct ColourPlace {
    int line = 0;  // 0: beyond them all
    double di = 0, dm = 0, ds = 0;
    double weight = 0;

    explicit ColourPlace(UV c) {
        // Walks from the bluest line to the reddest and stops where the colour changes sides. Zero
        // counts as positive, so a colour that lies exactly on a line has one definite side.
        double last = kIsotherms[0].DistanceAlongV(c);
        for (int i = 1; i < kLines && line == 0; ++i) {
            const double next = kIsotherms[i].DistanceAlongV(c);
            if ((next < 0 && last >= 0) || (last < 0 && next >= 0)) line = i;
            last = next;
        }
        if (line == 0) return;
        dm = kIsotherms[line - 1].DistanceTo(c);
        di = kIsotherms[line].DistanceTo(c);
        // The colour's distance to the crossing is the hypotenuse that both angles share, so a
        // line's distance divided by ds is the sine of its angle.
        ds = Distance(c, kIsotherms[line].crossing);
        // The crossings are rounded, so the quotient can slip just past 1, where asin would give
        // not-a-number.
        const auto angle = [&](double distance) { return std::asin(std::clamp(distance / ds, -1.0, 1.0)); };
        // dm and di lie on opposite sides, so -dm and di agree in sign and the weight stays within
        // 0..1. With dm = 0.002, di = -0.006 and ds = 0.2 it is about 0.25, nearer to the line
        // before.
        weight = angle(-dm) / (angle(-dm) + angle(di));
    }

    // Needs a line above 0. Halfway between 2e-4 and 2.25e-4 is 1 / 2.125e-4, about 4706 K.
    double Temperature() const {
        const double r = std::lerp(kReciprocals[line - 1], kReciprocals[line], weight);
        return std::clamp(1 / r, kLowest, kHighest);
    }
};

// Light beyond all lines counts as the reddest or the bluest.
HRESULT TemperatureBeyond(UV c, double* pdTemperature, double* pdTint) {
    const double distance = kIsotherms[kLines - 1].DistanceAlongV(c);
    // Not-a-number is neither above nor below zero, so it ends here with the results untouched.
    if (!(distance > 0) && !(distance < 0)) return E_INVALIDARG;
    *pdTemperature = distance > 0 ? kLowest : kHighest;
    *pdTint = 0;
    return S_OK;
}

bool IsBlack(const double* XYZ) {
    return XYZ[0] < 1e-20 && XYZ[1] < 1e-20 && XYZ[2] < 1e-20;
}

// The locus of glowing bodies as cubics, after Kim and others.
UV LocusAt(double T) {
    const auto cubic = [](double t, double a, double b, double c, double d) {
        return ((a * t + b) * t + c) * t + d;
    };
    const double x = T <= 4000 ? cubic(1 / T, -0.2661239e9, -0.2343589e6, 0.8776956e3, 0.179910)
                               : cubic(1 / T, -3.0258469e9, 2.1070379e6, 0.2226347e3, 0.240390);
    // This cubic takes x, not the temperature, so x must come first. At 6500 K the pair is about
    // (0.3135, 0.3237).
    const double y = T <= 2222   ? cubic(x, -1.1063814, -1.34811020, 2.18555832, -0.20219683)
                     : T <= 4000 ? cubic(x, -0.9549476, -1.37418593, 2.09137015, -0.16748867)
                                 : cubic(x, 3.0817580, -5.87338670, 3.75112997, -0.37001483);
    const double sum = -2 * x + 12 * y + 3;
    return {4 * x / sum, 6 * y / sum};
}

// The matrix of a colour space, around one of XYZ.
void InSpace(const double* fromXYZ, const double* transform, const double* toXYZ, double* result) {
    double product[9];
    // Matrices act on columns, so the rightmost comes first: a colour goes to XYZ, is adapted
    // there, and comes back.
    MatrixMultiply(transform, toXYZ, product, 3);
    MatrixMultiply(fromXYZ, product, result, 3);
}

}  // namespace

bool IsLightInRange(int32_t nTemperature, int32_t nTint) {
    return IsWithin<double>(nTemperature, kLowest, kHighest) &&
           IsWithin<double>(nTint, -kHighestTint, kHighestTint);
}

HRESULT CColorTemperatureBase::m_fnTransformVector(const double* transform_matrix, const double* src_vector,
                                                   double* dst_vector) {
    CHECK_PTR(src_vector);
    CHECK_PTR(dst_vector);
    CHECK_PTR(transform_matrix);
    for (int i = 0; i < 3; ++i) {
        const double* row = transform_matrix + 3 * i;
        dst_vector[i] = row[0] * src_vector[0] + row[1] * src_vector[1] + row[2] * src_vector[2];
    }
    return S_OK;
}

HRESULT CColorTemperatureBase::m_fnCorColorTemptoXYZLocus(double dTemperature, double dTint,
                                                          double* XYZ) const {
    CHECK_PTR(XYZ);
    // The lower limit keeps 1 / dTemperature just below the last table entry, 6e-4. Not-a-number
    // passes both comparisons and is caught by the test of place.line.
    if (dTemperature < 1666.7 || dTemperature > kHighest) return E_INVALIDARG;
    const LinePlace place(dTemperature);
    if (place.line == 0) {
        DbgLog("  TEMPERATUREDATA_SIZE Exception");
        return E_INVALIDARG;
    }
    // Along the line of equal temperature, but no further than the colours that light can have.
    const double angle = std::atan(place.Slope());
    const double offset = dTint * kTintScale;
    UV c = LocusAt(dTemperature);
    // The lines fall to the right, so a positive tint moves up and to the left, toward green. At
    // 6500 K the slope is about -0.727, and a tint of 300 moves u by -0.040 and v by +0.029.
    c.u -= std::abs(std::cos(angle)) * offset;
    c.v += std::abs(std::sin(angle)) * offset;
    // A strong green tint can be cut short here, and then the way back reports a smaller one than
    // was asked for.
    c.v = std::min(c.v, 0.3936 - 0.0857 * c.u);
    const XY xy(c);
    XYZ[0] = xy.x / xy.y;
    XYZ[1] = 1;
    XYZ[2] = (1 - xy.x - xy.y) / xy.y;
    return S_OK;
}

HRESULT CColorTemperatureBase::m_fnXYZtoCorColorTempLocus(const double* XYZ, double* pdTemperature,
                                                          double* pdTint) const {
    CHECK_PTR(XYZ);
    CHECK_PTR(pdTemperature);
    CHECK_PTR(pdTint);
    if (IsBlack(XYZ)) return E_INVALIDARG;
    const UV c = ChromaticityOf(XYZ);
    const ColourPlace place(c);
    if (place.line == 0) {
        DbgLog(" Warning : Not found suitable color temperature !");
        return TemperatureBeyond(c, pdTemperature, pdTint);
    }
    const UV last = kIsotherms[place.line - 1].locus, next = kIsotherms[place.line].locus;
    const UV locus{std::lerp(last.u, next.u, place.weight), std::lerp(last.v, next.v, place.weight)};
    // A distance has no sign; the comparison of v below supplies it, negative for colours under
    // the locus.
    const double tint = std::min(Distance(c, locus) / kTintScale, kHighestTint);
    *pdTemperature = place.Temperature();
    *pdTint = locus.v > c.v ? -tint : tint;
    DbgLog("  Temperature %+.6f, Tint %+.6f", *pdTemperature, *pdTint);
    return S_OK;
}

HRESULT CColorTemperatureBase::m_fnCorColorTemptoXYZ(double dTemperature, double dTint, double* xyz) const {
    CHECK_PTR(xyz);
    DbgLog("CColorTemperature (0x%08X)::m_fnCorColorTemptoXYZ (Temp %+.6f, Tint %+.6f)\n",
           static_cast<unsigned>(reinterpret_cast<uintptr_t>(this)), dTemperature, dTint);
    if (dTemperature < 1666.7) return E_INVALIDARG;
    const LinePlace place(dTemperature);
    if (place.line == 0) {
        DbgLog("  TEMPERATUREDATA_SIZE Exception\n");
        return E_INVALIDARG;
    }
    const TEMPERATUREDATA &line = kIsotherms[place.line], &last = kIsotherms[place.line - 1];
    const double m = place.Slope();
    DbgLog("  Bounding point (%+.6f, %+.6f), m %+.6f, temp %+.6f\n", line.locus.u, line.locus.v, line.slope,
           1 / kReciprocals[place.line]);
    DbgLog("                 (%+.6f, %+.6f), m %+.6f, temp %+.6f\n", last.locus.u, last.locus.v, last.slope,
           1 / kReciprocals[place.line - 1]);
    DbgLog("  Cross point    (%+.6f, %+.6f), distance %+.6f\n", line.crossing.u, line.crossing.v,
           line.crossingDistance);
    DbgLog("  p %+.6f, m %+.6f\n", place.weight, m);

    // The tint counts from the crossing in units of its distance from the locus: -1 is the
    // crossing itself, 0 is about on the locus, and 0.03 is 3% further out.
    const double distance = std::abs(dTint + 1) * line.crossingDistance;
    const double along = distance / std::sqrt(1 + m * m);
    // The locus lies to the left of the crossing, so tints above -1 go left and those below go out
    // on the other side.
    const double u = line.crossing.u + (dTint > -1 ? -along : along);
    const UV c{u, line.crossing.v + m * (u - line.crossing.u)};
    DbgLog("  distance %+.6f\n", distance);
    DbgLog("  uv (%+.6f, %+.6f)\n", c.u, c.v);
    const XY xy(c);
    // These add up to 1, unlike the result of m_fnCorColorTemptoXYZLocus, where Y is 1. Lights
    // from the two conversions differ in scale and should not be mixed in one adaptation.
    xyz[0] = xy.x;
    xyz[1] = xy.y;
    xyz[2] = 1 - xy.x - xy.y;
    DbgLog("  XYZ (%+.6f, %+.6f, %+.6f)\n", xyz[0], xyz[1], xyz[2]);
    return S_OK;
}

HRESULT CColorTemperatureBase::m_fnXYZtoCorColorTemp(const double* xyz, double* pdTemperature,
                                                     double* pdTint) const {
    CHECK_PTR(xyz);
    CHECK_PTR(pdTemperature);
    CHECK_PTR(pdTint);
    DbgLog("CColorTemperature (0x%08X)::m_fnXYZtoCorColorTemp (%+.6f, %+.6f, %+.6f)\n",
           static_cast<unsigned>(reinterpret_cast<uintptr_t>(this)), xyz[0], xyz[1], xyz[2]);
    if (IsBlack(xyz)) return E_INVALIDARG;
    const UV c = ChromaticityOf(xyz);
    DbgLog("  uv (%+.6f, %+.6f)\n", c.u, c.v);
    const ColourPlace place(c);
    if (place.line == 0) {
        DbgLog(" Warning : Not found suitable color temperature ! \n");
        return TemperatureBeyond(c, pdTemperature, pdTint);
    }
    const TEMPERATUREDATA& line = kIsotherms[place.line];
    DbgLog("  Bounding point (%+.6f, %+.6f), m %+.6f, temp %+.6f\n", line.locus.u, line.locus.v, line.slope,
           1 / kReciprocals[place.line]);
    DbgLog("  Cross point    (%+.6f, %+.6f), distance %+.6f\n", line.crossing.u, line.crossing.v,
           line.crossingDistance);
    DbgLog("  di %+.6f, dm %+.6f, ds %+.6f\n", place.di, place.dm, place.ds);
    DbgLog("  p %+.6f\n", place.weight);
    *pdTemperature = place.Temperature();
    // Undoes the step from tint to distance. On the side of the locus di is negative, and 1.03 of
    // the way gives 0.03; beyond the crossing, 0.2 of the way gives -1.2.
    const double way = place.ds / line.crossingDistance;
    *pdTint = place.di < 0 ? way - 1 : -1 - way;
    DbgLog("  Temperature %+.6f, Tint %+.6f\n", *pdTemperature, *pdTint);
    return S_OK;
}

HRESULT CColorTemperatureBase::m_fnGetAdaptationMatrix(const double* XYZSource, const double* XYZTarget,
                                                       double* TransformMatrix, double* dConeGain) const {
    CHECK_PTR(XYZSource);
    CHECK_PTR(XYZTarget);
    CHECK_PTR(TransformMatrix);
    CHECK_PTR(dConeGain);
    double source[3], target[3], scaled[9];
    m_fnTransformVector(kXYZToCones, XYZSource, source);
    m_fnTransformVector(kXYZToCones, XYZTarget, target);
    GetConeGain(source, target, dConeGain);
    // i / 3 is the row, so each gain scales one whole cone response before kConesToXYZ leads back
    // to XYZ.
    for (int i = 0; i < 9; ++i) scaled[i] = dConeGain[i / 3] * kXYZToCones[i];
    return MatrixMultiply(kConesToXYZ, scaled, TransformMatrix, 3);
}

HRESULT CColorTemperatureBase::GetTransform(const CWhiteBalanceSetting& setting, double* dRGBTransform,
                                            double* dConeGain) const {
    CHECK_PTR(dRGBTransform);
    double wanted[3], asShot[3], transform[9];
    // The range of the sliders binds the wanted light alone. The as-shot tint has no limit here,
    // which is why the factors are tested below.
    if (!IsLightInRange(setting.nTemperature, setting.nTint) ||
        FAILED(m_fnCorColorTemptoXYZLocus(setting.nTemperature, setting.nTint, wanted)) ||
        FAILED(m_fnCorColorTemptoXYZLocus(setting.nWhitePointTemperature, setting.nWhitePointTint, asShot)))
        return E_INVALIDARG;
    // The wanted light is the source and the as-shot light the target: what would be neutral in
    // the wanted light becomes neutral in the picture's own. Swapping them would turn the effect
    // of the sliders round.
    CHECK_HR(m_fnGetAdaptationMatrix(wanted, asShot, transform, dConeGain));
    double inSpace[9];
    InSpace(kXYZToROMM, transform, kROMMToXYZ, inSpace);
    // Larger factors come only from lights that cannot exist, with tints in the thousands. With smaller ones
    // the kernels stay within 32 bits.
    const auto isSound = [](double factor) { return std::abs(factor) <= 1e4; };
    // Not-a-number fails this comparison too. The copy comes after it, so a refused setting leaves
    // dRGBTransform as it was.
    if (!std::ranges::all_of(inSpace, isSound)) return E_INVALIDARG;
    std::ranges::copy(inSpace, dRGBTransform);
    return S_OK;
}

HRESULT CColorTemperatureBase::m_fnGetRGBTransform(const CWhiteBalanceSetting& setting,
                                                   double* dRGBTransform) const {
    double dConeGain[3];
    return GetTransform(setting, dRGBTransform, dConeGain);
}

HRESULT CColorTemperatureBase::m_fnDumpTransform(const CWhiteBalanceSetting& setting,
                                                 double* dRGBTransform) const {
    CHECK_PTR(dRGBTransform);
    if (!IsLightInRange(setting.nTemperature, setting.nTint)) return E_INVALIDARG;
    // The integer tint is in thousandths for the cross-point pair: -300 becomes -0.3 of the way to
    // the crossing.
    const double dTemperature = setting.nTemperature, dTint = setting.nTint / 1000.0;
    double wanted[3], white[3], transform[9], dConeGain[3];
    CHECK_HR(m_fnCorColorTemptoXYZ(dTemperature, dTint, wanted));
    DbgLog("    Temperature %+.6f, Tint %+.6f\n", dTemperature, dTint);
    DbgLog("    XYZ (%+.6f, %+.6f, %+.6f)\n", wanted[0], wanted[1], wanted[2]);

    constexpr double kGrey[] = {0.5, 0.5, 0.5};
    CHECK_HR(m_RGBColorContext.RGBToXYZ(kGrey, white));
    const double sum = white[0] + white[1] + white[2];
    // Brings the white to a sum of 1, the scale of the wanted light; otherwise the gains would
    // also change the brightness.
    for (double& value : white) value /= sum;
    CHECK_HR(m_fnGetAdaptationMatrix(wanted, white, transform, dConeGain));

    double toXYZ[9], fromXYZ[9];
    m_RGBColorContext.GetRGBToXYZMatrix(toXYZ);
    m_RGBColorContext.GetXYZToRGBMatrix(fromXYZ);
    InSpace(fromXYZ, transform, toXYZ, dRGBTransform);
    DbgLog("RGB ChromaticAdaptationTransform:\n");
    for (const double* row = dRGBTransform; row < dRGBTransform + 9; row += 3) {
        DbgLog("   %+.6f %+.6f %+.6f\n", row[0], row[1], row[2]);
    }
    return S_OK;
}

HRESULT CColorTemperatureBase::GetDropperWhiteBalance(const double* dDropperRGB, double* pdTemperature,
                                                      double* pdTint, int32_t nChannelBoundary) const {
    // Without a dropper colour the call succeeds and writes nothing, so the caller must have set
    // both results beforehand.
    if (!dDropperRGB) return S_OK;
    double colour[3] = {}, XYZ[3];
    // A boundary of zero or less leaves the colour black, which the conversion refuses with
    // E_INVALIDARG, and nothing is divided by zero.
    for (int i = 0; i < 3 && nChannelBoundary > 0; ++i) colour[i] = dDropperRGB[i] / nChannelBoundary;
    CHECK_HR(m_RGBColorContext.RGBToXYZ(colour, XYZ));
    return m_fnXYZtoCorColorTemp(XYZ, pdTemperature, pdTint);
}

}  // namespace pixora
