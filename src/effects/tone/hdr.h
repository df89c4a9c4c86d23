#pragma once

#include "tasks/info_setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Opens shadows, holds lights and brings out texture.
struct CHDRSetting final : RecordSetting<CHDRSetting, CBaseEffectSetting, &TrTaskInfo::hdrSetting, TASK_HDR> {
    static constexpr int32_t kVideoModeFrom = EFFECT_VERSION_5;

    static auto Parameters(auto& r) {
        return std::tie(r.nHdrParam1, r.nHdrParam2, r.nHdrParam3, r.fHdrParam4, r.nHdrParam5, r.nHdrParam6);
    }

    bool IsNoEffect() const override {
        const bool bValid = IsWithin(nHdrParam1, 0, 100) && IsWithin(nHdrParam2, 1, 50) &&
                            IsWithin(nHdrParam3, -100, 100) && IsWithin(fHdrParam4, 0.0f, 5.0f) &&
                            IsWithin(nHdrParam5, 1, 50) && IsWithin(nHdrParam6, -100, 100);
        return !bValid || (nHdrParam1 == 0 && fHdrParam4 == 1.0f);
    }
};

// A snapshot of the whole picture, which the HDR library analyses.
struct CHDRInfoSetting final : PictureInfoSetting<CHDRInfoSetting, TASK_HDR_INFO> {};

// Compresses the tones of a picture with the HDR object of the companion modules. Each call makes an object
// of its own: E_POINTER without the module, otherwise the answer is the object's first failure.
class CHDRControl final : public CBaseEffect {
public:
    HRESULT GetOverlapSize(const CHDRSetting& setting, int32_t nWidth, int32_t nHeight,
                           uint32_t& nOverlap) const;

    // Changes the block at curROI where it stands. pixelBuf is the snapshot.
    HRESULT SetHDREffect(const PixelBuffer& block, const CHDRSetting& setting, int32_t nImgWidth,
                         int32_t nImgHeight, const MVRECT& curROI, const PixelBuffer& pixelBuf) const;
};

TaskRows HdrTasks();

}  // namespace pixora
