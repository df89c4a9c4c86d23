/*
 * Lends out blocks of memory and keeps them for the next taker, since a render asks for similar
 * sizes again and again. Alloc marks an entry as used, and the deleter of the returned OclBlock
 * clears the mark through Free. The lock guards the list of entries, not the contents of the
 * blocks.
 */
#include "opencl/memory_pool.h"

#include <algorithm>

#include "opencl/memory_block.h"

namespace pixora {

void OclGiveBack::operator()(void* pMemory) const {
    pPool->Free(pMemory);
}

CMemoryPool::CMemoryPool(OclTarget target) : m_target(std::move(target)) {}
CMemoryPool::~CMemoryPool() = default;

OclBlock CMemoryPool::Alloc(size_t nBytes) {
    return Alloc(nBytes, m_target.bSharedMemory ? OclMemory::CoarseGrain : OclMemory::BufferObject);
}

OclBlock CMemoryPool::Alloc(size_t nBytes, OclMemory eKind) {
    const std::lock_guard lock(m_lock);
    const auto none = m_entries.end();
    auto best = none, outgrown = none;
    // With free blocks of 100, 200 and 400 bytes, a request for 150 takes the 200. A request for
    // 500 finds none, so the 400 is dropped for a new block.
    for (auto entry = m_entries.begin(); entry != none; ++entry) {
        if (entry->bInUse || entry->block->Kind() != eKind) continue;
        const size_t size = entry->block->Size();
        if (size >= nBytes && (best == none || size < best->block->Size())) best = entry;
        if (size < nBytes && (outgrown == none || size > outgrown->block->Size())) outgrown = entry;
    }
    if (best == none) {
        // The blocks of a picture differ by a few rows; the planes of all of them must not pile up.
        if (outgrown != none) {
            outgrown->block->Close();
            // Erasing makes the earlier iterators stale, `none` too; the insertion below asks for
            // the end anew.
            m_entries.erase(outgrown);
        }
        best =
            m_entries.insert(m_entries.end(), {std::make_unique<MemBlock>(*m_target.device, eKind, nBytes)});
    }
    best->bInUse = true;
    return OclBlock(best->block->Address(), {this});
}

void CMemoryPool::Free(const void* pMemory) {
    const std::lock_guard lock(m_lock);
    for (Entry& entry : m_entries) {
        if (entry.block->Address() == pMemory) entry.bInUse = false;
    }
}

MemBlock* CMemoryPool::Find(const void* pAddress) {
    const std::lock_guard lock(m_lock);
    const auto found =
        std::ranges::find_if(m_entries, [=](const Entry& e) { return e.block->Holds(pAddress); });
    return found == m_entries.end() ? nullptr : found->block.get();
}

void CMemoryPool::ToHost(const void* pAddress) {
    // The lock is already released here, so a slow mapping does not hold up other threads.
    if (MemBlock* const block = Find(pAddress)) block->ToHost();
}

void CMemoryPool::ReleaseAll() {
    const std::lock_guard lock(m_lock);
    // All free blocks are closed before one is erased, so a failure leaves the list whole.
    for (const Entry& entry : m_entries) {
        if (!entry.bInUse) entry.block->Close();
    }
    std::erase_if(m_entries, [](const Entry& entry) { return !entry.bInUse; });
}

}  // namespace pixora
