/*
 * Connects the exposure engines to the task system. Process hands the pictures, masks and prepared
 * effect data of a call to AdjustExposure, and the camera correction does the same without masks.
 */
#pragma once

#include "effects/tone/exposure.h"
#include "tasks/masked_task.h"

namespace pixora {

template <class Engine>
struct CSetExposureMask : MaskedEffectTask<Engine, CExposureSetting, typename Engine::Data> {
    using typename MaskedEffectTask<Engine, CExposureSetting, typename Engine::Data>::Call;

    HRESULT Process(const Call& call) const override {
        std::vector<double> masks;
        // Keeps the order of the setting, because AdjustExposure pairs amounts and masks by index
        // and refuses different counts.
        for (const MaskExposure& mask : call.setting.vecMaskSetting) masks.push_back(mask.dExposure);
        return this->engine().AdjustExposure(call.in, call.out, masks, call.taskData.masks, *call.data);
    }
};

struct CSetCameraCorrectExp : EffectTask<CMaskExposureAdjuster6, CCameraCorrectExpSetting, CExposureData> {
    HRESULT Process(const Call& call) const override {
        return engine().AdjustExposure(call.in, call.out, {}, {}, *call.data);
    }
};

}  // namespace pixora
