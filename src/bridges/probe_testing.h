// What a test shares with a probe: a module that stands in for a companion, does no work, notes its calls and
// fails the one that the test names.
#pragma once

#include <sched.h>

#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "pixora/result.h"

namespace pixora::testing {

class Probe {
public:
    // No part of the engine answers this by itself.
    static constexpr HRESULT kFailure = MakeResult(0x8BADC0DE);

    struct Call {
        std::string name;
        std::optional<int64_t> value;
        std::thread::id thread;
        int32_t nProcessors;  // that the thread might use
    };

    // The answer of the call.
    HRESULT Note(const std::string& name, std::optional<int64_t> value = {}) {
        cpu_set_t allowed;
        sched_getaffinity(0, sizeof(allowed), &allowed);
        const std::lock_guard lock(m_lock);
        m_calls.push_back({name, value, std::this_thread::get_id(), CPU_COUNT(&allowed)});
        return name == m_failing && m_nSuccesses-- == 0 ? kFailure : S_OK;
    }

    // One call of this name fails, after that many others have succeeded.
    void Fail(std::string name, int32_t nSuccesses = 0) {
        const std::lock_guard lock(m_lock);
        m_failing = std::move(name);
        m_nSuccesses = nSuccesses;
    }

    // All calls since the last time.
    std::vector<Call> TakeCalls() {
        const std::lock_guard lock(m_lock);
        return std::exchange(m_calls, {});
    }

    // The same in a line: "SetLAmount(20) GetImage".
    std::string TakeText() {
        std::string text;
        for (const Call& call : TakeCalls()) {
            text += (text.empty() ? "" : " ") + call.name;
            if (call.value) text += "(" + std::to_string(*call.value) + ")";
        }
        return text;
    }

    std::atomic<int32_t> nLiving{0};  // main objects and those of the roles

private:
    std::mutex m_lock;
    std::vector<Call> m_calls;
    std::string m_failing;
    int32_t m_nSuccesses = 0;
};

// The export through which a test finds it.
extern "C" Probe* GetProbe();

}  // namespace pixora::testing
