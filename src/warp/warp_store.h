// All that the host has done to a picture with the warp tools, in the order in which it was done.
#pragma once

#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "pixora/results.h"
#include "tasks/mask_maker.h"
#include "warp/liquify_points.h"
#include "warp/mesh.h"

namespace pixora {

struct CMeshData {
    int32_t nWarpMaskID = 0;
    MeshTable meshTable;
    Revision nRevision = NewRevision();
};

// One mesh, or all strokes that no moved mesh separates.
struct WarpEntry {
    std::shared_ptr<const CLiquifyData> liquify = {};
    std::shared_ptr<const CMeshData> mesh = {};

    bool HasEffect() const { return liquify || mesh->meshTable.bPointMoved; }
    bool IsMesh(int32_t nWarpMaskID) const { return mesh && mesh->nWarpMaskID == nWarpMaskID; }
};

// The store at one moment. It never changes.
struct WarpState {
    std::vector<WarpEntry> entries;
    std::set<int32_t> openMeshes;  // records go on with the last entry of these
    Revision nRevision = 0;
    Revision nMasksStarted = 0;  // of the last change that did more to LastStrokes() than add some

    // The last entry that has an effect, if it holds strokes. Warp masks and clears know no other.
    std::shared_ptr<const CLiquifyData> LastStrokes() const;

    // Null unless the mesh is open.
    const CMeshData* OpenMesh(int32_t nWarpMaskID) const;
};

// Kept by the picture. Any thread may call; a call that fails changes nothing. `picture` is the full one.
class CWarpingContainer {
public:
    HRESULT AddLiquifyData(const LiquifyData& liquifyData);
    HRESULT AddMeshData(const MeshData& meshData, const RecordTarget& picture);
    HRESULT ClearLiquifyData(const LiquifyPointSetting& liquifySetting);
    HRESULT ClearMeshData(int32_t nMaskID);
    void ClearAll();

    // As IPixora2 tells.
    HRESULT CopyMeshTable(const RecordTarget& picture, MeshTableInfo& meshTable) const;
    HRESULT QueryValidMeshPoint(const RecordTarget& picture, int32_t nWarpMeshID, int32_t nRadius,
                                MeshPoint& meshPoint) const;
    HRESULT QueryEnableAddMeshPoint(const RecordTarget& picture, int32_t nWarpMeshID, int32_t nRadius,
                                    const MeshPoint& meshPoint, bool& bIsEnable) const;

    // Lives as long as a render. That one, and all that it starts, sees the store as it was at its start.
    class Hold {
    public:
        explicit Hold(CWarpingContainer& store);
        ~Hold();
        Hold(const Hold&) = delete;

    private:
        CWarpingContainer& m_store;
    };
    std::shared_ptr<const WarpState> ForRender() const;

private:
    // Edits a copy of the state, which takes its place if edit(state) answers S_OK.
    template <class Edit>
    HRESULT Change(Edit edit);

    // Answers ask(table) outside the lock.
    template <class Ask>
    HRESULT AskMesh(const RecordTarget& picture, int32_t nWarpMeshID, int32_t nRadius, Ask ask) const;

    std::shared_ptr<const WarpState> Now() const;

    mutable std::mutex m_lock;
    std::shared_ptr<const WarpState> m_state = std::make_shared<WarpState>();
    std::shared_ptr<const WarpState> m_held;
    int32_t m_nHolds = 0;
};

// The two kinds of record on their way into the store.
class WarpRecords : public RecordStore {
public:
    explicit WarpRecords(Kept& picture) : m_store(picture.Get<CWarpingContainer>()) {}
    void ClearAll() final { m_store.ClearAll(); }

protected:
    CWarpingContainer& m_store;
};

struct LiquifyRecords final : WarpRecords {
    using WarpRecords::WarpRecords;
    HRESULT Add(const BaseMaskInfo& record, const RecordTarget& picture) override;
    HRESULT Clear(const BaseMaskClearInfo& record) override;
    HRESULT ClearByParameter(const void* pParam) override;
};

struct MeshRecords final : WarpRecords {
    using WarpRecords::WarpRecords;
    HRESULT Add(const BaseMaskInfo& record, const RecordTarget& picture) override;
    HRESULT Clear(const BaseMaskClearInfo& record) override;
    HRESULT ClearByParameter(const void* pParam) override;
};

}  // namespace pixora
