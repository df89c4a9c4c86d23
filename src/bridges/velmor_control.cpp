/*
 * Carries task settings to the Velmor main object. A row leads to CInternalStateProcessor, whose
 * Process calls the CVelmorControl method given as a template argument, and that method goes
 * through the adapter. The denoise and HDR rows both create the instance; a segment or property
 * that comes before it is dropped with S_OK.
 */
#include "bridges/velmor_control.h"

#include "bridges/velmor_adapter.h"
#include "tasks/effect_task.h"
#include "tasks/no_setting_task.h"

namespace pixora {
namespace {

// Drives the main object of the calling thread's adapter. Before there is one, there is nobody to tell.
class CVelmorControl final : public CBaseEffect {
public:
    HRESULT CreateVelmorInstance(const CNoSettingTask&) const {
        const auto pAdapter = g_VelmorLoaderPtr.Get();
        CHECK_PTR(pAdapter);
        return pAdapter->CreateVelmorInstance();
    }
    HRESULT SetNewSegment(const CNoSettingTask&) const {
        return Tell([](IVelmor& velmor) { return velmor.SetNewSegment(); });
    }
    HRESULT SetVelmorProperty(const CVelmorProertySetting& setting) const {
        return Tell([&](IVelmor& velmor) { return velmor.SetProperty(setting.nProperty); });
    }

private:
    template <class Call>
    static HRESULT Tell(Call call) {
        const auto pAdapter = g_VelmorLoaderPtr.Get();
        CHECK_PTR(pAdapter);
        // Lives for this one call. CreateIVelmor leaves it empty, with S_OK, until a main object
        // exists, so it has to be tested before use.
        CompanionHandle<IVelmor> pVelmor;
        CHECK_HR(pAdapter->CreateIVelmor(pVelmor));
        return pVelmor ? call(*pVelmor) : S_OK;
    }
};

// A failure is only logged: a task that needs the module fails by itself.
template <class Setting, HRESULT (CVelmorControl::*kOperation)(const Setting&) const>
struct CInternalStateProcessor final : EffectTask<CVelmorControl, Setting> {
    using Base = EffectTask<CVelmorControl, Setting>;

    CInternalStateProcessor() : Base(kFrontTask) {}

    HRESULT Process(const typename Base::Call& call) const override {
        // The operation is a template argument, so each alias below binds one method. Without
        // video mode it is not called, and the answer is S_OK all the same.
        if (call.source.render.bVideoMode) LOG_HR((this->engine().*kOperation)(call.setting));
        return S_OK;
    }
};

using CCreateInstProcessor = CInternalStateProcessor<CNoSettingTask, &CVelmorControl::CreateVelmorInstance>;
using CNewSegmentProcessor = CInternalStateProcessor<CNoSettingTask, &CVelmorControl::SetNewSegment>;
using CVelmortSettingProcessor =
    CInternalStateProcessor<CVelmorProertySetting, &CVelmorControl::SetVelmorProperty>;

}  // namespace

TaskRows VelmorTasks() {
    // Static, so the rows outlive the call for a result that refers to them.
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CCreateInstProcessor>(TASK_VELMOR_DENOISE, EFFECT_VERSION_5),
        MakeTaskRow<CCreateInstProcessor>(TASK_VELMOR_HDR, EFFECT_VERSION_5),
        MakeTaskRow<CNewSegmentProcessor>(TASK_VELMOR_NEW_SEGMENT, EFFECT_VERSION_5),
        MakeTaskRow<CVelmortSettingProcessor>(TASK_VELMOR_PROPERTY, EFFECT_VERSION_5),
    };
    return kRows;
}

}  // namespace pixora
