/*
 * Connects the light engines to the task framework. Generate turns the linked light information
 * into curves, OverlapSize says how much margin a region needs, and Process writes the output.
 * CSetLight has a Prepare step in between that puts a gradient mask into the cache, and Process
 * relies on it. CSetLight6 keeps no mask and leaves the handling of the margin to its filter.
 */
#pragma once

#include "cache/cached_task_data.h"
#include "effects/light/light.h"
#include "tasks/effect_task.h"

namespace pixora {

// Draws its curves by what the light information has measured.
template <class Engine, class Data, class TaskData = BaseTaskData>
class LightTask : public EffectTask<Engine, CLightDetailSetting, Data, TaskData> {
    HRESULT Generate(const typename LightTask::GenerateCall& call, Data& data) const final {
        // The cast is unchecked and holds because LightRow names TASK_LIGHT_INFO as the linked
        // task. A row that links another task would make it read a foreign type.
        const auto* pLinkInputData = static_cast<const CLightInfoData*>(call.linked);
        CHECK_PTR(pLinkInputData);
        return this->engine().GenerateEffectData(call.setting, pLinkInputData->lightInfo, data);
    }
};

template <class Engine>
class CSetLight : public LightTask<Engine, CLightDetailData, CachedTaskData<LightingTaskCache>> {
public:
    using Cache = CKeyedDataCache<LightingTaskCache>;

protected:
    // Virtual so that a device can make the mask its own way while Prepare and the cache stay
    // shared. It needs the data of Generate, which carries the measured minimum.
    virtual HRESULT MakeMask(const typename CSetLight::PrepareCall& call, const MaskRadii& radii,
                             const PixelBuffer& gradientMask) const {
        return Engine::GetLumiGradientMask(call.in, radii, call.data->lightInfo.fMinGradient, gradientMask);
    }

private:
    // Uses the whole picture's size, not the region's, so that the mask shows no seams between
    // regions.
    MaskRadii Radii(const SourceInfo& source, const CLightDetailSetting& setting) const {
        return this->engine().GetMaskRadii(setting, source.picture.nWidth, source.picture.nHeight);
    }

    int32_t OverlapSize(const SourceInfo& source, const CLightDetailSetting& setting) const override {
        // The last radius is the largest, so its margin covers the two smaller blurs as well.
        const int32_t nNeighborSize = Radii(source, setting).back();
        DbgLog("CLightDetailControl GetNeighborSize fResizeRatio  = %f ", setting.fResizeRatio);
        DbgLog("CLightDetailControl GetNeighborSize nNeighborSize  = %d ", nNeighborSize);
        return nNeighborSize;
    }

    HRESULT Prepare(const typename CSetLight::PrepareCall& call) const override {
        // Passed as a callback, so that the cache can supply the entry in which the mask is made.
        const auto makeMask = [&](LightingTaskCache& entry) {
            return MakeMask(call, Radii(call.source, call.setting), entry.gradientMask);
        };
        return call.taskData.Prepare(this->services(), call.source, makeMask);
    }

    HRESULT Process(const typename CSetLight::Call& call) const override {
        // The mask is as large as the input with its margin, so all three are cut alike.
        const MVRECT wanted = call.source.OutputInInput();
        return this->engine().SetLighting(call.in.Sub(wanted), call.out.Sub(wanted),
                                          call.taskData.cached->gradientMask.Sub(wanted), *call.data);
    }
};

template <class Engine>
class CSetLight6 : public LightTask<Engine, CLightDetailData6> {
    int32_t OverlapSize(const SourceInfo& source, const CLightDetailSetting&) const override {
        return CLightDetailFilter::GetMargin(source.picture.nWidth, source.picture.nHeight);
    }

    HRESULT Process(const typename CSetLight6::Call& call) const override {
        return this->engine().SetLDFEffect(call.in, call.out, FilterPlace::Of(call.source), *call.data);
    }
};

// Ties each light task to the light information, the link that Generate depends on.
template <class Task>
constexpr TaskRow LightRow(int32_t version, TaskDevice device = TaskDevice::Cpu) {
    return MakeTaskRow<Task>(TASK_LIGHT, version, device, TASK_LIGHT_INFO);
}

}  // namespace pixora
