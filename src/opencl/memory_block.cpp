/*
 * Hands one piece of memory back and forth between host and device, by mapping it for the host and
 * unmapping it for the device. ToHost and ToDevice may be repeated freely, since m_bMapped tells
 * who has the block. Unmapping is only queued; its event waits in m_unmapped until the next ToHost
 * or Close. Fine-grained memory passes through all of this untouched.
 */
#include "opencl/memory_block.h"

#include "opencl/device.h"

namespace pixora {

MemBlock::MemBlock(const COclDevice& device, OclMemory eKind, size_t nBytes)
    : m_device(device), m_eKind(eKind), m_nBytes(nBytes) {
    if (IsShared()) {
        const cl_svm_mem_flags grain = eKind == OclMemory::FineGrain ? CL_MEM_SVM_FINE_GRAIN_BUFFER : 0;
        m_pMemory = static_cast<char*>(oclSVMAlloc(device.m_context.get(), m_nAccess | grain, nBytes, 0));
        if (m_pMemory) m_counted.emplace(nBytes);
    } else {
        m_pages = platform::Pages::Scratch(nBytes);
        m_pMemory = m_pages.Data<char>();
    }
    // The destructor does not run after this throw, and with a null address there is nothing to
    // free.
    if (!m_pMemory) throw std::bad_alloc();
}

MemBlock::MemBlock(const COclDevice& device, char* pMemory, size_t nBytes, bool bWritten)
    : m_device(device),
      m_eKind(OclMemory::BufferObject),
      m_nBytes(nBytes),
      m_nAccess(bWritten ? CL_MEM_READ_WRITE : CL_MEM_READ_ONLY),
      m_pMemory(pMemory) {}

MemBlock::~MemBlock() {
    // Close must come before oclSVMFree, which does not wait for commands that are still queued.
    OclGuarded("MemBlock::~MemBlock", [this] { Close(); });
    m_unmapped.Forget();
    if (IsShared()) oclSVMFree(m_device.m_context.get(), m_pMemory);
}

void MemBlock::ToHost() {
    if (m_bMapped) return;
    constexpr cl_map_flags kAccess = CL_MAP_READ | CL_MAP_WRITE;
    const cl_command_queue queue = m_device.m_cmdque.get();
    if (m_eKind == OclMemory::CoarseGrain) {
        m_unmapped.Wait();
        OclEvent mapped;  // PoCL 6 forgets a mapping without an event, and crashes when it ends
        OCL_CHECKED(
            oclEnqueueSVMMap(queue, CL_FALSE, kAccess, m_pMemory, m_nBytes, 0, nullptr, mapped.Next()));
        mapped.Wait();
        m_bMapped = true;
    } else if (m_buffer) {
        // Without a buffer object this branch is skipped: the device has never had the memory.
        m_unmapped.Wait();
        // A buffer object over the host's memory is always mapped to that memory.
        OclCreate(oclEnqueueMapBuffer, queue, Buffer(), CL_TRUE, kAccess, 0, m_nBytes, 0, nullptr, nullptr);
        m_bMapped = true;
    }
}

void MemBlock::ToDevice() {
    // The first call makes the buffer from what the host has written; m_bMapped is still false
    // then, so Unmap does nothing.
    if (!IsShared() && !m_buffer) {
        m_buffer.reset(OclCreate(oclCreateBuffer, m_device.m_context.get(), m_nAccess | CL_MEM_USE_HOST_PTR,
                                 m_nBytes, m_pMemory));
    }
    Unmap();
}

void MemBlock::Close() {
    Unmap();
    m_unmapped.Wait();
}

void MemBlock::Unmap() {
    if (!m_bMapped) return;
    const cl_command_queue cmdque = m_device.m_cmdque.get();
    if (IsShared()) {
        OCL_CHECKED(oclEnqueueSVMUnmap(cmdque, m_pMemory, 0, nullptr, m_unmapped.Next()));
    } else {
        OCL_CHECKED(oclEnqueueUnmapMemObject(cmdque, Buffer(), m_pMemory, 0, nullptr, m_unmapped.Next()));
    }
    m_bMapped = false;
}

}  // namespace pixora
