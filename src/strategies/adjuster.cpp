#include "strategies/adjuster.h"

#include <algorithm>
#include <new>
#include <numeric>

#include "runtime/check.h"
#include "runtime/round.h"
#include "strategies/mapping_colour_space.h"
#include "strategies/mapping_detail.h"

namespace pixora {
namespace {

constexpr int32_t kOwnEntries = 65536;

// The class that stands at `type` in the list; the first one also for types beyond it. Null without memory.
template <class Base, class... Strategies>
std::unique_ptr<Base> Make(int32_t type) {
    using Maker = std::unique_ptr<Base> (*)();
    constexpr Maker makers[] = {[] { return std::unique_ptr<Base>(new (std::nothrow) Strategies); }...};
    return makers[type > 0 && type < static_cast<int32_t>(sizeof...(Strategies)) ? type : 0]();
}

}  // namespace

CBasicAdjuster::CBasicAdjuster(int32_t curveType, int32_t mappingType)
    : m_ownTable(platform::Pages::Scratch(kOwnEntries * sizeof(uint32_t))) {
    if (!m_ownTable) throw std::bad_alloc();
    m_fnInit(m_ownTable.Data<uint32_t>(), kOwnEntries, curveType, mappingType);
}

CBasicAdjuster::CBasicAdjuster(uint32_t* pnTable, int32_t nEntries, int32_t curveType, int32_t mappingType) {
    m_fnInit(pnTable, nEntries, curveType, mappingType);
}

void CBasicAdjuster::m_fnInit(uint32_t* pnTable, int32_t nEntries, int32_t curveType, int32_t mappingType) {
    if (pnTable && nEntries >= 1) {
        m_pnMappingTable = pnTable;
        m_nTableSize = nEntries;
        m_nBoundary = nEntries - 1;
        ResetMappingTable();
    }
    if (FAILED(SetMappingStrategy(mappingType)) || FAILED(SetCurveStrategy(curveType)))
        throw std::bad_alloc();
}

HRESULT CBasicAdjuster::SetCurveStrategy(int32_t type) {
    m_pCurveStrategy = Make<CCurveStrategy, CBezierStrategy, CBezierStrategy, CLagrangeStrategy,
                            CCardinalStrategy, CLineStrategy, CC1SplineStrategy, CCubicSplineStrategy>(type);
    CHECK_ALLOC(m_pCurveStrategy);
    CHECK_HR(m_pCurveStrategy->InitCurveStrategy());
    return S_OK;
}

HRESULT CBasicAdjuster::SetMappingStrategy(int32_t type) {
    m_pMappingStrategy = Make<CMappingStrategy, CRGBMappingStrategy, CHSLMappingStrategy, CHSVMappingStrategy,
                              CHSLSaturationMappingStrategy, CLABMappingStrategy, COneChannelMappingStrategy,
                              CRGBHueFixedMappingStrategy, CRGBDetailMappingStrategy>(type);
    CHECK_ALLOC(m_pMappingStrategy);
    CHECK_HR(m_pMappingStrategy->InitMappingStrategy());
    return S_OK;
}

int32_t CBasicAdjuster::GetCurveStrategyType() const {
    return m_pCurveStrategy ? m_pCurveStrategy->CurveType() : 0;
}

HRESULT CBasicAdjuster::SetBoundary(int32_t nBoundary) {
    if (nBoundary < 0 || nBoundary >= m_nTableSize) return E_INVALIDARG;
    m_nBoundary = nBoundary;
    return S_OK;
}

int32_t CBasicAdjuster::LevelAt(double fraction) const {
    return Round(fraction * m_nBoundary);
}

HRESULT CBasicAdjuster::SetCurvePivots(const int32_t* pnX, const int32_t* pnY, int32_t nCount) {
    CHECK_PTR(m_pCurveStrategy);
    return m_pCurveStrategy->SetPivots(pnX, pnY, nCount, m_nBoundary);
}

HRESULT CBasicAdjuster::SetCurvePoints(const int32_t* pnX, const int32_t* pnY, int32_t nCount) {
    const HRESULT hr = SetCurvePivots(pnX, pnY, nCount);
    return hr == S_OK ? m_pCurveStrategy->GenerateMappingTable(m_pnMappingTable, m_nBoundary) : hr;
}

HRESULT CBasicAdjuster::SetCurvePointsWithSlope(const int32_t* pPivotX, const int32_t* pPivotY,
                                                const double* pPivotSlope, int32_t nCount) {
    CHECK_PTR(m_pCurveStrategy);
    if (m_pCurveStrategy->CurveType() != C1SPLINE_STRATEGY) return E_FAIL;
    auto& spline = static_cast<CC1SplineStrategy&>(*m_pCurveStrategy);
    const HRESULT hr = spline.SetPivotsWithSlope(pPivotX, pPivotY, pPivotSlope, nCount, m_nBoundary);
    return hr == S_OK ? spline.GenerateMappingTable(m_pnMappingTable, m_nBoundary) : hr;
}

HRESULT CBasicAdjuster::GetCurvePoints(std::vector<int32_t>& x, std::vector<int32_t>& y) const {
    CHECK_PTR(m_pCurveStrategy);
    return m_pCurveStrategy->GetControlPoints(x, y);
}

HRESULT CBasicAdjuster::ResetMappingTable() {
    CHECK_PTR(m_pnMappingTable);
    const auto table = Table();
    std::iota(table.begin(), table.end(), 0u);
    if (m_pCurveStrategy) m_pCurveStrategy->Reset();
    return S_OK;
}

HRESULT CBasicAdjuster::SetIdentityRange(int32_t nFrom, int32_t nTo) {
    CHECK_PTR(m_pnMappingTable);
    if (std::min(nFrom, nTo) < 0 || std::max(nFrom, nTo) > m_nBoundary) return E_INVALIDARG;
    for (int32_t i = nFrom; i <= nTo; ++i) m_pnMappingTable[i] = i;
    return S_OK;
}

HRESULT CBasicAdjuster::SetMappingTable(const uint32_t* pnDefaultMapTable, int32_t nBoundary) {
    CHECK_PTR(m_pnMappingTable);
    CHECK_PTR(pnDefaultMapTable);
    if (nBoundary != m_nBoundary) return E_FAIL;
    std::copy_n(pnDefaultMapTable, nBoundary + 1, m_pnMappingTable);
    return S_OK;
}

HRESULT CBasicAdjuster::GetMappingTable(uint32_t* pnMappingTable, int32_t* pnBoundary) const {
    CHECK_PTR(pnMappingTable);
    CHECK_PTR(pnBoundary);
    CHECK_PTR(m_pnMappingTable);
    *pnBoundary = m_nBoundary;
    std::ranges::copy(Table(), pnMappingTable);
    return S_OK;
}

HRESULT CBasicAdjuster::AddAdjuster(const CBasicAdjuster* pAdjuster, bool bCompose) {
    CHECK_PTR(pAdjuster);
    CHECK_PTR(m_pnMappingTable);
    CHECK_PTR(pAdjuster->m_pnMappingTable);
    if (pAdjuster->m_nBoundary != m_nBoundary) return E_INVALIDARG;
    const auto other = pAdjuster->Table();
    const auto boundary = static_cast<uint32_t>(m_nBoundary);
    for (uint32_t i = 0; i <= boundary; ++i) {
        // An entry drawn before the boundary was lowered may lie above it.
        m_pnMappingTable[i] = other[bCompose ? std::min(m_pnMappingTable[i], boundary) : i];
    }
    return S_OK;
}

HRESULT CBasicAdjuster::GetTransposeTable() {
    CHECK_PTR(m_pnMappingTable);
    const auto table = Table();
    const auto pnTransposeTable = platform::Pages::Scratch(table.size_bytes());
    CHECK_ALLOC(pnTransposeTable);
    const std::span inverse(pnTransposeTable.Data<uint32_t>(), table.size());
    const uint32_t empty = m_nBoundary;
    std::ranges::fill(inverse, empty);
    for (uint32_t i = 0; i < empty; ++i) {
        const uint32_t end = std::min(table[i + 1], empty);
        for (uint32_t v = table[i]; v < end; ++v) {
            if (inverse[v] == empty) inverse[v] = i;
        }
    }
    std::ranges::copy(inverse, table.begin());
    return S_OK;
}

void CBasicAdjuster::UpdateMappingStrategy() {
    if (m_pMappingStrategy) m_pMappingStrategy->SetMappingTable(m_pnMappingTable, m_nTableSize, m_nBoundary);
}

CMappingStrategy* CBasicAdjuster::GetMappingStrategy() {
    CHECK_PTR_EX(m_pMappingStrategy, nullptr);
    UpdateMappingStrategy();
    return m_pMappingStrategy.get();
}

HRESULT CBasicAdjuster::GetRuleTable(RuleTable& table) const {
    CHECK_PTR(m_pMappingStrategy);
    const RuleTable* pTable = nullptr;
    CHECK_HR(m_pMappingStrategy->GetRuleTable(pTable));
    table = *pTable;
    return S_OK;
}

HRESULT CBasicAdjuster::m_fnCheckApply(const PixelBuffer& pixelBufferSrc,
                                       const PixelBuffer& pixelBufferDst) const {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    CHECK_PTR(m_pMappingStrategy);
    return Contains(pixelBufferDst.Rect(), pixelBufferSrc.Rect()) ? S_OK : E_INVALIDARG;
}

HRESULT CBasicAdjuster::m_fnApply(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                                  Form form) const {
    const HRESULT hr = m_fnCheckApply(pixelBufferSrc, pixelBufferDst);
    return FAILED(hr) ? hr : (*m_pMappingStrategy.*form)(pixelBufferSrc.View(), pixelBufferDst.View());
}

HRESULT CBasicAdjuster::ApplyMapping(const PixelBuffer& pixelBufferSrc,
                                     const PixelBuffer& pixelBufferDst) const {
    return m_fnApply(pixelBufferSrc, pixelBufferDst, &CMappingStrategy::ApplyMapping);
}

HRESULT CRGBColorAdjuster::ApplyMappingAvoidHueShift_Fast(const PixelBuffer& pixelBufferSrc,
                                                          const PixelBuffer& pixelBufferDst) const {
    return m_fnApply(pixelBufferSrc, pixelBufferDst, &CMappingStrategy::ApplyMappingAvoidHueShift);
}

HRESULT CRGBColorAdjuster::ApplyMappingAvoidHueShiftEX_Fast(const PixelBuffer& pixelBufferSrc,
                                                            const PixelBuffer& pixelBufferDst) const {
    return m_fnApply(pixelBufferSrc, pixelBufferDst, &CMappingStrategy::ApplyMappingAvoidHueShiftEX);
}

HRESULT CRGBDetailColorAdjuster::SetSatMappingTable(const uint32_t* pTable, int32_t nCount) {
    const auto pDetail = dynamic_cast<CRGBDetailMappingStrategy*>(m_pMappingStrategy.get());
    CHECK_PTR(pDetail);
    return pDetail->SetSatMappingTable(pTable, nCount);
}

HRESULT CRGBDetailColorAdjuster::SetSatWeightingTable(const uint32_t* pTable, int32_t nCount) {
    const auto pDetail = dynamic_cast<CRGBDetailMappingStrategy*>(m_pMappingStrategy.get());
    CHECK_PTR(pDetail);
    return pDetail->SetSatWeightingTable(pTable, nCount);
}

HRESULT CRGBDetailColorAdjuster::m_fnCheckDetail(const PixelBuffer& pixelBufferSrc,
                                                 const PixelBuffer& pixelBufferDst,
                                                 const PixelBuffer& pixelBufferGrad) const {
    const HRESULT hr = m_fnCheckApply(pixelBufferSrc, pixelBufferDst);
    if (FAILED(hr)) return hr;
    CHECK_PTR(pixelBufferGrad.pBuffer);
    return Contains(pixelBufferGrad.Rect(), pixelBufferSrc.Rect()) ? S_OK : E_INVALIDARG;
}

HRESULT CRGBDetailColorAdjuster::ApplyMappingWithGradient(const PixelBuffer& pixelBufferSrc,
                                                          const PixelBuffer& pixelBufferDst, double dAmount,
                                                          const PixelBuffer& pixelBufferGrad) const {
    const HRESULT hr = m_fnCheckDetail(pixelBufferSrc, pixelBufferDst, pixelBufferGrad);
    if (FAILED(hr)) return hr;
    return m_pMappingStrategy->DoMappingWeightAndSaturationEx(
        pixelBufferSrc.View(), pixelBufferDst.View(), pixelBufferGrad.View(), kGradientWeight * dAmount);
}

HRESULT CRGBDetailColorAdjuster::ApplyMappingDetailFnv(
    const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst, const int32_t* nFnv00,
    const int32_t* nFnv02, const int32_t* nFnv100, double dAmount, const PixelBuffer& pixelBufferGrad,
    const double* dLogTable, const double* dExpTable, const double* dWeightingTable) const {
    const HRESULT hr = m_fnCheckDetail(pixelBufferSrc, pixelBufferDst, pixelBufferGrad);
    if (FAILED(hr)) return hr;
    CHECK_PTR(nFnv00);
    CHECK_PTR(nFnv02);
    CHECK_PTR(nFnv100);
    CHECK_PTR(dLogTable);
    CHECK_PTR(dWeightingTable);
    CHECK_PTR(dExpTable);
    const DetailLevels levels{
        .dLow = static_cast<double>(*std::min_element(nFnv00, nFnv00 + 3)),
        .dHigh = static_cast<double>(*std::max_element(nFnv100, nFnv100 + 3)),
        .dMean = std::accumulate(nFnv02, nFnv02 + 3, 0.0) / 3.0,
        .dAmount = dAmount,
        .dLogTable = dLogTable,
        .dExpTable = dExpTable,
        .dWeightingTable = dWeightingTable,
    };
    return m_pMappingStrategy->ApplyMappingDetailFnv(pixelBufferSrc.View(), pixelBufferDst.View(),
                                                     pixelBufferGrad.View(), levels);
}

}  // namespace pixora
