#pragma once

#include <concepts>
#include <memory>
#include <mutex>
#include <typeindex>
#include <vector>

namespace pixora {

struct SourceInfo;

// Something that a buffer keeps and that must hear of its renders even when they hold none of its tasks.
class RenderWatcher {
public:
    // Before the front steps of each render that was not refused.
    virtual void BeginRender(const SourceInfo& source) = 0;

protected:
    ~RenderWatcher() = default;
};

// What effects keep from one render to the next: one object of each type, made when first asked for and ended
// in reverse order. A constructor that takes the Kept may ask for the objects that it needs. Any thread may
// ask; guarding the object itself is up to its users.
class Kept {
public:
    Kept() = default;
    Kept(const Kept&) = delete;
    ~Kept() {
        while (!m_objects.empty()) m_objects.pop_back();
    }

    template <class T>
    T& Get() {
        const std::lock_guard lock(m_lock);
        for (const Object& known : m_objects) {
            if (known.type == typeid(T)) return *static_cast<T*>(known.pointer.get());
        }
        std::shared_ptr<T> object;
        if constexpr (std::constructible_from<T, Kept&>) {
            object = std::make_shared<T>(*this);
        } else {
            object = std::make_shared<T>();
        }
        RenderWatcher* watcher = nullptr;
        if constexpr (std::derived_from<T, RenderWatcher>) watcher = object.get();
        m_objects.push_back({typeid(T), object, watcher});
        return *object;
    }

    void BeginRender(const SourceInfo& source) {
        const std::lock_guard lock(m_lock);
        for (size_t i = 0; i < m_objects.size(); ++i) {  // a watcher may add objects
            if (RenderWatcher* watcher = m_objects[i].watcher) watcher->BeginRender(source);
        }
    }

private:
    struct Object {
        std::type_index type;
        std::shared_ptr<void> pointer;
        RenderWatcher* watcher;
    };

    std::recursive_mutex m_lock;
    std::vector<Object> m_objects;
};

}  // namespace pixora
