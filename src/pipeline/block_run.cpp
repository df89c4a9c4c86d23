#include "pipeline/block_run.h"

#include <algorithm>
#include <array>

#include "face/face_cache.h"
#include "opencl/memory_pool.h"
#include "opencl/status.h"
#include "pipeline/shared_rows.h"
#include "pipeline/step_time.h"
#include "runtime/thread_pool_holder.h"

namespace pixora {

// The memory of one block at a time: a buffer to read and one to write, each large enough for all blocks.
// Where the render has a twin, they are shared with its device.
class BlockRun::Buffers {
public:
    Buffers(const RenderPlan& plan, const SourceInfo& sourceInfo) : handover(plan) {
        if (std::ranges::any_of(plan.blockTasks, IsTwin)) m_pOpenCL = sourceInfo.render.pOpenCL;
        const auto count = [&](const std::vector<MVRECT>& rects, size_t group) {
            for (size_t i = 0; i < rects.size(); ++i) {
                const size_t rows = rects[i].Height() + RoomAbove(plan, group, i);
                m_nPixels = std::max(m_nPixels, rects[i].Width() * rows);
            }
        };
        count(plan.blocks, plan.groups.size());
        for (size_t i = 0; i < plan.groups.size(); ++i) {
            count(plan.groups[i].in, i);
            count(plan.groups[i].out, i);
        }
    }

    // Gives the other memory back, so that the next tasks need no fresh pages for their planes.
    void ReleaseEarlier() { m_pages[m_nCurrent ^ 1] = {}; }

    // Points the buffer to the memory that the last call did not give, below as many free rows.
    HRESULT Next(const MVRECT& rect, int32_t nRoomAbove, PixelBuffer& buffer) {
        m_nCurrent ^= 1;
        CHECK_HR(m_pOpenCL ? TakeBlock(buffer) : TakePages(buffer));
        buffer.nWidth = rect.Width();
        buffer.nHeight = rect.Height();
        buffer.nStride = rect.Width() * 4;
        buffer.pBuffer += static_cast<ptrdiff_t>(buffer.nStride) * nRoomAbove;
        return S_OK;
    }

    RowHandover handover;

private:
    size_t Bytes() const { return m_nPixels * 4 * sizeof(uint16_t); }

    HRESULT TakePages(PixelBuffer& buffer) {
        platform::Pages& pages = m_pages[m_nCurrent];
        if (!pages) pages = platform::Pages::Scratch(Bytes());
        CHECK_ALLOC(pages);
        buffer.pBuffer = pages.Data<uint16_t>();
        return S_OK;
    }

    HRESULT TakeBlock(PixelBuffer& buffer) {
        return OclGuarded("CImage::m_fnProcessBlock", [&] {
            OclBlock& block = m_blocks[m_nCurrent];
            if (!block) block = m_pOpenCL->Alloc(Bytes());
            m_pOpenCL->ToHost(block.get());
            buffer.pBuffer = static_cast<uint16_t*>(block.get());
        });
    }

    CMemoryPool* m_pOpenCL = nullptr;
    size_t m_nPixels = 0;
    int m_nCurrent = 0;
    std::array<platform::Pages, 2> m_pages;
    std::array<OclBlock, 2> m_blocks;
};

HRESULT BlockRun::Run(bool bSideBySide) const {
    const auto count = static_cast<int32_t>(m_plan.blocks.size());
    const auto pool = g_ThreadPoolPtr.Get();
    if (!bSideBySide || !pool) {
        Buffers buffers(m_plan, m_sourceInfo);
        for (int32_t i = 0; i < count; ++i) {
            const HRESULT hr = RunBlock(i, buffers);
            if (FAILED(hr)) return hr;
        }
        return S_OK;
    }

    struct ImageThreadProc final : ThreadProc {
        const BlockRun* run = nullptr;
        int32_t index = 0;
        HRESULT Run() override {
            DbgLog("[ImageThreadProc] block (%d) start", index);
            Buffers buffers(run->m_plan, run->m_sourceInfo);
            const HRESULT hr = run->RunBlock(index, buffers);
            DbgLog("[ImageThreadProc] block (%d) End", index);
            return hr;
        }
    };
    std::array<ImageThreadProc, kMaxBlocks> procs;
    std::array<ThreadProc*, kMaxBlocks> jobs{};
    for (int32_t i = 0; i < count; ++i) {
        procs[i].run = this;
        procs[i].index = i;
        jobs[i] = &procs[i];
    }
    const HRESULT hr = pool->Execute({jobs.data(), static_cast<size_t>(count)});
    return FAILED(hr) ? hr : S_OK;
}

HRESULT BlockRun::RunBlock(int32_t index, Buffers& buffers) const {
    DbgLog("Block(%d) Start", index);
    const MVRECT& block = m_plan.blocks[index];
    MVRECT rect = block;  // what the buffer shows
    PixelBuffer buffer;
    if (!m_plan.snapshot.empty()) {
        rect = m_plan.snapshot[index];
        CHECK_HR(buffers.Next(rect, 0, buffer));
        CHECK_HR(m_imageCache.GetCacheBlock(buffer, index, SNAPSHOT_CACHE));
    } else {
        if (!m_plan.groups.empty()) rect = m_plan.groups.front().in[index];
        CHECK_HR(Read(index, rect, buffers, buffer));
    }
    CHECK_HR(m_fnProcessBlockGroups(index, buffers, buffer, rect));
    CHECK_HR(m_fnWriteBlockOutput(block, buffer.Sub(RelativeTo(block, rect))));
    DbgLog("Block(%d) End", index);
    return S_OK;
}

HRESULT BlockRun::Read(int32_t index, const MVRECT& rect, Buffers& buffers, PixelBuffer& buffer) const {
    const HostRows source = m_sourceInfo.picture.Sub(rect);
    buffer.nColorDepth = source.nColorDepth;
    buffer.nChannelBoundary = source.nChannelBoundary;
    buffer.eColorSpace = source.eColorSpace;
    std::ranges::copy(source.byHostData, buffer.byHostData.begin());

    // Where nothing will be written into the buffer, the picture itself will do.
    const auto onlyReads = [&](const TaskGroup& group) {
        return !group.bInPlace && !m_sourceInfo.render.pOpenCL &&
               !group.tasks.front().processor->ConvertsInput(source.eColorSpace);
    };
    const bool bOnlyRead = m_plan.groups.empty() || onlyReads(m_plan.groups.front());
    if (bOnlyRead && source.pBuffer && !m_plan.pFaceCache) {
        buffer.pBuffer = reinterpret_cast<uint16_t*>(source.Row(0));
        buffer.nWidth = source.nWidth;
        buffer.nHeight = source.nHeight;
        buffer.nStride = source.nStride / 2;
        return S_OK;
    }
    const StepTime time(PERFORMANCE_PREPARE,
                        m_sourceInfo.render.pOpenCL ? "(OCL)Create Buffer" : "Create Buffer");
    CHECK_HR(buffers.Next(rect, RoomAbove(m_plan, 0, index), buffer));
    if (m_plan.pFaceCache) return m_plan.pFaceCache->Read(m_sourceInfo.picture, rect, buffer);
    return ReadHostRows(source, source.Rect(), buffer);
}

HRESULT BlockRun::m_fnProcessBlockGroups(int32_t index, Buffers& buffers, PixelBuffer& buffer,
                                         MVRECT& rect) const {
    SourceInfo sourceInfo = m_sourceInfo;
    sourceInfo.rectBlock = m_plan.blocks[index];
    sourceInfo.nBlockIndex = index;

    size_t first = m_plan.nStartIndex;
    for (size_t i = m_plan.nStartGroup; i < m_plan.groups.size(); ++i, first = 0) {
        const TaskGroup& group = m_plan.groups[i];
        const MVRECT& in = sourceInfo.rectInput = group.in[index];
        const MVRECT& out = sourceInfo.rectOutput = group.out[index];
        sourceInfo.nBlockOverlap = group.nBlockOverlap;
        DbgLog("Group(%zu) Start index: (%zu) input: (%d, %d, %d, %d)", i, first, in.left, in.top, in.right,
               in.bottom);
        const std::span tasks = std::span(group.tasks).subspan(first);

        CHECK_HR(buffers.handover.Complete(i, index, buffer, rect));
        PixelBuffer input = buffer.Sub(RelativeTo(in, rect));
        if (group.bInPlace) {
            CHECK_HR(m_runner.m_fnProcess(tasks, sourceInfo, input, input));
            buffer = input.Sub(RelativeTo(out, in));
        } else {
            PixelBuffer output = input;
            CHECK_HR(buffers.Next(out, RoomAbove(m_plan, i, index), output));
            CHECK_HR(m_runner.m_fnProcess(tasks, sourceInfo, input, output));
            output.nColorDepth = input.nColorDepth;
            output.nChannelBoundary = input.nChannelBoundary;
            output.eColorSpace = input.eColorSpace;
            buffer = output;
            buffers.ReleaseEarlier();
        }
        rect = out;
        DbgLog("Group(%zu) End output: (%d, %d, %d, %d)", i, out.left, out.top, out.right, out.bottom);
    }
    return S_OK;
}

HRESULT BlockRun::m_fnWriteBlockOutput(const MVRECT& block, const PixelBuffer& buffer) const {
    const auto view = std::make_shared<COutputBufferSetting>(m_output);
    const int32_t row = block.top - m_plan.rectSource.top;
    view->nHeight = block.Height();
    if (view->ppBuffer && view->bChunk) {
        view->ppBuffer += row;
    } else if (view->pBuffer && !view->bChunk) {
        view->pBuffer += static_cast<ptrdiff_t>(view->nStride) * row;
    } else {
        return S_OK;
    }
    PixelBuffer input = buffer;
    return m_runner.RunTask({view, m_plan.outputProcessor}, m_sourceInfo, input, input);
}

}  // namespace pixora
