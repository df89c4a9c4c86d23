// Tasks that work through masks. Before a block runs, the masks that its setting names are drawn for it.
#pragma once

#include <algorithm>
#include <vector>

#include "tasks/effect_task.h"
#include "tasks/mask_data.h"

namespace pixora {

struct MaskTaskData : BaseTaskData {
    std::vector<MaskView> masks;  // those of the setting, in its order, each of the size of the task's input
};

// How a render knows the tasks for which it keeps slots. A pixel of their result depends on the masks only as
// far around it as their overlap reaches.
class ReadsMasks {
public:
    virtual Revision GetRevisionBesideMasks(const SourceInfo& source, const CBaseTaskInfo& task) const = 0;

protected:
    ~ReadsMasks() = default;
};

// Task data of its own derives from MaskTaskData; the masks are in it when Prepare is called.
template <class Engine, class Setting, class Data = void, class TaskData = MaskTaskData>
class MaskedEffectTask : public EffectTask<Engine, Setting, Data, TaskData>, public ReadsMasks {
    using Base = EffectTask<Engine, Setting, Data, TaskData>;

public:
    bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const override {
        return MasksOf(a) == MasksOf(b) && a.IsEqual(&b);
    }

    Revision GetRevisionBesideMasks(const SourceInfo& source, const CBaseTaskInfo& task) const final {
        return std::max(this->LinkedRecord(task).nRevision, this->KeptRevision(source, this->Cast(task)));
    }

private:
    MaskData& masks() const { return this->services().buffer.template Get<MaskData>(); }

    Revision FamilyRevision(const SourceInfo&, const Setting& setting) const final {
        return masks().GetRevision(setting);
    }

    HRESULT PrepareFamily(const typename Base::PrepareCall& call) const final {
        return masks().PrepareMasks(call.source, call.setting, call.in, call.taskData.masks);
    }
};

}  // namespace pixora
