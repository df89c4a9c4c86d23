/*
 * Makes, keeps and pastes the patches of spots and objects. BeginRender empties both lists of
 * named patches, the generating tasks then fill them, and the applying tasks paste what is named
 * into each buffer they are given. Spots have to be generated before objects, which are made on
 * top of them. A recipe holds the revisions of the patches below it, so a change there also makes
 * the patches above it anew. Patches that were finished before a failure or a cancel stay in
 * m_kept, though the layer then names nothing.
 */
#include "retouch/patches.h"

#include <algorithm>

#include "pixel/places.h"
#include "runtime/each_row.h"
#include "runtime/rect.h"
#include "tasks/effect_task.h"
#include "tasks/no_setting_task.h"
#include "tasks/task_manager.h"

namespace pixora {
namespace {

// Into a buffer that shows `rect`. Its alpha stays.
void PastePatches(const Patches& patches, const MVRECT& rect, const PixelBuffer& buffer) {
    // List order decides where patches overlap: a later one overwrites an earlier one.
    for (const auto& patch : patches) {
        const MVRECT part = Intersection(patch->Rect(), rect);
        for (int32_t y = part.top; y < part.bottom; ++y) {
            // Both pointers start at the same place of the picture. If the patch begins at column
            // 110 and the buffer shows the picture from column 100, reading starts at column 0 of
            // the patch and writing at column 10 of the buffer.
            const uint16_t* from = patch->pixels.At(part.left - patch->Rect().left, y - patch->Rect().top);
            uint16_t* to = buffer.At(part.left - rect.left, y - rect.top);
            for (int32_t x = part.left; x < part.right; ++x, from += 4, to += 4) {
                if (from[kShapeSample]) std::copy_n(from, 3, to);
            }
        }
    }
}

// While a spot is healed it takes about 140 bytes a pixel. A large one keeps all workers busy anyway.
constexpr int64_t kMostPixelsAtOnce = 1'000'000;

int64_t PixelsOf(const MVRECT& rect) {
    // One side is widened first, so the product is computed in 64 bits.
    return int64_t{rect.Width()} * rect.Height();
}

std::vector<Revision> RevisionsOf(const Patches& patches) {
    std::vector<Revision> revisions(patches.size());
    std::ranges::transform(patches, revisions.begin(), &Patch::revision);
    return revisions;
}

}  // namespace

// ---- A layer ----

HRESULT PatchLayer::Paste(const MVRECT& rect, const PixelBuffer& buffer) const {
    CHECK_PTR(buffer.pBuffer);
    // Moved to its own origin, `rect` has to be exactly the buffer's rectangle; a buffer of
    // another size is refused.
    if (RelativeTo(rect, rect) != buffer.Rect()) return E_INVALIDARG;
    return ForEachBand(rect, RegionPartCount(), [&](const MVRECT& band, int32_t) {
        // Each band goes through the whole list in order, so overlapping patches come out the same
        // however `rect` is divided.
        PastePatches(m_named, band, buffer.Sub(RelativeTo(band, rect)));
        return S_OK;
    });
}

// Only the host's list tells what is kept, and its revision outlasts the detections in between.
void PatchLayer::Name(Patches patches, bool bHostList) {
    // Taken before `patches` is moved from. The revisions are compared in list order, so the same
    // patches in another order count as a change.
    std::vector<Revision> revisions = RevisionsOf(patches);
    const Revision revision = revisions == m_ofHost ? m_hostRevision : NewRevision();
    if (bHostList) {
        // Patches that the new list leaves out lose their place here.
        m_kept = patches;
        m_ofHost = std::move(revisions);
        m_hostRevision = revision;
    }
    m_named = std::move(patches);
    m_revision = revision;
}

// ---- The store ----

struct PatchStore::Making {
    // The same object already stands in the list that Generate builds, so filling it here
    // completes that list too.
    std::shared_ptr<Patch> patch;
    Patches earlier;
    size_t nPlace;  // in the list
    // Tells the finished patches from the others when a batch fails halfway.
    bool bDone = false;
};

void PatchStore::BeginRender(const SourceInfo& source) {
    const RenderContext& render = source.render;
    // Without a generating task in the host's list nothing would name the layer again, so the
    // empty list counts as the host's and frees the kept patches. Otherwise only the names go, and
    // Generate can still find the kept patches.
    m_spots.Name({}, render.bHostList && !HasTaskId(*render.pTasks, TASK_GENERATE_SPOT));
    m_objects.Name({}, render.bHostList && !HasTaskId(*render.pTasks, TASK_GENERATE_OBJECT));
}

HRESULT PatchStore::GenerateSpots(const CSpotGenerateSetting& setting, const SourceInfo& source,
                                  const CNoiseSetting* pNoise) {
    std::vector<Patch::Recipe> recipes;
    for (const CSpotRemoveSetting& spot : setting.vecSpotSetting) {
        PatchRects rects;
        // A spot whose rectangles can't be found ends the call before any patch is made.
        CHECK_HR(GetSpotSrcDstROI(spot, source.picture.Rect(), rects));
        recipes.push_back({rects, spot});
    }
    return Generate(std::move(recipes), source, pNoise, m_spots);
}

HRESULT PatchStore::GenerateObjects(const CObjectGenerateSetting& setting, const SourceInfo& source,
                                    const CNoiseSetting* pNoise) {
    std::vector<Patch::Recipe> recipes;
    for (const TrObjectInfo& object : setting.vecMaskSetting) {
        ObjectRecord record;
        CHECK_HR(GetObjectROI(object, source.picture.Rect(), record));
        // The revision of the selection goes into the recipe, so a selection sent anew under the
        // same mask ID leads to a new patch.
        const CSelectionData::Sent* const pSelection = m_selections.FindSent(record.nMaskID);
        if (!pSelection) return E_INVALIDARG;
        recipes.push_back({record.Rects(), record, pSelection->revision});
    }
    return Generate(std::move(recipes), source, pNoise, m_objects);
}

HRESULT PatchStore::Generate(std::vector<Patch::Recipe> recipes, const SourceInfo& source,
                             const CNoiseSetting* pNoise, PatchLayer& layer) {
    // Patches that the host no longer names go before the new ones are made: a drag whose renders are all
    // cancelled would pile them up.
    if (source.render.bHostList) {
        // Only the rectangles are compared. A kept patch with other settings at the same place
        // survives this step; MakeAll decides about it.
        std::erase_if(layer.m_kept, [&](const auto& patch) {
            return std::ranges::count(recipes, patch->recipe.rects, &Patch::Recipe::rects) == 0;
        });
    }
    if (source.render.bFaces) pNoise = nullptr;  // the face run pastes them in front of the noise removal
    const bool bSpot = &layer == &m_spots;
    // An object may take its content from healed skin, so the spots that meet it count as earlier
    // patches. Spots know nothing of objects.
    const Patches spotsBelow = bSpot ? Patches() : m_spots.Named();
    Patches named;
    std::vector<Making> waiting;
    int64_t nWaitingPixels = 0;
    for (Patch::Recipe& recipe : recipes) {
        if (source.render.IsCancelled()) return E_FAIL;
        const auto meets = [&](const auto& patch) {
            return Meet(patch->Rect(), recipe.rects.source) || Meet(patch->Rect(), recipe.rects.destination);
        };
        const int64_t nPixels = PixelsOf(recipe.rects.destination);
        // The waiting patches are finished first if this one would read from them, since it needs
        // their pixels and their final revisions. The size limit does the same: with 600,000
        // pixels waiting, a spot of 500,000 starts a new batch. An object is always made before
        // the next one is looked at.
        if (!bSpot || nWaitingPixels + nPixels > kMostPixelsAtOnce ||
            std::ranges::any_of(waiting, meets, &Making::patch)) {
            CHECK_HR(MakeAll(waiting, source, layer));
            nWaitingPixels = 0;
        }
        Patches earlier;
        for (const Patches* patches : {&spotsBelow, &std::as_const(named)}) {
            std::ranges::copy_if(*patches, std::back_inserter(earlier), meets);
        }
        // MakeAll gives a patch its revision, so this must come after the batch above is finished.
        recipe.earlier = RevisionsOf(earlier);
        // A noise setting without effect leaves the recipe as if there were none, and the same
        // patch is found again.
        if (pNoise && !pNoise->IsNoEffect()) {
            recipe.noise = *pNoise;
            recipe.eNoiseMode = pNoise->eProcessMode;
        }

        // The whole recipe has to match. A hit brings its old revision along, which lets Name
        // recognise an unchanged list.
        const auto kept = std::ranges::find(layer.m_kept, recipe, &Patch::recipe);
        if (kept != layer.m_kept.end()) {
            DbgLog(bSpot ? "[CSpotGenerator] spot cache hit!: (%zu)"
                         : "[CObjectGenerator] object cache hit!: (%zu)",
                   named.size());
            named.push_back(*kept);
            continue;
        }
        const auto patch = std::make_shared<Patch>();
        patch->recipe = std::move(recipe);
        // The size is read before the patch is added below, so it is the patch's own index.
        waiting.push_back({patch, std::move(earlier), named.size()});
        nWaitingPixels += nPixels;
        named.push_back(patch);
    }
    CHECK_HR(MakeAll(waiting, source, layer));
    // Reached only if all patches are finished. After a failure the layer keeps the empty list of
    // BeginRender.
    layer.Name(std::move(named), source.render.bHostList);
    return S_OK;
}

// Spots are made side by side, objects one by one. The companions are asked for on this thread: a worker
// would load their module once more.
HRESULT PatchStore::MakeAll(std::vector<Making>& patches, const SourceInfo& source, PatchLayer& layer) {
    if (patches.empty()) return S_OK;
    const bool bSpot = &layer == &m_spots;
    // One Generate call gives all its recipes the same noise setting, so the first speaks for the
    // batch.
    const std::optional<CNoiseSetting>& noise = patches[0].patch->recipe.noise;
    if (noise) CHECK_HR(m_denoiser.PreProcessNoiseInfo(source.picture, source.picture.Rect(), *noise));
    const auto make = [&](int32_t index) -> HRESULT {
        if (source.render.IsCancelled()) return E_FAIL;
        Making& making = patches[index];
        CHECK_HR(Make(source.picture, making.earlier, *making.patch));
        making.bDone = true;
        return S_OK;
    };
    // A batch of objects never holds more than one, because Generate empties it before each
    // object.
    HRESULT hr = bSpot ? RunParts(static_cast<int32_t>(patches.size()), make) : make(0);
    if (noise) {
        // Released even if a patch has failed. An error from here is returned only if the patches
        // themselves gave none.
        const HRESULT hrReleased = LOG_HR(m_denoiser.ReleaseDenoiseObject());
        if (!FAILED(hr)) hr = hrReleased;
    }
    // Runs after a failure too, so the next render finds the finished patches and makes only the
    // rest.
    for (const Making& making : patches) {
        if (!making.bDone) continue;
        // A drag whose renders are all cancelled would pile up patches of one place. That of the last
        // complete list stays, since the user may take the drag back.
        std::erase_if(layer.m_kept, [&](const auto& older) {
            return older->recipe.rects == making.patch->recipe.rects &&
                   std::ranges::count(making.earlier, older) == 0 &&
                   std::ranges::count(layer.m_ofHost, older->revision) == 0;
        });
        // Given once the pixels are finished; a kept patch is not written to again.
        making.patch->revision = NewRevision();
        layer.m_kept.push_back(making.patch);
        DbgLog(
            bSpot ? "[CSpotRemovalDataCache] set spot: (%zu)" : "[CObjectCloneDataCache] set object: (%zu)",
            making.nPlace);
    }
    patches.clear();
    return hr;
}

HRESULT PatchStore::Make(const HostRows& picture, const Patches& earlier, Patch& patch) {
    const Patch::Recipe& recipe = patch.recipe;
    // The source is a buffer of its own, so an edit whose two rectangles overlap doesn't read what
    // it has just written.
    OwnedPixelBuffer source;
    CHECK_HR(Read(picture, recipe.rects.source, recipe.noise.has_value(), source));
    CHECK_HR(Read(picture, patch.Rect(), recipe.noise.has_value(), patch.pixels));
    // Pasted after the denoising, because earlier patches were made from denoised pixels already.
    PastePatches(earlier, recipe.rects.source, source);
    PastePatches(earlier, patch.Rect(), patch.pixels);

    if (const auto* const pObject = std::get_if<ObjectRecord>(&recipe.edit)) {
        // GenerateObjects has refused objects without a sent selection, so the result is used
        // unchecked.
        const SelectionLineInfo& selection = m_selections.FindSent(pObject->nMaskID)->line;
        return m_objectClone.CloneObject(*pObject, selection, picture.Rect(), source, patch.pixels);
    }
    const auto& spot = std::get<CSpotRemoveSetting>(recipe.edit);
    CHECK_HR(ApplySpot(spot, recipe.rects, source, patch.pixels));
    ShapeAsSpot(spot, patch.Rect(), patch.pixels);
    return S_OK;
}

HRESULT PatchStore::Read(const HostRows& picture, const MVRECT& rect, bool bDenoised,
                         OwnedPixelBuffer& pixels) const {
    CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 4, pixels));
    // The denoiser must have been prepared by MakeAll, which does so when the recipe has a noise
    // setting.
    return bDenoised ? m_denoiser.NoiseRemove(pixels, rect) : ReadHostRows(picture, rect, pixels);
}

// ---- Tasks ----

namespace {

template <class Setting, auto kGenerate>
struct GenerateTask final : EffectTask<CBaseEffect, Setting> {
    GenerateTask() : GenerateTask::EffectTask(kFrontTask) {}

    HRESULT Process(const typename GenerateTask::Call& call) const override {
        const TaskList& tasks = *call.source.render.pTasks;
        // The noise setting belongs to another task of the same list, so that a patch matches the
        // denoised picture around it.
        const auto noise = FindTask(tasks, TASK_NOISE_INFO);
        const auto* const pNoise =
            noise == tasks.end() ? nullptr : static_cast<const CNoiseSetting*>(noise->get());
        return (this->services().buffer.template Get<PatchStore>().*kGenerate)(call.setting, call.source,
                                                                               pNoise);
    }
};

template <const PatchLayer& (PatchStore::*kLayer)() const>
struct ApplyTask : EffectTask<CBaseEffect, CNoSettingTask> {
    const PatchLayer& layer() const { return (services().buffer.template Get<PatchStore>().*kLayer)(); }

    // Patches are stored in this space, so pasting is a plain copy.
    ColorSpace GetWorkColorSpace() const override { return ROMMRGB_SPACE; }
    // The task has no setting of its own; the named patches alone decide what it pastes.
    Revision KeptRevision(const SourceInfo&, const CNoSettingTask&) const override {
        return layer().GetRevision();
    }
    HRESULT Process(const Call& call) const override {
        return layer().Paste(call.source.rectInput, call.out);
    }
};

struct CSetApplySpot final : ApplyTask<&PatchStore::Spots>, PastesSpots {
    // A patch shows the earlier ones beside its own disc, so the last rectangle decides.
    bool GetSpotPixel(int32_t x, int32_t y, std::array<uint16_t, 3>& RGB) const override {
        const Patches& spots = layer().Named();
        // Searched from the end, because the last patch is pasted on top.
        const auto top = std::find_if(spots.rbegin(), spots.rend(), [&](const auto& patch) {
            return Meet(patch->Rect(), PixelRect(x, y));
        });
        if (top == spots.rend()) return false;
        const uint16_t* const pixel = (*top)->pixels.At(x - (*top)->Rect().left, y - (*top)->Rect().top);
        // Samples are stored blue first, so they are turned round for the caller.
        RGB = {pixel[2], pixel[1], pixel[0]};
        return true;
    }
};

struct CSetApplyObject final : ApplyTask<&PatchStore::Objects> {};

}  // namespace

TaskRows PatchTasks() {
    using SpotGenerator = GenerateTask<CSpotGenerateSetting, &PatchStore::GenerateSpots>;
    using ObjectGenerator = GenerateTask<CObjectGenerateSetting, &PatchStore::GenerateObjects>;
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<SpotGenerator>(TASK_GENERATE_SPOT, EFFECT_VERSION_3),
        MakeTaskRow<ObjectGenerator>(TASK_GENERATE_OBJECT, EFFECT_VERSION_3),
        MakeTaskRow<CSetApplySpot>(TASK_APPLY_SPOT, EFFECT_VERSION_3),
        MakeTaskRow<CSetApplyObject>(TASK_APPLY_OBJECT, EFFECT_VERSION_3),
    };
    return kRows;
}

}  // namespace pixora
