/*
 * Cuts a source and a destination rectangle into bands and runs a call for each pair on the
 * workers open to the calling thread. RunRegion settles the number of parts, cuts both rectangles
 * with the same index and count, and hands the parts to Workers. That class chooses between a
 * loan, a pool and a plain loop when it is built, so RunRegion uses one object both to count and
 * to run.
 */
#include "runtime/region_kernel.h"

#include <algorithm>

#include "runtime/check.h"
#include "runtime/guarded.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {
namespace {

struct Band {
    int32_t begin;
    int32_t size;
};

// Shares `total` units out; the first total % count parts get one more.
Band ShareOf(int32_t total, int32_t index, int32_t count) {
    const int32_t each = total / count;
    const int32_t longer = total % count;
    // For 10 units in 4 parts, `each` and `longer` are both 2, which gives sizes 3, 3, 2, 2
    // beginning at 0, 3, 6, 8.
    return index < longer ? Band{index * (each + 1), each + 1} : Band{index * each + longer, each};
}

// Who runs the parts of the calling thread: the lender's workers, its own pool (of a worker, that which it
// works for), or it alone.
class Workers {
public:
    Workers() {
        if (m_pLoan || !s_bEnableSBMT.load(std::memory_order_relaxed)) return;
        m_pPool = PoolOfThisWorker();
        if (!m_pPool) {
            // This share keeps the pool alive for as long as the object uses the plain pointer.
            m_pBound = g_ThreadPoolPtr.Get();
            m_pPool = m_pBound.get();
        }
        if (m_pPool && !m_pPool->IsEnabled()) m_pPool = nullptr;
    }

    int32_t Count() const { return m_pLoan ? m_pLoan->WorkerCount() : m_pPool ? m_pPool->WorkerCount() : 1; }

    HRESULT Run(int32_t count, PartFunction part) const {
        if (m_pPool) return m_pPool->Run(count, part);
        // The lender gets the address of a local parameter, so it must be done with it when
        // RunParts returns.
        if (m_pLoan) return m_pLoan->RunParts(count, RunGuarded, &part);
        HRESULT answer = S_OK;
        for (int32_t index = 0; index < count; ++index) {
            const HRESULT hr = LOG_HR(RunGuarded(&part, index));
            // A failure does not stop the later parts, and the first one is kept: S_OK, E_FAIL,
            // S_OK answers E_FAIL.
            if (!FAILED(answer)) answer = hr;
        }
        return answer;
    }

private:
    static HRESULT RunGuarded(void* pPart, int32_t index) {
        return Guarded([&] { return (*static_cast<PartFunction*>(pPart))(index); });
    }

    const WorkerLoan* const m_pLoan = g_pWorkerLoan.load(std::memory_order_relaxed);
    std::shared_ptr<CThreadPool> m_pBound;
    CThreadPool* m_pPool = nullptr;
};

int64_t PixelsOf(const MVRECT& rect) {
    return int64_t{rect.Width()} * rect.Height();
}

// Bands of columns stay wide, because narrow ones waste the cache lines at their sides.
int32_t UsualPartCount(const MVRECT& region, Split split, int32_t workers) {
    constexpr int64_t kPixelsOfPart = 32768;
    if (workers == 1 || split != Split::Rows) return workers;
    // With 8 workers, 1920 by 1080 pixels make 2,073,600 / 32768 = 63 parts. A region of 1000 by 4
    // would get 8 but is held to its 4 rows.
    const int64_t parts = std::max<int64_t>(PixelsOf(region) / kPixelsOfPart, workers);
    return static_cast<int32_t>(std::min<int64_t>(parts, region.Height()));
}

}  // namespace

MVRECT SplitRows(const MVRECT& region, int32_t index, int32_t count) {
    if (region.Height() < count) return index == 0 ? region : MVRECT{};
    const Band band = ShareOf(region.Height(), index, count);
    const int32_t top = region.top + band.begin;
    return {region.left, top, region.right, top + band.size};
}

MVRECT SplitColumns4(const MVRECT& region, int32_t index, int32_t count) {
    if (region.Width() < count) return index == 0 ? region : MVRECT{};
    const Band band = ShareOf(region.Width() / 4, index, count);
    const int32_t left = region.left + 4 * band.begin;
    // The last part also takes the columns left over from the groups. A width of 22 in 2 parts has
    // 5 groups: part 0 covers columns 0 to 12, part 1 those from 12 to 22 instead of 20.
    const int32_t right = index == count - 1 ? region.right : left + 4 * band.size;
    return {left, region.top, right, region.bottom};
}

int32_t RegionPartCount() {
    const int32_t workers = RegionWorkerCount();
    return workers == 1 ? 1 : 4 * workers;
}

int32_t RegionWorkerCount() {
    return Workers().Count();
}

HRESULT RunParts(int32_t count, PartFunction part) {
    return Workers().Run(count, part);
}

constinit const WorkerLoan kOwnWorkers{
    [] { return Workers().Count(); },
    [](int32_t count, HRESULT (*part)(void*, int32_t), void* pContext) {
        // Guarded keeps exceptions from leaving through the plain function pointer into the
        // companion.
        return Guarded([&] { return RunParts(count, [&](int32_t index) { return part(pContext, index); }); });
    },
    [] { return static_cast<int32_t>(CurrentInstructionSet()); },
};

HRESULT RunRegion(const MVRECT& source, const MVRECT& destination, Split split, int32_t parts,
                  BorrowedFunction<const RegionPart&> call) {
    if (source.IsEmpty() || destination.IsEmpty()) return S_OK;
    const Workers workers;
    // The larger one sets the number of parts, so enlarging a small source is still spread over
    // the workers.
    const MVRECT& larger = PixelsOf(source) > PixelsOf(destination) ? source : destination;
    const int32_t count = parts > 0 ? parts : UsualPartCount(larger, split, workers.Count());
    const auto cut = split == Split::Rows ? SplitRows : SplitColumns4;
    const auto run = [&](int32_t index) -> HRESULT {
        const RegionPart part{cut(source, index, count), cut(destination, index, count), index, count};
        // A call may get one empty rectangle. With 10 source rows, 1000 destination rows and 30
        // parts, part 0 gets the whole source and the others none, yet each has destination rows
        // to fill.
        return part.source.IsEmpty() && part.destination.IsEmpty() ? S_OK : call(part);
    };
    return workers.Run(count, run);
}

}  // namespace pixora
