#include "effects/colour/split_tone.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "pixel/change_strips.h"
#include "pixel/hsv.h"
#include "runtime/check.h"
#include "tasks/effect_task.h"

namespace pixora {
namespace {

// A curve's seven inner points lie between reference points for three balances and for four levels of the
// channel in the colour of the highlights and of the shadows. Stored edits rely on every number and rounding
// here.

struct Point {
    int32_t x, y;
};

// The inner points 1, 4 and 7 of one colour at full saturation and balance 0, for each level.
using GivenPoints = std::array<Point, 3>;
constexpr GivenPoints kHighlights[] = {{{{1442, 1282}, {17300, 8680}, {58980, 51190}}},
                                       {{{1311, 1245}, {17170, 12500}, {55440, 49890}}},
                                       {{{917, 919}, {14550, 14740}, {52820, 53140}}},
                                       {{{917, 954}, {13890, 18800}, {52560, 61240}}}};
constexpr GivenPoints kShadows[] = {{{{917, 126}, {18610, 14010}, {52820, 52220}}},
                                    {{{917, 804}, {15860, 15130}, {56230, 56180}}},
                                    {{{1180, 1944}, {17040, 21180}, {55700, 55970}}},
                                    {{{786, 1953}, {15600, 26070}, {57280, 57690}}}};

// A straight line up to the first point, then powers from point to point and on to white.
double CurveThrough(const GivenPoints& points, double x) {
    if (x <= points[0].x) return x * points[0].y / points[0].x;
    const size_t i = (x > points[1].x) + (x > points[2].x);
    const Point from = points[i], to = i < 2 ? points[i + 1] : Point{65535, 65535};
    const double k = std::log(1.0 * to.y / from.y) / std::log(1.0 * to.x / from.x);
    return from.y * std::pow(x / from.x, k);
}

// That curve in its weak (0), plain (1) or strong (2) form.
double Curve(const GivenPoints& points, int32_t nStrength, double x) {
    const double y = CurveThrough(points, x);
    return nStrength == 1 ? y : (y + (nStrength == 0 ? x : CurveThrough(points, y))) / 2;
}

Point Between(Point from, Point to, int32_t nWay, int32_t nGap) {
    const auto step = [&](int32_t a, int32_t b) {
        return a + static_cast<int32_t>(static_cast<float>(b - a) / nGap * nWay);
    };
    return {step(from.x, to.x), step(from.y, to.y)};
}

// A place between two of some rising marks.
struct Place {
    Place(std::span<const int32_t> marks, int32_t nValue) {
        while (nValue > marks[level + 1]) ++level;
        way = nValue - marks[level];
        gap = marks[level + 1] - marks[level];
    }

    template <class PointAt>
    Point Interpolate(PointAt pointAt) const {
        return Between(pointAt(level), pointAt(level + 1), way, gap);
    }

    int32_t level = 0, way, gap;
};

// Inner point p, from 1 to 7, at levels b of the balance, s of the shadows and h of the highlights.
Point ReferencePoint(int32_t p, int32_t b, int32_t s, int32_t h, const CSplitToneEffectSetting& setting) {
    const int32_t x = p <= 2 ? 1000 * p : 10000 * (p - 2) + 1000 * (1 - b);
    const auto at = [x](double y) { return Point{x, static_cast<int32_t>(y + 0.5)}; };
    const bool bGiven = b == 1 && p % 3 == 1;
    const double shadowed = Curve(kShadows[s], 2 - b, x);
    const Point highlights = bGiven ? kHighlights[h][p / 3] : at(Curve(kHighlights[h], b, x));
    const Point shadows = bGiven ? kShadows[s][p / 3] : at(shadowed);
    const Point both = at(Curve(kHighlights[h], b, shadowed));

    const auto nHighlights = static_cast<int32_t>(setting.fHighlightSaturation);
    return Between(Between({x, x}, highlights, nHighlights, 100), Between(shadows, both, nHighlights, 100),
                   static_cast<int32_t>(setting.fShadowSaturation), 100);
}

// How strong a channel is in the pure colour of a hue.
Place PlaceOfChannel(float fHue, int32_t nChannel) {
    uint16_t rgb[3];
    HSVToRGB16(static_cast<int32_t>(fHue) % 360 * 100, kHsvFull, kHsvFull, rgb[0], rgb[1], rgb[2]);
    return {std::array{0, 33, 66, 100}, static_cast<int32_t>((rgb[nChannel] / 65535.0 + 0.005) * 100)};
}

HRESULT DrawChannel(const CSplitToneEffectSetting& setting, int32_t nChannel, CBasicAdjuster& adjuster) {
    DbgLog("[CSplitTone]:Get SplitTone %c_Channel Curve Pivot Start", "RGB"[nChannel]);
    const Place balance(std::array{-100, 0, 100}, static_cast<int32_t>(setting.fBalance));
    const Place shadows = PlaceOfChannel(setting.fShadowHue, nChannel);
    const Place highlights = PlaceOfChannel(setting.fHighlightHue, nChannel);
    int32_t x[9] = {}, y[9] = {};
    x[8] = y[8] = 65535;
    for (int32_t p = 1; p < 8; ++p) {
        const Point point = balance.Interpolate([&](int32_t b) {
            return shadows.Interpolate([&](int32_t s) {
                return highlights.Interpolate([&](int32_t h) { return ReferencePoint(p, b, s, h, setting); });
            });
        });
        x[p] = point.x;
        y[p] = point.y;
    }
    DbgLog(
        "[CSplitTone] Curve Level Level_Balance: %d Level_ShadowHue: %d Level_HighLightHue: %d "
        "Level_ShadowSaturation: 0 Level_HighLightSaturation: 0",
        balance.level, shadows.level, highlights.level);
    for (int32_t p = 0; p < 9; ++p) DbgLog("[CSplitTone] ControlPoint_%d:(%d,%d)", p + 1, x[p], y[p]);
    return adjuster.SetCurvePoints(x, y);
}

}  // namespace

HRESULT CSplitToneEffect::GenerateEffectData(const CSplitToneEffectSetting& setting,
                                             ChannelTables& data) const {
    DbgLog("[CSplitTone] GenerateEffectData start");
    if (setting.IsNoEffect()) return E_INVALIDARG;
    CBasicAdjuster spline(CUBICSPLINE_STRATEGY);
    CHECK_HR(data.Generate(spline, [&](int32_t nChannel, CBasicAdjuster& adjuster) {
        return DrawChannel(setting, nChannel, adjuster);
    }));
    DbgLog("[CSplitTone] GenerateEffectData end");
    return S_OK;
}

HRESULT CSplitToneEffect::ApplySplitTone(const PixelBuffer& in, const PixelBuffer& out,
                                         const ChannelTables& data) const {
    CHECK_HR(Needs16Bits(in));
    return data.Apply(in, out);
}

namespace {

struct CSetSplitToneEffect final : EffectTask<CSplitToneEffect, CSplitToneEffectSetting, ChannelTables> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplySplitTone(call.in, call.out, *call.data);
    }
};

}  // namespace

TaskRows SplitToneTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetSplitToneEffect>(TASK_SPLIT_TONE, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
