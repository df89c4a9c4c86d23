// The class factory and the main objects. One library answers under all five file names.
#include "roles.h"
#include "runtime/counted_object.h"

namespace pixora::companions {
namespace {

struct Role {
    const GUID& iid;
    HRESULT (*make)(const GUID& riid, void** ppv);
};

constexpr Role kRoles[] = {
    {IID_IClone, MakeClone},
    {IID_IHdr, MakeHdr},
    {IID_IBlur, MakeBlur},
    {IID_IDenoise, MakeDenoise},
};

template <class Interface, const GUID& kInterfaceID>
class MainObject : public CountedObject<Interface, kInterfaceID> {
    HRESULT QueryOther(const GUID& riid, void** ppv) final {
        for (const Role& role : kRoles) {
            if (role.iid == riid) return role.make(riid, ppv);
        }
        return E_NOINTERFACE;
    }
};

using Draxil = MainObject<IDraxil, IID_IDraxil>;

// The frames of a film are treated one by one, so there is nothing to remember.
class Velmor final : public MainObject<IVelmor, IID_IVelmor> {
    HRESULT SetNewSegment() override { return S_OK; }
    HRESULT SetProperty(uint64_t) override { return S_OK; }
};

template <class Main>
class Factory final : public CountedObject<IClassFactory, IID_IClassFactory> {
    HRESULT CreateInstance(IUnknown* pOuter, const GUID& riid, void** ppv) override {
        if (!ppv) return E_POINTER;
        *ppv = nullptr;
        return pOuter ? CLASS_E_NOAGGREGATION : MakeObject<Main>(riid, ppv);
    }
    HRESULT LockServer(int32_t) override { return S_OK; }
};

}  // namespace
}  // namespace pixora::companions

namespace pixora {

[[gnu::visibility("default")]] HRESULT DllGetClassObject(const GUID& rclsid, const GUID& riid, void** ppv) {
    using namespace companions;
    if (!ppv) return E_POINTER;
    *ppv = nullptr;
    if (rclsid == CLSID_Draxil) return MakeObject<Factory<Draxil>>(riid, ppv);
    if (rclsid == CLSID_Velmor) return MakeObject<Factory<Velmor>>(riid, ppv);
    return CLASS_E_CLASSNOTAVAILABLE;
}

}  // namespace pixora
