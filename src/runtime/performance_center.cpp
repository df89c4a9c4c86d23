/*
 * Collects timing records under one lock, filed by the image and buffer that Begin names.
 * AddRecord and Flush work on that current pair and fail outside Begin and End, while the two
 * getters take any pair at any time. End leaves the records in the map, so they can be read
 * afterwards.
 */
#include "runtime/performance_center.h"

#include <algorithm>
#include <iterator>

namespace pixora {

CPerformanceCenter& g_PerformanceCenter = *new CPerformanceCenter;

void CPerformanceCenter::Begin(int32_t imageID, int32_t bufferID) {
    std::lock_guard lock(m_lock);
    m_current = {imageID, bufferID};
    m_bEnabled = true;
}

void CPerformanceCenter::End() {
    std::lock_guard lock(m_lock);
    m_current = {-1, -1};
    m_bEnabled = false;
}

HRESULT CPerformanceCenter::AddRecord(uint32_t category, std::string_view name, double seconds, bool keep) {
    std::lock_guard lock(m_lock);
    if (!m_bEnabled) return E_FAIL;
    PerformanceRecord record;
    // A name that fills the array exactly is accepted and leaves no terminator, so readers must
    // limit the length themselves.
    if (name.size() > std::size(record.name)) return E_INVALIDARG;
    std::ranges::copy(name, record.name);
    record.dSeconds = seconds;
    record.nCategory = category;
    m_records[m_current].push_back(record);
    // Neither Begin, End nor Flush resets this, so one kept record changes Flush for all buffers.
    m_bKeepDetection |= keep;
    return S_OK;
}

HRESULT CPerformanceCenter::Flush() {
    std::lock_guard lock(m_lock);
    if (!m_bEnabled) return E_FAIL;
    const auto entry = m_records.find(m_current);
    if (entry == m_records.end()) return S_OK;
    auto& records = entry->second;
    const auto isDetection = [](const auto& record) { return record.nCategory == PERFORMANCE_DETECTION; };
    const auto last = std::find_if(records.rbegin(), records.rend(), isDetection);
    if (m_bKeepDetection && last != records.rend()) {
        // The braces copy the record before the vector gives up the old elements, one of which
        // `last` points to.
        records = {*last};
    } else {
        // The entry stays in the map, so GetRecords then hands out an empty list instead of
        // leaving the caller's alone.
        records.clear();
    }
    return S_OK;
}

uint32_t CPerformanceCenter::GetRecordCount(int32_t imageID, int32_t bufferID) {
    std::lock_guard lock(m_lock);
    const auto entry = m_records.find({imageID, bufferID});
    return entry == m_records.end() ? 0 : static_cast<uint32_t>(entry->second.size());
}

void CPerformanceCenter::GetRecords(int32_t imageID, int32_t bufferID,
                                    std::vector<PerformanceRecord>& records) {
    std::lock_guard lock(m_lock);
    const auto entry = m_records.find({imageID, bufferID});
    if (entry != m_records.end()) records = entry->second;
}

}  // namespace pixora
