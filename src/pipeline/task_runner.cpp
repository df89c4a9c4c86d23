#include "pipeline/task_runner.h"

#include <cstdio>
#include <string>

#include "pipeline/step_time.h"
#include "pixel/debug_image.h"
#include "runtime/debug_image_switch.h"

namespace pixora {

HRESULT TaskRunner::m_fnProcess(std::span<const PlannedTask> tasks, const SourceInfo& sourceInfo,
                                PixelBuffer& input, PixelBuffer& output) const {
    const StepTime time(PERFORMANCE_TASK_5, "Total");
    for (size_t i = 0; i < tasks.size(); ++i) {
        if (s_lEnableDebugImage) {
            char number[24];
            std::snprintf(number, sizeof(number), "%03zu_", i);
            const std::wstring name = GetTaskNameW(tasks[i].setting->eTaskID);
            DumpDebugImage(input, number + std::string(name.begin(), name.end()));
        }
        const HRESULT hr = RunTask(tasks[i], sourceInfo, input, output);
        if (FAILED(hr)) return hr;
    }
    if (s_lEnableDebugImage) DumpDebugImage(output, "result");
    return S_OK;
}

HRESULT TaskRunner::RunTask(const PlannedTask& task, const SourceInfo& sourceInfo, PixelBuffer& input,
                            PixelBuffer& output) const {
    if (sourceInfo.render.IsCancelled()) return E_FAIL;
    const double start = platform::Seconds();
    double engineSeconds = 0;
    const CBaseTaskInfo& setting = *task.setting;
    const CBaseEffectData* pEffectData = m_pool.GetEffectData(setting.eTaskID, setting.eEffectVersion);
    std::unique_ptr<BaseTaskData> taskData;
    CHECK_HR(task.processor->SetupTaskData(sourceInfo, input, {}, setting, pEffectData, taskData));
    CHECK_HR(task.processor->DoTask(sourceInfo, {}, setting, *taskData, input, output, &engineSeconds));

    const bool bOutput = setting.eTaskID == TASK_OUTPUT_BUFFER;
    RecordStep(bOutput ? PERFORMANCE_PREPARE : PERFORMANCE_TASK_4, engineSeconds, "", setting.eTaskID);
    if (!bOutput) RecordStep(PERFORMANCE_TASK_5, platform::Seconds() - start, "", setting.eTaskID);
    return S_OK;
}

HRESULT TaskRunner::RunWithoutPixels(std::span<const PlannedTask> tasks, const SourceInfo& sourceInfo) const {
    const HostRows& source = sourceInfo.source;
    PixelBuffer buffer{.nWidth = source.nWidth,
                       .nHeight = source.nHeight,
                       .nStride = source.nStride / 2,
                       .eColorSpace = source.eColorSpace};
    for (const PlannedTask& task : tasks) CHECK_HR(RunTask(task, sourceInfo, buffer, buffer));
    return S_OK;
}

}  // namespace pixora
