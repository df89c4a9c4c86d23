// What a record from the host must keep before anything is done with it. A missing array answers E_POINTER,
// anything else that is wrong E_INVALIDARG. Behind these checks, code trusts its arguments.
#pragma once

#include "pixel/host_rows.h"
#include "pixora/masks.h"
#include "pixora/task_info.h"

namespace pixora {

// Only what the record's task reads. The numbers are checked once they stand in settings.
HRESULT CheckRecord(const TrTaskInfo& info);

// Pixels may be missing, as a picture can be set before it is loaded.
HRESULT CheckRecord(const BufferData& buffer);
HRESULT CheckRecord(const BufferDataChunk& buffer);

HRESULT CheckRecord(const BaseMaskInfo& info);
HRESULT CheckRecord(const EffectInfo& info);

HRESULT CheckRecord(const ChannelSetting& curve);
HRESULT CheckRecord(const GradientEffectSetting& setting);
HRESULT CheckRecord(const BrushEffectSetting& setting);

}  // namespace pixora
