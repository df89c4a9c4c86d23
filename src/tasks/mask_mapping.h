// The host paints on the picture as it came. Where a render moves pixels, masks have to move with them.
#pragma once

#include <memory>
#include <vector>

#include "pixora/masks.h"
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
};

// In the order in which the picture is warped. Whoever keeps the chain that it has mapped with can tell by ==
// whether a mapping changed, came or went.
using MaskMappings = std::vector<std::shared_ptr<const MaskMapping>>;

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
