/*
 * Turns slider amounts into the mapping tables of the fill light and recovery adjusters. A setter
 * checks its arguments, places pivots and slopes and has the base class draw the curve; boundary
 * and strategy must be set before. The cardinal strategy uses a few fixed points. The C1 spline of
 * the histogram setters places its pivots by the valleys, while the version 8 setters stretch
 * fixed shapes around a reference level and continue them with straight lines.
 */
#include "effects/light/light_curves.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <ranges>

#include "runtime/check.h"
#include "runtime/round.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

constexpr char kFillLightName[] = "m_fnSetFillLightC1Spline_ProPhotoRGB";
constexpr char kRecoveryName[] = "m_fnSetRecoveryC1Spline_ProPhotoRGB";

// Callers add 0.5 first where they want the nearest integer. Values too large for int32_t
// saturate.
int32_t Trunc(double value) {
    return SaturatingCast<int32_t>(value);
}

// The lower limit wins where they cross.
int32_t Limit(int32_t value, int32_t lowest, int32_t highest) {
    // Limit(5, 9, 7) gives 9. std::clamp has no defined result for crossed limits, so it cannot
    // stand in here.
    return value < lowest ? lowest : std::min(value, highest);
}

bool IsAmount(double dAmount) {
    // NaN fails this comparison and is refused with the amounts out of range.
    return std::abs(dAmount) <= 100;
}

HRESULT CheckArguments(double dAmount, const uint32_t* pnDistribution, int32_t nBins) {
    if (!IsAmount(dAmount)) return E_INVALIDARG;
    CHECK_PTR(pnDistribution);
    // Two bins are the least: the percentile search leaves out the last one, and version 8 divides
    // by nBins - 1.
    return nBins >= 2 ? S_OK : E_INVALIDARG;
}

template <int32_t N>
struct Spline {
    int32_t x[N] = {}, y[N] = {};
    double slope[N] = {};

    // Looks at pivot i + 1, so i may go up to N - 2.
    bool HasWidth(int32_t i) const { return x[i + 1] != x[i]; }

    // The slope from pivot i to the next, 1 where they stand above each other.
    double Chord(int32_t i) const {
        return HasWidth(i) ? static_cast<double>(y[i + 1] - y[i]) / (x[i + 1] - x[i]) : 1.0;
    }

    // Each slope is its chord's, from pivot `firstMean` on halfway to the slope before. The last one repeats.
    void FollowChords(int32_t firstMean) {
        for (int32_t i = 0; i < N - 1; ++i) {
            slope[i] = i >= firstMean && HasWidth(i) ? (Chord(i) + slope[i - 1]) / 2 : Chord(i);
        }
        slope[N - 1] = slope[N - 2];
    }

    void LogPivots(const char* name) const {
        for (int32_t i = 0; i < N; ++i)
            DbgLog("%s nPivotX[%d]=%5d, nPivotY[%d]=%5d \n", name, i, x[i], i, y[i]);
    }

    // The log line reads slopes 0 to 5, so this is for splines of six pivots or more. The name is
    // compared by address, so pass the constant itself and not a copy of its text.
    HRESULT Draw(CBasicAdjuster& adjuster, const char* name) const {
        DbgLog(
            "%s dSlope[0]=%5f, dSlope[1]=%5f, dSlope[2]=%5f, dSlope[3]=%5f, dSlope[4]=%5f%s, dSlope[5]=%5f\n",
            name, slope[0], slope[1], slope[2], slope[3], slope[4], name == kFillLightName ? " " : "",
            slope[5]);
        return adjuster.SetCurvePointsWithSlope(x, y, slope);
    }
};

// The first of those that end next to the median.
const LightInfoValley& MiddleValley(Valleys valleys) {
    // Needs at least one valley, as the result of min_element is dereferenced unchecked. Callers
    // handle the empty case first.
    return *std::ranges::min_element(valleys, {}, [](const auto& v) { return std::abs(v.dEndRatio - 0.5); });
}

// ---- Versions 4 to 7 ----
// Their rules mix the bin numbers of valleys with sample values, and pivots may come out of order. Stored
// edits rely on both.

struct Tones {
    // The distribution is cumulative: entry i counts the pixels up to bin i, and the last one is
    // the total.
    int32_t nStart, nEnd;
    std::span<const uint32_t> distribution;
    Valleys valleys;
    int32_t nBoundary;

    double Range() const { return nEnd - nStart; }
    int32_t Middle() const { return Round((nStart + nEnd) * 0.5); }

    // Of the pixels, at or below a sample value.
    double Share(int32_t level) const {
        const auto bins = static_cast<int32_t>(distribution.size());
        // With a boundary of 65535 and 256 bins a bin is 256 wide, so level 32768 reads bin 128.
        // The 1 avoids a width of zero when there are more bins than levels.
        const double binWidth = std::max((nBoundary + 1) / bins, 1);
        return static_cast<double>(distribution[std::clamp(Round(level / binWidth), 0, bins - 1)]) /
               distribution.back();
    }
};

struct Anchors {
    int32_t left, centre, right;
};

bool EndsNearerToMedian(const LightInfoValley& valley) {
    return std::abs(valley.dValleyRatio - 0.5) > std::abs(valley.dEndRatio - 0.5);
}

// Where both curves part shadows from lights.
int32_t Centre(const Tones& tones) {
    if (tones.valleys.empty()) return tones.Middle();
    const LightInfoValley& valley = MiddleValley(tones.valleys);
    if (tones.valleys.size() > 1) {
        // For a range of 60000 the result is kept between 9000 and 51000.
        return std::min(std::max(valley.nEnd, Round(0.15 * tones.Range())), Round(0.85 * tones.Range()));
    }
    if (EndsNearerToMedian(valley)) return valley.nEnd;
    // The mean ratio weighs the bottom of the valley against its end. Ratios of 0.4 and 0.8 give w
    // = 0.6, so a valley at 100 that ends at 150 yields 120.
    const double w = (valley.dValleyRatio + valley.dEndRatio) * 0.5;
    return Trunc(valley.nValley * w + 0.5 + valley.nEnd * (1 - w));
}

Anchors FillLightAnchors(const Tones& tones) {
    const int32_t nStart = tones.nStart, nEnd = tones.nEnd, centre = Centre(tones);
    if (tones.valleys.empty()) {
        // Without valleys the outer anchors lie 40 percent of the way from the start to the centre
        // and from the centre to the end. A range of 0 to 60000 gives 12000, 30000 and 42000.
        return {std::max(Trunc(nStart * 0.6 + 0.5 + centre * 0.4), nStart), centre,
                std::min(Trunc(0.5 + 0.4 * nEnd + 0.6 * centre), nEnd)};
    }
    if (tones.valleys.size() == 1) {
        const LightInfoValley& v = tones.valleys.front();
        // Width against the pixels it holds: a wide stretch with few pixels gives a high value and
        // pulls the right anchor towards nEnd. A flatness of 0.1 gives p = 0.5, halfway between
        // centre and end.
        const double flatness = (v.nValley - v.nStart) / tones.Range() / (v.dValleyRatio - v.dStartRatio);
        const double p = std::clamp(std::pow(flatness, 0.3), 0.2, 0.8);
        DbgLog("%s Valley  case %d \n", kFillLightName, EndsNearerToMedian(v) ? 1 : 2);
        DbgLog("%s Valley nValleyStart=%d, %d, %d \n", kFillLightName, v.nStart, v.nValley, v.nEnd);
        return {v.nValley, centre, std::min(Trunc(0.5 + nEnd * p + centre * (1 - p)), nEnd)};
    }

    int32_t sum = 0, count = 0;
    for (const LightInfoValley& v : tones.valleys) {
        if (v.nValley <= centre) continue;
        sum += v.nEnd;
        ++count;
    }
    // The right anchor is the mean end of the valleys beyond the centre, or the middle between
    // centre and nEnd if there are none, but no more than 85 percent of the range.
    const int32_t right = std::min(count ? sum / count : (nEnd + centre) / 2, Round(0.85 * tones.Range()));
    const auto below = std::ranges::find_if(tones.valleys, [&](const auto& v) { return v.nValley < centre; });
    if (below == tones.valleys.end()) return {Round(centre * 0.9), centre, right};
    // Mostly the valley's own position, moved 5 percent towards the centre: 10000 with a centre of
    // 20000 gives 10500. The second term keeps it at least 5 percent of the way up from nStart.
    return {std::max(Trunc(centre * 0.05 + 0.5 + below->nValley * 0.95),
                     Trunc(nStart + 0.5 + (centre - nStart) * 0.05)),
            centre, right};
}

// Moves the anchors towards where an even spread of the pixels would have them.
Spline<7> FillLightSpline(double dAmount, const Tones& tones) {
    const auto [p1, p2, p3] = FillLightAnchors(tones);
    const int32_t nStart = tones.nStart, nEnd = tones.nEnd, B = tones.nBoundary;
    // Full amount is applied at 0.8 strength; a negative one turns the increases below into
    // decreases.
    const double s = dAmount / 100 * 0.8;
    const double span = p2 - nStart;

    // The most the left anchor may move, before the amount is applied.
    const double dThreshold = Round(std::min((p2 - p1) * 0.8, tones.Range() * 0.2));
    DbgLog("%s dThreshold=%f \n", kFillLightName, dThreshold);
    const double t1 = std::clamp((p1 - nStart) / span, 0.2, 0.7);
    // Share times B is where a fully even spread would put the level, and t1 holds part of that
    // back. With nStart = 0, p1 = 12000, p2 = 30000 and a share of 0.4, t1 is 0.4 and the increase
    // 26214 * 0.6 - 12000 = 3728. At amount 100 y2 becomes 14982.
    const int32_t nIncreaseValue =
        Round(std::max(std::min(tones.Share(p1) * B * (1 - t1) - p1 + nStart * t1, dThreshold), 0.0));
    DbgLog("%s nIncreaseValue=%5d \n", kFillLightName, nIncreaseValue);
    const int32_t y2 =
        p1 == nStart ? 0 : Round(std::max(p1 + nIncreaseValue * s, nStart + (p1 - nStart) * 0.2));

    const double t2 = std::clamp((p2 - p1) / span, 0.1, 0.7);
    const int32_t increase2 = Round(std::max(tones.Share(p2) * B * (1 - t2) - p2 + t2 * y2, 0.0));
    // Never below y2, and y4 below is likewise held at y3 or more unless nEnd meets the centre. A
    // strong negative amount would otherwise make the curve fall.
    const int32_t y3 = Round(std::max<double>(p2 + increase2 * s, y2));
    const int32_t increase3 = Round(std::max(0.9 * y3 - p3 + tones.Share(p3) * B * 0.1, 0.0));
    const int32_t y4 = nEnd == p2 ? nEnd : Round(std::max<double>(increase3 * s + p3, y3));

    Spline<7> c{{0, nStart, p1, p2, p3, nEnd, B}, {0, nStart, y2, y3, y4, nEnd, B}};
    // With 7 no slope is averaged, so d starts from the plain chords.
    c.FollowChords(7);
    double* const d = c.slope;
    // Steepens the foot for a lift and flattens it for a lowering, with 1 as the limit on either
    // side. A chord of 1.1 with factor 3 gives 2.64 at s = 0.8 and 0.46 at s = -0.8. Zero takes
    // the first branch, which keeps it out of the division.
    const auto foot = [&](int32_t i, double factor) {
        if (!c.HasWidth(i)) return 2.2;
        return s >= 0 ? std::max(d[i] * factor * s, 1.0) : std::min(d[i] / factor / -s, 1.0);
    };
    d[0] = foot(0, 1.2);
    d[1] = foot(1, 3.0);
    if (s < 0) {
        d[2] = std::min(d[2], 1.0);
        // The order counts: d[3] uses the d[2] just limited, and d[4] the new d[3].
        if (c.HasWidth(3)) d[3] = std::min(0.3 * d[2] + 0.7 * d[3], 1.0);
        if (c.HasWidth(4)) d[4] = (d[4] + d[3]) * 0.5;
    }
    return c;
}

// Returns nothing when a valley it depends on has no width or no share of pixels. The setter then
// reports E_INVALIDARG.
std::optional<Anchors> RecoveryAnchors(const Tones& tones) {
    const int32_t nStart = tones.nStart, nEnd = tones.nEnd, centre = Centre(tones);
    if (tones.valleys.empty()) {
        // The mirror image of the fill light case: 60 percent of the way from the start, 40
        // percent of the way back from the end. A range of 0 to 60000 gives 18000, 30000 and
        // 48000.
        return Anchors{std::max(Trunc(nStart * 0.4 + 0.5 + centre * 0.6), nStart), centre,
                       std::min(Trunc(nEnd * 0.6 + 0.5 + centre * 0.4), nEnd)};
    }
    if (tones.valleys.size() == 1) {
        const LightInfoValley& v = tones.valleys.front();
        if (v.dEndRatio == v.dValleyRatio || v.nValley == v.nEnd || nStart == nEnd) return {};
        const int32_t left =
            centre > v.nValley ? v.nValley : std::min(Trunc(v.nStart * 0.2 + 0.5 + v.nValley * 0.8), nEnd);
        return Anchors{left, centre, std::min(v.nEnd, Round(0.9 * nEnd))};
    }

    Anchors anchors{Round(0.9 * centre), centre, Trunc(nEnd + 0.5 - 0.02 * tones.Range())};
    // Searched from the back, so the last valley in the list that matches is taken, where the fill
    // light takes the first.
    const auto falling = tones.valleys | std::views::reverse;
    const auto above = std::ranges::find_if(falling, [&](const auto& v) { return v.nValley > centre; });
    if (above != falling.end()) {
        if (above->dEndRatio == above->dStartRatio || above->nStart == above->nEnd || nStart == nEnd)
            return {};
        // A valley above the centre may pull the right anchor down, but it stays at least 8
        // percent of the range below nEnd; without one the distance is 2 percent.
        anchors.right = std::min(Trunc(nEnd + 0.5 - 0.08 * tones.Range()), above->nValley);
    }
    const auto below = std::ranges::find_if(falling, [&](const auto& v) { return v.nValley < centre; });
    if (below != falling.end()) anchors.left = std::min(anchors.left, below->nValley);
    return anchors;
}

// The left and right anchors must differ, since t divides by their distance; the setter checks
// that. Up to the centre the pivots lie on the identity, so recovery changes what is above it.
Spline<6> RecoverySpline(double dAmount, const Tones& tones, const Anchors& anchors) {
    const auto [L, C, R] = anchors;
    const int32_t nEnd = tones.nEnd, B = tones.nBoundary;
    const double s = dAmount / 100;

    const double t = std::clamp(static_cast<double>(C - L) / (R - L), 0.3, 0.75);
    const double limit = Round(std::min((C - R) * 0.1, -tones.Range() * 0.05));
    // Negative in spite of its name when R lies above C: at a positive amount it lowers the right
    // anchor, by no less than the limit. With anchors 18000, 30000 and 48000, a range of 60000 and
    // a share of 0.9, the sum is -611, so the limit of -3000 holds and y3 is 45000 at amount 100.
    const int32_t increase = Round(std::min(t * C - R + tones.Share(R) * (1 - t) * B, limit));
    const int32_t y3 = Limit(C == R ? R : Trunc(R + 0.5 + increase * s), C, B);
    const double w =
        nEnd == C || R == C ? 0 : 1 - std::clamp(static_cast<double>(R - C) / (nEnd - C), 0.2, 0.6);
    // Continuing that example with nEnd = 60000, w is 0.4, the target 53214, and at full amount y4
    // as well.
    const int32_t target = Trunc((1 - w) * y3 + 0.5 + w * B);
    const int32_t y4 = Limit(Trunc(nEnd + 0.5 + (target - nEnd) * s), y3, B);
    const int32_t half = Round(0.5 * C);

    // White moves by as much as nEnd did, here from 65535 to 58749, but not below y4.
    Spline<6> c{{0, half, C, R, nEnd, B}, {0, half, C, y3, y4, Limit(B + y4 - nEnd, y4, B)}};
    c.FollowChords(3);
    double* const d = c.slope;
    if (s < 0) d[3] = 1 / d[3];
    const double shoulder = 1 + (5 * c.Chord(4) + 0.9 * d[3]) * std::abs(s);
    d[4] = s >= 0 ? shoulder : 1 / shoulder;
    d[5] = s >= 0 ? s * d[4] : d[4];
    return c;
}

// ---- Version 8 ----
// The shapes were fitted on a scale on which the reference level lies at 22 percent.

constexpr double kReferenceShare = 0.22;

// How far a pivot moves, as a share of that scale.
struct Shift {
    double c2, c1, c0;

    // A cubic in the amount without a constant term, so amount 0 leaves a pivot where it is. The
    // last row of kLiftShadows moves 14418 to 16418 at a = 1 on a scale of 65535.
    int32_t Of(int32_t x, double a, int32_t scale) const {
        return Trunc(((c2 * a + c1) * a + c0) * a * scale + 0.5 + x);
    }
};

// Row i belongs to pivot i + 1, because black does not move. The two tables for the lights have a
// row for each of the eight pivots.
constexpr Shift kLiftShadows[] = {{0.0493, 0.01687, 0.0002661},
                                  {0.02769, 0.03961, 0.01767},
                                  {0.02446, 0.02907, 0.03001},
                                  {0.01609, 0.03123, 0.03641},
                                  {0.001351, 0.03222, 0.03903},
                                  {-0.003644, 0.02283, 0.03534},
                                  {0, 0, 0.03052}};
// Used with a negative amount, which is what makes these shifts lower the pivots.
constexpr Shift kLowerShadows[] = {{0.01096, 0.04154, 0.06434},
                                   {0.006282, 0.03341, 0.08151},
                                   {0.002249, 0.02388, 0.0861},
                                   {0.00484, 0.02561, 0.08711},
                                   {0.003357, 0.01953, 0.08235},
                                   {0.002286, 0.01522, 0.07654},
                                   {0, 0, 0.06104}};
constexpr Shift kLiftLights[] = {{0, 0, 0.03052},
                                 {0, 0, 0.13733},
                                 {0, 0, 0.2594},
                                 {0, 0, 0.30518},
                                 {0.01636, -0.2558, 0.4435},
                                 {0.1857, -0.4954, 0.4521},
                                 {0.2573, -0.5261, 0.3437},
                                 {0, 0, 0}};
constexpr Shift kLowerLights[] = {{0, 0, 0.02747}, {0, 0, 0.0885},  {0, 0, 0.19532}, {0, 0, 0.28687},
                                  {0, 0, 0.33265}, {0, 0, 0.32502}, {0, 0, 0.26398}, {0, 0, 0.16022}};

Spline<8> FillLightSpline8(double a, int32_t scale) {
    // On a scale of 65535 top is 14418, u 1441 and knee 2881. Integer division is part of the
    // pivot positions, so reordering the terms would shift them.
    const int32_t top = Round(kReferenceShare * scale), u = top / 10, knee = u / 2 + 3 * u / 2;
    Spline<8> c = a >= 0
                      ? Spline<8>{{0, u / 2, knee, knee + u, knee + 2 * u, knee + 4 * u, knee + 6 * u, top}}
                      : Spline<8>{{0, 2 * u, 4 * u, 6 * u, 7 * u, 8 * u, 9 * u, top}};
    const Shift* const shifts = a >= 0 ? kLiftShadows : kLowerShadows;
    // The top pivot comes first because it limits the others. These then run upwards, each held at
    // or above the one before, so the curve cannot fall.
    c.y[7] = Limit(shifts[6].Of(top, a, scale), 0, scale);
    for (int32_t i = 1; i < 7; ++i) c.y[i] = Limit(shifts[i - 1].Of(c.x[i], a, scale), c.y[i - 1], c.y[7]);
    c.FollowChords(2);
    return c;
}

Spline<8> RecoverySpline8(double b, int32_t scale, int32_t nBoundary) {
    const int32_t foot = Round(kReferenceShare * scale), u = (scale - foot) / 10;
    Spline<8> c{
        {foot, foot + u, foot + 3 * u, foot + 5 * u, foot + 7 * u, foot + 8 * u, foot + 9 * u, scale}};
    const Shift* const shifts = b > 0 ? kLiftLights : kLowerLights;
    // Runs upwards for the same reason: each value is the lower limit of the next.
    for (int32_t i = 0; i < 8; ++i) c.y[i] = Limit(shifts[i].Of(c.x[i], b, scale), i ? c.y[i - 1] : 0, scale);
    for (int32_t* values : {c.x, c.y}) {
        // Slides the shape so that its upper end meets the boundary. A scale of 80000 has its foot
        // at 17600, which lands on 3135; pivots pushed outside are clamped. The slopes are taken
        // after this, since clamping changes the chords.
        for (int32_t i = 0; i < 8; ++i) values[i] = std::clamp(values[i] + nBoundary - scale, 0, nBoundary);
    }
    c.FollowChords(b > 0 ? 3 : 2);
    // A lift levels off at white.
    if (b > 0) c.slope[7] = 0;
    return c;
}

}  // namespace

HRESULT CFillLightAdjuster::m_fnSetFillLightCardinal(double dAmount) {
    const int32_t B = m_nBoundary;
    const double middle = 0.5 + 0.5 * B;
    // The middle output level is reached earlier for a lift: with B = 255 and amount 100, input 38
    // maps to 128, and with -100 it takes 217.
    return SetCurvePoints({0, Trunc(middle - B * 0.35 / 100 * dAmount), B}, {0, Trunc(middle), B});
}

HRESULT CFillLightAdjuster::SetFillLight(double dAmount, int32_t nLevel25, int32_t nLevelMax) {
    if (!IsAmount(dAmount)) return E_INVALIDARG;
    if (GetCurveStrategyType() == CARDINAL_STRATEGY) return m_fnSetFillLightCardinal(dAmount);
    if (nLevelMax == 0) return E_INVALIDARG;
    // Counts double when the 25 percent level lies within the lowest tenth of the maximum, as in a
    // very dark picture. At amount 50 the exponent is then 0.5 instead of 0.67, and 0.25 is raised
    // to 0.5 rather than 0.4. The 0.01 below keeps -100 from dividing by zero.
    const double strength = static_cast<double>(nLevel25) / nLevelMax > 0.1 ? 1.0 : 2.0;
    const double exponent = 1 / std::max(dAmount * strength / 100 + 1, 0.01);
    for (int32_t i = 0; i < m_nBoundary; ++i) {
        m_pnMappingTable[i] = LevelAt(std::pow(static_cast<double>(i) / m_nBoundary, exponent));
    }
    m_pnMappingTable[m_nBoundary] = m_nBoundary;
    return S_OK;
}

HRESULT CFillLightAdjuster::SetFillLightFromHistogram(double dAmount, int32_t nStart, int32_t nEnd,
                                                      const uint32_t* pnDistribution, int32_t nBins,
                                                      Valleys vecValleys) {
    CHECK_HR(CheckArguments(dAmount, pnDistribution, nBins));
    if (GetCurveStrategyType() == CARDINAL_STRATEGY) return m_fnSetFillLightCardinal(dAmount);
    if (GetCurveStrategyType() != C1SPLINE_STRATEGY) return E_NOTIMPL;
    // A range of zero would end up as a divisor in the spline, so a picture of one level gets the
    // identity.
    if (nStart == nEnd) return SetIdentityRange(0, m_nBoundary);
    const auto spline =
        FillLightSpline(dAmount, {nStart, nEnd, std::span(pnDistribution, nBins), vecValleys, m_nBoundary});
    spline.LogPivots(kFillLightName);
    return spline.Draw(*this, kFillLightName);
}

HRESULT CRecoveryAdjuster::m_fnSetRecoveryCardinal(double dAmount) {
    // The pivots at 0.2 and 0.4 hold the shadows in place. With B = 255 and amount 100, level 191
    // goes to 172 and white to 242.
    const int32_t B = m_nBoundary, p1 = LevelAt(0.2), p2 = LevelAt(0.4);
    const double q = 0.5 + 0.75 * B;
    return SetCurvePoints({0, p1, p2, Trunc(q), B}, {0, p1, p2, Trunc(q - B * 0.075 / 100 * dAmount),
                                                     Trunc(0.5 + B - 0.05 * B / 100 * dAmount)});
}

HRESULT CRecoveryAdjuster::m_fnSetRecoveryC1Spline(double dAmount) {
    const int32_t B = m_nBoundary;
    if (dAmount <= 0) return SetIdentityRange(0, B);
    const double r = dAmount / 100;
    // At full amount the third pivot maps 0.56458 to 0.37385 and the fourth 0.88502 to 0.64088.
    // Black, the quarter tone and white stay fixed.
    const Spline<5> c{
        {0, LevelAt(0.25), LevelAt(0.08392 * r + 0.48066), LevelAt(0.08696999999999999 * r + 0.79805), B},
        {0, LevelAt(0.25), LevelAt(0.48066 - 0.10680999999999996 * r),
         LevelAt(0.79805 - 0.15717000000000003 * r), B}};
    const double shoulder = 0.2 * c.Chord(3) + c.Chord(2);
    return SetCurvePointsWithSlope(
        c.x, c.y, {1.0, c.Chord(1), shoulder * 0.2 + 0.8 * c.Chord(1), shoulder, c.Chord(3)});
}

HRESULT CRecoveryAdjuster::SetRecovery(double dAmount) {
    if (!IsAmount(dAmount)) return E_INVALIDARG;
    if (GetCurveStrategyType() == CARDINAL_STRATEGY) return m_fnSetRecoveryCardinal(dAmount);
    return GetCurveStrategyType() == C1SPLINE_STRATEGY ? m_fnSetRecoveryC1Spline(dAmount) : E_NOTIMPL;
}

HRESULT CRecoveryAdjuster::SetRecoveryFromHistogram(double dAmount, int32_t nStart, int32_t nEnd,
                                                    const uint32_t* pnDistribution, int32_t nBins,
                                                    Valleys vecValleys) {
    CHECK_HR(CheckArguments(dAmount, pnDistribution, nBins));
    if (GetCurveStrategyType() == CARDINAL_STRATEGY) return m_fnSetRecoveryCardinal(dAmount);
    if (GetCurveStrategyType() != C1SPLINE_STRATEGY) return E_NOTIMPL;
    const Tones tones{nStart, nEnd, std::span(pnDistribution, nBins), vecValleys, m_nBoundary};
    const auto anchors = RecoveryAnchors(tones);
    if (!anchors) return E_INVALIDARG;
    DbgLog("%s nCenterCtrlPoint=%d \n", kRecoveryName, anchors->centre);
    DbgLog("%s nRightCtrlPoint=%d \n", kRecoveryName, anchors->right);
    // RecoverySpline divides by this distance.
    if (anchors->right == anchors->left) return E_INVALIDARG;
    const auto spline = RecoverySpline(dAmount, tones, *anchors);
    spline.LogPivots(kRecoveryName);
    return spline.Draw(*this, kRecoveryName);
}

int32_t FindPercentileBin(std::span<const uint32_t> distribution, double share) {
    const auto target = static_cast<uint32_t>(share * distribution.back());
    // Without the last bin, the end of the search is still a valid index. For counts of 10, 40, 90
    // and 100 and a share of 0.5 the target is 50 and the result bin 2.
    const auto bins = distribution.first(distribution.size() - 1);
    return static_cast<int32_t>(std::ranges::upper_bound(bins, target) - bins.begin());
}

int32_t FindSplitBin(std::span<const uint32_t> distribution, Valleys valleys) {
    if (valleys.size() <= 1) return FindPercentileBin(distribution, 0.5);
    // The distribution never falls, so the 30 percent bin cannot lie above the 70 percent bin, as
    // clamp requires.
    return std::clamp(MiddleValley(valleys).nEnd, FindPercentileBin(distribution, 0.3),
                      FindPercentileBin(distribution, 0.7));
}

int32_t FindReferenceLevel(std::span<const uint32_t> distribution, Valleys valleys) {
    // Takes the bin through a power of 1.8, so bin 128 becomes level 74. The minimum of 10 keeps
    // the scale derived from it well above zero.
    const auto linear = static_cast<float>(255 * std::pow(FindSplitBin(distribution, valleys) / 255.0, 1.8));
    return std::max(Trunc(linear + 0.5f), 10);
}

HRESULT CFillLightAdjuster8::SetFillLight(double dAmount, const uint32_t* pnDistribution, int32_t nBins,
                                          Valleys vecValleys) {
    CHECK_HR(CheckArguments(dAmount, pnDistribution, nBins));
    if (GetCurveStrategyType() != C1SPLINE_STRATEGY) return E_NOTIMPL;
    // 64 bits, because the products further down can reach 65535 squared.
    const int64_t M = m_nBoundary;
    const double reference = FindReferenceLevel(std::span(pnDistribution, nBins), vecValleys);
    const auto spline =
        FillLightSpline8(dAmount / 100, Round(M * reference / (kReferenceShare * (nBins - 1))));
    CHECK_HR(spline.Draw(*this, kFillLightName));

    const int64_t x = spline.x[7], y = spline.y[7];
    // Continues in a straight line to white. Starting at x + 1 means the loop is empty when x
    // equals M, so it never divides by zero. It follows Draw because it replaces that part of the
    // table.
    for (int64_t i = x + 1; i <= M; ++i) {
        m_pnMappingTable[i] = static_cast<uint32_t>(std::min(y + (i - x) * (M - y) / (M - x), M));
    }
    return S_OK;
}

HRESULT CRecoveryAdjuster8::SetRecovery(double dAmount, const uint32_t* pnDistribution, int32_t nBins,
                                        Valleys vecValleys) {
    CHECK_HR(CheckArguments(dAmount, pnDistribution, nBins));
    if (GetCurveStrategyType() != C1SPLINE_STRATEGY) return E_NOTIMPL;
    const double above =
        std::max(nBins - 1 - FindReferenceLevel(std::span(pnDistribution, nBins), vecValleys), 0);
    const auto spline =
        RecoverySpline8(-dAmount / 100, Round(m_nBoundary * above / (0.78 * (nBins - 1))), m_nBoundary);
    CHECK_HR(spline.Draw(*this, kRecoveryName));

    const int64_t x = spline.x[0], y = spline.y[0];
    // A straight line from black to the first pivot, written after Draw. With x = 0 the loop does
    // not run, so there is no division by zero.
    for (int64_t i = 0; i < x; ++i) m_pnMappingTable[i] = static_cast<uint32_t>(i * y / x);
    return S_OK;
}

}  // namespace pixora
