#pragma once

#include <atomic>
#include <cstdint>

#include "pixora/com.h"

namespace pixora {

// The factories and engine objects that hosts hold. The module stays loaded while there are any.
class CBaseObject {
public:
    CBaseObject(const CBaseObject&) = delete;
    CBaseObject& operator=(const CBaseObject&) = delete;

    static int32_t LiveCount() { return s_nLive; }

protected:
    CBaseObject() { ++s_nLive; }
    ~CBaseObject() { --s_nLive; }

private:
    static inline std::atomic<int32_t> s_nLive{0};
};

// An object that an outer object can make a part of itself. The interfaces of the derived class hand
// QueryInterface, AddRef and Release on to Owner(), so all references count there; the outer object alone
// holds the inner unknown, which controls this object's life.
class CUnknown : public CBaseObject {
public:
    explicit CUnknown(IUnknown* pOuter) : m_Inner(*this), m_pOwner(pOuter ? pOuter : &m_Inner) {}

    virtual HRESULT InnerQueryInterface(const GUID& riid, void** ppv);
    uint32_t InnerAddRef() { return ++m_nRefs; }
    uint32_t InnerRelease();

protected:
    virtual ~CUnknown() = default;

    IUnknown* Owner() const { return m_pOwner; }

private:
    struct Inner final : IUnknown {
        explicit Inner(CUnknown& object) : object(object) {}

        HRESULT QueryInterface(const GUID& riid, void** ppv) override {
            return object.InnerQueryInterface(riid, ppv);
        }
        uint32_t AddRef() override { return object.InnerAddRef(); }
        uint32_t Release() override { return object.InnerRelease(); }

        CUnknown& object;
    };

    Inner m_Inner;
    IUnknown* const m_pOwner;
    std::atomic<uint32_t> m_nRefs{0};
};

// Hands an interface out with a reference for the caller.
template <class Interface>
HRESULT GetInterfacePtr(Interface* pInterface, void** ppv) {
    if (!ppv) return E_POINTER;
    *ppv = pInterface;
    pInterface->AddRef();
    return S_OK;
}

}  // namespace pixora
