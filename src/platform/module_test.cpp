/*
 * Tests the loader on the running program itself and on a small library in the program's folder.
 */
#include "platform/module.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace pixora::platform {
namespace {

TEST(Module, KnowsItsOwnFolder) {
    const auto program = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_EQ(g_ModulePath, program);
    EXPECT_EQ(g_ModuleDirectory, program.parent_path().native() + "/");
}

TEST(Module, LoadsByAbsolutePathAndForeignName) {
    // LoadModule turns the ending into .so, so this opens greeter.so.
    const Module greeter = LoadModule(g_ModuleDirectory + "greeter.dll");
    ASSERT_NE(greeter, nullptr);
    int (*const answer)() = FindEntry<int()>(greeter, "Answer");
    ASSERT_NE(answer, nullptr);
    EXPECT_EQ(answer(), 42);
    EXPECT_EQ(FindEntry<int()>(greeter, "Missing"), nullptr);
}

TEST(Module, RefusesOtherPaths) {
    // This names the same library that loads by its absolute path, so only the form of the path
    // can cause the refusal.
    const auto relative = std::filesystem::relative(g_ModuleDirectory + "greeter.so").native();
    for (const std::string& path : {std::string(), std::string("greeter.so"), std::string("libm.so.6"),
                                    relative, g_ModuleDirectory, g_ModuleDirectory + "missing.dll"}) {
        EXPECT_EQ(LoadModule(path), nullptr) << path;
    }
    // Passed on to dlsym, a null handle could search the whole process and find malloc.
    EXPECT_EQ(FindEntry<int()>(nullptr, "malloc"), nullptr);
}

}  // namespace
}  // namespace pixora::platform
