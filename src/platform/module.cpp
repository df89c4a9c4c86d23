#include "platform/module.h"

#include <dlfcn.h>
#include <link.h>

#include <cstdlib>

namespace pixora::platform {
namespace {

std::string FindOwnPath() {
    Dl_info info;
    void* map = nullptr;
    if (!dladdr1(reinterpret_cast<void*>(&LoadModule), &info, &map, RTLD_DL_LINKMAP)) return {};
    // The main program has an empty name here, and what it was called with may be no path at all.
    const char* name = static_cast<link_map*>(map)->l_name;
    char* resolved = realpath(*name ? name : "/proc/self/exe", nullptr);
    std::string path = resolved ? resolved : "";
    std::free(resolved);
    return path;
}

}  // namespace

// Never destroyed, because threads may ask for them while the process ends.
const std::string& g_ModulePath = *new std::string(FindOwnPath());
const std::string& g_ModuleDirectory = *new std::string(g_ModulePath, 0, g_ModulePath.rfind('/') + 1);

Module LoadModule(std::string path) {
    constexpr std::string_view kForeignEnding = ".dll";
    if (!path.starts_with('/')) return nullptr;
    if (path.ends_with(kForeignEnding))
        path.replace(path.size() - kForeignEnding.size(), std::string::npos, ".so");
    return dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
}

Module LoadSystemModule(const char* name) {
    return dlopen(name, RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
}

void* FindSymbol(Module module, const char* name) {
    return module ? dlsym(module, name) : nullptr;
}

}  // namespace pixora::platform
