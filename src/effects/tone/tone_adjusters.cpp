/*
 * Draws tone sliders as curves through a handful of pivots. A setter checks the range of its
 * amount, scales it where needed and hands Draw a list of shapes; Draw picks the one for the
 * adjuster's strategy, lets its function fill a Pivots and passes the points on, with slopes for
 * the C1 spline. Boundary and strategy must therefore be set before the amount. The fitted
 * adjusters at the end use no pivots: they fetch tables for their slider and boundary and fill the
 * mapping table from these.
 */
#include "effects/tone/tone_adjusters.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <new>

#include "runtime/check.h"
#include "tasks/setting.h"

namespace pixora {
namespace {

// The pivots of one curve in levels and, for splines, the slope at each. The numbers below are the
// character of the sliders; stored edits rely on them.
struct Pivots {
    const CBasicAdjuster& adjuster;
    // Eight is the longest list in use, that of SplineWhitePoint for a negative amount. A shape
    // with more pivots needs longer arrays here.
    int32_t x[8] = {}, y[8] = {};
    double slope[8] = {};
    int32_t count = 0;

    struct Point {
        double x, y;  // fractions of the boundary
    };
    // Appends after the pivots already there. Shapes set their slopes after this, once Chord has
    // levels to measure.
    void Set(std::initializer_list<Point> points) {
        for (const Point& point : points) {
            x[count] = adjuster.LevelAt(point.x);
            y[count++] = adjuster.LevelAt(point.y);
        }
    }

    // The slope of the straight line from pivot i to pivot j. On a small boundary both may be the same point.
    double Chord(int32_t i, int32_t j) const {
        // Equal outputs give 0 before the division, which also covers two pivots that fell on the
        // same level.
        return y[j] == y[i] ? 0.0 : static_cast<double>(y[j] - y[i]) / (x[j] - x[i]);
    }

    // Each slope up to the last but one lies halfway between that of the pivot before and the chord to the
    // next.
    void SlopesFrom(int32_t first) {
        // Goes upwards because it needs slope[i - 1]: after a slope of 2, a chord of 1 gives 1.5.
        // The last slope is left alone.
        for (int32_t i = first; i < count - 1; ++i) slope[i] = (slope[i - 1] + Chord(i, i + 1)) / 2;
    }
    // All slopes in this way. The last one is given as a multiple of the one before.
    void AllSlopes(double lastAgainstPrevious) {
        slope[0] = Chord(0, 1);
        SlopesFrom(1);
        slope[count - 1] = lastAgainstPrevious * slope[count - 2];
    }
    // A list shorter than count leaves the slopes after it as they were; SplineWhitePoint gives
    // three and works out the rest.
    void SetSlopes(std::initializer_list<double> slopes) { std::ranges::copy(slopes, slope); }

    void SetIdentity() {
        Set({{0, 0}, {1, 1}});
        SetSlopes({1, 1});
    }
};

// How a slider looks with one curve strategy.
struct Shape {
    CurveStrategyType strategy;
    void (*setPivots)(double amount, Pivots& pivots);
    bool bMirrored = false;  // drawn as for the positive amount; a negative one takes the inverse
};

// Picks the shape for the adjuster's strategy, has it fill the pivots and draws the table from
// them. E_NOTIMPL means that the slider has no curve for this strategy, which AddSlider in
// tone.cpp takes as no change.
HRESULT Draw(CBasicAdjuster& adjuster, double amount, std::initializer_list<Shape> shapes) {
    const int32_t type = adjuster.GetCurveStrategyType();
    if (!type) return adjuster.SetCurvePoints(nullptr, nullptr, 0);  // logs what is missing
    const auto* shape = std::ranges::find(shapes, type, &Shape::strategy);
    if (shape == shapes.end()) return E_NOTIMPL;

    Pivots p{adjuster};
    shape->setPivots(amount, p);
    const HRESULT hr = type == C1SPLINE_STRATEGY
                           ? adjuster.SetCurvePointsWithSlope(p.x, p.y, p.slope, p.count)
                           : adjuster.SetCurvePoints(p.x, p.y, p.count);
    // The inverse is taken from a finished table, so drawing must have succeeded.
    // CardinalBrightness at -1 first sends 0.35 to 0.8 and after the exchange 0.8 to 0.35.
    return hr == S_OK && shape->bMirrored && amount < 0 ? adjuster.GetTransposeTable() : hr;
}

// ---- Black and white point, a from -1 to 1 ----

void CardinalBlackPoint(double a, Pivots& p) {
    // At a = 0.5 the input 0.15 goes to 0 and 0.525 to 0.475.
    p.Set({{0, 0}, {0.3 * a, 0}, {0.5 + 0.05 * a, 0.5 - 0.05 * a}, {1, 1}});
}

void SplineBlackPoint(double a, Pivots& p) {
    // The formulas below don't arrive at the identity by themselves: with b = 0 the second pivot
    // would send 0.056 to 0.05.
    if (a == 0) return p.SetIdentity();
    if (a > 0) {
        p.Set({{0, 0},
               {0.13 * a, 0},
               {0.30518, 0.30518 - 0.23651 * a},
               {0.45777, 0.45777 - 0.19837 * a},
               {1, 1}});
        return p.SetSlopes({0, 1 - a, p.Chord(2, 3), p.Chord(3, 4), p.Chord(3, 4)});
    }
    const double b = -a;
    p.Set({{0, 0},
           {0.056 - 0.01 * b, 0.05 + 0.03 * b},
           {0.18019 - 0.0262 * b, 0.18019 + 0.04181 * b},
           {0.97, 0.97},
           {1, 1}});
    p.AllSlopes(1);
    // Replaces what AllSlopes wrote, so it must come after it; from 0.97 up the curve keeps to the
    // diagonal.
    p.slope[3] = p.slope[4] = 1;
}

void SplineWhitePoint(double a, Pivots& p) {
    if (a == 0) return p.SetIdentity();
    if (a > 0) {
        // Makes the slider grow faster towards its end: k is 1.75 at a = 0.5 and 6 at a = 1, which
        // moves the input that becomes white to about 0.893 and 0.634.
        const double k = a * (1 + 5 * a);
        p.Set({{0, 0},
               {0.1675 - 0.01125 * k, 0.1675},
               {0.8495 - 0.06256 * k, 0.8495},
               {0.954 - 0.06432 * k, 0.954},
               {1 - 0.06104 * k, 1},
               {1, 1}});
        return p.AllSlopes(0);
    }
    const double b = -a, log = std::log10(1 + b), c = 0.13571 * log + 0.00215;
    p.Set({{0, 0},
           {0.0065, 0.0065},
           {0.13599, 0.13209 - 0.03191 * log},
           {0.40101 + c, 0.40101 - c},
           {0.6, 0.6 - 0.44845 * log},
           {0.7884 + 0.0914 * b, 0.7884 - 0.0914 * b},
           {0.8605 + 0.0715 * b, 0.8605 - 0.0715 * b},
           {1, 1}});
    // The third slope is two parts of 1 and one of the chord. SlopesFrom(3) builds on it, so the
    // order matters.
    p.SetSlopes({1, 1, (p.Chord(2, 3) + 2) / 3});
    p.SlopesFrom(3);
    p.slope[7] = p.slope[6];
}

// ---- Brightness and contrast, a from -1 to 1 and for masks from -3 to 3 ----

// How far an amount lies between the end of the slider and the end of that for masks.
double BeyondSlider(double a) {
    // Gives 0 at an amount of 1, 0.5 at 2 and 1 from 3 on; below 1 it would be negative, so the
    // shapes ask for it only beyond the slider.
    return std::min(std::abs(a) - 1, 2.0) / 2;
}

void LagrangeBrightness(double a, Pivots& p) {
    p.Set({{0, 0}, {0.5, 0.5 + 0.375 * a}, {1, 1}});
}

void CardinalBrightness(double a, Pivots& p) {
    p.Set({{0, 0}, {0.5 - 0.15 * std::abs(a), 0.5 + 0.3 * std::abs(a)}, {1, 1}});
}

void SplineBrighter(double a, Pivots& p) {
    // Both sets of pivots meet at a = 1: 0.30602 - 0.22972 is the 0.0763 that the second one
    // starts from with t = 0.
    if (a <= 1) {
        p.Set({{0, 0},
               {0.30602 - 0.22972 * a, 0.30602 + 0.22972 * a},
               {0.50355 - 0.31281 * a, 0.50355 + 0.31281 * a},
               {0.7248 - 0.23651 * a, 0.7248 + 0.23651 * a},
               {1, 1}});
    } else {
        const double t = BeyondSlider(a);
        p.Set({{0, 0},
               {0.0763 - 0.0663 * t, 0.53574 + 0.0663 * t},
               {0.19074 - 0.12074 * t, 0.81636 + 0.12074 * t},
               {0.48829 - 0.01869 * t, 0.96131 + 0.01869 * t},
               {1, 1}});
    }
    const double s0 = p.Chord(0, 1), s1 = 0.42 * (s0 + p.Chord(1, 2));
    const double s2 = (a <= 1 ? 0.5 : 0.1) * (s1 + p.Chord(2, 3));
    const double s4 = a <= 1 ? 0.5 * (1 - a) + 0.1 : 0.5 * (1 - BeyondSlider(a)) + 0.02;
    p.SetSlopes({s0, s1, s2, p.Chord(3, 4), s4});
}

void SplineBrightness(double a, Pivots& p) {
    if (a == 0) return p.SetIdentity();
    if (a > 0) return SplineBrighter(a, p);
    const double b = -a;
    if (b <= 1) {
        p.Set({{0, 0},
               {0.38148 + 0.27924 * b, 0.38148 - 0.27924 * b},
               {0.57984 + 0.31281 * b, 0.57984 - 0.31281 * b},
               {0.8011 + 0.18201 * b, 0.8011 - 0.18201 * b},
               {1, 1}});
    } else {
        const double t = BeyondSlider(a);
        p.Set({{0, 0},
               {0.66072 + 0.06928 * t, 0.10224 - 0.06928 * t},
               {0.89265 + 0.05735 * t, 0.26703 - 0.05735 * t},
               {0.98311 + 0.00889 * t, 0.61909 - 0.00889 * t},
               {1, 1}});
    }
    p.AllSlopes(1);
}

void LagrangeContrast(double a, Pivots& p) {
    const double d = 0.1 * std::abs(a);
    p.Set({{0, 0}, {0.25, 0.25 - d}, {0.5, 0.5}, {0.75, 0.75 + d}, {1, 1}});
}

// Turns about a fixed point in the shadows.
void SplineContrast(double a, Pivots& p) {
    double shadow = 0.10681 - 0.03052 * a, light = 0.61036 + 0.15259 * a, endSlope = 1 - 0.8 * a;
    if (a > 1) {
        const double t = BeyondSlider(a);
        shadow = 0.07629 - 0.06629 * t, light = 0.76295 + 0.13705 * t, endSlope = 1 - 0.8 * t;
    } else if (a < -1) {
        const double t = BeyondSlider(a);
        shadow = 0.13733 + 0.06629 * t, light = 0.45777 - 0.13705 * t, endSlope = 1 + 2 * t;
    }
    // The pivot at 0.21363 stays put for every a; at a = 1, 0.10681 goes down to 0.07629 and
    // 0.61036 up to 0.76295. With a = 0 the pivots lie on the diagonal with slopes of 1, so no
    // case for the identity is needed.
    p.Set({{0, 0}, {0.10681, shadow}, {0.21363, 0.21363}, {0.61036, light}, {1, 1}});
    p.SetSlopes({endSlope, 1, a < -1 ? p.Chord(1, 3) : p.Chord(2, 3), 1, endSlope});
}

// ---- Exposure, v from -5 to 5 ----

void BezierExposure(double v, Pivots& p) {
    if (v > 0) {
        p.Set({{0.5 - 7 * v / 90, 0.5 + v / 15}, {2.0 / 3 - v / 15, 2.0 / 3 + v / 15}, {1 - 4 * v / 45, 1}});
    } else if (v < 0) {
        p.Set({{0.4 - 4 * v / 75, 0.4 + 7 * v / 150}, {1, 1 + v / 30}});
    } else {
        p.Set({{0, 0}});
    }
}

void LagrangeExposure(double v, Pivots& p) {
    // Moves the input that is sent to 0.5: it is 0.125 at v = 5 and 0.875 at v = -5.
    p.Set({{0, 0}, {0.5 - 0.075 * v, 0.5}, {1, 1}});
}

void CardinalExposure(double v, Pivots& p) {
    if (v == 0) return p.SetIdentity();
    // At v = 5 an input of 0.25 already reaches 1; at v = -5, on the next line, 1 itself comes
    // down to 0.75.
    if (v > 0) return p.Set({{0, 0}, {1 - 0.15 * v, 1}, {1, 1}});
    p.Set({{0, 0}, {0.95, 0.95 + 0.12 * v}, {1, 1 + 0.05 * v}});
}

// One stop of light for two steps.
void LineExposure(double v, Pivots& p) {
    const int32_t boundary = p.adjuster.GetBoundary();
    // For v = 2 and a boundary of 65535, x is 32768, the input that reaches the boundary. For v =
    // -2 it is 131070, beyond the boundary, so the pivot sits at the boundary and its output is
    // 65535 * 65535 / 131070 = 32767. That product needs 64 bits.
    const auto x = static_cast<int64_t>(boundary / std::exp2(v / 2) + 0.5);
    p.count = 1;
    p.x[0] = static_cast<int32_t>(v >= 0 ? x : boundary);
    p.y[0] = static_cast<int32_t>(v >= 0 ? boundary : int64_t{boundary} * boundary / x);
}

void SplineExposure(double v, Pivots& p) {
    const double w = v / 5;
    if (w == 0) return p.SetIdentity();
    if (w > 0) {
        p.Set({{0, 0},
               {0.30518 - 0.29518 * w, 0.30518 + 0.14759 * w},
               {0.61036 - 0.55232 * w, 0.61036 + 0.27616 * w},
               {1 - 0.87792 * w, 1},
               {1, 1}});
        const double s0 = p.Chord(0, 1), s2 = p.Chord(2, 3) + 0.5;
        return p.SetSlopes({s0, (s0 + p.Chord(1, 2)) / 2, s2, s2 / 2, s2 / 4});
    }
    // w is negative here, so adding lowers the outputs: at w = -1, 0.91554 goes to 0.54932.
    p.Set({{0, 0},
           {0.30518, 0.30518 + 0.27466 * w},
           {0.76295, 0.76295 + 0.48829 * w},
           {0.91554, 0.91554 + 0.36622 * w},
           {1, 1}});
    p.AllSlopes(1.4);
}

// ---- Dodge and burn, v from -12 to 12 ----

void SplineDodgeBurn(double v, Pivots& p) {
    const double u = std::abs(v) / 12;
    if (v == 0) return p.SetIdentity();
    if (v > 0) {
        if (v <= 4) {
            p.Set({{0, 0},
                   {0.07843, 0.07843 + 0.0872675 * v},
                   {0.1569, 0.1569 + 0.093125 * v},
                   {0.3922, 0.3922 + 0.07745 * v},
                   {1, 1}});
        } else {
            p.Set({{0, 0},
                   {0.04314, 0.0281 + 0.8268 * u},
                   {0.1882, 0.37958 + 0.53022 * u},
                   {0.4588, 0.63325 + 0.31575 * u},
                   {1, 1}});
        }
        const double s3 = p.Chord(2, 4);
        return p.SetSlopes(
            {2 * p.Chord(0, 1), 0.8 * p.Chord(0, 2), p.Chord(1, 3), s3, (v <= 4 ? 0.8 : 0.6) * s3});
    }
    if (v >= -4) {
        p.Set({{0, 0},
               {0.3176, 0.3176 + 0.0617525 * v},
               {0.6902, 0.6902 + 0.09315 * v},
               {0.9059, 0.9059 + 0.05 * v},
               {1, 1}});
        return p.AllSlopes(1.4);
    }
    // u is above 1/3 here, which keeps the fourth output below 1: 1.24776 - 1.01247 * u starts
    // near 0.910 and ends at 0.23529 for u = 1.
    p.Set({{0, 0},
           {0.30518, 0.09611 - 0.09219 * u},
           {0.87843, 0.95344 - 0.91815 * u},
           {0.97254, 1.24776 - 1.01247 * u},
           {1, 1}});
    p.AllSlopes(2);
}

void SplineDodgeBurnSaturation(double v, Pivots& p) {
    const double u = std::abs(v) / 12;
    if (v == 0) return p.SetIdentity();
    if (v > 0) {
        if (v <= 4) {
            p.Set({{0, 0},
                   {0.1451, 0.1451 + 0.116675 * v},
                   {0.3255, 0.3255 + 0.1304 * v},
                   {0.5373, 0.5373 + 0.100975 * v},
                   {1, 1}});
        } else {
            p.Set({{0, 0},
                   {0.0549, -0.03971 + 0.87501 * u},
                   {0.1216, 0.33628 + 0.60492 * u},
                   {0.3882, 0.83101 + 0.16119 * u},
                   {1, 1}});
        }
        const double less = v <= 4 ? 0.05 : 0;
        const double s0 = p.Chord(0, 1), s2 = p.Chord(1, 3) - less, s3 = (p.Chord(3, 4) + s2) / 2 - less;
        return p.SetSlopes({s0, (s0 + p.Chord(1, 2)) / 2, s2, s3, s3 / 2});
    }
    const bool weak = v >= -4;
    if (weak) {
        p.Set({{0, 0},
               {0.3059, 0.3059 + 0.052945 * v},
               {0.7686, 0.7686 + 0.12155 * v},
               {0.9451, 0.9451 + 0.126475 * v},
               {1, 1}});
    } else {
        p.Set({{0, 0},
               {0.3059, 0.12744 - 0.09999 * u},
               {0.7686, 0.38244 - 0.30009 * u},
               {0.9451, 0.59212 - 0.45882 * u},
               {1, 1}});
    }
    // At u = 1 the strong curve is down to about 0.133 at 0.9451 and must still reach 1, so its
    // last slope is twice the chord.
    p.SetSlopes({p.Chord(0, 1), p.Chord(0, 2), p.Chord(1, 3), (weak ? 1 : 0.5) * p.Chord(2, 4),
                 (weak ? 1.2 : 2) * p.Chord(3, 4)});
}

}  // namespace

HRESULT CBlackPointAdjuster::SetBlackPoint(double dAmount) {
    // An amount out of range is refused before anything is drawn and leaves the table as it was.
    if (!IsWithin(dAmount, -100, 100)) return E_INVALIDARG;
    return Draw(*this, dAmount / 100,
                {{CARDINAL_STRATEGY, CardinalBlackPoint}, {C1SPLINE_STRATEGY, SplineBlackPoint}});
}

HRESULT CWhitePointAdjuster::SetWhitePoint(double dAmount) {
    if (!IsWithin(dAmount, -100, 100)) return E_INVALIDARG;
    return Draw(*this, dAmount / 100, {{C1SPLINE_STRATEGY, SplineWhitePoint}});
}

HRESULT CBrightnessAdjuster::SetBrightness(double dAmount) {
    if (!IsWithin(dAmount, -100, 100)) return E_INVALIDARG;
    return Draw(*this, dAmount / 100,
                {{LAGRANGE_STRATEGY, LagrangeBrightness},
                 {CARDINAL_STRATEGY, CardinalBrightness, true},
                 {C1SPLINE_STRATEGY, SplineBrightness}});
}

HRESULT CBrightnessAdjuster::SetBrightnessMask(double dAmount) {
    if (!IsWithin(dAmount, -300, 300)) return E_INVALIDARG;
    // The same shape as for the slider, which goes on past 1 up to 3.
    return Draw(*this, dAmount / 100, {{C1SPLINE_STRATEGY, SplineBrightness}});
}

HRESULT CContrastAdjuster::SetContrast(double dAmount) {
    if (!IsWithin(dAmount, -100, 100)) return E_INVALIDARG;
    // LagrangeContrast uses only the size of the amount and so needs the mirroring; SplineContrast
    // deals with the sign itself.
    return Draw(*this, dAmount / 100,
                {{LAGRANGE_STRATEGY, LagrangeContrast, true}, {C1SPLINE_STRATEGY, SplineContrast}});
}

HRESULT CContrastAdjuster::SetContrastMask(double dAmount) {
    if (!IsWithin(dAmount, -300, 300)) return E_INVALIDARG;
    return Draw(*this, dAmount / 100, {{C1SPLINE_STRATEGY, SplineContrast}});
}

HRESULT CExposureAdjuster::SetExposure(double dAmount) {
    if (!IsWithin(dAmount, -5, 5)) return E_INVALIDARG;
    return Draw(*this, dAmount,
                {{BEZIER_STRATEGY, BezierExposure},
                 {LAGRANGE_STRATEGY, LagrangeExposure},
                 {CARDINAL_STRATEGY, CardinalExposure},
                 {LINE_STRATEGY, LineExposure},
                 {C1SPLINE_STRATEGY, SplineExposure}});
}

HRESULT CDodgeBurnExposureAdjuster::SetExposure(double dAmount) {
    if (!IsWithin(dAmount, -12, 12)) return E_INVALIDARG;
    return Draw(*this, dAmount, {{C1SPLINE_STRATEGY, SplineDodgeBurn}});
}

HRESULT CDodgeBurnSaturationAdjuster::SetSaturation(double dAmount) {
    if (!IsWithin(dAmount, -12, 12)) return E_INVALIDARG;
    return Draw(*this, dAmount, {{C1SPLINE_STRATEGY, SplineDodgeBurnSaturation}});
}

HRESULT CFittedAdjuster::m_fnInitMappingTables() try {
    m_pTables = AmountTables::Get(m_eSlider, GetBoundary());
    return S_OK;
} catch (const std::bad_alloc&) {
    // Callers go by the HRESULT, so a failed allocation is turned into one here.
    return E_OUTOFMEMORY;
}

HRESULT CFittedAdjuster::SetSteps(double dSteps) {
    // The checks come before Fill, which needs the mapping table to write to and the fetched
    // tables to read from.
    CHECK_PTR(m_pnMappingTable);
    if (GetBoundary() < 1) return E_FAIL;
    CHECK_HR(m_fnInitMappingTables());
    m_pTables->Fill(dSteps, Table());
    return S_OK;
}

HRESULT CBlackPointAdjuster8::SetBlackPoint(double dAmount) {
    // 100 / 20 = 5, so this slider asks for -5 to 5 steps, the range that CExposureAdjuster8
    // passes on undivided.
    return IsWithin(dAmount, -100, 100) ? SetSteps(dAmount / 20) : E_INVALIDARG;
}

HRESULT CWhitePointAdjuster8::SetWhitePoint(double dAmount) {
    return IsWithin(dAmount, -100, 100) ? SetSteps(dAmount / 20) : E_INVALIDARG;
}

HRESULT CExposureAdjuster8::SetExposure(double dAmount) {
    return IsWithin(dAmount, -5, 5) ? SetSteps(dAmount) : E_INVALIDARG;
}

}  // namespace pixora
