// What a new task may lack without a word from the compiler: a render passes over a task that has no row, and
// runs one that has no place in the order before all others.
#include <set>
#include <string>

#include "com/task_translation.h"
#include "example_testing.h"
#include "pipeline/all_tasks.h"
#include "runtime/task_names.h"
#include "tasks/task_manager.h"
#include "tasks/task_role.h"

namespace pixora::host {
namespace {

// Some edits make all their tasks only when they have an effect.
TrTaskInfo RecordWithEffect() {
    // One record serves for every identifier, since TasksOf changes only the identifier and the
    // version.
    TrTaskInfo record;
    record.toneSetting.nFillLight = 50;
    record.hdrSetting.nHdrParam1 = 50;
    record.meshWarpSetting.nCount = 1;
    record.liquifySetting.nWarpMaskID = 1;
    record.skinToneSetting.fRange = record.skinToneSetting.fAmount = 50;
    record.colorSplashSetting.bEnable = record.colorSplashMaskSetting.bEnable = 1;
    return record;
}

// All that the identifier makes in that version, of a photo or a film.
TaskList TasksOf(int32_t id, int32_t version, ProcessMode mode) {
    TrTaskInfo record = RecordWithEffect();
    record.eTaskID = static_cast<TaskID>(id);
    record.eEffectVersion = version;
    TaskList tasks, infoTasks;
    const HRESULT hr = TranslateTask(record, mode, tasks, infoTasks);
    // Compared before the information tasks are joined: an identifier that makes only those must
    // still answer S_FALSE. EXPECT lets the walk go on after a mismatch.
    EXPECT_EQ(tasks.empty() ? S_FALSE : S_OK, hr) << "identifier " << id;
    tasks.insert(tasks.end(), infoTasks.begin(), infoTasks.end());
    return tasks;
}

std::set<TaskID> TasksOfExamples() {
    std::set<TaskID> used;
    for (const Example& example : AllExamples()) {
        const Pictures pictures(example.sample);
        Desk desk(pictures, Variants().front());
        std::set<int32_t> versions(example.looks.begin(), example.looks.end());
        // The set drops versions named twice, so each look is applied once, along with the first
        // and the latest version.
        versions.insert({example.firstVersion, EFFECT_VERSION_LATEST});
        for (const int32_t version : versions) {
            // Without this, tasks of the version before would still be on the desk and count for
            // this one.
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
    // These two maps have no row of their own to be found by; the row of the cache buffer stands
    // for them.
    if (id == TASK_HSL_TAT_MAP || id == TASK_TONE_CURVE_TAT_MAP) id = TASK_CACHE_BUFFER;
    return AllTasks().Find(id, task.eEffectVersion);
}

// Tells which tasks need an example; those with another role, such as masks, are not asked for
// one.
bool IsEdit(TaskID id) {
    if (id == TASK_GENERATE_WARP) return false;  // an information task in spite of its number
    const TaskRole role = RoleOf(id);
    return role == TaskRole::Adjustment || role == TaskRole::Tool || role == TaskRole::Face;
}

std::string Text(TaskID id, int32_t version) {
    return GetTaskName(id) + ", identifier " + std::to_string(id) + ", version " + std::to_string(version);
}

using Lacking = std::set<std::string>;

// Walks identifiers, versions and both modes, and gathers the gaps in sets. A gap met in both
// modes is thus told once, and a failure shows the whole list instead of the first entry. The last
// part goes the other way, from the rows back to the records.
TEST(EveryTask, HasARowAPlaceAndAnExample) {
    Lacking row, place, example;
    std::set<TaskID> known;
    std::set<const TaskRow*> reached;
    const std::set<TaskID> used = TasksOfExamples();
    const auto look = [&](const TaskList& tasks) {
        // Made from the whole list, because the order depends on which tasks come together.
        const ExecutionOrder order = OrderFor(tasks);
        for (const auto& task : tasks) {
            const TaskID id = task->eTaskID;
            known.insert(id);
            const std::string text = Text(id, task->eEffectVersion);
            if (!CanRun(*task)) row.insert(text);
            // Rank 0 is the answer for a task without a place.
            if (GetExecutionRank(order, id) == 0) place.insert(text);
            if (IsEdit(id) && !used.contains(id)) example.insert(text);
            // Find may give null here, which does no harm: below, the set is only asked for
            // addresses of real rows.
            reached.insert(AllTasks().Find(id, task->eEffectVersion));
        }
    };
    // Two blocks of 1024 identifiers each, from 0 and from 0x100000. An identifier beyond them is
    // not tried.
    for (const int32_t first : {0, 0x100000}) {
        for (int32_t id = first; id < first + 1024; ++id) {
            for (int32_t version = EFFECT_VERSION_3; version <= EFFECT_VERSION_LATEST; ++version) {
                for (const ProcessMode mode : {PROCESS_NORMAL, PROCESS_VIDEO}) {
                    const TaskList tasks = TasksOf(id, version, mode);
                    // The identifier of a record can differ from those of the tasks it makes, and
                    // examples may report either, so both count as known.
                    if (!tasks.empty()) known.insert(static_cast<TaskID>(id));
                    look(tasks);
                }
            }
        }
    }
    for (const TaskID id : used) {
        // Catches an edit that an example uses but no record in the walk leads to; look never sees
        // it.
        if (IsEdit(id) && !known.contains(id)) row.insert(Text(id, EFFECT_VERSION_LATEST));
    }
    EXPECT_EQ(Lacking(), row) << "These have no row: see pipeline/all_tasks.cpp.";
    EXPECT_EQ(Lacking(), place) << "These have no place in tasks/task_order.cpp.";
    EXPECT_EQ(Lacking(), example) << "These have no example in host/examples/.";

    Lacking record;
    for (const TaskRows& rows : AllTasks().Rows()) {
        for (const TaskRow& r : rows) {
            const TaskRole role = RoleOf(r.eTaskID);
            const bool bEdit = role == TaskRole::Adjustment || role == TaskRole::Face;
            // Compares addresses, so Find has to return the very rows that Rows lists, not copies.
            // Rows of other devices are passed over, as the walk looks up rows without naming a
            // device.
            if (bEdit && r.device == TaskDevice::Cpu && !reached.contains(&r))
                record.insert(Text(r.eTaskID, r.nVersion));
        }
    }
    EXPECT_EQ(Lacking(), record) << "No record leads to these rows: see com/task_translation.cpp.";
}

}  // namespace
}  // namespace pixora::host
