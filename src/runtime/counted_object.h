#pragma once

#include <atomic>
#include <cstdint>

#include "pixora/com.h"
#include "runtime/guarded.h"

namespace pixora {

// An object of a companion module: it has one interface and ends with its last reference.
template <class Interface, const GUID& kInterfaceID>
class CountedObject : public Interface {
public:
    HRESULT QueryInterface(const GUID& riid, void** ppv) override {
        if (!ppv) return E_POINTER;
        *ppv = nullptr;
        if (riid != IID_IUnknown && riid != kInterfaceID) return QueryOther(riid, ppv);
        AddRef();
        *ppv = static_cast<Interface*>(this);
        return S_OK;
    }
    uint32_t AddRef() final { return ++m_nRefs; }
    uint32_t Release() final {
        const uint32_t nRefs = --m_nRefs;
        if (nRefs == 0) delete this;
        return nRefs;
    }

protected:
    virtual ~CountedObject() = default;

    virtual HRESULT QueryOther(const GUID&, void**) { return E_NOINTERFACE; }

private:
    std::atomic<uint32_t> m_nRefs{1};
};

// Makes an object and hands out its interface `riid` with the only reference.
template <class Object, class... Arguments>
HRESULT MakeObject(const GUID& riid, void** ppv, Arguments... arguments) {
    return Guarded([&] {
        IUnknown* const pObject = new Object(arguments...);
        const HRESULT hr = pObject->QueryInterface(riid, ppv);
        pObject->Release();
        return hr;
    });
}

}  // namespace pixora
