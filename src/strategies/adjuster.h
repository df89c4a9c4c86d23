// Tone and colour adjustments: a table that sends every sample to a new one, drawn by a curve.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "pixora/result.h"
#include "platform/pages.h"
#include "strategies/curve.h"
#include "strategies/mapping_rules.h"

namespace pixora {

// Draw the table with one of the SetCurve... functions or merge it from other adjusters, then take it with
// GetRuleTable: mapping.h lays that onto pictures. There is no half-made adjuster: without memory the
// constructors throw std::bad_alloc.
class CBasicAdjuster {
public:
    // An identity table for samples from 0 to 65535, with a curve of CurveStrategyType.
    explicit CBasicAdjuster(int32_t curveType = 0);

    // Works on the caller's table, which outlives the adjuster; its entries become the identity and the last
    // one the boundary.
    CBasicAdjuster(uint32_t* pnTable, int32_t nEntries, int32_t curveType);

    CBasicAdjuster(const CBasicAdjuster&) = delete;
    CBasicAdjuster& operator=(const CBasicAdjuster&) = delete;

    HRESULT SetCurveStrategy(int32_t type);
    int32_t GetCurveStrategyType() const;  // 0 without a curve

    // The largest sample and the largest entry. The table stays as it is. E_INVALIDARG beyond the table's
    // end.
    HRESULT SetBoundary(int32_t nBoundary);
    int32_t GetBoundary() const { return m_nBoundary; }

    // The level at a fraction of the boundary, as pivots are given.
    int32_t LevelAt(double fraction) const;

    // Draw the table through nCount pivots.
    HRESULT SetCurvePoints(const int32_t* pnX, const int32_t* pnY, int32_t nCount);
    HRESULT SetCurvePointsWithSlope(const int32_t* pPivotX, const int32_t* pPivotY, const double* pPivotSlope,
                                    int32_t nCount);  // only C1SPLINE_STRATEGY, else E_FAIL

    template <size_t N>
    HRESULT SetCurvePoints(const int32_t (&x)[N], const int32_t (&y)[N]) {
        return SetCurvePoints(x, y, N);
    }
    template <size_t N>
    HRESULT SetCurvePointsWithSlope(const int32_t (&x)[N], const int32_t (&y)[N], const double (&slope)[N]) {
        return SetCurvePointsWithSlope(x, y, slope, N);
    }

    // Hands the pivots to the curve and leaves the table as it is.
    HRESULT SetCurvePivots(const int32_t* pnX, const int32_t* pnY, int32_t nCount);
    // Appends the curve's control points.
    HRESULT GetCurvePoints(std::vector<int32_t>& x, std::vector<int32_t>& y) const;

    // The entries for samples from 0 to the boundary. Those drawn before SetBoundary lowered it may lie above
    // it.
    std::span<uint32_t> Table() { return {m_pnMappingTable, UsedEntries()}; }
    std::span<const uint32_t> Table() const { return {m_pnMappingTable, UsedEntries()}; }

    // Back to the identity, up to the boundary. The curve forgets its pivots; a Bezier curve or a line takes
    // new ones only after SetCurveStrategy.
    HRESULT ResetMappingTable();
    HRESULT SetIdentityRange(int32_t nFrom, int32_t nTo);  // both included

    // Copy in and out. E_FAIL for a table of another boundary.
    HRESULT SetMappingTable(const uint32_t* pnDefaultMapTable, int32_t nBoundary);
    HRESULT GetMappingTable(uint32_t* pnMappingTable, int32_t* pnBoundary) const;

    // Takes over the table of another adjuster with the same boundary, or with bCompose applies it after this
    // one.
    HRESULT AddAdjuster(const CBasicAdjuster* pAdjuster, bool bCompose);

    // Inverts the table: entry v becomes the first i with t[i] <= v < t[i + 1], or else the boundary.
    HRESULT GetTransposeTable();

    // The table as it is now, finished for pixels. Samples beyond its end become what the last one becomes.
    // E_FAIL for a boundary below 1.
    HRESULT GetRuleTable(RuleTable& table) const;

protected:
    int32_t m_nBoundary = 0;
    uint32_t* m_pnMappingTable = nullptr;

private:
    void Init(uint32_t* pnTable, int32_t nEntries, int32_t curveType);
    size_t UsedEntries() const { return m_pnMappingTable ? size_t{1} + m_nBoundary : 0; }

    platform::Pages m_ownTable;  // empty over a caller's table
    int32_t m_nTableSize = 0;
    std::unique_ptr<CCurveStrategy> m_pCurveStrategy;
};

}  // namespace pixora
