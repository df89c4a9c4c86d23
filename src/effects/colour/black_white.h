#pragma once

#include "effects/colour/hue_bands.h"
#include "pixel/pixel_buffer.h"
#include "tasks/mask_view.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Turns the picture grey, with a brightness for each hue band.
struct CBWSetting final
    : RecordSetting<CBWSetting, CBaseEffectSetting, &TrTaskInfo::bwSetting, TASK_BLACK_WHITE> {
    static auto Parameters(auto& r) { return std::tie(r.nLevels); }
};

// The same inside one mask.
struct CMaskBWSetting final
    : Setting<CMaskBWSetting, CBaseMaskSettingArray, &TrTaskInfo::bwMaskSetting, TASK_BLACK_WHITE_MASK> {
    CBWSetting values;

    static auto Parameters(auto& r) { return std::tie(r.values.nLevels); }

    std::optional<bool> HasInverseBrush() const override { return true; }

    void WriteRecord(Record& record) const {
        record.values = {};
        Setting::WriteRecord(record);
    }
};

// What becomes of the luminance of a saturated pixel: one set of curves, from 0 to 65535.
struct CBWData final : CBaseEffectData {
    BandCurves curves{1, 65535};
    bool bLevels = false;  // some level is not 0; else the curves are not up to date
};

// Makes each pixel its luminance, lighter or darker by its hue as far as it has colour. 8-bit pictures get
// the luminance alone.
class CBWControl : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CBWSetting& setting, CBWData& data) const;
    HRESULT GenerateEffectData(const CMaskBWSetting& setting, CBWData& data) const {
        return GenerateEffectData(setting.values, data);
    }

    HRESULT ApplyBWMapping(const PixelBuffer& in, const PixelBuffer& out, const CBWData& data) const;
    HRESULT ApplyBWMapping(const PixelBuffer& in, const PixelBuffer& out, const CBWData& data,
                           const MaskView& mask) const;
};

TaskRows BlackWhiteTasks();

}  // namespace pixora
