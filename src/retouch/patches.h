// The retouched places of a buffer. Before the blocks run, each spot and each object of the list becomes a
// patch; the blocks only paste them. A patch is kept with all that it was made from and found again by that,
// so a render makes only those whose pixels would differ.
#pragma once

#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "effects/detail/noise.h"
#include "masks/selection_mask.h"
#include "retouch/object.h"
#include "retouch/spot.h"
#include "tasks/kept.h"
#include "tasks/source_info.h"

namespace pixora {

struct Patch {
    struct Recipe {
        PatchRects rects;
        std::variant<CSpotRemoveSetting, ObjectRecord> edit;
        Revision selection = 0;
        std::optional<CNoiseSetting> noise = {};
        ProcessMode eNoiseMode = PROCESS_NORMAL;  // films have a denoiser of their own
        std::vector<Revision> earlier = {};       // of the patches that meet the two rectangles

        friend bool operator==(const Recipe&, const Recipe&) = default;
    };

    Recipe recipe;
    OwnedPixelBuffer pixels;  // in the working space, with their shape (patch_pixels.h)
    Revision revision = 0;

    const MVRECT& Rect() const { return recipe.rects.destination; }
};

using Patches = std::vector<std::shared_ptr<const Patch>>;

// The spots, or the objects, which lie above them. Each patch is made on the picture as all below left it.
class PatchLayer {
public:
    // What the front step of the running render has named, in its order.
    const Patches& Named() const { return m_named; }

    // Stays as long as the same patches are named.
    Revision GetRevision() const { return m_revision; }

    // Into a working-space buffer that shows `rect` of the picture.
    HRESULT Paste(const MVRECT& rect, const PixelBuffer& buffer) const;

private:
    friend class PatchStore;

    void Name(Patches patches, bool bHostList);

    Patches m_kept;
    Patches m_named;
    Revision m_revision = 0;
    std::vector<Revision> m_ofHost;  // what the host's list named last, and the revision of that
    Revision m_hostRevision = 0;
};

class PatchStore final : public RenderWatcher {
public:
    explicit PatchStore(Kept& kept) : m_selections(kept.Get<CSelectionData>()) {}

    // The front steps. The picture is denoised as `pNoise` says, which may be null. The first failure is the
    // answer, and E_FAIL that of a cancel; the patches that are finished by then stay.
    HRESULT GenerateSpots(const CSpotGenerateSetting& setting, const SourceInfo& source,
                          const CNoiseSetting* pNoise);
    HRESULT GenerateObjects(const CObjectGenerateSetting& setting, const SourceInfo& source,
                            const CNoiseSetting* pNoise);

    const PatchLayer& Spots() const { return m_spots; }
    const PatchLayer& Objects() const { return m_objects; }

    void BeginRender(const SourceInfo& source) override;

private:
    HRESULT Generate(std::vector<Patch::Recipe> recipes, const SourceInfo& source,
                     const CNoiseSetting* pNoise, PatchLayer& layer);
    struct Making;
    HRESULT MakeAll(std::vector<Making>& patches, const SourceInfo& source, PatchLayer& layer);
    HRESULT Make(const HostRows& picture, const Patches& earlier, Patch& patch);
    HRESULT Read(const HostRows& picture, const MVRECT& rect, bool bDenoised, OwnedPixelBuffer& pixels) const;

    const CSelectionData& m_selections;
    PatchLayer m_spots;
    PatchLayer m_objects;
    CMvNoiseRemove m_denoiser;  // the buffer's own is prepared for the blocks
    CMvObjectClone m_objectClone;
};

TaskRows PatchTasks();

}  // namespace pixora
