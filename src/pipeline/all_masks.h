#pragma once

#include <array>
#include <memory>
#include <span>

#include "tasks/mask_maker.h"

namespace pixora {

// Who keeps the records of a kind.
enum class RecordHome {
    Buffer,
    BufferAndInformation,  // the information image gets them too, in one store for all buffers
    Picture,               // whichever buffer they are sent to; the store guards itself
};

// One kind of mask, or of another record that a host sends in the same way.
struct MaskKind {
    MaskType eType;
    RecordHome eHome = RecordHome::Buffer;
    std::array<TaskID, 2> tools = {};   // what an EffectInfo calls it
    bool bClearRecord = true;           // it has a BaseMaskClearInfo
    HRESULT hrNoBuffer = E_INVALIDARG;  // for a record to a buffer that is not registered
    RecordStore& (*store)(Kept&) = nullptr;
    MaskMaker& (*maker)(Kept&) = nullptr;  // kept by the buffer; null: no task can name the kind
};

std::span<const MaskKind> AllMaskKinds();

// Null for an unknown kind or tool.
const MaskKind* FindMaskKind(int32_t eType);
const MaskKind* FindMaskKindOfTool(int32_t eTaskID);

// A host may change the records of the picture while it renders. As long as the answer lives, renders see
// them as they are now.
std::shared_ptr<void> HoldRecordsOfPicture(Kept& picture);

}  // namespace pixora
