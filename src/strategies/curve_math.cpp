/*
 * Evaluates the formulas behind the mapping curves in double precision, without keeping any state.
 * The curve functions take arrays of points and one position per call. The cardinal form only
 * works out two end slopes and leaves the cubic to HermiteSegmentValue, while the Bezier form
 * wants its coefficients ready made from BinomialCoefficient. The solver takes a whole system at
 * once and uses up its input.
 */
#include "strategies/curve_math.h"

#include <algorithm>
#include <cmath>

#include "runtime/check.h"

namespace pixora {

// Needs only the smaller of k and n - k factors. Values on the way may be fractions, hence double:
// 5 over 2 runs 5 / 2 = 2.5, then 2.5 · 4 / 1 = 10.
double BinomialCoefficient(int n, int k) {
    const int factors = k > n / 2 ? n - k : k;
    double value = 1.0;
    for (int i = 0; i < factors; ++i) {
        value *= n - i;
        value /= factors - i;
    }
    return value;
}

double BezierCurveValue(double t, const double* P, int count, const double* C) {
    if (!P || !C) return 0.0;
    double value = P[0];
    double power = t;
    for (int i = 1; i < count; ++i) {
        // Each round multiplies all earlier terms by 1 - t, so term i ends up with its power count
        // - 1 - i and nothing is divided by 1 - t, which is 0 at t = 1.
        value = value * (1 - t) + C[i] * power * P[i];
        power *= t;
    }
    return value;
}

double LagrangeValue(const double* X, const double* Y, int count, double x) {
    if (!X || !Y) return 0.0;
    double value = 0.0;
    for (int i = 0; i < count; ++i) {
        double weight = 1.0;
        for (int j = 0; j < count; ++j) {
            if (j != i) weight *= (x - X[j]) / (X[i] - X[j]);
        }
        value += Y[i] * weight;
    }
    return value;
}

double CardinalSplineSegment(const double* X, const double* Y, double c, double x) {
    if (!X || !Y) return 0.0;
    // These three differences are divisors further on, so a zero one ends in a pivot's value
    // instead.
    if (X[2] == X[0]) return Y[2];
    if (X[3] == X[1]) return Y[3];
    if (X[2] == X[1]) return Y[2];
    const double m0 = (Y[2] - Y[0]) * (1 - c) / (X[2] - X[0]);
    const double m1 = (1 - c) * (Y[3] - Y[1]) / (X[3] - X[1]);
    return HermiteSegmentValue(X[1], Y[1], X[2], Y[2], m0, m1, x);
}

double HermiteSegmentValue(double x0, double y0, double x1, double y1, double m0, double m1, double x) {
    const double h = x1 - x0;
    const double t = (x - x0) / h;
    return (((t * t - 2 * t) * t + t) * m0 + (t * t - t) * t * m1) * h + ((2 * t - 3) * t * t + 1) * y0 +
           (-2 * t + 3) * t * t * y1;
}

double C1SplineValue(const double* X, const double* Y, const double* S, int count, double x) {
    if (!X || !Y || !S || count < 1) return 0.0;
    const int k = static_cast<int>(std::find_if(X, X + count, [&](double other) { return other > x; }) - X);
    if (k == count) return Y[count - 1];
    if (k == 0) return 0.0;
    const double y0 = Y[k - 1];
    const double rise = Y[k] - y0;
    // On a flat piece d is 0, and at t = 0 the quotient below would be 0 / 0.
    if (rise == 0) return y0;
    const double h = X[k] - X[k - 1];
    const double t = (x - X[k - 1]) / h;
    const double d = rise / h;
    const double s0 = S[k - 1], s1 = S[k];
    return y0 + rise * ((d * t + s0 * (1 - t)) * t) / (d + (s1 + s0 - 2 * d) * t * (1 - t));
}

int SolveTridiagonalSystem(int n, double (*dMatrix)[3], double* v, double* x) {
    CHECK_PTR_EX(dMatrix, 0);
    CHECK_PTR_EX(v, 0);
    CHECK_PTR_EX(x, 0);
    for (int i = 1; i < n; ++i) {
        // Rows are not exchanged, so no diagonal entry may become 0 on the way down. n must be at
        // least 1.
        const double factor = dMatrix[i][0] / dMatrix[i - 1][1];
        dMatrix[i][1] -= dMatrix[i - 1][2] * factor;
        v[i] -= v[i - 1] * factor;
    }
    x[n - 1] = v[n - 1] / dMatrix[n - 1][1];
    for (int i = n - 2; i >= 0; --i) x[i] = (v[i] - dMatrix[i][2] * x[i + 1]) / dMatrix[i][1];
    return 1;
}

double GaussianWeight(int x, double sigma) {
    constexpr double kRootOfTwoPi = 2.5066282747946493;
    const double square = static_cast<double>(x) * x;
    return std::exp(-square / (2 * (sigma * sigma))) / (kRootOfTwoPi * sigma);
}

}  // namespace pixora
