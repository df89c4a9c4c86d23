/*
 * Keeps an immutable array behind a shared pointer, so copying the object copies no values. A
 * default-made array holds no vector and reads as null data with size 0.
 */
#pragma once

#include <cstring>
#include <memory>
#include <type_traits>
#include <utility>
#include <vector>

namespace pixora {

// Values that never change once they are taken from the host, so that copies of a setting share them.
template <class T>
class SharedArray {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    SharedArray() = default;
    explicit SharedArray(std::vector<T> values)
        : m_pValues(std::make_shared<const std::vector<T>>(std::move(values))) {}
    // Copies the values, so the caller's memory may go away afterwards.
    SharedArray(const T* pValues, size_t nCount) : SharedArray(std::vector<T>(pValues, pValues + nCount)) {}

    const T* data() const { return m_pValues ? m_pValues->data() : nullptr; }
    size_t size() const { return m_pValues ? m_pValues->size() : 0; }
    bool empty() const { return size() == 0; }
    const T* begin() const { return data(); }
    const T* end() const { return data() + size(); }

    friend bool operator==(const SharedArray& a, const SharedArray& b) {
        // Copies share storage and need no look at the values.
        if (a.data() == b.data()) return true;
        // The size comes first, or memcmp could read past the shorter array.
        return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0;
    }

private:
    std::shared_ptr<const std::vector<T>> m_pValues;
};

}  // namespace pixora
