// What the loaders of all companion modules share: where the files are, and how objects are held.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "platform/module.h"

namespace pixora {

// The file of this name beside the engine's module.
std::string CompanionPath(const std::string& name);

// For tests: companions are looked for in this folder, which ends with a separator.
void UseCompanionFolder(std::string folder);

// Loads a companion and lends it the engine's workers. It gives up its memory when the engine does. Null on
// failure.
platform::Module LoadCompanion(const std::string& path);

// Hands out objects of a module. Loaders live in a shared pointer.
class CompanionLoader : public std::enable_shared_from_this<CompanionLoader> {
public:
    class GiveBack {
    public:
        GiveBack() = default;
        explicit GiveBack(std::shared_ptr<CompanionLoader> pLoader) : m_pLoader(std::move(pLoader)) {}
        void operator()(void* pObject) { std::exchange(m_pLoader, {})->TakeBack(pObject); }

    private:
        std::shared_ptr<CompanionLoader> m_pLoader;
    };

protected:
    ~CompanionLoader() = default;

    template <class Interface>
    std::unique_ptr<Interface, GiveBack> Hold(void* pObject) {
        return {static_cast<Interface*>(pObject), GiveBack(shared_from_this())};
    }

private:
    virtual void TakeBack(void* pObject) = 0;
};

// An object of a module. It keeps the loader that made it and goes back there, from whichever thread.
template <class Interface>
using CompanionHandle = std::unique_ptr<Interface, CompanionLoader::GiveBack>;

}  // namespace pixora
