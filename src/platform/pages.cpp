#include "platform/pages.h"

#include <sys/mman.h>

#include <atomic>
#include <cstdlib>
#include <cstring>

namespace pixora::platform {
namespace {

constexpr size_t kPage = 4096;

std::atomic<size_t> s_nInUse{0};
std::atomic<size_t> s_nPeak{0};
std::atomic<int> s_nUntilFailure{-1};

bool MustFail() {
    if (s_nUntilFailure.load(std::memory_order_relaxed) < 0) return false;
    return s_nUntilFailure.fetch_sub(1) == 0;
}

void CountUse(size_t bytes) {
    const size_t now = s_nInUse.fetch_add(bytes, std::memory_order_relaxed) + bytes;
    size_t peak = s_nPeak.load(std::memory_order_relaxed);
    while (peak < now && !s_nPeak.compare_exchange_weak(peak, now, std::memory_order_relaxed)) {
    }
}

#ifdef __SANITIZE_ADDRESS__

// The sanitizer watches only the heap, and sees an overrun only behind the exact size.
void* Take(size_t bytes) {
    constexpr size_t kLargest = size_t{1}
                                << 36;  // where a mapping would be refused, the sanitizer ends the process
    void* memory = nullptr;
    if (bytes > kLargest || posix_memalign(&memory, kPage, bytes) != 0) return nullptr;
    return std::memset(memory, 0, bytes);
}

void GiveBack(void* memory, size_t) {
    std::free(memory);
}

#else

constexpr size_t kHugePage = size_t{2} << 20;

void* Map(size_t bytes) {
    void* memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return memory == MAP_FAILED ? nullptr : memory;
}

// The kernel backs only aligned 2 MB ranges with huge pages, so map a little more and give back both ends.
void* MapHuge(size_t bytes) {
    if (bytes > SIZE_MAX - 2 * kHugePage) return nullptr;
    const size_t mapped = bytes + kHugePage;
    auto* memory = static_cast<char*>(Map(mapped));
    if (!memory) return nullptr;
    const size_t head = (kHugePage - reinterpret_cast<size_t>(memory) % kHugePage) % kHugePage;
    if (head) munmap(memory, head);
    if (head < kHugePage) munmap(memory + head + bytes, mapped - head - bytes);
    madvise(memory + head, bytes, MADV_HUGEPAGE);
    return memory + head;
}

void* Take(size_t bytes) {
    const size_t rounded = (bytes + kPage - 1) / kPage * kPage;
    return rounded < kHugePage ? Map(rounded) : MapHuge(rounded);
}

void GiveBack(void* memory, size_t bytes) {
    munmap(memory, bytes);
}

#endif

}  // namespace

Pages::Pages(size_t bytes) {
    if (bytes == 0 || bytes > SIZE_MAX - kPage || MustFail()) return;
    m_pMemory = Take(bytes);
    if (!m_pMemory) return;
    m_nBytes = bytes;
    CountUse(m_nBytes);
}

void Pages::Release() {
    if (!m_pMemory) return;
    GiveBack(m_pMemory, m_nBytes);
    s_nInUse.fetch_sub(m_nBytes, std::memory_order_relaxed);
    m_pMemory = nullptr;
    m_nBytes = 0;
}

size_t PagesInUse() {
    return s_nInUse.load(std::memory_order_relaxed);
}
size_t PeakPages() {
    return s_nPeak.load(std::memory_order_relaxed);
}
void ResetPeakPages() {
    s_nPeak.store(PagesInUse(), std::memory_order_relaxed);
}
void FailPagesAfter(int successes) {
    s_nUntilFailure.store(successes);
}

}  // namespace pixora::platform
