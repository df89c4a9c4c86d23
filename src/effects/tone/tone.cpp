/*
 * Joins the four tone sliders into one look-up table and sends pictures through it. DrawCurve
 * starts from a fresh curve and lets AddSlider put white point, black point, brightness and
 * contrast on it in this order; another order would give other tones. The control classes differ
 * in the adjusters for the two points and in the mapping that SetTone picks, and the rows at the
 * end tie them to effect versions.
 */
#include "effects/tone/tone.h"

#include "effects/tone/tone_adjusters.h"
#include "effects/tone/tone_task.h"
#include "runtime/check.h"
#include "runtime/configuration.h"
#include "strategies/mapping.h"

namespace pixora {
namespace {

// Lets a slider work on the result of those before it.
template <class Adjuster>
HRESULT AddSlider(CBasicAdjuster& curve, CurveStrategyType strategy, HRESULT (Adjuster::*set)(double),
                  int32_t nAmount) {
    if (nAmount == 0) return S_OK;
    Adjuster slider;
    // The slider's table has to cover the same levels as the curve it joins, and the boundary and
    // strategy are read when the amount is set, so both come first.
    CHECK_HR(slider.SetBoundary(curve.GetBoundary()));
    CHECK_HR(slider.SetCurveStrategy(strategy));
    const HRESULT hr = (slider.*set)(nAmount);
    // A slider that refuses leaves the picture alone. On 8-bit values some do, for want of a curve.
    if (hr == E_NOTIMPL || hr == E_INVALIDARG) return S_OK;
    return FAILED(hr) ? hr : curve.AddAdjuster(&slider, true);
}

template <class WhitePoint, class BlackPoint>
HRESULT DrawCurve(const CToneSetting& setting, RuleTable& table) {
    const bool b16Bits = s_lEnableProPhotoRGB;
    // CWhitePointAdjuster and CContrastAdjuster have no cardinal shape, so on 8-bit values they
    // answer E_NOTIMPL and AddSlider passes them over.
    const auto strategy = b16Bits ? C1SPLINE_STRATEGY : CARDINAL_STRATEGY;
    CBasicAdjuster curve;
    CHECK_HR(curve.SetBoundary(b16Bits ? 65535 : 255));
    CHECK_HR(AddSlider(curve, strategy, &WhitePoint::SetWhitePoint, setting.nWhitePoint));
    CHECK_HR(AddSlider(curve, strategy, &BlackPoint::SetBlackPoint, setting.nBlackPoint));
    CHECK_HR(AddSlider(curve, strategy, &CBrightnessAdjuster::SetBrightness, setting.nBrightness));
    CHECK_HR(AddSlider(curve, strategy, &CContrastAdjuster::SetContrast, setting.nContrast));
    return curve.GetRuleTable(table);
}

}  // namespace

HRESULT CToneControl::GenerateEffectData(const CToneSetting& setting, CToneData& data) const {
    DbgLog("[CToneControl] GenerateEffectData start");
    CHECK_HR(DrawCurve<CWhitePointAdjuster, CBlackPointAdjuster>(setting, data.curve));
    DbgLog("[CToneControl] GenerateEffectData end");
    return S_OK;
}

HRESULT CToneControl::SetTone(const PixelBuffer& in, const PixelBuffer& out, const CToneData& data) const {
    // The mapping that keeps the hue is for pictures in ROMM RGB; others take the plain one.
    if (in.eColorSpace != ROMMRGB_SPACE) return CRGBMappingStrategy::ApplyMapping(data.curve, in, out);
    return CRGBMappingStrategy::ApplyMappingAvoidHueShift(data.curve, in, out);
}

HRESULT CToneControl6::SetTone(const PixelBuffer& in, const PixelBuffer& out, const CToneData& data) const {
    if (in.eColorSpace != ROMMRGB_SPACE) return CRGBMappingStrategy::ApplyMapping(data.curve, in, out);
    return CRGBMappingStrategy::ApplyMappingAvoidHueShiftEX(data.curve, in, out);
}

HRESULT CToneControl8::GenerateEffectData(const CToneSetting& setting, CToneData& data) const {
    DbgLog("[CToneControl8] GenerateEffectData start");
    // Just the two points change; brightness and contrast come from the same adjusters as in
    // CToneControl.
    CHECK_HR(DrawCurve<CWhitePointAdjuster8, CBlackPointAdjuster8>(setting, data.curve));
    DbgLog("[CToneControl8] GenerateEffectData end");
    return S_OK;
}

// ---- Tasks ----

TaskRows ToneTasks() {
    // CToneControl8 inherits SetTone from CToneControl6, and CToneControl6 takes its curves from
    // CToneControl.
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetTone, CToneControl>(TASK_TONE, EFFECT_VERSION_3),
        MakeTaskRow<CSetTone, CToneControl6>(TASK_TONE, EFFECT_VERSION_6),
        MakeTaskRow<CSetTone, CToneControl8>(TASK_TONE, EFFECT_VERSION_8),
    };
    return kRows;
}

}  // namespace pixora
