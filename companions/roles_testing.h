#pragma once

#include <memory>

#include "roles.h"

namespace pixora::testing {

// An object without the module around it: MakeRole<IBlur>(companions::MakeBlur, IID_IBlur).
template <class Interface>
std::shared_ptr<Interface> MakeRole(HRESULT (*make)(const GUID&, void**), const GUID& iid) {
    void* pObject = nullptr;
    make(iid, &pObject);
    return {static_cast<Interface*>(pObject), [](Interface* p) { p->Release(); }};
}

}  // namespace pixora::testing
