#pragma once

#include <cstdint>
#include <memory>

#include "pixel/pixel_buffer.h"
#include "pixora/result.h"
#include "runtime/check.h"
#include "tasks/base_setting.h"
#include "tasks/effect.h"
#include "tasks/image_services.h"
#include "tasks/source_info.h"

namespace pixora {

// What one task needs for one block. Buffers that a cache keeps are only looked at here.
struct BaseTaskData {
    virtual ~BaseTaskData() = default;

    const CBaseEffectData* pEffectData = nullptr;
};

// Effect data as the image's pool has it for a task.
struct PooledData {
    const CBaseEffectData* own = nullptr;
    const CBaseEffectData* linked = nullptr;  // that of the information task which the task builds on
};

// How a kind of task treats the rectangle and the buffers it is given.
struct TaskKind {
    bool bConvertInput;    // brings the input into the task's colour space before the task data is made
    bool bMoveSetting;     // expresses the setting in the coordinates of the rectangle
    bool bPartialOutput;   // writes only the rectangle of the output
    bool bConvertAtStart;  // brings the input into the task's colour space when the task runs
};
inline constexpr TaskKind kGlobalTask{true, false, true, false};   // an effect on all pixels
inline constexpr TaskKind kLocalTask{true, true, true, false};     // a tool with a place in the picture
inline constexpr TaskKind kAnalyzeTask{false, true, false, true};  // reads pixels and hands something out

// Runs one kind of task for an image: SetupTaskData, DoTask, and the task data goes. It is made once for an
// image and serves all its blocks at the same time, so it keeps nothing of a call.
class CBaseTaskProcessor {
public:
    explicit CBaseTaskProcessor(const TaskKind& kind) : m_kind(kind) {}
    virtual ~CBaseTaskProcessor() = default;
    CBaseTaskProcessor(const CBaseTaskProcessor&) = delete;
    CBaseTaskProcessor& operator=(const CBaseTaskProcessor&) = delete;

    void Connect(const CBaseEffect* engine, ImageServices* services) {
        m_pEngine = engine;
        m_pServices = services;
    }

    // ---- Planning ----

    virtual bool IsInPlace() const { return false; }
    virtual bool IsNoEffect(const CBaseTaskInfo& task) const { return task.IsNoEffect(); }

    // Whether the task makes the same of a picture with both settings, so that caches may keep what it made.
    virtual bool IsSameSetting(const CBaseTaskInfo&, const CBaseTaskInfo&) const { return false; }

    // Pixels around a region that the task reads to write the region.
    virtual int32_t m_fnGetOverlapSize(const SourceInfo&, const CBaseTaskInfo&) const { return 0; }

    // The part of the input that a part of the output is made from; for tasks that move pixels.
    virtual MVRECT GetSourceROI(const SourceInfo&, const CBaseTaskInfo&, const MVRECT& rectOutput) const {
        return rectOutput;
    }

    virtual ColorSpace GetWorkColorSpace() const;

    // Makes the task's effect data, or fills it again if there is some. E_NOTIMPL: the task has none.
    virtual HRESULT m_fnCreateEffectData(const CBaseTaskInfo&, const SourceInfo&,
                                         const CBaseEffectData* /*linked*/,
                                         std::unique_ptr<CBaseEffectData>&) const {
        return E_NOTIMPL;
    }

    // ---- Running ----

    // Prepares the task for a block. An empty rectangle stands for the whole buffer here and in DoTask.
    HRESULT SetupTaskData(const SourceInfo& sourceInfo, PixelBuffer& pixelBufferIn, const MVRECT& rect,
                          const CBaseTaskInfo& task, const PooledData& pooled,
                          std::unique_ptr<BaseTaskData>& taskData) const;

    // Runs the task. Input and output may be the same buffer if the task works in place. `pdSeconds` receives
    // the time of the engine alone.
    HRESULT DoTask(const SourceInfo& sourceInfo, const MVRECT& rect, const CBaseTaskInfo& task,
                   BaseTaskData& taskData, PixelBuffer& pixelBufferIn, PixelBuffer& pixelBufferOut,
                   double* pdSeconds = nullptr) const;

protected:
    virtual HRESULT m_fnPrepareTask(const SourceInfo&, const CBaseTaskInfo&, const PixelBuffer& /*input*/,
                                    const PooledData&, std::unique_ptr<BaseTaskData>& taskData) const {
        taskData = std::make_unique<BaseTaskData>();
        return S_OK;
    }

    // Task data for a part of the block; null: that of the block serves.
    virtual std::unique_ptr<BaseTaskData> PrepareROITaskData(const MVRECT&, const BaseTaskData&) const {
        return {};
    }

    // The setting in the coordinates of a rectangle; null: it has no position.
    virtual std::shared_ptr<CBaseTaskInfo> GetROITaskInfo(const MVRECT&, const CBaseTaskInfo&) const {
        return {};
    }

    virtual HRESULT m_fnProcessTask(const SourceInfo&, const CBaseTaskInfo&, BaseTaskData&,
                                    const PixelBuffer& input, PixelBuffer& output) const = 0;

    const CBaseEffect* m_pEngine = nullptr;
    ImageServices* m_pServices = nullptr;

private:
    const TaskKind m_kind;
};

}  // namespace pixora
