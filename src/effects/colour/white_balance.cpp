/*
 * Estimates the light a picture was taken in, as a temperature and a tint, and balances colours
 * with a 3x3 matrix. GenerateEffectData turns a setting into the matrix and a table for the step
 * after it, and TemperatureMatrixMultiplyProPhotoRGB then picks the pixel loop by the flags left
 * in CWhiteBalanceData. The auto and dropper methods work the other way round, from pixels or one
 * picked colour to a light. Version 3 uses plain cone gains and compresses highlights; version 4
 * limits the gains and corrects blue instead.
 */
#include "effects/colour/white_balance.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <numeric>
#include <vector>

#include "effects/colour/white_balance_task.h"
#include "pixel/matrix3.h"
#include "pixel/pixel_words.h"
#include "pixel/places.h"
#include "platform/prefetch.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"
#include "runtime/round.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

// What happens to colours after the matrix.
enum class Finish { Nothing, CorrectBlue, CompressHighlights };

// What a pixel loop needs besides the pixels. It refers to the data without copying it, so the
// data has to live until the run is over.
struct Balance {
    const CWhiteBalanceData& data;
    int32_t nBoundary;
};

}  // namespace
}  // namespace pixora

// Finish and Balance have to be declared above these includes: BalancePixels takes a Finish as its
// template argument and is run with a Balance.
#define PIXORA_INL "strategies/mapping_strip.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "effects/colour/white_balance.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

template <class Functions>
HRESULT Apply(Functions, const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
              const CWhiteBalanceData& data) {
    CHECK_PTR(pixelBufferSrc.pBuffer);
    CHECK_PTR(pixelBufferDst.pBuffer);
    // The boundary of the source counts for both buffers.
    const Balance balance{data, pixelBufferSrc.nChannelBoundary};
    return RegionKernel<Split::Rows, Functions>::Run(pixelBufferSrc.View(), pixelBufferDst.View(), balance);
}

PictureSource SourceOf(const PixelBuffer& buffer) {
    PictureSource source;
    // Copied byte by byte, because the host's bytes need not be aligned for a PictureSource. A
    // value that matches none of the named sources gets no limits in LimitToPlausible.
    std::memcpy(&source, buffer.byHostData.data(), sizeof source);
    return source;
}

// A channel that version 3 bends until its sum and its maximum are those of green.
class BentChannel {
public:
    BentChannel(int32_t channel, int32_t nBoundary)
        : m_nChannel(channel), m_nBoundary(nBoundary), m_table(65536) {
        // Starts as the identity, so the first round measures the samples as they are. The
        // boundary may not exceed 65536, the number of entries.
        std::iota(m_table.begin(), m_table.end(), uint16_t{0});
    }

    // Resets the measurements but not the table: the next round measures the samples as bent so
    // far.
    void Start() { m_nSum = m_nSquares = m_nMax = 0; }

    // Sums count single pixels, the maximum the mean of four where `next` has the three others.
    void Add(const uint16_t* pixel, const uint16_t* const* next) {
        // Widened to 64 bits before squaring, since 65535 squared no longer fits a signed 32-bit
        // integer.
        const auto value = [&](const uint16_t* p) { return uint64_t{m_table[p[m_nChannel]]}; };
        const uint64_t own = value(pixel);
        m_nSum += own;
        m_nSquares += own * own;
        // Four values of 1000, 2000, 3000 and 4000 count as 2500 here, while the sums above take
        // only the pixel's own value.
        m_nMax = std::max(m_nMax, next ? (own + value(next[0]) + value(next[1]) + value(next[2])) >> 2 : own);
    }

    void BendTo(const BentChannel& green) {
        const auto sum = static_cast<double>(m_nSum), max = static_cast<double>(m_nMax);
        double mu = 0, nu = 0;
        // Keeps the divisions below away from a maximum of 0. Where the test fails, mu and nu stay
        // 0 and the whole table is flattened.
        if (m_nMax != 0 && m_nMax != m_nSum) {
            const double spread = static_cast<double>(m_nSquares) - sum * max;
            if (spread == 0) return;  // all pixels are equal: nothing to fit a curve to
            const auto greenSum = static_cast<double>(green.m_nSum),
                       greenMax = static_cast<double>(green.m_nMax);
            // Solves two equations for the curve mu * v * v + nu * v: its sum over the pixels has
            // to be green's sum, and its value at the maximum green's maximum. Levels 50 and 100
            // against a green of 50 and 120 give a spread of -2500, mu 0.004 and nu 0.8, which
            // sends 50 to 50 and 100 to 120.
            mu = (greenSum - greenMax * sum / max) / spread;
            nu = greenMax / max - max * mu;
        }
        // Bends the entries and not their indices, so the curves of successive rounds add up to
        // one table.
        for (uint16_t& entry : m_table) {
            const double bent = entry * (mu * entry + nu) + 0.5;
            // The curve can leave the range at either end, and without the clamp the entry would
            // not fit its 16 bits.
            entry = Round<uint16_t>(std::clamp<double>(bent, 0, m_nBoundary));
        }
    }

    // The first level that is bent to half of the range.
    double Middle() const {
        const auto end = m_table.begin() + m_nBoundary;
        const int32_t half = Round(0.5 * m_nBoundary);
        // Goes up level by level, because a bent table need not rise throughout. If no level
        // reaches half, the search stops at the boundary and the result is 1.
        const auto middle = std::find_if(m_table.begin(), end, [&](uint16_t entry) { return entry >= half; });
        return static_cast<double>(middle - m_table.begin()) / m_nBoundary;
    }

private:
    const int32_t m_nChannel;
    const int32_t m_nBoundary;
    std::vector<uint16_t> m_table;
    uint64_t m_nSum = 0, m_nSquares = 0, m_nMax = 0;
};

// How far the colour is from grey.
double Colourfulness(const double* rgb) {
    // Exactly 0 for a grey. Twice the brightness gives four times the value, so only results for
    // the same picked colour can be compared.
    const double redGreen = rgb[0] - rgb[1], redBlue = rgb[0] - rgb[2], greenBlue = rgb[1] - rgb[2];
    return redGreen * redGreen + redBlue * redBlue + greenBlue * greenBlue;
}

// Keeps an estimate to the lights that people take pictures in.
void LimitToPlausible(PictureSource source, int32_t nWhitePointTint, double& dTemperature, double& dTint) {
    if (source == SOURCE_RAW || source == SOURCE_OTHER_RAW) {
        dTemperature = std::clamp(dTemperature, 2500.0, 8000.0);
        // The limit of -75 gives way to the tint of the white point, but no further than -105: a
        // white point of -90 allows -90, one of -120 allows -105. The upper limit mirrors this.
        const double lowest = nWhitePointTint < -75 ? std::max(-105, nWhitePointTint) : -75;
        const double highest = nWhitePointTint > 75 ? std::min(105, nWhitePointTint) : 75;
        dTint = std::clamp(dTint, lowest, highest);
    } else if (source == SOURCE_DEVELOPED) {
        // The stronger the tint, the narrower the range of temperatures.
        const double way = std::clamp((std::abs(dTint) - 30) / 30, 0.0, 1.0);
        // A tint of 45 is halfway between 30 and 60, which leaves 2605 to 16250. The width follows
        // from the tint before it is limited, so this has to come before the clamp of dTint.
        dTemperature = std::clamp(dTemperature, 2353 + 504 * way, 20000 - 7500 * way);
        // Uses the temperature as just limited. The highest tint grows from 60 at 3854 to 90 at
        // 4355.
        const double rise = std::clamp((dTemperature - 3854) / 501, 0.0, 1.0);
        dTint = std::clamp(dTint, -90.0, 60 + 30 * rise);
    }
}

}  // namespace

// ---- Version 3 ----

void CColorTemperature::GetConeGain(const double* source, const double* target, double* dConeGain) const {
    // Plain ratios, neither scaled nor checked, so source may hold no zero.
    for (int i = 0; i < 3; ++i) dConeGain[i] = target[i] / source[i];
}

HRESULT CColorTemperature::GenerateEffectData(const CWhiteBalanceSetting& setting,
                                              CWhiteBalanceData& data) const {
    DbgLog("[CColorTemperature] GenerateEffectData start");
    double dTransform[9], dConeGain[3];
    CHECK_HR(GetTransform(setting, dTransform, dConeGain));
    const double lowest = std::min({dConeGain[0], dConeGain[1], dConeGain[2]});
    // A lowest gain of 0.8 asks for a scale of 1.25. If no cone loses, the scale is 1 and the
    // highlights are left alone; below a gain of a third it stays at 3.
    const double dHighlightScale = std::clamp(1 / lowest, 1.0, 3.0);
    CBasicAdjuster highlights(C1SPLINE_STRATEGY);
    CHECK_HR(m_fnInitAdjusters(dHighlightScale, highlights));
    CHECK_HR(highlights.GetRuleTable(data.highlights));
    std::ranges::copy(dTransform, data.dTransform);
    data.bCompressHighlights = dHighlightScale > 1;
    DbgLog("[CColorTemperature] GenerateEffectData end");
    return S_OK;
}

// Passes a level of 18820, about half as bright as white to the eye, on as strong as the scale says and bends
// what is above it below white.
HRESULT CColorTemperature::m_fnInitAdjusters(double dHighlightScale, CBasicAdjuster& adjuster) const {
    if (dHighlightScale > 1) {
        // 0.28717 is 18820 / 65535, so a scale of 1.25 lifts 18820 to 23525. Even the largest
        // scale of 3 gives 56459, which leaves room below white.
        const int32_t middle = Round(0.28717 * dHighlightScale * 65535);
        // The slopes of the straight lines on both sides of the middle point. The curve passes
        // through that point with their mean, about 1.07 for a scale of 1.25, so that it has no
        // kink there.
        const double below = middle / 18820.0, above = (65535 - middle) / 46715.0;
        // The slope at white falls from nearly 0.6 to 0.1 as the scale grows from 1 to 3.
        const double last = (1 - (dHighlightScale - 1) / 2) / 2 + 0.1;
        return adjuster.SetCurvePointsWithSlope({0, 18820, 65535}, {0, middle, 65535},
                                                {below, (below + above) / 2, last});
    }
    return adjuster.SetCurvePointsWithSlope({0, 65535}, {0, 65535}, {1.0, 1.0});
}

HRESULT CColorTemperature::TemperatureMatrixMultiplyProPhotoRGB(const PixelBuffer& PixelBufferIn,
                                                                const PixelBuffer& pixelBufferOut,
                                                                const CWhiteBalanceData& data) const {
    // The choice is made once for the picture, so the loop over the pixels needs no test of the
    // flag.
    return data.bCompressHighlights ? Apply(INSTRUCTION_SETS(BalancePixels<Finish::CompressHighlights>)(),
                                            PixelBufferIn, pixelBufferOut, data)
                                    : Apply(INSTRUCTION_SETS(BalancePixels<Finish::Nothing>)(), PixelBufferIn,
                                            pixelBufferOut, data);
}

// Assumes that the picture is grey on average and that its brightest spot is white.
HRESULT CColorTemperature::GetAutoWhiteBalance(const PixelBuffer& pixelBufferIn, double* pdTemperature,
                                               double* pdTint) const {
    // The estimate goes through kROMMToXYZ, which fits no other colour space.
    if (pixelBufferIn.eColorSpace != ROMMRGB_SPACE) return E_NOTIMPL;
    const int32_t N = pixelBufferIn.nChannelBoundary;
    // Returns success without writing the results, so the caller's values stay.
    if (N < 1) return S_OK;
    BentChannel blue(0, N), green(1, N), red(2, N);
    // Each round measures through the tables bent so far and bends them again, because rounding,
    // clamping and the block means keep a single fit from matching green exactly.
    for (int i = 0; i < 4; ++i) {
        for (BentChannel* channel : {&blue, &green, &red}) channel->Start();
        ForEachPlace(pixelBufferIn.Rect(), [&](int32_t x, int32_t y) {
            const uint16_t* const pixel = pixelBufferIn.At(x, y);
            const uint16_t* const right = pixel + pixelBufferIn.nChannel;
            // The stride counts samples, not bytes. At the right and bottom edges these pointers
            // lie outside the picture, and bBlock keeps them from being read.
            const uint16_t* const next[] = {right, pixel + pixelBufferIn.nStride,
                                            right + pixelBufferIn.nStride};
            const bool bBlock = x % 2 == 0 && x + 1 < pixelBufferIn.nWidth && y + 1 < pixelBufferIn.nHeight;
            for (BentChannel* channel : {&blue, &green, &red}) channel->Add(pixel, bBlock ? next : nullptr);
        });
        // Green is the reference and is never bent, so the order of these two calls does not
        // matter.
        blue.BendTo(green);
        red.BendTo(green);
    }
    // The levels that all end up as the same medium grey describe the colour of the light. If red
    // was bent to 0.8 of itself, it reaches half at 0.625, more than green's 0.5, so the light is
    // reddish. The order changes here to red first.
    const double white[] = {red.Middle(), 0.5, blue.Middle()};
    DbgLog("CColorTemperature::GetAutoWhiteBalance - White Point RGB (%+.6f, %+.6f, %+.6f)", white[0],
           white[1], white[2]);
    double XYZ[3];
    m_fnTransformVector(kROMMToXYZ, white, XYZ);
    return m_fnXYZtoCorColorTempLocus(XYZ, pdTemperature, pdTint);
}

HRESULT CColorTemperature::GetDropperWhiteBalanceProPhotoRGB(const double* dDropperRGB,
                                                             double dWhitePointTemperature,
                                                             double dWhitePointTint, double* dTemperature,
                                                             double* dTint, int32_t nChannelBoundary) const {
    CHECK_PTR(dDropperRGB);
    CHECK_PTR(dTemperature);
    CHECK_PTR(dTint);
    double XYZ[3], colour[3];
    for (int i = 0; i < 3; ++i) colour[i] = dDropperRGB[i] / nChannelBoundary;
    m_fnTransformVector(kROMMToXYZ, colour, XYZ);
    // Not wrapped in CHECK_HR, because a failure still has to pass through the fallback below.
    HRESULT hr = m_fnXYZtoCorColorTempLocus(XYZ, dTemperature, dTint);
    if (!FAILED(hr)) {
        // Gets the picked colour without the division by the boundary. That scales all candidates
        // alike and does not change which one is greyest.
        hr = m_fnPostDropEnhance(dDropperRGB, dWhitePointTemperature, dWhitePointTint, dTemperature, dTint);
    }
    // The caller gets the white point as a usable light and still sees the failure code.
    if (FAILED(hr)) {
        *dTemperature = dWhitePointTemperature;
        *dTint = dWhitePointTint;
        DbgLog("[Dropper Error] use default WB: (%f/%f)", *dTemperature, *dTint);
    }
    return hr;
}

// Tries the lights around the given one for the one that makes the colour greyest.
HRESULT CColorTemperature::m_fnPostDropEnhance(const double* dDropperRGB, double dWhitePointTemperature,
                                               double dWhitePointTint, double* pdTemperature,
                                               double* pdTint) const {
    CHECK_PTR(dDropperRGB);
    CHECK_PTR(pdTemperature);
    CHECK_PTR(pdTint);
    CWhiteBalanceSetting setting;
    setting.nWhitePointTemperature = SaturatingCast<int32_t>(dWhitePointTemperature);
    setting.nWhitePointTint = SaturatingCast<int32_t>(dWhitePointTint);
    // Kept apart because the search overwrites the results while it still counts its steps from
    // the start.
    const double dStartTemperature = *pdTemperature, dStartTint = *pdTint;
    setting.nTemperature = Round(dStartTemperature);
    setting.nTint = Round(dStartTint);

    double transform[9], balanced[3];
    // A start without a transform ends the search with an error; inside the loop such a light is
    // merely skipped.
    CHECK_HR(m_fnGetRGBTransform(setting, transform));
    m_fnTransformVector(transform, dDropperRGB, balanced);
    DbgLog("[m_fnPostDropEnhance] input: Temp/Tint(%f/%f) RGB(%f, %f, %f) WhitePoint(%f/%f)",
           dStartTemperature, dStartTint, balanced[0], balanced[1], balanced[2], dWhitePointTemperature,
           dWhitePointTint);
    double least = Colourfulness(balanced), best[3];
    std::ranges::copy(balanced, best);
    // Covers 2000 to either side in steps of 50, and for each temperature 75 tints to either side
    // in steps of 1. That makes 81 by 150 transforms for one picked colour.
    for (int i = -40; i <= 40; ++i) {
        setting.nTemperature = SaturatingCast<int32_t>(dStartTemperature + 0.5 + 50 * i);
        for (int j = -75; j <= 75; ++j) {
            setting.nTint = SaturatingCast<int32_t>(dStartTint + j + (dStartTint > 0 ? 0.5 : -0.5));
            if (j == 0 || FAILED(m_fnGetRGBTransform(setting, transform))) continue;
            m_fnTransformVector(transform, dDropperRGB, balanced);
            // Written as a negation so that a result that is not a number is skipped too. Among
            // equals the first one found stays, and if none beats the start, the results keep
            // their incoming values.
            if (!(Colourfulness(balanced) < least)) continue;
            least = Colourfulness(balanced);
            std::ranges::copy(balanced, best);
            *pdTemperature = dStartTemperature + 50 * i;
            *pdTint = dStartTint + j;
        }
    }
    DbgLog("[m_fnPostDropEnhance] update: Temp/Tint(%f/%f) RGB(%f, %f, %f)", *pdTemperature, *pdTint, best[0],
           best[1], best[2]);
    return S_OK;
}

// ---- Version 4 ----

// The cones that gain least stay as they are. Where that would make the picture more than a fifth brighter,
// all gain less, and some lose.
void CColorTemperature4::GetConeGain(const double* source, const double* target, double* dConeGain) const {
    const auto isZero = [](double value) { return std::abs(value) < DBL_EPSILON; };
    // With gains of 1 set beforehand, the early returns below mean no change.
    std::fill_n(dConeGain, 3, 1.0);
    if (std::any_of(source, source + 3, isZero)) return;
    double gain[3];
    for (int i = 0; i < 3; ++i) gain[i] = target[i] / source[i];
    // The second gain is tested first, since it is the divisor of the next test.
    if (isZero(gain[1]) || isZero(gain[2] / gain[1])) return;

    const double lowest = std::min({gain[0], gain[1], gain[2]});
    for (double& g : gain) g /= lowest;
    const double brightness = 0.3 * gain[0] + 0.6 * gain[1] + 0.1 * gain[2];
    // Gains of 0.8, 1 and 1.6 become 1, 1.25 and 2 with a brightness of 1.25. The scale is then
    // 1.2 / 1.25 = 0.96 and the result 0.96, 1.2 and 1.92, so the first cone loses a little.
    const double scale = std::clamp(brightness, 1.0, 1.2) / brightness;
    for (int i = 0; i < 3; ++i) dConeGain[i] = gain[i] * scale;
}

HRESULT CColorTemperature4::GenerateEffectData(const CWhiteBalanceSetting& setting,
                                               CWhiteBalanceData& data) const {
    DbgLog("[CColorTemperature] GenerateEffectData start");
    double dTransform[9], gain[3];
    CHECK_HR(GetTransform(setting, dTransform, gain));
    std::ranges::copy(dTransform, data.dTransform);
    // Blue is corrected only where its cone loses and loses more than both others.
    data.bCorrectBlue = gain[2] < 1 && gain[0] > gain[2] && gain[1] > gain[2];
    for (int32_t i = 0; i < 65536; ++i) {
        double blue = i;
        if (data.bCorrectBlue) {
            // Dividing by the gain restores the level before the loss, and way decides how much of
            // it comes back: almost nothing in the shadows, more towards white. With a gain of
            // 0.9, 30000 becomes 30097 and 60000 becomes 63115.
            const double full = i / gain[2];
            const double square = std::pow(full / 80633.25520140777, 2);
            const double way = std::min(square * square, 1.0);
            blue = full * (gain[2] + (1 - gain[2]) * way) + 0.5;
        }
        // Restored levels can exceed 65535 and are then held there. Without the correction the
        // table is the identity.
        data.p_blue_correction_table[i] = SaturatingCast<uint16_t>(blue);
    }
    DbgLog("[CColorTemperature] GenerateEffectData end");
    return S_OK;
}

bool CWhiteBalanceData::CorrectsBlueOf(const PixelBuffer& picture) const {
    // The flag comes from the setting but the source from the picture, so this can only be decided
    // once both are known.
    return bCorrectBlue && SourceOf(picture) != SOURCE_RAW;
}

HRESULT CColorTemperature4::TemperatureMatrixMultiplyProPhotoRGB(const PixelBuffer& PixelBufferIn,
                                                                 const PixelBuffer& pixelBufferOut,
                                                                 const CWhiteBalanceData& data) const {
    return data.CorrectsBlueOf(PixelBufferIn) ? Apply(INSTRUCTION_SETS(BalancePixels<Finish::CorrectBlue>)(),
                                                      PixelBufferIn, pixelBufferOut, data)
                                              : Apply(INSTRUCTION_SETS(BalancePixels<Finish::Nothing>)(),
                                                      PixelBufferIn, pixelBufferOut, data);
}

HRESULT CColorTemperature4::GetAutoWhiteBalance(const PixelBuffer& pixelBufferIn,
                                                int32_t nWhitePointTemperature, int32_t nWhitePointTint,
                                                double* pdTemperature, double* pdTint) const {
    CHECK_PTR(pdTemperature);
    CHECK_PTR(pdTint);
    if (pixelBufferIn.eColorSpace != ROMMRGB_SPACE) return E_NOTIMPL;
    double XYZ[3], cones[3], multiplier[3];
    CHECK_HR(m_fnCorColorTemptoXYZLocus(nWhitePointTemperature, nWhitePointTint, XYZ));
    // S_FALSE is a success code that CHECK_HR would let through, so it is compared directly. No
    // estimate means that the white point is the answer.
    if (m_fnGetAutoWBMultiplier(pixelBufferIn, multiplier) == S_FALSE) {
        *pdTemperature = nWhitePointTemperature;
        *pdTint = nWhitePointTint;
        return S_OK;
    }
    m_fnTransformVector(kXYZToCones, XYZ, cones);
    if (std::ranges::none_of(multiplier, [](double g) { return std::abs(g) < DBL_EPSILON; })) {
        // A cone that needs a gain of 1.25 was lit with only 0.8 of the strength, so the light is
        // divided by the gains.
        for (int i = 0; i < 3; ++i) cones[i] /= multiplier[i];
    }
    m_fnTransformVector(kConesToXYZ, cones, XYZ);
    CHECK_HR(m_fnXYZtoCorColorTempLocus(XYZ, pdTemperature, pdTint));
    LimitToPlausible(SourceOf(pixelBufferIn), nWhitePointTint, *pdTemperature, *pdTint);
    return S_OK;
}

// The gains that make the picture grey on average. Bright pixels count more, but the brightest hundredth,
// which may be clipped, hardly at all.
HRESULT CColorTemperature4::m_fnGetAutoWBMultiplier(const PixelBuffer& pixelBufferIn,
                                                    double* multiplier) const {
    double toCones[9], white[3];
    // Joins both conversions into one matrix, so each pixel needs a single multiplication.
    MatrixMultiply(kXYZToCones, kROMMToXYZ, toCones, 3);
    m_fnTransformVector(kXYZToCones, kD50, white);
    struct Cones {
        double response[3];
        double sum;
    };
    const auto conesAt = [&](int32_t x, int32_t y) {
        const uint16_t* const pixel = pixelBufferIn.At(x, y);
        // Pixels store blue first, the matrix expects red first.
        const double rgb[] = {double(pixel[2]), double(pixel[1]), double(pixel[0])};
        Cones cones;
        m_fnTransformVector(toCones, rgb, cones.response);
        cones.sum = cones.response[0] + cones.response[1] + cones.response[2];
        return cones;
    };

    std::vector<uint32_t> histogram_count(3 * size_t{65536});
    const int32_t last = 3 * std::max(pixelBufferIn.nChannelBoundary, 1) - 1;
    ForEachPlace(pixelBufferIn.Rect(), [&](int32_t x, int32_t y) {
        // Counts pixels by their summed cone response. The clamp puts sums outside the range into
        // the first or last bin.
        ++histogram_count[std::clamp(static_cast<int32_t>(conesAt(x, y).sum + 0.5), 0, last)];
    });
    const uint64_t pixels = uint64_t(pixelBufferIn.nWidth) * pixelBufferIn.nHeight;
    int32_t threshold = last + 1;
    // Goes down from the brightest bin until more than a hundredth of the pixels is counted: with
    // 1000 pixels, at least 11. The test of the threshold stops it at bin 0 in an empty picture.
    for (uint64_t brighter = 0; threshold > 0 && 100 * brighter <= pixels;) {
        brighter += histogram_count[--threshold];
    }

    double sums[3] = {};
    ForEachPlace(pixelBufferIn.Rect(), [&](int32_t x, int32_t y) {
        const Cones cones = conesAt(x, y);
        // A pixel twice as bright weighs four times as much. From the threshold upwards the weight
        // shrinks to a hundred-thousandth but not to 0, so a picture of one even colour still
        // gives an estimate.
        const double weight = cones.sum * cones.sum * (cones.sum >= threshold ? 1e-5 : 1);
        for (int i = 0; i < 3; ++i) sums[i] += weight * cones.response[i];
    });
    // A black picture ends here, before the sums become divisors.
    if (sums[0] == 0 || sums[1] == 0 || sums[2] == 0) return S_FALSE;
    // Compares the proportions of the average with those of white, relative to the second cone,
    // whose gain is therefore 1. A first cone 1.25 times too strong gets 0.8.
    for (int i = 0; i < 3; ++i) multiplier[i] = sums[1] * white[i] / (sums[i] * white[1]);
    return S_OK;
}

HRESULT CColorTemperature4::GetDropperWhiteBalanceProPhotoRGB(const double* dropper_rgb,
                                                              double dWhitePointTemperature,
                                                              double dWhitePointTint, double* p_temperature,
                                                              double* p_tint) const {
    CHECK_PTR(dropper_rgb);
    CHECK_PTR(p_temperature);
    CHECK_PTR(p_tint);
    double XYZ[3], light[3], white[3], picked[3];
    HRESULT hr = m_fnCorColorTemptoXYZLocus(dWhitePointTemperature, dWhitePointTint, XYZ);
    if (!FAILED(hr)) {
        m_fnTransformVector(kXYZToCones, XYZ, light);
        m_fnTransformVector(kXYZToCones, kD50, white);
        // XYZ is used again for the picked colour; the white point has already moved into light.
        m_fnTransformVector(kROMMToXYZ, dropper_rgb, XYZ);
        m_fnTransformVector(kXYZToCones, XYZ, picked);
        // Multiplying by the two other whites equals dividing by the cone's own, apart from a
        // factor shared by all three. Only the proportions count, which is why the picked colour
        // needs no boundary. A grey one keeps the proportions of the white point.
        for (int i = 0; i < 3; ++i) light[i] *= picked[i] * white[(i + 1) % 3] * white[(i + 2) % 3];
        m_fnTransformVector(kConesToXYZ, light, XYZ);
        if (FAILED(m_fnXYZtoCorColorTempLocus(XYZ, p_temperature, p_tint))) hr = E_FAIL;
    }
    // The conversion may have written to the results before it failed, so both are set again.
    if (FAILED(hr)) {
        *p_temperature = dWhitePointTemperature;
        *p_tint = dWhitePointTint;
    }
    return hr;
}

// ---- Tasks ----

TaskRows WhiteBalanceTasks() {
    // Both rows carry the same task, and only the effect version tells them apart.
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetWhiteBalance>(TASK_WHITE_BALANCE, EFFECT_VERSION_3),
        MakeTaskRow<CSetWhiteBalance4>(TASK_WHITE_BALANCE, EFFECT_VERSION_4),
    };
    return kRows;
}

}  // namespace pixora
