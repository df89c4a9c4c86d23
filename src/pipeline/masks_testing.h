// A picture that is painted on, for the tests of masks in renders.
#pragma once

#include "effects/detail/sharpness.h"
#include "effects/tone/exposure.h"
#include "geometry/crop_rotate.h"
#include "masks/brush.h"
#include "masks/show_mask.h"
#include "pipeline/pipeline_testing.h"

namespace pixora::testing {

// Means that stand in front of the task that draws colour-aware dabs, and between that and exposure.
inline constexpr TaskID kBeforeBrush = TASK_VIGNETTE, kBeforeExposure = TASK_WHITE_BALANCE;
// Easel adds these rows to its table, so a MeanSetting that is pushed under either ID runs as an
// in-place mean.
inline constexpr TaskRow kEarlyMeanTasks[] = {MakeTaskRow<MeanTask<true>>(kBeforeBrush, 3),
                                              MakeTaskRow<MeanTask<true>>(kBeforeExposure, 3)};

inline constexpr MaskRef kBrush{MASK_TYPE_BRUSH, 1}, kOtherBrush{MASK_TYPE_BRUSH, 2};
inline constexpr MaskRef kGradient{MASK_TYPE_GRADIENT, 1};

using Points = std::vector<BrushPointInfo>;

// The record keeps only the address of the entry, so the entry must outlive each use of the
// record.
template <class Entry>
BaseMaskInfo RecordOf(MaskType eType, const Entry& entry) {
    BaseMaskInfo record(eType);
    record.pMaskEntries = &entry;
    record.nMaskEntryCount = 1;
    return record;
}

// Masks and settings are pushed in step, so the setting at a position belongs to the mask at that
// position. Two masks with dEV 1.5 give two settings of 1.5.
inline std::shared_ptr<CBaseTaskInfo> Exposing(const std::vector<MaskRef>& masks, double dEV,
                                               int32_t nVersion = 6) {
    const auto exposure = std::make_shared<CExposureSetting>();
    exposure->eEffectVersion = nVersion;
    for (const MaskRef& mask : masks) {
        exposure->AddMask(mask);
        exposure->vecMaskSetting.push_back({dEV});
    }
    return exposure;
}

inline std::shared_ptr<CBaseTaskInfo> Showing(MaskRef mask, MaskColor color = {65535, 65535, 65535}) {
    const auto show = std::make_shared<CShowMaskSetting>();
    show->AddMask(mask);
    show->color = color;
    return show;
}

// A pixel has four samples of 16 bits, so x = 3 starts at sample 12. The picture must have such a
// format; though it is const here, its pixels can be written.
inline uint16_t* PixelOf(const HostPicture& picture, int32_t x, int32_t y) {
    return reinterpret_cast<uint16_t*>(picture.Rows().Row(y)) + 4 * x;
}

// In the working space: noise where a seed is given, else one grey.
inline HostPicture WorkingPhoto(int32_t nWidth, int32_t nHeight, uint16_t nGrey, uint32_t seed = 0) {
    HostPicture photo(nWidth, nHeight, PF_BGRA64, ROMMRGB_SPACE, false, seed);
    for (int32_t y = 0; y < nHeight; ++y) {
        // The span ends with the last pixel, so the padding of the row keeps its guard bytes.
        for (uint16_t& sample : std::span(PixelOf(photo, 0, y), 4 * nWidth)) {
            // An eighth of the noise is at most 8191, so greys up to 57344 cannot wrap: 57344 +
            // 8191 = 65535. Without a seed the sample holds guard bytes, which must not show
            // through.
            sample = static_cast<uint16_t>(nGrey + (seed ? sample / 8 : 0));
        }
    }
    return photo;
}

class Easel : public Studio {
public:
    explicit Easel(const HostPicture& photo, std::initializer_list<RunProperty> on = {}, TaskRows more = {})
        : Studio(photo.Rows(), With(on),
                 {more, BrushTasks(), ShowMaskTasks(), ExposureTasks(), SharpnessTasks(), CropRotateTasks(),
                  kEarlyMeanTasks}),
          m_size(photo.Rows().Rect()) {}

    // Static, because it makes an argument for the base class before the object exists.
    static PropertyBlock With(std::initializer_list<RunProperty> on) {
        PropertyBlock properties = kInitialProperties;
        for (const RunProperty property : on) properties[property] = 1;
        return properties;
    }

    // With the BrushMaskInfo of the first point's mask.
    void Paint(const Points& points, bool bInverse = false, int32_t nBufferID = 0) {
        // An empty list still sends a record, for the mask of kBrush and with a count of 0. All
        // points travel in one record, whose single entry has the mask of the first.
        const BrushMaskInfo entry{points.empty() ? kBrush.nMaskID : points[0].nMaskID, bInverse};
        BaseMaskInfo record = RecordOf(MASK_TYPE_BRUSH, entry);
        record.pBrushPoints = points.data();
        record.nBrushPointCount = static_cast<int32_t>(points.size());
        EXPECT_EQ(S_OK, Master().AddEffectInfo(nBufferID, record));
    }
    void Send(const GradientInfo& gradient, int32_t nBufferID = 0) {
        EXPECT_EQ(S_OK, Master().AddEffectInfo(nBufferID, RecordOf(MASK_TYPE_GRADIENT, gradient)));
    }
    void ClearStrokes(MaskRef brush) {
        EXPECT_EQ(S_OK, Master().ClearEffectInfo(0, TASK_BRUSH, &brush.nMaskID));
    }

    // As a host that pushes all its edits anew for each render.
    HRESULT Render(const TaskList& tasks, const HostPicture& output, const ROI& region = {}) {
        // Without this the edits of the last render would stay in the list. The copies keep the
        // caller's settings apart from those of the image, so one list can serve several renders.
        Image().ClearTask();
        for (const auto& task : tasks) Push(task->DeepCopy());
        // Named in full, since the overloads here hide the one of the base class.
        return Studio::Render(output, region);
    }
    HostPicture Render(const TaskList& tasks) {
        HostPicture output = Blank();
        EXPECT_EQ(S_OK, Render(tasks, output));
        return output;
    }
    // It has no seed, so each byte is 0xA5 and a pixel that a render leaves out can be told from a
    // black one.
    HostPicture Blank() const { return {m_size.right, m_size.bottom, PF_BGRA64, ROMMRGB_SPACE}; }

private:
    const MVRECT m_size;
};

}  // namespace pixora::testing
