#pragma once

#include "tasks/effect_task.h"
#include "tasks/setting.h"

namespace pixora {

// One call's question. It stands only in the list of that call, which owns the answer.
template <class Answer>
struct CDetectionSetting final : Setting<CDetectionSetting<Answer>, CBaseTaskInfo, nullptr, TASK_NONE> {
    Answer* pAnswer;

    CDetectionSetting(TaskID task, int32_t nVersion, Answer& answer) : pAnswer(&answer) {
        this->eTaskID = task;
        this->eEffectVersion = nVersion;
    }
};

// Looks at the rendered region, as one block and behind all other tasks, and fills a record of the host's
// kind.
template <class Engine, class Answer>
class CDetectTaskProcessor : public EffectTask<Engine, CDetectionSetting<Answer>> {
    using Base = EffectTask<Engine, CDetectionSetting<Answer>>;

public:
    explicit CDetectTaskProcessor(const TaskKind& kind = kInformationTask) : Base(kind) {}

    bool IsInPlace() const final { return true; }
    bool IsSameSetting(const CBaseTaskInfo&, const CBaseTaskInfo&) const final { return false; }

protected:
    using typename Base::Call;

    // Positions in the answer are the picture's, not the region's.
    virtual HRESULT Detect(const Call& call, Answer& answer) const = 0;

private:
    HRESULT Process(const Call& call) const final { return Detect(call, *call.setting.pAnswer); }
};

}  // namespace pixora
