// Compiles the pixel loops of one file for every instruction set and leaves them in the namespaces plain,
// sse41 and avx2, private to the including source:
//
//     #define PIXORA_INL "effects/tone/tone_curve.inl"
//     #include "runtime/instruction_sets.inl"
//
// The named file includes nothing itself and keeps its tables outside. All three forms give the same bytes.
// PIXORA_SIMD tells it which intrinsics it may use: 0 none, 1 those of SSE4.1, 2 those of AVX2 too.

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"

// Clang has a pragma of its own for the target, and passes over those of GCC.
#ifdef __clang__
#pragma GCC diagnostic ignored "-Wunknown-pragmas"
#endif

namespace pixora {
namespace {

#define PIXORA_SIMD 0
namespace plain {
#include PIXORA_INL
}
#undef PIXORA_SIMD

#pragma GCC push_options
#pragma GCC target("sse4.1")
#ifdef __clang__
#pragma clang attribute push(__attribute__((target("sse4.1"))), apply_to = function)
#endif
#define PIXORA_SIMD 1
namespace sse41 {
#include PIXORA_INL
}
#undef PIXORA_SIMD
#ifdef __clang__
#pragma clang attribute pop
#endif
#pragma GCC pop_options

#pragma GCC push_options
#pragma GCC target("avx2,bmi,bmi2,fma")
#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx2,bmi,bmi2,fma"))), apply_to = function)
#endif
#define PIXORA_SIMD 2
namespace avx2 {
#include PIXORA_INL
}
#undef PIXORA_SIMD
#ifdef __clang__
#pragma clang attribute pop
#endif
#pragma GCC pop_options

}  // namespace
}  // namespace pixora

#pragma GCC diagnostic pop
#undef PIXORA_INL
