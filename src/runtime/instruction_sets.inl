// Compiles the pixel loops of one file for every instruction set and leaves them in the namespaces plain,
// sse41 and avx2, private to the including source:
//
//     #define PIXORA_INL "effects/tone/tone_curve.inl"
//     #include "runtime/instruction_sets.inl"
//
// The named file includes nothing itself and keeps its tables outside. All three forms give the same bytes.

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"

namespace pixora {
namespace {

namespace plain {
#include PIXORA_INL
}

#pragma GCC push_options
#pragma GCC target("sse4.1")
namespace sse41 {
#include PIXORA_INL
}
#pragma GCC pop_options

#pragma GCC push_options
#pragma GCC target("avx2,bmi,bmi2,fma")
namespace avx2 {
#include PIXORA_INL
}
#pragma GCC pop_options

}  // namespace
}  // namespace pixora

#pragma GCC diagnostic pop
#undef PIXORA_INL
