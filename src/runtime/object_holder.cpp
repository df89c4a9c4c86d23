#include "runtime/object_holder.h"

#include <atomic>
#include <type_traits>

namespace pixora {

static_assert(std::is_trivially_destructible_v<ObjectHolder<int>>, "threads use holders until the very end");

namespace {

ThreadKey NewThreadKey() {
    static std::atomic<ThreadKey> s_nLast{0};
    return ++s_nLast;
}

// Both can still be read while the thread's other objects go.
thread_local const ThreadKey t_key = NewThreadKey();
thread_local bool t_bEnding = false;

struct ThreadLife {
    ~ThreadLife() {
        // A service may ask for another one while it goes, which adds to the list.
        while (!listeners.empty()) {
            ThreadEndListener* listener = listeners.back();
            listeners.pop_back();
            listener->EraseKey(t_key);
        }
        t_bEnding = true;
    }

    std::vector<ThreadEndListener*> listeners;
};

thread_local ThreadLife t_life;

}  // namespace

ThreadKey CurrentThreadKey() {
    return t_key;
}

void NotifyAtThreadEnd(ThreadEndListener* listener) {
    if (t_bEnding) return;
    auto& listeners = t_life.listeners;
    if (std::ranges::find(listeners, listener) == listeners.end()) listeners.push_back(listener);
}

}  // namespace pixora
