#pragma once

#include <algorithm>

#include "face/face_data_cache.h"
#include "tasks/effect_task.h"

namespace pixora {

// A task of the face run. It gets a setting of one face, with points that have passed its test, and the
// face's whole area as input and output.
template <class Engine, class Setting>
class FaceTask : public EffectTask<Engine, Setting> {
    using Base = EffectTask<Engine, Setting>;

public:
    // Points do not count: the host's list has none attached.
    bool IsSameSetting(const CBaseTaskInfo& a, const CBaseTaskInfo& b) const final {
        const auto isSame = [](const auto& one, const auto& other) {
            return one.first == other.first && one.second.HasSameAmount(other.second);
        };
        return std::ranges::equal(Base::Cast(a).mapEffectSetting, Base::Cast(b).mapEffectSetting, isSame);
    }

protected:
    using typename Base::Call;
    using Face = typename decltype(Setting::mapEffectSetting)::mapped_type;

    virtual HRESULT ProcessFace(const Call& call, const Face& face) const = 0;

    // As CFaceDataCache::GetCacheData.
    HRESULT GetMasks(const Face& face, const auto& shape, auto& pMasks, auto make) const {
        CFaceDataCache& cache = this->services().buffer.template Get<CFaceDataCache>();
        return cache.GetCacheData({Setting::kTaskID, face.nFaceID}, shape, pMasks, make);
    }

private:
    HRESULT Process(const Call& call) const final {
        if (call.setting.mapEffectSetting.size() != 1) return E_INVALIDARG;
        const Face& face = call.setting.mapEffectSetting.begin()->second;
        CHECK_PTR(face.pFaceFPts);
        return ProcessFace(call, face);
    }
};

}  // namespace pixora
