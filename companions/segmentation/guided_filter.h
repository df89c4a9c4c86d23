#pragma once

#include <utility>
#include <vector>

#include "colour_planes.h"
#include "window_sums.h"

namespace pixora::segmentation {

// What a guided filter reads. A large radius makes do with some of the pixels, at equal distances.
class GuidedMask {
public:
    // Both outlive the object. The radius is at most 100, the softness at least 1.
    GuidedMask(const ColourPlanes& picture, ConstMaskPlane mask, int32_t nRadius, float fSoftness);
    HRESULT TakeSamples();

    // How far a sample of the mask is felt, in pixels.
    int32_t Reach() const { return (2 * m_nBlur + m_nFit + m_nMean + 1) * m_nStep; }

private:
    friend class GuidedFilter;

    const ColourPlanes& Colours() const { return m_nStep > 1 ? m_fewerColours : m_picture; }
    ConstMaskPlane Mask() const { return m_nStep > 1 ? m_fewerSamples.View() : m_mask; }

    const ColourPlanes& m_picture;
    const ConstMaskPlane m_mask;
    const float m_fSoftness;
    const int32_t m_nStep, m_nFirst;         // from sample to sample, and where they begin
    const int32_t m_nBlur, m_nFit, m_nMean;  // the radii of all windows, in samples
    ColourPlanes m_fewerColours;
    OwnedMask m_fewerSamples;
};

// Makes a mask follow the colours of a picture: in each window the mask is fitted by a · colour + b, and each
// pixel gets the mean of the fits around it. Near its outline the mask is only a guess, so pixels there
// hardly count, and far from it the mask stays as it is. The object is one worker's memory.
class GuidedFilter {
public:
    // Writes `rect` of the result into `output`, the same bytes for any cut.
    void Run(const GuidedMask& guided, const MVRECT& rect, MaskPlane output);

private:
    static constexpr size_t kTerms = 5;

    // How much a sample counts, and how much of it the hard mask decides alone.
    struct Trust {
        uint8_t weight;
        uint8_t hard;
    };

    void FindTrust(const GuidedMask& guided);
    void Fit(const GuidedMask& guided);
    void FindMeans(const GuidedMask& guided);
    int32_t* FitRow(size_t term, int32_t y);
    float* MeanRow(size_t term, int32_t y);
    const Trust* TrustAt(int32_t x, int32_t y) const {
        return &m_trust[static_cast<size_t>(m_trusted.Width()) * (y - m_trusted.top) + (x - m_trusted.left)];
    }

    // Each rectangle counts in samples, and lies within the next.
    MVRECT m_meant, m_fitted, m_trusted;
    std::vector<float> m_meanFits;  // for each row a of the three colours, b, and the share of the hard mask
    std::vector<int32_t> m_fits;    // the first four, in fixed point
    std::vector<Trust> m_trust;

    WindowSums<uint32_t, 1> m_blur;
    std::vector<uint16_t> m_blurred;
    WindowSums<double, 14> m_moments;
    std::vector<int32_t> m_weighed;
    WindowSums<double, kTerms> m_means;
    std::vector<float> m_row;
    std::vector<std::pair<int32_t, float>> m_columns;  // the sample left of each pixel, and the way from it
};

}  // namespace pixora::segmentation
