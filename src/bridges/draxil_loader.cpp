/*
 * Makes Draxil objects by mapping an effect version to an edition, having the books create the
 * role, and turning the raw pointer into a handle.
 */
#include "bridges/draxil_loader.h"

#include <algorithm>

namespace pixora {
namespace {

constexpr CompanionFamily kDraxil{"Draxil", CLSID_Draxil, IID_IDraxil, false};

}  // namespace

DraxilLoader::DraxilLoader() : m_books(kDraxil) {}

template <class Interface>
HRESULT DraxilLoader::m_fnCreate(CompanionHandle<Interface>& handle, const CompanionRole& role,
                                 int32_t nEdition) {
    handle.reset();
    void* pObject = nullptr;
    const HRESULT hr = m_books.Create(role, nEdition, pObject);
    if (SUCCEEDED(hr)) handle = Hold<Interface>(pObject);
    return hr;
}

HRESULT DraxilLoader::CreateDenoise(CompanionHandle<IDenoise>& pDenoise, int32_t nVersion) {
    // Versions beyond the range take its nearest end: 2 asks for edition 3, 9 for edition 5.
    return m_fnCreate(pDenoise, kDenoiseRole, std::clamp(nVersion, 3, 5));
}

HRESULT DraxilLoader::CreateClone(CompanionHandle<IClone>& pClone) {
    return m_fnCreate(pClone, kCloneRole, 5);
}

HRESULT DraxilLoader::CreateHDR(CompanionHandle<IHdr>& pHdr) {
    return m_fnCreate(pHdr, kHDRRole, 6);
}

HRESULT DraxilLoader::CreateBlur(CompanionHandle<IBlur>& pBlur, int32_t nVersion) {
    // Emptied here too, since a version below 6 returns without reaching m_fnCreate; 7 still asks
    // for edition 6.
    pBlur.reset();
    return nVersion < 6 ? E_POINTER : m_fnCreate(pBlur, kBlurRole, 6);
}

}  // namespace pixora
