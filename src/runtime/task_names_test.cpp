/*
 * Checks both name lookups with raw IDs, among them a task without a wide name, one without a
 * narrow name, and IDs with neither.
 */
#include "runtime/task_names.h"

#include <gtest/gtest.h>

namespace pixora {
namespace {

TEST(TaskNames, EachLookupHasItsOwnGaps) {
    const struct {
        int32_t nTaskID;
        std::string name;
        std::wstring wideName;
    } cases[] = {
        {65, "Tone", L"Tone"},
        {0x1000A1, "Noise", L"Noise"},
        {0x100241, "HDR", L"Unknown: (0x00100241)"},
        {290, "Unknown: (0x00000122)", L"Generate warp"},
        {0, "Unknown: (0x00000000)", L"Unknown: (0x00000000)"},
        {0x3FF, "Unknown: (0x000003ff)", L"Unknown: (0x000003ff)"},
        {-1, "Unknown: (0xffffffff)", L"Unknown: (0xffffffff)"},
    };
    for (const auto& task : cases) {
        EXPECT_EQ(GetTaskName(task.nTaskID), task.name);
        // The expected value is a std::wstring, so this compares the text and not the pointers.
        EXPECT_EQ(GetTaskNameW(task.nTaskID), task.wideName);
    }
}

}  // namespace
}  // namespace pixora
