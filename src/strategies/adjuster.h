// Tone and colour adjustments: a table that sends every sample to a new one, drawn by a curve and laid onto
// pictures by a mapping strategy.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "pixel/pixel_buffer.h"
#include "pixora/result.h"
#include "platform/pages.h"
#include "strategies/curve.h"
#include "strategies/mapping.h"

namespace pixora {

// Draw the table with one of the SetCurve... functions or merge it from other adjusters, then call
// UpdateMappingStrategy once, then apply. Any number of threads may apply at the same time; nothing else may
// overlap. There is no half-made adjuster: without memory the constructors throw std::bad_alloc.
class CBasicAdjuster {
public:
    // An identity table for samples from 0 to 65535, with strategies of CurveStrategyType and
    // MappingStrategyType.
    explicit CBasicAdjuster(int32_t curveType = 0, int32_t mappingType = RGB_STRATEGY);

    // Works on the caller's table, which outlives the adjuster; its entries become the identity and the last
    // one the boundary.
    CBasicAdjuster(uint32_t* pnTable, int32_t nEntries, int32_t curveType, int32_t mappingType);

    virtual ~CBasicAdjuster() = default;
    CBasicAdjuster(const CBasicAdjuster&) = delete;
    CBasicAdjuster& operator=(const CBasicAdjuster&) = delete;

    HRESULT SetCurveStrategy(int32_t type);
    HRESULT SetMappingStrategy(int32_t type);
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

    // The entries for samples from 0 to the boundary; each is at most the boundary.
    std::span<uint32_t> Table() { return {m_pnMappingTable, m_fnUsedEntries()}; }
    std::span<const uint32_t> Table() const { return {m_pnMappingTable, m_fnUsedEntries()}; }

    // Back to the identity; the curve forgets its pivots.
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

    // Hands the table to the mapping strategy, which needs this before the first apply and after each change.
    void UpdateMappingStrategy();
    CMappingStrategy* GetMappingStrategy();  // does the same, then answers the strategy

    // For an adjuster whose table is only read: it has nothing to hand over from now on, and cannot apply.
    void DropMappingStrategy() { m_pMappingStrategy.reset(); }

    // A copy of the table as it was handed over, for kernels that map pixels themselves (mapping_rules.h).
    HRESULT GetRuleTable(RuleTable& table) const;

    // Maps the source into the destination, which may be the same pixels and must not be smaller.
    HRESULT ApplyMapping(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst) const;

protected:
    HRESULT m_fnCheckApply(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst) const;

    using Form = HRESULT (CMappingStrategy::*)(CMappingStrategy::Source, CMappingStrategy::Destination) const;
    HRESULT m_fnApply(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst, Form form) const;

    int32_t m_nBoundary = 0;
    uint32_t* m_pnMappingTable = nullptr;
    std::unique_ptr<CMappingStrategy> m_pMappingStrategy;

private:
    void m_fnInit(uint32_t* pnTable, int32_t nEntries, int32_t curveType, int32_t mappingType);
    size_t m_fnUsedEntries() const { return m_pnMappingTable ? size_t{1} + m_nBoundary : 0; }

    platform::Pages m_ownTable;  // empty over a caller's table
    int32_t m_nTableSize = 0;
    std::unique_ptr<CCurveStrategy> m_pCurveStrategy;
};

// Can keep the hue of pixels with four samples.
class CRGBColorAdjuster : public CBasicAdjuster {
public:
    explicit CRGBColorAdjuster(int32_t curveType = 0) : CBasicAdjuster(curveType, RGB_STRATEGY) {}

    // The largest and the smallest sample of a pixel are mapped; the middle one keeps its place between them,
    // as far as that lies between its old and its mapped value. The first form lets go of the hue where the
    // table clips.
    HRESULT ApplyMappingAvoidHueShift_Fast(const PixelBuffer& pixelBufferSrc,
                                           const PixelBuffer& pixelBufferDst) const;
    HRESULT ApplyMappingAvoidHueShiftEX_Fast(const PixelBuffer& pixelBufferSrc,
                                             const PixelBuffer& pixelBufferDst) const;
};

// Brings out detail: maps each pixel of four samples by the sample of a gradient, one a pixel.
class CRGBDetailColorAdjuster : public CBasicAdjuster {
public:
    explicit CRGBDetailColorAdjuster(int32_t curveType = 0)
        : CBasicAdjuster(curveType, RGB_DETAIL_STRATEGY) {}

    // How saturated a brightened pixel becomes, and how much that counts; see CRGBDetailMappingStrategy.
    HRESULT SetSatMappingTable(const uint32_t* pTable, int32_t nCount);
    HRESULT SetSatWeightingTable(const uint32_t* pTable, int32_t nCount);

    // For kernels that map pixels themselves.
    const CMappingStrategy* Strategy() const { return m_pMappingStrategy.get(); }

    // A full gradient brightens by e to the power dAmount * kGradientWeight.
    static constexpr double kGradientWeight = 0.125;
    HRESULT ApplyMappingWithGradient(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                                     double dAmount, const PixelBuffer& pixelBufferGrad) const;

    // nFnv00, nFnv02 and nFnv100 hold the darkest, the mean and the brightest level of each channel, the
    // tables 65536 entries.
    HRESULT ApplyMappingDetailFnv(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                                  const int32_t* nFnv00, const int32_t* nFnv02, const int32_t* nFnv100,
                                  double dAmount, const PixelBuffer& pixelBufferGrad, const double* dLogTable,
                                  const double* dExpTable, const double* dWeightingTable) const;

private:
    HRESULT m_fnCheckDetail(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                            const PixelBuffer& pixelBufferGrad) const;
};

}  // namespace pixora
