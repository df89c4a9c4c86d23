#pragma once

#include <span>

#include "com/unknown.h"

namespace pixora {

// A class that hosts can create.
struct FactoryTemplate {
    const char* szName;  // as the configuration store shows it
    const GUID& clsid;
    CUnknown* (*pfnCreate)(IUnknown* pOuter);  // may throw; the new object has no references yet
};

extern const std::span<const FactoryTemplate> g_Templates;

class CClassFactory final : public IClassFactory, public CBaseObject {
public:
    explicit CClassFactory(const FactoryTemplate& factoryTemplate) : m_Template(factoryTemplate) {}

    HRESULT QueryInterface(const GUID& riid, void** ppv) override;
    uint32_t AddRef() override { return ++m_nRefs; }
    uint32_t Release() override;
    HRESULT CreateInstance(IUnknown* pOuter, const GUID& riid, void** ppv) override;
    HRESULT LockServer(int32_t bLock) override;

    static bool IsServerLocked() { return s_nServerLocks > 0; }

private:
    static inline std::atomic<int32_t> s_nServerLocks{0};

    const FactoryTemplate& m_Template;
    std::atomic<uint32_t> m_nRefs{0};
};

}  // namespace pixora
