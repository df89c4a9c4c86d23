/*
 * Runs clarity on an OpenCL device with the blur made by the processor, band by band from the top.
 * While the calling thread blurs a band, a pool thread launches the kernel for the band before, so
 * the two overlap in time. Two blur buffers take turns, and a wait before each start keeps at most
 * one kernel job going. Errors of a job surface at that wait.
 */
#include <algorithm>
#include <functional>
#include <future>

#include "effects/light/clarity_task.h"
#include "effects/light/clarity_weights.h"
#include "effects/twins.h"
#include "opencl/kernel.h"
#include "runtime/async_pool.h"
#include "runtime/copy_plane.h"
#include "strategies/box_blur.h"

namespace pixora {
namespace {

constexpr int32_t kMostBands = 16;

// One job at a time beside the calling thread. It has ended when this goes.
class Beside {
public:
    // Jobs refer to locals of RunBands. When an error makes it return early, this wait keeps those
    // locals alive until the job is done.
    ~Beside() { Wait(); }

    // Needs a Wait after the job before, or that job's result would be replaced unread.
    HRESULT Start(std::function<HRESULT()> job) {
        CHECK_PTR(m_pThreads);
        // A packaged task can only be moved, while a std::function must be copyable; the shared
        // pointer makes the submitted lambda copyable.
        const auto task = std::make_shared<std::packaged_task<HRESULT()>>(std::move(job));
        std::future<HRESULT> result = task->get_future();
        CHECK_HR(m_pThreads->Submit([task] { (*task)(); }));
        // Stored only once the job has been accepted, so that Wait never asks for the result of a
        // job that was refused.
        m_result = std::move(result);
        return S_OK;
    }
    // Taking the result empties the future, so a further Wait, such as the destructor's, returns
    // S_OK at once.
    HRESULT Wait() { return m_result.valid() ? m_result.get() : S_OK; }

private:
    const std::shared_ptr<CAsyncThreadPool> m_pThreads = g_AsyncThreadPoolPtr.Get();
    std::future<HRESULT> m_result;
};

// Bands of equal height, the last with the rest. The blur can hand its sums on only from bands that hold a
// window.
struct Bands {
    Bands(int32_t nRows, int32_t nRadius)
        : nHeight(nRows), nCount(std::clamp(nRows / (2 * nRadius + 1), 1, kMostBands)) {}

    int32_t Top(int32_t i) const { return i < nCount ? nHeight / nCount * i : nHeight; }
    // The last band takes the remainder: 3000 rows in 16 bands are 187 each, but 195 in the last.
    // The blur buffers are sized by it.
    int32_t Tallest() const { return nHeight - Top(nCount - 1); }
    // The blur hands its running sums from band to band in SubSumCache, so it has to know where
    // the chain begins and ends. A lone band does neither.
    CacheMode Mode(int32_t i) const {
        if (i == 0) return nCount == 1 ? CacheMode::WholeImage : CacheMode::FirstBand;
        return i + 1 < nCount ? CacheMode::MiddleBand : CacheMode::LastBand;
    }

    const int32_t nHeight, nCount;
};

// The processor blurs one band while the device finishes the band before. Nothing is cached.
class CSetClarityOCL final : public CSetClarity {
    // Replaces the base class's step, which would blur the whole input into the cache before
    // Process.
    HRESULT Prepare(const PrepareCall&) const override { return S_OK; }

    HRESULT Process(const Call& call) const override {
        return OclGuarded("CClarityAdjuster::Clarity_OCL", [&] { return RunBands(call); });
    }

    HRESULT RunBands(const Call& call) const {
        CMemoryPool& pool = *call.source.render.pOpenCL;
        const int32_t width = call.in.nWidth;
        const int32_t nRadius =
            engine().GetNeighborSize(call.source.picture.nWidth, call.source.picture.nHeight);
        const Bands bands(call.in.nHeight, nRadius);

        // The blur must not see the rows that the kernel has changed.
        const auto original = pool.AllocPlane<uint16_t>(width, call.in.nHeight, 4);
        const OclMemory eKind = pool.Target().bFineGrain ? OclMemory::FineGrain : OclMemory::BufferObject;
        const OclPlane<uint16_t> blurs[] = {pool.AllocPlane<uint16_t>(width, bands.Tallest(), 4, eKind),
                                            pool.AllocPlane<uint16_t>(width, bands.Tallest(), 4, eKind)};
        // The processor is about to read or write these four planes, so they go to the host first.
        for (const uint16_t* const plane : {call.in.pBuffer, original.first, blurs[0].first, blurs[1].first})
            pool.ToHost(plane);
        CHECK_HR(CopyPlane<uint16_t>(call.in.View(), original));

        SubSumCache sums;
        Beside worker;
        for (int32_t i = 0; i < bands.nCount; ++i) {
            const MVRECT band{0, bands.Top(i), width, bands.Top(i + 1)};
            // The job of band i - 1 may still be reading the other buffer. This one was last used
            // by band i - 2, whose job was waited for before that one started.
            const OclPlane<uint16_t>& blur = blurs[i % 2];
            CHECK_HR(CFastBlurStrategy().BlurARGB(original.Row(band.top), blur.first, width, band.Height(),
                                                  4 * width, 4 * width, nRadius, &sums, bands.Mode(i)));
            CHECK_HR(worker.Wait());
            // The band is copied because it ends with the loop's turn. The call and the blur
            // buffer outlive the worker and go by reference.
            CHECK_HR(worker.Start([&call, &blur, band] { return ProcessClarity(call, band, blur); }));
        }
        return worker.Wait();
    }

    // Hands the blur's buffer back itself: a map of the calling thread would wait behind the next kernel.
    static HRESULT ProcessClarity(const Call& call, const MVRECT& band, const OclPlane<uint16_t>& blur) {
        MVRECT wanted = call.source.OutputInInput();
        wanted.top = std::max(wanted.top, band.top);
        wanted.bottom = std::min(wanted.bottom, band.bottom);
        // A band that lies wholly in the margin has nothing to write. Its blur was still needed
        // for the sums of the next band.
        if (wanted.top >= wanted.bottom) return S_OK;
        return OclGuarded("CClarityAdjuster::ProcessClarity", [&] {
            CMemoryPool& pool = *call.source.render.pOpenCL;
            const auto fGain = static_cast<float>(CClarityAdjuster::GetGain(call.setting.nClarity));
            OclLaunch(pool, {"clarity.cl", "DoClarity_pipeline"}, wanted.Width(), wanted.Height(),
                      {OclReads(call.in.Sub(wanted)), OclReads(blur.Sub(RelativeTo(wanted, band))),
                       OclWrites(call.out.Sub(wanted)), OclValue(fGain),
                       OclTable(ClarityWeights(call.in).Table())});
            pool.ToHost(blur.first);
        });
    }
};

}  // namespace

TaskRows ClarityTwins() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetClarityOCL>(TASK_CLARITY, EFFECT_VERSION_3, TaskDevice::OpenCL),
    };
    return kRows;
}

}  // namespace pixora
