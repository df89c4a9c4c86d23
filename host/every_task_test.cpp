// A render passes over a task that has no row, without a word. So no task that a host can push may lack one.
#include <set>

#include "com/task_translation.h"
#include "example_testing.h"
#include "pipeline/all_tasks.h"

namespace pixora::host {
namespace {

// Some edits make all their tasks only when they have an effect.
TrTaskInfo RecordWithEffect() {
    TrTaskInfo record;
    record.toneSetting.nFillLight = 50;
    record.hdrSetting.nHdrParam1 = 50;
    record.meshWarpSetting.nCount = 1;
    record.liquifySetting.nWarpMaskID = 1;
    record.skinToneSetting.fRange = record.skinToneSetting.fAmount = 50;
    record.colorSplashSetting.bEnable = record.colorSplashMaskSetting.bEnable = 1;
    return record;
}

// All that the identifier makes in that version, for photos and for films.
TaskList TasksOf(int32_t id, int32_t version) {
    TrTaskInfo record = RecordWithEffect();
    record.eTaskID = static_cast<TaskID>(id);
    record.eEffectVersion = version;
    TaskList all;
    for (const ProcessMode mode : {PROCESS_NORMAL, PROCESS_VIDEO}) {
        TaskList tasks, infoTasks;
        const HRESULT hr = TranslateTask(record, mode, tasks, infoTasks);
        EXPECT_EQ(tasks.empty() ? S_FALSE : S_OK, hr) << "identifier " << id;
        all.insert(all.end(), tasks.begin(), tasks.end());
        all.insert(all.end(), infoTasks.begin(), infoTasks.end());
    }
    return all;
}

std::set<TaskID> TasksOfExamples() {
    std::set<TaskID> used;
    for (const Example& example : AllExamples()) {
        const Pictures pictures(example.sample);
        Desk desk(pictures, Variants().front());
        std::set<int32_t> versions(example.looks.begin(), example.looks.end());
        versions.insert({example.firstVersion, EFFECT_VERSION_LATEST});
        for (const int32_t version : versions) {
            desk[kHalf].Clear();
            desk[kHalf].Apply(example.tool, {.version = version});
            for (const auto& task : desk.Tasks(kHalf)) used.insert(task->eTaskID);
            used.insert(desk[kHalf].task.eTaskID);  // the editor holds a face's task back until it renders
        }
    }
    return used;
}

bool CanRun(const CBaseTaskInfo& task) {
    TaskID id = task.eTaskID;
    if (id == TASK_VIGNETTE_MASK || id == TASK_LENS_CORRECT_INFO) return true;  // their main tasks do it all
    if (id == TASK_HSL_TAT_MAP || id == TASK_TONE_CURVE_TAT_MAP) id = TASK_CACHE_BUFFER;
    return AllTasks().Find(id, task.eEffectVersion);
}

bool IsEdit(TaskID id) {
    if (id == TASK_GENERATE_WARP) return false;  // an information task in spite of its number
    const int32_t kind = id & 15;
    return kind == 1 || kind == 2 || kind == 8;
}

TEST(EveryTask, HasARowAndEveryEditAnExample) {
    std::set<TaskID> withoutRow, withoutExample;
    const std::set<TaskID> used = TasksOfExamples();
    for (const int32_t first : {0, 0x100000}) {
        for (int32_t id = first; id < first + 1024; ++id) {
            for (int32_t version = EFFECT_VERSION_3; version <= EFFECT_VERSION_LATEST; ++version) {
                for (const auto& task : TasksOf(id, version)) {
                    const TaskID made = task->eTaskID;
                    if (!CanRun(*task)) withoutRow.insert(made);
                    if (IsEdit(made) && !used.contains(made)) withoutExample.insert(made);
                }
            }
        }
    }
    EXPECT_EQ(std::set<TaskID>(), withoutRow);
    EXPECT_EQ(std::set<TaskID>(), withoutExample);
}

}  // namespace
}  // namespace pixora::host
