// Only files of this folder include this header.
#pragma once

#include <functional>
#include <optional>

#include "opencl/entry_points.h"
#include "opencl/memory_pool.h"
#include "platform/foreign_pages.h"
#include "platform/pages.h"

namespace pixora {

// Memory that host and device use in turn, at one address for life. One thread works with it at a time.
class MemBlock {
public:
    // With memory of its own, of unspecified contents.
    MemBlock(const COclDevice& device, OclMemory eKind, size_t nBytes);
    // A buffer object over the host's memory.
    MemBlock(const COclDevice& device, char* pMemory, size_t nBytes, bool bWritten);
    ~MemBlock();
    MemBlock(const MemBlock&) = delete;

    char* Address() const { return m_pMemory; }
    size_t Size() const { return m_nBytes; }
    OclMemory Kind() const { return m_eKind; }
    bool IsShared() const { return m_eKind != OclMemory::BufferObject; }
    bool Holds(const void* p) const {
        return !std::less<const void*>()(p, m_pMemory) && std::less<const void*>()(p, m_pMemory + m_nBytes);
    }
    cl_mem Buffer() const { return m_buffer.get(); }

    void ToHost();
    void ToDevice();

    // Ends the mapping and waits for that. The destructor does so too, but cannot tell a failure.
    void Close();

private:
    void Unmap();

    const COclDevice& m_device;
    const OclMemory m_eKind;
    const size_t m_nBytes;
    const cl_mem_flags m_nAccess = CL_MEM_READ_WRITE;
    platform::Pages m_pages;
    std::optional<platform::ForeignPages> m_counted;
    char* m_pMemory = nullptr;
    OclBuffer m_buffer;  // made when the device first needs it; until then the memory is the host's
    bool m_bMapped = false;
    OclEvent m_unmapped;
};

}  // namespace pixora
