#pragma once

#include <cmath>

#include "tasks/masked_setting.h"

namespace pixora {

struct MaskExposure {
    double dExposure = 0.0;  // -5..5 EV

    static auto Parameters(auto& r) { return std::tie(r.dExposure); }
};

// Exposure in EV of the whole picture and of each mask. The tone, exposure and camera correction tasks all
// feed it, each with its share.
struct CExposureSetting final
    : MaskedSetting<CExposureSetting, &TrTaskInfo::toneMaskSetting, 42, TASK_EXPOSURE_MASK, MaskExposure> {
    double dExposure = 0.0;
    double dCameraCorrectExposure = 0.0;

    void Read(const TrTaskInfo& info) {
        if (info.eTaskID == TASK_CAMERA_CORRECT) {
            dCameraCorrectExposure = info.cameraCorrectSetting.dExposure;
        } else {
            dExposure = info.toneSetting.dExposure;
            MaskedSetting::Read(info);
        }
    }

    HRESULT GetTrTaskInfo(TrTaskInfo& info) const override {
        info.toneSetting.dExposure = dExposure;
        info.toneMaskSetting.dExposure = dExposure;
        info.cameraCorrectSetting.dExposure = dCameraCorrectExposure;
        return MaskedSetting::GetTrTaskInfo(info);
    }

    // The newer task leaves what it does not set: an exposure of 0 or masks that are all at 0.
    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        const auto* update = SameTask(other);
        if (!update) return E_INVALIDARG;
        if (update->dExposure != 0.0) dExposure = update->dExposure;
        if (update->dCameraCorrectExposure != 0.0) dCameraCorrectExposure = update->dCameraCorrectExposure;
        if (std::any_of(update->vecMaskSetting.begin(), update->vecMaskSetting.end(),
                        [](const MaskExposure& mask) { return mask.dExposure != 0.0; })) {
            vecMaskSetting = update->vecMaskSetting;
            vecMaskType = update->vecMaskType;
            vecMaskID = update->vecMaskID;
        }
        return S_OK;
    }

    // The effect data holds nothing of the masks.
    bool IsEqualParam(const CBaseTaskInfo* other) const override {
        const auto* same = SameTask(other);
        return same && HasSameGlobalExposure(*same);
    }

    bool HasSameParameters(const CExposureSetting& other) const {
        return HasSameGlobalExposure(other) && MaskedSetting::HasSameParameters(other);
    }
    bool HasFiniteParameters() const {
        return std::isfinite(dExposure) && std::isfinite(dCameraCorrectExposure) &&
               MaskedSetting::HasFiniteParameters();
    }

private:
    bool HasSameGlobalExposure(const CExposureSetting& other) const {
        return dExposure == other.dExposure && dCameraCorrectExposure == other.dCameraCorrectExposure;
    }
};

// Exposure in EV that comes with the camera correction.
struct CCameraCorrectExpSetting final
    : Setting<CCameraCorrectExpSetting, CBaseEffectSetting, &TrTaskInfo::cameraCorrectSetting, 17,
              TASK_CAMERA_CORRECT_EXPOSURE> {
    double dExposure = 0.0;

    static auto Parameters(auto& r) { return std::tie(r.dExposure); }

    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_NOTIMPL; }
};

}  // namespace pixora
