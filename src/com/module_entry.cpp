// The functions that the module exports. exports.map names them too.
#include <new>

#include "com/class_factory.h"
#include "com/registration.h"
#include "runtime/check.h"
#include "runtime/guarded.h"

// Default visibility exports the function even where the build hides symbols by default.
#define PIXORA_EXPORT [[gnu::visibility("default")]]

namespace pixora {

extern "C" {

PIXORA_EXPORT HRESULT DllGetClassObject(const GUID& rclsid, const GUID& riid, void** ppv) {
    CHECK_PTR(ppv);
    *ppv = nullptr;
    if (riid != IID_IUnknown && riid != IID_IClassFactory) return E_NOINTERFACE;
    for (const FactoryTemplate& factoryTemplate : g_Templates) {
        if (factoryTemplate.clsid != rclsid) continue;
        // No exception may cross the C interface, so a failed allocation has to come back as null.
        CClassFactory* pFactory = new (std::nothrow) CClassFactory(factoryTemplate);
        CHECK_ALLOC(pFactory);
        // The query takes the host's first reference. The ID was checked before the allocation,
        // because nothing here would free the factory after a refusal.
        return pFactory->QueryInterface(riid, ppv);
    }
    return CLASS_E_CLASSNOTAVAILABLE;
}

PIXORA_EXPORT HRESULT DllCanUnloadNow() {
    return CClassFactory::IsServerLocked() || CBaseObject::LiveCount() != 0 ? S_FALSE : S_OK;
}

PIXORA_EXPORT HRESULT DllRegisterServer() {
    // Registration builds strings, which may throw, so it is not called directly.
    return Guarded(RegisterServers);
}

PIXORA_EXPORT HRESULT DllUnregisterServer() {
    return Guarded(UnregisterServers);
}

}  // extern "C"

}  // namespace pixora
