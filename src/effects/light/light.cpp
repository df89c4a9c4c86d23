/*
 * Draws tone curves from the two sliders and lays them on the picture, with one control class per
 * engine version and LightTasks listing them. Versions 3 and 4 merge both curves into one table
 * that is applied through a gradient mask; 6 and 8 keep them apart, packed in pairs for the detail
 * filter. In each class GenerateEffectData has to fill the data before the applying method reads
 * it. Version 8 falls back to version 6 when the working space has 8 bits.
 */
#include "effects/light/light.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "effects/light/light_curves.h"
#include "effects/light/light_task.h"
#include "platform/clock.h"
#include "runtime/check.h"
#include "runtime/configuration.h"
#include "runtime/round.h"

namespace pixora {
namespace {

// The curves of both sliders for the working space as it is now.
template <class FillLight, class Recovery>
struct Sliders {
    FillLight fillLight;
    Recovery recovery;

    // A slider that refuses leaves the picture alone.
    template <class DrawFillLight, class DrawRecovery>
    HRESULT Draw(DrawFillLight drawFillLight, DrawRecovery drawRecovery) {
        const bool b16Bits = s_lEnableProPhotoRGB;
        // Both settings have to be in place before the draw functions run, since these branch on
        // the strategy and scale their pivots by the boundary.
        for (CBasicAdjuster* slider : std::initializer_list<CBasicAdjuster*>{&fillLight, &recovery}) {
            CHECK_HR(slider->SetBoundary(b16Bits ? 65535 : 255));
            CHECK_HR(slider->SetCurveStrategy(b16Bits ? C1SPLINE_STRATEGY : CARDINAL_STRATEGY));
        }
        // Only a lack of memory is passed on. Other failures, such as E_INVALIDARG for anchors
        // that coincide, count as success here, so the other slider still takes effect. If the
        // fill light runs out of memory, recovery is not drawn at all.
        return drawFillLight() == E_OUTOFMEMORY || drawRecovery() == E_OUTOFMEMORY ? E_OUTOFMEMORY : S_OK;
    }

    // Recovery is chained onto the fill light adjuster, so the merged table has to be read from
    // that one.
    HRESULT MergeInto(RuleTable& table) {
        CHECK_HR(fillLight.AddAdjuster(&recovery, true));
        return fillLight.GetRuleTable(table);
    }

    // Pairs entry i of both tables in one LightTones, so the filter finds both values with a
    // single look-up. The previous pages are given up before the allocation is checked: after a
    // failure the old curves are gone.
    HRESULT PackInto(platform::Pages& curves) const {
        const auto lifted = fillLight.Table(), lowered = recovery.Table();
        curves = platform::Pages::Scratch(lifted.size() * sizeof(LightTones));
        CHECK_ALLOC(curves);
        std::ranges::transform(lifted, lowered, curves.Data<LightTones>(), LightTones::Of);
        return S_OK;
    }
};

using OlderSliders = Sliders<CFillLightAdjuster, CRecoveryAdjuster>;

// Shared by versions 4 and 6, so a change here alters the look of both. The range comes from entry
// 0 of each level array, and the lambdas run inside Draw, after the boundary and strategy are set.
HRESULT DrawFromHistogram(const CLightDetailSetting& setting, const LightInfoResult& info,
                          OlderSliders& sliders) {
    const int32_t nStart = info.nLevel0001[0], nEnd = info.nLevelMax[0];
    const uint32_t* const distribution = info.pnLumiDistribution.data();
    return sliders.Draw(
        [&] {
            return sliders.fillLight.SetFillLightFromHistogram(setting.nFillLight, nStart, nEnd, distribution,
                                                               256, info.vecValleys);
        },
        [&] {
            return sliders.recovery.SetRecoveryFromHistogram(setting.nRecovery, nStart, nEnd, distribution,
                                                             256, info.vecValleys);
        });
}

// A lifted pixel loses most of its saturation, the more so the brighter it was.
HRESULT DrawSaturationTables(int32_t nBoundary, SaturationTables& tables) {
    const auto at = [&](double fraction) { return Round(fraction * nBoundary); };
    CBasicAdjuster mapping(tables.mapping, 65536, CARDINAL_STRATEGY);
    // Maps 0.8 of the boundary to 0.2, which is 204 to 51 for 8 bits, while both ends stay put.
    // The adjuster is given the caller's table to draw into, so nothing is copied afterwards.
    CHECK_HR(mapping.SetCurvePoints({0, at(0.8), at(1)}, {0, at(0.2), at(1)}));
    CBasicAdjuster weighting(tables.weighting, 65536, CARDINAL_STRATEGY);
    // An S-shaped weight: a quarter of the range counts for 0.1, the middle for 0.5 and three
    // quarters for 0.9.
    return weighting.SetCurvePoints({0, at(0.25), at(0.5), at(0.75), at(1)},
                                    {0, at(0.1), at(0.5), at(0.9), at(1)});
}

// What version 3's mapping reads beside the logarithms.
struct DetailTables {
    double exponential[65536];  // 65536 to the power x / 65535
    double weighting[65536];    // falls from 1 in the shadows to 0 in the lights

    DetailTables() {
        for (int32_t x = 0; x < 65536; ++x) {
            // The factor is the natural logarithm of 65536, so entries run from 1 at x = 0 to
            // 65536 at x = 65535.
            exponential[x] = std::exp(x / 65535.0 * 11.090354888959125);
            // A logistic curve around the middle: about 0.993 at 0, 0.5 at 32768 and 0.007 at the
            // top.
            weighting[x] = 1 - 1 / (std::exp((x / 65536.0 - 0.5) * -10.0) + 1);
        }
    }
};

}  // namespace

// Version 3 needs no histogram: fill light depends on two levels averaged over the channels,
// recovery on its amount alone. The light info is kept with the curve because SetLighting takes
// its levels from there.
HRESULT CLightDetailControl::GenerateEffectData(const CLightDetailSetting& setting,
                                                const LightInfoResult& lightInfo,
                                                CLightDetailData& data) const {
    DbgLog("[CLightDetailControl] GenerateEffectData start");
    const auto grey = [](const ChannelLevels& levels) {
        return MeanOfChannels(levels[0], levels[1], levels[2]);
    };
    OlderSliders sliders;
    CHECK_HR(sliders.Draw(
        [&] {
            return sliders.fillLight.SetFillLight(setting.nFillLight, grey(lightInfo.nLevel25),
                                                  grey(lightInfo.nLevelMax));
        },
        [&] { return sliders.recovery.SetRecovery(setting.nRecovery); }));
    CHECK_HR(sliders.MergeInto(data.curve));
    data.lightInfo = lightInfo;
    DbgLog("[CLightDetailControl] GenerateEffectData end");
    return S_OK;
}

MaskRadii CLightDetailControl::GetMaskRadii(const CLightDetailSetting&, int32_t nImgWidth,
                                            int32_t nImgHeight) const {
    return GetMaskRadii3(nImgWidth, nImgHeight);
}

HRESULT CLightDetailControl::SetLighting(const PixelBuffer& in, const PixelBuffer& out,
                                         const PixelBuffer& gradientMask,
                                         const CLightDetailData& data) const {
    // Built on the first call and shared by later ones. Initialisation of a local static is
    // thread-safe, and the tables are const from then on.
    static const DetailTables tables;
    const LightInfoResult& info = data.lightInfo;
    // The lowest low and the highest high of the channels are used, so one common range serves the
    // three of them.
    const DetailLevels levels{
        .dLow = static_cast<double>(std::ranges::min(info.nLevel0001)),
        .dHigh = static_cast<double>(std::ranges::max(info.nLevelMax)),
        .dMean = std::accumulate(info.nLevel01.begin(), info.nLevel01.end(), 0.0) / 3.0,
        .dAmount = info.fMinGradient,
        .dLogTable = LightLogTable<double>().data(),
        .dExpTable = tables.exponential,
        .dWeightingTable = tables.weighting,
    };
    return CRGBDetailMappingStrategy::ApplyMappingDetailFnv(data.curve, in, out, gradientMask, levels);
}

HRESULT CLightDetailControl4::GenerateEffectData(const CLightDetailSetting& setting,
                                                 const LightInfoResult& lightInfo,
                                                 CLightDetailData& data) const {
    DbgLog("[CLightDetailControl] GenerateEffectData start");
    OlderSliders sliders;
    CHECK_HR(DrawFromHistogram(setting, lightInfo, sliders));
    CHECK_HR(sliders.MergeInto(data.curve));
    // The saturation tables depend on nothing but the boundary, so they are redrawn when it
    // changes, as from 255 to 65535. The mark is set to 0 first, which is no valid boundary; a
    // draw that fails halfway is therefore repeated next time. The curve has to be merged before
    // this, since the boundary is read from it.
    if (data.nSatTablesBoundary != data.curve.nBoundary) {
        data.nSatTablesBoundary = 0;
        CHECK_HR(DrawSaturationTables(data.curve.nBoundary, data.saturation));
        data.nSatTablesBoundary = data.curve.nBoundary;
    }
    data.lightInfo = lightInfo;
    DbgLog("[CLightDetailControl] GenerateEffectData end");
    return S_OK;
}

MaskRadii CLightDetailControl4::GetMaskRadii(const CLightDetailSetting& setting, int32_t nImgWidth,
                                             int32_t nImgHeight) const {
    // Unlike version 3, the ratio of a reduced buffer to the picture counts here.
    return GetMaskRadii4(nImgWidth, nImgHeight, setting.fResizeRatio);
}

HRESULT CLightDetailControl4::SetLighting(const PixelBuffer& in, const PixelBuffer& out,
                                          const PixelBuffer& gradientMask,
                                          const CLightDetailData& data) const {
    return CRGBDetailMappingStrategy::DoMappingWeightAndSaturationEx(data.curve, data.saturation, in, out,
                                                                     gradientMask, data.GradientWeight());
}

// Draws the same two curves as version 4 but stores them unmerged. No light info is kept, as
// SetLDFEffect reads nothing but the curves.
HRESULT CLightDetailControl6::GenerateEffectData(const CLightDetailSetting& setting,
                                                 const LightInfoResult& lightInfo,
                                                 CLightDetailData6& data) const {
    DbgLog("[CLightDetailControl6] LDF GenerateEffectData start");
    OlderSliders sliders;
    CHECK_HR(DrawFromHistogram(setting, lightInfo, sliders));
    CHECK_HR(sliders.PackInto(data.curves));
    DbgLog("[CLightDetailControl6] LDF GenerateEffectData end");
    return S_OK;
}

// The filter works on the span that Curves returns, so data must keep its pages until Process is
// done. The result is held back until the time is logged, which also happens after a failure.
HRESULT CLightDetailControl6::SetLDFEffect(const PixelBuffer& in, const PixelBuffer& out,
                                           const FilterPlace& place, const CLightDetailData6& data) const {
    const double start = platform::Seconds();
    const HRESULT hr = CLightDetailFilter(data.Curves()).Process(in, out, place);
    DbgLog("%s: %f ", "LDF Total Time : ", platform::Seconds() - start);
    return hr;
}

HRESULT CLightDetailControl8::GenerateEffectData(const CLightDetailSetting& setting,
                                                 const LightInfoResult& lightInfo,
                                                 CLightDetailData6& data) const {
    // Its own curves have no form for 8-bit values.
    if (!s_lEnableProPhotoRGB) return CLightDetailControl6::GenerateEffectData(setting, lightInfo, data);

    DbgLog("[CLightDetailControl8] LDF GenerateEffectData start");
    const uint32_t* const distribution = lightInfo.pnLumiDistribution.data();
    // These adjusters take no start and end level; they place their curves by the distribution and
    // the valleys.
    Sliders<CFillLightAdjuster8, CRecoveryAdjuster8> sliders;
    CHECK_HR(sliders.Draw(
        [&] {
            return sliders.fillLight.SetFillLight(setting.nFillLight, distribution, 256,
                                                  lightInfo.vecValleys);
        },
        [&] {
            return sliders.recovery.SetRecovery(setting.nRecovery, distribution, 256, lightInfo.vecValleys);
        }));
    CHECK_HR(sliders.PackInto(data.curves));
    DbgLog("[CLightDetailControl8] LDF GenerateEffectData end");
    return S_OK;
}

TaskRows LightTasks() {
    // Static, so the rows outlive the call that hands them out.
    static constexpr TaskRow kRows[] = {
        LightRow<CSetLight<CLightDetailControl>>(EFFECT_VERSION_3),
        LightRow<CSetLight<CLightDetailControl4>>(EFFECT_VERSION_4),
        LightRow<CSetLight6<CLightDetailControl6>>(EFFECT_VERSION_6),
        LightRow<CSetLight6<CLightDetailControl8>>(EFFECT_VERSION_8),
    };
    return kRows;
}

}  // namespace pixora
