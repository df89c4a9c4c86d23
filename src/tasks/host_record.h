#pragma once

#include <cstring>
#include <typeinfo>

namespace pixora {

// The record as the class that its effectID promises, null if it is of another one. A dynamic_cast would
// refuse or crash hosts that have another C++ library than the engine, and those without type information.
// The latter have to be believed, and so has a class with several bases.
template <class Record, class Base>
const Record* RecordAs(const Base& record) {
    const auto isNamed = [](const std::type_info& type, const char* szName) {
        return std::strcmp(type.name(), szName) == 0;
    };
    // By the C++ ABI, the word before the functions of a virtual table tells the class, or is null.
    const std::type_info* const* pFunctions;
    std::memcpy(&pFunctions, static_cast<const void*>(&record), sizeof(pFunctions));
    const std::type_info* type = pFunctions[-1];
    while (type && !isNamed(*type, typeid(Record).name())) {
        if (isNamed(*type, typeid(Base).name())) return nullptr;
        // The third word of a class with one base is that base.
        const bool hasOneBase = isNamed(typeid(*type), "N10__cxxabiv120__si_class_type_infoE");
        type = hasOneBase ? reinterpret_cast<const std::type_info* const*>(type)[2] : nullptr;
    }
    return static_cast<const Record*>(&record);
}

}  // namespace pixora
