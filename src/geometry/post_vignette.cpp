/*
 * Darkens or lightens the host's rows toward the edges of a picture, under a mask whose bytes
 * select weights. Both ApplyPostVignette methods first let PostVignetteShape::Draw bring mask and
 * weights up to date, then fill a style with the tables of their version, and Apply picks the
 * kernel for the pair of pixel formats. The task at the end lends them a shape that outlives the
 * render if the part is small enough, so that a render with the same shape sliders and part skips
 * the drawing.
 */
#include "geometry/post_vignette.h"

#include <immintrin.h>

#include <cmath>
#include <cstring>

#include "effects/tone/exposure_tables.h"
#include "pixel/look_up.h"
#include "pixel/pixel_words.h"
#include "pixel/working_space.h"
#include "platform/prefetch.h"
#include "platform/vectors.h"
#include "strategies/mapping_rules.h"
#include "tasks/task_manager.h"

namespace pixora {
namespace {

struct ToneStyle {
    // One entry for each 16-bit sample: how far the tone curve moves it.
    std::vector<float> moves;
};

struct ExposureStyle {
    std::shared_ptr<const ExposureTables> tables;
    bool bBrighter;
    float gain[256];  // for each byte of the mask
    // A fifth of the stops at that byte, so at most 0.65 when brighter and 0.3 when darker.
    float bend[256];
};

// Holds references only, so style, shape and both pictures have to live until the kernel has run.
template <class Style>
struct PostVignetteParam {
    const Style& style;
    const VignetteWeights& weights;
    int32_t nLowestWithWeight;  // of the mask's bytes
    const HostRows& source;
    const HostRows& destination;
    ColorSpace eEncoding;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "geometry/post_vignette.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

template <class Style, class Sample, int kFrom, int kTo>
using PostVignetteKernel =
    RegionKernel<Split::Rows, INSTRUCTION_SETS(ChangeHostRows<Style, Sample, kFrom, kTo>)>;

// Samples of 8 bits hold 8-bit sRGB whatever sRGB they are called, and so do those of 16 that are called so.
ColorSpace SRGBEncodingOf(const HostRows& rows) {
    return rows.ePixelFormat != PF_BGRA64 || rows.eColorSpace == SRGB_SPACE ? SRGB_SPACE : SRGB64_SPACE;
}

template <class Style>
HRESULT Apply(const Style& style, const PostVignetteShape& shape, ColorSpace eEncoding,
              const HostRows& source, const HostRows& destination) {
    const VignetteWeights& weights = shape.Weights();
    const VignetteMask& mask = shape.Mask();
    CHECK_PTR(source.HasSamples());
    CHECK_PTR(destination.HasSamples());
    const PixelFormat from = source.ePixelFormat, to = destination.ePixelFormat;
    // Four channels may become three, but not the reverse, and the depth has to stay the same.
    // Every other pair leaves a null pointer, which is refused below.
    const auto run = from == PF_BGRA64 && to == PF_BGRA64   ? PostVignetteKernel<Style, uint16_t, 4, 4>::Run
                     : from == PF_BGRA32 && to == PF_BGRA32 ? PostVignetteKernel<Style, uint8_t, 4, 4>::Run
                     : from == PF_BGRA32 && to == PF_BGR24  ? PostVignetteKernel<Style, uint8_t, 4, 3>::Run
                     : from == PF_BGR24 && to == PF_BGR24   ? PostVignetteKernel<Style, uint8_t, 3, 3>::Run
                                                            : nullptr;
    // The mask has one byte for each pixel of the part, so pictures of another size would not
    // match it.
    if (!run || source.Rect() != mask.Rect() || destination.Rect() != source.Rect()) return E_INVALIDARG;
    // The first byte whose weight is not 0. If there is none, this is the number of weights.
    const auto lowest =
        std::ranges::find_if(weights, [](float weight) { return weight != 0; }) - weights.begin();
    // The mask fills both view arguments of the kernel, and the pictures travel in the parameter.
    return run(mask.View(), mask.View(),
               {style, weights, static_cast<int32_t>(lowest), source, destination, eEncoding}, {});
}

}  // namespace

HRESULT PostVignetteShape::Draw(const CVignetteSetting& setting, int32_t nStrength, const PicturePart& part) {
    // The amount counts only through nStrength. Version 6 passes 100 each time, so its amount can
    // move without a new drawing, and under version 3 the amounts -60 and 60 share one mask.
    const Origin origin{setting.nMidpoint, setting.nFeather, setting.nRoundness, nStrength,
                        part.nWidth,       part.nHeight,     part.rect};
    if (m_drawnFrom == origin) return S_OK;
    // Forgotten before the drawing begins: if a step fails, the next call draws again instead of
    // taking half-changed data for finished.
    m_drawnFrom.reset();
    CHECK_HR(CreateMaskCurveMapping(setting.nMidpoint, m_weights));
    CHECK_HR(GetVignetteMask(setting, nStrength, part, m_mask));
    m_drawnFrom = origin;
    return S_OK;
}

HRESULT CPostVignette::ApplyPostVignette(const HostRows& source, const PicturePart& part,
                                         const CVignetteSetting& setting, const HostRows& destination,
                                         PostVignetteShape& shape) const {
    ToneStyle style;
    CHECK_HR(shape.Draw(setting, std::abs(setting.nAmount), part));
    // An amount of -60 asks for the curve of -180. The boundary is 65535 for 8-bit pictures too.
    CHECK_HR(CVignette::m_fnCreateToneMapping(65535, 3 * setting.nAmount, style.moves));
    return Apply(style, shape, SRGBEncodingOf(destination), source, destination);
}

HRESULT CVignette6::ApplyPostVignette(const HostRows& source, const PicturePart& part,
                                      const CVignetteSetting& setting, const HostRows& destination,
                                      PostVignetteShape& shape) const {
    // The mask rises to full strength here, since the amount goes into the stops below.
    CHECK_HR(shape.Draw(setting, 100, part));

    ExposureStyle style{ExposureTables::Get(), setting.nAmount > 0};
    const double share = std::abs(setting.nAmount) / 100.0;
    // An amount of 60 gives 0.6 * 3.25 = 1.95 stops, and -60 gives 0.6 ^ 0.8 * 1.5, about 1 stop.
    const double allStops = style.bBrighter ? share * 3.25 : std::pow(share, 0.8) * 1.5;
    for (size_t i = 0; i < shape.Weights().size(); ++i) {
        const double stops = shape.Weights()[i] * allStops;
        // Rounded while still positive and given its sign afterwards, so both directions round
        // alike: 1.95 stops become 1950 or -1950.
        const auto thousandths = static_cast<int32_t>(stops * 1000 + 0.5);
        style.gain[i] = style.tables->Gain(style.bBrighter ? thousandths : -thousandths);
        style.bend[i] = static_cast<float>(stops / 5);
    }
    const bool bLinear = destination.eColorSpace == ROMMRGB_SPACE;
    return Apply(style, shape, bLinear ? ROMMRGB_SPACE : SRGBEncodingOf(destination), source, destination);
}

// ---- Tasks ----

namespace {

// The shape of a preview, which the sliders of all other tools leave as it is.
class KeptShape final : public RenderWatcher {
public:
    void BeginRender(const SourceInfo& source) override {
        // Once the host's list no longer holds this task, the kept mask is dropped.
        if (source.render.bHostList && !HasTaskId(*source.render.pTasks, TASK_POST_VIGNETTE)) m_shape = {};
    }

    // Null for a photo, whose mask would take too much memory between two renders.
    PostVignetteShape* For(const PicturePart& part) {
        constexpr int64_t kMostPixels = 10'000'000;
        // Widened before the product, which could overflow 32 bits. A part of 3840 x 2160 is kept,
        // one of 6000 x 4000 is not.
        return int64_t{part.rect.Width()} * part.rect.Height() <= kMostPixels ? &m_shape : nullptr;
    }

private:
    PostVignetteShape m_shape;
};

struct CSetPostVignette final : CFinishTaskProcessor {
    using EngineType = CPostVignette;
    using SettingType = CVignetteSetting;

    HRESULT Finish(const CBaseTaskInfo& task, const PicturePart& part, const HostRows& source,
                   const HostRows& destination) const override {
        // Stays empty if the kept shape serves; otherwise it is drawn for this call and goes with
        // it.
        PostVignetteShape own;
        PostVignetteShape* const pKept = services().buffer.Get<KeptShape>().For(part);
        // The call is virtual, so the row of version 6 reaches the CVignette6 method through this
        // same cast.
        return static_cast<const CPostVignette&>(*m_pEngine)
            .ApplyPostVignette(source, part, static_cast<const CVignetteSetting&>(task), destination,
                               pKept ? *pKept : own);
    }
};

}  // namespace

TaskRows PostVignetteTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetPostVignette>(TASK_POST_VIGNETTE, EFFECT_VERSION_3),
        MakeTaskRow<CSetPostVignette, CVignette6>(TASK_POST_VIGNETTE, EFFECT_VERSION_6),
    };
    return kRows;
}

}  // namespace pixora
