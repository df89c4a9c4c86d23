/*
 * Connects a white balance engine and its prepared data to the task system, with one template for
 * both engines. Pictures outside the working space get E_NOTIMPL before the engine is called, so
 * their pixels stay untouched.
 */
#pragma once

#include "effects/colour/white_balance.h"
#include "tasks/effect_task.h"

namespace pixora {

template <class Engine>
class WhiteBalanceTask : public EffectTask<Engine, CWhiteBalanceSetting, CWhiteBalanceData> {
    using Base = EffectTask<Engine, CWhiteBalanceSetting, CWhiteBalanceData>;

    HRESULT Process(const typename Base::Call& call) const override {
        if (call.in.eColorSpace != ROMMRGB_SPACE) return E_NOTIMPL;
        CHECK_HR(this->engine().TemperatureMatrixMultiplyProPhotoRGB(call.in, call.out, *call.data));
        return S_OK;
    }
};
using CSetWhiteBalance = WhiteBalanceTask<CColorTemperature>;
using CSetWhiteBalance4 = WhiteBalanceTask<CColorTemperature4>;

}  // namespace pixora
