#pragma once

#include <cstdint>
#include <cstring>
#include <typeinfo>

namespace pixora {

// Whether a class of the host is the named one or derived from it.
inline bool IsClass(const std::type_info& type, const char* szName) {
    const auto isNamed = [](const std::type_info& named, const char* szExpected) {
        return std::strcmp(named.name(), szExpected) == 0;
    };
    if (isNamed(type, szName)) return true;
    // By the C++ ABI, behind the name of a class stands its only base; of one with several, flags and their
    // number in one word, and then each base with its place.
    const auto* pBases = reinterpret_cast<const std::type_info* const*>(&type) + 2;
    if (isNamed(typeid(type), "N10__cxxabiv120__si_class_type_infoE")) return IsClass(*pBases[0], szName);
    if (!isNamed(typeid(type), "N10__cxxabiv121__vmi_class_type_infoE")) return false;
    const uint32_t nCount = reinterpret_cast<const uint32_t*>(pBases)[1];
    for (uint32_t i = 0; i < nCount; ++i) {
        if (IsClass(*pBases[1 + 2 * i], szName)) return true;
    }
    return false;
}

// The record as the class that its effectID promises, null if it is of another one. A dynamic_cast would
// refuse or crash hosts that have another C++ library than the engine, and those without type information.
// The latter have to be believed.
template <class Record, class Base>
const Record* RecordAs(const Base& record) {
    // By the same ABI, the word before the functions of a virtual table tells the class, or is null.
    const std::type_info* const* pFunctions;
    std::memcpy(&pFunctions, static_cast<const void*>(&record), sizeof(pFunctions));
    const std::type_info* type = pFunctions[-1];
    return !type || IsClass(*type, typeid(Record).name()) ? static_cast<const Record*>(&record) : nullptr;
}

}  // namespace pixora
