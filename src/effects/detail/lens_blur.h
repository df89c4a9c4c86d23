#pragma once

#include <span>

#include "bridges/companion.h"
#include "pixora/companions/blur.h"
#include "tasks/mask_view.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

bool HasNoBlur(const LensBlurParams& params);

// A blur as lenses make it. Its type decides which of the parameters count.
template <class Self, class Base, TaskID kTask>
struct LensBlurSetting : Setting<Self, Base, &TrTaskInfo::lensBlurMaskSetting, kTask> {
    LensBlurParams params;

    static auto Bokeh(auto& r) { return std::tie(r.nStrength, r.mode, r.shape); }
    static auto Radial(auto& r) { return std::tie(r.fInfo0, r.fInfo1, r.fStrength, r.fBlurDirection); }
    static auto Type4(auto& r) { return std::tie(r.nValue, r.fValue); }

    static auto Parameters(auto& r) {
        return std::tuple_cat(std::tie(r.params.eBlurType, r.params.dAmount), Bokeh(r.params.settingBokeh),
                              Radial(r.params.settingCircular), Radial(r.params.settingZoom),
                              Type4(r.params.settingType4));
    }

    void ScaleBy(const Scale& scale) override {
        if (params.eBlurType != LENS_BLUR_CIRCULAR && params.eBlurType != LENS_BLUR_ZOOM) return;
        auto& radial = params.eBlurType == LENS_BLUR_ZOOM ? params.settingZoom : params.settingCircular;
        radial.fInfo0 /= scale.HostPixels();
        radial.fInfo1 /= scale.HostPixels();
    }

    bool IsNoEffect() const override { return HasNoBlur(params); }

    bool HasSameParameters(const Self& other) const {
        const LensBlurParams &a = params, &b = other.params;
        if (a.eBlurType != b.eBlurType) return false;
        switch (a.eBlurType) {
            case LENS_BLUR_MEAN:
                return a.dAmount == b.dAmount;
            case LENS_BLUR_BOKEH:
                return Bokeh(a.settingBokeh) == Bokeh(b.settingBokeh);
            case LENS_BLUR_CIRCULAR:
                return Radial(a.settingCircular) == Radial(b.settingCircular);
            case LENS_BLUR_ZOOM:
                return Radial(a.settingZoom) == Radial(b.settingZoom);
            case LENS_BLUR_TYPE4:
                return Type4(a.settingType4) == Type4(b.settingType4);
            default:
                return true;
        }
    }
};

// The blur inside one mask.
struct CMaskLensBlurSetting final
    : LensBlurSetting<CMaskLensBlurSetting, CBaseMaskSettingArray, TASK_LENS_BLUR_MASK> {
    std::optional<bool> HasInverseBrush() const override { return true; }
};

// Prepares the blur from the whole picture. The mean needs no preparation.
struct CMaskBlurInfoSetting final
    : LensBlurSetting<CMaskBlurInfoSetting, CBaseEffectSetting, TASK_BLUR_INFO> {
    bool IsNoEffect() const override { return params.eBlurType == LENS_BLUR_MEAN || HasNoBlur(params); }
    bool IsSeenByDetections() const override { return false; }
    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_NOTIMPL; }
};

// Blurs the blocks of one buffer, which keeps it: by the mean, or with the blur object of the companion
// modules, whose header tells what each type does.
class CLensBlurControl {
public:
    ~CLensBlurControl() { ReleaseBuffers(); }

    static int32_t GetNeighborSize(const SourceInfo& source, const LensBlurParams& params);

    // Before the blocks of each render, for all types but the mean. E_POINTER without the module.
    HRESULT GenerateBlur(const SourceInfo& source, const CMaskBlurInfoSetting& setting);

    // Blurs the input of a block into a buffer of its size; E_FAIL if this render has not generated its type.
    // Bokeh may get two more buffers, for the blurs of half and of a quarter of its radius.
    // All types but the mean weigh each pixel by the mask, so what it leaves out does not shine into the
    // blur; without a mask all weigh alike. Blocks may call side by side.
    HRESULT GetBlur(const SourceInfo& source, const PixelBuffer& pixelBufferIn, const LensBlurParams& params,
                    const MaskView* pMask, std::span<const OwnedPixelBuffer> blurs) const;

    // Lets the object release its memory, and gives it back.
    HRESULT ReleaseBuffers();

private:
    HRESULT GetOpticalBlur(const SourceInfo& source, const LensBlurParams& params,
                           std::span<const OwnedPixelBuffer> blurs) const;

    CompanionHandle<IBlur> m_pLensBlurStrategy;
    Revision m_nGenerated = 0;  // the serial of the render that the object is prepared for
    bool m_bChunk = false;
};

TaskRows LensBlurTasks();

}  // namespace pixora
