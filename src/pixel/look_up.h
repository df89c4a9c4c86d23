// Look-ups stand in loops of their own: one among calculations would keep them all from becoming SIMD. They
// are compiled with the kernel that uses them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace pixora {

template <class Table, class Entry, size_t kSize>
[[gnu::always_inline]] inline void LookUp(const Table& table, const int32_t (&indices)[kSize], int32_t count,
                                          Entry (&found)[kSize]) {
#pragma GCC unroll 4
    for (int32_t i = 0; i < count; ++i) found[i] = table[indices[i]];
}

// The same where no index is negative and each entry that is asked for has 16 bits. Eight of them go straight
// from the table into one register, which takes a third less time than the plain loop and half that of the
// processor's own gather.
template <class Entry, class Index>
[[gnu::always_inline]] inline void LookUpWords(const Entry* table, const Index* indices, int32_t count,
                                               uint16_t* found) {
    using Eight [[gnu::vector_size(16)]] = uint16_t;
    const auto at = [=](int64_t i) {
        return static_cast<uint16_t>(table[static_cast<std::make_unsigned_t<Index>>(indices[i])]);
    };
    const int64_t whole = count & ~7;
    for (int64_t i = 0; i < whole; i += 8) {
        const Eight entries{at(i),     at(i + 1), at(i + 2), at(i + 3),
                            at(i + 4), at(i + 5), at(i + 6), at(i + 7)};
        std::memcpy(found + i, &entries, sizeof entries);
    }
    for (int64_t i = whole; i < count; ++i) found[i] = at(i);
}

}  // namespace pixora
