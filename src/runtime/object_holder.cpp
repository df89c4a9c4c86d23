#include "runtime/object_holder.h"

namespace pixora {
namespace {

struct ThreadLife {
    ThreadLife() {
        static std::atomic<ThreadKey> s_nLast{0};
        key = ++s_nLast;
    }
    ~ThreadLife() {
        // A service may ask for another one while it goes, which adds to the list.
        while (!listeners.empty()) {
            ThreadEndListener* listener = listeners.back();
            listeners.pop_back();
            listener->EraseKey(key);
        }
    }

    ThreadKey key;
    std::vector<ThreadEndListener*> listeners;
};

thread_local ThreadLife t_life;

}  // namespace

ThreadKey CurrentThreadKey() {
    return t_life.key;
}

void NotifyAtThreadEnd(ThreadEndListener* listener) {
    auto& listeners = t_life.listeners;
    if (std::ranges::find(listeners, listener) == listeners.end()) listeners.push_back(listener);
}

}  // namespace pixora
