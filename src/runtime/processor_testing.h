// Chooses among the instruction sets of the processor, for tests and benchmarks.
#pragma once

#include <vector>

#include "runtime/processor.h"

namespace pixora::testing {

// The best one that the processor has, up to the given one.
inline void UseInstructionSet(InstructionSet set) {
    g_nSIMDLevel = set > InstructionSet::Plain ? GetSIMDLevel() : 0;
    g_bUseAVX2 = set >= InstructionSet::Avx2 && IsAVX2Available();
    g_bUseAVX512 = set >= InstructionSet::Avx512 && IsAVX512Available();
}

// As at load.
inline void UseBestInstructionSet() {
    UseInstructionSet(InstructionSet::Avx512);
}

inline std::vector<InstructionSet> AvailableInstructionSets() {
    std::vector<InstructionSet> sets{InstructionSet::Plain};
    if (GetSIMDLevel() >= 5) sets.push_back(InstructionSet::Sse41);
    if (GetSIMDLevel() >= 5 && IsAVX2Available()) sets.push_back(InstructionSet::Avx2);
    if (GetSIMDLevel() >= 5 && IsAVX512Available()) sets.push_back(InstructionSet::Avx512);
    return sets;
}

}  // namespace pixora::testing
