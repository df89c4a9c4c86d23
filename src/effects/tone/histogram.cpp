/*
 * Counts how often each of 256 levels occurs in a straight or turned rectangle, for each channel
 * and for the largest of a pixel's three levels. GetHistogram clears the host's record before it
 * checks limits and angle, so a refusal there leaves zeros. Count then tests the corners, lets
 * each band of rows fill a table of its own and adds the tables up. Merging and the search for
 * peaks come last, as they need the finished sums.
 */
#include "effects/tone/histogram.h"

#include <array>
#include <bit>
#include <cmath>
#include <span>
#include <vector>

#include "pixel/srgb_curve.h"
#include "pixel/turned_strip.h"
#include "runtime/check.h"
#include "runtime/each_row.h"
#include "tasks/effect_task.h"

namespace pixora {
namespace {

const uint8_t* GammaTable() {
    // Built when first needed. The language has one thread build it while others wait. Adding 0.5
    // makes the cast round to the nearest level: sample 65535 gives 255.5 and so 255.
    static const auto table = [] {
        std::array<uint8_t, 65536> levels;
        for (size_t i = 0; i < levels.size(); ++i) {
            levels[i] = static_cast<uint8_t>(255 * EncodeROMM(static_cast<double>(i) / 65535) + 0.5);
        }
        return levels;
    }();
    return table.data();
}

// Each band has one of these. The alignment starts every table set on a 64-byte boundary, so
// threads with neighbouring sets do not write to the same 64 bytes.
struct alignas(64) Counts {
    uint32_t blue[256] = {}, green[256] = {}, red[256] = {}, largest[256] = {};

    // Samples lie in the order blue, green, red. Levels 10, 200 and 30 raise blue[10], green[200],
    // red[30] and largest[200], so each table sums to the number of pixels.
    void Add(const SampleLevels& levels, const uint16_t* pixel) {
        const int32_t b = levels(pixel[0]), g = levels(pixel[1]), r = levels(pixel[2]);
        ++blue[b];
        ++green[g];
        ++red[r];
        ++largest[std::max({b, g, r})];
    }
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "effects/tone/histogram.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

void CountStraight(const PixelBuffer& buffer, const Turn& turn, const MVRECT& band, SampleLevels levels,
                   Counts& counts) {
    // IsInside has let at most one column past the right edge, so one extra Add per row is enough.
    // In a buffer 101 wide, 62 columns from 40 on give 61 inside, and the last column is counted
    // once more.
    const int32_t inside = std::min(band.right, buffer.nWidth - turn.nLeft);
    const ptrdiff_t step = buffer.nChannel;
    for (int32_t row = band.top; row < band.bottom; ++row) {
        // A row below the buffer repeats its last row.
        const int32_t y = std::min(turn.nTop + row, turn.nLastRow);
        const uint16_t* pixels = buffer.At(turn.nLeft, y);
        for (int32_t i = 0; i < inside; ++i) counts.Add(levels, pixels + i * step);
        if (inside < band.right) counts.Add(levels, buffer.At(turn.nLastColumn, y));
    }
}

// The corners are the outermost pixels.
bool IsInside(const PixelBuffer& buffer, const Turn& turn, const MVRECT& rect) {
    // A straight rectangle has whole places, so above -1 means 0 or more; a turned one may start
    // less than two pixels before the edge. At the far end of 101 columns, place 101 passes and
    // 102 does not. NaN fails the comparisons and is refused.
    const double lowest = turn.bStraight ? -1 : -2;
    const auto isInside = [&](double place, int32_t size) {
        return size > 0 && place > lowest && place < size + 1.0;
    };
    // Relies on Count having returned for an empty rectangle, since the far corner would otherwise
    // be -1.
    for (const int32_t j : {0, rect.bottom - 1}) {
        for (const int32_t i : {0, rect.right - 1}) {
            if (!isInside(turn.X(i, j), buffer.nWidth) || !isInside(turn.Y(i, j), buffer.nHeight))
                return false;
        }
    }
    return true;
}

HRESULT Count(const PixelBuffer& buffer, const CropRegion& region, HistogramDist& dist) {
    const Turn turn(region.fAngle, region.nLeft, region.nTop, buffer.nWidth, buffer.nHeight);
    if (turn.bStraight) DbgLog("CropRotate Histogram : Angle Too Small");
    const MVRECT rect{0, 0, region.nWidth, region.nHeight};
    // Comes before the test of the corners, so an empty rectangle succeeds with zero counts even
    // if it lies outside the buffer.
    if (rect.IsEmpty()) return S_OK;
    if (!IsInside(buffer, turn, rect)) {
        DbgLog(turn.bStraight ? "Histogram Error : Out Of Bound\n"
                              : "CropRotate Histogram Error : Out Of Bound");
        return E_FAIL;
    }

    const SampleLevels levels(buffer, dist.bGammaEncode);
    const auto count = turn.bStraight ? CountStraight : INSTRUCTION_SETS(CountTurned)::Choose();
    std::vector<Counts> parts(RegionPartCount());
    // A band writes only to the table at its own index, so no lock is needed.
    CHECK_HR(ForEachBand(rect, static_cast<int32_t>(parts.size()), [&](const MVRECT& band, int32_t index) {
        count(buffer, turn, band, levels, parts[index]);
        return S_OK;
    }));
    // Adds to what the record holds, so Clear must have run before.
    for (const Counts& part : parts) {
        for (int32_t i = 0; i < 256; ++i) {
            dist.nRed[i] += part.red[i];
            dist.nGreen[i] += part.green[i];
            dist.nBlue[i] += part.blue[i];
            dist.nLuminance[i] += part.largest[i];
        }
    }
    return S_OK;
}

// Field by field: behind the last one, even in its padding, the record is the host's.
void Clear(HistogramDist& dist) {
    for (uint32_t* counts : {dist.nRed, dist.nGreen, dist.nBlue, dist.nLuminance})
        std::fill_n(counts, 256, 0);
    dist.nPeakRed = dist.nPeakGreen = dist.nPeakBlue = dist.nPeakLuminance = 0;
    std::ranges::fill(dist.nReserved, 0);
}

void FindPeaks(HistogramDist& dist) {
    // Writes the highest count and returns its level, the lowest one if several share that count.
    const auto peak = [](std::span<const uint32_t> counts, uint32_t& nPeak) {
        const auto highest = std::ranges::max_element(counts);
        nPeak = *highest;
        return static_cast<int32_t>(highest - counts.begin());
    };
    const int32_t red = peak(dist.nRed, dist.nPeakRed);
    const int32_t green = peak(dist.nGreen, dist.nPeakGreen);
    const int32_t blue = peak(dist.nBlue, dist.nPeakBlue);
    DbgLog("== MAX Histogram: R %d(%d), G %d(%d) B %d(%d), L %d(%d)", dist.nPeakRed, red, dist.nPeakGreen,
           green, dist.nPeakBlue, blue, dist.nPeakLuminance, 0);
}

}  // namespace

// The shift brings the buffer's depth down to 8 bits: a boundary of 65535 gives 16 - 8 = 8, and
// 255 gives 0. Rounding the logarithm makes 32768 count as 15 bits, a shift of 7; that sample then
// yields 256, which the call operator caps at 255. Depths under 8 bits are not shifted.
SampleLevels::SampleLevels(const PixelBuffer& buffer, bool bGammaEncode)
    : m_pGammaTable(bGammaEncode && buffer.eColorSpace == ROMMRGB_SPACE ? GammaTable() : nullptr),
      m_nShift(std::max(static_cast<int32_t>(std::log2(buffer.nChannelBoundary + 1.0) + 0.5) - 8, 0)) {}

HRESULT CHistogram::GetHistogram(const PixelBuffer& pixelBuffer, const CHistogramSetting& setting,
                                 bool bMerge) const {
    HistogramDist* const pHistogramDist = setting.pHistogramDist;
    CHECK_PTR(pixelBuffer.pBuffer);
    CHECK_PTR(pHistogramDist);
    HistogramDist& dist = *pHistogramDist;
    Clear(dist);
    // The pixels of the buffer, not of the rectangle: 101 x 97 gives 9797 even if only 62 x 48 are
    // counted.
    dist.nTotal = static_cast<uint32_t>(pixelBuffer.nWidth) * pixelBuffer.nHeight;
    if (dist.nLowerLimit > 255 || dist.nUpperLimit > 255 || !std::isfinite(setting.fAngle))
        return E_INVALIDARG;

    CHECK_HR(Count(pixelBuffer, setting, dist));
    // Counts of 5, 9 and 2 at one level all become 9, so a merged table can sum to more than the
    // pixels counted. FindPeaks must see the merged values.
    if (bMerge) {
        for (int32_t i = 0; i < 256; ++i) {
            dist.nRed[i] = dist.nGreen[i] = dist.nBlue[i] =
                std::max({dist.nRed[i], dist.nGreen[i], dist.nBlue[i]});
        }
    }
    FindPeaks(dist);
    return S_OK;
}

// ---- Tasks ----

namespace {

// Counts in the rendered region, which is one block, without the margins that later tasks read.
struct CGetHistogram final : EffectTask<CHistogram, CHistogramSetting> {
    CGetHistogram() : EffectTask(kInformationTask) {}

    HRESULT Process(const Call& call) const override {
        // The block's place is made relative to the input: a block at column 100 of an input that
        // starts at 90 begins at column 10 of call.in.
        const PixelBuffer region = call.in.Sub(RelativeTo(call.source.rectBlock, call.source.rectInput));
        // All histogram tasks run this class, and the task's ID alone decides about merging.
        return engine().GetHistogram(region, call.setting, call.setting.eTaskID == TASK_TONE_CURVE_HISTOGRAM);
    }
};

}  // namespace

TaskRows HistogramTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CGetHistogram>(TASK_HISTOGRAM, EFFECT_VERSION_3),
        MakeTaskRow<CGetHistogram>(TASK_LEVEL_HISTOGRAM, EFFECT_VERSION_3),
        MakeTaskRow<CGetHistogram>(TASK_LEVEL_RGB_HISTOGRAM, EFFECT_VERSION_3),
        MakeTaskRow<CGetHistogram>(TASK_TONE_CURVE_HISTOGRAM, EFFECT_VERSION_3),
        MakeTaskRow<CGetHistogram>(TASK_TONE_CURVE_RGB_HISTOGRAM, EFFECT_VERSION_3),
    };
    return kRows;
}

}  // namespace pixora
