// What the tests of renders have in common: host pictures with guards, and tasks that blur.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <random>
#include <vector>

#include "pipeline/cache_buffer_task.h"
#include "pipeline/master_image.h"
#include "pixel/working_space.h"
#include "runtime/copy_plane.h"
#include "runtime/kernel_testing.h"
#include "tasks/information_task.h"
#include "tasks/output_task.h"

namespace pixora::testing {

// A picture of the host, in one block or with rows apart and upside down. Padding and what lies around is
// compared too.
class HostPicture {
public:
    HostPicture(int32_t width, int32_t height, PixelFormat format, ColorSpace space, bool bRowsApart = false,
                uint32_t seed = 0)
        : m_bRowsApart(bRowsApart) {
        m_output.nWidth = width;
        m_output.nHeight = height;
        // Each row ends in 24 bytes of padding: 30 pixels of 4 bytes give a stride of 144.
        m_output.nStride = width * PixelLayoutOf(format).BytesPerPixel() + 24;
        m_output.ePixelFormat = format;
        m_output.eColorSpace = space;
        m_bytes.assign(static_cast<size_t>(m_output.nStride) * height + 2 * kEdge, 0xA5);
        std::minstd_rand random(seed);
        // A seed of 0 ends the loop at once and leaves 0xA5 everywhere. Rows are filled from the
        // top of the picture, so a seed gives the same pixels whichever way they lie in memory.
        for (int32_t y = 0; seed && y < height; ++y) {
            uint8_t* row = Rows().Row(y);
            // The generator goes by reference, as a copy would start each row with the same
            // numbers. The padding stays as it is.
            std::generate_n(row, m_output.nStride - 24, std::ref(random));
        }
    }

    HostRows Rows() const { return OutputRows(Output()); }
    // The pointers are made anew for each call and not kept in m_output, so a copied picture
    // points to its own bytes and not to those of its source. They are valid only while this
    // picture lives.
    COutputBufferSetting Output() const {
        COutputBufferSetting output = m_output;
        if (!m_bRowsApart) {
            output.pBuffer = m_bytes.data() + kEdge;
            return output;
        }
        // After the first call the size no longer changes, so row pointers that were handed out
        // earlier stay valid.
        m_rows.resize(output.nHeight);
        for (int32_t y = 0; y < output.nHeight; ++y) {
            // The top row lies last in memory: with 30 rows, row 0 starts 29 strides behind the
            // edge.
            m_rows[y] =
                m_bytes.data() + kEdge + static_cast<size_t>(output.nStride) * (output.nHeight - 1 - y);
        }
        output.bChunk = 1;
        output.ppBuffer = m_rows.data();
        return output;
    }

    // Copies a rectangle of another picture of the same format to the start of this one.
    void Paste(const HostPicture& other, const MVRECT& rect) {
        // Only pixels are copied, no padding. This picture must be at least as large as the
        // rectangle.
        const size_t bytes =
            static_cast<size_t>(rect.Width()) * PixelLayoutOf(m_output.ePixelFormat).BytesPerPixel();
        for (int32_t y = 0; y < rect.Height(); ++y) {
            std::copy_n(other.Rows().Sub(rect).Row(y), bytes, Rows().Row(y));
        }
    }

    // The pixels count, not how the rows lie.
    friend bool operator==(const HostPicture& a, const HostPicture& b) {
        // Stands for the width and takes in the padding, so a write past the end of a row makes
        // two pictures differ.
        const int32_t padded = a.m_output.nStride;
        if (a.m_output.nHeight != b.m_output.nHeight || padded != b.m_output.nStride) return false;
        for (int32_t y = 0; y < a.m_output.nHeight; ++y) {
            if (!std::equal(a.Rows().Row(y), a.Rows().Row(y) + padded, b.Rows().Row(y))) return false;
        }
        // A damaged edge in either picture makes them unequal even where all pixels agree, so each
        // comparison also looks for writes outside the rows.
        const auto edgesIntact = [](const HostPicture& p) {
            const auto isGuard = [](uint8_t byte) { return byte == 0xA5; };
            return std::all_of(p.m_bytes.begin(), p.m_bytes.begin() + kEdge, isGuard) &&
                   std::all_of(p.m_bytes.end() - kEdge, p.m_bytes.end(), isGuard);
        };
        return edgesIntact(a) && edgesIntact(b);
    }

private:
    static constexpr size_t kEdge = 64;

    bool m_bRowsApart;
    COutputBufferSetting m_output;
    mutable std::vector<uint8_t> m_bytes;
    mutable std::vector<uint8_t*> m_rows;
};

// Replaces all edits of a buffer.
inline void SetTasks(CImage& image, const TaskList& tasks) {
    image.ClearTask();
    image.PushTasks(tasks, {});
}

// The mean over a square, cut off at the edges of the input.
struct MeanSetting final : CBaseEffectSetting {
    int32_t nRadius = 0;
    bool bFromData = false;  // the radius comes from effect data
    bool bMerge = false;     // takes over the radius of a newer setting
    // Returned by the mean or the measurement only after its work is done, so a failure comes with
    // results already written.
    HRESULT hrResult = S_OK;
    // The same for CreateEffectData, which then leaves a radius of 99 behind.
    HRESULT hrData = S_OK;
    std::function<void(const SourceInfo&)> atStart;  // a cached mean only starts if it has to

    MeanSetting(TaskID task, int32_t radius) : nRadius(radius) { eTaskID = task; }
    std::shared_ptr<CBaseTaskInfo> DeepCopy() const override { return std::make_shared<MeanSetting>(*this); }
    // atStart and bMerge do not count: a setting with a new hook but the same radius passes as
    // unchanged, and a cached mean may be reused for it.
    bool IsEqual(const CBaseTaskInfo* other) const override {
        const auto* mean = dynamic_cast<const MeanSetting*>(other);
        return mean && mean->nRadius == nRadius && mean->bFromData == bFromData &&
               mean->hrResult == hrResult && mean->hrData == hrData;
    }
    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        // The older setting decides whether it merges. It then takes over everything from the
        // newer one, bMerge and the hook included, so a newer setting without bMerge ends the
        // merging.
        if (!bMerge) return S_FALSE;
        *this = static_cast<const MeanSetting&>(*other);
        return S_OK;
    }
    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_NOTIMPL; }
};

struct MeanData final : CBaseEffectData {
    int32_t nRadius = -1;
    float fHostScale = 0;

    // The radius is in pixels of one host scale, so data made for a buffer of another size must
    // not be used.
    bool Fits(const SourceInfo& sourceInfo) const override { return sourceInfo.fHostScale == fHostScale; }
};

// Both rectangles are in the same coordinates, and each buffer starts at the corner of its own.
// The output rectangle must lie within the input's, or a window could be empty and the count 0.
// The buffers must not share pixels, since later windows would read means already written. At a
// corner with radius 1 the window shrinks from 9 pixels to 4.
inline void Mean(const PixelBuffer& in, const MVRECT& rectIn, const PixelBuffer& out, const MVRECT& rectOut,
                 int32_t radius) {
    for (int32_t y = rectOut.top; y < rectOut.bottom; ++y) {
        const int32_t top = std::max(y - radius, rectIn.top),
                      bottom = std::min(y + radius + 1, rectIn.bottom);
        for (int32_t x = rectOut.left; x < rectOut.right; ++x) {
            const int32_t left = std::max(x - radius, rectIn.left);
            const int32_t right = std::min(x + radius + 1, rectIn.right);
            uint32_t sum[4] = {};
            for (int32_t v = top; v < bottom; ++v) {
                const uint16_t* pixel = in.At(left - rectIn.left, v - rectIn.top);
                // The row is read as a plain run of samples, and i % 4 picks the channel.
                for (int32_t i = 0; i < (right - left) * 4; ++i) sum[i % 4] += pixel[i];
            }
            // The 32-bit sums hold up to 65537 pixels at full value, which is enough for a radius
            // of 127 with its 255 * 255 = 65025. The division rounds down.
            const uint32_t count = (bottom - top) * (right - left);
            for (int c = 0; c < 4; ++c) {
                out.At(x - rectOut.left, y - rectOut.top)[c] = static_cast<uint16_t>(sum[c] / count);
            }
        }
    }
}

// The mean of a block's input, kept for the next render.
struct MeanTaskCache final : BaseTaskCache {
    static constexpr TaskID kTaskID = TASK_SATURATION;
    static constexpr const char* kContent = "Mean";
    OwnedPixelBuffer mean;

    HRESULT CreateCache(int32_t width, int32_t height) {
        return CreatePixelBuffer(width, height, width * 4, 16, 65535, mean);
    }
    // Goes by IsEqual, so other result codes make an entry stale too, but another hook does not.
    static bool IsSettingChanged(const CBaseTaskInfo& previous, const CBaseTaskInfo& current) {
        return !previous.IsEqual(&current);
    }
};

// Carries the cached entry from PrepareTask to ProcessTask.
struct MeanTaskData final : BaseTaskData {
    CachedData<MeanTaskCache> cached;
};

// Something beside the settings that widens the means of one task.
struct KeptRadius {
    TaskID eTaskID = TASK_NONE;
    int32_t nMore = 0;
    // MeanTask passes this on as its kept revision, since a change of nMore does not show in any
    // setting.
    Revision nRevision = 0;
};

// With kInPlace, input and output share their pixels. With kCached, PrepareTask computes the mean
// into a cache entry and ProcessTask merely copies it; otherwise ProcessTask does all the work.
template <bool kInPlace, bool kCached = false>
class MeanTask : public CBaseTaskProcessor {
public:
    MeanTask() : CBaseTaskProcessor(kGlobalTask) {}
    bool IsInPlace() const override { return kInPlace; }
    int32_t GetOverlapSize(const SourceInfo&, const CBaseTaskInfo& task) const override {
        return Cast(task).nRadius;
    }
    // A mean reads nRadius pixels beyond each side: with radius 3, {10, 10, 20, 20} needs {7, 7,
    // 23, 23}. Nothing is cut off at the picture's edges here.
    MVRECT GetSourceROI(const SourceInfo&, const CBaseTaskInfo& task, const MVRECT& rect) const override {
        const int32_t r = Cast(task).nRadius;
        return {rect.left - r, rect.top - r, rect.right + r, rect.bottom + r};
    }
    HRESULT CreateEffectData(const CBaseTaskInfo& task, const SourceInfo& sourceInfo,
                             const CBaseEffectData* linked,
                             std::unique_ptr<CBaseEffectData>& effectData) const override {
        const MeanSetting& setting = Cast(task);
        if (!setting.bFromData) return E_NOTIMPL;
        if (!effectData) effectData = std::make_unique<MeanData>();
        auto& data = static_cast<MeanData&>(*effectData);
        data.fHostScale = sourceInfo.fHostScale;
        // A linked measurement wins over the setting. Otherwise the radius is scaled to the buffer
        // and cut to a whole number: at a host scale of 2, 4 becomes 2 and 3 becomes 1.
        data.nRadius = linked ? static_cast<const MeanData*>(linked)->nRadius
                              : static_cast<int32_t>(static_cast<float>(setting.nRadius) / data.fHostScale);
        // Data that is used in spite of the failure gives itself away by a far stronger blur.
        if (FAILED(setting.hrData)) data.nRadius = 99;  // half done
        return setting.hrData;
    }

private:
    // Unchecked, so a table may list these tasks only under IDs whose settings are MeanSetting.
    static const MeanSetting& Cast(const CBaseTaskInfo& task) {
        return static_cast<const MeanSetting&>(task);
    }
    KeptRadius KeptFor(const CBaseTaskInfo& task) const {
        const auto& kept = services().buffer.template Get<KeptRadius>();
        // For every other task the default applies, which widens nothing.
        return kept.eTaskID == task.eTaskID ? kept : KeptRadius();
    }
    Revision GetKeptRevision(const SourceInfo&, const CBaseTaskInfo& task) const override {
        return KeptFor(task).nRevision;
    }
    HRESULT GetRadius(const MeanSetting& setting, const CBaseEffectData* data, int32_t& radius) const {
        // Data is required once the setting asks for it; on this error the caller's radius stays
        // untouched.
        if (setting.bFromData && !data) return E_POINTER;
        radius = setting.bFromData ? static_cast<const MeanData*>(data)->nRadius : setting.nRadius;
        radius += KeptFor(setting).nMore;
        return S_OK;
    }
    HRESULT PrepareTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task, const PixelBuffer& input,
                        const CBaseEffectData* pEffectData,
                        std::unique_ptr<BaseTaskData>& taskData) const override {
        if (!kCached) return S_OK;
        const MeanSetting& setting = Cast(task);
        auto data = std::make_unique<MeanTaskData>();
        const auto compute = [&](MeanTaskCache& entry) {
            // The hook sits inside the computation, so it stays silent when a kept mean is used.
            if (setting.atStart) setting.atStart(sourceInfo);
            int32_t radius = 0;
            const HRESULT hr = GetRadius(setting, pEffectData, radius);
            Mean(input, input.Rect(), entry.mean, entry.mean.Rect(), radius);
            // The entry is already filled when an error is returned, so its content does not tell
            // whether the computation succeeded.
            return FAILED(hr) ? hr : setting.hrResult;
        };
        const HRESULT hr =
            data->cached.Prepare(services(), sourceInfo.nBlockIndex, sourceInfo.rectInput, compute);
        // Handed over on failure as well; the result was taken before the move.
        taskData = std::move(data);
        return hr;
    }
    HRESULT ProcessTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task, BaseTaskData& taskData,
                        const PixelBuffer& input, PixelBuffer& output) const override {
        const MeanSetting& setting = Cast(task);
        if (!kCached && setting.atStart) setting.atStart(sourceInfo);
        if (kCached) {
            // PrepareTask has already reported hrResult for this entry, so the copy's own result
            // is all that is left to return.
            const PixelBuffer& mean = static_cast<MeanTaskData&>(taskData).cached->mean;
            return CopyPlane<uint16_t>(mean.View(), output.View());
        }
        int32_t radius = 0;
        if (const HRESULT hr = GetRadius(setting, taskData.pEffectData, radius); FAILED(hr)) return hr;
        if (kInPlace) {
            // Input and output share pixels, and a window must not read neighbours that are
            // already replaced.
            OwnedPixelBuffer copy;
            if (const HRESULT hr = CopyPixelBuffer(input, copy); FAILED(hr)) return hr;
            Mean(copy, copy.Rect(), output, output.Rect(), radius);
        } else {
            // The input is larger than the output by the overlap, and the rectangles line them up:
            // with an input that starts at 7, pixel 10 is read at offset 3.
            Mean(input, sourceInfo.rectInput, output, sourceInfo.rectOutput, radius);
        }
        return setting.hrResult;
    }
};

struct CachedMeanTask final : MeanTask<true, true> {
    using Cache = CKeyedDataCache<MeanTaskCache>;
};

// Finds the radius of its setting.
struct MeanInfoTask final : InformationTask<CBaseEffect, MeanSetting, MeanData> {
    HRESULT Measure(const Call& call, MeanData& record) const override {
        if (call.setting.atStart) call.setting.atStart(call.source);
        // The radius comes from the setting and not from the image, so a test decides what is
        // found. It is set before the result is returned, even for a failure.
        record.nRadius = call.setting.nRadius;
        return call.setting.hrResult;
    }
    // The host scale is left out, so records with equal radii count as the same.
    bool IsSameRecord(const MeanData& then, const MeanData& now) const override {
        return then.nRadius == now.nRadius;
    }
};

// In the order in which they run.
inline constexpr TaskID kInPlace3 = TASK_TONE, kInPlace5 = TASK_LEVEL, kOwnOutput4 = TASK_CLARITY,
                        kInPlace2 = TASK_SATURATION, kOwnOutput1 = TASK_HSL_COLOR;
// Tasks in place alternate with tasks that have an output of their own. kInPlace2 is the one with
// a cached mean, and its ID is the one that MeanTaskCache names.
inline constexpr TaskRow kMeanTasks[] = {
    MakeTaskRow<MeanTask<true>>(kInPlace3, 3),    MakeTaskRow<MeanTask<true>>(kInPlace5, 3),
    MakeTaskRow<MeanTask<false>>(kOwnOutput4, 3), MakeTaskRow<CachedMeanTask>(kInPlace2, 3),
    MakeTaskRow<MeanTask<false>>(kOwnOutput1, 3),
};

// A task that takes its radius from an information task, which measures the information image.
inline constexpr TaskID kLinked = TASK_HDR, kInfo = TASK_HDR_INFO;
// The first row names kInfo as its source, so the MeanData that MeanInfoTask fills arrives as
// linked in CreateEffectData.
inline constexpr TaskRow kLinkedTasks[] = {
    MakeTaskRow<MeanTask<true>>(kLinked, 3, TaskDevice::Cpu, kInfo),
    MakeTaskRow<MeanInfoTask>(kInfo, 3),
};

inline std::shared_ptr<MeanSetting> MakeMean(TaskID task, int32_t radius) {
    return std::make_shared<MeanSetting>(task, radius);
}

// An engine object's part in renders, with one picture and one buffer of it.
class Studio {
public:
    explicit Studio(const HostRows& picture, PropertyBlock properties = kInitialProperties,
                    std::vector<TaskRows> rows = {})
        : m_table(AllRows(std::move(rows))), m_master({picture, 1.0f, properties, &m_engines, &m_table}) {
        EXPECT_EQ(S_OK, m_master.RegisterRatio(0, 1.0f, picture));
    }

    CMasterImage& Master() { return m_master; }
    // The reference is good only while buffer 0 is registered, as the map then keeps the image
    // alive.
    CImage& Image() { return *m_master.GetImage(0); }

    void Push(const std::shared_ptr<CBaseTaskInfo>& task) { Image().PushTasks({task}, {}); }
    HRESULT Render(const HostPicture& output, const ROI& region = {}) {
        // The setting points into the output's pixels and stays in the task list after the render.
        // A later render without a new output needs that picture to be alive still.
        Push(std::make_shared<COutputBufferSetting>(output.Output()));
        return m_master.RunAllTask(0, region);
    }
    TaskList Tasks() {
        TaskList tasks;
        std::shared_ptr<CBaseTaskInfo> task;
        while (Image().GetTask(static_cast<uint32_t>(tasks.size()), task) == S_OK) tasks.push_back(task);
        return tasks;
    }

private:
    static std::vector<TaskRows> AllRows(std::vector<TaskRows> rows) {
        rows.insert(rows.end(), {kOutputTasks, kCacheTasks, kMeanTasks, kLinkedTasks});
        return rows;
    }

    // The master image holds the addresses of the table and the engines, so it comes after both
    // and ends before them.
    const TaskTable m_table;
    CEffectHandler m_engines;
    CMasterImage m_master;
};

}  // namespace pixora::testing
