#pragma once

#include "bridges/companion.h"
#include "bridges/companion_books.h"
#include "runtime/object_holder.h"

namespace pixora {

// Makes the objects of the Draxil modules, on the calling thread. Role and effect version choose the edition.
// Failures are those of CompanionBooks::Create and leave the handle empty.
class DraxilLoader final : public CompanionLoader {
public:
    DraxilLoader();

    HRESULT CreateDenoise(CompanionHandle<IDenoise>& pDenoise, int32_t nVersion);
    HRESULT CreateClone(CompanionHandle<IClone>& pClone);
    HRESULT CreateHDR(CompanionHandle<IHdr>& pHdr);
    HRESULT CreateBlur(CompanionHandle<IBlur>& pBlur, int32_t nVersion);  // none below version 6: E_POINTER

private:
    template <class Interface>
    HRESULT m_fnCreate(CompanionHandle<Interface>& handle, const CompanionRole& role, int32_t nEdition);
    void TakeBack(void* pObject) override { m_books.TakeBack(pObject); }

    CompanionBooks m_books;
};

inline constinit ObjectHolder<DraxilLoader> g_DraxilLoaderPtr;

}  // namespace pixora
