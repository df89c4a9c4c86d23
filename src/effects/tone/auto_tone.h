#pragma once

#include "pixel/pixel_buffer.h"
#include "pixora/results.h"
#include "tasks/task_table.h"

namespace pixora {

// Proposes the tone sliders for a picture. It counts the pixels once; each trial only predicts what a curve
// makes of that histogram.
class CAutoToneAdjuster final : public CBaseEffect {
public:
    // Fills all sliders but the brightness.
    HRESULT GetAutoTone(const PixelBuffer& pixelBufferIn, ToneSetting& result) const;

    // From the gamma-encoded counts of at least one pixel.
    HRESULT m_fnCalcAutoTone(const HistogramDist& hist, ColorSpace eColorSpace, ToneSetting& result) const;
};

TaskRows AutoToneTasks();

}  // namespace pixora
