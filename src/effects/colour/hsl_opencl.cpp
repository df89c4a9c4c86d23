#include "effects/colour/hsl_opencl.h"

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
    platform::Pages curves;
    std::span<const int32_t> hues;
    std::array<std::span<const uint16_t>, 3> groups;  // by HslGroup; their sets by HslCurve

    bool Fits(const SourceInfo& source) const override {
        return source.render.pOpenCL && source.render.pOpenCL->Target() == drawnBy;
    }
};

// Appends the curves of a group, set after set.
void AddCurves(HslGroup eGroup, const CHSVSetting& setting, std::vector<CurvePivots>& curves) {
    for (const HslCurve eCurve : {HSL_SATURATION_CURVE, HSL_VALUE_CURVE, HSL_BRIGHT_SATURATION_CURVE}) {
        if (eGroup == HSL_LUMINANCE && eCurve == HSL_BRIGHT_SATURATION_CURVE) break;
        for (int32_t nBand = 0; nBand < kHueBands; ++nBand) {
            curves.push_back(GetHslPivots(eGroup, eCurve, nBand, GetHslSlider(setting, eGroup, nBand)));
        }
    }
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
        if (!data.curves) data.curves = platform::Pages::Scratch(kMostCurves * kEntries * sizeof(uint16_t));
        CHECK_ALLOC(data.curves);
        uint16_t* const pTables = data.curves.Data<uint16_t>();
        const bool bActive[] = {activity.bSaturation, activity.bLuminance, activity.bMaster};
        std::vector<CurvePivots> curves;
        for (const HslGroup eGroup : {HSL_SATURATION, HSL_LUMINANCE, HSL_MASTER}) {
            const size_t first = curves.size();
            if (bActive[eGroup]) AddCurves(eGroup, call.setting, curves);
            data.groups[eGroup] = {pTables + first * kEntries, (curves.size() - first) * kEntries};
        }
        if (curves.empty()) return S_OK;
        return UpdateMappingTable_OCL(pool, curves,
                                      {pTables, kEntries, static_cast<int32_t>(curves.size()), kEntries});
    }

    HRESULT Process(const Call& call) const override {
        const HueBandTables& tables = HueBandTables::Get();
        const auto& [saturation, luminance, master] = call.data->groups;
        return OclGuarded("CHSVColorControl::m_fnApplyHSVMappingFast_ProPhotoRGB_Block_OCL", [&] {
            OclLaunch(*call.source.render.pOpenCL, {"hsl.cl", "DoMappingHSV"}, call.in.nWidth,
                      call.in.nHeight,
                      {OclReads(call.in), OclWrites(call.out), OclTable(call.data->hues),
                       OclTable(saturation), OclTable(luminance), OclTable(master),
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
