#pragma once

#include <algorithm>
#include <cstdint>

#include "pixel/pixel_buffer.h"
#include "pixora/results.h"
#include "tasks/effect.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Counts the levels of a turned rectangle. All histogram tasks carry this setting.
struct CHistogramSetting final : Setting<CHistogramSetting, CBaseCropSetting, &TrTaskInfo::histogramSetting,
                                         TASK_HISTOGRAM, TASK_LEVEL_HISTOGRAM, TASK_LEVEL_RGB_HISTOGRAM,
                                         TASK_TONE_CURVE_HISTOGRAM, TASK_TONE_CURVE_RGB_HISTOGRAM> {
    HistogramDist* pHistogramDist = nullptr;  // the host's

    static auto Parameters(auto& r) { return std::tuple_cat(std::tie(r.pHistogramDist), Region(r)); }

    void ReadRecord(const HistogramSetting& record) {
        pHistogramDist = record.pHistogramDist;
        static_cast<CropRegion&>(*this) = record.region;
    }
    void WriteRecord(HistogramSetting& record) const {
        record.pHistogramDist = pHistogramDist;
        record.region = *this;
    }
};

// The level from 0 to 255 under which a sample of a buffer is counted. It never falls with the sample.
class SampleLevels {
public:
    // Only the linear working space is gamma-encoded.
    SampleLevels(const PixelBuffer& buffer, bool bGammaEncode);

    int32_t operator()(uint16_t sample) const {
        return m_pGammaTable ? m_pGammaTable[sample] : std::min(sample >> m_nShift, 255);
    }

private:
    const uint8_t* m_pGammaTable;
    int32_t m_nShift;
};

class CHistogram final : public CBaseEffect {
public:
    // Counts the setting's rectangle into its record. The rectangle may reach one pixel past the right and
    // the lower edge, a turned one less than two past any edge; the border repeats there. E_FAIL, with all
    // counts 0, where it reaches further. With bMerge, red, green and blue each get the largest of their
    // three counts.
    HRESULT GetHistogram(const PixelBuffer& pixelBuffer, const CHistogramSetting& setting,
                         bool bMerge = false) const;
};

TaskRows HistogramTasks();

}  // namespace pixora
