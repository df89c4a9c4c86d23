#include "effects/tone/histogram.h"

#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "pixel/angles.h"
#include "pixel/srgb_curve.h"
#include "runtime/check.h"
#include "runtime/each_row.h"
#include "tasks/effect_task.h"

namespace pixora {
namespace {

const uint8_t* GammaTable() {
    static const auto table = [] {
        std::array<uint8_t, 65536> levels;
        for (size_t i = 0; i < levels.size(); ++i) {
            levels[i] = static_cast<uint8_t>(255 * EncodeROMM(static_cast<double>(i) / 65535) + 0.5);
        }
        return levels;
    }();
    return table.data();
}

struct alignas(64) Counts {
    uint32_t blue[256] = {}, green[256] = {}, red[256] = {}, largest[256] = {};

    void Add(const SampleLevels& levels, const uint16_t* pixel) {
        const int32_t b = levels(pixel[0]), g = levels(pixel[1]), r = levels(pixel[2]);
        ++blue[b];
        ++green[g];
        ++red[r];
        ++largest[std::max({b, g, r})];
    }
};

// The rectangle that is counted, with the way from its columns and rows to the pixels of the buffer.
class CountedRegion {
public:
    CountedRegion(const PixelBuffer& buffer, const CropRegion& region) : m_buffer(buffer), m_region(region) {
        const double theta = TurnInRadians(region.fAngle);
        m_bTurned = theta != 0;
        if (m_bTurned) {
            m_dSin = std::sin(theta);
            m_dCos = std::cos(theta);
        } else {
            DbgLog("CropRotate Histogram : Angle Too Small");
        }
    }

    // The corners are the outermost pixels.
    HRESULT CheckInside() const {
        const double lowest = m_bTurned ? -2 : -1;
        const auto isInside = [&](double place, int32_t size) {
            return size > 0 && place > lowest && place < size + 1.0;
        };
        for (const int32_t row : {0, m_region.nHeight - 1}) {
            for (const int32_t column : {0, m_region.nWidth - 1}) {
                if (isInside(X(column, row), m_buffer.nWidth) && isInside(Y(column, row), m_buffer.nHeight)) {
                    continue;
                }
                DbgLog(m_bTurned ? "CropRotate Histogram Error : Out Of Bound"
                                 : "Histogram Error : Out Of Bound\n");
                return E_FAIL;
            }
        }
        return S_OK;
    }

    void CountRow(int32_t row, SampleLevels levels, Counts& counts) const {
        m_bTurned ? CountTurnedRow(row, levels, counts) : CountStraightRow(row, levels, counts);
    }

private:
    double X(int32_t column, int32_t row) const { return m_region.nLeft + column * m_dCos + row * m_dSin; }
    double Y(int32_t column, int32_t row) const { return m_region.nTop - column * m_dSin + row * m_dCos; }

    void CountStraightRow(int32_t row, SampleLevels levels, Counts& counts) const {
        const int32_t y = std::min(m_region.nTop + row, m_buffer.nHeight - 1);
        const int32_t inside = std::min(m_region.nWidth, m_buffer.nWidth - m_region.nLeft);
        const ptrdiff_t step = m_buffer.nChannel;
        const uint16_t* pixels = m_buffer.At(m_region.nLeft, y);
        for (int32_t i = 0; i < inside; ++i) counts.Add(levels, pixels + i * step);
        if (inside < m_region.nWidth) counts.Add(levels, m_buffer.At(m_buffer.nWidth - 1, y));
    }

    void CountTurnedRow(int32_t row, SampleLevels levels, Counts& counts) const {
        const int32_t lastX = m_buffer.nWidth - 1, lastY = m_buffer.nHeight - 1;
        for (int32_t column = 0; column < m_region.nWidth; ++column) {
            const double sx = std::max(X(column, row), 0.0), sy = std::max(Y(column, row), 0.0);
            const int32_t x = std::min(static_cast<int32_t>(sx), lastX);
            const int32_t y = std::min(static_cast<int32_t>(sy), lastY);
            const uint16_t* above = m_buffer.At(x, y);
            const uint16_t* below = y < lastY ? above + m_buffer.nStride : above;
            const int32_t next = x < lastX ? m_buffer.nChannel : 0;
            const double left = x + 1 - sx, right = sx - x, up = y + 1 - sy, down = sy - y;
            uint16_t pixel[3];
            for (int32_t c = 0; c < 3; ++c) {
                const double value = left * up * above[c] + right * up * above[c + next] +
                                     left * down * below[c] + right * down * below[c + next];
                pixel[c] = static_cast<uint16_t>(value + 0.5);
            }
            counts.Add(levels, pixel);
        }
    }

    const PixelBuffer& m_buffer;
    const CropRegion m_region;
    bool m_bTurned;
    double m_dSin = 0, m_dCos = 1;
};

HRESULT Count(const PixelBuffer& buffer, const CropRegion& region, HistogramDist& dist) {
    const CountedRegion counted(buffer, region);
    const MVRECT rect{0, 0, region.nWidth, region.nHeight};
    if (rect.IsEmpty()) return S_OK;
    if (FAILED(counted.CheckInside())) return E_FAIL;

    const SampleLevels levels(buffer, dist.bGammaEncode);
    std::vector<Counts> parts(RegionPartCount());
    CHECK_HR(ForEachBand(rect, static_cast<int32_t>(parts.size()), [&](const MVRECT& band, int32_t index) {
        for (int32_t row = band.top; row < band.bottom; ++row) counted.CountRow(row, levels, parts[index]);
        return S_OK;
    }));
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
    dist.nTotal = static_cast<uint32_t>(pixelBuffer.nWidth) * pixelBuffer.nHeight;
    if (dist.nLowerLimit > 255 || dist.nUpperLimit > 255 || !std::isfinite(setting.fAngle))
        return E_INVALIDARG;

    CHECK_HR(Count(pixelBuffer, setting, dist));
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
        const PixelBuffer region = call.in.Sub(RelativeTo(call.source.rectBlock, call.source.rectInput));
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
