// The tone curve behind each slider. A setter draws the adjuster's table for one position of the slider, on
// the boundary and with the curve strategy that were chosen before. E_INVALIDARG for an amount out of range
// and E_NOTIMPL for a curve strategy that the slider has no shape for leave the table as it was.
#pragma once

#include <memory>

#include "effects/tone/amount_tables.h"
#include "strategies/adjuster.h"

namespace pixora {

// More of it makes the shadows darker.
class CBlackPointAdjuster final : public CBasicAdjuster {
public:
    CBlackPointAdjuster() : CBasicAdjuster(CARDINAL_STRATEGY) {}
    HRESULT SetBlackPoint(double dAmount);  // -100..100; cardinal, C1 spline
};

// More of it makes the lights brighter.
class CWhitePointAdjuster final : public CBasicAdjuster {
public:
    CWhitePointAdjuster() : CBasicAdjuster(C1SPLINE_STRATEGY) {}
    HRESULT SetWhitePoint(double dAmount);  // -100..100; C1 spline
};

class CBrightnessAdjuster final : public CBasicAdjuster {
public:
    CBrightnessAdjuster() : CBasicAdjuster(CARDINAL_STRATEGY) {}
    HRESULT SetBrightness(double dAmount);      // -100..100; Lagrange, cardinal, C1 spline
    HRESULT SetBrightnessMask(double dAmount);  // -300..300; C1 spline
};

class CContrastAdjuster final : public CBasicAdjuster {
public:
    CContrastAdjuster() : CBasicAdjuster(LAGRANGE_STRATEGY) {}
    HRESULT SetContrast(double dAmount);      // -100..100; Lagrange, C1 spline
    HRESULT SetContrastMask(double dAmount);  // -300..300; C1 spline
};

class CExposureAdjuster final : public CBasicAdjuster {
public:
    CExposureAdjuster() : CBasicAdjuster(CARDINAL_STRATEGY) {}
    HRESULT SetExposure(double dAmount);  // -5..5; all but the cubic spline
};

// What a stroke of the dodge and burn brush does to brightness.
class CDodgeBurnExposureAdjuster final : public CBasicAdjuster {
public:
    CDodgeBurnExposureAdjuster() : CBasicAdjuster(CARDINAL_STRATEGY) {}
    HRESULT SetExposure(double dAmount);  // -12..12; C1 spline
};

// What the same stroke does to the saturation of HSV.
class CDodgeBurnSaturationAdjuster final : public CBasicAdjuster {
public:
    CDodgeBurnSaturationAdjuster() : CBasicAdjuster(CARDINAL_STRATEGY) {}
    HRESULT SetSaturation(double dAmount);  // -12..12; C1 spline
};

// From effect version 8 on, some sliders follow tables that were measured. These adjusters need no curve
// strategy. E_OUTOFMEMORY leaves their table as it was.
class CFittedAdjuster : public CBasicAdjuster {
protected:
    CFittedAdjuster(AmountSlider slider, int32_t curveType) : CBasicAdjuster(curveType), m_eSlider(slider) {}

    HRESULT SetSteps(double dSteps);

private:
    HRESULT m_fnInitMappingTables();

    const AmountSlider m_eSlider;
    std::shared_ptr<const AmountTables> m_pTables;
};

class CBlackPointAdjuster8 final : public CFittedAdjuster {
public:
    CBlackPointAdjuster8() : CFittedAdjuster(AmountSlider::BlackPoint, CARDINAL_STRATEGY) {}
    HRESULT SetBlackPoint(double dAmount);  // -100..100
};

class CWhitePointAdjuster8 final : public CFittedAdjuster {
public:
    CWhitePointAdjuster8() : CFittedAdjuster(AmountSlider::WhitePoint, C1SPLINE_STRATEGY) {}
    HRESULT SetWhitePoint(double dAmount);  // -100..100
};

// For automatic tone; the exposure task has tables of its own.
class CExposureAdjuster8 final : public CFittedAdjuster {
public:
    CExposureAdjuster8() : CFittedAdjuster(AmountSlider::AutoExposure, CARDINAL_STRATEGY) {}
    HRESULT SetExposure(double dAmount);  // -5..5
};

}  // namespace pixora
