/*
 * Runs HSL of the whole picture on an OpenCL device, for the same task as CSetHSLColor. Generate
 * collects the distinct curves of the active groups, notes where each band finds its own, and has
 * the device draw them into one block of memory. Process passes that block, the hue table and the
 * weight tables to the mapping kernel. Both steps need the memory pool of the source, and Fits
 * turns down data that another device has drawn.
 */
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
    // The pivots go to the kernel as raw memory, so a change of CurvePivots needs the same change
    // in hsl.cl.
    static_assert(sizeof(CurvePivots) == 11 * sizeof(int32_t), "as the kernel file declares it");
    return OclGuarded("CHSVColorControl::m_fnUpdateMappingTable_OCL", [&] {
        OclLaunch(pool, {"hsl.cl", "UpdateMappingTable"}, tables.width, tables.height,
                  {OclTable(curves), OclWrites(tables)});
    });
}

namespace {

constexpr int32_t kEntries = kHsvFull + 1;

// As the kernel file declares it.
struct CurveGroup {
    // Sliders moved in bands 1 and 7 give 2 + 128 = 130.
    int32_t nMovedBands = 0;            // a bit for each whose slider is not at 0
    int32_t nStart[3][kHueBands] = {};  // by HslCurve: where its entries start among those of all curves
};

// The tables are ordinary memory, but another device might round them otherwise.
struct CHSVDataOCL final : CBaseEffectData {
    OclTarget drawnBy;
    HueTable hueTable;
    platform::Pages pages;
    // Points into pages, as hues does into hueTable, so this object must stay in place while they
    // are in use.
    std::span<const uint16_t> curves;
    std::span<const int32_t> hues;     // empty without a hue slider
    std::array<CurveGroup, 3> groups;  // by HslGroup

    bool Fits(const SourceInfo& source) const override {
        return source.render.pOpenCL && source.render.pOpenCL->Target() == drawnBy;
    }
};

// Adds those curves of a group that are not there yet. Many are alike, and the kernel waits for each miss of
// the cache.
CurveGroup AddCurves(HslGroup eGroup, const CHSVSetting& setting, std::vector<CurvePivots>& curves) {
    CurveGroup group;
    for (int32_t nBand = 0; nBand < kHueBands; ++nBand) {
        const int32_t nSlider = GetHslSlider(setting, eGroup, nBand);
        group.nMovedBands |= (nSlider != 0) << nBand;
        for (const HslCurve eCurve : {HSL_SATURATION_CURVE, HSL_VALUE_CURVE, HSL_BRIGHT_SATURATION_CURVE}) {
            if (eGroup == HSL_LUMINANCE && eCurve == HSL_BRIGHT_SATURATION_CURVE) break;
            // A band at 0 gets the empty curve. With saturation +50 in band 1 alone, three curves
            // suffice: the empty one at 0, that for dark pixels at 32641 and that for bright ones
            // at 65282.
            const CurvePivots curve = GetHslPivots(eGroup, eCurve, nBand, nSlider);
            const auto place = static_cast<size_t>(std::ranges::find(curves, curve) - curves.begin());
            if (place == curves.size()) curves.push_back(curve);
            group.nStart[eCurve][nBand] = static_cast<int32_t>(place) * kEntries;
        }
    }
    return group;
}

struct CSetHSLColorOCL final : EffectTask<CHSVColorControl, CHSVSetting, CHSVDataOCL> {
    HRESULT Generate(const GenerateCall& call, CHSVDataOCL& data) const override {
        CMemoryPool& pool = *call.source.render.pOpenCL;
        data.drawnBy = pool.Target();
        const HslActivity activity = GetHslActivity(call.setting);
        if (activity.bHue) GenerateHueTable(call.setting.nHue, data.hueTable);
        data.hues = std::span(data.hueTable).first(activity.bHue ? kHueCircle : 0);

        // Three curves per band for saturation, two for luminance and three for master. Room for
        // all of them, about 4 MB, is taken once, so later calls can reuse it whatever the
        // sliders.
        constexpr size_t kMostCurves = 8 * kHueBands;
        if (!data.pages) data.pages = platform::Pages::Scratch(kMostCurves * kEntries * sizeof(uint16_t));
        CHECK_ALLOC(data.pages);
        uint16_t* const pTables = data.pages.Data<uint16_t>();
        const bool bActive[] = {activity.bSaturation, activity.bLuminance, activity.bMaster};
        std::vector<CurvePivots> curves;
        for (const HslGroup eGroup : {HSL_SATURATION, HSL_LUMINANCE, HSL_MASTER}) {
            // An inactive group is reset, or the bits of an earlier call would stay set.
            data.groups[eGroup] = bActive[eGroup] ? AddCurves(eGroup, call.setting, curves) : CurveGroup{};
        }
        data.curves = {pTables, curves.size() * kEntries};
        // With hue sliders alone there is nothing to draw.
        if (curves.empty()) return S_OK;
        // The rows follow each other without a gap, as nStart counts on.
        return UpdateMappingTable_OCL(pool, curves,
                                      {pTables, kEntries, static_cast<int32_t>(curves.size()), kEntries});
    }

    HRESULT Process(const Call& call) const override {
        const HueBandTables& tables = HueBandTables::Get();
        return OclGuarded("CHSVColorControl::m_fnApplyHSVMappingFast_ProPhotoRGB_Block_OCL", [&] {
            // The order of the arguments is that of the kernel's parameters, so the two must
            // change together.
            OclLaunch(*call.source.render.pOpenCL, {"hsl.cl", "DoMappingHSV"}, call.in.nWidth,
                      call.in.nHeight,
                      {OclReads(call.in), OclWrites(call.out), OclTable(call.data->hues),
                       OclTable(call.data->curves), OclTable(call.data->groups),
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
