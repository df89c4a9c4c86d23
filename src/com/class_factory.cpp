#include "com/class_factory.h"

#include "com/engine_object.h"
#include "runtime/guarded.h"

namespace pixora {

static constexpr FactoryTemplate kTemplates[] = {
    {"Morvane Pixora", CLSID_Pixora, CPixora::CreateInstance},
};
constinit const std::span<const FactoryTemplate> g_Templates = kTemplates;

HRESULT CClassFactory::QueryInterface(const GUID& riid, void** ppv) {
    if (!ppv) return E_POINTER;
    *ppv = nullptr;
    if (riid != IID_IUnknown && riid != IID_IClassFactory) return E_NOINTERFACE;
    return GetInterfacePtr(this, ppv);
}

uint32_t CClassFactory::Release() {
    const uint32_t nRefs = --m_nRefs;
    if (nRefs == 0) delete this;
    return nRefs;
}

HRESULT CClassFactory::CreateInstance(IUnknown* pOuter, const GUID& riid, void** ppv) {
    if (!ppv) return E_POINTER;
    *ppv = nullptr;
    // Any other interface would count its references in the outer object, which does not know this one yet.
    if (pOuter && riid != IID_IUnknown) return E_NOINTERFACE;

    return Guarded([&] {
        CUnknown* const pObject = m_Template.pfnCreate(pOuter);
        // The reference held meanwhile destroys the object again when it lacks the interface.
        pObject->InnerAddRef();
        const HRESULT hr = pObject->InnerQueryInterface(riid, ppv);
        pObject->InnerRelease();
        return hr;
    });
}

HRESULT CClassFactory::LockServer(int32_t bLock) {
    s_nServerLocks += bLock ? 1 : -1;
    return S_OK;
}

}  // namespace pixora
