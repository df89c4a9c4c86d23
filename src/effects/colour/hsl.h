#pragma once

#include "effects/colour/hue_bands.h"
#include "pixel/hsv.h"
#include "pixel/pixel_buffer.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Hue, saturation and luminance of eight hue bands.
struct CHSVSetting final
    : RecordSetting<CHSVSetting, CBaseEffectSetting, &TrTaskInfo::hslColorSetting, TASK_HSL_COLOR> {
    static auto Parameters(auto& r) {
        return std::tie(r.nHue, r.nSaturation, r.nLuminance, r.nMasterSaturation);
    }

    bool IsNoEffect() const override { return !IsWithin(Reach(), 1, 100); }

    // How far from 0 the farthest slider stands.
    int64_t Reach() const;
};

// The sliders that draw curves, and the curves that each has for a band. Luminance has one saturation curve
// for all pixels; the others have it for dark pixels and another for bright ones.
enum HslGroup : int32_t { HSL_SATURATION, HSL_LUMINANCE, HSL_MASTER };
enum HslCurve : int32_t { HSL_SATURATION_CURVE, HSL_VALUE_CURVE, HSL_BRIGHT_SATURATION_CURVE };

// One of these curves, from 0 to kHsvFull, at a position of the slider. Draws nothing.
CurvePivots GetHslPivots(HslGroup eGroup, HslCurve eCurve, int32_t nBand, int32_t nSlider);

// Where the slider of a group stands for one band.
int32_t GetHslSlider(const CHSVSetting& setting, HslGroup eGroup, int32_t nBand);

// Which steps have a slider that is not 0.
struct HslActivity {
    bool bHue = false;
    bool bSaturation = false;
    bool bLuminance = false;
    bool bMaster = false;
};
HslActivity GetHslActivity(const CHSVSetting& setting);

// Only the tables of active steps are up to date. The sets of curves are numbered as in HslCurve.
struct CHSVData final : CBaseEffectData, HslActivity {
    HueTable hueTable;
    BandCurves saturation{3, kHsvFull};
    BandCurves luminance{2, kHsvFull};
    BandCurves master{3, kHsvFull};
};

// Changes the colours of some hues and leaves the others alone.
class CHSVColorControl : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CHSVSetting& setting, CHSVData& data) const;

    // E_NOTIMPL for 8-bit samples.
    HRESULT ApplyHSVMapping(const PixelBuffer& in, const PixelBuffer& out, const CHSVData& data) const;
};

TaskRows HslTasks();

}  // namespace pixora
