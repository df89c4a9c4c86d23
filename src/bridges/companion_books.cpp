#include "bridges/companion_books.h"

#include <algorithm>

#include "bridges/companion.h"
#include "runtime/log.h"

namespace pixora {
namespace {

// A module that reports success must have made an object.
HRESULT Made(HRESULT hr, const void* pObject) {
    return SUCCEEDED(hr) && !pObject ? E_FAIL : hr;
}

}  // namespace

HRESULT CompanionBooks::Create(const CompanionRole& role, int32_t nEdition, void*& pObject) {
    const std::lock_guard lock(m_lock);
    Main* pMain = nullptr;
    if (const HRESULT hr = FindIdleMain(role, nEdition, pMain); FAILED(hr)) return hr;
    void*& pOut = pMain->out[&role];
    void* pNew = nullptr;
    const HRESULT hr = pMain->pObject->QueryInterface(role.iid, &pNew);
    if (SUCCEEDED(hr)) pObject = pOut = pNew;
    return Made(hr, pNew);
}

HRESULT CompanionBooks::CreateMain(const CompanionRole& role, int32_t nEdition) {
    const std::lock_guard lock(m_lock);
    Main* pMain = nullptr;
    return FindIdleMain(role, nEdition, pMain);
}

void CompanionBooks::TakeBack(void* pObject) {
    const std::lock_guard lock(m_lock);
    for (auto& [path, library] : m_mapLibrary) {
        for (Main& main : library.mains)
            std::erase_if(main.out, [pObject](const auto& out) { return out.second == pObject; });
    }
    static_cast<IUnknown*>(pObject)->Release();
}

void CompanionBooks::ReleaseAll() {
    const std::lock_guard lock(m_lock);
    for (auto& [path, library] : m_mapLibrary) {
        std::erase_if(library.mains, [](const Main& main) {
            const bool bIdle = std::ranges::none_of(main.out, [](const auto& out) { return out.second; });
            if (bIdle) main.pObject->Release();
            return bIdle;
        });
    }
}

bool CompanionBooks::HasMain(int32_t nEdition) {
    const std::lock_guard lock(m_lock);
    return !m_mapLibrary[m_fnGetLibraryName(nEdition)].mains.empty();
}

std::string CompanionBooks::m_fnGetLibraryName(int32_t nEdition) const {
    return CompanionPath(m_family.szName + std::to_string(nEdition) + ".dll");
}

HRESULT CompanionBooks::FindIdleMain(const CompanionRole& role, int32_t nEdition, Main*& pMain) {
    const std::string path = m_fnGetLibraryName(nEdition);
    Library& library = m_mapLibrary[path];
    if (!library.module) library.module = LoadCompanion(path);
    if (!library.module) {
        DbgLog("[Assert][_ChkPtrRtn_] m_map%sLibrary[nVersion] is nullptr!", m_family.szName);
        return E_POINTER;
    }
    for (Main& main : library.mains) {
        if ((m_family.bMixesRoles || main.pMadeFor == &role) && !main.out[&role]) {
            pMain = &main;
            return S_OK;
        }
    }
    library.mains.reserve(library.mains.size() + 1);  // so that no object is lost for want of memory
    void* pObject = nullptr;
    if (const HRESULT hr = MakeMain(library.module, pObject); FAILED(hr)) {
        DbgLog("[Create%s] p%s Null", role.szName, m_family.szName);
        return hr;
    }
    pMain = &library.mains.emplace_back(Main{static_cast<IUnknown*>(pObject), &role});
    return S_OK;
}

HRESULT CompanionBooks::MakeMain(platform::Module module, void*& pObject) const {
    const auto getClassObject = platform::FindEntry<decltype(DllGetClassObject)>(module, "DllGetClassObject");
    if (!getClassObject) return E_FAIL;
    void* pAnswer = nullptr;
    const HRESULT hrFactory = getClassObject(m_family.clsid, IID_IClassFactory, &pAnswer);
    if (FAILED(hrFactory) || !pAnswer) return hrFactory == E_OUTOFMEMORY ? E_OUTOFMEMORY : E_FAIL;
    const auto pFactory = static_cast<IClassFactory*>(pAnswer);
    const HRESULT hr = pFactory->CreateInstance(nullptr, m_family.mainIID, &pObject);
    pFactory->Release();
    return Made(hr, pObject);
}

}  // namespace pixora
