/*
 * Runs planned tasks in order on an input and an output buffer and records how long they take.
 * Groups with pixels and steps without them both go through RunTask, which checks for
 * cancellation, brings device memory to the host where needed, sets up the task's data and then
 * runs the task. The first failure ends the sequence and is returned.
 */
#include "pipeline/task_runner.h"

#include <cstdio>
#include <string>

#include "opencl/memory_pool.h"
#include "opencl/status.h"
#include "pipeline/step_time.h"
#include "pixel/debug_image.h"
#include "runtime/debug_image_switch.h"
#include "tasks/task_table.h"

namespace pixora {
namespace {

HRESULT BringToHost(const SourceInfo& sourceInfo, const PixelBuffer& buffer) {
    CMemoryPool* const pOpenCL = sourceInfo.render.pOpenCL;
    // Without a device the pixels are on the host already, so there is nothing to do.
    return pOpenCL ? OclGuarded("TaskRunner::BringToHost", [&] { pOpenCL->ToHost(buffer.pBuffer); }) : S_OK;
}

// Even for a twin it is the host that draws masks and changes the colour space.
bool NeedsTheHost(const PlannedTask& task, const PixelBuffer& input) {
    // Null for settings that are no mask array; then only the device and the colour space decide.
    const auto* const masked = dynamic_cast<const CBaseMaskSettingArray*>(task.setting.get());
    return !IsTwin(task) || input.eColorSpace != ROMMRGB_SPACE || (masked && !masked->vecMasks.empty());
}

HRESULT Dump(const SourceInfo& sourceInfo, const PixelBuffer& buffer, const std::string& name) {
    CHECK_HR(BringToHost(sourceInfo, buffer));
    DumpDebugImage(buffer, name);
    return S_OK;
}

}  // namespace

bool IsTwin(const PlannedTask& task) {
    // A task without a processor counts as none.
    return task.processor && task.processor->Row().device == TaskDevice::OpenCL;
}

HRESULT TaskRunner::m_fnProcess(std::span<const PlannedTask> tasks, const SourceInfo& sourceInfo,
                                PixelBuffer& input, PixelBuffer& output) const {
    const StepTime time(PERFORMANCE_TASK_5, m_bOpenCL ? "(OCL) Total" : "Total");
    for (size_t i = 0; i < tasks.size(); ++i) {
        if (s_lEnableDebugImage) {
            char number[24];
            std::snprintf(number, sizeof(number), "%03zu_", i);
            const std::wstring name = GetTaskNameW(tasks[i].setting->eTaskID);
            // Dumped before the task runs, so the picture with prefix 002_ is what task 2 is
            // given.
            CHECK_HR(Dump(sourceInfo, input, number + std::string(name.begin(), name.end())));
        }
        const HRESULT hr = RunTask(tasks[i], sourceInfo, input, output);
        if (FAILED(hr)) return hr;
    }
    return s_lEnableDebugImage ? Dump(sourceInfo, output, "result") : S_OK;
}

HRESULT TaskRunner::RunTask(const PlannedTask& task, const SourceInfo& sourceInfo, PixelBuffer& input,
                            PixelBuffer& output) const {
    // Cancellation is noticed here, between tasks; this check does not interrupt one that is
    // running.
    if (sourceInfo.render.IsCancelled()) return E_FAIL;
    const double start = platform::Seconds();
    double engineSeconds = 0;
    const CBaseTaskInfo& setting = *task.setting;
    const CBaseEffectData* pEffectData = m_pool.GetEffectData(setting.eTaskID, setting.eEffectVersion);
    if (sourceInfo.render.pOpenCL && NeedsTheHost(task, input)) {
        // Must come before the setup, which is already given the input.
        CHECK_HR(BringToHost(sourceInfo, input));
        CHECK_HR(BringToHost(sourceInfo, output));
    }
    std::unique_ptr<BaseTaskData> taskData;
    // Fills taskData, which the next call dereferences. It is released when this function returns.
    CHECK_HR(task.processor->SetupTaskData(sourceInfo, input, setting, pEffectData, taskData));
    CHECK_HR(task.processor->DoTask(sourceInfo, setting, *taskData, input, output, &engineSeconds));

    const bool bOutput = setting.eTaskID == TASK_OUTPUT_BUFFER;
    const char* const prefix = IsTwin(task) || (bOutput && sourceInfo.render.pOpenCL) ? "(OCL) " : "";
    RecordStep(bOutput ? PERFORMANCE_PREPARE : PERFORMANCE_TASK_4, engineSeconds, prefix, setting.eTaskID);
    // The total covers the transfer to the host and the setup too, while engineSeconds is what
    // DoTask reported. A failed task has left before and records neither.
    if (!bOutput) RecordStep(PERFORMANCE_TASK_5, platform::Seconds() - start, prefix, setting.eTaskID);
    return S_OK;
}

HRESULT TaskRunner::RunWithoutPixels(std::span<const PlannedTask> tasks, const SourceInfo& sourceInfo) const {
    const HostRows& source = sourceInfo.picture;
    // Carries only the size, stride and colour space. The host's stride is in bytes and this one
    // in 16-bit samples, so 800 becomes 400.
    PixelBuffer buffer{.nWidth = source.nWidth,
                       .nHeight = source.nHeight,
                       .nStride = source.nStride / 2,
                       .eColorSpace = source.eColorSpace};
    for (const PlannedTask& task : tasks) CHECK_HR(RunTask(task, sourceInfo, buffer, buffer));
    return S_OK;
}

}  // namespace pixora
