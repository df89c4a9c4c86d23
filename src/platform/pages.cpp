#include "platform/pages.h"

#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "platform/foreign_pages.h"

namespace pixora::platform {
namespace {

constexpr size_t kPage = 4096, kHugePage = size_t{2} << 20;

std::atomic<size_t> s_nInUse{0};
std::atomic<size_t> s_nPeak{0};
std::atomic<size_t> s_nHighest{0};  // in use since the process began
std::atomic<int> s_nUntilFailure{-1};
std::atomic<bool> s_bSpoilScratch{false};
std::atomic<int> s_nKeepers{0};
std::array<std::atomic<void (*)()>, 16> s_otherReleases{};  // more than there are companions

struct Mapping {
    void* memory = nullptr;
    size_t capacity = 0;
};

// Released mappings, the oldest first. It allocates nothing, since releasing must not fail.
class KeptMappings {
public:
    // The newest one that wastes at most a quarter of the size; empty without one.
    Mapping Take(size_t capacity) {
        const std::lock_guard lock(m_lock);
        for (size_t i = m_nCount; i-- > 0;) {
            const size_t offered = m_mappings[i].capacity;
            if (offered >= capacity && offered - capacity <= capacity / 4) return Remove(i);
        }
        return {};
    }

    void Keep(Mapping mapping) {
        if (mapping.capacity > kMostBytes) return Unmap(mapping);
        const std::lock_guard lock(m_lock);
        while (m_nCount == m_mappings.size() || m_nBytes + mapping.capacity > kMostBytes) Unmap(Remove(0));
        m_mappings[m_nCount++] = mapping;
        m_nBytes += mapping.capacity;
        // The system may take these when it runs short of memory. Otherwise they are found as they are. Each
        // page is slow to touch after that, so small ones, of which there are many, stay.
        if (m_nBytes > kMostResident && mapping.capacity >= kHugePage)
            madvise(mapping.memory, mapping.capacity, MADV_FREE);
    }

    // Before fresh memory is taken, old mappings go: the process shall hold no more than it once needed.
    void MakeRoom(size_t capacity) {
        const std::lock_guard lock(m_lock);
        while (m_nBytes > kMostResident && s_nInUse + m_nBytes + capacity > s_nHighest) Unmap(Remove(0));
    }

    void Drop() {
        const std::lock_guard lock(m_lock);
        while (m_nCount > 0) Unmap(Remove(m_nCount - 1));
    }

    size_t Bytes() {
        const std::lock_guard lock(m_lock);
        return m_nBytes;
    }

private:
    static constexpr size_t kMostBytes = size_t{1} << 30, kMostResident = size_t{256} << 20;

    static void Unmap(Mapping mapping) { munmap(mapping.memory, mapping.capacity); }

    Mapping Remove(size_t index) {
        const Mapping mapping = m_mappings[index];
        std::shift_left(m_mappings.begin() + index, m_mappings.begin() + m_nCount--, 1);
        m_nBytes -= mapping.capacity;
        return mapping;
    }

    std::mutex m_lock;
    std::array<Mapping, 512> m_mappings;
    size_t m_nCount = 0;
    size_t m_nBytes = 0;
};

constinit KeptMappings s_kept;

bool MustFail() {
    if (s_nUntilFailure.load(std::memory_order_relaxed) < 0) return false;
    return s_nUntilFailure.fetch_sub(1) == 0;
}

void CountUse(size_t bytes) {
    const size_t now = s_nInUse.fetch_add(bytes, std::memory_order_relaxed) + bytes;
    for (std::atomic<size_t>* const highest : {&s_nPeak, &s_nHighest}) {
        size_t known = highest->load(std::memory_order_relaxed);
        while (known < now && !highest->compare_exchange_weak(known, now, std::memory_order_relaxed)) {
        }
    }
}

#ifdef __SANITIZE_ADDRESS__

// The sanitizer watches only the heap, and sees an overrun only behind the exact size.
Mapping Take(size_t bytes, bool /*zeros*/) {
    // Where a mapping would be refused, the sanitizer ends the process.
    constexpr size_t kLargest = size_t{1} << 36;
    void* memory = nullptr;
    if (bytes > kLargest || posix_memalign(&memory, kPage, bytes) != 0) return {};
    return {std::memset(memory, 0, bytes), bytes};
}

void GiveBack(Mapping mapping) {
    std::free(mapping.memory);
}

#else

void* Map(size_t bytes) {
    void* memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return memory == MAP_FAILED ? nullptr : memory;
}

// The kernel backs only aligned 2 MB ranges with huge pages, so map a little more and give back both ends.
void* MapHuge(size_t bytes) {
    const size_t mapped = bytes + kHugePage;
    auto* memory = static_cast<char*>(Map(mapped));
    if (!memory) return nullptr;
    const size_t head = (kHugePage - reinterpret_cast<size_t>(memory) % kHugePage) % kHugePage;
    if (head) munmap(memory, head);
    munmap(memory + head + bytes, mapped - head - bytes);
    madvise(memory + head, bytes, MADV_HUGEPAGE);
    return memory + head;
}

Mapping Take(size_t bytes, bool zeros) {
    // Whole huge pages: the rest of a picture would otherwise touch hundreds of small ones.
    const bool huge = bytes >= kHugePage;
    const size_t page = huge ? kHugePage : kPage;
    const size_t capacity = (bytes + page - 1) / page * page;
    // The system clears huge pages as fast as we could, and only those that are touched.
    if (const Mapping kept = zeros && huge ? Mapping{} : s_kept.Take(capacity); kept.memory) {
        if (zeros) std::memset(kept.memory, 0, bytes);
        return kept;
    }
    s_kept.MakeRoom(capacity);
    const auto map = huge ? MapHuge : Map;
    if (void* memory = map(capacity)) return {memory, capacity};
    s_kept.Drop();
    return {map(capacity), capacity};
}

void GiveBack(Mapping mapping) {
    s_kept.Keep(mapping);
}

#endif

}  // namespace

Pages::Pages(size_t bytes, Contents contents) {
    if (bytes == 0 || bytes > SIZE_MAX / 2 || MustFail()) return;
    const Mapping mapping = Take(bytes, contents == Contents::Zeros);
    if (!mapping.memory) return;
    if (contents == Contents::Any && s_bSpoilScratch) std::memset(mapping.memory, 0xCD, bytes);
    m_pMemory = mapping.memory;
    m_nCapacity = mapping.capacity;
    m_nBytes = bytes;
    CountUse(m_nBytes);
}

void Pages::Release() {
    if (!m_pMemory) return;
    GiveBack({m_pMemory, m_nCapacity});
    s_nInUse.fetch_sub(m_nBytes, std::memory_order_relaxed);
    m_pMemory = nullptr;
    m_nBytes = 0;
}

PageKeeper::PageKeeper() {
    ++s_nKeepers;
}
PageKeeper::~PageKeeper() {
    if (--s_nKeepers != 0) return;
    s_kept.Drop();
    for (const auto& release : s_otherReleases) {
        if (const auto function = release.load()) function();
    }
}

void ReleaseWithKeptPages(void (*function)()) {
    for (auto& release : s_otherReleases) {
        void (*known)() = nullptr;
        if (release.compare_exchange_strong(known, function) || known == function) return;
    }
}

size_t KeptPages() {
    return s_kept.Bytes();
}

ForeignPages::ForeignPages(size_t bytes) : m_nBytes(bytes) {
    CountUse(m_nBytes);
}
ForeignPages::~ForeignPages() {
    s_nInUse.fetch_sub(m_nBytes, std::memory_order_relaxed);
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
bool FailPagesAfter(int successes) {
    return s_nUntilFailure.exchange(successes) >= 0;
}
void SpoilScratchPages() {
    s_bSpoilScratch = true;
}

}  // namespace pixora::platform
