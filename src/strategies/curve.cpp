/*
 * Turns the pivots of a tone curve into a mapping table with entries for 0 to nBoundary. SetPivots
 * stores the pivots as doubles in the control arrays of the base class; GenerateMappingTable then
 * evaluates the curve at each index, and DrawTable rounds and limits the values. The Bezier and
 * line curves write into arrays that must exist before SetPivots, which for Bezier is the work of
 * InitCurveStrategy; the others allocate theirs with each new set of pivots. The cardinal and
 * cubic curves move from segment to segment as the index rises, so their tables must be drawn in
 * order.
 */
#include "strategies/curve.h"

#include <algorithm>
#include <functional>
#include <new>

#include "runtime/check.h"
#include "runtime/each_row.h"
#include "runtime/round.h"
#include "strategies/curve_math.h"

namespace pixora {
namespace {

// One more than the degree of the curve; the points divide the range into 64 equal steps.
constexpr int32_t kBezierPoints = 65;

template <class T>
std::unique_ptr<T[]> MakeArray(int32_t count) {
    // The trailing () sets all elements to zero, which m_fnCalcCoefficients relies on. Without
    // memory the result is null, for CHECK_ALLOC to find.
    return std::unique_ptr<T[]>(new (std::nothrow) T[count]());
}

// A value that is no number or far out of range gives 0, not the end of the range: a curve with two pivots at
// one abscissa draws black.
uint32_t TableEntry(double value, int32_t nBoundary) {
    // Rounds halves up: 127.5 becomes 128 and 127.4 becomes 127.
    const double rounded = value + 0.5;
    // Written as a negation because every comparison with NaN is false. The upper limit keeps the
    // cast to int32_t defined; a value below it but above nBoundary gives nBoundary.
    if (!(rounded >= 1 && rounded < 2147483648.0)) return 0;
    return static_cast<uint32_t>(std::min(static_cast<int32_t>(rounded), nBoundary));
}

// Rising is for a value function that keeps state between calls. Any requires one that several
// threads can call at once.
enum class Order { Rising, Any };

// Calls value(i) for every i. Where any order will do, all workers draw; but a table of 8 bits is drawn
// sooner than they wake.
template <class Value>
HRESULT DrawTable(uint32_t* pnMappingTable, int32_t nBoundary, Value value, Order order = Order::Rising) {
    CHECK_PTR(pnMappingTable);
    // The table must have room for nBoundary + 1 entries, since both ends are drawn.
    if (nBoundary < 1) return E_FAIL;
    const auto draw = [&](int32_t i) { pnMappingTable[i] = TableEntry(value(i), nBoundary); };
    // One row for each entry. A boundary of 255 still takes the plain loop below.
    if (order == Order::Any && nBoundary > 255) return ForEachRow({0, 0, 1, nBoundary + 1}, draw);
    for (int32_t i = 0; i <= nBoundary; ++i) draw(i);
    return S_OK;
}

}  // namespace

// The arguments are tested before StorePivots drops the old pivots, so a refused argument leaves
// the former curve in place.
HRESULT CCurveStrategy::SetPivots(const int32_t* pPivotX, const int32_t* pPivotY, int32_t nCount,
                                  int32_t nBoundary) {
    CHECK_PTR(pPivotX);
    CHECK_PTR(pPivotY);
    if (nBoundary < 1) return E_FAIL;
    if (nCount < 1) return E_INVALIDARG;
    return StorePivots(pPivotX, pPivotY, nCount);
}

HRESULT CCurveStrategy::GetControlPoints(std::vector<int32_t>& x, std::vector<int32_t>& y) const {
    CHECK_PTR(m_pdCtrlPointX);
    CHECK_PTR(m_pdCtrlPointY);
    // Appends to the vectors; what the caller had in them stays in front.
    for (int32_t i = 0; i < m_nCtrlPointCount; ++i) {
        x.push_back(Round(m_pdCtrlPointX[i]));
        y.push_back(Round(m_pdCtrlPointY[i]));
    }
    return S_OK;
}

void CCurveStrategy::Reset() {
    m_pdCtrlPointX.reset();
    m_pdCtrlPointY.reset();
    m_nCtrlPointCount = 0;
}

HRESULT CCurveStrategy::Allocate(int32_t nCount) {
    Reset();
    m_pdCtrlPointX = MakeArray<double>(nCount);
    CHECK_ALLOC(m_pdCtrlPointX);
    m_pdCtrlPointY = MakeArray<double>(nCount);
    CHECK_ALLOC(m_pdCtrlPointY);
    // Set last, so that the count stays 0 if either array could not be had.
    m_nCtrlPointCount = nCount;
    return S_OK;
}

// The pivots are copied and widened to double, so the caller's arrays may go afterwards.
HRESULT CCurveStrategy::StorePivots(const int32_t* pPivotX, const int32_t* pPivotY, int32_t nCount) {
    CHECK_HR(Allocate(nCount));
    std::copy_n(pPivotX, nCount, m_pdCtrlPointX.get());
    std::copy_n(pPivotY, nCount, m_pdCtrlPointY.get());
    return S_OK;
}

HRESULT CBezierStrategy::InitCurveStrategy() {
    CHECK_HR(Allocate(kBezierPoints));
    m_pdCombination = MakeArray<double>(kBezierPoints);
    CHECK_ALLOC(m_pdCombination);
    for (int32_t k = 0; k < kBezierPoints; ++k) {
        // The coefficients depend only on the number of points, so they are computed once and
        // serve every table.
        m_pdCombination[k] = BinomialCoefficient(kBezierPoints - 1, k);
    }
    return S_OK;
}

// Lays the pivots as a polyline onto the evenly spaced control ordinates.
HRESULT CBezierStrategy::SetPivots(const int32_t* pPivotX, const int32_t* pPivotY, int32_t nCount,
                                   int32_t nBoundary) {
    CHECK_PTR(pPivotX);
    CHECK_PTR(pPivotY);
    CHECK_PTR(m_pdCtrlPointY);
    if (nBoundary < 1) return E_FAIL;
    if (nCount < 1 || nCount >= kBezierPoints) return E_INVALIDARG;
    constexpr int32_t kLast = kBezierPoints - 1;
    // The polyline starts at (0, 0) and, by the last lineTo, ends at nBoundary, whatever the
    // pivots are.
    m_pdCtrlPointY[0] = 0;
    int32_t from = 0;
    double start = 0;
    const auto lineTo = [&](int32_t to, double end) {
        // Fills the points after from up to and including to. When a pivot falls on the index of
        // the one before, the loop does not run, which also avoids a division by 0; its ordinate
        // then only becomes the start of the next line.
        for (int32_t m = 1; m <= to - from; ++m) {
            m_pdCtrlPointY[from + m] = start + static_cast<double>(m) / (to - from) * (end - start);
        }
        from = to;
        start = end;
    };
    for (int32_t j = 0; j < nCount; ++j) {
        // With nBoundary 255, a pivot at 128 gives 64 * 128 / 255 = 32.1, so index 32. The cast
        // keeps the quotient from being cut to an integer.
        const int32_t index = Round(kLast * (static_cast<double>(pPivotX[j]) / nBoundary));
        lineTo(std::clamp(index, 0, kLast), pPivotY[j]);
    }
    lineTo(kLast, nBoundary);
    return S_OK;
}

HRESULT CBezierStrategy::GenerateMappingTable(uint32_t* pnMappingTable, int32_t nBoundary) const {
    CHECK_PTR(m_pdCtrlPointY);
    return DrawTable(pnMappingTable, nBoundary, [&](int32_t i) {
        // As the control points are evenly spaced, the abscissa of the curve equals its parameter,
        // so i / nBoundary can be used without solving for it.
        return BezierCurveValue(static_cast<double>(i) / nBoundary, m_pdCtrlPointY.get(), kBezierPoints,
                                m_pdCombination.get());
    });
}

HRESULT CLagrangeStrategy::GenerateMappingTable(uint32_t* pnMappingTable, int32_t nBoundary) const {
    return DrawTable(pnMappingTable, nBoundary, [&](int32_t i) {
        return LagrangeValue(m_pdCtrlPointX.get(), m_pdCtrlPointY.get(), m_nCtrlPointCount, i);
    });
}

// Collects the two ends of a segment and one neighbour on each side. At the borders the end pivot
// stands in for the missing neighbour: of three pivots, segment 0 takes 0, 0, 1, 2 and segment 1
// takes 0, 1, 2, 2. On failure the arrays keep their contents, which GenerateMappingTable needs at
// the last pivot.
HRESULT CCardinalStrategy::m_fnGetSegmentPoints(int32_t nSegment, double* pdCtrlX, double* pdCtrlY) const {
    if (nSegment < 0 || nSegment >= m_nCtrlPointCount - 1) return E_FAIL;
    for (int32_t i = 0; i < 4; ++i) {
        const int32_t point = std::clamp(nSegment - 1 + i, 0, m_nCtrlPointCount - 1);
        pdCtrlX[i] = m_pdCtrlPointX[point];
        pdCtrlY[i] = m_pdCtrlPointY[point];
    }
    return S_OK;
}

HRESULT CCardinalStrategy::GenerateMappingTable(uint32_t* pnMappingTable, int32_t nBoundary) const {
    CHECK_PTR(m_pdCtrlPointX);
    CHECK_PTR(m_pdCtrlPointY);
    double x[4] = {}, y[4] = {};
    // Counts the pivots reached so far; x and y hold the segment that began at the latest one. The
    // lambda changes all three, hence the rising order.
    int32_t segment = 0;
    return DrawTable(pnMappingTable, nBoundary, [&](int32_t i) {
        if (i < m_pdCtrlPointX[0]) return 0.0;
        // All pivots have been passed, so the curve stays level. On the last pivot itself the
        // count is still one short, and the final segment is evaluated at its end.
        if (segment == m_nCtrlPointCount) return m_pdCtrlPointY[m_nCtrlPointCount - 1];
        // The last pivot starts no segment: there the one before it ends.
        if (i >= m_pdCtrlPointX[segment]) m_fnGetSegmentPoints(segment++, x, y);
        return CardinalSplineSegment(x, y, 0.0, i);
    });
}

HRESULT CLineStrategy::SetPivots(const int32_t* pPivotX, const int32_t* pPivotY, int32_t nCount,
                                 int32_t nBoundary) {
    CHECK_PTR(pPivotX);
    CHECK_PTR(pPivotY);
    CHECK_PTR(m_pdCtrlPointX);
    CHECK_PTR(m_pdCtrlPointY);
    if (nBoundary < 1) return E_FAIL;
    if (nCount != 1) return E_INVALIDARG;
    const int32_t x = *pPivotX, y = *pPivotY;
    // The single pivot must lie on the upper or the right edge of the square from 0 to nBoundary:
    // with 255, (128, 255) and (255, 128) pass, (100, 100) does not.
    if (std::min(x, y) < 0 || std::max(x, y) != nBoundary) return E_INVALIDARG;
    m_pdCtrlPointX[0] = x;
    m_pdCtrlPointY[0] = y;
    return S_OK;
}

HRESULT CLineStrategy::GenerateMappingTable(uint32_t* pnMappingTable, int32_t nBoundary) const {
    CHECK_PTR(m_pdCtrlPointX);
    CHECK_PTR(m_pdCtrlPointY);
    const double x = m_pdCtrlPointX[0], y = m_pdCtrlPointY[0];
    // For (128, 255) the slope is 255 / 128, so entry 64 becomes 127.5, rounded to 128, and
    // entries past 128 are held at 255. For (255, 128) it is 128 / 255. A table with another
    // boundary than that of the pivot can match neither and gets slope 1.
    const double slope = y == nBoundary ? nBoundary / x : x == nBoundary ? y / nBoundary : 1.0;
    return DrawTable(pnMappingTable, nBoundary, [&](int32_t i) { return i * slope; });
}

HRESULT CC1SplineStrategy::SetPivotsWithSlope(const int32_t* pPivotX, const int32_t* pPivotY,
                                              const double* pPivotSlope, int32_t nCount, int32_t nBoundary) {
    // Tested first, so that missing slopes do not cost the stored pivots.
    CHECK_PTR(pPivotSlope);
    const HRESULT hr = CCurveStrategy::SetPivots(pPivotX, pPivotY, nCount, nBoundary);
    if (FAILED(hr)) return hr;
    m_pdPivotSlope = MakeArray<double>(nCount);
    CHECK_ALLOC(m_pdPivotSlope);
    std::copy_n(pPivotSlope, nCount, m_pdPivotSlope.get());
    return S_OK;
}

// Only reads the stored arrays and keeps no position between calls, which lets DrawTable call it
// in any order.
double CC1SplineStrategy::ValueAt(double x) const {
    return C1SplineValue(m_pdCtrlPointX.get(), m_pdCtrlPointY.get(), m_pdPivotSlope.get(), m_nCtrlPointCount,
                         x);
}

// Each slider of tone draws one, while the workers would wait for it.
HRESULT CC1SplineStrategy::GenerateMappingTable(uint32_t* pnMappingTable, int32_t nBoundary) const {
    const auto value = [&](int32_t i) { return ValueAt(i); };
    return DrawTable(pnMappingTable, nBoundary, value, Order::Any);
}

// Unlike a table entry, the value is not limited to the range of the curve.
int32_t CC1SplineStrategy::GetValue(int32_t x) const {
    return Round(ValueAt(x));
}

HRESULT CCubicSplineStrategy::SetPivots(const int32_t* pPivotX, const int32_t* pPivotY, int32_t nCount,
                                        int32_t nBoundary) {
    CHECK_PTR(pPivotX);
    CHECK_PTR(pPivotY);
    if (nBoundary < 1) return E_FAIL;
    if (nCount < 2) return E_INVALIDARG;
    const auto notRising = std::greater_equal<>();
    // Looks for a neighbour that is not larger than the one before. Equal abscissae would make a
    // segment of width 0, by which the slopes are divided.
    if (std::adjacent_find(pPivotX, pPivotX + nCount, notRising) != pPivotX + nCount) return E_INVALIDARG;
    CHECK_HR(StorePivots(pPivotX, pPivotY, nCount));
    const HRESULT hr = LOG_HR(m_fnCalcCoefficients());
    // Drops the pivots when the coefficients are incomplete, so that GenerateMappingTable fails on
    // its null test instead of reading them.
    if (FAILED(hr)) Reset();
    return hr;
}

// Solves for the second derivatives at the pivots, which make slope and curvature continuous where
// segments meet, and derives one cubic a segment from them. For pivots (0, 0), (1, 1), (2, 0) the
// middle row reads 4 * ddY = -12, so ddY is 0, -3, 0.
HRESULT CCubicSplineStrategy::m_fnCalcCoefficients() {
    const int32_t n = m_nCtrlPointCount;
    const double* x = m_pdCtrlPointX.get();
    const double* y = m_pdCtrlPointY.get();
    const auto width = [&](int32_t i) { return x[i + 1] - x[i]; };
    const auto slope = [&](int32_t i) { return (y[i + 1] - y[i]) / width(i); };

    const auto dMatrix = MakeArray<double[3]>(n);
    CHECK_ALLOC(dMatrix);
    const auto v = MakeArray<double>(n);
    CHECK_ALLOC(v);
    const auto ddY = MakeArray<double>(n);
    CHECK_ALLOC(ddY);
    m_pDataList = MakeArray<Segment>(n);
    CHECK_ALLOC(m_pDataList);

    // With the zeros around them, these rows fix the second derivative at both ends to 0. Two
    // pivots have no inner row and give a straight line.
    dMatrix[0][1] = dMatrix[n - 1][1] = 1;
    for (int32_t i = 1; i < n - 1; ++i) {
        dMatrix[i][0] = width(i - 1);
        dMatrix[i][1] = 2 * (width(i - 1) + width(i));
        dMatrix[i][2] = width(i);
        v[i] = 6 * (slope(i) - slope(i - 1));
    }
    SolveTridiagonalSystem(n, dMatrix.get(), v.get(), ddY.get());
    for (int32_t i = 0; i < n - 1; ++i) {
        const double h = width(i), start = ddY[i], end = ddY[i + 1];
        // Coefficients of dx^3, dx^2, dx and 1, with dx counted from the segment's start. In the
        // example above the first segment gets -0.5, 0, 1.5, 0, which at dx = 1 gives 1, the
        // ordinate of the next pivot.
        m_pDataList[i] = {(end - start) / (6 * h), start * 0.5, slope(i) - end * h / 6 - h * start / 3, y[i]};
    }
    return S_OK;
}

HRESULT CCubicSplineStrategy::GenerateMappingTable(uint32_t* pnMappingTable, int32_t nBoundary) const {
    CHECK_PTR(m_pdCtrlPointX);
    CHECK_PTR(m_pdCtrlPointY);
    const double* x = m_pdCtrlPointX.get();
    const int32_t last = m_nCtrlPointCount - 1;
    // Never moves back, so the table is drawn in rising order and the search goes over the pivots
    // just once.
    int32_t segment = 0;
    return DrawTable(pnMappingTable, nBoundary, [&](int32_t i) {
        if (i < x[0]) return m_pdCtrlPointY[0];
        // Beyond this line i is at most x[last], so the search below stops at the last segment and
        // does not read past the pivots.
        if (i > x[last]) return m_pdCtrlPointY[last];
        while (i > x[segment + 1]) ++segment;
        const auto& [a, b, c, d] = m_pDataList[segment];
        const double dx = i - x[segment];
        return ((a * dx + b) * dx + c) * dx + d;
    });
}

}  // namespace pixora
