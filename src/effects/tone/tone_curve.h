#pragma once

#include <algorithm>
#include <vector>

#include "effects/tone/channel_tables.h"
#include "tasks/effect_task.h"
#include "tasks/lent_tables.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// One curve for all channels: four regions and a free curve through points, or a finished table.
struct CToneCurveRGBSetting final : Setting<CToneCurveRGBSetting, CBaseEffectSetting,
                                            &TrTaskInfo::toneCurveRGBSetting, TASK_TONE_CURVE_RGB>,
                                    TableLender {
    static constexpr int32_t kMaxPoints = 20;

    int32_t nHighlights = 0;  // -100..100, as the three that follow
    int32_t nLights = 0;
    int32_t nDarks = 0;
    int32_t nShadows = 0;
    float fShadowSplit = 0.25f;      // 0.1..0.7; the three splits are strictly increasing
    float fMiddleSplit = 0.5f;       // 0.2..0.8
    float fHighlightSplit = 0.75f;   // 0.3..0.9
    int32_t nMaxValue = 65535;       // largest index and value of the tables made from the curve
    int32_t nPointCount = 0;         // 0..20
    float fPointX[kMaxPoints] = {};  // 0..1, strictly increasing; 0 from nPointCount on
    float fPointY[kMaxPoints] = {};  // 0..1

    // The finished table, which counts in place of all the above unless it is empty. Its last index is also
    // its largest value.
    SharedArray<int32_t> pnManualMappingTable;

    static auto Parameters(auto& r) {
        return std::tie(r.nHighlights, r.nLights, r.nDarks, r.nShadows, r.fShadowSplit, r.fMiddleSplit,
                        r.fHighlightSplit, r.nMaxValue, r.nPointCount, r.fPointX, r.fPointY);
    }

    void ReadRecord(const Record& record) {
        Setting::ReadRecord(record);
        nPointCount = std::clamp(nPointCount, 0, kMaxPoints);
        std::fill(fPointX + nPointCount, std::end(fPointX), 0.0f);
        std::fill(fPointY + nPointCount, std::end(fPointY), 0.0f);

        const int32_t nBoundary = record.nManualBoundary;
        const int32_t* pnTable = record.pnManualMappingTable;
        if (record.bManual && pnTable && IsWithin(nBoundary, 1, 65535) && record.nManualCount > nBoundary) {
            std::vector<int32_t> table(pnTable, pnTable + nBoundary + 1);
            for (int32_t& nValue : table) nValue = std::clamp(nValue, 0, nBoundary);
            pnManualMappingTable = SharedArray(std::move(table));
        }
    }

    void WriteRecord(Record& record) const {
        Setting::WriteRecord(record);
        record.bManual = !pnManualMappingTable.empty();
        record.nManualCount = static_cast<int32_t>(pnManualMappingTable.size());
        record.nManualBoundary = record.bManual ? record.nManualCount - 1 : 0;
        record.pnManualMappingTable = pnManualMappingTable.data();
    }

    bool LendTables(LentTables& lent) override { return lent.Keep(pnManualMappingTable); }

    // A curve with a finished table is never the same as another one.
    bool HasSameParameters(const CToneCurveRGBSetting& other) const {
        return pnManualMappingTable.empty() && other.pnManualMappingTable.empty() &&
               Setting::HasSameParameters(other);
    }

    // Points make a curve if there are two or more and one of them changes something.
    bool HasPointCurve() const;

    // Also for parameters that are out of their range or order.
    bool IsNoEffect() const override;
};

// One curve for each channel.
struct CToneCurveSetting final
    : Setting<CToneCurveSetting, CBaseEffectSetting, &TrTaskInfo::toneCurveSetting, TASK_TONE_CURVE>,
      TableLender {
    CToneCurveRGBSetting ChannelSetting[3];  // red, green, blue

    void ReadRecord(const Record& record) {
        for (int i = 0; i < 3; ++i) ChannelSetting[i].ReadRecord(record.channels[i]);
    }
    void WriteRecord(Record& record) const {
        for (int i = 0; i < 3; ++i) ChannelSetting[i].WriteRecord(record.channels[i]);
    }

    bool LendTables(LentTables& lent) override {
        bool bExchanged = false;
        for (auto& curve : ChannelSetting) bExchanged |= curve.LendTables(lent);
        return bExchanged;
    }
    bool HasSameParameters(const CToneCurveSetting& other) const {
        return std::equal(std::begin(ChannelSetting), std::end(ChannelSetting), other.ChannelSetting,
                          [](const auto& a, const auto& b) { return a.HasSameParameters(b); });
    }
    bool HasFiniteParameters() const {
        return std::all_of(std::begin(ChannelSetting), std::end(ChannelSetting),
                           [](const auto& curve) { return curve.HasFiniteParameters(); });
    }

    bool IsNoEffect() const override {
        return std::all_of(std::begin(ChannelSetting), std::end(ChannelSetting),
                           [](const auto& curve) { return curve.IsNoEffect(); });
    }
};

struct CToneCurveData final : ChannelTables {};

struct CToneCurveRGBData final : CBaseEffectData {
    RuleTable curve;
};

// Draws curves as a photographer sees them and lays them onto the linear values of pictures.
class CToneCurveControl final : public CBaseEffect {
public:
    HRESULT GenerateEffectData(const CToneCurveSetting& setting, CToneCurveData& data) const;
    HRESULT GenerateEffectData(const CToneCurveRGBSetting& setting, CToneCurveRGBData& data) const;

    // Without bGamma the table is the curve as it is drawn, for display.
    static HRESULT m_fnGenerateCurveTable(const CToneCurveRGBSetting& setting, bool bGamma,
                                          CBasicAdjuster& curve);

    HRESULT ApplyCurveMapping(const PixelBuffer& in, const PixelBuffer& out,
                              const CToneCurveData& data) const;
    // Keeps the hue of each pixel.
    HRESULT ApplyCurveRGBMapping(const PixelBuffer& in, const PixelBuffer& out,
                                 const CToneCurveRGBData& data) const;

    // Where the samples of a pixel lie on the curves, as fractions of nMax: the middle one of the three, on
    // the curve of all channels, then red, green and blue.
    static void GetTonePixelMap(const uint16_t (&ROMMRGB)[3], int32_t nMax, double (&dToneWeight)[4]);
};

TaskRows ToneCurveTasks();

}  // namespace pixora
