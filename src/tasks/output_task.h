#pragma once

#include "pixel/host_rows.h"
#include "tasks/buffer_settings.h"
#include "tasks/task_table.h"

namespace pixora {

// The memory that an output setting describes. Without samples there is none.
HostRows OutputRows(const COutputBufferSetting& setting);

// Stores the rendered picture in the colour space and pixel format that the host wants. The picture itself
// stays as it is.
class CGetOutputBuffer final : public CBaseTaskProcessor {
public:
    using SettingType = COutputBufferSetting;

    CGetOutputBuffer() : CBaseTaskProcessor(TaskKind{}) {}

    bool IsInPlace() const override { return true; }

    // Where a picture goes does not change it.
    bool IsSameSetting(const CBaseTaskInfo&, const CBaseTaskInfo&) const override { return true; }

private:
    HRESULT ProcessTask(const SourceInfo&, const CBaseTaskInfo& task, BaseTaskData&, const PixelBuffer& input,
                        PixelBuffer&) const override;
};

inline constexpr TaskRow kOutputTasks[] = {
    MakeTaskRow<CGetOutputBuffer>(TASK_OUTPUT_BUFFER, EFFECT_VERSION_3)};

}  // namespace pixora
