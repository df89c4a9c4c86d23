// Part of every test program.
#include "runtime/memory_testing.h"

#include <dlfcn.h>

#include <atomic>
#include <new>
#include <type_traits>

namespace {

[[maybe_unused]] const bool s_bSpoiled = (pixora::platform::SpoilScratchPages(), true);

// Requests that still succeed before one is refused; negative while none is to be.
// Constant-initialised, as other statics may call new first.
constinit std::atomic<int> s_nUntilFailure{-1};

// Hands on to the operator that it hides, so that a sanitizer still sees which `new` a `delete` meets.
template <const char* kSymbol, class... Arguments>
void* New(size_t bytes, Arguments... arguments) {
    // After FailHeapAfter(2) the counter reads 2, 1, 0: the third request is refused and leaves
    // -1, so later ones succeed. Of two threads that both load 0, just one gets 0 from fetch_sub.
    if (s_nUntilFailure.load(std::memory_order_relaxed) >= 0 && s_nUntilFailure.fetch_sub(1) == 0) {
        if constexpr ((std::is_same_v<Arguments, const std::nothrow_t*> || ...)) return nullptr;
        throw std::bad_alloc();
    }
    static const auto hidden = reinterpret_cast<void* (*)(size_t, Arguments...)>(dlsym(RTLD_NEXT, kSymbol));
    return hidden(bytes, arguments...);
}

constexpr char kObject[] = "_Znwm", kArray[] = "_Znam", kAligned[] = "_ZnwmSt11align_val_t",
               kObjectOrNull[] = "_ZnwmRKSt9nothrow_t", kArrayOrNull[] = "_ZnamRKSt9nothrow_t";

}  // namespace

bool pixora::testing::FailHeapAfter(int successes) {
    // A count still at 0 or above means that the refusal has not happened yet.
    return s_nUntilFailure.exchange(successes) >= 0;
}

void* operator new(size_t bytes) {
    return New<kObject>(bytes);
}
void* operator new[](size_t bytes) {
    return New<kArray>(bytes);
}
void* operator new(size_t bytes, std::align_val_t alignment) {
    return New<kAligned>(bytes, alignment);
}
// The tag travels as a pointer because New takes its arguments by value.
void* operator new(size_t bytes, const std::nothrow_t& tag) noexcept {
    return New<kObjectOrNull>(bytes, &tag);
}
void* operator new[](size_t bytes, const std::nothrow_t& tag) noexcept {
    return New<kArrayOrNull>(bytes, &tag);
}
