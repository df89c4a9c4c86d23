/*
 * Exposes a picture in the working space by one amount for all of it plus an amount for each mask.
 * GenerateEffectData has to run first and turns the overall amount into a table with an entry for
 * each sample value. AdjustExposure then checks its arguments, gathers the masks that count and
 * runs either the table alone or the kernel for masks. Thousandths and Stops are two ways to count
 * amounts, passed as a template argument so that the engines share the same functions.
 * CMaskExposureAdjuster differs in darkening with a curve first and applying the masks to the
 * result.
 */
#include "effects/tone/exposure.h"

#include <immintrin.h>

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "effects/tone/exposure_task.h"
#include "pixel/colour_strip.h"
#include "pixel/look_up.h"
#include "platform/prefetch.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/round.h"
#include "runtime/saturate.h"
#include "strategies/mapping.h"
#include "tasks/masked_strips.h"

namespace pixora {
namespace {

// The amounts of overlapping masks add up in whole thousandths of EV, which doubles hold exactly.
struct Thousandths {
    using Tables = ExposureTables;

    // Round lifts negative amounts: -1 EV counts as -999.
    static double Everywhere(double dEV) { return Round(1000.0 * dEV); }
    // Unlike in Everywhere, -1 EV is exactly -1000 here. Huge amounts end at the limits of
    // int32_t, so 3e6 EV becomes 2147483647 and sums stay exact.
    static double OfMask(double dEV) { return SaturatingCast<int32_t>(std::round(dEV * 1000.0)); }
    [[gnu::always_inline]] static double Share(double amount, int32_t nMask, int32_t nMaximum) {
        // Adds about half a unit, then cuts towards zero. An amount of 1000 at 2048 of 4095 gives
        // (2048000 + 2048) / 4095 = 500.6, so 500. A full mask turns -1000 into -999.5 and so into
        // -999, which is what Everywhere makes of -1 EV.
        return std::trunc((amount * nMask + (nMaximum - nMaximum / 2)) / nMaximum);
    }
};

// The amounts of overlapping masks add up in EV, without rounding.
struct Stops {
    using Tables = AmountTables;

    static double Everywhere(double dEV) { return dEV; }
    static double OfMask(double dEV) { return std::clamp(dEV, -1e6, 1e6); }  // no sum can become infinite
    [[gnu::always_inline]] static double Share(double amount, int32_t nMask, int32_t nMaximum) {
        return nMask * amount / nMaximum;
    }
};

// The amount is already in the unit of the engine, thousandths or EV.
struct MaskLayer {
    MaskView mask;
    double amount;
};

template <class Unit>
struct MaskedExposure {
    // Only a reference: the effect data that owns the tables has to outlive this.
    const typename Unit::Tables& tables;
    double everywhere = 0;
    std::vector<MaskLayer> layers = {};
};

}  // namespace
}  // namespace pixora

// instruction_sets.inl takes the file to include from PIXORA_INL, so the macro has to be set anew
// before each include.
#define PIXORA_INL "strategies/mapping_strip.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "strategies/hue_keeping.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/tone/exposure_kernels.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/tone/exposure_masks.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Checks the whole call, so that a refused one has written nothing.
template <class Unit>
HRESULT Prepare(const PixelBuffer& input, const PixelBuffer& output, std::span<const double> amounts,
                std::span<const MaskView> masks, MaskedExposure<Unit>& exposure) {
    CHECK_PTR(input.pBuffer);
    CHECK_PTR(output.pBuffer);
    if (input.eColorSpace != ROMMRGB_SPACE) return E_FAIL;
    if (masks.size() != amounts.size()) return E_INVALIDARG;
    for (size_t i = 0; i < masks.size(); ++i) {
        // Comes before the test of the amount, so a malformed mask is refused even if its amount
        // is 0.
        CHECK_HR(CheckMask(masks[i], input));
        const double dEV = amounts[i];
        // Masks that change nothing are dropped here, so that a call with nothing else still takes
        // the faster way without layers in Expose.
        if (masks[i].pBuffer && dEV != 0.0) exposure.layers.push_back({masks[i], Unit::OfMask(dEV)});
    }
    return S_OK;
}

template <class Unit, class Data>
HRESULT MakeTable(double dEverywhere, Data& data) {
    const auto response = data.pTables->At(Unit::Everywhere(dEverywhere));
    for (uint32_t i = 0; i < data.table.size(); ++i) data.table[i] = static_cast<int32_t>(response[i]);
    // Starts at entry 1, so that the subtraction below cannot go under 0, and gives 65535 if no
    // entry passes white. For 1 EV in Thousandths, sample 32768 reaches level 65536 and still
    // becomes 65535, but 32769 becomes 65536, so nLastWithin is 32768.
    const auto beyond =
        std::find_if(data.table.begin() + 1, data.table.end(), [](uint32_t entry) { return entry > 65535; });
    data.table.nLastWithin = static_cast<uint16_t>(beyond - data.table.begin() - 1);
    // Kept in EV and unrounded, since AdjustExposure converts it again and CMaskExposureAdjuster
    // looks at its sign.
    data.dEverywhere = dEverywhere;
    return S_OK;
}

template <class Unit>
HRESULT Expose(const PixelBuffer& input, const PixelBuffer& output, const MaskedExposure<Unit>& exposure,
               const CEvenExposureData& data) {
    // Without layers each pixel has the same amount, and the table already holds the answer for
    // it.
    if (exposure.layers.empty()) {
        return RegionKernel<Split::Rows, INSTRUCTION_SETS(ExposeEvenly)>::Run(input.View(), output.View(),
                                                                              data.table);
    }
    return ChangeStrips<INSTRUCTION_SETS(ExposeThroughMasks<Unit>)>(input, output, exposure, data.table);
}

template <class Unit, class Data>
HRESULT PrepareAndExpose(const PixelBuffer& input, const PixelBuffer& output, std::span<const double> amounts,
                         std::span<const MaskView> masks, const Data& data) {
    // Converts the overall amount the same way as MakeTable did, so that pixels agree with the
    // table wherever the masks add 0.
    MaskedExposure<Unit> exposure{*data.pTables, Unit::Everywhere(data.dEverywhere)};
    CHECK_HR(Prepare(input, output, amounts, masks, exposure));
    return Expose(input, output, exposure, data);
}

}  // namespace

HRESULT CMaskExposureAdjuster6::GenerateEffectData(const CExposureSetting& setting,
                                                   CExposureData& data) const {
    // The two exposures are added before rounding, so they count as one amount and not as two
    // rounded ones.
    return MakeTable<Thousandths>(setting.dExposure + setting.dCameraCorrectExposure, data);
}

HRESULT CMaskExposureAdjuster6::GenerateEffectData(const CCameraCorrectExpSetting& setting,
                                                   CExposureData& data) const {
    // The camera correction counts in thousandths too, even though its task belongs to version 8.
    return MakeTable<Thousandths>(setting.dExposure, data);
}

HRESULT CMaskExposureAdjuster6::AdjustExposure(const PixelBuffer& input, const PixelBuffer& output,
                                               std::span<const double> amounts,
                                               std::span<const MaskView> masks,
                                               const CExposureData& data) const {
    return PrepareAndExpose<Thousandths>(input, output, amounts, masks, data);
}

HRESULT CMaskExposureAdjuster8::GenerateEffectData(const CExposureSetting& setting,
                                                   CExposureData8& data) const {
    return MakeTable<Stops>(setting.dExposure + setting.dCameraCorrectExposure, data);
}

HRESULT CMaskExposureAdjuster8::AdjustExposure(const PixelBuffer& input, const PixelBuffer& output,
                                               std::span<const double> amounts,
                                               std::span<const MaskView> masks,
                                               const CExposureData8& data) const {
    return PrepareAndExpose<Stops>(input, output, amounts, masks, data);
}

HRESULT CMaskExposureAdjuster::GenerateEffectData(const CExposureSetting& setting,
                                                  CExposureData3& data) const {
    DbgLog("[CMaskExposureAdjuster] GenerateEffectData start");
    CExposureAdjuster curve;
    CHECK_HR(curve.SetCurveStrategy(C1SPLINE_STRATEGY));
    const double dExposure = setting.dExposure + setting.dCameraCorrectExposure;
    // With the camera's exposure the sum can pass the end of the curves, and must not turn bright there.
    CHECK_HR(curve.SetExposure(std::clamp(dExposure, -5.0, 5.0)));
    CHECK_HR(curve.GetRuleTable(data.darker));
    CHECK_HR(MakeTable<Thousandths>(dExposure, data));
    DbgLog("[CMaskExposureAdjuster] GenerateEffectData end");
    return S_OK;
}

HRESULT CMaskExposureAdjuster::AdjustExposure(const PixelBuffer& input, const PixelBuffer& output,
                                              std::span<const double> amounts,
                                              std::span<const MaskView> masks,
                                              const CExposureData3& data) const {
    // From 0 EV up, this engine gives the same as CMaskExposureAdjuster6; the curve is for
    // darkening only.
    if (data.dEverywhere >= 0.0) return PrepareAndExpose<Thousandths>(input, output, amounts, masks, data);
    // The overall amount stays 0 here, because the curve below already applies it and the masks
    // must not add it a second time.
    MaskedExposure<Thousandths> exposure{*data.pTables};
    CHECK_HR(Prepare(input, output, amounts, masks, exposure));
    // Runs only after Prepare has accepted all masks, as it is the first step that writes to the
    // output.
    CHECK_HR(CRGBMappingStrategy::ApplyMappingAvoidHueShift(data.darker, input, output));
    if (exposure.layers.empty()) return S_OK;
    return Expose(output, output, exposure, data);
}

// ---- Tasks ----

TaskRows ExposureTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetExposureMask<CMaskExposureAdjuster>>(TASK_EXPOSURE_MASK, EFFECT_VERSION_3),
        MakeTaskRow<CSetExposureMask<CMaskExposureAdjuster6>>(TASK_EXPOSURE_MASK, EFFECT_VERSION_6),
        MakeTaskRow<CSetExposureMask<CMaskExposureAdjuster8>>(TASK_EXPOSURE_MASK, EFFECT_VERSION_8),
        MakeTaskRow<CSetCameraCorrectExp>(TASK_CAMERA_CORRECT_EXPOSURE, EFFECT_VERSION_8),
    };
    return kRows;
}

}  // namespace pixora
