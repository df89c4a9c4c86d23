/*
 * Renders a picture or a mask through the model of a lens, and offers the rendering as a task.
 * Both calls build the model from the setting and the size of the whole picture, then let a kernel
 * work through the output in rows. The task first tells which part of the source an output
 * rectangle needs, and later renders from an input that must cover that part. The answers are kept
 * for a while, since the same rectangles are asked for repeatedly.
 */
#include "geometry/lens_correction.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "geometry/lens_mapping.h"
#include "geometry/lens_model.h"
#include "pixel/cubic_row.h"
#include "pixel/pixel_words.h"
#include "pixel/plane_record.h"
#include "strategies/mask_plane.h"
#include "tasks/effect_task.h"

namespace pixora {
namespace {

// Defined before the kernels are included below, as they take it as their parameter. The two
// rectangles place the buffers in the whole picture: the window says where the input lies, rectOut
// where the output does.
struct LensCorrectParam {
    const LensModel& lens;
    PictureWindow source;
    MVRECT rectOut;
};

struct LensMaskParam {
    const LensGeometry& lens;
    bool bBack;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "geometry/lens_correction.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT CLensCorrect::ApplyLensCorrect(const PixelBuffer& input, const PixelBuffer& output,
                                       const CLensCorrectSetting& setting, int32_t nSrcWidth,
                                       int32_t nSrcHeight, const MVRECT& rectROIIn,
                                       const MVRECT& rectROIOut) const {
    CHECK_PTR(input.pBuffer);
    CHECK_PTR(output.pBuffer);
    // Built for the whole picture and not for the rectangle, so that a part gets the same pixels
    // as a full render.
    const LensModel lens(setting, nSrcWidth, nSrcHeight);
    const PictureWindow source{input, rectROIIn.left, rectROIIn.top, nSrcWidth, nSrcHeight};
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(CorrectPixels)>::Run(
        input.View(), output.View(), {lens, source, rectROIOut}, {.source = output.Rect()});
}

HRESULT CLensCorrect::ApplyLensCorrectMask(const BufferData& inputMask, const CLensCorrectSetting& setting,
                                           LensDirection direction, const BufferData& outputMask) const {
    CHECK_PTR(inputMask.pBuffer);
    CHECK_PTR(outputMask.pBuffer);
    const int32_t width = inputMask.nWidth, height = inputMask.nHeight;
    // The masks must agree in size, because one geometry serves both. This also keeps empty sizes
    // away from the model.
    if (width < 1 || height < 1 || outputMask.nWidth != width || outputMask.nHeight != height ||
        inputMask.nStride < width || outputMask.nStride < width)
        return E_INVALIDARG;

    // A mask needs only the places and not the gain in brightness, so the geometry is enough. It
    // is scaled to the mask, which may be smaller than the picture.
    const LensGeometry lens(setting, width, height);
    ConstMaskPlane from = SamplesOf(inputMask);
    const MaskPlane to = SamplesOf(outputMask);
    OwnedMask copy;
    // The output may be the input, and a byte is generally read elsewhere than it is written, so
    // the kernel would meet bytes it has already replaced. The copy has to live until Run returns.
    CHECK_HR(KeepApart(from, to, copy));
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(CorrectMask)>::Run(
        from, to, {lens, direction == LENS_TO_DESTINATION});
}

// ---- Tasks ----

namespace {

// What the last rectangles read. Finding it walks their whole border, and each render of a preview asks
// twice.
class KnownSourceRects {
public:
    MVRECT Find(const CLensCorrectSetting& setting, const MVRECT& picture, const MVRECT& output) {
        constexpr size_t kMost = 32;
        // All entries rest on one setting and one picture size, so a change of either empties the
        // list. It is also emptied as a whole once it holds 32, which keeps the search short.
        if (!m_setting.IsEqual(&setting) || m_picture != picture || m_known.size() == kMost) {
            m_known.clear();
            m_setting = setting;
            m_picture = picture;
        }
        const auto known = std::ranges::find(m_known, output, &Known::output);
        if (known != m_known.end()) return known->source;
        m_known.push_back({output, LensModel(setting, picture.Width(), picture.Height()).GetSrcROI(output)});
        // Returned by value, so a later call may empty the list.
        return m_known.back().source;
    }

private:
    struct Known {
        MVRECT output, source;
    };

    CLensCorrectSetting m_setting;
    MVRECT m_picture;
    std::vector<Known> m_known;
};

struct CSetLensCorrect final : EffectTask<CLensCorrect, CLensCorrectSetting>, MovesMasks {
    std::shared_ptr<const MaskMapping> GetMaskMapping(const CBaseTaskInfo& task,
                                                      const SourceInfo& info) const override {
        return services().buffer.Get<CLensCorrectMapper>().UpdateSetting(Cast(task), info.picture.nWidth,
                                                                         info.picture.nHeight);
    }
    // The rectangle found here is what ApplyLensCorrect relies on: the input given to Process must
    // hold it.
    MVRECT GetSourceROI(const SourceInfo& info, const CBaseTaskInfo& task,
                        const MVRECT& rectOutput) const override {
        return services().buffer.Get<KnownSourceRects>().Find(Cast(task), info.picture.Rect(), rectOutput);
    }
    // The size is that of the whole picture, while the two rectangles say which parts the buffers
    // show.
    HRESULT Process(const Call& call) const override {
        const SourceInfo& info = call.source;
        return engine().ApplyLensCorrect(call.in, call.out, call.setting, info.picture.nWidth,
                                         info.picture.nHeight, info.rectInput, info.rectOutput);
    }
};

}  // namespace

// TASK_LENS_CORRECT_INFO has no row: masks follow the task that moves the pixels.
TaskRows LensCorrectTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetLensCorrect>(TASK_LENS_CORRECT, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
