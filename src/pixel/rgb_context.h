#pragma once

#include <cstdint>

#include "pixora/result.h"

namespace pixora {

enum class GammaMode {
    SRGB,  // a curve that only CSRGBColorContext has; elsewhere values are linear
    Linear,
    Power,  // exponent 563/256
};

// One RGB colour space, given by its primaries, its white point and its transfer curve, and the way of single
// colours between it and XYZ, luminance, YUV, HSL, HSV and L*a*b*. Colours are three doubles in the order of
// their names; E_POINTER for a null pointer. Effects use neither HSL nor HSV from here, but the integer
// HSV of hsv.h.
class CRGBColorContext {
public:
    CRGBColorContext(double xr, double yr, double xg, double yg, double xb, double yb, double xw, double yw,
                     GammaMode eGammaMode);
    virtual ~CRGBColorContext() = default;

    virtual HRESULT LinearToGamma(const double* linearRGB, double* gammaRGB) const;
    virtual HRESULT m_fnLinearToGammaPower(const double* linearRGB, double* gammaRGB) const;
    virtual HRESULT GammaToLinear(const double* gammaRGB, double* linearRGB) const;
    virtual HRESULT m_fnGammaToLinearPower(const double* gammaRGB, double* linearRGB) const;

    HRESULT RGBToXYZ(const double* RGB, double* XYZ) const;
    HRESULT GetLuminance(const double* RGB, double* pdLuminance) const;  // of linear values

    // Nine doubles, row after row.
    HRESULT GetRGBToXYZMatrix(double* Matrix) const;
    HRESULT GetXYZToRGBMatrix(double* Matrix) const;

    // `dOffset` is the U and V of grey, half of full intensity.
    HRESULT RGBToYUV(const double* RGB, double* YUV, double dOffset) const;
    HRESULT YUVToRGB(const double* YUV, double* RGB, double dOffset) const;

    // Hue in degrees, the others 0..1. `dScale` is the RGB value of full intensity. Grey has hue -1 in HSL
    // and 0 in HSV.
    HRESULT RGBToHSL(const double* RGB, double* HSL, double dScale) const;
    HRESULT HSLToRGB(const double* HSL, double* RGB, double dScale) const;
    HRESULT RGBToHSV(const double* RGB, double* HSV, double dScale) const;
    HRESULT HSVToRGB(const double* HSV, double* RGB, double dScale) const;

    // Always sRGB with white D65, whatever the context.
    HRESULT RGBToLAB(const double* RGB, double* LAB, double dScale) const;
    HRESULT LABToRGB(const double* LAB, double* RGB, double dScale) const;

    // HSL in integers: hue 0..65531 for the circle, the others 0..65532.
    void RGBToHSLSaturation(uint8_t R, uint8_t G, uint8_t B, int32_t& H, int32_t& S, int32_t& L) const;
    void HSLSaturationToRGB(int32_t H, int32_t S, int32_t L, uint8_t& R, uint8_t& G, uint8_t& B) const;

protected:
    GammaMode m_eGammaMode;

private:
    double m_dRGBToXYZ[9];
    double m_dXYZToRGB[9];
};

class CSRGBColorContext final : public CRGBColorContext {
public:
    explicit CSRGBColorContext(GammaMode eGammaMode);
    HRESULT LinearToGamma(const double* linearRGB, double* gammaRGB) const override;
    HRESULT GammaToLinear(const double* gammaRGB, double* linearRGB) const override;
};

}  // namespace pixora
