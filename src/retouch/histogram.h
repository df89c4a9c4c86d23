#pragma once

#include "tasks/setting.h"

namespace pixora {

// Counts the levels of a turned rectangle. All histogram tasks carry this setting.
struct CHistogramSetting final : Setting<CHistogramSetting, CBaseCropSetting, &TrTaskInfo::histogramSetting,
                                         66, TASK_HISTOGRAM, TASK_LEVEL_HISTOGRAM, TASK_LEVEL_RGB_HISTOGRAM,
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

}  // namespace pixora
