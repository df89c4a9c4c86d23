#pragma once

#include <cstdint>
#include <memory>
#include <utility>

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

struct TaskRow;

// What an information task has measured.
struct InformationRecord {
    const CBaseEffectData* data = nullptr;
    Revision nRevision = 0;
};

// When in a render a task runs. Outside the blocks it runs once and gets a buffer without samples. The caches
// pass over such tasks: what they prepare reaches the blocks as a kept object with a revision.
enum class TaskStage {
    Front,      // prepares libraries and patches
    LateFront,  // gathers information, behind those
    Block,
    Tail,  // when the blocks are done
};

// How a kind of task treats the buffers it is given, and when it runs.
struct TaskKind {
    bool bConvertInput = false;  // brings the input into the task's colour space before the task data is made
    bool bOnlyLooks = false;     // changes no pixel, so the data caches behind it hold with and without it
    bool bUnedited = false;      // an information task that measures the picture without any edit
    bool bWholeRegion = false;   // a part of its region, made alone, may come out otherwise
    bool bMovesPixels = false;   // even where GetSourceROI seems to say that it does not
    TaskStage eStage = TaskStage::Block;
};
inline constexpr TaskKind kGlobalTask{.bConvertInput = true};
// Reads pixels and hands something out.
inline constexpr TaskKind kInformationTask{.bConvertInput = true, .bOnlyLooks = true};
inline constexpr TaskKind kFrontTask{.eStage = TaskStage::Front};
inline constexpr TaskKind kLateFrontTask{.eStage = TaskStage::LateFront};
inline constexpr TaskKind kTailTask{.eStage = TaskStage::Tail};

// Runs one kind of task for an image: SetupTaskData, DoTask, and the task data goes. It is made once for an
// image and serves all its blocks at the same time, so it keeps nothing of a call.
class CBaseTaskProcessor {
public:
    using EngineType = void;

    explicit CBaseTaskProcessor(const TaskKind& kind) : m_kind(kind) {}
    virtual ~CBaseTaskProcessor() = default;
    CBaseTaskProcessor(const CBaseTaskProcessor&) = delete;
    CBaseTaskProcessor& operator=(const CBaseTaskProcessor&) = delete;

    void Connect(const TaskRow& row, std::shared_ptr<const CBaseEffect> engine, ImageServices& services) {
        m_pRow = &row;
        m_pEngine = std::move(engine);
        m_pServices = &services;
    }

    const TaskRow& Row() const { return *m_pRow; }
    const TaskKind& Kind() const { return m_kind; }

    // ---- Planning ----

    virtual bool IsInPlace() const { return false; }
    virtual bool IsNoEffect(const CBaseTaskInfo& task) const { return task.IsNoEffect(); }

    // Whether the task makes the same of a picture with both settings, so that caches may keep what it made.
    virtual bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const { return a.IsEqual(&b); }

    // The newest revision of all that the task reads beside its setting and its input.
    Revision GetRevision(const SourceInfo& sourceInfo, const CBaseTaskInfo& task) const;

    // That of the information task which the row links. It is there before a render asks anything else.
    InformationRecord LinkedRecord(const CBaseTaskInfo& task) const;

    // Of a task in place: the pixels around a region that it reads to write the region.
    virtual int32_t GetOverlapSize(const SourceInfo&, const CBaseTaskInfo&) const { return 0; }

    // Of any other task: the part of the input that a part of the output is made from.
    virtual MVRECT GetSourceROI(const SourceInfo&, const CBaseTaskInfo&, const MVRECT& rectOutput) const {
        return rectOutput;
    }

    virtual ColorSpace GetWorkColorSpace() const;

    // Whether SetupTaskData writes into an input of this colour space.
    bool ConvertsInput(ColorSpace eColorSpace) const {
        return m_kind.bConvertInput && eColorSpace != GetWorkColorSpace();
    }

    // False for data of another class, as another row of the same task may have made it.
    virtual bool CanUse(const CBaseEffectData&) const { return true; }

    // Makes the task's effect data, or fills it again if there is some. E_NOTIMPL: the task has none.
    virtual HRESULT CreateEffectData(const CBaseTaskInfo&, const SourceInfo&,
                                     const CBaseEffectData* /*linked*/,
                                     std::unique_ptr<CBaseEffectData>&) const {
        return E_NOTIMPL;
    }

    // ---- Running ----

    // Prepares the task for a block.
    HRESULT SetupTaskData(const SourceInfo& sourceInfo, PixelBuffer& pixelBufferIn, const CBaseTaskInfo& task,
                          const CBaseEffectData* pEffectData, std::unique_ptr<BaseTaskData>& taskData) const;

    // Runs the task. Input and output may be the same buffer if the task works in place. `pdSeconds` receives
    // the time of the engine alone.
    HRESULT DoTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task, BaseTaskData& taskData,
                   const PixelBuffer& pixelBufferIn, PixelBuffer& pixelBufferOut,
                   double* pdSeconds = nullptr) const;

protected:
    virtual Revision GetKeptRevision(const SourceInfo&, const CBaseTaskInfo&) const { return 0; }

    virtual HRESULT PrepareTask(const SourceInfo&, const CBaseTaskInfo&, const PixelBuffer& /*input*/,
                                const CBaseEffectData*, std::unique_ptr<BaseTaskData>& taskData) const {
        taskData = std::make_unique<BaseTaskData>();
        return S_OK;
    }

    virtual HRESULT ProcessTask(const SourceInfo&, const CBaseTaskInfo&, BaseTaskData&,
                                const PixelBuffer& input, PixelBuffer& output) const = 0;

    ImageServices& services() const { return *m_pServices; }

    std::shared_ptr<const CBaseEffect> m_pEngine;

private:
    const TaskKind m_kind;
    const TaskRow* m_pRow = nullptr;
    ImageServices* m_pServices = nullptr;
};

}  // namespace pixora
