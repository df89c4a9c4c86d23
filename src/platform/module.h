#pragma once

#include <string>

namespace pixora::platform {

// The file this code was loaded from, absolute with links resolved, and its folder with a final separator.
extern const std::string& g_ModulePath;
extern const std::string& g_ModuleDirectory;

// A library that was loaded; it stays mapped until the process ends.
using Module = void*;

// Loads a library by its absolute path, null on failure. "Name.dll" stands for "Name.so". Any other path is
// refused: the system would look for the library in places that others may write to.
Module LoadModule(std::string path);

// Loads a library of the system by its bare name, from where the system keeps them; null on failure.
Module LoadSystemModule(const char* name);

void* FindSymbol(Module module, const char* name);

// The function that the library exports under this name, or null.
template <class Function>
Function* FindEntry(Module module, const char* name) {
    return reinterpret_cast<Function*>(FindSymbol(module, name));
}

}  // namespace pixora::platform
