/*
 * Makes segmentation objects through two exports of one module. The first creation loads the
 * module and looks up both exports under a lock; later ones find them in place. The public methods
 * only pick the interface ID and the name for the error, and TakeBack returns an object through
 * the release export.
 */
#include "bridges/orvin_loader.h"

#include "runtime/check.h"

namespace pixora {

HRESULT OrvinLoader::m_fnLoadOrvin() {
    const std::lock_guard lock(m_lock);
    if (m_pOrvinReleaseOrvinObject) return S_OK;  // set last, so all are there
    m_hOrvinLibrary = LoadCompanion(CompanionPath("Orvin.dll"));
    CHECK_PTR(m_hOrvinLibrary);
    m_pOrvinCreateOrvinObject =
        platform::FindEntry<decltype(CreateOrvinObject)>(m_hOrvinLibrary, "CreateOrvinObject");
    CHECK_PTR(m_pOrvinCreateOrvinObject);
    m_pOrvinReleaseOrvinObject =
        platform::FindEntry<decltype(ReleaseOrvinObject)>(m_hOrvinLibrary, "ReleaseOrvinObject");
    CHECK_PTR(m_pOrvinReleaseOrvinObject);
    return S_OK;
}

template <class Interface>
HRESULT OrvinLoader::m_fnCreate(const GUID& kind, const char* szName, CompanionHandle<Interface>& handle) {
    handle.reset();
    CHECK_HR(m_fnLoadOrvin());
    IOrvinObject* pObject = nullptr;
    m_pOrvinCreateOrvinObject(&kind, &pObject);
    // The export's own result is not looked at: pObject starts as null, so one still null
    // afterwards means failure.
    if (!pObject) return MissingPointer(szName);
    handle = Hold<Interface>(pObject);
    return S_OK;
}

HRESULT OrvinLoader::CreateMagicSelection(CompanionHandle<IMagicSelection>& pMagicSelection) {
    return m_fnCreate(IID_IMagicSelection, "pMagicSelection", pMagicSelection);
}

HRESULT OrvinLoader::CreateSmartLasso(CompanionHandle<ISmartLasso>& pSmartLasso) {
    return m_fnCreate(IID_ISmartLasso, "pSmartLasso", pSmartLasso);
}

HRESULT OrvinLoader::CreateSoftMasking(CompanionHandle<ISoftMasking>& pSoftMasking) {
    return m_fnCreate(IID_ISoftMasking, "pSoftMasking", pSoftMasking);
}

HRESULT OrvinLoader::CreatePostProcessing(CompanionHandle<IPostProcessing>& pPostProcessing) {
    return m_fnCreate(IID_IPostProcessing, "pPostProcessing", pPostProcessing);
}

void OrvinLoader::TakeBack(void* pObject) {
    auto* pOrvinObject = static_cast<IOrvinObject*>(pObject);
    // An object exists only after m_fnLoadOrvin succeeded, so the pointer is set. The export gets
    // the address of a local copy and may clear it without touching the caller's.
    m_pOrvinReleaseOrvinObject(&pOrvinObject);
}

}  // namespace pixora
