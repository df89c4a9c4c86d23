/*
 * Runs the creation and release of Velmor objects as tasks on one worker and blocks the caller
 * until each is done. Methods wrap their work in a lambda, m_fnRunTask sends it as a VelmorTask,
 * and the lambda calls CompanionBooks there. Handles are built back on the calling thread, and
 * TakeBack sends an object the same way.
 */
#include "bridges/velmor_adapter.h"

#include "runtime/guarded.h"
#include "runtime/sync.h"

namespace pixora {
namespace {

constexpr CompanionFamily kVelmor{"Velmor", CLSID_Velmor, IID_IVelmor, true};
constexpr int32_t kEdition = 5;

class VelmorTask final : public CThreadTask {
public:
    explicit VelmorTask(std::function<HRESULT()> work) : m_work(std::move(work)) {}

    HRESULT Wait() {
        m_hDone.Wait();
        return m_hr;
    }

private:
    HRESULT Run() override { return m_work(); }
    // The result is stored before the event is set, since Wait reads it as soon as it wakes.
    void OnComplete(HRESULT hr) override {
        m_hr = hr;
        m_hDone.Set();
    }

    const std::function<HRESULT()> m_work;
    HRESULT m_hr = E_FAIL;
    CSyncEvent m_hDone;
};

}  // namespace

VelmorLoaderAdapter::VelmorLoaderAdapter() : m_books(kVelmor) {
    m_thread.Run();  // if refused, each task tries again
}

VelmorLoaderAdapter::~VelmorLoaderAdapter() {
    m_fnRunTask([this] {
        // Done while the worker still runs: the members are destroyed only after this body.
        m_books.ReleaseAll();
        return S_OK;
    });
}

template <class Interface>
HRESULT VelmorLoaderAdapter::m_fnCreate(CompanionHandle<Interface>& handle, const CompanionRole& role) {
    handle.reset();
    void* pObject = nullptr;
    // The captured references stay good because the call waits until the worker has finished with
    // them.
    const HRESULT hr = m_fnRunTask([&] { return m_books.Create(role, kEdition, pObject); });
    if (SUCCEEDED(hr)) handle = Hold<Interface>(pObject);
    return hr;
}

HRESULT VelmorLoaderAdapter::CreateDenoise(CompanionHandle<IDenoise>& pDenoise) {
    return m_fnCreate(pDenoise, kDenoiseRole);
}

HRESULT VelmorLoaderAdapter::CreateHDR(CompanionHandle<IHdr>& pHdr) {
    return m_fnCreate(pHdr, kHDRRole);
}

HRESULT VelmorLoaderAdapter::CreateVelmorInstance() {
    return m_fnRunTask([this] { return m_books.CreateMain(kVelmorRole, kEdition); });
}

HRESULT VelmorLoaderAdapter::CreateIVelmor(CompanionHandle<IVelmor>& pVelmor) {
    pVelmor.reset();
    return m_books.HasMain(kEdition) ? m_fnCreate(pVelmor, kVelmorRole) : S_OK;
}

void VelmorLoaderAdapter::TakeBack(void* pObject) {
    // It answers S_OK itself, so a failure below comes from the way to the worker, not from the
    // release.
    const auto takeBack = [this, pObject] {
        m_books.TakeBack(pObject);
        return S_OK;
    };
    // Better released on the wrong thread than never.
    if (FAILED(m_fnRunTask(takeBack))) takeBack();
}

HRESULT VelmorLoaderAdapter::SetThreadAffinity(uint32_t nMask) {
    const HRESULT hr = nMask ? m_thread.SetAffinityMask(nMask) : S_OK;
    if (!nMask || FAILED(hr)) m_thread.ResetAffinity();
    return hr;
}

HRESULT VelmorLoaderAdapter::m_fnRunTask(std::function<HRESULT()> work) {
    return Guarded([&] {
        // Shared, as the worker may still be inside OnComplete when Wait returns. Work must not
        // call m_fnRunTask itself: it would hold the one worker while waiting for a task that
        // needs it.
        const auto pTask = std::make_shared<VelmorTask>(std::move(work));
        m_thread.Push(pTask);
        return pTask->Wait();
    });
}

}  // namespace pixora
