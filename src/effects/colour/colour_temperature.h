// The colour of light: from temperature and tint, as photographers name it, to XYZ and back, and what makes a
// picture look as if it was taken in another light.
#pragma once

#include "pixel/rgb_context.h"
#include "pixora/result.h"
#include "tasks/effect.h"

namespace pixora {

struct CWhiteBalanceSetting;

// Matrices are nine doubles, row after row. The working space is linear with white D50.
inline constexpr double kROMMToXYZ[9] = {0.7976749, 0.1351917, 0.0313534, 0.2880402, 0.7118741,
                                         0.0000857, 0.0,       0.0,       0.8252100};
inline constexpr double kXYZToROMM[9] = {1.3459433, -0.2556075, -0.0511118, -0.5445989, 1.5081673,
                                         0.0205351, 0.0,        0.0,        1.2118128};

inline constexpr double kD50[3] = {0.9642, 1.0, 0.8249};

// XYZ to the responses of the eye's cones (CAT02), and back.
inline constexpr double kXYZToCones[9] = {0.7328, 0.4296, -0.1624, -0.7036, 1.6975,
                                          0.0061, 0.0030, 0.0136,  0.9834};
inline constexpr double kConesToXYZ[9] = {1.096123821, -0.278869000, 0.182745179,  0.454369042, 0.473533154,
                                          0.072097804, -0.009627609, -0.005698031, 1.015325640};

// A light that the sliders can ask for: 2000..50000 kelvin, with a tint of -300..300.
bool IsLightInRange(int32_t nTemperature, int32_t nTint);

// What the white-balance engines of all effect versions share. There are two pairs of conversions. The locus
// pair has the host's tint, -300..300 with positive toward green. The tint of the cross-point pair is 0 on
// the locus of glowing bodies and -1 where the neighbouring lines of equal temperature meet; it serves sRGB.
class CColorTemperatureBase : public CBaseEffect {
public:
    // E_INVALIDARG outside 1666.7..50000 kelvin. Y becomes 1.
    HRESULT m_fnCorColorTemptoXYZLocus(double dTemperature, double dTint, double* XYZ) const;
    // XYZ may have any scale. E_INVALIDARG for black. The result lies in 2000..50000 kelvin and -300..300.
    HRESULT m_fnXYZtoCorColorTempLocus(const double* XYZ, double* pdTemperature, double* pdTint) const;

    HRESULT m_fnCorColorTemptoXYZ(double dTemperature, double dTint, double* xyz) const;
    HRESULT m_fnXYZtoCorColorTemp(const double* xyz, double* pdTemperature, double* pdTint) const;

    // The matrix that turns colours seen in the source light into what they are in the target light, and by
    // how much it scales each cone response.
    HRESULT m_fnGetAdaptationMatrix(const double* XYZSource, const double* XYZTarget, double* TransformMatrix,
                                    double* dConeGain) const;

    // The matrix of a setting for linear colours of the working space, and for linear sRGB. E_INVALIDARG for
    // lights out of range.
    HRESULT m_fnGetRGBTransform(const CWhiteBalanceSetting& setting, double* dRGBTransform) const;
    HRESULT m_fnDumpTransform(const CWhiteBalanceSetting& setting, double* dRGBTransform) const;

    // The light in which an sRGB colour, 0..nChannelBoundary, would be grey; tint of the cross-point pair.
    HRESULT GetDropperWhiteBalance(const double* dDropperRGB, double* pdTemperature, double* pdTint,
                                   int32_t nChannelBoundary) const;

    HRESULT GetWhitePointValue(const double* dXYZ, double* pdTemperature, double* pdTint) const {
        return m_fnXYZtoCorColorTempLocus(dXYZ, pdTemperature, pdTint);
    }

    // dst_vector must not be src_vector.
    static HRESULT m_fnTransformVector(const double* transform_matrix, const double* src_vector,
                                       double* dst_vector);

protected:
    // m_fnGetRGBTransform, which also tells the gains.
    HRESULT GetTransform(const CWhiteBalanceSetting& setting, double* dRGBTransform, double* dConeGain) const;

private:
    // The factor for each cone response between two lights.
    virtual void GetConeGain(const double* source, const double* target, double* dConeGain) const = 0;

    const CSRGBColorContext m_RGBColorContext{GammaMode::SRGB};
};

}  // namespace pixora
