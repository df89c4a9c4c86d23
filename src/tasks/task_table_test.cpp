/*
 * Checks which row a version finds and how long a shared engine lives. CountedEngine counts its
 * living instances, and CountedTask gives it a processor that does nothing.
 */
#include "tasks/task_table.h"

#include <gtest/gtest.h>

#include "tasks/effect_task.h"
#include "tasks/no_setting_task.h"

namespace pixora {
namespace {

struct CountedEngine final : CBaseEffect {
    static inline int32_t s_nLiving = 0;

    CountedEngine() { ++s_nLiving; }
    ~CountedEngine() override { --s_nLiving; }
};

struct CountedTask final : EffectTask<CountedEngine, CNoSettingTask> {
    HRESULT Process(const Call&) const override { return S_OK; }
};

TEST(TaskTable, FindsTheNewestRowUpToAVersion) {
    // The newer row stands first, so the test fails if Find merely takes the last row that fits.
    static constexpr TaskRow kRows[] = {MakeTaskRow<CountedTask>(TASK_TONE, EFFECT_VERSION_LATEST),
                                        MakeTaskRow<CountedTask>(TASK_TONE, EFFECT_VERSION_4)};
    const TaskTable table({kRows});
    // INT32_MIN is raised to EFFECT_VERSION_3, which is still below the older row, so nothing is
    // found.
    for (const int32_t nVersion : {INT32_MIN, 3}) EXPECT_EQ(nullptr, table.Find(TASK_TONE, nVersion));
    for (const int32_t nVersion : {4, EFFECT_VERSION_LATEST - 1})
        EXPECT_EQ(&kRows[1], table.Find(TASK_TONE, nVersion));
    // INT32_MAX is lowered to the latest version and finds the same row as that.
    for (const int32_t nVersion : {int32_t{EFFECT_VERSION_LATEST}, INT32_MAX})
        EXPECT_EQ(&kRows[0], table.Find(TASK_TONE, nVersion));
}

// A query on another thread may make a processor just before the host releases the engines.
TEST(TaskTable, AReleasedEngineLastsAsLongAsItsProcessors) {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CountedTask>(TASK_TONE, EFFECT_VERSION_3)};
    const TaskTable table({kRows});
    CEffectHandler engines;
    Kept picture;
    ImageServices services{picture};
    // Two factories on one handler: the count of 1 below shows that their processors share an
    // engine.
    CTaskProcessorFactory first(table, engines, services), second(table, engines, services);
    for (auto* pFactory : {&first, &second})
        ASSERT_TRUE(pFactory->GetTaskProcesor(CNoSettingTask(TASK_TONE)));
    EXPECT_EQ(1, CountedEngine::s_nLiving);

    first.ReleaseTaskProcessors();
    // The handler drops its reference, but the processor of the second factory still holds the
    // engine. It ends only when that processor goes too.
    engines.m_fnReleaseAllEffects();
    EXPECT_EQ(1, CountedEngine::s_nLiving);
    second.ReleaseTaskProcessors();
    EXPECT_EQ(0, CountedEngine::s_nLiving);
}

}  // namespace
}  // namespace pixora
