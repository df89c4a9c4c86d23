#pragma once

#include <map>
#include <set>
#include <vector>

#include "face/eye_bags.h"
#include "pixel/host_rows.h"
#include "tasks/planned_task.h"

namespace pixora {

// All that the pixels of one face depend on, beside the picture under it.
struct PlannedFace {
    MVRECT area;                                       // what its tasks read and write
    PlannedTasks tasks;                                // each for this face alone
    std::shared_ptr<const FaceFeaturePoints> pPoints;  // as the first of them finds them
    SkinColors skin;                                   // only with eye bags
};

// A patch that lies under the faces.
struct PastedPatch {
    MVRECT rect;
    Revision revision = 0;

    friend bool operator==(const PastedPatch&, const PastedPatch&) = default;
};

// What the face cache shall show.
struct FaceRecipe {
    MVRECT rect;
    ColorSpace eWorkColorSpace = ROMMRGB_SPACE;
    std::vector<PastedPatch> patches;
    std::map<int32_t, PlannedFace> faces;
};

// The part of a buffer around its faces, as patches and face tasks have left it. Blocks begin with it.
class CFaceBeautifyCacheManager {
public:
    // What is left to do, in this order.
    struct Work {
        std::vector<MVRECT> reverted;  // show the plain picture now, and need their patches
        std::set<int32_t> faces;
    };

    // Makes room for the recipe and takes back all that differs from it. Until Keep the pixels are half done:
    // whoever gives up must Clear.
    HRESULT Prepare(const HostRows& source, const FaceRecipe& recipe, Work& work);
    void Keep(FaceRecipe recipe) {
        m_recipe = std::move(recipe);
        m_bShown = true;
    }
    void Clear() { *this = {}; }

    // A render that reads nothing of the cache leaves it as it is, perhaps with faces that are out of date.
    void PassOver() { m_bShown = false; }
    bool IsShown() const { return m_bShown; }  // by the last render

    // Moves when a pixel does; 0 while the cache is empty.
    Revision GetRevision() const { return m_revision; }
    const MVRECT& Rect() const { return m_rect; }

    // A rectangle of the picture that lies in the cache.
    PixelBuffer Pixels(const MVRECT& rect) const { return m_pixels.Sub(RelativeTo(rect, m_rect)); }

    // Copies any rectangle of the picture: from here what lies here, and the rest from the source.
    HRESULT Read(const HostRows& source, const MVRECT& rect, const PixelBuffer& destination) const;

private:
    Work Compare(const FaceRecipe& now) const;

    OwnedPixelBuffer m_pixels;
    MVRECT m_rect;
    FaceRecipe m_recipe;
    Revision m_revision = 0;
    bool m_bShown = false;
};

}  // namespace pixora
