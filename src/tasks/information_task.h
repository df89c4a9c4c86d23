#pragma once

#include <memory>

#include "tasks/effect_data_pool.h"
#include "tasks/effect_task.h"

namespace pixora {

// Measures the information image, a small copy of the picture that all its buffers share, in one block. The
// task whose row links this one finds the record with Information<Record>().
//
// It runs again only when its setting, its revision, the working space or an edit in front of it has changed.
// Of the kind kFrontTask it reads no pixels and sees only their size and scale.
template <class Engine, class Setting, class Record, class TaskData = BaseTaskData>
class InformationTask : public EffectTask<Engine, Setting, void, TaskData> {
    using Base = EffectTask<Engine, Setting, void, TaskData>;

public:
    explicit InformationTask(const TaskKind& kind = kInformationTask) : Base(kind) {}

    bool IsInPlace() const final { return true; }

protected:
    using typename Base::Call;

    // Fills a fresh record, which counts only if this succeeds.
    virtual HRESULT Measure(const Call& call, Record& record) const = 0;

    // A record that comes out as it was keeps its revision, and with it all that was made from it.
    virtual bool IsSameRecord(const Record& /*then*/, const Record& /*now*/) const { return false; }

private:
    HRESULT Process(const Call& call) const final {
        auto record = std::make_unique<Record>();
        CHECK_HR(Measure(call, *record));
        auto& pool = this->services().picture.template Get<CEffectDataContainer>();
        const CBaseEffectData* known = pool.GetRecord(call.setting.eTaskID, call.setting.eEffectVersion).data;
        if (!known || !IsSameRecord(static_cast<const Record&>(*known), *record))
            pool.SetRecord(call.setting, std::move(record));
        return S_OK;
    }
};

}  // namespace pixora
