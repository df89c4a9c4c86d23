#pragma once

#include <cstdint>

#include "effects/colour/colour_temperature.h"
#include "pixel/pixel_buffer.h"
#include "strategies/adjuster.h"
#include "tasks/effect_task.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// The light that the picture was taken in and the one it should look like.
struct CWhiteBalanceSetting final : Setting<CWhiteBalanceSetting, CBaseEffectSetting,
                                            &TrTaskInfo::whiteBalanceSetting, TASK_WHITE_BALANCE> {
    static constexpr bool kVersionCounts = true;
    static constexpr int32_t kVideoModeFrom = EFFECT_VERSION_3;

    int32_t nWhitePointTemperature = 5000;  // as shot, kelvin
    int32_t nWhitePointTint = 0;
    int32_t nTemperature = 5000;  // wanted, 2000..50000 kelvin
    int32_t nTint = 0;            // wanted, -300..300; light with more green, so a more magenta picture
    uint8_t bFlag = 1;            // kept for the host

    static auto Parameters(auto& r) {
        return std::tie(r.nWhitePointTemperature, r.nWhitePointTint, r.nTemperature, r.nTint, r.bFlag);
    }

    // Wanted light out of range, or the one that the picture was taken in.
    bool IsNoEffect() const override {
        return !IsLightInRange(nTemperature, nTint) ||
               (nTemperature == nWhitePointTemperature && nTint == nWhitePointTint);
    }
};

struct CWhiteBalanceData final : CBaseEffectData {
    double dTransform[9] = {};  // red, green and blue of the working space

    // Version 3: brings strengthened highlights back into range.
    RuleTable highlights;
    bool bCompressHighlights = false;  // otherwise the table changes nothing

    // Version 4: brings weakened blue back to white in the highlights.
    uint16_t p_blue_correction_table[65536];
    bool bCorrectBlue = false;                              // otherwise the table changes nothing
    bool CorrectsBlueOf(const PixelBuffer& picture) const;  // not that of raw pictures
};

// Effect version 3. Pictures are in the working space.
class CColorTemperature final : public CColorTemperatureBase {
public:
    HRESULT GenerateEffectData(const CWhiteBalanceSetting& setting, CWhiteBalanceData& data) const;
    HRESULT TemperatureMatrixMultiplyProPhotoRGB(const PixelBuffer& PixelBufferIn,
                                                 const PixelBuffer& pixelBufferOut,
                                                 const CWhiteBalanceData& data) const;

    // Estimates the light that the picture was taken in.
    HRESULT GetAutoWhiteBalance(const PixelBuffer& pixelBufferIn, double* pdTemperature,
                                double* pdTint) const;

    // The light to ask for so that a colour of the picture, 0..nChannelBoundary, becomes grey. The white
    // point is that of the picture; after any failure but E_POINTER it also stands in the results.
    HRESULT GetDropperWhiteBalanceProPhotoRGB(const double* dDropperRGB, double dWhitePointTemperature,
                                              double dWhitePointTint, double* dTemperature, double* dTint,
                                              int32_t nChannelBoundary) const;

private:
    void GetConeGain(const double* source, const double* target, double* dConeGain) const override;
    HRESULT m_fnInitAdjusters(double dHighlightScale, CBasicAdjuster& adjuster) const;
    HRESULT m_fnPostDropEnhance(const double* dDropperRGB, double dWhitePointTemperature,
                                double dWhitePointTint, double* pdTemperature, double* pdTint) const;
};

// From effect version 4 on. Keeps the brightness closer to what it was.
class CColorTemperature4 final : public CColorTemperatureBase {
public:
    HRESULT GenerateEffectData(const CWhiteBalanceSetting& setting, CWhiteBalanceData& data) const;
    HRESULT TemperatureMatrixMultiplyProPhotoRGB(const PixelBuffer& PixelBufferIn,
                                                 const PixelBuffer& pixelBufferOut,
                                                 const CWhiteBalanceData& data) const;

    // As in version 3, but relative to the light as shot, which is the answer for a black picture.
    HRESULT GetAutoWhiteBalance(const PixelBuffer& pixelBufferIn, int32_t nWhitePointTemperature,
                                int32_t nWhitePointTint, double* pdTemperature, double* pdTint) const;

    // As in version 3, for a colour of any scale.
    HRESULT GetDropperWhiteBalanceProPhotoRGB(const double* dropper_rgb, double dWhitePointTemperature,
                                              double dWhitePointTint, double* p_temperature,
                                              double* p_tint) const;

private:
    void GetConeGain(const double* source, const double* target, double* dConeGain) const override;
    // S_FALSE for a picture without light.
    HRESULT m_fnGetAutoWBMultiplier(const PixelBuffer& pixelBufferIn, double* multiplier) const;
};

TaskRows WhiteBalanceTasks();

}  // namespace pixora
