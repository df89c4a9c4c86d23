/*
 * Creates the module's objects by their GUID and deletes them again.
 */
#include <utility>

#include "runtime/check.h"
#include "runtime/guarded.h"
#include "tools.h"

namespace pixora {

[[gnu::visibility("default")]] HRESULT CreateOrvinObject(const GUID* pKind, IOrvinObject** ppObject) {
    using namespace segmentation;
    static constexpr std::pair<GUID, IOrvinObject* (*)()> kKinds[] = {
        {IID_IMagicSelection, NewMagicSelection},
        {IID_ISmartLasso, NewSmartLasso},
        {IID_ISoftMasking, NewSoftMasking},
        {IID_IPostProcessing, NewPostProcessing},
    };
    CHECK_PTR(ppObject);
    *ppObject = nullptr;
    // Comes after the output is cleared, so that a missing kind leaves null there and no stale
    // pointer.
    CHECK_PTR(pKind);
    return Guarded([&] {
        for (const auto& [kind, make] : kKinds) {
            if (kind == *pKind) *ppObject = make();
        }
        return *ppObject ? S_OK : E_NOINTERFACE;
    });
}

// Clears the caller's pointer before deleting, so releasing it twice is harmless: deleting null
// does nothing.
[[gnu::visibility("default")]] HRESULT ReleaseOrvinObject(IOrvinObject** ppObject) {
    CHECK_PTR(ppObject);
    delete std::exchange(*ppObject, nullptr);
    return S_OK;
}

}  // namespace pixora
