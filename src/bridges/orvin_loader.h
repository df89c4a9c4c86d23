#pragma once

#include <mutex>

#include "bridges/companion.h"
#include "pixora/companions/segmentation.h"
#include "runtime/object_holder.h"

namespace pixora {

// Makes the objects of the segmentation module. E_POINTER, with an empty handle, where it makes none or
// lacks an export, and without the module, which is looked for again at the next call.
class OrvinLoader final : public CompanionLoader {
public:
    HRESULT CreateMagicSelection(CompanionHandle<IMagicSelection>& pMagicSelection);
    HRESULT CreateSmartLasso(CompanionHandle<ISmartLasso>& pSmartLasso);
    HRESULT CreateSoftMasking(CompanionHandle<ISoftMasking>& pSoftMasking);
    HRESULT CreatePostProcessing(CompanionHandle<IPostProcessing>& pPostProcessing);

private:
    HRESULT m_fnLoadOrvin();
    template <class Interface>
    HRESULT m_fnCreate(const GUID& kind, const char* szName, CompanionHandle<Interface>& handle);
    void TakeBack(void* pObject) override;

    std::mutex m_lock;  // while it loads
    platform::Module m_hOrvinLibrary = nullptr;
    decltype(CreateOrvinObject)* m_pOrvinCreateOrvinObject = nullptr;
    decltype(ReleaseOrvinObject)* m_pOrvinReleaseOrvinObject = nullptr;
};

inline constinit ObjectHolder<OrvinLoader> g_OrvinLoaderPtr;

}  // namespace pixora
