// A part of instruction_sets.inl: compiles PIXORA_INL for PIXORA_TARGET into the namespace PIXORA_SET.

#pragma GCC push_options
#ifdef __clang__
#pragma clang attribute push(__attribute__((target(PIXORA_TARGET))), apply_to = function)
#else
// Left to itself, GCC uses half of the widest registers.
#define PIXORA_PRAGMA(...) _Pragma(#__VA_ARGS__)
#define PIXORA_COMPILE_FOR(names) PIXORA_PRAGMA(GCC target(names, "prefer-vector-width=512"))
PIXORA_COMPILE_FOR(PIXORA_TARGET)
#undef PIXORA_COMPILE_FOR
#undef PIXORA_PRAGMA
#endif

namespace pixora {
namespace {
namespace PIXORA_SET {
#include PIXORA_INL
}
}  // namespace
}  // namespace pixora

#ifdef __clang__
#pragma clang attribute pop
#endif
#pragma GCC pop_options

#undef PIXORA_SIMD
#undef PIXORA_SET
#undef PIXORA_TARGET
