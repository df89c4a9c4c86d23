// Curves that draw a mapping table from a few points.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "pixora/result.h"

namespace pixora {

enum CurveStrategyType : int32_t {
    BEZIER_STRATEGY = 1,  // also made for every number that is not listed
    LAGRANGE_STRATEGY,
    CARDINAL_STRATEGY,
    LINE_STRATEGY,
    C1SPLINE_STRATEGY,
    CUBICSPLINE_STRATEGY,
};

// Takes pivots with SetPivots and draws any number of tables from them. One thread at a time.
class CCurveStrategy {
public:
    virtual ~CCurveStrategy() = default;

    // Once, before anything else.
    virtual HRESULT InitCurveStrategy() { return S_OK; }

    // Replaces the pivots: nCount points with coordinates on the scale 0...nBoundary. E_FAIL for a boundary
    // below 1, E_INVALIDARG for pivots that do not suit the curve.
    virtual HRESULT SetPivots(const int32_t* pPivotX, const int32_t* pPivotY, int32_t nCount,
                              int32_t nBoundary);

    // Writes nBoundary + 1 entries, each the rounded value of the curve, limited to 0...nBoundary.
    virtual HRESULT GenerateMappingTable(uint32_t* pnMappingTable, int32_t nBoundary) const = 0;

    // The rounded value at x, not limited; -1 from curves that do not tell.
    virtual int32_t GetValue(int32_t) const { return -1; }

    // Appends the rounded control points.
    HRESULT GetControlPoints(std::vector<int32_t>& x, std::vector<int32_t>& y) const;

    // Forgets the control points. Bezier curves and lines take no pivots after this.
    void Reset();

    int32_t CurveType() const { return m_nCurveType; }

protected:
    explicit CCurveStrategy(CurveStrategyType type) : m_nCurveType(type) {}

    // Makes room for nCount control points, all 0.
    HRESULT Allocate(int32_t nCount);
    HRESULT StorePivots(const int32_t* pPivotX, const int32_t* pPivotY, int32_t nCount);

    std::unique_ptr<double[]> m_pdCtrlPointX;
    std::unique_ptr<double[]> m_pdCtrlPointY;
    int32_t m_nCtrlPointCount = 0;

private:
    CurveStrategyType m_nCurveType;
};

// Leans towards its pivots without passing through them. Starts at 0 and takes 1 to 64 pivots.
class CBezierStrategy final : public CCurveStrategy {
public:
    CBezierStrategy() : CCurveStrategy(BEZIER_STRATEGY) {}
    HRESULT InitCurveStrategy() override;
    HRESULT SetPivots(const int32_t*, const int32_t*, int32_t, int32_t) override;
    HRESULT GenerateMappingTable(uint32_t*, int32_t) const override;

private:
    std::unique_ptr<double[]> m_pdCombination;
};

// One polynomial through all pivots.
class CLagrangeStrategy final : public CCurveStrategy {
public:
    CLagrangeStrategy() : CCurveStrategy(LAGRANGE_STRATEGY) {}
    HRESULT GenerateMappingTable(uint32_t*, int32_t) const override;
};

// Smooth pieces from pivot to pivot. 0 left of the first, level right of the last; pivots may lie left of 0.
class CCardinalStrategy final : public CCurveStrategy {
public:
    CCardinalStrategy() : CCurveStrategy(CARDINAL_STRATEGY) {}
    HRESULT GenerateMappingTable(uint32_t*, int32_t) const override;

private:
    // The pivots around segment nSegment, the end ones twice. E_FAIL where no segment is.
    HRESULT m_fnGetSegmentPoints(int32_t nSegment, double* pdCtrlX, double* pdCtrlY) const;
};

// A straight line from (0, 0) through its one pivot, which lies on the right or the upper edge.
class CLineStrategy final : public CCurveStrategy {
public:
    CLineStrategy() : CCurveStrategy(LINE_STRATEGY) {}
    HRESULT InitCurveStrategy() override { return Allocate(1); }
    HRESULT SetPivots(const int32_t*, const int32_t*, int32_t, int32_t) override;
    HRESULT GenerateMappingTable(uint32_t*, int32_t) const override;
};

// Passes through its pivots with a given slope at each. 0 left of the first, level right of the last.
class CC1SplineStrategy final : public CCurveStrategy {
public:
    CC1SplineStrategy() : CCurveStrategy(C1SPLINE_STRATEGY) {}
    HRESULT SetPivots(const int32_t*, const int32_t*, int32_t, int32_t) override { return E_NOTIMPL; }
    HRESULT SetPivotsWithSlope(const int32_t* pPivotX, const int32_t* pPivotY, const double* pPivotSlope,
                               int32_t nCount, int32_t nBoundary);
    HRESULT GenerateMappingTable(uint32_t*, int32_t) const override;
    int32_t GetValue(int32_t x) const override;

private:
    double ValueAt(double x) const;
    std::unique_ptr<double[]> m_pdPivotSlope;
};

// The natural cubic spline through two or more pivots of rising abscissa, level beyond both ends.
class CCubicSplineStrategy final : public CCurveStrategy {
public:
    CCubicSplineStrategy() : CCurveStrategy(CUBICSPLINE_STRATEGY) {}
    HRESULT SetPivots(const int32_t*, const int32_t*, int32_t, int32_t) override;
    HRESULT GenerateMappingTable(uint32_t*, int32_t) const override;

private:
    // ((a · dx + b) · dx + c) · dx + d, dx counting from the segment's first pivot.
    struct Segment {
        double a, b, c, d;
    };
    HRESULT m_fnCalcCoefficients();
    std::unique_ptr<Segment[]> m_pDataList;
};

}  // namespace pixora
