/*
 * Proposes fill light with recovery, exposure, blacks, whites and contrast from the luminance
 * histogram of a picture. GetAutoTone counts the pixels and hands the counts to m_fnCalcAutoTone,
 * which sums them into running counts and chooses the sliders in a fixed order. A Slider draws the
 * 256-level curve of an amount, and its search tries amounts until a test on that curve holds. The
 * chosen curves are joined into one table, and each later slider is judged on the histogram
 * predicted through it, so a change of order changes the results.
 */
#include "effects/tone/auto_tone.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <new>
#include <numeric>
#include <optional>

#include "effects/light/light_curves.h"
#include "effects/tone/histogram.h"
#include "effects/tone/tone_adjusters.h"
#include "runtime/guarded.h"
#include "runtime/round.h"
#include "tasks/detection_task.h"

namespace pixora {
namespace {

constexpr int32_t kBins = 256, kWhite = kBins - 1;

// What each level becomes.
using Table = std::array<uint8_t, kBins>;

Table PowerTable(double exponent) {
    Table table;
    for (int32_t i = 0; i < kBins; ++i) {
        // Adding 0.5 before the cast, which cuts the fraction, rounds to the nearest level:
        // exponent 1.8 makes 73.75 of 128 and so 74, and exponent 0.5556 brings 74 back to 128.
        table[i] = static_cast<uint8_t>(static_cast<float>(kWhite * std::pow(i / 255.0, exponent)) + 0.5f);
    }
    return table;
}
const Table kIdentity = PowerTable(1), kLinear = PowerTable(1.8), kEncoded = PowerTable(0.5555555555555556);

// The order of the arguments matters: where first makes 20 of level 10 and second makes 35 of 20,
// the result makes 35 of 10.
Table Then(Table first, const Table& second) {
    for (uint8_t& level : first) level = second[level];
    return first;
}

double Square(double value) {
    return value * value;
}

// The running counts of a histogram.
struct Distribution {
    // Entry i counts the pixels at levels 0 to i, so the last is the total and a single bin is the
    // difference of two neighbours.
    std::array<uint32_t, kBins> upTo;

    double Total() const { return upTo[kWhite]; }
    double Below(int32_t bin) const { return bin > 0 ? upTo[bin - 1] : 0; }
    double Count(int32_t bin) const { return upTo[bin] - Below(bin); }

    // The first bin whose running count exceeds the share by more than a pixel; else the last.
    int32_t BinBehind(double share) const {
        // With 1000 pixels and a share of 0.2 the count is 201, so the answer is the first bin
        // with a running count of at least 202. The search leaves out the last entry, whose index
        // is thus the answer when no earlier bin passes.
        const auto count = static_cast<uint64_t>(share * Total() + 1.0);
        return static_cast<int32_t>(
            std::find_if(upTo.begin(), upTo.end() - 1, [&](uint32_t n) { return n > count; }) - upTo.begin());
    }

    int32_t Mean() const { return MeanOf(0, kBins, Total()); }
    int32_t LowMean(int32_t bin) const { return MeanOf(0, bin, upTo[bin]); }
    int32_t HighMean(int32_t bin) const { return MeanOf(bin, kBins, Total() - Below(bin)); }

    // The linear levels of the darkest and the brightest fifth.
    int32_t Shadows() const { return kLinear[LowMean(BinBehind(0.2))]; }
    int32_t Lights() const { return kLinear[HighMean(BinBehind(0.8))]; }

    // Of the levels that a table makes of the bins, as a share of white.
    double Deviation(const Table& table) const {
        // Under the identity, half the pixels at black and half at white give 0.5. The total must
        // not be 0 here, which m_fnCalcAutoTone checks at its start.
        double mean = 0, variance = 0;
        for (int32_t i = 0; i < kBins; ++i) mean += table[i] / 255.0 * (Count(i) / Total());
        for (int32_t i = 0; i < kBins; ++i)
            variance += Square(table[i] / 255.0 - mean) * (Count(i) / Total());
        return std::sqrt(variance);
    }

    // What a curve would make of the picture. The two power curves stand the other way round than the bins
    // suggest; all targets below are tuned to that.
    Distribution Through(const Table& curve) const {
        // An identity curve brings a bin back to about where it was: 74 becomes 128 and then 74
        // again.
        const Table map = Then(Then(kEncoded, curve), kLinear);
        Distribution result{};
        // From the level where white lands upwards the count is the total, so the number of pixels
        // survives each prediction. Levels that nothing below writes keep their 0.
        std::fill(result.upTo.begin() + map[kWhite], result.upTo.end(), upTo[kWhite]);
        for (int32_t i = kWhite - 1; i >= 0; --i) {  // where a curve falls, the lowest bin wins
            // If bin 10 maps to 20 and bin 11 to 23, levels 20 to 22 get the running count of bin
            // 10, which puts its pixels at 20 and leaves 21 and 22 empty. Neighbours that map to
            // the same level give an empty range, and the higher one's running count brings in the
            // pixels of both.
            for (int32_t x = map[i]; x < map[i + 1]; ++x) result.upTo[x] = upTo[i];
        }
        return result;
    }

private:
    // The bin at end is not part of the sum. Where pixels is 0 the mean is 0 and nothing is
    // divided.
    int32_t MeanOf(int32_t first, int32_t end, double pixels) const {
        double sum = 0;
        for (int32_t bin = first; bin < end; ++bin) sum += bin * Count(bin);
        return pixels > 0 ? std::clamp(Round(sum / pixels), 0, kWhite) : 0;
    }
};

// Where a slider stands, and its curve there.
struct Choice {
    // The defaults stand for a slider left alone: amount 0 and a curve that changes nothing.
    int32_t nAmount = 0;
    Table curve = kIdentity;
    // Also false after a search that ran out of amounts, whose last amount and curve are kept all
    // the same.
    bool bEnough = false;
};

// Draws the curves of a slider for 256 levels: set(adjuster, amount).
template <class Adjuster, class Set>
class Slider {
public:
    Slider(int32_t curveType, Set set) : m_set(set) {
        m_adjuster.SetBoundary(kWhite);
        if (FAILED(m_adjuster.SetCurveStrategy(curveType))) throw std::bad_alloc();
    }

    // None where the slider has no curve for this picture.
    std::optional<Table> At(int32_t nAmount) {
        const HRESULT hr = m_set(m_adjuster, nAmount);
        // Lack of memory ends the whole calculation, whereas another failure only means that this
        // amount has no curve.
        if (hr == E_OUTOFMEMORY) throw std::bad_alloc();
        if (FAILED(hr)) return {};
        Table curve;
        std::ranges::copy(m_adjuster.Table(), curve.begin());
        return curve;
    }

    // Moves step by step until the curve is enough, or to the end. A slider without a curve stays at 0.
    template <class IsEnough>
    Choice Search(int32_t nFirst, int32_t nLast, IsEnough isEnough) {
        // Both ends are tried, and their order gives the direction, so contrast can run from -1
        // down to -50. As no amount is skipped, the one found is the nearest to nFirst that is
        // enough.
        for (int32_t nAmount = nFirst;; nAmount += nLast > nFirst ? 1 : -1) {
            const std::optional<Table> curve = At(nAmount);
            // A missing curve at a later amount also drops the progress made so far.
            if (!curve) return {};
            const bool bEnough = isEnough(*curve);
            if (bEnough || nAmount == nLast) return {nAmount, *curve, bEnough};
        }
    }

private:
    Adjuster m_adjuster;
    const Set m_set;
};

template <class Adjuster, class... Arguments, class... Fixed>
auto SliderOf(HRESULT (Adjuster::*setter)(double, Arguments...), int32_t curveType, double dSteps = 1,
              Fixed... fixed) {
    // The fixed arguments are copied into the lambda, but a pointer among them, such as the counts
    // in ChooseLight, still needs its target to outlive the slider.
    const auto set = [=](Adjuster& adjuster, int32_t nAmount) {
        return (adjuster.*setter)(nAmount / dSteps, fixed...);
    };
    return Slider<Adjuster, decltype(set)>(curveType, set);
}

std::vector<LightInfoValley> FindModes(const HistogramDist& hist, const Distribution& picture) {
    const HistogramSlope diff(hist.nLuminance,
                              FindPercentileBin(picture.upTo, 0.75) - FindPercentileBin(picture.upTo, 0.25));
    std::vector<LightInfoValley> modes;
    for (int32_t i = 0; i < kWhite;) {
        LightInfoValley mode;
        if (diff.averaged[i] < 0 && FindValleyFromDiffFunction(i, diff.averaged, picture.upTo, mode))
            modes.push_back(mode);
        // Going on from the end of a mode avoids finding it again, and the step of at least one
        // bin makes sure that the loop ends.
        i = std::max(mode.nEnd, i + 1);
    }
    return modes;
}

// Fill light and recovery get one amount, the larger that either needs.
Choice ChooseLight(const Distribution& picture, Valleys modes, int32_t curveType) {
    const uint32_t* const counts = picture.upTo.data();
    auto fillLight = SliderOf(&CFillLightAdjuster8::SetFillLight, curveType, 1, counts, kWhite, modes);
    auto recovery = SliderOf(&CRecoveryAdjuster8::SetRecovery, curveType, 1, counts, kWhite, modes);
    // With fewer than two modes the split is never below bin 42.
    const int32_t split = std::max(FindSplitBin(picture.upTo, modes), modes.size() > 1 ? 0 : 42);

    int32_t nAmount = 0;
    if (const int32_t shadows = kLinear[picture.LowMean(split)]; shadows < 14) {
        // Shadows of 4 get a target of 14 * (1 - 0.51) = 6.86, rounded to 7. Shadows of 0 get a
        // target of 0, which the first curve already meets.
        const int32_t target = Round(14 * (1 - Square(shadows / 14.0 - 1)));
        nAmount =
            fillLight.Search(0, 75, [&](const Table& curve) { return curve[shadows] >= target; }).nAmount;
    }
    if (const int32_t lights = kLinear[picture.HighMean(split)]; lights > 135) {
        // Lights of 195 get a target of 135 + 120 * 0.25 = 165. At 255 the target is 255 as well,
        // so the search ends at its first amount.
        const int32_t target = 135 + Round(120 * Square((lights - 135) / 120.0));
        const auto isEnough = [&](const Table& curve) { return curve[lights] <= target; };
        nAmount = std::max(nAmount, recovery.Search(1, 75, isEnough).nAmount);
    }
    // Both curves are drawn anew, since the shared amount may differ from where a search stopped.
    // A slider without a curve at that amount counts as the identity.
    return {nAmount,
            Then(fillLight.At(nAmount).value_or(kIdentity), recovery.At(nAmount).value_or(kIdentity))};
}

constexpr double kExposureSteps = 100;  // for each EV

// Takes the mean part of the way to the middle.
Choice ChooseExposure(const Distribution& picture) {
    auto exposure = SliderOf(&CExposureAdjuster8::SetExposure, LINE_STRATEGY, kExposureSteps);
    const int32_t mean = picture.Mean();
    if (mean < 132) {
        // The move grows with the distance from 132: a mean of 33 aims at 132 * (1 - 2 * 0.375 *
        // 0.375) = 94.9, rounded to 95. If none of the 200 steps, 2 EV in all, gets there, the
        // last is kept.
        const int32_t target = Round(132 * (1 - 2 * Square((mean / 132.0 - 1) * 0.5)));
        return exposure.Search(0, 200,
                               [&](const Table& curve) { return picture.Through(curve).Mean() >= target; });
    }
    // A mean of 173 aims at 132 plus 6.8 rounded to 7, which is 139.
    const int32_t target = 132 + Round(123 * 2 * Square((mean - 132) / 123.0 * 0.5));
    return exposure.Search(0, -200,
                           [&](const Table& curve) { return picture.Through(curve).Mean() <= target; });
}

// Until the shadows are deep or begin to clip.
Choice ChooseBlacks(const Distribution& picture, int32_t curveType) {
    const int32_t shadows = picture.Shadows();
    if (shadows <= 3) return {};
    // Shadows of 66 aim at 3 plus 252 * 0.0625 = 15.75 rounded to 16, which is 19.
    const int32_t target = 3 + Round(252 * Square((shadows - 3) / 252.0));
    return SliderOf(&CBlackPointAdjuster8::SetBlackPoint, curveType).Search(0, 50, [&](const Table& curve) {
        const Distribution tried = picture.Through(curve);
        // The second test holds once the bin behind the darkest ten-thousandth of the pixels is 14
        // or lower, as kLinear makes 1 of 14 and 2 of 15.
        return tried.Shadows() <= target || kLinear[tried.BinBehind(0.0001)] <= 1;
    });
}

// Until the lights are bright or begin to clip.
Choice ChooseWhites(const Distribution& picture, int32_t curveType) {
    constexpr int32_t kBright = 234;
    if (picture.Lights() >= kBright) return {};
    return SliderOf(&CWhitePointAdjuster8::SetWhitePoint, curveType).Search(0, 75, [&](const Table& curve) {
        // BinBehind reaches white only when about a thousandth of the pixels or more sit there.
        const Distribution tried = picture.Through(curve);
        return tried.Lights() >= kBright || tried.BinBehind(0.999) >= kWhite;
    });
}

// 0 also where no amount would do.
int32_t ChooseContrast(const Distribution& picture, int32_t curveType) {
    auto contrast = SliderOf(&CContrastAdjuster::SetContrast, curveType);
    const double deviation = picture.Deviation(kIdentity);
    Choice choice;
    if (deviation < 0.25) {
        // A deviation of 0.1 aims at about 0.13, and the target closes in on 0.25 as the deviation
        // does. Between 0.25 and 0.35 no search runs and the contrast stays 0.
        const double target = 0.25 * std::pow(4 * deviation, 0.7);
        choice =
            contrast.Search(1, 50, [&](const Table& curve) { return picture.Deviation(curve) >= target; });
    } else if (deviation > 0.35) {
        choice =
            contrast.Search(-1, -50, [&](const Table& curve) { return picture.Deviation(curve) <= 0.35; });
    }
    return choice.bEnough ? choice.nAmount : 0;
}

}  // namespace

HRESULT CAutoToneAdjuster::GetAutoTone(const PixelBuffer& pixelBufferIn, ToneSetting& result) const {
    HistogramDist hist{.bGammaEncode = 1};
    CHistogramSetting setting;
    // The setting is given the address of hist, so hist has to live until GetHistogram is done.
    // The rectangle spans the whole picture.
    setting.ReadRecord({&hist, {0, 0, 0, pixelBufferIn.nWidth, pixelBufferIn.nHeight}});
    CHECK_HR(CHistogram().GetHistogram(pixelBufferIn, setting));
    return m_fnCalcAutoTone(hist, pixelBufferIn.eColorSpace, result);
}

HRESULT CAutoToneAdjuster::m_fnCalcAutoTone(const HistogramDist& hist, ColorSpace eColorSpace,
                                            ToneSetting& result) const {
    Distribution picture;
    std::partial_sum(hist.nLuminance, hist.nLuminance + kBins, picture.upTo.begin());
    // An empty histogram must stop here because the shares in Deviation divide by the total.
    if (picture.Total() == 0) return E_INVALIDARG;
    const int32_t curveType = eColorSpace == ROMMRGB_SPACE ? C1SPLINE_STRATEGY : CARDINAL_STRATEGY;

    return Guarded([&] {
        // Each slider is chosen for what those before it make of the picture.
        Table chosen = kIdentity;
        const auto take = [&](const Choice& choice) {
            // Joining the curve at the end of the chain lets the next call of Through see it, so
            // each choice must be taken before the next is made.
            chosen = Then(chosen, choice.curve);
            return choice.nAmount;
        };
        // Working on a copy leaves result untouched if a step throws, and fields not set below
        // keep the caller's values.
        ToneSetting found = result;
        found.nRecovery = found.nFillLight = take(ChooseLight(picture, FindModes(hist, picture), curveType));
        // The search counts hundredths, so an amount of 150 becomes 1.5 EV.
        found.dExposure = take(ChooseExposure(picture.Through(chosen))) / kExposureSteps;
        found.nBlackPoint = take(ChooseBlacks(picture.Through(chosen), curveType));
        found.nWhitePoint = take(ChooseWhites(picture.Through(chosen), curveType));
        // The curve of the last slider is not taken, as nothing is predicted after it.
        found.nContrast = ChooseContrast(picture.Through(chosen), curveType);
        result = found;

        DbgLog("[Auto Tone] Exposure = %f", found.dExposure);
        DbgLog("[Auto Tone] Recovery = %f", 1.0 * found.nRecovery);
        DbgLog("[Auto Tone] nBlacks = %f", 1.0 * found.nBlackPoint);
        DbgLog("[Auto Tone] nFillLight = %f", 1.0 * found.nFillLight);
        DbgLog("[Auto Tone] nWhites = %f", 1.0 * found.nWhitePoint);
        DbgLog("[Auto Tone] nContrast = %f", 1.0 * found.nContrast);
        return S_OK;
    });
}

// ---- Tasks ----

namespace {

struct CDetectAutoTone final : CDetectTaskProcessor<CAutoToneAdjuster, ToneSetting> {
    HRESULT Detect(const Call& call, ToneSetting& answer) const override {
        return engine().GetAutoTone(call.in, answer);
    }
};

}  // namespace

TaskRows AutoToneTasks() {
    // The rows are static, so they outlive the call.
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CDetectAutoTone>(TASK_DETECT_AUTO_TONE, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
