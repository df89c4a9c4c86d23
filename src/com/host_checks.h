// What a record from the host must keep before anything is done with it. A missing array answers E_POINTER,
// anything else that is wrong E_INVALIDARG. Behind these checks, code trusts its arguments.
#pragma once

#include "pixel/host_rows.h"
#include "pixora/masks.h"
#include "pixora/results.h"
#include "pixora/task_info.h"
#include "runtime/check.h"

namespace pixora {

// Only what the record's task reads. The numbers are checked once they stand in settings.
HRESULT CheckRecord(const TrTaskInfo& info);

// Pixels may be missing, as a picture can be set before it is loaded.
HRESULT CheckRecord(const BufferData& buffer);
HRESULT CheckRecord(const BufferDataChunk& buffer);

constexpr bool IsBoundary(int32_t nChannelBoundary) {
    return nChannelBoundary >= 1 && nChannelBoundary <= 65535;
}

// For the methods that work on the host's own buffers: E_FAIL without pixels or with fewer than four
// channels.
template <class Buffer>
HRESULT CheckPicture(const Buffer* pBufferData) {
    CHECK_PTR(pBufferData);
    if (!HostRows(*pBufferData).HasSamples()) return E_FAIL;
    CHECK_HR(CheckRecord(*pBufferData));
    return PixelLayoutOf(pBufferData->ePixelFormat).nChannel == 4 ? S_OK : E_FAIL;
}

// The same for those that judge its samples by its boundary.
template <class Buffer>
HRESULT CheckSamples(const Buffer* pBufferData) {
    CHECK_HR(CheckPicture(pBufferData));
    return IsBoundary(pBufferData->nChannelBoundary) ? S_OK : E_INVALIDARG;
}

HRESULT CheckRecord(const BaseMaskInfo& info);
HRESULT CheckRecord(const EffectInfo& info);
HRESULT CheckRecord(const OriginalFeaturePointQuery& query);
HRESULT CheckRecord(const MeshTableInfo& table);

HRESULT CheckRecord(const ChannelSetting& curve);
HRESULT CheckRecord(const GradientEffectSetting& setting);
HRESULT CheckRecord(const BrushEffectSetting& setting);

}  // namespace pixora
