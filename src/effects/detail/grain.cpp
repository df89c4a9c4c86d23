/*
 * Lays a grey noise texture over the pixels of a buffer, weighted by a mask. The task works in
 * three steps: Generate finds or makes a texture long enough for the picture, Prepare stretches
 * the part over the input rectangle into a cached buffer of one channel, and Process adds that
 * buffer to the output. The engine shares its longest texture between pictures behind a mutex.
 * Each CGrainData holds a reference of its own, so a texture lives on after the engine has dropped
 * it.
 */
#include "effects/detail/grain.h"

#include <algorithm>

#include "cache/cached_task_data.h"
#include "effects/detail/grain_texture.h"
#include "pixel/image_stretch.h"
#include "pixel/pixel_words.h"
#include "pixel/plane_record.h"
#include "runtime/round.h"
#include "tasks/masked_task.h"

namespace pixora {
namespace {

struct GrainParam {
    const MaskView& mask;
    float fAmount;  // for one step of the mask and one of the texture
    float fBoundary;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/detail/grain.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

constexpr size_t kMaxTexels = size_t{1} << 30;

// A side of 400 gives 280 at a host scale of 1 and 560 at 2. The lower bound of 1 keeps a tiny
// scale from asking for 0 texels, which even a CGrainData without a texture would fit.
int32_t TextureSide(int32_t nSide, const SourceInfo& source) {
    return std::max(Round(static_cast<float>(nSide) * 0.7f * source.fHostScale), 1);
}

size_t TexelsFor(const SourceInfo& source) {
    return static_cast<size_t>(TextureSide(source.picture.nWidth, source)) *
           TextureSide(source.picture.nHeight, source);
}

}  // namespace

bool CGrainData::Fits(const SourceInfo& source) const {
    return TexelsFor(source) <= Texels();
}

HRESULT CGrain::InitGrainData(const SourceInfo& source, CGrainData& data) const {
    if (data.Fits(source)) return S_OK;
    const size_t texels = TexelsFor(source);
    // Refused before the engine's texture is touched, so other pictures keep what they share and
    // data stays as it was.
    if (texels > kMaxTexels) return E_OUTOFMEMORY;
    {
        const std::lock_guard lock(m_lock);
        data.pTexture = m_pLongest;
        if (data.Fits(source)) return S_OK;
        // A texture that is too short is let go here and in data before the longer one is
        // allocated, so its pages can be freed first unless another picture holds them.
        m_pLongest.reset();
    }
    data.pTexture.reset();
    auto texture = std::make_shared<platform::Pages>(platform::Pages::Scratch(texels * sizeof(uint16_t)));
    CHECK_ALLOC(*texture);
    CHECK_HR(GenerateGrainTexture(texture->Data<uint16_t>(), texels));
    data.pTexture = std::move(texture);
    // The lock was free while the texels were made, so another thread may have stored a texture
    // meanwhile. The longer of the two stays.
    const std::lock_guard lock(m_lock);
    if (!m_pLongest || m_pLongest->Size() < data.pTexture->Size()) m_pLongest = data.pTexture;
    return S_OK;
}

HRESULT CGrain::StretchTexture(const SourceInfo& source, const MVRECT& rect, const CGrainData& data,
                               const PixelBuffer& grain) const {
    // The texels are cut into rows by this picture's own texture width, whatever picture they were
    // made for. A sequence that is too short would be read past its end.
    CHECK_PTR(data.Fits(source));
    const int32_t width = source.picture.nWidth, height = source.picture.nHeight;
    const StretchWindow window{TextureSide(width, source), TextureSide(height, source), width, height, rect,
                               MV_STRETCH_IPP_LANCZOS};
    const HostRows texture = Describe(Plane{data.pTexture->Data<uint16_t>(), window.nSourceWidth,
                                            window.nSourceHeight, static_cast<size_t>(window.nSourceWidth)});
    return CImageStretch().StretchImage(texture.Sub(window.SourceRect()), Describe(grain.View()), window);
}

HRESULT CGrain::ApplyGrainMask(const PixelBuffer& pixels, const MaskView& effectMask,
                               const PixelBuffer& grain, const SourceInfo& source,
                               const CGrainSetting& setting) const {
    CHECK_PTR(pixels.pBuffer);
    CHECK_HR(CheckMask(effectMask, pixels));
    if (!effectMask.pBuffer) return S_OK;

    // A buffer of another size gets less. The amount stays finite, so that nothing comes of a mask of 0.
    const double share = setting.dAmount / 100 * (source.fHostScale == 1.0f ? 1 : 0.65);
    // At 100 percent and a host scale of 1, with mask and pixels both up to 255, this is 1 / 255 *
    // 255 / 65535. A full mask of 255 turns it into 1 / 257 of a pixel level for each step of the
    // texture.
    const double amount = share / effectMask.nChannelBoundary * pixels.nChannelBoundary / 65535;
    const GrainParam param{effectMask, static_cast<float>(std::clamp(amount, -1e20, 1e20)),
                           static_cast<float>(pixels.nChannelBoundary)};
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(AddGrain)>::Run(grain.View(), pixels.View(), param);
}

// ---- Tasks ----

namespace {

// The texture over a block, which no edit changes.
struct GrainTaskCache final : BaseTaskCache {
    static constexpr TaskID kTaskID = TASK_GRAIN;
    static constexpr const char* kContent = "Grain";
    static constexpr bool kFollowsInput = false;
    static bool FollowsRevision(const CBaseTaskInfo&) { return false; }

    OwnedPixelBuffer grain;

    HRESULT CreateCache(int32_t width, int32_t height) {
        return CreateScratchBuffer(width, height, 1, grain);
    }
};

using GrainTaskData = CachedTaskData<GrainTaskCache, MaskTaskData>;

struct CSetGrain final : MaskedEffectTask<CGrain, CGrainSetting, CGrainData, GrainTaskData> {
    using Cache = CKeyedDataCache<GrainTaskCache>;

    HRESULT Generate(const GenerateCall& call, CGrainData& data) const override {
        // The setting is not handed on, because the texture depends on the picture's size and the
        // host scale alone.
        return engine().InitGrainData(call.source, data);
    }
    HRESULT Prepare(const PrepareCall& call) const override {
        return call.taskData.Prepare(services(), call.source, [&](GrainTaskCache& entry) {
            return engine().StretchTexture(call.source, call.source.rectInput, *call.data, entry.grain);
        });
    }
    HRESULT Process(const Call& call) const override {
        // Calling front() on an empty list would be undefined, so a call without a mask ends here.
        if (call.taskData.masks.empty()) return E_INVALIDARG;
        return engine().ApplyGrainMask(call.out, call.taskData.masks.front(), call.taskData.cached->grain,
                                       call.source, call.setting);
    }
};

}  // namespace

TaskRows GrainTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetGrain>(TASK_GRAIN, EFFECT_VERSION_6)};
    return kRows;
}

}  // namespace pixora
