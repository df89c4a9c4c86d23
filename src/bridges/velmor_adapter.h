#pragma once

#include <functional>

#include "bridges/companion.h"
#include "bridges/companion_books.h"
#include "runtime/object_holder.h"
#include "runtime/observer_thread.h"

namespace pixora {

// Makes and releases the objects of the Velmor module, which serves films, on one worker thread of its own;
// their users call them directly. One edition serves all effect versions. Each call waits for the worker:
// E_FAIL when there is none, otherwise failures are those of CompanionBooks::Create and leave the handle
// empty.
class VelmorLoaderAdapter final : public CompanionLoader {
public:
    VelmorLoaderAdapter();
    ~VelmorLoaderAdapter();

    HRESULT CreateDenoise(CompanionHandle<IDenoise>& pDenoise);
    HRESULT CreateHDR(CompanionHandle<IHdr>& pHdr);

    // Sees to it that the module is loaded and has a main object.
    HRESULT CreateVelmorInstance();

    // A main object, if one was made before; otherwise S_OK and an empty handle.
    HRESULT CreateIVelmor(CompanionHandle<IVelmor>& pVelmor);

    // Ties the worker to the processors of the mask. 0 and a refused mask untie it.
    HRESULT SetThreadAffinity(uint32_t nMask);

private:
    template <class Interface>
    HRESULT m_fnCreate(CompanionHandle<Interface>& handle, const CompanionRole& role);
    void TakeBack(void* pObject) override;
    HRESULT m_fnRunTask(std::function<HRESULT()> work);

    CompanionBooks m_books;
    CObservorThread m_thread;  // ends before the books
};

inline constinit ObjectHolder<VelmorLoaderAdapter> g_VelmorLoaderPtr;

}  // namespace pixora
