// The tasks of engines that need nothing but their setting and its masks. kAdjust is the engine's function.
#pragma once

#include "tasks/masked_strips.h"
#include "tasks/masked_task.h"

namespace pixora {

// For an engine that looks at one pixel at a time.
template <class Engine, class Setting, auto kAdjust>
class LocalEditTask : public MaskedEffectTask<Engine, Setting> {
    using typename MaskedEffectTask<Engine, Setting>::Call;

    HRESULT Process(const Call& call) const final {
        return (this->engine().*kAdjust)(call.in, call.out, call.taskData.masks, call.setting);
    }
};

// For one that blurs, and so works in place on a block with the margin that its GetNeighborSize asks for.
template <class Engine, class Setting, auto kAdjust>
class LocalBlurTask : public MaskedEffectTask<Engine, Setting> {
    using typename MaskedEffectTask<Engine, Setting>::Call;

    int32_t OverlapSize(const SourceInfo& source, const Setting& setting) const final {
        return Engine::GetNeighborSize(source.picture.nWidth, source.picture.nHeight, setting);
    }

    HRESULT Process(const Call& call) const final {
        if (call.in.pBuffer != call.out.pBuffer) return E_INVALIDARG;
        const HostRows& picture = call.source.picture;
        const BlockWithMargin block{call.in, call.source.OutputInInput(), picture.nWidth, picture.nHeight};
        return (this->engine().*kAdjust)(block, call.taskData.masks, call.setting);
    }
};

}  // namespace pixora
