#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "bridges/companion.h"
#include "pixel/host_rows.h"
#include "pixora/companions/denoise.h"
#include "tasks/kept.h"
#include "tasks/mask_view.h"
#include "tasks/masked_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Removes noise. The same setting serves the preparation.
struct CNoiseSetting final : RecordSetting<CNoiseSetting, CSimpleEffectSetting, &TrTaskInfo::noiseSetting,
                                           TASK_NOISE, TASK_NOISE_INFO> {
    static constexpr bool kVersionCounts = true;
    static constexpr int32_t kVideoModeFrom = EFFECT_VERSION_5;

    bool IsNoEffect() const override { return nLAmount <= 0 && nCAmount <= 0; }

    void ScaleBy(const Scale& scale) override { resize_ratio = 1 / scale.HostPixels(); }
    bool IsSeenByDetections() const override { return false; }

    static auto Parameters(auto& r) {
        return std::tie(r.nLAmount, r.nLHostValue1, r.nLDetail, r.nLHostValue2, r.nLThird, r.nLFilterType,
                        r.nCAmount, r.nCHostValue1, r.nCDetail, r.nCHostValue2, r.nCFilterType,
                        r.resize_ratio, r.raw_iso_speed);
    }
};

// The same for each mask.
struct CMaskNoiseSettingArray final
    : MaskedSetting<CMaskNoiseSettingArray, &TrTaskInfo::noiseMaskSetting, TASK_NOISE_MASK, CNoiseSetting> {
    static constexpr bool kVersionCounts = true;
    static constexpr int32_t kVideoModeFrom = EFFECT_VERSION_5;
    static constexpr bool kOwnsEntries = true;

    // Each mask is denoised by its own setting, which says in which version and mode.
    void ReadRecord(const Record& record) {
        MaskedSetting::ReadRecord(record);
        for (CNoiseSetting& setting : vecMaskSetting) {
            setting.eEffectVersion = eEffectVersion;
            setting.eProcessMode = eProcessMode;
        }
        eProcessMode = PROCESS_NORMAL;
    }

    void ScaleBy(const Scale& scale) override {
        for (CNoiseSetting& setting : vecMaskSetting) setting.ScaleBy(scale);
    }

    int32_t CountWithAmount() const {
        return static_cast<int32_t>(std::ranges::count(vecMaskSetting, false, &CNoiseSetting::IsNoEffect));
    }

    // Masks are denoised by the library whatever the filters say.
    bool HasSameParameters(const CMaskNoiseSettingArray& other) const {
        return HasSameEntries(other, [](const CNoiseSetting& a, CNoiseSetting b) {
            b.nLFilterType = a.nLFilterType;
            b.nCFilterType = a.nCFilterType;
            return a.eProcessMode == b.eProcessMode && a.HasSameParameters(b);
        });
    }
};

// Removes noise with the denoiser of the companion modules. Each buffer keeps one for its renders. A call
// that needs an object which it lacks makes it: E_POINTER without the module. Values outside 0..100 give
// E_INVALIDARG; otherwise the answer is the object's first failure.
class CMvNoiseRemove final : public RenderWatcher {
public:
    // Prepared this far around a region, the region is what it would be in the whole picture.
    static constexpr int32_t kNeighborSize = 50;

    // Prepares a region of a PF_BGRA64 picture, whose pixels must stay until the last NoiseRemove.
    HRESULT PreProcessNoiseInfo(const HostRows& source, const MVRECT& rect, const CNoiseSetting& setting);

    // The same for a whole buffer; E_FAIL without the module.
    HRESULT PreProcessNoiseInfo(const PixelBuffer& pixelBufferSrc, const CNoiseSetting& setting);

    // Writes a rectangle of the picture, denoised, into a buffer of its size. E_INVALIDARG unless it lies in
    // the prepared region. Blocks may call side by side. nV5Extra is handed to objects from version 5 on: the
    // rows by which blocks overlap.
    HRESULT NoiseRemove(PixelBuffer& pixelBufferDst, const MVRECT& rect, int32_t nV5Extra = 0) const;

    // Denoises a rectangle where it stands in a block, and reads kNeighborSize around it. Both rectangles are
    // the picture's. Blocks with different indices may call side by side.
    HRESULT BlockNoiseRemove(const PixelBuffer& block, int32_t nBlockIndex, const MVRECT& rectBlock,
                             const MVRECT& rect, const CNoiseSetting& setting, int32_t nV5Extra);

    // Denoises a block where it stands, under each mask by its setting, one after the other: each with an
    // amount reads kNeighborSize around. Blocks with different indices may call side by side. E_FAIL without
    // the module; E_INVALIDARG for an index above 15, or a mask that is missing or smaller than the block.
    HRESULT MaskNoiseRemove(const PixelBuffer& pixelBufferDst, int32_t nBlockIndex, const MVRECT& rectBlock,
                            std::span<const MaskView> masks, std::span<const CNoiseSetting> settings);

    // Measures the five values for a PF_BGRA64 picture and leaves the rest of the result. E_FAIL below
    // version 5.
    HRESULT GetAutoDenoise(const HostRows& source, NoiseSetting& result, int32_t nVersion, bool bVideoMode,
                           float fRatio = 1);

    // Forgets the prepared picture and keeps the object.
    HRESULT ReleaseDenoiseObject();

    // Gives all objects back.
    void ReleaseDenoise();

    // What an earlier render prepared may be gone.
    void BeginRender(const SourceInfo&) override { m_rectDenoise = {}; }

private:
    // An object of a module, driven by the protocol of the effect version that it was made for.
    class Denoiser {
    public:
        ~Denoiser() { Release(); }

        bool Fits(int32_t nVersion, bool bVideoMode) const;
        HRESULT Create(int32_t nVersion, bool bVideoMode);  // unless it fits
        HRESULT Prepare(DenoiseImage image, bool bChunk, const CNoiseSetting& setting) const;
        HRESULT Denoise(const PixelBuffer& result, const MVRECT& rect, int32_t nV5Extra) const;
        HRESULT DenoiseUnder(const MaskView& mask, const PixelBuffer& block, const MVRECT& rectBlock,
                             const CNoiseSetting& setting) const;
        void Release();

        IDenoise* Object() const { return m_pDenoise.get(); }

    private:
        CompanionHandle<IDenoise> m_pDenoise;
        int32_t m_nVersion = 0;
        bool m_bVideoMode = false;
    };

    HRESULT m_fnCreateDenoise(int32_t nVersion, bool bVideoMode);

    std::vector<uint8_t*> m_rows;  // of a chunked region; they outlive the object that reads them
    Denoiser m_photoDenoise;
    std::array<Denoiser, 16> m_photoDenoiseMask;  // one for each block
    MVRECT m_rectDenoise;                         // the prepared region; empty: there is none
    ColorSpace m_eColorSpace = ROMMRGB_SPACE;
};

TaskRows NoiseTasks();

}  // namespace pixora
