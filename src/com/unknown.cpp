#include "com/unknown.h"

namespace pixora {

HRESULT CUnknown::InnerQueryInterface(const GUID& riid, void** ppv) {
    if (!ppv) return E_POINTER;
    *ppv = nullptr;
    return riid == IID_IUnknown ? GetInterfacePtr(&m_Inner, ppv) : E_NOINTERFACE;
}

uint32_t CUnknown::InnerRelease() {
    const uint32_t nRefs = --m_nRefs;
    if (nRefs == 0) {
        // References taken and dropped during the destruction must not start it again.
        m_nRefs = 1;
        delete this;
    }
    return nRefs;
}

}  // namespace pixora
