// The host paints on the picture as it came. Where a render moves pixels, masks have to move with them.
#pragma once

#include <memory>
#include <vector>

#include "pixora/masks.h"
#include "strategies/mask_plane.h"
#include "tasks/base_setting.h"
#include "tasks/source_info.h"

namespace pixora {

// Place and size of one dab of a brush, in pixels of the buffer.
struct Dab {
    float fX = 0.0f;
    float fY = 0.0f;
    float fInnerRadius = 0.0f;
    float fOuterRadius = 0.0f;

    friend bool operator==(const Dab&, const Dab&) = default;
};

// Moves what was sent to where it is drawn. It never changes: other geometry is another object.
class MaskMapping {
public:
    virtual ~MaskMapping() = default;

    virtual void Map(Dab&) const {}
    virtual void Map(GradientInfo&) const {}
    virtual HRESULT Map(std::vector<MaskRun>& /*selection*/) const { return S_OK; }

    // A mask of the whole picture, at any size.
    virtual HRESULT Map(const MaskPlane&) const { return S_OK; }
};

template <class Geometry>
Geometry Mapped(Geometry geometry, const MaskMappings& mappings) {
    for (const auto& mapping : mappings) mapping->Map(geometry);
    return geometry;
}

// A second base for the class of a task that moves pixels.
class MovesMasks {
public:
    // Asked once in each render that holds the task. The same object for as long as the geometry stays, else
    // all is mapped anew; null where nothing moves.
    virtual std::shared_ptr<const MaskMapping> GetMaskMapping(const CBaseTaskInfo& task,
                                                              const SourceInfo& source) const = 0;

protected:
    ~MovesMasks() = default;
};

}  // namespace pixora
