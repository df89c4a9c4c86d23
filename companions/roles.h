// The makers of the module's objects. Each is MakeObject (runtime/counted_object.h) for its class, and has a
// row in module.cpp.
#pragma once

#include "pixora/companions/module.h"

namespace pixora::companions {

HRESULT MakeClone(const GUID& riid, void** ppv);
HRESULT MakeBlur(const GUID& riid, void** ppv);
HRESULT MakeDenoise(const GUID& riid, void** ppv);
HRESULT MakeHdr(const GUID& riid, void** ppv);

}  // namespace pixora::companions
