#pragma once

#include <atomic>
#include <cstdint>

namespace pixora {

// Whatever is kept beside the settings takes a new revision when it changes, also when it is emptied. Who
// made something from it compares the number; nobody clears a flag. All come from one counter, so the newest
// of several revisions changes when any of them does. 0 stands for what has never changed.
using Revision = int64_t;

inline Revision NewRevision() {
    static std::atomic<Revision> s_nLast{0};
    return ++s_nLast;
}

}  // namespace pixora
