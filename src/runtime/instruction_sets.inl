// Compiles the pixel loops of one file for every instruction set and leaves them in the namespaces plain,
// sse41, avx2 and avx512, private to the including source:
//
//     #define PIXORA_INL "effects/tone/tone_curve.inl"
//     #include "runtime/instruction_sets.inl"
//
// The named file includes only other such files and keeps its tables outside. All forms give the same bytes.
// PIXORA_SIMD tells it which intrinsics it may use: 0 none, 1 those of SSE4.1, 2 those of AVX2 too, 3 those
// of AVX-512 too.
//
// A source that gains nothing from AVX-512 defines PIXORA_UP_TO_AVX2 first. Then avx512 has the form for
// AVX2.

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"

// Clang has a pragma of its own for the target, and passes over those of GCC.
#ifdef __clang__
#pragma GCC diagnostic ignored "-Wunknown-pragmas"
#endif

#define PIXORA_SIMD 0
#define PIXORA_SET plain
#define PIXORA_TARGET "sse2"
#include "runtime/one_instruction_set.inl"

#define PIXORA_SIMD 1
#define PIXORA_SET sse41
#define PIXORA_TARGET "sse4.1"
#include "runtime/one_instruction_set.inl"

#define PIXORA_SIMD 2
#define PIXORA_SET avx2
#define PIXORA_TARGET "avx2,bmi,bmi2,fma"
#include "runtime/one_instruction_set.inl"

#ifdef PIXORA_UP_TO_AVX2
namespace pixora {
namespace {
namespace avx512 {
using namespace avx2;
}
}  // namespace
}  // namespace pixora
#else
#define PIXORA_SIMD 3
#define PIXORA_SET avx512
#define PIXORA_TARGET "avx2,bmi,bmi2,fma,avx512f,avx512bw,avx512dq,avx512vl"
#include "runtime/one_instruction_set.inl"
#endif

#pragma GCC diagnostic pop
#undef PIXORA_INL
