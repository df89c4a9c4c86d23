/*
 * Sharpens lightness by its edges, the differences between a plane and its blur. One integer plane
 * carries the data: GetBlurTenfold fills it, then GetSharpenessInfo counts its edges, or
 * GetNormalEdge turns it into edges for GetSharpenessMask and ApplySharpeness. These steps lean on
 * a SharpnessInfo made beforehand, whose dBound sets the compression, the mask's scale and the
 * detail threshold. CInternalSharpnessInfo makes it by analysing the host's picture in tiles and
 * joining their counts. GetSharpenessMask has to follow GetNormalEdge, since it overwrites the
 * lightness that the latter needs.
 */
#include "effects/detail/sharpness.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "effects/detail/sharpness_planes.h"
#include "effects/detail/sharpness_steps.h"
#include "effects/detail/sharpness_task.h"
#include "pixel/change_strips.h"
#include "pixel/working_space.h"
#include "runtime/check.h"
#include "runtime/saturate.h"
#include "strategies/adjuster.h"
#include "strategies/gaussian_blur.h"

namespace pixora {
namespace {

constexpr float kMaskRadius = 3.0f;  // smooths the edge mask

struct EdgeCount {
    RangeCount* parts;
    int32_t nStep;  // width of a range
};

struct MaskCurve {
    const uint32_t* table;
    double dScale;  // from tenths of an edge to the table's index
    int32_t nBoundary;
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/detail/sharpness.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

template <class Functions>
using Kernel = RegionKernel<Split::Rows, Functions>;

HRESULT SetBlur(float fRadius, CGaussianBlurIppStrategy& blur) {
    if (!IsSharpnessRadius(fRadius)) return E_INVALIDARG;
    const GaussianBlurParam param{1, fRadius};
    return blur.SetParam(&param);
}

// Spreads the middle strengths. The setting moves the curve to the left or right; what leaves the scale comes
// back on its edge.
HRESULT DrawMaskCurve(int32_t nMask, int32_t B, CBasicAdjuster& curve) {
    constexpr int32_t kSpread = 15000;
    const int32_t half = B / 2;
    // Mask 50 leaves the curve in place; 0 and 100 move it by kSpread + half. For B = 65535 and
    // mask 50 the inner points are (17767, 2767), (32767, 32767) and (47767, 62767), a line with a
    // slope of 2.
    const double shift = (nMask - 50) * 2 / 100.0 * (kSpread + half);
    int32_t x[5] = {0, 0, 0, 0, B}, y[5] = {0, 0, 0, 0, B};
    for (int32_t i = 1; i <= 3; ++i) {
        const int32_t offset = (i - 2) * kSpread;
        x[i] = static_cast<int32_t>(half + offset + 0.5 + shift);
        y[i] = static_cast<int32_t>(half + 2 * offset + 0.5);
        if (x[i] <= 0) {
            // The line is cut at x = 0 and keeps the height it has there. With B = 65535 and mask
            // 10 the first point lands at x = -20446, so y = 32767 + 2 * (-15000 + 20446) = 43659.
            y[i] = std::min(half + 2 * (offset - x[i]), B);
            x[i] = 0;
        }
        if (x[i] >= B) {
            // Twice the way past B is taken off the height. With B = 65535 and mask 70 the third
            // point lands at 66874, 1339 too far, and gets y = 65535 - 2678 = 62857.
            y[i] = B - 2 * (x[i] - B);
            if (y[i] < 0) y[i] = i == 2 ? B : 0;  // only where the largest sample is 255
            x[i] = B;
        }
    }
    // Points moved onto an edge can share their x. The 1 added to the distance keeps the divisor
    // above zero.
    const auto slope = [&](int32_t i) {
        return static_cast<double>(y[i + 1] - y[i]) / (x[i + 1] - x[i] + 1);
    };
    // At mask 50 and B = 65535 the slopes between the points are about 2, 2 and 0.16, which gives
    // 1, 2.5 and 1.33 at the inner points.
    const double second = slope(2) + 0.5;
    CHECK_HR(curve.SetBoundary(B));
    return curve.SetCurvePointsWithSlope(x, y, {0, 0.5 * slope(1), second, 0.5 * (slope(3) + second), 0});
}

}  // namespace

// The analysis before it keeps the host's radius. Strong reductions draw the scaled one towards 3 pixels:
// finer sharpening would hardly show.
void CSharpenSetting::ScaleBy(const Scale& scale) {
    if (eTaskID != TASK_SHARPNESS) return;
    for (float* pRadius : {&fRadius, &fInfoRadius}) {
        const float scaled = *pRadius / scale.HostPixels();
        // The strong formula leaves a radius of 3 alone, as 3 * 7 / 15 + 1.6 = 3. At 4 host pixels
        // a radius of 8 becomes 2 and then 2.53.
        const bool bStrong = scale.HostPixels() > 3.33;
        SetScaledRadius(*pRadius, bStrong ? scaled * 7 / 15 + kSmallestScaledRadius : scaled);
    }
}

// A last divider of 0 means that nothing was counted yet. Later calls keep the dividers, so that
// all counts fall into the same ranges. The step is rounded: 65535 gives 2048, and a last divider
// of 65536.
int32_t BeginCounting(int32_t nBoundary, SharpnessInfo& info) {
    constexpr int32_t kRanges = SharpnessInfo::kRanges;
    if (info.nRangeDivider[kRanges] == 0) {
        const int32_t step = (nBoundary + kRanges / 2) / kRanges;
        for (int32_t i = 0; i <= kRanges; ++i) info.nRangeDivider[i] = i * step;
    }
    return info.nRangeDivider[1];
}

// Adds to what info already holds, then finds pivot and bound anew from the sums. Passing the same
// parts twice would count them twice.
void SumUp(std::span<const RangeCount> parts, SharpnessInfo& info) {
    constexpr int32_t kRanges = SharpnessInfo::kRanges;
    uint64_t total = 0;
    for (const RangeCount& part : parts) {
        info.nMaxEdge = std::max(info.nMaxEdge, part.nMaxEdge);
        info.nMinEdge = std::min(info.nMinEdge, part.nMinEdge);
        for (int32_t i = 0; i < kRanges; ++i) info.nRangeNumber[i] += part.nRangeNumber[i];
    }
    for (const uint32_t number : info.nRangeNumber) total += number;

    double share = 0.0;
    // Stops at the first range that lifts the share above 0.8. With a step of 2048 and shares of
    // 0.6 and 0.25 the sum is 0.85 after two ranges, so nPivot = 2 and dBound = 4096 / 0.85, about
    // 4819.
    for (int32_t i = 0; i < kRanges && share <= 0.8f; ++i) {
        share += static_cast<double>(info.nRangeNumber[i]) / static_cast<double>(total);
        if (share > 0.8f) info.nPivot = i + 1;
    }
    info.dBound = info.nRangeDivider[info.nPivot] / share;
    DbgLog("CSharpness : dAccumRatio(%f) nRangeDivider[nPivot](%d) dBound(%f) nMaxEdge(%d) nMinEdge(%d)",
           share, info.nRangeDivider[info.nPivot], info.dBound, info.nMaxEdge, info.nMinEdge);
}

// Adds the counts and finds the bound again, since the bounds of single tiles cannot be averaged.
// Needs at least one tile, and equal dividers in all, as the first tile's are used.
SharpnessInfo Join(std::span<const SharpnessInfo> tiles) {
    std::vector<RangeCount> counts;
    for (const SharpnessInfo& tile : tiles) {
        RangeCount& count = counts.emplace_back(RangeCount{tile.nMaxEdge, tile.nMinEdge});
        std::ranges::copy(tile.nRangeNumber, count.nRangeNumber);
    }
    SharpnessInfo info;
    std::ranges::copy(tiles[0].nRangeDivider, info.nRangeDivider);
    SumUp(counts, info);
    return info;
}

// Edges above the pivot's divider are squeezed so that nMaxEdge ends at dBound. With first = 4096,
// dBound = 4819 and nMaxEdge = 20000 the slope is 723 / 15904, about 0.045. A strongest edge right
// on the divider is handled apart, as the slope would divide by zero.
EdgeScale EdgeScaleOf(const SharpnessInfo& info) {
    const int32_t first = info.nRangeDivider[info.nPivot];
    EdgeScale scale{10 * first, 10.0f * first, 0.0f};
    if (info.nMaxEdge == first) {
        scale.fStart = static_cast<float>(10 * info.dBound);
    } else {
        scale.fSlope = static_cast<float>((info.dBound - first) / (info.nMaxEdge - first));
    }
    return scale;
}

// Turns percentages into factors: amount 50 gives a gain of 2.5, and detail 10 with dBound 2200 a
// threshold of 220. A grey level of 0 stands for seven tenths of B. With nMask at 0 the mask's
// buffer may be null.
HRESULT PlanSharpening(int32_t B, const IntPixelBuffer& image, const PixelBuffer& mask,
                       const CSharpenSetting& setting, const SharpnessInfo& info, Sharpening& how) {
    const auto isPercentage = [](int32_t value) { return IsWithin(value, 0, 100); };
    if (!isPercentage(setting.nAmount) || !isPercentage(setting.nDetail) || !isPercentage(setting.nMask) ||
        !IsWithin(setting.nGrayLevel, 0, B))
        return E_INVALIDARG;
    CHECK_PTR(image.pBuffer);
    if (setting.nMask > 0) CHECK_PTR(mask.pBuffer);
    const int32_t grey = setting.nGrayLevel ? setting.nGrayLevel : static_cast<int32_t>(B * 0.7 + 0.5);
    how = {image.View(),
           setting.nMask > 0 ? mask.View() : Plane<const uint16_t>(),
           B,
           static_cast<float>(setting.nAmount) / 20,
           static_cast<float>(setting.nDetail * info.dBound / 100),
           static_cast<float>(grey),
           setting.nOutputMode};
    return S_OK;
}

int32_t CSharpness::GetNeighborSize(const CSharpenSetting& setting) {
    // The blur takes a smaller window in a region that is not wider than its own. The mask is blurred too.
    return 2 * std::clamp(RoundedRadius(setting.fRadius), 0, kLargestSharpnessRadius) + 4;
}

HRESULT CSharpness::GetBlurTenfoldBuffer(const PixelBuffer& luma, const PixelBuffer& blur,
                                         float fRadius) const {
    CGaussianBlurIppStrategy strategy;
    CHECK_HR(SetBlur(fRadius, strategy));
    return strategy.BlurLuminance(luma.pBuffer, blur.pBuffer, luma.nWidth, luma.nHeight, luma.nStride,
                                  RoundedRadius(fRadius));
}

HRESULT CSharpness::GetBlurTenfold(const PixelBuffer& luma, const IntPixelBuffer& image,
                                   float fRadius) const {
    CGaussianBlurIppStrategy strategy;
    CHECK_HR(SetBlur(fRadius, strategy));
    return strategy.BlurARGB(luma.pBuffer, image.pBuffer, luma.nWidth, luma.nHeight, luma.nStride,
                             RoundedRadius(fRadius));
}

HRESULT CSharpness::GetSharpenessInfo(const PixelBuffer& luma, const IntPixelBuffer& image,
                                      SharpnessInfo& info) const {
    CHECK_PTR(luma.pBuffer);
    CHECK_PTR(image.pBuffer);
    // Parts start from the extremes in info but from counts of zero, so SumUp adds only what is
    // new.
    std::vector<RangeCount> parts(RegionPartCount(), RangeCount{info.nMaxEdge, info.nMinEdge});
    const EdgeCount count{parts.data(), BeginCounting(luma.nChannelBoundary, info)};
    CHECK_HR(Kernel<INSTRUCTION_SETS(CountEdges)>::Run(luma.View(), image.View(), count,
                                                       {.parts = static_cast<int32_t>(parts.size())}));
    SumUp(parts, info);
    return S_OK;
}

// Rewrites image in place, so it must run once for each blur; a second run would take edges for
// blurred lightness.
HRESULT CSharpness::GetNormalEdge(const PixelBuffer& luma, const IntPixelBuffer& image,
                                  const SharpnessInfo& info) const {
    CHECK_PTR(luma.pBuffer);
    CHECK_PTR(image.pBuffer);
    return Kernel<INSTRUCTION_SETS(FindEdges)>::Run(luma.View(), image.View(), EdgeScaleOf(info));
}

HRESULT CSharpness::GetSharpenessMask(const PixelBuffer& luma, const IntPixelBuffer& image,
                                      const PixelBuffer& mask, const CSharpenSetting& setting,
                                      const SharpnessInfo& info) const {
    if (setting.nMask < 1) return S_OK;
    if (setting.nMask > 100) return E_INVALIDARG;
    CHECK_PTR(luma.pBuffer);
    CHECK_PTR(image.pBuffer);
    CHECK_PTR(mask.pBuffer);
    const int32_t B = luma.nChannelBoundary;
    CBasicAdjuster curve(C1SPLINE_STRATEGY);
    CHECK_HR(DrawMaskCurve(setting.nMask, B, curve));
    // Puts dBound at the end of the table: with B = 65535 and dBound = 2200 the scale is 2.98, and
    // a tenfold edge of 22000 meets entry 65535. The test avoids a division by zero.
    const double scale = info.dBound > 0.0 ? B / (10 * info.dBound) : 0.0;
    CHECK_HR(
        Kernel<INSTRUCTION_SETS(MapEdges)>::Run(image.View(), luma.View(), {curve.Table().data(), scale, B}));
    // MapEdges has left the raw mask in luma; the blur smooths it into mask.
    return GetBlurTenfoldBuffer(luma, mask, kMaskRadius);
}

HRESULT CSharpness::ApplySharpeness(const PixelBuffer& in, const PixelBuffer& out,
                                    const IntPixelBuffer& image, const PixelBuffer& mask,
                                    const CSharpenSetting& setting, const SharpnessInfo& info) const {
    DbgLog("CSharpness ApplySharpeness : Amount (%d) Radius (%f) Detail (%d) Mask (%d)", setting.nAmount,
           setting.fRadius, setting.nDetail, setting.nMask);
    Sharpening how;
    CHECK_HR(PlanSharpening(in.nChannelBoundary, image, mask, setting, info, how));
    CHECK_PTR(in.pBuffer);
    CHECK_PTR(out.pBuffer);

    DbgLog("CSharpness GetSharpnessOutput : OutputMode (%d)", setting.nOutputMode);
    if (!IsWithin(setting.nOutputMode, OUTPUT_COLOUR, OUTPUT_MASK)) {
        DbgLog("CSharpness : GetSharpnessOutput incorrect output mode \n");
        return S_OK;
    }
    return ChangeStrips<INSTRUCTION_SETS(Sharpen)>(in, out, how);
}

// ---- Tasks ----

HRESULT CInternalSharpnessInfo::Process(const Call& call) const {
    // Tiles are read without a margin, so the blur at their borders sees only their own pixels.
    // Another tile size would change the analysis a little.
    constexpr int32_t kTile = 1024;
    const HostRows& source = call.source.picture;
    const float fRadius = call.setting.fInfoRadius;
    const ColorSpace space = GetWorkColorSpace();
    auto& data = services().buffer.Get<SharpnessInfoData>();
    // Clears bFilled first, so that a failure in a tile leaves no old analysis that looks
    // complete.
    data = {.nRevision = NewRevision()};

    // A tile is too small for all workers, so each takes one.
    const int32_t columns = (source.nWidth + kTile - 1) / kTile, rows = (source.nHeight + kTile - 1) / kTile;
    std::vector<SharpnessInfo> tiles(static_cast<size_t>(columns) * rows);
    CHECK_HR(RunParts(columns * rows, [&](int32_t index) -> HRESULT {
        const int32_t x = index % columns * kTile, y = index / columns * kTile;
        const MVRECT rect{x, y, std::min(x + kTile, source.nWidth), std::min(y + kTile, source.nHeight)};
        OwnedPixelBuffer tile, luma;
        OwnedIntPixelBuffer image;
        CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 4, tile));
        CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 1, luma));
        CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 1, image));
        CHECK_HR(ReadHostRows(source, rect, tile));
        tile.eColorSpace = source.eColorSpace;
        CHECK_HR(g_ROMMRGBColorContext.ColorTransform(tile, space));
        luma.nChannelBoundary = tile.nChannelBoundary;
        CHECK_HR(GetLuma(call.source, tile, luma));
        CHECK_HR(engine().GetBlurTenfold(luma, image, fRadius));
        return AddEdges(call.source, luma, image, tiles[index]);
    }));
    data = {Join(tiles), true, fRadius, space, NewRevision()};
    return S_OK;
}

TaskRows SharpnessTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetSharpness>(TASK_SHARPNESS, EFFECT_VERSION_3),
        MakeTaskRow<CInternalSharpnessInfo>(TASK_SHARPNESS_INFO, EFFECT_VERSION_3),
    };
    return kRows;
}

}  // namespace pixora
