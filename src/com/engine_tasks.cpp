// Edits and renders: the task lists of image buffers, and the one that belongs to no image.
#include <cmath>

#include "com/engine_buffers.h"
#include "com/host_checks.h"
#include "com/task_translation.h"
#include "pipeline/master_image.h"
#include "runtime/check.h"
#include "runtime/configuration.h"
#include "runtime/performance_center.h"

namespace pixora {

// Checks the record before it is translated, so TranslateTask gets nothing that CheckRecord has
// refused. The method locks m_csState itself, which is why PushTask calls it before taking that
// lock. The lock covers just the reading of the mode: translation runs unlocked and keeps the mode
// it began with, even if the property changes meanwhile.
HRESULT CPixora::m_fnSourceFilter(const TrTaskInfo& info, TaskList& vecPtrTaskInfos,
                                  TaskList& vecPtrInfoTasks) {
    CHECK_HR(CheckRecord(info));
    std::unique_lock lock(m_csState);
    const ProcessMode eProcessMode = m_PropertyBlock[RUN_VIDEO_MODE] ? PROCESS_VIDEO : PROCESS_NORMAL;
    lock.unlock();
    return TranslateTask(info, eProcessMode, vecPtrTaskInfos, vecPtrInfoTasks);
}

// ---- Renders ----

HRESULT CPixora::Image_StartRunAllTask(int32_t lImageID, int32_t lBufferID) {
    const HostCall call(this, __func__, lImageID, lBufferID);
    return call.Run([&] {
        // Held from before the buffer is looked up until the flush is over. Image_RunAllTask takes
        // the same lock, so a start and a full render from two threads follow one another.
        const std::lock_guard engineLock(m_csLock);
        return WithBuffer(call, lImageID, lBufferID, [&](CImage* pImage) -> HRESULT {
            CHECK_HR(pImage->StartRunAllTask());
            // Made after a start that has not failed, and still in scope while the performance
            // center is flushed.
            const PerformanceRun performance(lImageID, lBufferID);
            if (s_lEnablePerf) g_PerformanceCenter.Flush();
            return S_OK;
        });
    });
}

HRESULT CPixora::Image_RunAllTask(int32_t lImageID, int32_t lBufferID, ROI region) {
    const HostCall call(this, __func__, lImageID, lBufferID);
    return call.Run([&]() -> HRESULT {
        // Tested before the lock is taken, so a bad angle is answered without waiting for a render
        // that another thread has under way.
        if (!std::isfinite(region.angle)) return E_INVALIDARG;  // the render checks the rest
        const std::lock_guard engineLock(m_csLock);
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) return UnknownPicture(lImageID);
        const PerformanceRun performance(lImageID, lBufferID);
        const HRESULT hr = LOG_HR(pMasterImage->RunAllTask(lBufferID, region));
        // Run logs no end for a failure, so a failed render adds its own here. The two earlier
        // returns, for a bad angle and an unknown picture, leave the log with the entry alone.
        if (FAILED(hr)) call.LogEnd();
        return hr;
    });
}

HRESULT CPixora::Image_CancelRunAllTask(int32_t lImageID, int32_t lBufferID) {
    // Takes no m_csLock, on purpose of its use: Image_RunAllTask holds that lock until its render
    // returns, and a cancel that waited for it would come too late to stop anything.
    return HostCall(this, __func__, lImageID, lBufferID).Run([&]() -> HRESULT {
        const auto pMasterImage = FindImage(lImageID);
        if (!pMasterImage) return UnknownPicture(lImageID);
        CHECK_HR(pMasterImage->CancelRunAllTask(lBufferID));
        return S_OK;
    });
}

// ---- The task list of an image buffer ----

HRESULT CPixora::Image_PushTask(int32_t lImageID, int32_t lBufferID, const TrTaskInfo* pTaskInfo) {
    const HostCall call(this, __func__, lImageID, lBufferID);
    return call.Run([&]() -> HRESULT {
        CHECK_PTR(pTaskInfo);
        return WithBuffer(call, lImageID, lBufferID, [&](CImage* pImage) -> HRESULT {
            TaskList vecPtrTaskInfos, vecPtrInfoTasks;
            CHECK_HR(m_fnSourceFilter(*pTaskInfo, vecPtrTaskInfos, vecPtrInfoTasks));
            // A buffer receives both lists of the translation, whereas the engine's own list in
            // PushTask takes the first one alone.
            CHECK_HR(pImage->PushTasks(vecPtrTaskInfos, vecPtrInfoTasks));
            return S_OK;
        });
    });
}

HRESULT CPixora::Image_PopTask(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) {
    const HostCall call(this, __func__);
    return call.Run([&]() -> HRESULT {
        CHECK_PTR(pTaskInfo);
        return WithBuffer(call, lImageID, lBufferID, [&](CImage* pImage) -> HRESULT {
            std::shared_ptr<CBaseTaskInfo> ptrTaskInfo;
            CHECK_HR(pImage->PopTask(ptrTaskInfo));
            // An empty pointer is no failure here: the host's record stays as it was and the
            // answer is S_OK.
            if (ptrTaskInfo) CHECK_HR(ptrTaskInfo->GetTrTaskInfo(*pTaskInfo));
            return S_OK;
        });
    });
}

HRESULT CPixora::Image_GetTask(int32_t lImageID, int32_t lBufferID, uint32_t index, TrTaskInfo* pTaskInfo) {
    const HostCall call(this, __func__);
    return call.Run([&]() -> HRESULT {
        CHECK_PTR(pTaskInfo);
        return WithBuffer(call, lImageID, lBufferID, [&](CImage* pImage) -> HRESULT {
            std::shared_ptr<CBaseTaskInfo> ptrTaskInfo;
            CHECK_HR(pImage->GetTask(index, ptrTaskInfo));
            // Unlike Image_PopTask, this uses the pointer without testing it, so it relies on
            // CImage::GetTask failing for an index that has no task.
            CHECK_HR(ptrTaskInfo->GetTrTaskInfo(*pTaskInfo));
            return S_OK;
        });
    });
}

HRESULT CPixora::Image_EraseTask(int32_t lImageID, int32_t lBufferID, uint32_t beginIndex,
                                 uint32_t endIndex) {
    const HostCall call(this, __func__);
    return call.Run([&] {
        return WithBuffer(call, lImageID, lBufferID, [&](CImage* pImage) -> HRESULT {
            CHECK_HR(pImage->EraseTask(beginIndex, endIndex));
            return S_OK;
        });
    });
}

HRESULT CPixora::Image_ClearTask(int32_t lImageID, int32_t lBufferID) {
    const HostCall call(this, __func__, lImageID, lBufferID);
    return call.Run([&] {
        return WithBuffer(call, lImageID, lBufferID, [](CImage* pImage) -> HRESULT {
            CHECK_HR(pImage->ClearTask());
            return S_OK;
        });
    });
}

// ---- The task list that belongs to no image. Equal tasks pile up in it. ----

HRESULT CPixora::PushTask(const TrTaskInfo* pTaskInfo) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        CHECK_PTR(pTaskInfo);
        TaskList vecPtrTaskInfos, vecPtrInfoTasks;
        const HRESULT hr = m_fnSourceFilter(*pTaskInfo, vecPtrTaskInfos, vecPtrInfoTasks);
        // S_FALSE counts as success for FAILED, so it is turned into an error by hand. Failures
        // such as E_POINTER go back unchanged.
        if (hr != S_OK) return hr == S_FALSE ? E_INVALIDARG : hr;
        // Locked only now, because m_fnSourceFilter has taken and released the same lock above.
        const std::lock_guard lock(m_csState);
        return m_TaskManager.AddTasks(vecPtrTaskInfos);
    });
}

// take(task) finds the task in the list.
template <class Take>
HRESULT CPixora::AnswerTask(const HostCall& call, TrTaskInfo* pTaskInfo, Take take) {
    // Shared by PopTask and GetTask, which differ just in the take they pass. RunToEnd logs the
    // end for failures too.
    return call.RunToEnd([&]() -> HRESULT {
        CHECK_PTR(pTaskInfo);
        std::shared_ptr<CBaseTaskInfo> ptrTaskInfo;
        {
            // The lock covers the access to the list and ends with this block. The shared pointer
            // keeps the task alive after that, so it can be converted unlocked even if another
            // thread erases it from the list.
            const std::lock_guard lock(m_csState);
            CHECK_HR(take(ptrTaskInfo));
        }
        return ptrTaskInfo ? ptrTaskInfo->GetTrTaskInfo(*pTaskInfo) : S_OK;
    });
}

HRESULT CPixora::PopTask(TrTaskInfo* pTaskInfo) {
    // The temporary HostCall lives until AnswerTask has returned, so passing it by reference holds
    // good for the whole call.
    return AnswerTask(HostCall(this, __func__), pTaskInfo,
                      [&](auto& ptrTaskInfo) { return m_TaskManager.PopTask(ptrTaskInfo); });
}

HRESULT CPixora::GetTask(uint32_t index, TrTaskInfo* pTaskInfo) {
    return AnswerTask(HostCall(this, __func__), pTaskInfo,
                      [&](auto& ptrTaskInfo) { return m_TaskManager.GetTask(index, ptrTaskInfo); });
}

HRESULT CPixora::EraseTask(uint32_t beginIndex, uint32_t endIndex) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        const std::lock_guard lock(m_csState);
        return m_TaskManager.EraseTask(beginIndex, endIndex);
    });
}

HRESULT CPixora::ClearTask() {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        const std::lock_guard lock(m_csState);
        return m_TaskManager.ClearTask();
    });
}

}  // namespace pixora
