#include "effects/colour/hsl_opencl.h"

#include <algorithm>
#include <array>
#include <vector>

#include "effects/colour/hsl.h"
#include "effects/twins.h"
#include "opencl/kernel.h"
#include "tasks/effect_task.h"

namespace pixora {

HRESULT UpdateMappingTable_OCL(CMemoryPool& pool, std::span<const CurvePivots> curves,
                               Plane<uint16_t> tables) {
    static_assert(sizeof(CurvePivots) == 11 * sizeof(int32_t), "as the kernel file declares it");
    return OclGuarded("CHSVColorControl::m_fnUpdateMappingTable_OCL", [&] {
        OclLaunch(pool, {"hsl.cl", "UpdateMappingTable"}, tables.width, tables.height,
                  {OclTable(curves), OclWrites(tables)});
    });
}

namespace {

constexpr int32_t kEntries = kHsvFull + 1;

// The tables are ordinary memory, but another device might round them otherwise. Those of a step without a
// slider are empty.
struct CHSVDataOCL final : CBaseEffectData {
    OclTarget drawnBy;
    HueTable hueTable;
    platform::Pages pages;
    std::span<const uint16_t> curves;
    std::span<const int32_t> hues;
    std::array<std::vector<int32_t>, 3> groups;  // by HslGroup: where its curves start, set after set

    bool Fits(const SourceInfo& source) const override {
        return source.render.pOpenCL && source.render.pOpenCL->Target() == drawnBy;
    }
};

// Adds those curves of a group that are not there yet, and answers where all of them start. Most are alike,
// and the kernel's time is that of its cache misses.
std::vector<int32_t> AddCurves(HslGroup eGroup, const CHSVSetting& setting,
                               std::vector<CurvePivots>& curves) {
    std::vector<int32_t> starts;
    for (const HslCurve eCurve : {HSL_SATURATION_CURVE, HSL_VALUE_CURVE, HSL_BRIGHT_SATURATION_CURVE}) {
        if (eGroup == HSL_LUMINANCE && eCurve == HSL_BRIGHT_SATURATION_CURVE) break;
        for (int32_t nBand = 0; nBand < kHueBands; ++nBand) {
            const CurvePivots curve =
                GetHslPivots(eGroup, eCurve, nBand, GetHslSlider(setting, eGroup, nBand));
            const auto place = static_cast<size_t>(std::ranges::find(curves, curve) - curves.begin());
            if (place == curves.size()) curves.push_back(curve);
            starts.push_back(static_cast<int32_t>(place) * kEntries);
        }
    }
    return starts;
}

struct CSetHSLColorOCL final : EffectTask<CHSVColorControl, CHSVSetting, CHSVDataOCL> {
    bool HasNoEffect(const CHSVSetting& setting) const override { return engine().IsNoEffectHSV(setting); }

    HRESULT Generate(const GenerateCall& call, CHSVDataOCL& data) const override {
        CMemoryPool& pool = *call.source.render.pOpenCL;
        data.drawnBy = pool.Target();
        const HslActivity activity = GetHslActivity(call.setting);
        if (activity.bHue) GenerateHueTable(call.setting.nHue, data.hueTable);
        data.hues = std::span(data.hueTable).first(activity.bHue ? kHueCircle : 0);

        constexpr size_t kMostCurves = 8 * kHueBands;
        if (!data.pages) data.pages = platform::Pages::Scratch(kMostCurves * kEntries * sizeof(uint16_t));
        CHECK_ALLOC(data.pages);
        uint16_t* const pTables = data.pages.Data<uint16_t>();
        const bool bActive[] = {activity.bSaturation, activity.bLuminance, activity.bMaster};
        std::vector<CurvePivots> curves;
        for (const HslGroup eGroup : {HSL_SATURATION, HSL_LUMINANCE, HSL_MASTER}) {
            data.groups[eGroup].clear();
            if (bActive[eGroup]) data.groups[eGroup] = AddCurves(eGroup, call.setting, curves);
        }
        data.curves = {pTables, curves.size() * kEntries};
        if (curves.empty()) return S_OK;
        return UpdateMappingTable_OCL(pool, curves,
                                      {pTables, kEntries, static_cast<int32_t>(curves.size()), kEntries});
    }

    HRESULT Process(const Call& call) const override {
        const HueBandTables& tables = HueBandTables::Get();
        const auto& [saturation, luminance, master] = call.data->groups;
        return OclGuarded("CHSVColorControl::m_fnApplyHSVMappingFast_ProPhotoRGB_Block_OCL", [&] {
            OclLaunch(
                *call.source.render.pOpenCL, {"hsl.cl", "DoMappingHSV"}, call.in.nWidth, call.in.nHeight,
                {OclReads(call.in), OclWrites(call.out), OclTable(call.data->hues),
                 OclTable(call.data->curves), OclTable(saturation), OclTable(luminance), OclTable(master),
                 OclTable(tables.m_nHueWeightTable), OclTable(tables.m_nSaturationWeightTable),
                 OclTable(tables.m_nValueWeightTable), OclTable(tables.m_fSaturationPowTable)});
        });
    }
};

}  // namespace

TaskRows HslTwins() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetHSLColorOCL>(TASK_HSL_COLOR, EFFECT_VERSION_3, TaskDevice::OpenCL),
    };
    return kRows;
}

}  // namespace pixora
