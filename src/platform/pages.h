#pragma once

#include <cstddef>
#include <utility>

namespace pixora::platform {

// Zero-filled, page-aligned memory for pictures, planes and tables. Empty when the system refuses it.
class Pages {
public:
    Pages() = default;
    explicit Pages(size_t bytes);
    ~Pages() { Release(); }

    Pages(Pages&& other) noexcept
        : m_pMemory(std::exchange(other.m_pMemory, nullptr)), m_nBytes(std::exchange(other.m_nBytes, 0)) {}
    Pages& operator=(Pages&& other) noexcept {
        if (this != &other) {
            Release();
            m_pMemory = std::exchange(other.m_pMemory, nullptr);
            m_nBytes = std::exchange(other.m_nBytes, 0);
        }
        return *this;
    }

    explicit operator bool() const { return m_pMemory != nullptr; }
    size_t Size() const { return m_nBytes; }
    template <class T = void>
    T* Data() const {
        return static_cast<T*>(m_pMemory);
    }

private:
    void Release();

    void* m_pMemory = nullptr;
    size_t m_nBytes = 0;
};

// Bytes held by all living Pages, and the highest such number since the last ResetPeakPages.
size_t PagesInUse();
size_t PeakPages();
void ResetPeakPages();

// For tests: after `successes` more allocations the next one of the process is refused.
void FailPagesAfter(int successes);

}  // namespace pixora::platform
