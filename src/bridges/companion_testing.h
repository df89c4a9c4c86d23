#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

#include "bridges/companion.h"
#include "bridges/probe_testing.h"

namespace pixora::testing {

// While it lives, the engine that is linked into the test program looks for its companions in a new folder.
// That is empty at first: all modules are missing.
class CompanionFolder {
public:
    CompanionFolder() {
        static int32_t s_nFolders = 0;
        m_path = std::filesystem::temp_directory_path() /
                 ("pixora_companions." + std::to_string(getpid()) + "." + std::to_string(++s_nFolders));
        std::filesystem::create_directory(m_path);
        UseCompanionFolder(m_path / "");
    }
    CompanionFolder(const CompanionFolder&) = delete;
    ~CompanionFolder() {
        UseCompanionFolder(platform::g_ModuleDirectory);
        std::filesystem::remove_all(m_path);
    }

    const std::filesystem::path& Path() const { return m_path; }

    // Puts the module of this name in, such as "Draxil5.so", or another file of the build under its name.
    void Add(const std::string& name, const std::string& file = {}) const {
        std::filesystem::create_symlink(platform::g_ModuleDirectory + (file.empty() ? name : file),
                                        m_path / name);
    }

    // Puts a probe in under this name. It has no calls noted and none to fail.
    Probe& AddProbe(const std::string& name, const std::string& file = "probe.so") const {
        Add(name, file);
        const platform::Module module = platform::LoadModule(m_path / name);
        Probe& probe = *platform::FindEntry<decltype(GetProbe)>(module, "GetProbe")();
        probe.Fail("");
        probe.TakeCalls();
        return probe;
    }

private:
    std::filesystem::path m_path;
};

}  // namespace pixora::testing
