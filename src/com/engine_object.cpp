#include "com/engine_object.h"

namespace pixora {

HRESULT CPixora::InnerQueryInterface(const GUID& riid, void** ppv) {
    if (riid == IID_IPixora || riid == IID_IPixora2)
        return GetInterfacePtr(static_cast<IPixora2*>(this), ppv);
    if (riid == IID_ISelectionTool) return GetInterfacePtr(static_cast<ISelectionTool*>(this), ppv);
    return CUnknown::InnerQueryInterface(riid, ppv);
}

}  // namespace pixora
