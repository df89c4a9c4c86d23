#include "bridges/companion.h"

#include "platform/pages.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

// Never destroyed, because threads may still render while the process ends.
std::string& Folder() {
    static std::string& folder = *new std::string(platform::g_ModuleDirectory);
    return folder;
}

}  // namespace

std::string CompanionPath(const std::string& name) {
    return Folder() + name;
}

void UseCompanionFolder(std::string folder) {
    Folder() = std::move(folder);
}

platform::Module LoadCompanion(const std::string& path) {
    const platform::Module module = platform::LoadModule(path);
    if (const auto lend = platform::FindEntry<decltype(LendWorkers)>(module, "LendWorkers"))
        lend(&kOwnWorkers);
    if (const auto release = platform::FindEntry<decltype(ReleaseKeptMemory)>(module, "ReleaseKeptMemory"))
        platform::ReleaseWithKeptPages(release);
    return module;
}

}  // namespace pixora
