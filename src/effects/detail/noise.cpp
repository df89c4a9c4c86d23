/*
 * Removes noise with the denoiser objects of two companion modules, one for photos and one for
 * video. An object is first given a picture and the amounts, then asked for rectangles of the
 * result. Normally the front task prepares one shared object and the blocks fetch their parts from
 * it; with faces or masks, each block prepares the object of its own index from its own pixels.
 * m_rectDenoise holds the region that the shared object is prepared for and guards each request to
 * it. The tail task gives all objects back.
 */
#include "effects/detail/noise.h"

#include <algorithm>

#include "bridges/draxil_loader.h"
#include "bridges/velmor_adapter.h"
#include "runtime/copy_plane.h"
#include "runtime/rect.h"
#include "tasks/detection_task.h"
#include "tasks/mask_blend.h"
#include "tasks/masked_task.h"
#include "tasks/no_setting_task.h"

namespace pixora {
namespace {

HRESULT CheckValues(const CNoiseSetting& s) {
    // The braces make std::minmax return values, so nothing refers to a temporary afterwards. One
    // value out of range is enough to refuse all: 0, 20, 50, 100 and 101 fail by their greatest.
    const auto [nLeast, nMost] = std::minmax({s.nLAmount, s.nLDetail, s.nLThird, s.nCAmount, s.nCDetail});
    return nLeast >= 0 && nMost <= 100 ? S_OK : E_INVALIDARG;
}

bool IsFilm(const CNoiseSetting& setting) {
    return setting.eProcessMode == PROCESS_VIDEO;
}

// The calls on pixel buffers have another code for a missing module.
HRESULT MissingAsFailure(HRESULT hr) {
    return hr == E_POINTER ? E_FAIL : hr;
}

// `place` is where the buffer lies.
DenoiseImage RecordOf(const PixelBuffer& buffer, const MVRECT& place) {
    // The buffer counts its stride in samples of 16 bits, the record in bytes: rows of 36 samples
    // are 72 bytes apart.
    return {.nWidth = buffer.nWidth,
            .nHeight = buffer.nHeight,
            .nStride = buffer.nStride * 2,
            .pData = buffer.pBuffer,
            .nStartX = place.left,
            .nStartY = place.top};
}

// A record cannot say where in its rows a chunked picture begins, so that may need a table of its own.
DenoiseImage RecordOf(const HostRows& rows, std::vector<uint8_t*>& table) {
    DenoiseImage image{
        .nWidth = rows.nWidth, .nHeight = rows.nHeight, .nStride = rows.nStride, .pData = rows.Row(0)};
    if (!rows.ppBuffer) return image;
    // Without an offset in the rows the host's own table serves and this one is left empty. Where
    // it is filled, the record points into it, so the caller must keep it for as long as the
    // record is in use.
    table.resize(rows.nFirstByte ? rows.nHeight : 0);
    for (size_t y = 0; y < table.size(); ++y) table[y] = rows.Row(static_cast<int32_t>(y));
    image.nStride = 1;
    // From here pData leads to row pointers and no longer to samples. The record does not tell
    // which, so the caller has to choose the chunk call of the denoiser to go with it.
    image.pData = table.empty() ? rows.ppBuffer : table.data();
    return image;
}

}  // namespace

bool CMvNoiseRemove::Denoiser::Fits(int32_t nVersion, bool bVideoMode) const {
    return m_pDenoise && m_nVersion == nVersion && m_bVideoMode == bVideoMode;
}

HRESULT CMvNoiseRemove::Denoiser::Create(int32_t nVersion, bool bVideoMode) {
    // An object that fits is kept, which makes it cheap to call this before each use.
    if (Fits(nVersion, bVideoMode)) return S_OK;
    Release();
    // These are set before the object exists. That does no harm if creation fails, since Fits also
    // asks for the object and the next call tries again.
    m_nVersion = nVersion;
    m_bVideoMode = bVideoMode;
    if (bVideoMode) {
        const auto pAdapter = g_VelmorLoaderPtr.Get();
        CHECK_PTR(pAdapter);
        return pAdapter->CreateDenoise(m_pDenoise);
    }
    const auto pLoader = g_DraxilLoaderPtr.Get();
    CHECK_PTR(pLoader);
    return pLoader->CreateDenoise(m_pDenoise, nVersion);
}

HRESULT CMvNoiseRemove::Denoiser::Prepare(DenoiseImage image, bool bChunk,
                                          const CNoiseSetting& setting) const {
    DbgLog(
        "CMvNoiseRemove PreProcessNoiseInfo W(%d) H(%d) nLAmount(%d) nLDetail(%d) nCAmount(%d) nCDetail(%d) "
        "resize_ratio(%f) raw_iso_speed(%d)",
        image.nWidth, image.nHeight, setting.nLAmount, setting.nLDetail, setting.nCAmount, setting.nCDetail,
        setting.resize_ratio, setting.raw_iso_speed);
    // The record was passed by value, so these two can be filled in here without touching the
    // caller's.
    image.resize_ratio = setting.resize_ratio;
    image.raw_iso_speed = setting.raw_iso_speed;
    // The picture goes in before the amounts. Versions below 5 have no third value and close with
    // EndPreparation; from version 5 on there is a third value, no closing call, and an extra
    // value with each request.
    CHECK_HR(bChunk ? m_pDenoise->SetImageChunk(&image) : m_pDenoise->SetImage(&image));
    CHECK_HR(m_pDenoise->SetLAmount(setting.nLAmount));
    CHECK_HR(m_pDenoise->SetLDetail(setting.nLDetail));
    if (m_nVersion >= EFFECT_VERSION_5) CHECK_HR(m_pDenoise->SetLThird(setting.nLThird));
    CHECK_HR(m_pDenoise->SetCAmount(setting.nCAmount));
    CHECK_HR(m_pDenoise->SetCDetail(setting.nCDetail));
    CHECK_HR(m_pDenoise->SetConstant(300));
    if (m_nVersion < EFFECT_VERSION_5) CHECK_HR(m_pDenoise->EndPreparation());
    return S_OK;
}

HRESULT CMvNoiseRemove::Denoiser::Denoise(const PixelBuffer& result, const MVRECT& rect,
                                          int32_t nV5Extra) const {
    // Only the corner of the rectangle is used, counted from the corner of the prepared picture.
    // The size comes from the buffer, so callers must give one as large as the rectangle.
    const DenoiseImage image = RecordOf(result, rect);
    DbgLog("CMvNoiseRemove NoiseRemove W(%d) H(%d) S(%d) start_xy(%d, %d)", image.nWidth, image.nHeight,
           image.nStride, image.nStartX, image.nStartY);
    if (m_nVersion >= EFFECT_VERSION_5) CHECK_HR(m_pDenoise->SetExtra(nV5Extra));
    return m_pDenoise->GetImage(&image);
}

// The boxes lie so far apart that blending one changes nothing that another reads.
HRESULT CMvNoiseRemove::Denoiser::DenoiseUnder(const MaskView& mask, const PixelBuffer& block,
                                               const MVRECT& rectBlock, const CNoiseSetting& setting) const {
    std::vector<MVRECT> boxes;
    CHECK_HR(FindMaskBoxes({&mask, 1}, kNeighborSize, boxes));
    // One preparation with the whole block serves all boxes, which then cost one request each.
    CHECK_HR(Prepare(RecordOf(block, rectBlock), false, setting));
    for (const MVRECT& box : boxes) {
        OwnedPixelBuffer denoised;
        // The result needs a buffer of its own, because the blend still has to read the block's
        // old pixels where the mask is partial.
        CHECK_HR(CreateScratchBuffer(box.Width(), box.Height(), 4, denoised));
        CHECK_HR(Denoise(denoised, box, 0));
        CHECK_HR(BlendUnderMask(denoised, block.Sub(box), mask.Sub(box), BlendRounding::Down));
    }
    return S_OK;
}

void CMvNoiseRemove::Denoiser::Release() {
    // A failure is only logged, so the object is dropped in any case.
    if (m_pDenoise) LOG_HR(m_pDenoise->Reset());
    m_pDenoise.reset();
}

HRESULT CMvNoiseRemove::m_fnCreateDenoise(int32_t nVersion, bool bVideoMode) {
    // A new object has no picture yet. Without clearing the region here, a change of version or
    // mode through GetAutoDenoise would let NoiseRemove pass its check and ask an object that was
    // never prepared.
    if (!m_photoDenoise.Fits(nVersion, bVideoMode)) m_rectDenoise = {};
    return m_photoDenoise.Create(nVersion, bVideoMode);
}

HRESULT CMvNoiseRemove::PreProcessNoiseInfo(const HostRows& source, const MVRECT& rect,
                                            const CNoiseSetting& setting) {
    // Cleared first and set again only after Prepare has succeeded, so a failure on the way leaves
    // no region and NoiseRemove refuses.
    m_rectDenoise = {};
    if (source.ePixelFormat != PF_BGRA64) return E_INVALIDARG;
    CHECK_HR(m_fnCreateDenoise(setting.eEffectVersion, IsFilm(setting)));
    CHECK_PTR(source.HasSamples());
    CHECK_HR(CheckValues(setting));
    if (rect.IsEmpty() || !Contains(source.Rect(), rect)) return E_INVALIDARG;
    // The row table is a member because the object is asked for results in later calls, long after
    // this one has returned.
    DenoiseImage image = RecordOf(source.Sub(rect), m_rows);
    // The record describes the cut-out part alone, so its place in the picture has to be added.
    image.nStartX = rect.left;
    image.nStartY = rect.top;
    CHECK_HR(m_photoDenoise.Prepare(image, source.ppBuffer, setting));
    m_rectDenoise = rect;
    m_eColorSpace = source.eColorSpace;
    return S_OK;
}

HRESULT CMvNoiseRemove::PreProcessNoiseInfo(const PixelBuffer& pixelBufferSrc, const CNoiseSetting& setting) {
    m_rectDenoise = {};
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_HR(CheckValues(setting));
    CHECK_HR(MissingAsFailure(m_fnCreateDenoise(setting.eEffectVersion, IsFilm(setting))));
    // The empty rectangle puts the buffer at 0, 0, so later requests count from its own corner.
    CHECK_HR(m_photoDenoise.Prepare(RecordOf(pixelBufferSrc, {}), false, setting));
    m_rectDenoise = pixelBufferSrc.Rect();
    m_eColorSpace = pixelBufferSrc.eColorSpace;
    return S_OK;
}

HRESULT CMvNoiseRemove::NoiseRemove(PixelBuffer& pixelBufferDst, const MVRECT& rect, int32_t nV5Extra) const {
    CHECK_PTR(pixelBufferDst.pBuffer);
    // Moving the rectangle to its own corner leaves its size: 300, 200, 428, 328 becomes 0, 0,
    // 128, 128, which must be the whole buffer.
    if (rect.IsEmpty() || !Contains(m_rectDenoise, rect) || RelativeTo(rect, rect) != pixelBufferDst.Rect())
        return E_INVALIDARG;
    DbgLog("[NoiseRemove] Start, denoiseROI:l(%d), t(%d), r(%d), b(%d)", rect.left, rect.top, rect.right,
           rect.bottom);
    pixelBufferDst.eColorSpace = m_eColorSpace;
    // The object counts from the prepared region: if that begins at 100 and the block at 300, the
    // request starts at 200.
    return m_photoDenoise.Denoise(pixelBufferDst, RelativeTo(rect, m_rectDenoise), nV5Extra);
}

HRESULT CMvNoiseRemove::BlockNoiseRemove(const PixelBuffer& block, int32_t nBlockIndex,
                                         const MVRECT& rectBlock, const MVRECT& rect,
                                         const CNoiseSetting& setting, int32_t nV5Extra) {
    CHECK_HR(CheckValues(setting));
    Denoiser& denoiser = m_photoDenoiseMask.at(nBlockIndex);
    CHECK_HR(denoiser.Create(setting.eEffectVersion, IsFilm(setting)));
    // The whole input of the block is prepared, margin included, but only the output part is
    // requested, so its edges are denoised with real neighbours.
    CHECK_HR(denoiser.Prepare(RecordOf(block, rectBlock), false, setting));
    const MVRECT part = RelativeTo(rect, rectBlock);
    // The block is the object's input and also takes the result, so the result is finished
    // elsewhere and copied in last.
    OwnedPixelBuffer denoised;
    CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 4, denoised));
    CHECK_HR(denoiser.Denoise(denoised, part, nV5Extra));
    return CopyPlane<uint16_t>(denoised.View(), block.Sub(part).View());
}

HRESULT CMvNoiseRemove::MaskNoiseRemove(const PixelBuffer& pixelBufferDst, int32_t nBlockIndex,
                                        const MVRECT& rectBlock, std::span<const MaskView> masks,
                                        std::span<const CNoiseSetting> settings) {
    CHECK_PTR(pixelBufferDst.pBuffer);
    DbgLog("[MaskNoiseRemove] CMvNoiseRemove Size(%zu) nBlockIndex(%d)", settings.size(), nBlockIndex);
    if (nBlockIndex < 0 || nBlockIndex >= std::ssize(m_photoDenoiseMask) || masks.size() != settings.size())
        return E_INVALIDARG;
    // All entries are checked before the first is applied, so a bad one at the end does not leave
    // the block half done.
    for (size_t i = 0; i < masks.size(); ++i) {
        CHECK_HR(CheckValues(settings[i]));
        CHECK_HR(CheckMask(masks[i], pixelBufferDst));
    }
    Denoiser& denoiser = m_photoDenoiseMask[nBlockIndex];
    // The masks work one after the other on the same block, and each is prepared anew from what
    // the one before has left.
    for (size_t i = 0; i < masks.size(); ++i) {
        if (settings[i].IsNoEffect()) continue;
        // Creating the object only here means that entries without effect need no module. The
        // first entry decides version and mode for all, even if it has no effect itself.
        CHECK_HR(MissingAsFailure(denoiser.Create(settings[0].eEffectVersion, IsFilm(settings[0]))));
        // A mask may be larger than the block, so it is cut to the block's size first.
        CHECK_HR(denoiser.DenoiseUnder(masks[i].Sub(pixelBufferDst.Rect()), pixelBufferDst, rectBlock,
                                       settings[i]));
    }
    return S_OK;
}

HRESULT CMvNoiseRemove::GetAutoDenoise(const HostRows& source, NoiseSetting& result, int32_t nVersion,
                                       bool bVideoMode, float fRatio) {
    if (source.ePixelFormat != PF_BGRA64) return E_INVALIDARG;
    if (nVersion < EFFECT_VERSION_5) return E_FAIL;
    CHECK_PTR(source.HasSamples());
    // May replace the shared object and with it drop a prepared region; one that fits stays as it
    // is.
    CHECK_HR(m_fnCreateDenoise(nVersion, bVideoMode));
    // A local table is enough, as the answer is complete when the call returns. Using m_rows would
    // overwrite the table of a region that is still prepared.
    std::vector<uint8_t*> rows;
    DenoiseImage image = RecordOf(source, rows);
    image.resize_ratio = fRatio;
    IDenoise& denoise = *m_photoDenoise.Object();
    DenoiseValues values;
    CHECK_HR(source.ppBuffer ? denoise.GetAutoValuesChunk(&image, &values)
                             : denoise.GetAutoValues(&image, &values));
    // Reached only on success, so a failed detection leaves the caller's values alone.
    result.nLAmount = values.nLAmount;
    result.nLDetail = values.nLDetail;
    result.nLThird = values.nLThird;
    result.nCAmount = values.nCAmount;
    result.nCDetail = values.nCDetail;
    return S_OK;
}

HRESULT CMvNoiseRemove::ReleaseDenoiseObject() {
    m_rectDenoise = {};
    // Resets the shared object but keeps it, so the next preparation need not create one. The row
    // table goes only afterwards, as the object may have been given a pointer to it.
    if (m_photoDenoise.Object()) CHECK_HR(m_photoDenoise.Object()->Reset());
    m_rows = {};
    return S_OK;
}

void CMvNoiseRemove::ReleaseDenoise() {
    m_rectDenoise = {};
    // Unlike ReleaseDenoiseObject this gives the shared object itself back, and those of the
    // blocks too; the next use creates them again.
    m_photoDenoise.Release();
    m_rows = {};
    for (Denoiser& denoiser : m_photoDenoiseMask) denoiser.Release();
}

namespace {

// The denoiser takes every sample for a linear one of 16 bits.
template <class Task>
struct WithDenoiser : Task {
    using Task::Task;

    ColorSpace GetWorkColorSpace() const override { return ROMMRGB_SPACE; }
    // The tasks reach the same object through their buffer, which is how the blocks find what the
    // front task has prepared.
    CMvNoiseRemove& denoiser() const { return this->services().buffer.template Get<CMvNoiseRemove>(); }
};

struct CInternalNoiseInfo final : WithDenoiser<EffectTask<CBaseEffect, CNoiseSetting>> {
    CInternalNoiseInfo() : WithDenoiser(kFrontTask) {}

    HRESULT Process(const Call& call) const override {
        // With faces each block prepares its own object in CSetNoise, so the shared one is not
        // needed.
        if (call.source.render.bFaces) return S_OK;
        const HostRows& source = call.source.picture;
        // The region is grown so that pixels at its edge are denoised with their neighbours, but
        // no further than the picture goes.
        const MVRECT rect =
            GrowWithin(call.source.render.rectFront, CMvNoiseRemove::kNeighborSize, source.Rect());
        return denoiser().PreProcessNoiseInfo(source, rect, call.setting);
    }
};

// Fills its block from the source, so it needs no margin and must be the first task of the blocks. The
// source knows nothing of faces: with those it denoises what its block was given.
struct CSetNoise final : WithDenoiser<EffectTask<CBaseEffect, CNoiseSetting>> {
    CSetNoise() : WithDenoiser({.bConvertInput = true, .bWholeRegion = true}) {}

    int32_t OverlapSize(const SourceInfo& source, const CNoiseSetting&) const override {
        return source.render.bFaces ? CMvNoiseRemove::kNeighborSize : 0;
    }

    HRESULT Process(const Call& call) const override {
        const SourceInfo& source = call.source;
        // Without faces the margin is 0 and the block asks for its whole input rectangle. With
        // faces the input is larger by the margin, so both rectangles are passed on.
        if (!source.render.bFaces)
            return denoiser().NoiseRemove(call.out, source.rectInput, source.nBlockOverlap);
        return denoiser().BlockNoiseRemove(call.out, source.nBlockIndex, source.rectInput, source.rectOutput,
                                           call.setting, source.nBlockOverlap);
    }
};

struct CSetNoiseMask final : WithDenoiser<MaskedEffectTask<CBaseEffect, CMaskNoiseSettingArray>> {
    int32_t OverlapSize(const SourceInfo&, const CMaskNoiseSettingArray& setting) const override {
        // Each mask reads around what the one before wrote, so the margins add up; entries without
        // an amount are skipped and need none.
        return CMvNoiseRemove::kNeighborSize * setting.CountWithAmount();
    }

    HRESULT Process(const Call& call) const override {
        return denoiser().MaskNoiseRemove(call.out, call.source.nBlockIndex, call.source.rectInput,
                                          call.taskData.masks, call.setting.vecMaskSetting);
    }
};

struct CInternalReleaseDenoise final : WithDenoiser<EffectTask<CBaseEffect, CNoSettingTask>> {
    CInternalReleaseDenoise() : WithDenoiser(kTailTask) {}

    HRESULT Process(const Call&) const override {
        denoiser().ReleaseDenoise();
        return S_OK;
    }
};

// Noise shows only at full size, so it reads the picture itself.
struct CDetectAutoDenoise final : CDetectTaskProcessor<CBaseEffect, NoiseSetting> {
    CDetectAutoDenoise() : CDetectTaskProcessor(kFrontTask) {}

    HRESULT Detect(const Call& call, NoiseSetting& answer) const override {
        return services().buffer.Get<CMvNoiseRemove>().GetAutoDenoise(
            call.source.picture, answer, Row().nVersion, call.source.render.bVideoMode,
            1 / call.source.fHostScale);
    }
};

}  // namespace

TaskRows NoiseTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CDetectAutoDenoise>(TASK_DETECT_AUTO_DENOISE, EFFECT_VERSION_5),
        MakeTaskRow<CInternalNoiseInfo>(TASK_NOISE_INFO, EFFECT_VERSION_3),
        MakeTaskRow<CSetNoise>(TASK_NOISE, EFFECT_VERSION_3),
        MakeTaskRow<CSetNoiseMask>(TASK_NOISE_MASK, EFFECT_VERSION_3),
        MakeTaskRow<CInternalReleaseDenoise>(TASK_RELEASE_DENOISE, EFFECT_VERSION_4),
    };
    return kRows;
}

}  // namespace pixora
