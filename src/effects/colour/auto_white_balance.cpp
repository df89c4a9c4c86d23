/*
 * Finds a white balance in two ways: detection estimates it from a whole picture, and the dropper
 * computes it from one RGB colour. Both are templates over the colour engine, so versions 3 and 4
 * share their code, and overloads or template arguments absorb the differences between the
 * engines' calls. The rows at the end tie each combination to its task and version.
 */
#include "effects/colour/auto_white_balance.h"

#include <cmath>

#include "effects/colour/white_balance.h"
#include "runtime/saturate.h"
#include "tasks/detection_task.h"
#include "tasks/no_setting_task.h"

namespace pixora {
namespace {

// Version 3 knows nothing of the light as shot.
HRESULT Estimate(const CColorTemperature& engine, const PixelBuffer& in, const WhiteBalanceValues&,
                 double& dTemperature, double& dTint) {
    return engine.GetAutoWhiteBalance(in, &dTemperature, &dTint);
}
HRESULT Estimate(const CColorTemperature4& engine, const PixelBuffer& in, const WhiteBalanceValues& shot,
                 double& dTemperature, double& dTint) {
    return engine.GetAutoWhiteBalance(in, shot.nWhitePointTemperature, shot.nWhitePointTint, &dTemperature,
                                      &dTint);
}

template <class Engine>
class AutoWhiteBalanceTask final : public CDetectTaskProcessor<Engine, WhiteBalanceSetting> {
    HRESULT Detect(const typename AutoWhiteBalanceTask::Call& call,
                   WhiteBalanceSetting& answer) const override {
        double dTemperature = 0, dTint = 0;
        // The answer is also an input: its white point as shot must be filled in before, because
        // the version 4 overload hands it to the engine.
        CHECK_HR(Estimate(this->engine(), call.in, answer, dTemperature, dTint));
        answer.nTemperature = SaturatingCast<int32_t>(dTemperature);
        answer.nTint = SaturatingCast<int32_t>(dTint);
        return S_OK;
    }
};
using CDetectAutoWB = AutoWhiteBalanceTask<CColorTemperature>;
using CDetectAutoWB4 = AutoWhiteBalanceTask<CColorTemperature4>;

// The values in kBoundary become trailing arguments of the engine call: 65535 for version 3, none
// for version 4. Process leaves the picture alone, as the result is fetched through
// GetDropColorTemperature.
template <class Engine, int32_t... kBoundary>
class DropperTask final : public EffectTask<Engine, CNoSettingTask>, public Dropper {
    HRESULT Process(const typename DropperTask::Call&) const override { return S_OK; }

    HRESULT GetDropColorTemperature(const uint16_t (&RGB)[3], WhiteBalanceValues& values) const override {
        // Converts without scaling: 65535 becomes 65535.0.
        const double dDropperRGB[] = {1.0 * RGB[0], 1.0 * RGB[1], 1.0 * RGB[2]};
        double dTemperature = 0, dTint = 0;
        const HRESULT hr = this->engine().GetDropperWhiteBalanceProPhotoRGB(
            dDropperRGB, values.nWhitePointTemperature, values.nWhitePointTint, &dTemperature, &dTint,
            kBoundary...);
        // Rounds to the nearest whole number, halves away from zero: 5499.6 gives 5500 and -2.5
        // gives -3. Both values are written before hr is returned, so a failed call replaces them
        // too.
        values.nTemperature = SaturatingCast<int32_t>(std::round(dTemperature));
        values.nTint = SaturatingCast<int32_t>(std::round(dTint));
        return hr;
    }
};
using CGetDropTemperature = DropperTask<CColorTemperature, 65535>;
using CGetDropTemperature4 = DropperTask<CColorTemperature4>;

}  // namespace

TaskRows AutoWhiteBalanceTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CDetectAutoWB>(TASK_DETECT_AUTO_WHITE_BALANCE, EFFECT_VERSION_3),
        MakeTaskRow<CDetectAutoWB4>(TASK_DETECT_AUTO_WHITE_BALANCE, EFFECT_VERSION_4),
        MakeTaskRow<CGetDropTemperature>(TASK_DROPPER_TEMPERATURE, EFFECT_VERSION_3),
        MakeTaskRow<CGetDropTemperature4>(TASK_DROPPER_TEMPERATURE, EFFECT_VERSION_4),
    };
    return kRows;
}

}  // namespace pixora
