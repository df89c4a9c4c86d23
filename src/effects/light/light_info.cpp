/*
 * Measures the tones of a picture. GetLightInfo counts the three channels apart and reads
 * percentile levels from the counts; FindValley counts the largest sample of each pixel, folds the
 * 65536 levels into 256 bins and, in normal mode, searches them for hills. Plain counts show the
 * shape and running counts the shares, so it matters when Accumulate replaces one by the other. A
 * valley here runs from the foot of a hill over its top, nValley, to the far foot.
 */
#include "effects/light/light_info.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "effects/tone/histogram.h"
#include "pixel/places.h"
#include "platform/pages.h"
#include "runtime/check.h"
#include "tasks/information_task.h"

namespace pixora {
namespace {

constexpr int32_t kSamples = 65536, kBins = 256;

template <class Count>
void ForEachPixel(const PixelBuffer& buffer, Count count) {
    const Plane<uint16_t> plane = buffer.View();
    ForEachPlace(plane.Rect(), [&](int32_t x, int32_t y) { count(plane.At(x, y)); });
}

void Accumulate(std::span<uint32_t> counts) {
    std::partial_sum(counts.begin(), counts.end(), counts.begin());
}

// The first level that the share of all pixels lies at or below.
int32_t PercentileLevel(std::span<const uint32_t> distribution, double share) {
    // The distribution must be running counts. With 0, 3, 10 a share of 0.5 gives target 5 and
    // level 2; a share of 1.0 gives the brightest level in use. Below one whole pixel the target
    // truncates to 0 and the answer is level 0, as for an empty picture.
    const auto target = static_cast<uint32_t>(distribution.back() * share);
    return static_cast<int32_t>(std::ranges::lower_bound(distribution, target) - distribution.begin());
}

LightInfoResult NewResult() {
    return {.fMaxGradient = 0.0f, .fMinGradient = -10.0f};
}

std::vector<LightInfoValley> FindValleys(std::span<const uint32_t, kBins> counts,
                                         std::span<const uint32_t, kBins> distribution) {
    const HistogramSlope diff(counts,
                              PercentileLevel(distribution, 0.75) - PercentileLevel(distribution, 0.25));
    std::vector<LightInfoValley> valleys;
    for (int32_t i = 0; i < kBins - 1;) {
        LightInfoValley valley;
        if (diff.slope[i] < 0 && FindValleyFromDiffFunction(i, diff.averaged, distribution, valley)) {
            DbgLog("CLightInfo valley (%f, %d)\n", valley.dValleyRatio, valley.nValley);
            DbgLog("CLightInfo valley Start(%f, %d)\n", valley.dStartRatio, valley.nStart);
            DbgLog("CLightInfo valley End(%f, %d)\n", valley.dEndRatio, valley.nEnd);
            valleys.push_back(valley);
            // Goes on at the end bin, which may be the foot of the next hill. An accepted valley
            // has pixels between nValley and nEnd, so nEnd lies above i and the loop advances.
            i = valley.nEnd;
        } else {
            ++i;
        }
    }
    return valleys;
}

}  // namespace

HistogramSlope::HistogramSlope(std::span<const uint32_t, 256> counts, int32_t nQuartileDistance) {
    // A distance of 64 bins gives a sigma of about 31.6; distances from 1 to 20 are lifted to
    // 10.24, and quartiles in one bin take 25.
    const double sigma =
        nQuartileDistance <= 0 ? 25.0 : std::max(nQuartileDistance * 0.7816774 * 0.6312979408510451, 10.24);
    constexpr int32_t kReach = 12;
    std::array<double, 2 * kReach + 1> bell;
    for (int32_t d = -kReach; d <= kReach; ++d) bell[d + kReach] = std::exp(-(d / sigma) * (d / sigma) / 2);

    // Both windows reach one bin further down than up.
    for (int32_t i = 0; i < kBins; ++i) {
        // Bins above i count negative, so the slope is below zero where the counts climb towards
        // brighter bins. Pixels in bin 100 alone make it negative at bins 89 to 99, zero at 100
        // and positive at 101 to 112.
        for (int32_t j = std::max(0, i - kReach); j < std::min(i + kReach, kBins); ++j) {
            slope[i] += static_cast<double>(counts[j]) * (i - j) * bell[i - j + kReach] / 2.5066282747946493;
        }
        slope[i] /= 25 * sigma * sigma * sigma;
    }
    for (int32_t i = 0; i < kBins; ++i) {
        for (int32_t j = std::max(0, i - 2); j < std::min(i + 2, kBins); ++j) averaged[i] += slope[j];
        averaged[i] /= 5.0;
    }
}

bool FindValleyFromDiffFunction(int32_t nIndex, std::span<const double, 256> diff,
                                std::span<const uint32_t, 256> distribution, LightInfoValley& valley) {
    // Negative values lead up to the top and positive ones down the far side; a zero stops either
    // walk. Three negative values from bin 0, then two positive and a negative one, give turn 2
    // and end 4.
    int32_t turn = nIndex;
    while (turn + 1 < kBins && diff[turn + 1] < 0) ++turn;
    int32_t end = turn;
    while (end + 1 < kBins && diff[end + 1] > 0) ++end;

    const double total = distribution.back();
    // Filled in before the verdict, so valley is overwritten even when the function returns false.
    valley = {nIndex,
              end,
              turn,
              distribution[nIndex] / total,
              distribution[end] / total,
              distribution[turn] / total};
    const double rise = (distribution[turn] - distribution[nIndex]) / total;
    const double fall = (distribution[end] - distribution[turn]) / total;
    DbgLog("CLightInfo FindValleyFromDiffFunction valleys=%5d % 5d %5d \n", nIndex, turn, end);
    DbgLog("CLightInfo FindValleyFromDiffFunction valleys=dMin dMax, %f, %f  \n", rise, fall);
    // Shares of 0.10 and 0.06 pass; 0.20 and 0 do not, since a hill needs pixels on both sides of
    // its top.
    const bool bFound = rise + fall > 0.15 && rise > 0 && fall > 0;
    if (bFound) DbgLog("CLightInfo FindValleyFromDiffFunction bFind= %d  \n", 1);
    return bFound;
}

HRESULT CLightInfo::GetLightInfo(const PixelBuffer& pixelBufferIn, LightInfoResult& result) const {
    CHECK_PTR(pixelBufferIn.pBuffer);
    // One block for three histograms, channel c from c * 65536 on. The counters are incremented
    // without being cleared, so the pages must start at zero.
    const platform::Pages histograms(3 * kSamples * sizeof(uint32_t));
    CHECK_ALLOC(histograms);
    uint32_t* const counts = histograms.Data<uint32_t>();
    ForEachPixel(pixelBufferIn, [counts](const uint16_t* pixel) {
        for (int32_t c = 0; c < 3; ++c) ++counts[c * kSamples + pixel[c]];
    });

    // The result is replaced only after the checks, so a failure there leaves the caller's as it
    // was.
    result = NewResult();
    for (int32_t c = 0; c < 3; ++c) {
        const std::span distribution(counts + c * kSamples, kSamples);
        Accumulate(distribution);
        result.nLevel0001[c] = PercentileLevel(distribution, 0.0001);
        result.nLevel01[c] = PercentileLevel(distribution, 0.01);
        result.nLevel25[c] = PercentileLevel(distribution, 0.25);
        result.nLevel50[c] = PercentileLevel(distribution, 0.5);
        result.nLevel75[c] = PercentileLevel(distribution, 0.75);
        result.nLevelMax[c] = PercentileLevel(distribution, 1.0);
    }
    return S_OK;
}

HRESULT CLightInfo::FindValley(const PixelBuffer& pixelBufferIn, const CLightInfoSetting& setting,
                               LightInfoResult& result) const {
    CHECK_PTR(pixelBufferIn.pBuffer);
    const platform::Pages histogram(kSamples * sizeof(uint32_t));
    CHECK_ALLOC(histogram);
    const std::span grey(histogram.Data<uint32_t>(), kSamples);
    ForEachPixel(pixelBufferIn,
                 [grey](const uint16_t* pixel) { ++grey[std::max({pixel[0], pixel[1], pixel[2]})]; });

    // The level of the largest sample is the largest level, so the pixels need not be counted again. Only the
    // curves of version 8 decode their bins.
    const SampleLevels levels(pixelBufferIn, setting.eEffectVersion >= EFFECT_VERSION_8);
    std::array<uint32_t, kBins> counts{};
    for (int32_t i = 0; i < kSamples; ++i) counts[levels(static_cast<uint16_t>(i))] += grey[i];

    LightInfoResult found = NewResult();
    found.pnLumiDistribution = counts;
    Accumulate(found.pnLumiDistribution);
    if (setting.eProcessMode == PROCESS_NORMAL) {
        found.vecValleys = FindValleys(counts, found.pnLumiDistribution);
        // Only now may grey become running counts; the fold into bins needed it plain.
        Accumulate(grey);
        found.nLevel0001.fill(PercentileLevel(grey, 0.0001));
        found.nLevelMax.fill(PercentileLevel(grey, 1.0));
    } else {
        // Other modes skip the search and take the full range as the brightest level.
        found.nLevelMax.fill(65535);
    }
    result = std::move(found);
    DbgLog("INTERFACE: %s%s", "CLightInfo::FindValley", "() end");
    return S_OK;
}

namespace {

struct CInternalToneInfo : InformationTask<CLightInfo, CLightInfoSetting, CLightInfoData> {
    HRESULT Measure(const Call& call, CLightInfoData& record) const override {
        return engine().GetLightInfo(call.in, record.lightInfo);
    }
    bool IsSameRecord(const CLightInfoData& then, const CLightInfoData& now) const override {
        return then.lightInfo == now.lightInfo;
    }
};

// Differs in the measurement alone; records are compared as in the base.
struct CInternalToneInfo4 final : CInternalToneInfo {
    HRESULT Measure(const Call& call, CLightInfoData& record) const override {
        return engine().FindValley(call.in, call.setting, record.lightInfo);
    }
};

}  // namespace

TaskRows LightInfoTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CInternalToneInfo>(TASK_LIGHT_INFO, EFFECT_VERSION_3),
        MakeTaskRow<CInternalToneInfo4>(TASK_LIGHT_INFO, EFFECT_VERSION_4),
    };
    return kRows;
}

}  // namespace pixora
