/*
 * Finds the skin in a picture from one sampled colour and measures its mean a and b for each band.
 * GenerateSkinMask samples the dropper, builds SkinColours from it and fills a mask and the bins,
 * which are cached together. Measure copies that mask into the record, draws the brush strokes on
 * the copy and passes it with the bins to MeasureBands, so the strokes have to be in place before
 * the sums are made.
 */
#include "retouch/skin_analysis.h"

#include <cmath>
#include <numbers>

#include "cache/data_cache.h"
#include "masks/brush_strokes.h"
#include "pixel/lab_luv.h"
#include "pixel/plane_record.h"
#include "runtime/rect.h"
#include "runtime/round.h"
#include "strategies/box_blur.h"
#include "strategies/mask_edges.h"
#include "tasks/information_task.h"
#include "tasks/masked_strips.h"

namespace pixora {
namespace {

constexpr int32_t kLeastA = -6117, kLeastB = -5646;  // no skin is more than 5 percent green or blue
constexpr int32_t kSoftening = 5;                    // the radius of the mask's blur

// The colours that count as skin: a range of lightness around the dropper's, and a slanted ellipse in a and
// b.
struct SkinColours {
    SkinColours(const LabColour& dropper, double range) : dropper(dropper), bAny(range > 0) {
        if (!bAny) return;
        const double narrow = std::sqrt(range / 25);
        // Both formulas give a share of 0.25 at a range of 25, so there is no jump; the share
        // reaches 1 at 75. For a lightness of 45000, a range of 25 gives a reach of 11250.
        dReach = std::max(dropper.L, 65535 - dropper.L) *
                 (range < 25 ? narrow * 0.25 : std::min((range - 25) / 50 * 0.75 + 0.25, 1.0));
        // The formulas meet here too, as 0.45 * 0.0625 is 0.028125. The early return for a range
        // of 0 keeps sigma above zero for the division below.
        const double sigma = range < 25 ? narrow * 0.028125 : 0.45 * (range / 100) * (range / 100);
        // Across the slant the weight is four times that along it, which makes the ellipse twice
        // as long as it is wide.
        const double along = 1 / (sigma * sigma), across = 4 * along;
        constexpr double kDegree = std::numbers::pi / 180;
        const double cosine = std::cos(49 * kDegree), sine = std::sin(49 * kDegree);
        A = cosine * cosine * along + sine * sine * across;
        B = (across - along) * sine * cosine;
        C = sine * sine * along + cosine * cosine * across;
        // Steps of 0.9 degrees, rounded to hundredths: entry 50 is 0.71, and entry 99 is 0.02.
        for (int32_t i = 0; i < 100; ++i)
            fpLightArray[i] = std::round(std::cos(i * 0.9 * kDegree) * 100) / 100;
    }

    LabColour dropper;
    bool bAny;
    double dReach = 0;  // in lightness
    double A = 0, B = 0, C = 0;
    double fpLightArray[100] = {};  // from 1 at the dropper's lightness to nearly 0 at the end of the reach
};

struct BandSum {
    // At 200 a pixel, eleven million pixels add up to 2,200,000,000, more than a signed 32-bit sum
    // holds.
    int64_t nPixels = 0, nBinsOfA = 0, nBinsOfB = 0;

    void Add(const BandSum& other) {
        nPixels += other.nPixels;
        nBinsOfA += other.nBinsOfA;
        nBinsOfB += other.nBinsOfB;
    }
};
using BandSums = std::array<BandSum, kSkinBands + 1>;  // white belongs to no band

}  // namespace
}  // namespace pixora

#define PIXORA_INL "retouch/skin_analysis.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// The skin by colour alone, without brush strokes. It is kept so that a new dab does not search the picture
// for skin again.
struct SkinToneInfoTaskCache final : OwnSettingTaskCache {
    static constexpr TaskID kTaskID = TASK_SKIN_TONE_INFO;
    static constexpr const char* kContent = "skin mask";

    OwnedMask mask;
    OwnedMask bins;  // three a pixel: its band, and a and b in percent with 100 added
    LabColour dropper;

    HRESULT CreateCache(int32_t nWidth, int32_t nHeight) {
        CHECK_HR(CreateScratchBuffer(nWidth, nHeight, 1, mask));
        return CreateScratchBuffer(nWidth, nHeight, 3, bins);
    }
};

// The mean of six by six pixels. A dropper outside the picture moves to the nearest pixel.
LabColour SampleDropper(const PixelBuffer& picture, const CSkinToneInfoSetting& setting, float fHostScale) {
    const auto place = [&](int32_t position, int32_t size) {
        // Turns a host position into one of this picture: 1000 at a scale of 4 becomes 250.
        return std::clamp(Round(position / fHostScale), 0, size - 1);
    };
    const int32_t x = place(setting.nDropperX, picture.nWidth), y = place(setting.nDropperY, picture.nHeight);
    // The window reaches three pixels back and two ahead and is cut at the edges, so the arrays of
    // six suffice. It holds at least the dropper's own pixel, so the count below is not 0.
    const MVRECT window = PartWithin(picture.Rect(), x - 3, y - 3, x + 3, y + 3);
    LabColour sum;
    for (int32_t row = window.top; row < window.bottom; ++row) {
        uint16_t L[6];
        int32_t a[6], b[6];
        g_LABColorContext.RGBToLABRow(picture.At(window.left, row), L, a, b, window.Width());
        for (int32_t i = 0; i < window.Width(); ++i) sum = {sum.L + L[i], sum.a + a[i], sum.b + b[i]};
    }
    const int32_t count = window.Width() * window.Height();
    return {sum.L / count, sum.a / count, sum.b / count};
}

HRESULT GenerateSkinMask(const PixelBuffer& picture, const CSkinToneInfoSetting& setting, float fHostScale,
                         SkinToneInfoTaskCache& skin) {
    DbgLog("CMaskSkinToneAdjuster::GenerateSkinMask");
    const int32_t width = picture.nWidth, height = picture.nHeight;
    skin.dropper = SampleDropper(picture, setting, fHostScale);

    CHECK_HR(ChangeStrips<INSTRUCTION_SETS(JudgeColours)>(
        picture, picture, SkinColours(skin.dropper, setting.fRange), skin.mask.View(), skin.bins.View()));
    // Only the mask is softened; the bins keep the values of single pixels.
    return FeatherMask(skin.mask, FitBoxRadius(kSoftening, width, height));
}

HRESULT MeasureBands(ConstMaskPlane bins, CSkinToneInfoData& record) {
    // One set of sums for each part of the region, added up band by band below.
    std::vector<BandSums> parts(RegionPartCount());
    CHECK_HR(RegionKernel<Split::Rows, INSTRUCTION_SETS(SumBands)>::Run(
        record.mask.View(), bins, parts.data(), {.parts = static_cast<int32_t>(parts.size())}));
    // The loop ends before the extra entry, so white does not enter the means.
    for (int32_t band = 0; band < kSkinBands; ++band) {
        BandSum sum;
        for (const BandSums& part : parts) sum.Add(part[band]);
        // A band without pixels keeps the means the record came with, and nothing is divided by
        // zero.
        if (sum.nPixels == 0) continue;
        const auto mean = [&](int64_t nBins) {
            return static_cast<double>(nBins - 101 * sum.nPixels) / sum.nPixels;
        };
        record.meanA[band] = static_cast<float>(mean(sum.nBinsOfA));
        record.meanB[band] = static_cast<float>(mean(sum.nBinsOfB));
    }
    return S_OK;
}

class CSetSkinToneInfo final : public InformationTask<CBaseEffect, CSkinToneInfoSetting, CSkinToneInfoData> {
public:
    using Cache = CKeyedDataCache<SkinToneInfoTaskCache>;

    bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const override {
        return MasksOf(a) == MasksOf(b) && a.IsEqual(&b);
    }

private:
    const CBrushInfoContainer& brushes() const { return services().buffer.Get<CBrushInfoContainer>(); }

    Revision KeptRevision(const SourceInfo&, const CSkinToneInfoSetting& setting) const override {
        // The strokes are looked up by the mask's ID, so their revision is what tells of a new
        // dab. The setting needs at least one mask, here and in Measure.
        return brushes().GetBrushInfo(setting.vecMasks[0].nMaskID).revision;
    }

    HRESULT Measure(const Call& call, CSkinToneInfoData& record) const override {
        CHECK_HR(NeedsWorkingSpace(call.in));
        const MVRECT& rect = call.source.rectInput;
        CachedData<SkinToneInfoTaskCache> skin;
        CHECK_HR(skin.Prepare(services(), 0, rect, [&](SkinToneInfoTaskCache& entry) {
            return GenerateSkinMask(call.in, call.setting, call.source.fHostScale, entry);
        }));
        record.dropper = skin->dropper;
        // The strokes are drawn on this copy, so the cached mask stays free of them and can serve
        // the next dab.
        CHECK_HR(CopyMask(skin->mask.View(), record.mask));
        CHECK_HR(brushes().DrawBrushMask(call.setting.vecMasks[0].nMaskID, call.in, rect,
                                         Describe(record.mask.View())));
        return MeasureBands(skin->bins.View(), record);
    }
};

}  // namespace

TaskRows SkinAnalysisTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetSkinToneInfo>(TASK_SKIN_TONE_INFO, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
