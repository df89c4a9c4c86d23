#pragma once

#include <cstddef>
#include <utility>

namespace pixora::platform {

// Page-aligned memory for pictures, planes and tables. Empty when the system refuses it.
//
// Touching fresh pages would be half of a preview's time, so the process keeps released ones for the next
// request: up to 1 GB, of which the system may take back the large ones beyond 256 MB when it runs short.
// Under the address sanitizer nothing is kept: the memory comes from the heap, in exactly the size that was
// asked for.
class Pages {
public:
    Pages() = default;
    // Filled with zeros.
    explicit Pages(size_t bytes) : Pages(bytes, Contents::Zeros) {}
    // Filled with anything: for all that is written before it is read.
    static Pages Scratch(size_t bytes) { return Pages(bytes, Contents::Any); }
    ~Pages() { Release(); }

    Pages(Pages&& other) noexcept { *this = std::move(other); }
    Pages& operator=(Pages&& other) noexcept {
        if (this != &other) {
            Release();
            m_pMemory = std::exchange(other.m_pMemory, nullptr);
            m_nBytes = std::exchange(other.m_nBytes, 0);
            m_nCapacity = std::exchange(other.m_nCapacity, 0);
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
    enum class Contents { Zeros, Any };

    Pages(size_t bytes, Contents contents);
    void Release();

    void* m_pMemory = nullptr;
    size_t m_nBytes = 0;
    size_t m_nCapacity = 0;
};

// Stands for somebody who will ask for pages again. When the last one ends, the kept ones go back to the
// system.
class PageKeeper {
public:
    PageKeeper();
    ~PageKeeper();
    PageKeeper(const PageKeeper&) = delete;
    PageKeeper& operator=(const PageKeeper&) = delete;
};

// For a library that keeps pages of its own: has its function called too when the last keeper ends.
void ReleaseWithKeptPages(void (*function)());

// Bytes held by all living Pages, and the highest such number since the last ResetPeakPages.
size_t PagesInUse();
size_t PeakPages();
void ResetPeakPages();

// Bytes that wait for the next request. They do not count as in use.
size_t KeptPages();

// For tests: after `successes` more allocations the next one of the process is refused; none is for a
// negative number. Answers whether the refusal that was asked for before is still to come.
bool FailPagesAfter(int successes);

// For tests: from now on all scratch memory is full of garbage.
void SpoilScratchPages();

}  // namespace pixora::platform
