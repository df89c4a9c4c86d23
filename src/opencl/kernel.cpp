/*
 * Runs one kernel over a rectangle and returns when it has ended. OclLaunch fetches the kernel
 * from the device's program cache, and CallMemory puts the planes and tables on the device: planes
 * in a block of the pool use that block, others are lent for the call. ArgumentWriter then sets
 * the arguments in the order of the list, after width and height. Once the command has ended, the
 * written loans are copied back to the host.
 */
#include "opencl/kernel.h"

#include <algorithm>
#include <list>
#include <vector>

#include "opencl/device.h"
#include "opencl/memory_block.h"

namespace pixora {
namespace {

using Kind = OclArgument::Kind;

// One size for all pictures: left to choose, a runtime may compile the kernel anew for each.
constexpr size_t kGroupWidth = 64;

bool IsPlane(const OclArgument& argument) {
    return argument.eKind == Kind::ReadPlane || argument.eKind == Kind::WrittenPlane;
}

// The memory of one call, on the device.
class CallMemory {
public:
    CallMemory(CMemoryPool& pool, std::initializer_list<OclArgument> arguments) : m_pool(pool) {
        const COclDevice& device = *pool.Target().device;
        for (const Loan& loan : FindLoans(arguments)) {
            MemBlock& block =
                m_lent.emplace_back(device, loan.pBegin, loan.pEnd - loan.pBegin, loan.bWritten);
            if (loan.bWritten) m_written.push_back(&block);
        }
        for (const OclArgument& argument : arguments) {
            // Written planes go over too: the kernel may read them, and a loan can hold bytes
            // between the rows that no kernel writes.
            if (IsPlane(argument) && argument.pFirst) BlockOf(argument).ToDevice();
            if (argument.eKind != Kind::Table) continue;
            // An empty table still takes its place here, so that the index given to Table stays
            // right. It keeps a null buffer, because OpenCL refuses to create one of size zero.
            OclBuffer& table = m_tables.emplace_back();
            if (argument.nBytes == 0) continue;
            table.reset(OclCreate(oclCreateBuffer, device.m_context.get(),
                                  CL_MEM_READ_ONLY | CL_MEM_COPY_HOST_PTR, argument.nBytes,
                                  const_cast<void*>(argument.pFirst)));
        }
    }

    // The plane must have samples. One that is outside the pool is sure to be found in m_lent,
    // since FindLoans covered it.
    MemBlock& BlockOf(const OclArgument& plane) {
        if (MemBlock* const block = m_pool.Find(plane.pFirst)) return *block;
        return *std::ranges::find_if(m_lent,
                                     [&](const MemBlock& block) { return block.Holds(plane.pFirst); });
    }
    cl_mem Table(size_t index) const { return m_tables[index].get(); }

    void HandBack() {
        // Holds loans only; blocks of the pool stay on the device. Call this after the command has
        // ended.
        for (MemBlock* const block : m_written) {
            block->ToHost();
            block->Close();
        }
    }

private:
    struct Loan {
        char *pBegin, *pEnd;
        bool bWritten;
    };

    // Buffer objects must not overlap, so planes that do are lent as one.
    std::vector<Loan> FindLoans(std::initializer_list<OclArgument> arguments) const {
        std::vector<Loan> planes, loans;
        for (const OclArgument& argument : arguments) {
            if (!IsPlane(argument) || !argument.pFirst || m_pool.Find(argument.pFirst)) continue;
            char* const pFirst = static_cast<char*>(const_cast<void*>(argument.pFirst));
            planes.push_back({pFirst, pFirst + argument.nBytes, argument.eKind == Kind::WrittenPlane});
        }
        std::ranges::sort(planes, {}, &Loan::pBegin);
        for (const Loan& plane : planes) {
            // Sorted by begin, a plane can only touch the last loan. With 0 to 100, 50 to 80 and
            // 100 to 120, the second joins the first and the end stays 100, while the third starts
            // a new loan because the ends are exclusive.
            if (loans.empty() || loans.back().pEnd <= plane.pBegin) loans.push_back(plane);
            loans.back().pEnd = std::max(loans.back().pEnd, plane.pEnd);
            // One written plane makes the whole loan a written one.
            loans.back().bWritten |= plane.bWritten;
        }
        return loans;
    }

    CMemoryPool& m_pool;
    // A list, since m_written points at its elements and a growing vector would move them.
    std::list<MemBlock> m_lent;
    std::vector<MemBlock*> m_written;
    std::vector<OclBuffer> m_tables;
};

// Gives a kernel its arguments one after another.
class ArgumentWriter {
public:
    explicit ArgumentWriter(const COclKernel& kernel) : m_record(kernel), m_kernel(kernel.m_kernel.get()) {}

    void Add(const void* pValue, size_t nBytes) {
        OCL_CHECKED(oclSetKernelArg(m_kernel, Next(), nBytes, pValue));
    }
    void Add(const auto& value) { Add(&value, sizeof(value)); }

    // A plane is three arguments: the memory it lies in, the offset of its first element there and its
    // stride.
    void AddPlane(const OclArgument& plane, const MemBlock* pBlock) {
        if (pBlock && pBlock->IsShared()) {
            OCL_CHECKED(oclSetKernelArgSVMPointer(m_kernel, Next(), pBlock->Address()));
        } else {
            // A plane without samples arrives as a null memory object with offset 0.
            Add(pBlock ? pBlock->Buffer() : cl_mem{});
        }
        const ptrdiff_t offset = pBlock ? static_cast<const char*>(plane.pFirst) - pBlock->Address() : 0;
        // The kernel counts in elements: 812 bytes into a plane of 4-byte samples is offset 203.
        Add(static_cast<cl_long>(offset / plane.nElementBytes));
        Add(static_cast<cl_long>(plane.nStride));
    }

    // An argument that is left out would keep its value from the launch before.
    void RequireAll() const {
        if (m_nNext != m_record.oCL_KERNEL_NUM_ARGS)
            throw std::runtime_error("Kernel arguments are missing!");
    }

private:
    cl_uint Next() {
        // Guards against a list longer than the kernel's parameters; RequireAll catches a shorter
        // one. Two planes and one value need 2 + 3 + 3 + 1 = 9.
        if (m_nNext >= m_record.oCL_KERNEL_NUM_ARGS)
            throw std::runtime_error("Argument index exceed the kernel function range!");
        return m_nNext++;
    }

    const COclKernel& m_record;
    const cl_kernel m_kernel;
    cl_uint m_nNext = 0;
};

}  // namespace

void OclLaunch(CMemoryPool& pool, const OclKernelName& name, int32_t nWidth, int32_t nHeight,
               std::initializer_list<OclArgument> arguments) {
    if (nWidth < 1 || nHeight < 1) throw std::runtime_error("pGlobal[i]<=0");
    COclDevice& device = *pool.Target().device;
    COclKernel& kernel = device.programs.GetKernel(name);
    CallMemory memory(pool, arguments);
    OclEvent done;  // goes before the memory
    {
        // Arguments are state of the kernel object, so two threads must not set them at once. The
        // enqueue takes them over, so the lock can go before the wait and other threads can launch
        // meanwhile.
        const std::lock_guard lock(kernel.lock);
        ArgumentWriter writer(kernel);
        writer.Add(nWidth);
        writer.Add(nHeight);
        size_t nTable = 0;
        for (const OclArgument& argument : arguments) {
            if (IsPlane(argument)) {
                writer.AddPlane(argument, argument.pFirst ? &memory.BlockOf(argument) : nullptr);
            } else if (argument.eKind == Kind::Table) {
                writer.Add(memory.Table(nTable++));
            } else {
                writer.Add(argument.pFirst, argument.nBytes);
            }
        }
        writer.RequireAll();

        const size_t group = std::min(kGroupWidth, kernel.oCL_KERNEL_WORK_GROUP_SIZE);
        if (group == 0) throw std::runtime_error("pLocal[i]<=0");
        const size_t local[] = {group, 1};
        // The width is rounded up to whole groups, as OpenCL before 2.0 demands: width 67 with
        // groups of 64 gives 130 / 64 * 64 = 128. The kernel is therefore also started for places
        // beyond nWidth, which it can tell by its first argument.
        const size_t global[] = {(nWidth + group - 1) / group * group, static_cast<size_t>(nHeight)};
        OCL_CHECKED(oclEnqueueNDRangeKernel(device.m_cmdque.get(), kernel.m_kernel.get(), 2, nullptr, global,
                                            local, 0, nullptr, done.Next()));
    }
    done.Wait();
    memory.HandBack();
}

}  // namespace pixora
