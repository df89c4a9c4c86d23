// Tries what happens when memory runs out.
#pragma once

#include <gtest/gtest.h>

#include "pixora/result.h"
#include "platform/pages.h"
#include "runtime/guarded.h"

namespace pixora::testing {

// What platform::FailPagesAfter does for pages, for the `new` of all threads.
bool FailHeapAfter(int successes);

// One allocation, of the heap or of pages, that is to be refused.
class Refusal {
public:
    Refusal(bool (*failAfter)(int), int successes) : m_failAfter(failAfter), m_nSuccesses(successes) {}

    // Runs the call without that allocation and hands on its answer. It may do without, or else must answer
    // E_OUTOFMEMORY or throw std::bad_alloc, which counts as that.
    template <class Call>
    HRESULT During(Call call) {
        m_failAfter(m_nSuccesses);
        const HRESULT hr = Guarded(call);
        m_bHappened = !m_failAfter(-1);
        EXPECT_TRUE(SUCCEEDED(hr) || (m_bHappened && hr == E_OUTOFMEMORY)) << "answer " << std::hex << hr;
        return hr;
    }
    bool Happened() const { return m_bHappened; }

private:
    bool (*m_failAfter)(int);
    int m_nSuccesses;
    bool m_bHappened = false;
};

// Repeats a trial once for each allocation that its call makes:
//
//     RefuseEachAllocation([&](Refusal& refusal) {
//         Session session;
//         if (FAILED(refusal.During([&] { return session.Render(); }))) ASSERT_EQ(S_OK, session.Render());
//         EXPECT_EQ(expected, session.Picture());
//     });
template <class Trial>
void RefuseEachAllocation(Trial trial) {
    int refusals = 0;
    for (const auto failAfter : {FailHeapAfter, platform::FailPagesAfter}) {
        for (int successes = 0;; ++successes, ++refusals) {
            SCOPED_TRACE(::testing::Message() << (failAfter == FailHeapAfter ? "heap" : "pages")
                                              << " refused after " << successes);
            Refusal refusal(failAfter, successes);
            trial(refusal);
            if (::testing::Test::HasFailure()) return;
            if (!refusal.Happened()) break;
        }
    }
    EXPECT_GT(refusals, 0) << "nothing was allocated";
}

}  // namespace pixora::testing
