#pragma once

#include "pixel/pixel_buffer.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Where to look for a red pupil.
struct CRedEyeDetectionSetting final : Setting<CRedEyeDetectionSetting, CBaseCropSetting,
                                               &TrTaskInfo::redEyeDetectionSetting, TASK_DETECT_RED_EYE> {
    static auto Parameters(auto& r) { return Region(r); }
};

// Darkens a red pupil: an ellipse with a soft rim.
struct CRedEyeRecoverySetting final
    : RecordSetting<CRedEyeRecoverySetting, CSimpleEffectSetting, &TrTaskInfo::redEyeRecoverySetting,
                    TASK_RED_EYE_RECOVERY> {
    static auto Parameters(auto& r) {
        return std::tie(r.nCx, r.nCy, r.nMajor, r.nMinor, r.fAngle, r.dWorkValue1, r.dWorkValue2, r.nOutMajor,
                        r.nOutMinor, r.nDarkenLevel, r.dAveLumi, r.nDetectionLevel);
    }

    void ScaleBy(const Scale& scale) override {
        scale.Places(nCx, nCy, nMajor, nMinor, nOutMajor, nOutMinor);
    }
};

// With the weights of sRGB, in whatever space the values are.
class EyeLuminance {
public:
    EyeLuminance();
    double operator()(double red, double green, double blue) const {
        return m_dWeights[0] * red + m_dWeights[1] * green + m_dWeights[2] * blue;
    }

private:
    double m_dWeights[3];
};

// Makes a pupil dark grey, lets its colour come back towards the edge, and dims the rim a little.
class CRedEyeRecover final : public CBaseEffect {
public:
    // The buffers, which may be the same, show the picture from (nLeft, nTop) on. E_INVALIDARG for a darken
    // level out of range and for a core that is negative or larger than the rim.
    HRESULT RedeyeRecovery(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                           const CRedEyeRecoverySetting& eye, int32_t nLeft = 0, int32_t nTop = 0) const;

private:
    const EyeLuminance m_luminance;
};

TaskRows RedEyeTasks();

}  // namespace pixora
