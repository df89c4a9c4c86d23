#pragma once

#include <cstdint>

#include "com/services.h"
#include "runtime/check.h"
#include "runtime/guarded.h"

namespace pixora {

// The answer to an identifier that no SetImage has named.
inline HRESULT UnknownPicture(int32_t lImageID) {
    DbgLog("There is no picture (%d).", lImageID);
    return E_INVALIDARG;
}

// What the engine object does around each method that a host calls: it lets the calling thread work with its
// services, logs where the method begins and ends, and lets no exception out. The method is named by its
// __func__, followed by the identifiers of the picture and buffer where the log shall name them.
class HostCall {
public:
    HostCall(const CPixora* pEngine, const char* szMethod) : HostCall(pEngine, szMethod, 0, 0, 0) {}
    HostCall(const CPixora* pEngine, const char* szMethod, int32_t lImageID)
        : HostCall(pEngine, szMethod, 1, lImageID, 0) {}
    HostCall(const CPixora* pEngine, const char* szMethod, int32_t lImageID, int32_t lBufferID)
        : HostCall(pEngine, szMethod, 2, lImageID, lBufferID) {}

    // A method that fails has no end in the log, unless it calls LogEnd itself.
    template <class Work>
    HRESULT Run(Work work) const {
        LogEntry();
        const HRESULT hr = Guarded(work);
        if (!FAILED(hr)) LogEnd();
        return hr;
    }

    // For methods that do not stop at a failure.
    template <class Work>
    HRESULT RunToEnd(Work work) const {
        LogEntry();
        const HRESULT hr = detail::LogResult(Guarded(work), m_szMethod);
        LogEnd();
        return hr;
    }

    void LogEntry() const { Log("() entry"); }
    void LogEnd() const { Log("() end"); }
    const char* Method() const { return m_szMethod; }

private:
    HostCall(const CPixora* pEngine, const char* szMethod, int32_t nIDs, int32_t lImageID, int32_t lBufferID)
        : m_szMethod(szMethod), m_nIDs(nIDs), m_lImageID(lImageID), m_lBufferID(lBufferID) {
        BindServices(OwnerOf(pEngine));
    }

    void Log(const char* szStep) const {
        if (m_nIDs == 0) DbgLog("INTERFACE: CPixora::%s%s", m_szMethod, szStep);
        if (m_nIDs == 1) DbgLog("INTERFACE: CPixora::%s%s id: (%d)", m_szMethod, szStep, m_lImageID);
        if (m_nIDs == 2) {
            DbgLog("INTERFACE: CPixora::%s%s id: (%d) buffer: (%d)", m_szMethod, szStep, m_lImageID,
                   m_lBufferID);
        }
    }

    const char* const m_szMethod;
    const int32_t m_nIDs;
    const int32_t m_lImageID;
    const int32_t m_lBufferID;
};

}  // namespace pixora
