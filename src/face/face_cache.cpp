/*
 * Carries the cached pixels from the last recipe to the next and redoes only what differs. Compare
 * lists the rectangles to take back and the faces to run again; Prepare puts the plain picture
 * there and, if the rectangle has changed, moves the rest into a new buffer. The old recipe stays
 * in place until Keep.
 */
#include "face/face_cache.h"

#include "pixel/places.h"
#include "runtime/copy_plane.h"
#include "runtime/rect.h"

namespace pixora {
namespace {

bool IsSameFace(const PlannedFace& then, const PlannedFace& now) {
    return then.area == now.area && then.skin == now.skin && AreSamePoints(*then.pPoints, *now.pPoints) &&
           AreSameTasks(then.tasks, now.tasks);
}

}  // namespace

CFaceBeautifyCacheManager::Work CFaceBeautifyCacheManager::Compare(const FaceRecipe& now) const {
    const FaceRecipe& then = m_recipe;
    Work work;
    const auto revert = [&](const MVRECT& rect) {
        const auto holdsIt = [&](const MVRECT& known) { return Contains(known, rect); };
        if (!rect.IsEmpty() && std::ranges::none_of(work.reverted, holdsIt)) work.reverted.push_back(rect);
    };

    // Later patches lie on earlier ones, so their places in the list count.
    for (size_t i = 0; i < std::max(then.patches.size(), now.patches.size()); ++i) {
        // A missing patch counts as an empty one. If A, B becomes B, place 0 reverts A and B, and
        // place 1 finds B already listed.
        const auto at = [i](const FaceRecipe& r) {
            return i < r.patches.size() ? r.patches[i] : PastedPatch();
        };
        if (at(then) == at(now)) continue;
        revert(at(then).rect);
        revert(at(now).rect);
    }
    std::set<int32_t> kept;
    // A changed face gives back its old area here and its new one in the next loop, as it may have
    // moved.
    for (const auto& [nFaceID, face] : then.faces) {
        const auto found = now.faces.find(nFaceID);
        if (found != now.faces.end() && IsSameFace(face, found->second)) {
            kept.insert(nFaceID);
        } else {
            revert(face.area);
        }
    }
    for (const auto& [nFaceID, face] : now.faces) {
        if (!kept.contains(nFaceID)) revert(face.area);
    }

    // A face runs whole or not at all, so it takes along those that it overlaps. The loop also visits the
    // areas that it appends.
    for (size_t i = 0; i < work.reverted.size(); ++i) {
        for (const auto& [nFaceID, face] : now.faces) {
            if (!Meet(face.area, work.reverted[i])) continue;
            if (work.faces.insert(nFaceID).second) revert(face.area);
        }
    }
    return work;
}

HRESULT CFaceBeautifyCacheManager::Prepare(const HostRows& source, const FaceRecipe& recipe, Work& work) {
    if (recipe.eWorkColorSpace != m_recipe.eWorkColorSpace) Clear();
    work = Compare(recipe);
    // A new rectangle alone keeps the revision.
    if (!work.reverted.empty() || m_revision == 0) m_revision = NewRevision();
    for (const MVRECT& reverted : work.reverted) {
        // Comes before Read, which copies from these pixels. Parts outside the old rectangle are
        // left to it.
        const MVRECT rect = Intersection(reverted, m_rect);
        if (!rect.IsEmpty()) CHECK_HR(ReadHostRows(source, rect, Pixels(rect)));
    }
    if (recipe.rect == m_rect) {
        DbgLog("Face Beautify Cache Hit!");
        return S_OK;
    }

    // The faces that stay move into the new rectangle.
    DbgLog("Face Beautify Cache Miss!");
    OwnedPixelBuffer pixels;
    CHECK_HR(CreateScratchBuffer(recipe.rect.Width(), recipe.rect.Height(), 4, pixels));
    CHECK_HR(Read(source, recipe.rect, pixels));
    // Replaced only now, as Read still needs the old pixels and their rectangle.
    m_pixels = std::move(pixels);
    m_rect = recipe.rect;
    return S_OK;
}

HRESULT CFaceBeautifyCacheManager::Read(const HostRows& source, const MVRECT& rect,
                                        const PixelBuffer& destination) const {
    const MVRECT own = Intersection(rect, m_rect);
    if (own.IsEmpty()) return ReadHostRows(source, rect, destination);
    for (const MVRECT& around : FrameAround(own, rect)) {
        if (!around.IsEmpty())
            CHECK_HR(ReadHostRows(source, around, destination.Sub(RelativeTo(around, rect))));
    }
    return CopyPlane<uint16_t>(Pixels(own).View(), destination.Sub(RelativeTo(own, rect)).View());
}

}  // namespace pixora
