// What keeps the host's mask records and draws them. A kind of mask is one maker and one row in
// pipeline/all_masks.cpp.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "platform/pages.h"
#include "runtime/round.h"
#include "tasks/host_record.h"
#include "tasks/image_services.h"
#include "tasks/mask_mapping.h"
#include "tasks/mask_view.h"
#include "tasks/revision.h"

namespace pixora {

// The buffer that a record is meant for.
struct RecordTarget {
    float fScale = 1.0f;  // pixels of the host's coordinates for each pixel here
    int32_t nWidth = 0;
    int32_t nHeight = 0;

    float Scaled(float fValue) const { return fValue / fScale; }
    int32_t Rounded(int32_t nValue) const { return Round(Scaled(static_cast<float>(nValue))); }
};

// Keeps the records of one kind. They have passed CheckRecord; one that is refused here leaves nothing. A
// store overrides Add or Prepare.
class RecordStore {
public:
    virtual ~RecordStore() = default;

    virtual HRESULT Add(const BaseMaskInfo& record, const RecordTarget& target) {
        Prepare(record, target)();
        return S_OK;
    }

    // For kinds that go to several stores or to none: answers what adds the record, and cannot fail any more.
    virtual std::function<void()> Prepare(const BaseMaskInfo&, const RecordTarget&) { return {}; }

    virtual HRESULT AddEffectInfo(const EffectInfo&, const RecordTarget&) { return S_OK; }

    // The three ways in which a host clears.
    virtual HRESULT Clear(const BaseMaskClearInfo&) { return E_INVALIDARG; }
    virtual HRESULT ClearByParameter(const void* /*pParam*/) { return S_OK; }
    virtual void ClearAll() {}

    // The host's edits no longer name the mask.
    virtual void Forget(int32_t /*nMaskID*/) {}
};

// One mask of a setting. All its warp masks are drawn as one, with identifier 0.
struct MaskName {
    int32_t eType = 0;  // MaskType
    int32_t nMaskID = 0;
    std::vector<int32_t> vecWarpIDs = {};  // ascending, each once

    friend auto operator<=>(const MaskName&, const MaskName&) = default;
};

// In the order of the setting; none for a task that is not masked.
std::vector<MaskName> MasksOf(const CBaseTaskInfo& task);

// One mask as one block has it.
struct BlockMask {
    struct MakerState {
        virtual ~MakerState() = default;
    };

    BufferData mask;  // looks at `pages`
    platform::Pages pages;
    MaskCover cover;
    MVRECT rect;                        // the part of the picture that it shows
    MVRECT box;                         // the part of that with samples; all others are 0
    Revision revision = 0;              // of the mask as it is drawn here; 0: the samples are anything
    size_t nDabs = 0;                   // how many of the mask's dabs are in it
    std::unique_ptr<MakerState> state;  // whatever else its maker needs to draw on
};

// Each block has its own, so blocks draw side by side without a lock.
using MaskSlots = std::array<std::map<MaskName, BlockMask>, kMaxBlocks>;

// A second base for the class of the task that pastes healed spots: a colour-aware dab on one takes the
// healed colour. The task's revision tells when the spots have changed.
class PastesSpots {
public:
    // Red, green and blue in the working space. False: no spot lies there.
    virtual bool GetSpotPixel(int32_t x, int32_t y, std::array<uint16_t, 3>& RGB) const = 0;

protected:
    ~PastesSpots() = default;
};

// What the masks of a render depend on beside their records.
struct MaskRender {
    const SourceInfo& source;
    ImageServices& services;
    MaskMappings mappings = {};
    const PastesSpots* pSpots = nullptr;
    Revision spotsRevision = 0;
};

struct MaskCall {
    const SourceInfo& source;
    const MaskName& name;
    const PixelBuffer* pPicture;  // of the slot's `rect`; null where the task sees only a part of it
};

struct MaskFormat {
    const char* szName;  // for the log
    PixelFormat ePixelFormat;
    int32_t nMaximum;
};

// Knows the masks of one kind and draws them. Blocks call only what is const.
class MaskMaker {
public:
    virtual ~MaskMaker() = default;

    virtual MaskFormat Format() const = 0;

    // False: a render of these tasks that needs the mask is refused.
    virtual bool Knows(const MaskName& name, const TaskList& tasks) const = 0;

    // Changes with what would be drawn, also when the mask goes, and never comes back. 0: never sent.
    virtual Revision GetRevision(const MaskName& name) const = 0;

    // Between the front steps and the blocks: makes what is drawn from what was sent.
    virtual void Update(const MaskRender&) {}

    // Behind Update, unless the render only adds new dabs to the last picture.
    virtual void BeginFullRender() {}

    // The slot shows an earlier state of the mask, to which Draw can add the rest; with the picture under
    // the slot at hand, or without.
    virtual bool CanDrawOn(const MaskName&, const BlockMask&, bool /*bHasPicture*/) const { return false; }

    // The part of the slot's `rect` in which Draw may raise a sample above 0. The slot will hold it.
    virtual MVRECT Box(const MaskCall&, const BlockMask& slot) const { return slot.rect; }

    // Writes all samples of a slot of revision 0. To any other it adds, and may narrow rectChanged from the
    // whole mask. A failure leaves the slot as it was, or with revision 0.
    virtual HRESULT Draw(const MaskCall& call, BlockMask& slot, MVRECT& rectChanged) const = 0;
};

// Gives all samples one value.
HRESULT FillMask(const BufferData& mask, int32_t nValue);

}  // namespace pixora
