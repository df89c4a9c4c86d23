#pragma once

#include <algorithm>
#include <concepts>
#include <memory>
#include <type_traits>
#include <typeinfo>

#include "tasks/task_processor.h"

namespace pixora {

// A task with the classes it works with: its engine (CBaseEffect if it needs none), its setting and, where it
// makes some, its effect data and its own task data. A member says which engine function it calls:
//
//   struct CSetTone final : EffectTask<CToneControl, CToneSetting, CToneData> {
//       HRESULT Process(const Call& call) const override {
//           return engine().SetTone(call.in, call.out, *call.data);
//       }
//   };
//
// A task with a data cache names it: `using Cache = CKeyedDataCache<Entry>;`.
template <class Engine, class Setting, class Data = void, class TaskData = BaseTaskData>
class EffectTask : public CBaseTaskProcessor {
    static_assert(std::is_void_v<Data> || std::derived_from<Setting, CBaseEffectSetting>,
                  "effect data is made only for a CBaseEffectSetting");

public:
    using EngineType = Engine;
    using SettingType = Setting;

    explicit EffectTask(const TaskKind& kind = kGlobalTask) : CBaseTaskProcessor(kind) {}

    bool IsInPlace() const override { return engine().IsInPlace(); }
    bool IsNoEffect(const CBaseTaskInfo& task) const final { return HasNoEffect(Cast(task)); }
    int32_t GetOverlapSize(const SourceInfo& sourceInfo, const CBaseTaskInfo& task) const final {
        return OverlapSize(sourceInfo, Cast(task));
    }

    bool CanUse(const CBaseEffectData& data) const final { return typeid(data) == typeid(Data); }
    HRESULT CreateEffectData(const CBaseTaskInfo& task, const SourceInfo& sourceInfo,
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
    struct GenerateCall {
        const Setting& setting;
        const SourceInfo& source;
        const CBaseEffectData* linked;  // as Information()
    };
    struct PrepareCall {
        const SourceInfo& source;
        const Setting& setting;
        const Data* data;  // never null in a task that has effect data
        TaskData& taskData;
        const PixelBuffer& in;
    };
    struct Call : PrepareCall {
        PixelBuffer& out;  // may be the same buffer as `in`
    };

    // ---- What a task overrides, in the order of a render ----

    virtual bool HasNoEffect(const Setting& setting) const { return setting.IsNoEffect(); }

    // Pixels around its own that it reads. A task that is not in place overrides GetSourceROI instead.
    virtual int32_t OverlapSize(const SourceInfo&, const Setting&) const { return 0; }

    // The newest revision of the kept objects that it reads. Linked information counts by itself.
    virtual Revision KeptRevision(const SourceInfo&, const Setting&) const { return 0; }

    // Makes the effect data, once for each change of the setting.
    virtual HRESULT Generate(const GenerateCall& call,
                             std::conditional_t<std::is_void_v<Data>, int, Data>& data) const {
        if constexpr (requires { engine().GenerateEffectData(call.setting, data); }) {
            return engine().GenerateEffectData(call.setting, data);
        } else {
            return E_NOTIMPL;
        }
    }

    // Fills the task data of a block, perhaps from a cache.
    virtual HRESULT Prepare(const PrepareCall&) const { return S_OK; }

    virtual HRESULT Process(const Call& call) const = 0;

    // ---- What it may use ----

    const Engine& engine() const { return static_cast<const Engine&>(*m_pEngine); }
    static const Setting& Cast(const CBaseTaskInfo& task) { return static_cast<const Setting&>(task); }

    // What the information task that its row links has measured; null if that failed.
    template <class Record>
    const Record* Information(const Setting& setting) const {
        return static_cast<const Record*>(LinkedRecord(setting).data);
    }

    // For a family of tasks: what all its members need before their own Prepare, and what that depends on.
    virtual HRESULT PrepareFamily(const PrepareCall&) const { return S_OK; }
    virtual Revision FamilyRevision(const SourceInfo&, const Setting&) const { return 0; }

private:
    Revision GetKeptRevision(const SourceInfo& sourceInfo, const CBaseTaskInfo& task) const final {
        return std::max(FamilyRevision(sourceInfo, Cast(task)), KeptRevision(sourceInfo, Cast(task)));
    }

    HRESULT PrepareTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task, const PixelBuffer& input,
                        const CBaseEffectData* pEffectData,
                        std::unique_ptr<BaseTaskData>& taskData) const final {
        if constexpr (!std::is_void_v<Data>) CHECK_PTR(pEffectData);
        auto own = std::make_unique<TaskData>();
        const PrepareCall call{sourceInfo, Cast(task), static_cast<const Data*>(pEffectData), *own, input};
        CHECK_HR(PrepareFamily(call));
        CHECK_HR(Prepare(call));
        taskData = std::move(own);
        return S_OK;
    }

    HRESULT ProcessTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task, BaseTaskData& taskData,
                        const PixelBuffer& input, PixelBuffer& output) const final {
        return Process({{sourceInfo, Cast(task), static_cast<const Data*>(taskData.pEffectData),
                         static_cast<TaskData&>(taskData), input},
                        output});
    }
};

}  // namespace pixora
