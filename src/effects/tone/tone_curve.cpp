/*
 * Turns tone curve settings into lookup tables and maps pictures through them. DrawForPictures
 * picks the value range and whether a gamma applies; m_fnGenerateCurveTable then copies a manual
 * table or stacks the curves, the sliders' regions first and the points last. CurveStack draws
 * each curve into one scratch adjuster, so a curve has to be added to the result before the next
 * is drawn, and Begin has to come first because it sets the boundary that fractions are scaled by.
 */
#include "effects/tone/tone_curve.h"

#include <cmath>
#include <memory>
#include <span>

#include "runtime/configuration.h"
#include "runtime/round.h"

namespace pixora {
namespace {

constexpr float kGamma = 1.8f;

// Curves are drawn over values with a gamma; pictures hold linear ones.
struct GammaTables {
    // 0.555555 is about 1 / 1.8, so the tables undo each other up to rounding. On 65535, linear
    // level 32768 becomes about 44590 for the curve, and level 1 already becomes 138.
    explicit GammaTables(int32_t nMaxValue)
        : toCurve(MakeTable(nMaxValue, 0.555555f)), toLinear(MakeTable(nMaxValue, kGamma)) {}

    // nMaxValue is the divisor and has to be above 0. Both ends stay fixed: 0 maps to 0 and
    // nMaxValue to itself.
    static std::vector<uint32_t> MakeTable(int32_t nMaxValue, double exponent) {
        std::vector<uint32_t> table(size_t{1} + nMaxValue);
        for (int32_t i = 0; i <= nMaxValue; ++i) {
            const double value = std::pow(static_cast<double>(i) / nMaxValue, exponent);
            table[i] = Round<uint32_t>(nMaxValue * value);
        }
        return table;
    }

    std::vector<uint32_t> toCurve, toLinear;
};

std::shared_ptr<const GammaTables> GetGammaTables(int32_t nMaxValue) {
    // Never destroyed: a render may still run while the process ends.
    static const auto& usual = *new auto(std::make_shared<const GammaTables>(65535));
    // A pair for another boundary is built anew on each call and lives as long as the caller holds
    // it.
    return nMaxValue == 65535 ? usual : std::make_shared<const GammaTables>(nMaxValue);
}

// A region curve begins at (0, 0), goes through three pivots and ends at (1, 1).
struct RegionPivots {
    float x[5];
    float y[5];
};

RegionPivots HighlightPivots(const CToneCurveRGBSetting& setting) {
    const float amount = static_cast<float>(setting.nHighlights) / 100;
    const float middle = setting.fMiddleSplit, split = setting.fHighlightSplit;
    // A third of the way from the split to 1. At full amount this pivot rises to 0.98, and the one
    // before it moves a fifth as far.
    const float x3 = 2 * split / 3 + 0.33333334f;
    const float centre = (1 + middle) * 0.5f;
    float reach = 0.98f - x3;
    // Keeps a darkening curve from turning downwards when the split is near the middle. With
    // middle 0.5, split 0.6 and amount -1, the full reach of 0.247 would put y3 at 0.487, below
    // the middle pivot; cut by 48 percent, it leaves y2 at 0.524 and y3 at 0.605.
    if (amount < 0 && split < centre) reach -= 0.8f * reach * (centre - split) / (centre - middle);
    const float x2 = (split + middle) * 0.5f;
    return {{0, middle, x2, x3, 1}, {0, middle, x2 + reach / 5 * amount, x3 + reach * amount, 1}};
}

// The mirror image of HighlightPivots, with x and y counted from the other end: the pivot sits at
// two thirds of the split, can fall to 0.02, and loses reach when it is lifted with a split near
// the middle.
RegionPivots ShadowPivots(const CToneCurveRGBSetting& setting) {
    const float amount = static_cast<float>(setting.nShadows) / 100;
    const float split = setting.fShadowSplit, middle = setting.fMiddleSplit;
    const float x1 = 2 * split / 3;
    const float centre = middle * 0.5f;
    float reach = x1 - 0.02f;
    if (amount > 0 && centre < split) reach -= 0.8f * reach * (split - centre) / centre;
    const float x2 = (split + middle) * 0.5f;
    return {{0, x1, x2, middle, 1}, {0, x1 + reach * amount, x2 + reach / 5 * amount, middle, 1}};
}

// Both amounts pull at the middle; the quarters follow it.
RegionPivots LightDarkPivots(const CToneCurveRGBSetting& setting) {
    const float lights = static_cast<float>(setting.nLights) / 100;
    const float darks = static_cast<float>(setting.nDarks) / 100;
    const float split = setting.fMiddleSplit;

    float middle = 0.5f + 0.23f * lights + 0.19f * darks;
    // Amounts that pull in opposite directions are added first and take the weight of the stronger
    // one: lights 60 and darks -40 give 0.5 + 0.23 * 0.2 = 0.546. Either way the middle stays
    // between 0.08 and 0.92, so the divisions by middle and 1 - middle below are defined.
    if (lights * darks < 0) {
        middle = 0.5f + (std::fabs(lights) >= std::fabs(darks) ? 0.23f : 0.19f) * (lights + darks);
    }
    // Both limits are reached: lights and darks at -100 would give -0.01 here, and at 100 the next
    // line would give 1.05.
    const float low = std::max(0.0f, 0.25f + 0.04f * lights + darks * (darks >= 0 ? 0.2f : 0.22f));
    const float high = std::min(1.0f, 0.75f + 0.23f * lights + 0.07f * darks);

    float x1 = split * 0.5f;
    if (split >= 0.5f && darks < 0) x1 += (split - 0.5f) * 0.15f * 2 * -darks;
    const float x3 = (1 + split) * 0.5f;

    const bool bLateSplit = split >= 0.5f;
    const float offset = middle - 0.5f;
    // The offset was worked out for a split at 0.5 and is scaled to the room around the real one:
    // split 0.8 with offset 0.42 gives 0.8 + 0.42 * 0.4 = 0.968, still below 1.
    const float y2 =
        bLateSplit && offset < 0 ? split + offset : split + offset * 2 * (bLateSplit ? 1 - split : split);
    // Same as y2 * low / middle: the quarter keeps its proportion to the middle wherever y2 ended
    // up. y3 does so between y2 and 1, and is capped because AddRegion refuses a pivot above 1.
    const float y1 = y2 * (1 - (middle - low) / middle);
    const float y3 = std::min(1.0f, y2 + (1 - y2) * (high - middle) / (1 - middle));
    return {{0, x1, split, x3, 1}, {0, y1, y2, y3, 1}};
}

// Draws one of the curves at a time and lets it work on the result of those before it.
class CurveStack {
public:
    CurveStack(CBasicAdjuster& result, bool bGamma) : m_result(result), m_bGamma(bGamma) {}

    HRESULT Begin(int32_t nMaxValue) {
        CHECK_HR(m_result.SetBoundary(nMaxValue));
        return m_curve.SetBoundary(nMaxValue);
    }

    // Outside the pivots from nFirst to nLast the curve changes nothing.
    HRESULT AddRegion(const RegionPivots& pivots, int32_t nFirst, int32_t nLast) {
        int32_t x[5], y[5];
        for (int i = 0; i < 5; ++i) {
            if (!IsWithin(pivots.x[i], 0, 1) || !IsWithin(pivots.y[i], 0, 1)) return E_INVALIDARG;
            // Here the pivots themselves are made linear and the spline is drawn between linear
            // values, unlike in AddPoints. A middle of 0.5 on 65535 lands near level 18820.
            x[i] = Level(m_bGamma ? std::pow(pivots.x[i], kGamma) : pivots.x[i]);
            y[i] = Level(m_bGamma ? std::pow(pivots.y[i], kGamma) : pivots.y[i]);
        }
        CHECK_HR(m_curve.SetCurvePoints(x, y));
        // A spline through (0, 0) and a pivot on the diagonal still bends between them, so the
        // part that belongs to the other region is set back to the identity after drawing.
        if (nFirst > 0) CHECK_HR(m_curve.SetIdentityRange(0, x[nFirst]));
        if (nLast < 4) CHECK_HR(m_curve.SetIdentityRange(x[nLast], m_curve.GetBoundary()));
        return m_result.AddAdjuster(&m_curve, true);
    }

    // The points' curve is drawn as it is seen, and its table then brought to linear values.
    HRESULT AddPoints(std::span<const float> pointX, std::span<const float> pointY) {
        std::vector<int32_t> x, y;
        for (const float value : pointX) x.push_back(Level(value));
        for (const float value : pointY) y.push_back(Level(value));
        CHECK_HR(m_curve.SetCurvePoints(x.data(), y.data(), static_cast<int32_t>(x.size())));
        if (m_bGamma) {
            const auto gamma = GetGammaTables(m_curve.GetBoundary());
            const auto table = m_curve.Table();
            const std::vector<uint32_t> drawn(table.begin(), table.end());
            // Linear level to curve level, through the curve, and back to linear. The entries of
            // drawn serve as indices, so they must not exceed the boundary that the gamma tables
            // were made for.
            for (size_t i = 0; i < table.size(); ++i) table[i] = gamma->toLinear[drawn[gamma->toCurve[i]]];
        }
        return m_result.AddAdjuster(&m_curve, true);
    }

private:
    int32_t Level(float fraction) const {
        return Round(fraction * static_cast<float>(m_curve.GetBoundary()));
    }

    CBasicAdjuster& m_result;
    const bool m_bGamma;
    CBasicAdjuster m_curve{CUBICSPLINE_STRATEGY};
};

// For the values of pictures. Those that keep 8 bits hold them as the curve is drawn.
HRESULT DrawForPictures(const CToneCurveRGBSetting& setting, CBasicAdjuster& curve) {
    if (s_lEnableProPhotoRGB) return CToneCurveControl::m_fnGenerateCurveTable(setting, true, curve);
    CToneCurveRGBSetting of8Bits = setting;
    of8Bits.nMaxValue = std::min(setting.nMaxValue, 255);
    return CToneCurveControl::m_fnGenerateCurveTable(of8Bits, false, curve);
}

}  // namespace

bool CToneCurveRGBSetting::HasPointCurve() const {
    // Points that all lie on the diagonal, such as 0, 0.5 and 1 on both axes, count as no curve.
    return nPointCount > 1 && !std::equal(fPointX, fPointX + nPointCount, fPointY);
}

// Also true for settings that are out of range, so these draw the identity instead of failing. One
// bad point, or an x that does not rise, discards the sliders as well. A manual table goes before
// all of this and is not checked here.
bool CToneCurveRGBSetting::IsNoEffect() const {
    if (!pnManualMappingTable.empty()) return false;
    const auto isWithin = [](auto low, auto high, auto... value) {
        return (IsWithin(value, low, high) && ...);
    };
    if (HasPointCurve()) {
        for (int32_t i = 0; i < nPointCount; ++i) {
            if (!isWithin(0.0f, 1.0f, fPointX[i], fPointY[i])) return true;
            if (i > 0 && fPointX[i] <= fPointX[i - 1]) return true;
        }
    } else if (nHighlights == 0 && nLights == 0 && nDarks == 0 && nShadows == 0) {
        return true;
    }
    // The ranges of the splits overlap, so their order is checked too; the pivot functions rely on
    // it for rising x values.
    return !isWithin(-100, 100, nHighlights, nLights, nDarks, nShadows) ||
           !isWithin(0.1f, 0.7f, fShadowSplit) || !isWithin(0.2f, 0.8f, fMiddleSplit) ||
           !isWithin(0.3f, 0.9f, fHighlightSplit) || fShadowSplit >= fMiddleSplit ||
           fMiddleSplit >= fHighlightSplit;
}

HRESULT CToneCurveControl::m_fnGenerateCurveTable(const CToneCurveRGBSetting& setting, bool bGamma,
                                                  CBasicAdjuster& curve) {
    // The table may hold an earlier curve beyond the new boundary.
    CHECK_HR(curve.SetBoundary(65535));
    CHECK_HR(curve.ResetMappingTable());
    if (const auto& manual = setting.pnManualMappingTable; !manual.empty()) {
        // The manual table sets its own boundary, 255 for 256 entries; nMaxValue, the gamma and
        // the sliders play no part.
        CHECK_HR(curve.SetBoundary(static_cast<int32_t>(manual.size()) - 1));
        std::copy(manual.begin(), manual.end(), curve.Table().begin());
        return S_OK;
    }

    CurveStack stack(curve, bGamma);
    CHECK_HR(stack.Begin(setting.nMaxValue));
    if (setting.IsNoEffect()) return S_OK;
    // Highlights act only above the middle split and shadows only below it. Lights and darks share
    // one curve over the whole range, so either being set is enough to draw it.
    if (setting.nHighlights != 0) CHECK_HR(stack.AddRegion(HighlightPivots(setting), 1, 4));
    if (setting.nShadows != 0) CHECK_HR(stack.AddRegion(ShadowPivots(setting), 0, 3));
    if (setting.nLights != 0 || setting.nDarks != 0) {
        CHECK_HR(stack.AddRegion(LightDarkPivots(setting), 0, 4));
    }
    if (setting.HasPointCurve()) {
        const size_t count = setting.nPointCount;
        CHECK_HR(stack.AddPoints({setting.fPointX, count}, {setting.fPointY, count}));
    }
    return S_OK;
}

HRESULT CToneCurveControl::GenerateEffectData(const CToneCurveSetting& setting, CToneCurveData& data) const {
    DbgLog("[CToneCurveControl] GenerateEffectData start");
    CBasicAdjuster curve;
    CHECK_HR(data.Generate(curve, [&](int channel, CBasicAdjuster& adjuster) {
        return DrawForPictures(setting.ChannelSetting[channel], adjuster);
    }));
    DbgLog("[CToneCurveControl] GenerateEffectData end");
    return S_OK;
}

HRESULT CToneCurveControl::GenerateEffectData(const CToneCurveRGBSetting& setting,
                                              CToneCurveRGBData& data) const {
    DbgLog("[CToneCurveControl] GenerateEffectData start");
    CBasicAdjuster curve;
    CHECK_HR(DrawForPictures(setting, curve));
    CHECK_HR(curve.GetRuleTable(data.curve));
    DbgLog("[CToneCurveControl] GenerateEffectData end");
    return S_OK;
}

HRESULT CToneCurveControl::ApplyCurveMapping(const PixelBuffer& in, const PixelBuffer& out,
                                             const CToneCurveData& data) const {
    return data.Apply(in, out);
}

HRESULT CToneCurveControl::ApplyCurveRGBMapping(const PixelBuffer& in, const PixelBuffer& out,
                                                const CToneCurveRGBData& data) const {
    return CRGBHueFixedMappingStrategy::ApplyMapping(data.curve, in, out);
}

void CToneCurveControl::GetTonePixelMap(const uint16_t (&ROMMRGB)[3], int32_t nMax,
                                        double (&dToneWeight)[4]) {
    const auto [r, g, b] = ROMMRGB;
    // The median of the three: for 10, 50 and 30 it is max(10, min(50, 30)) = 30. It comes first
    // in the weights, before r, g and b.
    const int32_t middle = std::max(std::min(r, g), std::min(std::max(r, g), b));
    const int32_t samples[] = {middle, r, g, b};
    for (int i = 0; i < 4; ++i) dToneWeight[i] = static_cast<double>(samples[i]) / nMax;
}

// ---- Tasks ----

namespace {

struct CSetToneCurve final : EffectTask<CToneCurveControl, CToneCurveSetting, CToneCurveData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyCurveMapping(call.in, call.out, *call.data);
    }
};

struct CSetToneCurveRGB final : EffectTask<CToneCurveControl, CToneCurveRGBSetting, CToneCurveRGBData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyCurveRGBMapping(call.in, call.out, *call.data);
    }
};

}  // namespace

TaskRows ToneCurveTasks() {
    // Static, so the rows outlive the call that returns them.
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetToneCurve>(TASK_TONE_CURVE, EFFECT_VERSION_3),
        MakeTaskRow<CSetToneCurveRGB>(TASK_TONE_CURVE_RGB, EFFECT_VERSION_3),
    };
    return kRows;
}

}  // namespace pixora
