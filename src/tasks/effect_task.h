#pragma once

#include <memory>
#include <type_traits>

#include "tasks/task_processor.h"

namespace pixora {

// A task with the classes it works with: its engine, its setting and, where it makes some, its effect data
// and its own task data. A member says which engine function it calls:
//
//   struct CSetTone final : EffectTask<CToneControl, CToneSetting, CToneData> {
//       HRESULT Process(const Call& call) const override { return engine().SetTone(call.in, call.out,
//       *call.data); }
//   };
//
// Effect data comes from the engine's GenerateEffectData(setting, data); a task that needs more for it
// overrides Generate.
template <class Engine, class Setting, class Data = void, class TaskData = BaseTaskData>
class EffectTask : public CBaseTaskProcessor {
public:
    explicit EffectTask(const TaskKind& kind = kGlobalTask) : CBaseTaskProcessor(kind) {}

    bool IsInPlace() const override { return engine().IsInPlace(); }
    bool IsNoEffect(const CBaseTaskInfo& task) const final { return HasNoEffect(Cast(task)); }
    bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const override {
        return a.IsEqual(&b);
    }
    int32_t m_fnGetOverlapSize(const SourceInfo& sourceInfo, const CBaseTaskInfo& task) const final {
        return OverlapSize(sourceInfo, Cast(task));
    }

    HRESULT m_fnCreateEffectData(const CBaseTaskInfo& task, const SourceInfo& sourceInfo,
                                 const CBaseEffectData* linked,
                                 std::unique_ptr<CBaseEffectData>& effectData) const final {
        if constexpr (std::is_void_v<Data>) {
            return E_NOTIMPL;
        } else {
            if (!effectData) effectData = std::make_unique<Data>();
            return Generate({Cast(task), sourceInfo, linked}, static_cast<Data&>(*effectData));
        }
    }

protected:
    struct Call {
        const SourceInfo& source;
        const Setting& setting;
        const Data* data;  // never null in a task that has effect data
        TaskData& taskData;
        const PixelBuffer& in;
        PixelBuffer& out;  // may be the same buffer as `in`
    };
    struct GenerateCall {
        const Setting& setting;
        const SourceInfo& source;
        const CBaseEffectData* linked;
    };

    virtual HRESULT Process(const Call& call) const = 0;

    virtual HRESULT Generate(const GenerateCall& call,
                             std::conditional_t<std::is_void_v<Data>, int, Data>& data) const {
        if constexpr (requires { engine().GenerateEffectData(call.setting, data); }) {
            return engine().GenerateEffectData(call.setting, data);
        } else {
            return E_NOTIMPL;
        }
    }
    virtual bool HasNoEffect(const Setting& setting) const { return setting.IsNoEffect(); }
    virtual int32_t OverlapSize(const SourceInfo&, const Setting&) const { return 0; }

    const Engine& engine() const { return static_cast<const Engine&>(*m_pEngine); }
    static const Setting& Cast(const CBaseTaskInfo& task) { return static_cast<const Setting&>(task); }

private:
    HRESULT m_fnProcessTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task, BaseTaskData& taskData,
                            const PixelBuffer& input, PixelBuffer& output) const final {
        if constexpr (!std::is_void_v<Data>) CHECK_PTR(taskData.pEffectData);
        return Process({sourceInfo, Cast(task), static_cast<const Data*>(taskData.pEffectData),
                        static_cast<TaskData&>(taskData), input, output});
    }
};

}  // namespace pixora
