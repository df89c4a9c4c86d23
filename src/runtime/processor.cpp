/*
 * Reads the processor's feature words once into a struct and derives the usable instruction sets
 * from it. The three queries look only at the words they are given, so they also work on made-up
 * ones. A leaf that cannot be read stays zero and counts as lacking its features.
 */
#include "runtime/processor.h"

#include <cpuid.h>

namespace pixora {
namespace {

// Needs all the bits: Has(3, 6) is false, since 3 & 6 is 2.
constexpr bool Has(uint32_t word, uint32_t bits) {
    return (word & bits) == bits;
}

}  // namespace

ProcessorWords ProcessorWords::Read() {
    ProcessorWords words;
    uint32_t eax = 0, ebx = 0, ecx = 0, edx = 0;
    words.highestLeaf = __get_cpuid_max(0, nullptr);
    if (__get_cpuid(1, &eax, &ebx, &ecx, &edx)) {
        words.leaf1Ecx = ecx;
        words.leaf1Edx = edx;
    }
    if (__get_cpuid_count(7, 0, &eax, &ebx, &ecx, &edx)) {
        words.leaf7Ebx = ebx;
        words.leaf7Ecx = ecx;
    }
    // Without this bit xgetbv raises an invalid-opcode fault.
    if (Has(words.leaf1Ecx, bit_OSXSAVE)) {
        uint32_t high = 0;
        __asm__("xgetbv" : "=a"(words.xcr0), "=d"(high) : "c"(0));
    }
    return words;
}

int32_t GetSIMDLevel(const ProcessorWords& words) {
    if (words.highestLeaf < 1 || !Has(words.leaf1Edx, bit_SSE)) return 0;
    if (!Has(words.leaf1Edx, bit_SSE2)) return 1;
    constexpr uint32_t kUpwards[] = {bit_SSE3, bit_SSSE3, bit_SSE4_1, bit_SSE4_2};
    int32_t level = 2;
    for (const uint32_t feature : kUpwards) {
        // Stops at the first gap: SSE3 and SSSE3 without SSE4.1 give 4, even if SSE4.2 is
        // reported.
        if (!Has(words.leaf1Ecx, feature)) break;
        ++level;
    }
    return level;
}

bool IsAVX2Available(const ProcessorWords& words) {
    constexpr uint32_t kXmmAndYmmSaved = 6;
    return Has(words.leaf1Ecx, bit_OSXSAVE | bit_FMA) && Has(words.xcr0, kXmmAndYmmSaved) &&
           Has(words.leaf7Ebx, bit_AVX2 | bit_BMI | bit_BMI2);
}

bool IsAVX512Available(const ProcessorWords& words) {
    constexpr uint32_t kZmmAndMasksSaved = 0xe0;
    return IsAVX2Available(words) && Has(words.xcr0, kZmmAndMasksSaved) &&
           Has(words.leaf7Ebx, bit_AVX512F | bit_AVX512BW | bit_AVX512DQ | bit_AVX512VL) &&
           Has(words.leaf7Ecx, bit_AVX512VBMI2);
}

}  // namespace pixora
