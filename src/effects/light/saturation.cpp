/*
 * Changes the saturation of a picture by scaling its chroma. Pictures with a boundary of 255 go
 * pixel by pixel through a curve table over the LAB chroma. Others up to 65535 go row by row
 * through ScaleChroma, in LAB when saturation rises and in LUV when it falls or stays. LAB and LUV
 * offer the same Split and Join, so one kernel template serves both.
 */
#include "effects/light/saturation.h"

#include <algorithm>
#include <cmath>

#include "effects/light/saturation_task.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

struct ChromaRange {
    int32_t lowest, highest;
    // With the full int32_t range nothing is changed; with LUV's first range 150000 becomes
    // 144177.
    constexpr int32_t Limit(int32_t chroma) const { return std::min(std::max(chroma, lowest), highest); }
};

struct LAB {
    using Lightness = uint16_t;
    static constexpr ChromaRange kFirst{INT32_MIN, INT32_MAX}, kSecond = kFirst;

    // The new chroma in percent of the old: 100 keeps it, 0 leaves grey.
    int32_t nPercent;

    void Split(const uint16_t* pixels, uint16_t* L, int32_t* a, int32_t* b, int32_t count) const {
        g_LABColorContext.RGBToLABRow(pixels, L, a, b, count);
    }
    void Join(const uint16_t* L, const int32_t* a, const int32_t* b, uint16_t* pixels, int32_t count) const {
        g_LABColorContext.LABToRGBRow(L, a, b, pixels, count);
    }
};

struct LUV {
    using Lightness = int32_t;
    static constexpr ChromaRange kFirst{-87817, 144177}, kSecond{-91749, 79953};

    int32_t nPercent;
    // Held by reference, so the control that owns the context must outlive the kernel's run. LAB
    // needs no such member, as its context is global.
    const CLUVColorContext& context;

    void Split(const uint16_t* pixels, int32_t* L, int32_t* u, int32_t* v, int32_t count) const {
        context.RGBToLUVRow(pixels, L, u, v, count);
    }
    void Join(const int32_t* L, const int32_t* u, const int32_t* v, uint16_t* pixels, int32_t count) const {
        context.LUVToRGBRow(L, u, v, pixels, count);
    }
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/light/saturation.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// The chroma at the end of the adjuster's table.
constexpr double kHighestChroma = 240.11214;

struct ChromaCurve {
    const CSRGBColorContext& context;
    std::span<const uint32_t> table;
};

HRESULT MapChroma(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                  const ChromaCurve& curve) {
    // The last index of the table is also the scale of the samples, so the table must match the
    // picture's boundary.
    const auto highest = static_cast<double>(curve.table.size() - 1);
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; ++x) {
            const uint16_t* in = source.At(x, y);
            uint16_t* out = destination.At(x, y);
            // Pixels are stored blue first, while the colour context takes red first; the last
            // loop turns the order back.
            double rgb[] = {double(in[2]), double(in[1]), double(in[0])}, lab[3];
            curve.context.RGBToLAB(rgb, lab, highest);
            const double chroma = std::hypot(lab[1], lab[2]);
            // Rounds to the nearest entry and caps at the last, so a chroma above kHighestChroma
            // can't read past the table. With 256 entries, half of kHighestChroma gives 127.5 +
            // 0.5 = 128.
            const double index = std::min(chroma / kHighestChroma * highest + 0.5, highest);
            const double mapped = curve.table[static_cast<size_t>(index)] / highest * kHighestChroma;
            // The angle is taken from the old a and b before they are overwritten, so only the
            // distance from grey changes. A grey pixel has angle 0, as atan2(0, 0) is defined.
            const double hue = std::atan2(lab[2], lab[1]);
            lab[1] = mapped * std::cos(hue);
            lab[2] = mapped * std::sin(hue);
            curve.context.LABToRGB(lab, rgb, highest);
            for (int c = 0; c < 3; ++c) out[c] = static_cast<uint16_t>(rgb[2 - c] + 0.5);
        }
    }
    return S_OK;
}

}  // namespace

HRESULT CSaturationAdjuster::SetSaturation(double dSaturation) {
    // The negated comparison refuses NaN as well.
    if (!(std::abs(dSaturation) <= 100)) return E_INVALIDARG;
    const double M = GetBoundary();
    // Moves a single curve point. With M = 255, 0 gives (255, 255), 100 gives (128, 255), so full
    // chroma is reached halfway, and -100 gives (255, 0). The added 0.5 rounds the coordinate that
    // moves, as the casts below truncate.
    const double x = dSaturation >= 0 ? M + 0.5 - M * 0.5 / 100 * dSaturation : M;
    const double y = dSaturation >= 0 ? M : 0.5 + M + M / 100 * dSaturation;
    return SetCurvePoints({static_cast<int32_t>(x)}, {static_cast<int32_t>(y)});
}

HRESULT CSaturationControl::SetSaturationEffect(const PixelBuffer& pixelBufferSrc,
                                                const PixelBuffer& pixelBufferDst,
                                                const CSaturationSetting& setting) const {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    if (pixelBufferSrc.nChannelBoundary > 65535) return E_INVALIDARG;
    if (pixelBufferSrc.nChannelBoundary == 255) {
        return Saturate8Bit(pixelBufferSrc, pixelBufferDst, setting.nSaturation);
    }
    // A setting of 30 gives 130 percent, -100 gives 0.
    const int32_t nPercent = 100 + setting.nSaturation;
    const auto source = pixelBufferSrc.View(), destination = pixelBufferDst.View();
    // A setting of 0 takes the LUV way at 100 percent, so it still converts there and back.
    return setting.nSaturation > 0 ? RegionKernel<Split::Rows, INSTRUCTION_SETS(ScaleChroma<LAB>)>::Run(
                                         source, destination, {nPercent})
                                   : RegionKernel<Split::Rows, INSTRUCTION_SETS(ScaleChroma<LUV>)>::Run(
                                         source, destination, {nPercent, m_LUVColorContext});
}

HRESULT CSaturationControl::Saturate8Bit(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                                         int32_t nSaturation) const {
    CSaturationAdjuster adjuster;
    // The boundary has to be set first, because SetSaturation places its point by it.
    CHECK_HR(adjuster.SetBoundary(pixelBufferSrc.nChannelBoundary));
    CHECK_HR(adjuster.SetSaturation(nSaturation));
    constexpr auto kKernel = &MapChroma;
    // The kernel borrows the table, so the adjuster must live until Run returns.
    return RegionKernel<Split::Rows, OneInstructionSet<kKernel>>::Run(
        pixelBufferSrc.View(), pixelBufferDst.View(), {m_RGBColorContext, adjuster.Table()});
}

// ---- Tasks ----

TaskRows SaturationTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetSaturation>(TASK_SATURATION, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
