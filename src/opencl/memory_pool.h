#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "opencl/devices.h"
#include "runtime/region_kernel.h"

namespace pixora {

class CMemoryPool;
class MemBlock;

enum class OclMemory { BufferObject, CoarseGrain, FineGrain };

struct OclGiveBack {
    CMemoryPool* pPool = nullptr;
    void operator()(void* pMemory) const;
};

// A block that somebody has taken from the pool. It goes back with its holder.
using OclBlock = std::unique_ptr<void, OclGiveBack>;

// A plane without gaps in a block of its own.
template <class T>
struct OclPlane : Plane<T> {
    OclBlock block;

    Plane<T> Sub(const MVRECT& rect) const {
        return {this->At(rect.left, rect.top), rect.Width(), rect.Height(), this->stride, this->step};
    }
};

// The memory that one render shares with its device; it serves block after block of the picture. A launch
// takes what it is given to the device, and there it stays: the host calls ToHost before it reads or writes a
// block, also a new one. Any thread may call. The functions throw what OclGuarded catches.
class CMemoryPool {
public:
    explicit CMemoryPool(OclTarget target);
    ~CMemoryPool();  // after all blocks have come back

    const OclTarget& Target() const { return m_target; }

    // At least so many bytes, of unspecified contents; of the target's kind unless another is named.
    OclBlock Alloc(size_t nBytes);
    OclBlock Alloc(size_t nBytes, OclMemory eKind);

    template <class T>
    OclPlane<T> AllocPlane(int32_t nWidth, int32_t nHeight, int32_t nStep = 1, auto... eKind) {
        const size_t stride = static_cast<size_t>(nWidth) * nStep;
        OclBlock block = Alloc(stride * nHeight * sizeof(T), eKind...);
        T* const pFirst = static_cast<T*>(block.get());
        return {{pFirst, nWidth, nHeight, stride, nStep}, std::move(block)};
    }

    // Brings back the block that holds this address. Memory from outside the pool is with the host anyway.
    void ToHost(const void* pAddress);

    // Frees the blocks that nobody holds. Other than the destructor it tells a failure.
    void ReleaseAll();

    // The block that holds this address; null for memory from outside.
    MemBlock* Find(const void* pAddress);

private:
    friend struct OclGiveBack;
    struct Entry {
        std::unique_ptr<MemBlock> block;
        bool bInUse;
    };

    void Free(const void* pMemory);

    const OclTarget m_target;
    std::mutex m_lock;
    std::vector<Entry> m_entries;
};

}  // namespace pixora
