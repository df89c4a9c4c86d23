/*
 * Holds the warps of a picture as a list of meshes and stroke collections that edits replace and
 * never alter. Each edit works on a copy of the state under the lock, and Change publishes that
 * copy only if the edit succeeded and changed something. Readers take a pointer to a state and
 * work on it without the lock. During a render, Hold pins one state, which ForRender then answers
 * while edits go on. The record classes at the end only unpack what the host passes and forward
 * it.
 */
#include "warp/warp_store.h"

#include <algorithm>

#include "runtime/check.h"
#include "runtime/round.h"
#include "warp/mesh_editing.h"

namespace pixora {
namespace {

// The last entry that matches; end() for none.
template <class Entries, class Matches>
auto FindLast(Entries& entries, Matches matches) {
    const auto found = std::find_if(entries.rbegin(), entries.rend(), matches);
    // A reverse iterator's base() lies one element behind the one it names, hence the step first.
    // For a match in the last of 3 entries, next(found).base() is entry 2, while found.base()
    // would be end().
    return found == entries.rend() ? entries.end() : std::next(found).base();
}

template <class Entries>
auto LastWithEffect(Entries& entries) {
    return FindLast(entries, [](const WarpEntry& entry) { return entry.HasEffect(); });
}

template <class Entries>
auto LastOfMesh(Entries& entries, int32_t nWarpMaskID) {
    return FindLast(entries, [&](const WarpEntry& entry) { return entry.IsMesh(nWarpMaskID); });
}

// The mesh that this uncovers can be edited again.
void Remove(WarpState& state, std::vector<WarpEntry>::iterator entry) {
    state.entries.erase(entry);
    // The uncovered mesh was closed by the stroke that followed it, and without this a new record
    // would start another mesh on top.
    if (!state.entries.empty() && state.entries.back().mesh)
        state.openMeshes.insert(state.entries.back().mesh->nWarpMaskID);
}

Revision StartOfStrokes(const WarpState& state) {
    const auto liquify = state.LastStrokes();
    return liquify ? liquify->Started() : 0;
}

struct MeshSize {
    int32_t nWidth = 0, nHeight = 0;
};

// A mesh spans the picture in the host's coordinates.
HRESULT GetMeshSize(const RecordTarget& picture, MeshSize& size) {
    constexpr int32_t kLongestSide = 1 << 20;
    const auto side = [&](int32_t nPixels) {
        // Computed in double, and never below 1, so that a small picture at a small scale still
        // has an area to span.
        return std::max(1, Round(static_cast<double>(nPixels) * picture.fScale));
    };
    size = {side(picture.nWidth), side(picture.nHeight)};
    return std::max(size.nWidth, size.nHeight) > kLongestSide ? E_INVALIDARG : S_OK;
}

}  // namespace

std::shared_ptr<const CLiquifyData> WarpState::LastStrokes() const {
    const auto last = LastWithEffect(entries);
    // Null also when the last entry with an effect is a mesh. Meshes that nobody has moved are
    // looked through.
    return last == entries.end() ? nullptr : last->liquify;
}

const CMeshData* WarpState::OpenMesh(int32_t nWarpMaskID) const {
    // The result of the search is used without a test for end(), so every ID in openMeshes must
    // have an entry. Edits that remove a mesh take its ID out first. The pointer lives as long as
    // the state does.
    return openMeshes.contains(nWarpMaskID) ? LastOfMesh(entries, nWarpMaskID)->mesh.get() : nullptr;
}

// ---- Edits ----

template <class Edit>
HRESULT CWarpingContainer::Change(Edit edit) {
    const std::lock_guard lock(m_lock);
    // This copies the list but shares the strokes and meshes it points to. An edit must therefore
    // put a new object in an entry and not write to the old one, which a render may be reading.
    const auto state = std::make_shared<WarpState>(*m_state);
    // S_FALSE means that there was nothing to do. The caller sees S_OK, and the revision stays, so
    // nothing is rendered anew.
    if (const HRESULT hr = edit(*state); hr != S_OK) return FAILED(hr) ? hr : S_OK;

    state->nRevision = NewRevision();
    if (StartOfStrokes(*state) != StartOfStrokes(*m_state)) state->nMasksStarted = state->nRevision;
    m_state = state;
    return S_OK;
}

HRESULT CWarpingContainer::AddLiquifyData(const LiquifyData& liquifyData) {
    if (liquifyData.nCount < 1) return S_OK;
    return Change([&](WarpState& state) {
        // A stroke closes the mesh before it, and drops those that nobody has moved.
        std::vector<WarpEntry>& entries = state.entries;
        // With strokes and then an unmoved mesh 3, the mesh goes and the strokes are continued.
        // Had mesh 3 been moved, it would stay, and the new points would open an entry behind it.
        while (!entries.empty() && entries.back().mesh) {
            state.openMeshes.erase(entries.back().mesh->nWarpMaskID);
            if (entries.back().HasEffect()) break;
            entries.pop_back();
        }
        // After the loop the last entry has an effect or the list is empty. So if there are
        // earlier strokes, they are in entries.back().
        const auto earlier = state.LastStrokes();
        const auto liquify = std::make_shared<CLiquifyData>(earlier ? *earlier : CLiquifyData());
        for (int32_t i = 0; i < liquifyData.nCount; ++i)
            liquify->Append(LiquifyPoint::Of(liquifyData.pPoints[i]));
        (earlier ? entries.back() : entries.emplace_back()).liquify = liquify;
        return S_OK;
    });
}

HRESULT CWarpingContainer::AddMeshData(const MeshData& meshData, const RecordTarget& picture) {
    const int32_t nID = meshData.nWarpMaskID;
    DbgLog("[CWarpingHandler] Add Mesh ID: (%d)", nID);
    if (!(meshData.eMeshMode & (MESH_TYPE_GRID | MESH_TYPE_FREE))) {
        DbgLog("[CMeshInfoContainer] Unexpected mesh mode!");
        return E_INVALIDARG;
    }
    if (meshData.nRadius < 0) return E_INVALIDARG;
    MeshSize size;
    CHECK_HR(GetMeshSize(picture, size));

    return Change([&](WarpState& state) -> HRESULT {
        const CMeshData* pOpen = state.OpenMesh(nID);
        const bool bContinues = pOpen && ContinuesMesh(meshData, pOpen->meshTable);
        // The points are applied to a new table. If one of them fails, the mesh in the store is
        // untouched.
        const auto mesh = std::make_shared<CMeshData>(
            CMeshData{nID, bContinues ? pOpen->meshTable : FreshMesh(meshData, size.nWidth, size.nHeight)});
        CHECK_HR(ApplyMeshPoints(meshData, mesh->meshTable));

        // A mesh has its place among the warps from its first move on.
        std::vector<WarpEntry>& entries = state.entries;
        if (bContinues && pOpen->meshTable.bPointMoved) {
            // The same table again keeps the old mesh and its revision, by which the field knows
            // that nothing has changed.
            if (mesh->meshTable == pOpen->meshTable) return S_FALSE;
            LastOfMesh(entries, nID)->mesh = mesh;
        } else if (!entries.empty() && entries.back().IsMesh(nID) && !entries.back().HasEffect()) {
            // An unmoved mesh at the end is simply replaced. One with other warps behind it is
            // not: its new version goes to the end, so that it acts on top of them, and LastOfMesh
            // finds that one from then on.
            entries.back().mesh = mesh;
        } else {
            entries.push_back({.mesh = mesh});
        }
        state.openMeshes.insert(nID);
        return S_OK;
    });
}

HRESULT CWarpingContainer::ClearLiquifyData(const LiquifyPointSetting& liquifySetting) {
    const MaskKey key = LiquifyPoint::Of(liquifySetting).Key();
    return Change([&](WarpState& state) {
        const auto liquify = state.LastStrokes();
        if (!liquify || !liquify->Masks().contains(key)) return S_FALSE;
        const auto entry = LastWithEffect(state.entries);
        // The entry goes with its last mask. An entry that holds a stroke object counts as having
        // an effect, even if no strokes were left in it.
        if (liquify->Masks().size() == 1) {
            Remove(state, entry);
        } else {
            entry->liquify = std::make_shared<CLiquifyData>(liquify->Without(key));
        }
        return S_OK;
    });
}

HRESULT CWarpingContainer::ClearMeshData(int32_t nMaskID) {
    return Change([&](WarpState& state) {
        const auto entry =
            FindLast(state.entries, [&](const WarpEntry& e) { return e.IsMesh(nMaskID) || e.HasEffect(); });
        if (entry == state.entries.end() || !entry->IsMesh(nMaskID)) return S_FALSE;
        // The ID must go before Remove is called. If the entry uncovered has the same ID, Remove
        // opens it again, and erasing afterwards would close it.
        state.openMeshes.erase(nMaskID);
        Remove(state, entry);
        return S_OK;
    });
}

void CWarpingContainer::ClearAll() {
    Change([](WarpState& state) {
        if (state.entries.empty()) return S_FALSE;
        state.entries.clear();
        state.openMeshes.clear();
        return S_OK;
    });
}

// ---- Questions ----

std::shared_ptr<const WarpState> CWarpingContainer::Now() const {
    const std::lock_guard lock(m_lock);
    return m_state;
}

HRESULT CWarpingContainer::CopyMeshTable(const RecordTarget& picture, MeshTableInfo& meshTable) const {
    const auto state = Now();
    const CMeshData* pOpen = state->OpenMesh(meshTable.nWarpMeshID);
    if (!pOpen) {
        MeshSize size;
        CHECK_HR(GetMeshSize(picture, size));
        // Without an open mesh the caller's array gets a regular grid with the row and column
        // counts it passed in, along with the error code.
        const MeshTable grid =
            RegularMesh(MESH_TYPE_GRID, meshTable.nRows, meshTable.nColumns, size.nWidth, size.nHeight);
        std::ranges::copy(grid.points, meshTable.pMeshCtlPoints);
        return E_INVALIDARG;
    }
    const MeshTable& table = pOpen->meshTable;
    // The counts passed in say how much room there is, and those passed back say how much was
    // used. A 5 x 5 table fits an array for 9 x 9 and sets both to 5.
    if (table.nRows > meshTable.nRows || table.nColumns > meshTable.nColumns) {
        DbgLog(
            "[CMeshInfoContainer] There is not enough memory to get the mesh control points. The amount of "
            "column or row is wrong!");
        return E_INVALIDARG;
    }
    std::ranges::copy(table.points, meshTable.pMeshCtlPoints);
    meshTable.nRows = table.nRows;
    meshTable.nColumns = table.nColumns;
    return S_OK;
}

template <class Ask>
HRESULT CWarpingContainer::AskMesh(const RecordTarget& picture, int32_t nWarpMeshID, int32_t nRadius,
                                   Ask ask) const {
    if (nRadius < 0) return E_INVALIDARG;
    // This pointer keeps the table alive while ask runs, even if an edit replaces the state
    // meanwhile.
    const auto state = Now();
    if (const CMeshData* pOpen = state->OpenMesh(nWarpMeshID)) return ask(pOpen->meshTable);
    MeshSize size;
    CHECK_HR(GetMeshSize(picture, size));
    return ask(RegularMesh(MESH_TYPE_GRID, 2, 2, size.nWidth, size.nHeight));
}

HRESULT CWarpingContainer::QueryValidMeshPoint(const RecordTarget& picture, int32_t nWarpMeshID,
                                               int32_t nRadius, MeshPoint& meshPoint) const {
    return AskMesh(picture, nWarpMeshID, nRadius, [&](const MeshTable& table) {
        // The namespace is spelled out because the member of the same name hides the free
        // function.
        return pixora::QueryValidMeshPoint(table, nRadius, meshPoint);
    });
}

HRESULT CWarpingContainer::QueryEnableAddMeshPoint(const RecordTarget& picture, int32_t nWarpMeshID,
                                                   int32_t nRadius, const MeshPoint& meshPoint,
                                                   bool& bIsEnable) const {
    return AskMesh(picture, nWarpMeshID, nRadius, [&](const MeshTable& table) {
        return pixora::QueryEnableAddMeshPoint(table, nRadius, meshPoint, bIsEnable);
    });
}

// ---- Renders ----

CWarpingContainer::Hold::Hold(CWarpingContainer& store) : m_store(store) {
    const std::lock_guard lock(store.m_lock);
    // Only the first of several overlapping renders takes the state. One that starts while another
    // is running sees the same state, without the edits made in between, until the last Hold is
    // gone.
    if (store.m_nHolds++ == 0) store.m_held = store.m_state;
}

CWarpingContainer::Hold::~Hold() {
    const std::lock_guard lock(m_store.m_lock);
    if (--m_store.m_nHolds == 0) m_store.m_held.reset();
}

std::shared_ptr<const WarpState> CWarpingContainer::ForRender() const {
    const std::lock_guard lock(m_lock);
    // Outside any render this is simply the newest state.
    return m_held ? m_held : m_state;
}

// ---- Records ----

HRESULT LiquifyRecords::Add(const BaseMaskInfo& record, const RecordTarget&) {
    // The cast is not checked, so the caller must pass only liquify records here.
    return m_store.AddLiquifyData(static_cast<const LiquifyMaskInfo&>(record).liquifyData);
}

HRESULT LiquifyRecords::Clear(const BaseMaskClearInfo& record) {
    const auto* pLiquifyClearInfo = RecordAs<LiquifyMaskClearInfo>(record);
    CHECK_PTR(pLiquifyClearInfo);
    CHECK_PTR(pLiquifyClearInfo->pLiquifyPointSetting);
    return m_store.ClearLiquifyData(*pLiquifyClearInfo->pLiquifyPointSetting);
}

HRESULT LiquifyRecords::ClearByParameter(const void* pParam) {
    // pParam must point to a LiquifyPointSetting, as its type is lost on the way.
    return m_store.ClearLiquifyData(*static_cast<const LiquifyPointSetting*>(pParam));
}

HRESULT MeshRecords::Add(const BaseMaskInfo& record, const RecordTarget& picture) {
    return m_store.AddMeshData(static_cast<const MeshDataInfo&>(record).meshData, picture);
}

HRESULT MeshRecords::Clear(const BaseMaskClearInfo& record) {
    const auto* pMeshClearInfo = RecordAs<MeshMaskClearInfo>(record);
    CHECK_PTR(pMeshClearInfo);
    return m_store.ClearMeshData(pMeshClearInfo->nMaskID);
}

HRESULT MeshRecords::ClearByParameter(const void* pParam) {
    // Here pParam must point to the mesh ID itself, an int32_t, and not to a record.
    return m_store.ClearMeshData(*static_cast<const int32_t*>(pParam));
}

}  // namespace pixora
