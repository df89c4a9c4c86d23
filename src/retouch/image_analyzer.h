#pragma once

#include "effects/tone/histogram.h"
#include "retouch/exposure_warning.h"
#include "retouch/red_eye_detection.h"

namespace pixora {

// What looks at the host's own buffers for the engine object. None of it changes, so any threads may call.
struct CImageAnalyzer {
    CHistogram m_HistogramAnalyzer;
    COverUnderExposure m_OverUnderExposure;
    CRedEyeDetect m_RedEyeDetect;
};

}  // namespace pixora
