// The numbers behind tone curves.
#pragma once

namespace pixora {

// n over k.
double BinomialCoefficient(int n, int k);

// A Bezier curve over evenly spaced control values P, at t from 0 to 1.
// C[i] is BinomialCoefficient(count - 1, i).
double BezierCurveValue(double t, const double* P, int count, const double* C);

// The polynomial through all points. Two equal abscissae give an infinity or not-a-number.
double LagrangeValue(const double* X, const double* Y, int count, double x);

// The piece between the second and the third of four points. A tension c of 0 gives it the slopes of the
// chords between the neighbours, 1 level ends.
double CardinalSplineSegment(const double* X, const double* Y, double c, double x);

// The cubic with the values y0, y1 and the slopes m0, m1 at x0 and x1.
double HermiteSegmentValue(double x0, double y0, double x1, double y1, double m0, double m1, double x);

// Rational pieces with the slope S[i] at each point. They never overshoot while all slopes point the way of
// the curve. 0 left of the first point, level right of the last.
double C1SplineValue(const double* X, const double* Y, const double* S, int count, double x);

// Solves n equations, of which number i reads
//     dMatrix[i][0] · x[i - 1] + dMatrix[i][1] · x[i] + dMatrix[i][2] · x[i + 1] = v[i].
// Overwrites dMatrix and v. Answers 1, or 0 for a null argument.
int SolveTridiagonalSystem(int n, double (*dMatrix)[3], double* v, double* x);

// The normal distribution around 0; sigma is positive.
double GaussianWeight(int x, double sigma);

}  // namespace pixora
