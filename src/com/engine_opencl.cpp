// The OpenCL devices as a host lists and selects them.
#include <cstring>

#include "com/engine_object.h"
#include "opencl/status.h"

namespace pixora {

HRESULT CPixora::GetDeviceCount(uint32_t* pnDevCount) {
    CHECK_PTR(pnDevCount);
    *pnDevCount = 0;
    try {
        *pnDevCount = GetOclDeviceCount();
    } catch (...) {
        DbgLog("[CPixora::GetDeviceCount] Exception!!! nDevCount (%d)", 0);
        return PIXORA_E_OPENCL;
    }
    DbgLog("[CPixora::GetDeviceCount] nDevCount (%d)", static_cast<int>(*pnDevCount));
    return S_OK;
}

HRESULT CPixora::GetDeviceInfo(uint32_t nCount, OclDevInfo* poclDevInfo) {
    CHECK_PTR(poclDevInfo);
    try {
        GetOclDeviceInfo(nCount, poclDevInfo);
    } catch (...) {
        DbgLog("[CPixora::GetDeviceInfo] Exception!!!");
        return PIXORA_E_OPENCL;
    }
    return S_OK;
}

HRESULT CPixora::SelectDevice(const OclDevInfo* poclDevInfo) {
    if (const std::lock_guard lock(m_csState); !m_PropertyBlock[RUN_OPENCL]) return S_OK;
    CHECK_PTR(poclDevInfo);
    uint32_t nIndex = 0;  // a host may point to a bare index, which is not aligned as a record
    std::memcpy(&nIndex, static_cast<const void*>(poclDevInfo), sizeof(nIndex));
    return OclGuarded("CPixora::SelectDevice", [&] { SelectOclDevice(nIndex); });
}

}  // namespace pixora
