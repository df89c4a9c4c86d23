// What the configuration store fixes for the whole process, and what a host sets for its engine object.
#include <cstring>

#include "bridges/velmor_adapter.h"
#include "com/engine_object.h"
#include "pipeline/master_image.h"
#include "platform/config_store.h"
#include "runtime/check.h"
#include "runtime/configuration.h"
#include "runtime/debug_image_switch.h"
#include "runtime/processor.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {
namespace {

constexpr char kRegistryKey[] = "HKEY_LOCAL_MACHINE\\SOFTWARE\\Morvane\\Common\\MvPixora";
constexpr size_t kMaxPath = 259;
constexpr int32_t kNotSet = 2;

struct ConfigRow {
    const char* szStored;             // in the store without the first three letters; null: never there
    void (*applyToProcess)(int32_t);  // or null, as the other functions
    int32_t nPropertyID = 0;          // PropertyID; 0: a host has no say
    RunProperty eEntry = RUN_PROPERTY_COUNT;
    const char* szMeaning = nullptr;  // for the log; null: not logged
    void (*applyToEngine)(int64_t owner, int32_t) = nullptr;

    // Any other value fixes the property for all engine objects.
    std::atomic<int32_t> nStored{kNotSet};

    bool IsFixed() const { return nPropertyID && nStored != kNotSet; }
};

template <auto& kSwitch>
void Set(int32_t nValue) {
    kSwitch = nValue;
}
// For what the processor may lack.
template <auto& kSwitch>
void SwitchOff(int32_t nValue) {
    if (nValue == 0) kSwitch = 0;
}
void UseThreads(int64_t owner, int32_t nValue) {
    std::shared_ptr<CThreadPool> pool;
    if (g_ThreadPoolPtr.GetByOwner(owner, pool)) pool->SetEnable(nValue != 0);
}

// In the order in which they are read; the first one switches the log on for the others.
constinit ConfigRow s_config[] = {
    {"s_lDumpDebugMsg", Set<s_lDumpDebugMsg>},
    {"s_lEnableProPhotoRGB", Set<s_lEnableProPhotoRGB>},
    {"s_lEnableCacheData", nullptr, PROPERTY_CACHE_DATA, RUN_CACHE_DATA, "cache data enable"},
    {"s_lEnableCacheImage", nullptr, PROPERTY_CACHE_IMAGE, RUN_CACHE_IMAGE, "cache image enable"},
    {"s_lEnableBlockProcessing", nullptr, PROPERTY_BLOCK_PROCESSING, RUN_BLOCK_PROCESSING,
     "block processing enable"},
    {"s_bEnableSBMT", Set<s_bEnableSBMT>, PROPERTY_THREADED_KERNELS, RUN_SBMT},
    {"s_bEnableOCL", nullptr, PROPERTY_OPENCL, RUN_OPENCL, "ocl enable"},
    {"s_lEnableMultiThread", nullptr, PROPERTY_MULTI_THREAD, RUN_MULTI_THREAD, "multi thread enable",
     UseThreads},
    {"s_lEnableSIMD", SwitchOff<g_nSIMDLevel>},
    {"s_bEnableAVX2", SwitchOff<g_bUseAVX2>},
    {"s_bEnableAVX512", SwitchOff<g_bUseAVX512>},
    {"s_lEnableFastMask", nullptr, PROPERTY_FAST_MASK, RUN_FAST_MASK, "fast mask enable"},
    {"s_lEnableVideoMode", nullptr, PROPERTY_VIDEO_MODE, RUN_VIDEO_MODE, "video mode enable"},
    {"s_lEnableDebugImage", Set<s_lEnableDebugImage>},
    {"s_lEnablePerf", Set<s_lEnablePerf>, PROPERTY_PERFORMANCE, RUN_PERF, "perf enable"},
    {"s_lPerformanceMode", nullptr, PROPERTY_BLOCK_DIVIDE_SIZE, RUN_BLOCK_DIVIDE, "block divide size"},
    {nullptr, nullptr, PROPERTY_REGENERATE_DATA, RUN_FORCE_REGEN_EFFECT_DATA,
     "force regen effect data enable"},
};

constexpr bool IsPropertyID(int32_t nID) {
    return (nID >= PROPERTY_IN_PLACE_EFFECT && nID <= PROPERTY_THREADED_KERNELS) ||
           (nID >= PROPERTY_OPENCL && nID <= PROPERTY_BLOCK_DIVIDE_SIZE) ||
           (nID >= PROPERTY_THREAD_AFFINITY && nID <= PROPERTY_OPENCL_LEVEL);
}

}  // namespace

void CPixora::m_fnReadRegistry() {
    for (ConfigRow& row : s_config) {
        if (!row.szStored) continue;
        const auto nValue = platform::ReadConfigNumber(kRegistryKey, row.szStored + 3);
        if (!nValue) continue;
        row.nStored = *nValue;
        if (row.applyToProcess && (!row.nPropertyID || row.IsFixed())) row.applyToProcess(*nValue);
        DbgLog("[RegisterKey] %s (%d)", row.szStored, *nValue);
    }
    if (!s_lEnableDebugImage) return;
    const auto path = platform::ReadConfigText(kRegistryKey, "DebugImagePath");
    if (!path || path->size() > kMaxPath) return;
    s_wszDebugImagePath.Set(*path);
    DbgLog("[RegisterKey] s_wszDebugImagePath (%d)",
           static_cast<int>(reinterpret_cast<intptr_t>(&s_wszDebugImagePath)));
}

void CPixora::ApplyRegistry() {
    for (const ConfigRow& row : s_config) {
        if (!row.IsFixed()) continue;
        m_PropertyBlock[row.eEntry] = row.nStored;
        if (row.applyToEngine) row.applyToEngine(ServiceOwner(), row.nStored);
    }
    if (m_PropertyBlock[RUN_OPENCL]) m_OclShare.emplace();
}

HRESULT CPixora::ConfigProperty(int32_t nPropertyID, uint32_t cbValue, const void* pValue) {
    const HostCall call(this, __func__);
    call.LogEntry();
    return Guarded([&]() -> HRESULT {
        CHECK_PTR(pValue);
        int32_t nValue = 0;
        const bool bValid = IsPropertyID(nPropertyID) && cbValue == sizeof(nValue);
        if (bValid) std::memcpy(&nValue, pValue, sizeof(nValue));
        if (bValid && nPropertyID == PROPERTY_THREAD_AFFINITY) return SetThreadAffinity(nValue);
        if (bValid && nPropertyID == PROPERTY_MAX_THREADS) return SetMaxThreads(nValue);

        const std::lock_guard configLock(m_csConfig);
        if (bValid) SetProperty(nPropertyID, nValue);
        ApplyProperties();
        call.LogEnd();
        if (bValid) return S_OK;
        return IsPropertyID(nPropertyID) ? E_FAIL : E_INVALIDARG;
    });
}

void CPixora::SetProperty(int32_t nPropertyID, int32_t nValue) {
    if (nPropertyID == PROPERTY_ALL_CACHES) {
        for (const int32_t nID : {PROPERTY_CACHE_IMAGE, PROPERTY_CACHE_DATA, PROPERTY_FAST_MASK})
            SetProperty(nID, nValue);
        return;
    }
    if (nPropertyID == PROPERTY_OPENCL_LEVEL) g_nOCLDevVersion = nValue;
    const std::lock_guard lock(m_csState);
    if (nPropertyID == PROPERTY_IN_PLACE_EFFECT) m_bInPlaceEffect = nValue;
    for (const ConfigRow& row : s_config) {
        if (row.nPropertyID != nPropertyID || row.IsFixed()) continue;
        m_PropertyBlock[row.eEntry] = nValue;
        if (row.applyToProcess) row.applyToProcess(nValue);
        if (row.applyToEngine) row.applyToEngine(ServiceOwner(), nValue);
        if (row.szMeaning) DbgLog("Set %s (%d)", row.szMeaning, nValue);
    }
    if (m_PropertyBlock[RUN_OPENCL] && !m_OclShare) m_OclShare.emplace();
}

void CPixora::ApplyProperties() {
    std::unique_lock lock(m_csState);
    const PropertyBlock properties = m_PropertyBlock;
    const auto images = m_mapImage;
    lock.unlock();
    for (const auto& image : images) image.second->ApplyProperty(properties);
}

HRESULT CPixora::SetThreadAffinity(uint32_t nMask) {
    DbgLog("[ThreadPool] Set Thread Affinity Mask (%d)", static_cast<int>(nMask));
    std::shared_ptr<CThreadPool> pool;
    if (g_ThreadPoolPtr.GetByOwner(ServiceOwner(), pool)) {
        if (nMask) {
            CHECK_HR(pool->SetAffinityMask(nMask));
        } else {
            pool->ResetAffinity();
        }
    }
    std::shared_ptr<VelmorLoaderAdapter> adapter;
    if (g_VelmorLoaderPtr.GetByOwner(ServiceOwner(), adapter)) CHECK_HR(adapter->SetThreadAffinity(nMask));
    DbgLog("[VelmorLoader] Set Thread Affinity Mask (%d)", static_cast<int>(nMask));
    DbgLog("Set Affinity Mask OK!!");
    return S_OK;
}

HRESULT CPixora::SetMaxThreads(int32_t nCount) {
    DbgLog("[ThreadPool] Set ThreadPool Max Count (%d)", nCount);
    std::shared_ptr<CThreadPool> pool;
    if (!g_ThreadPoolPtr.GetByOwner(ServiceOwner(), pool)) return S_OK;
    if (nCount >= 1) {
        CHECK_HR(pool->SetMaxCount(nCount));
    } else {
        pool->m_fnGetCoreCount();
    }
    return S_OK;
}

}  // namespace pixora
