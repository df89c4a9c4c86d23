/*
 * Builds the engine, takes it down and hands out its interfaces. The registry is read first, but
 * its values are applied only after the services have been acquired.
 */
#include "com/engine_object.h"

#include "com/services.h"
#include "pipeline/master_image.h"
#include "selection/selection_handler.h"

namespace pixora {

CPixora::CPixora(IUnknown* pOuter)
    : CUnknown(pOuter), m_SelectionHandler(std::make_unique<CSelectionHandler>()) {
    m_fnReadRegistry();
    const HostCall call(this, __func__);
    call.LogEntry();
    AcquireServices(ServiceOwner());
    ApplyRegistry();
    call.LogEnd();
}

CPixora::~CPixora() {
    const HostCall call(this, __func__);
    call.LogEntry();
    // Without this line the pictures would end with the other members, after ReleaseServices; this
    // way they end while the services still stand.
    m_mapImage.clear();
    ReleaseServices(ServiceOwner());
    call.LogEnd();
}

HRESULT CPixora::InnerQueryInterface(const GUID& riid, void** ppv) {
    // Both identifiers get the same IPixora2 pointer.
    if (riid == IID_IPixora || riid == IID_IPixora2)
        return GetInterfacePtr(static_cast<IPixora2*>(this), ppv);
    if (riid == IID_ISelectionTool) return GetInterfacePtr(static_cast<ISelectionTool*>(this), ppv);
    return CUnknown::InnerQueryInterface(riid, ppv);
}

}  // namespace pixora
