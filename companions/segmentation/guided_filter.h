#pragma once

#include "colour_planes.h"
#include "window_sums.h"

namespace pixora::segmentation {

// Makes a mask follow the colours of a picture: in each window the mask is fitted by a · colour + b, and each
// pixel gets the mean of the fits that hold it. The object is one worker's memory.
class GuidedFilter {
public:
    // Writes `rect` of the result into `output`, the same bytes for any cut. The radius is at most 100, the
    // softness at least 1.
    void Run(const ColourPlanes& picture, ConstMaskPlane mask, int32_t nRadius, float fSoftness,
             const MVRECT& rect, MaskPlane output);

private:
    void Fit(const ColourPlanes& picture, ConstMaskPlane mask, int32_t nRadius, float fSoftness);
    int32_t* FitRow(size_t term, int32_t y);

    WindowSums<uint32_t, 13> m_moments;
    WindowSums<double, 4> m_means;
    MVRECT m_fitted;
    std::vector<int32_t> m_fits;  // for each row of m_fitted, a of the three colours and b, in fixed point
};

}  // namespace pixora::segmentation
