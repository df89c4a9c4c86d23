// The tone curves behind fill light and recovery. A setter draws the adjuster's table for an amount from -100
// to 100, on the boundary and with the curve strategy that were chosen before. A refusal leaves the table as
// it was: E_INVALIDARG for an amount out of range or a picture that gives no curve, E_POINTER without a
// distribution, E_NOTIMPL for a curve strategy that the slider has no shape for.
#pragma once

#include <cstdint>
#include <span>

#include "effects/light/light_info.h"
#include "strategies/adjuster.h"

namespace pixora {

using Valleys = std::span<const LightInfoValley>;

// Versions 3 to 7. The cardinal spline gives one shape to all pictures. A distribution holds the running
// counts of nBins bins; nStart and nEnd are the darkest and the brightest sample of the picture.
class CFillLightAdjuster final : public CBasicAdjuster {
public:
    CFillLightAdjuster() : CBasicAdjuster(CARDINAL_STRATEGY) {}

    // A power curve, twice as strong if a quarter of the picture lies in the lowest tenth of its tones.
    HRESULT SetFillLight(double dAmount, int32_t nLevel25, int32_t nLevelMax);
    HRESULT SetFillLightFromHistogram(double dAmount, int32_t nStart, int32_t nEnd,
                                      const uint32_t* pnDistribution, int32_t nBins, Valleys vecValleys);

private:
    HRESULT m_fnSetFillLightCardinal(double dAmount);
};

class CRecoveryAdjuster final : public CBasicAdjuster {
public:
    CRecoveryAdjuster() : CBasicAdjuster(CARDINAL_STRATEGY) {}

    HRESULT SetRecovery(double dAmount);
    HRESULT SetRecoveryFromHistogram(double dAmount, int32_t nStart, int32_t nEnd,
                                     const uint32_t* pnDistribution, int32_t nBins, Valleys vecValleys);

private:
    HRESULT m_fnSetRecoveryCardinal(double dAmount);
    HRESULT m_fnSetRecoveryC1Spline(double dAmount);
};

// Version 8 and automatic tone, with the C1 spline only. Fill light bends the tones below the picture's
// reference level and recovery those above it; the other side is a straight line. The bins are gamma-encoded.
class CFillLightAdjuster8 final : public CBasicAdjuster {
public:
    CFillLightAdjuster8() : CBasicAdjuster(CARDINAL_STRATEGY) {}
    HRESULT SetFillLight(double dAmount, const uint32_t* pnDistribution, int32_t nBins, Valleys vecValleys);
};

class CRecoveryAdjuster8 final : public CBasicAdjuster {
public:
    CRecoveryAdjuster8() : CBasicAdjuster(CARDINAL_STRATEGY) {}
    HRESULT SetRecovery(double dAmount, const uint32_t* pnDistribution, int32_t nBins, Valleys vecValleys);
};

// The first bin whose running count exceeds the share of all pixels; else the last one.
int32_t FindPercentileBin(std::span<const uint32_t> distribution, double share);

// The bin that parts shadows from lights: the median, or the gap between two hills that lies next to it.
int32_t FindSplitBin(std::span<const uint32_t> distribution, Valleys valleys);

// The same on a linear scale, from 10 to 255.
int32_t FindReferenceLevel(std::span<const uint32_t> distribution, Valleys valleys);

}  // namespace pixora
