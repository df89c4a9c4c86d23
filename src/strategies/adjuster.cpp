/*
 * Keeps a lookup table with one 32-bit entry for each sample from 0 to m_nBoundary and offers ways
 * to rewrite it. Construction fixes the table's memory, size and boundary, fills in the identity
 * and picks a curve. Later calls draw through pivots, copy, compose or invert the entries, and
 * GetRuleTable turns the outcome into 16-bit entries with clip points. The rewriting calls stop at
 * m_nBoundary, so a new boundary has to be set before the table is drawn.
 */
#include "strategies/adjuster.h"

#include <algorithm>
#include <new>
#include <numeric>

#include "runtime/check.h"
#include "runtime/round.h"

namespace pixora {
namespace {

constexpr int32_t kOwnEntries = 65536;

// The class that stands at `type` in the list; the first one also for types beyond it. Null without memory.
template <class... Curves>
std::unique_ptr<CCurveStrategy> MakeCurve(int32_t type) {
    using Maker = std::unique_ptr<CCurveStrategy> (*)();
    // Each class of the pack adds one maker, so a type's number is its index in this array.
    constexpr Maker makers[] = {[] { return std::unique_ptr<CCurveStrategy>(new (std::nothrow) Curves); }...};
    return makers[type > 0 && type < static_cast<int32_t>(sizeof...(Curves)) ? type : 0]();
}

}  // namespace

CBasicAdjuster::CBasicAdjuster(int32_t curveType)
    : m_ownTable(platform::Pages::Scratch(kOwnEntries * sizeof(uint32_t))) {
    if (!m_ownTable) throw std::bad_alloc();
    Init(m_ownTable.Data<uint32_t>(), kOwnEntries, curveType);
}

CBasicAdjuster::CBasicAdjuster(uint32_t* pnTable, int32_t nEntries, int32_t curveType) {
    Init(pnTable, nEntries, curveType);
}

void CBasicAdjuster::Init(uint32_t* pnTable, int32_t nEntries, int32_t curveType) {
    // A null table or a count below 1 leaves the adjuster with a curve but no table, and the
    // methods that need one then stop at their pointer check.
    if (pnTable && nEntries >= 1) {
        m_pnMappingTable = pnTable;
        m_nTableSize = nEntries;
        m_nBoundary = nEntries - 1;
        // No curve exists yet at this point, which is why ResetMappingTable tests for one.
        ResetMappingTable();
    }
    if (FAILED(SetCurveStrategy(curveType))) throw std::bad_alloc();
}

HRESULT CBasicAdjuster::SetCurveStrategy(int32_t type) {
    // The order is the numbering of the types. Bezier stands at both 0 and 1, and a type of 7 or
    // -1 falls back to entry 0, so it gives Bezier as well.
    m_pCurveStrategy = MakeCurve<CBezierStrategy, CBezierStrategy, CLagrangeStrategy, CCardinalStrategy,
                                 CLineStrategy, CC1SplineStrategy, CCubicSplineStrategy>(type);
    CHECK_ALLOC(m_pCurveStrategy);
    CHECK_HR(m_pCurveStrategy->InitCurveStrategy());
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
    // With a boundary of 65535, a fraction of 0.13 is 8519.55 and becomes level 8520.
    return Round(fraction * m_nBoundary);
}

HRESULT CBasicAdjuster::SetCurvePivots(const int32_t* pnX, const int32_t* pnY, int32_t nCount) {
    CHECK_PTR(m_pCurveStrategy);
    return m_pCurveStrategy->SetPivots(pnX, pnY, nCount, m_nBoundary);
}

HRESULT CBasicAdjuster::SetCurvePoints(const int32_t* pnX, const int32_t* pnY, int32_t nCount) {
    const HRESULT hr = SetCurvePivots(pnX, pnY, nCount);
    // Anything but S_OK, other success codes included, is returned without drawing, so the old
    // table stays.
    return hr == S_OK ? m_pCurveStrategy->GenerateMappingTable(m_pnMappingTable, m_nBoundary) : hr;
}

HRESULT CBasicAdjuster::SetCurvePointsWithSlope(const int32_t* pPivotX, const int32_t* pPivotY,
                                                const double* pPivotSlope, int32_t nCount) {
    CHECK_PTR(m_pCurveStrategy);
    // The static_cast below is valid only for this class, so the type has to be checked before it.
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
    // Both ends are checked in either order. A reversed range within the bounds passes, and the
    // loop then changes nothing.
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
    // The caller's array needs room for the boundary plus one entries.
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
    // When composing, a sample goes through this table first: if it sends 10 to 5 and the other
    // sends 5 to 80, entry 10 becomes 80. Otherwise the other's entry 10 is simply taken over.
    for (uint32_t i = 0; i <= boundary; ++i) {
        // An entry drawn before the boundary was lowered may lie above it.
        m_pnMappingTable[i] = other[bCompose ? std::min(m_pnMappingTable[i], boundary) : i];
    }
    return S_OK;
}

HRESULT CBasicAdjuster::GetTransposeTable() {
    CHECK_PTR(m_pnMappingTable);
    const auto table = Table();
    // The inverse is built apart because the loop still reads the old entries. If this allocation
    // fails, the table is unchanged.
    const auto pnTransposeTable = platform::Pages::Scratch(table.size_bytes());
    CHECK_ALLOC(pnTransposeTable);
    const std::span inverse(pnTransposeTable.Data<uint32_t>(), table.size());
    const uint32_t empty = m_nBoundary;
    // The boundary doubles as the mark for a value that no step has covered yet; i stays below it,
    // so a real result cannot be mistaken for the mark.
    std::ranges::fill(inverse, empty);
    for (uint32_t i = 0; i < empty; ++i) {
        // Entries 0 2 2 3 with boundary 3 give 0 0 2 3: step 0 covers values 0 and 1, the flat
        // step 1 covers none, and step 2 covers value 2. A falling step covers none either. The
        // cap keeps v inside the inverse when an entry lies above the boundary.
        const uint32_t end = std::min(table[i + 1], empty);
        for (uint32_t v = table[i]; v < end; ++v) {
            if (inverse[v] == empty) inverse[v] = i;
        }
    }
    std::ranges::copy(inverse, table.begin());
    return S_OK;
}

HRESULT CBasicAdjuster::GetRuleTable(RuleTable& table) const {
    CHECK_PTR(m_pnMappingTable);
    if (m_nBoundary < 1) return E_FAIL;
    const uint32_t* const entries = m_pnMappingTable;
    const int32_t size = std::min(m_nTableSize, kOwnEntries);
    std::transform(entries, entries + size, table.entry, [](uint32_t n) { return static_cast<uint16_t>(n); });
    std::fill(table.entry + size, std::end(table.entry), table.entry[size - 1]);
    table.nBoundary = m_nBoundary;
    // The white index is the first sample that reaches the boundary, or the boundary itself if
    // none below it does. The black index is the last sample that becomes 0, or 0 if none does. If
    // samples up to 10 become 0 and those from 240 become a boundary of 255, they are 240 and 10.
    const uint32_t* white = std::find(entries, entries + m_nBoundary, static_cast<uint32_t>(m_nBoundary));
    table.nWhiteClipIndex = static_cast<int32_t>(white - entries);
    int32_t black = m_nBoundary;
    while (black > 0 && entries[black] != 0) --black;
    table.nBlackClipIndex = black;
    return S_OK;
}

}  // namespace pixora
