/*
 * Tests the debug log, the checking macros, the manual-reset event, the saturating cast and the
 * detection of processor features. The log and macro cases run their code through Logged, which
 * captures stderr, and compare the exact text. The processor cases feed made-up register words to
 * the detection functions, so their outcome does not depend on the machine that runs them.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>
#include <thread>

#include "runtime/check.h"
#include "runtime/processor.h"
#include "runtime/saturate.h"
#include "runtime/sync.h"

namespace pixora {
namespace {

// What `write` sends to the debugger output while the log is on.
template <class F>
std::string Logged(F write, int32_t on = 1) {
    // The switch is shared by the whole program. It ends at 0, whatever it was before, so later
    // code does not log by accident.
    s_lDumpDebugMsg = on;
    ::testing::internal::CaptureStderr();
    write();
    s_lDumpDebugMsg = 0;
    return ::testing::internal::GetCapturedStderr();
}

TEST(DbgLog, CutsLongMessagesAndKeepsBytes) {
    const std::string message(600, 'x');
    // The limit of 511 characters holds for the message alone; the prefix and the line end come on
    // top. In the next case, the lone byte E9 is not valid UTF-8 and must still come out
    // unchanged.
    EXPECT_EQ("[Pixora] " + std::string(511, 'x') + "\n", Logged([&] { DbgLog("%s", message.c_str()); }));
    EXPECT_EQ("[Pixora] \xE9 7\n", Logged([] { DbgLog("\xE9 %d", 7); }));
    EXPECT_EQ("", Logged([] { DbgLog("%d", 7); }, 0));
}

TEST(Check, LogsTheCodeAndReturns) {
    const int* pTable = nullptr;
    const auto fails = [](const char*) { return E_FAIL; };
    HRESULT hr = S_OK;
    EXPECT_EQ("[Pixora] [Assert][_ChkPtrRtn_] pTable is nullptr!\n", Logged([&] {
                  // The macro returns from the function around it, so it needs a lambda of its own
                  // here; otherwise it would leave the code under test before the text is
                  // compared.
                  hr = [&]() -> HRESULT {
                      CHECK_PTR(pTable);
                      return S_OK;
                  }();
              }));
    EXPECT_EQ(E_POINTER, hr);
    EXPECT_EQ("[Pixora] [Assert] fails(\"%s\") , Error! hr=80004005\n", Logged([&] {
                  hr = [&]() -> HRESULT {
                      // The logged expression itself contains %s, which must appear as written and
                      // not be taken as a format.
                      CHECK_HR(fails("%s"));
                      return S_OK;
                  }();
              }));
    EXPECT_EQ(E_FAIL, hr);
    EXPECT_EQ("[Pixora] [Assert] fails(\"\") , Error! (No return) hr=80004005\n",
              Logged([&] { hr = LOG_HR(fails("")); }));
    EXPECT_EQ(E_FAIL, hr);
}

TEST(SyncEvent, LetsEveryWaiterThroughUntilItIsReset) {
    CSyncEvent event;
    EXPECT_FALSE(event.Wait(1));
    std::thread setting([&] { event.Set(); });
    EXPECT_TRUE(event.Wait());
    // A second wait passes too, because waiting does not clear the event.
    EXPECT_TRUE(event.Wait());
    setting.join();
    event.Reset();
    EXPECT_FALSE(event.Wait(1));
}

TEST(SaturatingCast, KeepsToTheRange) {
    const double nan = std::nan("");
    const double infinity = std::numeric_limits<double>::infinity();
    // Not-a-number fails both range comparisons and falls through to the 0 at the end of the cast.
    EXPECT_EQ(0, SaturatingCast<uint16_t>(nan));
    EXPECT_EQ(65535, SaturatingCast<uint16_t>(infinity));
    EXPECT_EQ(0, SaturatingCast<uint16_t>(-0.9));
    EXPECT_EQ(65534, SaturatingCast<uint16_t>(65534.99));
    // As a float, the highest int32_t rounds up to 2147483648, so this value equals the bound and
    // gives the highest integer.
    EXPECT_EQ(std::numeric_limits<int32_t>::max(), SaturatingCast<int32_t>(2147483648.0f));
    EXPECT_EQ(std::numeric_limits<int32_t>::min(), SaturatingCast<int32_t>(-infinity));
    EXPECT_EQ(-7, SaturatingCast<int32_t>(-7.9f));
}

TEST(Processor, LevelNeedsEveryLowerFeature) {
    constexpr uint32_t kSse = 1u << 25, kSse2 = 1u << 26, kSse3 = 1, kSsse3 = 1u << 9, kSse41 = 1u << 19,
                       kSse42 = 1u << 20;
    struct Case {
        ProcessorWords words;
        int32_t level;
    };
    // A gap in the chain ends the level there: SSE3, SSE4.1 and SSE4.2 without SSSE3 give 3, not
    // 6. In the first case the leading word is 0, and the feature bits that are set count for
    // nothing.
    const Case cases[] = {
        {{0, kSse3, kSse | kSse2}, 0},
        {{1, 0, kSse2}, 0},
        {{1, kSse3, kSse}, 1},
        {{1, kSsse3, kSse | kSse2}, 2},
        {{1, kSse3 | kSse41 | kSse42, kSse | kSse2}, 3},
        {{1, kSse3 | kSsse3 | kSse42, kSse | kSse2}, 4},
        {{1, kSse3 | kSsse3 | kSse41, kSse | kSse2}, 5},
        {{1, kSse3 | kSsse3 | kSse41 | kSse42, kSse | kSse2}, 6},
    };
    for (const Case& c : cases) EXPECT_EQ(c.level, GetSIMDLevel(c.words)) << std::hex << c.words.leaf1Ecx;
}

TEST(Processor, WideRegistersNeedAllOfTheirParts) {
    constexpr uint32_t kSavedAndFma = 1u << 27 | 1u << 12, kAvx2 = 1u << 5 | 1u << 3 | 1u << 8,
                       kAvx512 = 1u << 16 | 1u << 17 | 1u << 30 | 1u << 31, kVbmi2 = 1u << 6;
    struct Case {
        bool (*isAvailable)(const ProcessorWords&);
        ProcessorWords needed;
    };
    const Case cases[] = {
        {IsAVX2Available, {7, kSavedAndFma, 0, kAvx2, 0, 0x06}},
        {IsAVX512Available, {7, kSavedAndFma, 0, kAvx2 | kAvx512, kVbmi2, 0xe6}},
    };
    for (const auto& [isAvailable, needed] : cases) {
        EXPECT_TRUE(isAvailable(needed));
        for (const auto word : {&ProcessorWords::leaf1Ecx, &ProcessorWords::leaf7Ebx,
                                &ProcessorWords::leaf7Ecx, &ProcessorWords::xcr0}) {
            // Takes away one needed bit at a time. bits & -bits is the lowest bit set, and bits &=
            // bits - 1 moves on to the next: 0x06 is tried without 0x02, then without 0x04. A word
            // that needs no bits, such as leaf7Ecx for AVX2, is passed over.
            for (uint32_t bits = needed.*word; bits; bits &= bits - 1) {
                ProcessorWords words = needed;
                words.*word &= ~(bits & -bits);
                EXPECT_FALSE(isAvailable(words)) << std::hex << (bits & -bits);
            }
        }
    }
}

}  // namespace
}  // namespace pixora
