/*
 * Checks the list functions, the execution ranks and the manager with tasks that carry little more
 * than an identifier. List builds such tasks and Ids reads a list back as numbers, so the
 * expectations show the order directly. Noise and Spots are derived tasks, which lets them reach
 * the two ways AddOrReplaceTask treats an earlier task: replacing it and merging into a copy.
 */
#include "tasks/task_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "tasks/no_setting_task.h"
#include "tasks/task_order.h"

namespace pixora {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// It has no MergeFrom of its own, so a second one replaces the first; nAmount tells the two apart.
struct Noise final : Setting<Noise, CSimpleEffectSetting, nullptr, TASK_NOISE_INFO> {
    explicit Noise(int32_t amount) : nAmount(amount) { bDerived = true; }
    int32_t nAmount;
};

// Collects what is pushed, as spots do.
struct Spots final : Setting<Spots, CSimpleEffectSetting, nullptr, TASK_GENERATE_SPOT> {
    explicit Spots(int32_t spot) : spots{spot} { bDerived = true; }
    std::vector<int32_t> spots;

    static auto Parameters(auto& r) { return std::tie(r.spots); }
    // S_OK tells AddOrReplaceTask to keep the merged copy; any other result would make it replace
    // the earlier task.
    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        const auto* more = SameTask(other);
        if (!more) return E_INVALIDARG;
        spots.insert(spots.end(), more->spots.begin(), more->spots.end());
        return S_OK;
    }
};

TaskList List(std::initializer_list<int32_t> ids, int32_t nVersion = EFFECT_VERSION_7) {
    TaskList tasks;
    for (const int32_t id : ids) {
        tasks.push_back(std::make_shared<CNoSettingTask>(static_cast<TaskID>(id), nVersion));
    }
    return tasks;
}

std::vector<int32_t> Ids(const TaskList& tasks) {
    std::vector<int32_t> ids;
    for (const auto& ptrTask : tasks) ids.push_back(ptrTask->eTaskID);
    return ids;
}

// One task can rearrange the others: 146 and 210 come out as 210, 146, but with 17 in the list as
// 146, 210. Likewise 609 runs before 65 at version 7 and behind it at version 6.
TEST(TaskList, SortsIntoExecutionOrder) {
    const struct {
        std::initializer_list<int32_t> pushed;
        int32_t nVersion;
        std::vector<int32_t> sorted;
    } cases[] = {
        {{}, 7, {}},
        {{19, 65, 101, 33}, 7, {101, 33, 65, 19}},
        {{35, 19}, 7, {19, 35}},
        {{65, 609, 593}, 7, {609, 65, 593}},
        {{65, 609, 593}, 6, {65, 609, 593}},
        {{33, 17, 65}, 7, {33, 17, 65}},
        {{33, 17, 65, 20}, 7, {17, 33, 20, 65}},
        {{146, 210}, 8, {210, 146}},
        {{146, 210, 20}, 8, {210, 146, 20}},
        {{146, 210, 17}, 8, {146, 210, 17}},
        {{146, 210}, 6, {210, 146}},
        {{146, 210, 17}, 6, {146, 210, 17}},
        {{65, 609, 593, 17}, 6, {17, 65, 609, 593}},
        {{33, 226, 83, 0x100017}, 7, {226, 83, 0x100017, 33}},  // unknown ones first, as they came
    };
    for (const auto& [pushed, nVersion, sorted] : cases) {
        TaskList tasks = List(pushed, nVersion);
        SortTasks(tasks);
        EXPECT_THAT(Ids(tasks), ElementsAreArray(sorted));
    }

    TaskList mixed = List({65, 609}, 6);
    mixed.push_back(std::make_shared<CNoSettingTask>(TASK_SPLIT_TONE, 7));
    SortTasks(mixed);
    EXPECT_THAT(Ids(mixed), ElementsAre(609, 65, 593));  // the newest version decides

    // Beside black and white, masked HSL still needs its masks in their final places.
    for (const int32_t nVersion : {6, 8}) {
        TaskList grey = List({17, 481, TASK_WHITE_BALANCE, 85, TASK_LENS_CORRECT}, nVersion);
        SortTasks(grey);
        EXPECT_THAT(Ids(grey), ElementsAre(TASK_LENS_CORRECT, 85, 481, TASK_WHITE_BALANCE, 17));
    }
}

// What is rendered is written, then counted, and then the denoise library is released.
TEST(TaskList, EachOrderEndsWithTheOutput) {
    for (const ExecutionOrder order :
         {EXECUTION_ORDER_A, EXECUTION_ORDER_B, EXECUTION_ORDER_C, EXECUTION_ORDER_D, EXECUTION_ORDER_E}) {
        std::vector<TaskID> tasks;
        // The two ranges cover the 2048 entries of the rank table, once each. Tasks without a rank
        // sort to the front, away from the last three.
        for (const int32_t first : {0, 0x100000}) {
            for (int32_t id = first; id < first + 1024; ++id) tasks.push_back(static_cast<TaskID>(id));
        }
        std::ranges::sort(tasks, {}, [order](TaskID id) { return GetExecutionRank(order, id); });
        EXPECT_THAT(std::vector(tasks.end() - 3, tasks.end()),
                    ElementsAre(TASK_OUTPUT_BUFFER, TASK_HISTOGRAM, TASK_RELEASE_DENOISE));
        // -1 and 1 << 21 have bits outside the table's range and fall to entry 0. The last is 161,
        // a sibling identifier without its high bit, which must not be mistaken for it.
        for (const int32_t id : {-1, 0, 1 << 21, 0x1000A1 & 0xFFFF}) {
            EXPECT_EQ(GetExecutionRank(order, static_cast<TaskID>(id)), 0) << id;
        }
    }
}

TEST(TaskList, NewerTaskReplacesTheEarlierOne) {
    TaskList tasks = {std::make_shared<Noise>(1)};
    AddOrReplaceTask(std::make_shared<CNoSettingTask>(TASK_SPOT_REMOVE), tasks);
    AddOrReplaceTask(std::make_shared<Noise>(2), tasks);
    AddOrReplaceTask(std::make_shared<CNoSettingTask>(TASK_SPOT_REMOVE), tasks);
    // The second Noise removed the first and went to the end behind 18. The second 18 was added
    // beside the first, as that kind may repeat.
    ASSERT_THAT(Ids(tasks), ElementsAre(18, 37, 18));
    EXPECT_EQ(static_cast<const Noise&>(*tasks[1]).nAmount, 2);
}

TEST(TaskList, MergingLeavesEarlierListsAlone) {
    TaskList tasks;
    AddOrReplaceTask(std::make_shared<Spots>(1), tasks);
    // This copies the pointers, so both lists share the task until the second add puts a merged
    // copy into one of them.
    const TaskList earlier = tasks;
    AddOrReplaceTask(std::make_shared<Spots>(2), tasks);
    ASSERT_EQ(tasks.size(), 1u);
    EXPECT_THAT(static_cast<const Spots&>(*tasks[0]).spots, ElementsAre(1, 2));
    EXPECT_FALSE(earlier[0]->IsEqual(tasks[0].get()));
}

TEST(TaskList, FindsTasks) {
    TaskList tasks = List({65, 18, 65});
    std::shared_ptr<CBaseTaskInfo> found;
    EXPECT_EQ(FindTaskById(TASK_CLARITY, tasks, found), E_FAIL);
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(FindTaskById(TASK_TONE, tasks, found, true), S_OK);
    EXPECT_EQ(found->eTaskID, TASK_TONE);
    // Of the two tasks with 65, the first went and the later one stays.
    EXPECT_THAT(Ids(tasks), ElementsAre(18, 65));
    EXPECT_EQ(GetMaxEffectVersion(tasks), 7);
    EXPECT_EQ(GetMaxEffectVersion({}), 0);
}

TEST(TaskManager, EditsItsList) {
    CTaskManager manager;
    std::shared_ptr<CBaseTaskInfo> task;
    EXPECT_EQ(manager.PopTask(task), S_OK);
    EXPECT_EQ(task, nullptr);
    EXPECT_EQ(manager.AddTasks(List({1, 2, 3, 4, 5})), S_OK);

    // An empty range, a reversed one and two that end past the fifth task: each must leave the
    // list whole, as the checks below rely on all five.
    for (const auto& [begin, end] : {std::pair{3u, 3u}, {4u, 2u}, {3u, 7u}, {0u, UINT32_MAX}}) {
        EXPECT_EQ(manager.EraseTask(begin, end), S_FALSE) << begin << ' ' << end;
    }
    EXPECT_EQ(manager.GetTask(5, task), E_FAIL);
    EXPECT_EQ(manager.EraseTask(1, 3), S_OK);
    EXPECT_EQ(manager.GetTask(1, task), S_OK);
    // Without 2 and 3 the list is 1, 4, 5, so index 1 is now 4.
    EXPECT_EQ(task->eTaskID, 4);
    EXPECT_EQ(manager.PopTask(task), S_OK);
    EXPECT_EQ(task->eTaskID, 5);
    EXPECT_EQ(manager.EraseTask(0, 2), S_OK);
    EXPECT_EQ(manager.GetTask(0, task), E_FAIL);
}

}  // namespace
}  // namespace pixora
