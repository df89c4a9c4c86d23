#pragma once

#include <atomic>
#include <cstdint>

#include "pixora/companions/module.h"

namespace pixora {

// What the processor reports of itself: the words of cpuid and of xgetbv(0).
struct ProcessorWords {
    uint32_t highestLeaf = 0;
    uint32_t leaf1Ecx = 0;
    uint32_t leaf1Edx = 0;
    uint32_t leaf7Ebx = 0;
    uint32_t leaf7Ecx = 0;
    uint32_t xcr0 = 0;

    static ProcessorWords Read();
};

// 0 none, 1 SSE, 2 SSE2, 3 SSE3, 4 SSSE3, 5 SSE4.1, 6 SSE4.2; each level includes all lower ones.
int32_t GetSIMDLevel(const ProcessorWords& words = ProcessorWords::Read());

// True when AVX2, BMI1, BMI2 and FMA may be used and the operating system saves the wide registers.
bool IsAVX2Available(const ProcessorWords& words = ProcessorWords::Read());

// True when AVX-512 may be used besides. Processors without VBMI2 count as if they had none of it: those of
// the first generation slow down for wide registers.
bool IsAVX512Available(const ProcessorWords& words = ProcessorWords::Read());

// Process-wide switches. The configuration may lower the first three, never raise them. Each of them needs
// the ones before it.
inline std::atomic<int32_t> g_nSIMDLevel{GetSIMDLevel()};
inline std::atomic<bool> g_bUseAVX2{IsAVX2Available()};
inline std::atomic<bool> g_bUseAVX512{IsAVX512Available()};

// Off: every kernel runs as one part on the calling thread.
inline std::atomic<bool> s_bEnableSBMT{true};

// Set in a companion module, whose own switches and pools nobody configures.
inline std::atomic<const WorkerLoan*> g_pWorkerLoan{nullptr};

enum class InstructionSet { Plain, Sse41, Avx2, Avx512 };

inline InstructionSet CurrentInstructionSet() {
    if (const WorkerLoan* pLoan = g_pWorkerLoan.load(std::memory_order_relaxed))
        return static_cast<InstructionSet>(pLoan->InstructionSet());
    if (g_nSIMDLevel.load(std::memory_order_relaxed) < 5) return InstructionSet::Plain;
    if (!g_bUseAVX2.load(std::memory_order_relaxed)) return InstructionSet::Sse41;
    return g_bUseAVX512.load(std::memory_order_relaxed) ? InstructionSet::Avx512 : InstructionSet::Avx2;
}

}  // namespace pixora
