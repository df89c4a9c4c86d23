#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string_view>
#include <utility>
#include <vector>

#include "pixora/result.h"
#include "pixora/results.h"

namespace pixora {

// Keeps how long the steps of renders and detections took, for each image buffer. Blocks that render side by
// side add records at the same time; all threads share one current buffer.
class CPerformanceCenter {
public:
    // Records are taken between the two, for this buffer.
    void Begin(int32_t imageID, int32_t bufferID);
    void End();

    // E_FAIL while no records are taken, E_INVALIDARG for a name above 64 characters. Once a record came with
    // `keep`, every Flush spares the last detection.
    HRESULT AddRecord(uint32_t category, std::string_view name, double seconds, bool keep = false);

    // Drops the current buffer's records.
    HRESULT Flush();

    uint32_t GetRecordCount(int32_t imageID, int32_t bufferID);

    // A buffer that never had records leaves `records` as it is.
    void GetRecords(int32_t imageID, int32_t bufferID, std::vector<PerformanceRecord>& records);

private:
    using Key = std::pair<int32_t, int32_t>;  // image, buffer

    std::mutex m_lock;
    std::map<Key, std::vector<PerformanceRecord>> m_records;
    Key m_current{-1, -1};
    bool m_bEnabled = false;
    bool m_bKeepDetection = false;
};

// Never destroyed: a worker may still add a record while the process ends.
extern CPerformanceCenter& g_PerformanceCenter;

}  // namespace pixora
