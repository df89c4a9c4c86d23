/*
 * Lets a test run one task without the rest of a render. TaskWith builds the setting; TaskRig
 * finds its processor, brings the effect data up to date, sets up the task data and processes the
 * buffer. Pool, engines and processors live as long as the rig, so a second Run meets what the
 * first one left.
 */
#pragma once

#include <memory>

#include "pixel/buffer_control.h"
#include "tasks/effect_data_pool.h"
#include "tasks/task_table.h"

namespace pixora::testing {

// A setting with all its parameters, in their order.
template <class Setting>
std::shared_ptr<CBaseTaskInfo> TaskWith(TaskID id, int32_t version, auto... values) {
    const auto setting = std::make_shared<Setting>();
    // Parameters gives a tuple of references, so the assignment writes into the setting. There
    // must be exactly one value for each parameter.
    Setting::Parameters(*setting) = std::tuple(values...);
    setting->eTaskID = id;
    setting->eEffectVersion = version;
    return setting;
}

// Runs the tasks of an effect as a render would, on a buffer that is the only block.
class TaskRig {
public:
    // The table keeps only a span, so the array of rows must outlive the rig.
    explicit TaskRig(TaskRows rows) : m_table({rows}) {}
    explicit TaskRig(const TaskTable& table, TwinRows twins = TwinRows::None) : m_table(table) {
        m_factory.UseTwins(twins);
    }

    Kept picture;
    ImageServices services{picture};

    const CBaseTaskProcessor& Processor(const CBaseTaskInfo& setting) {
        // The table must have a row that fits the setting, as the pointer is not tested for null.
        return *m_factory.GetTaskProcesor(setting);
    }

    // S_FALSE for a setting without effect.
    HRESULT Run(const CBaseTaskInfo& setting, const SourceInfo& source, PixelBuffer& in, PixelBuffer& out) {
        const CBaseTaskProcessor& processor = Processor(setting);
        if (processor.IsNoEffect(setting)) return S_FALSE;
        auto& pool = picture.Get<CEffectDataContainer>();
        if (pool.UpdateSetting(setting, processor, source)) {
            const HRESULT hr = pool.Generate(setting.DeepCopy(), processor, source);
            // E_NOTIMPL does not end the run: it goes on with whatever data the pool then has.
            if (FAILED(hr) && hr != E_NOTIMPL) return hr;
        }
        const CBaseEffectData* pEffectData = pool.GetEffectData(setting.eTaskID, setting.eEffectVersion);
        std::unique_ptr<BaseTaskData> taskData;
        CHECK_HR(processor.SetupTaskData(source, in, setting, pEffectData, taskData));
        return processor.DoTask(source, setting, *taskData, in, out);
    }

    // In place, on a buffer that is the whole picture.
    HRESULT Run(const CBaseTaskInfo& setting, PixelBuffer buffer) {
        return Run(setting, SourceOf(buffer), buffer, buffer);
    }

    static SourceInfo SourceOf(const PixelBuffer& buffer) {
        SourceInfo source{
            .picture = AsHostPicture(buffer), .nMasterWidth = buffer.nWidth, .nMasterHeight = buffer.nHeight};
        // With every rectangle equal to the buffer's, the block is the whole picture and nothing
        // is cropped or offset.
        source.render.rectFront = source.rectInput = source.rectOutput = source.rectBlock = buffer.Rect();
        return source;
    }

private:
    // The factory holds references to the table, the engines and the services, so it is declared
    // last and destroyed first.
    const TaskTable m_table;
    CEffectHandler m_engines;
    CTaskProcessorFactory m_factory{m_table, m_engines, services};
};

}  // namespace pixora::testing
