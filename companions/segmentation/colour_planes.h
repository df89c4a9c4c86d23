#pragma once

#include <array>

#include "pixora/companions/segmentation.h"
#include "runtime/check.h"
#include "runtime/guarded.h"
#include "strategies/polygon.h"

namespace pixora::segmentation {

// A tool's copy of its picture. With a plane for each colour, loops over a row vectorise.
class ColourPlanes {
public:
    // E_INVALIDARG for a picture without pixels, or a stride shorter than a row.
    HRESULT Take(const OrvinImage& image);

    // Every so many pixels of every so many rows.
    HRESULT TakeSome(const ColourPlanes& picture, int32_t nFirst, int32_t nStep);

    // A part of a picture, each pixel mixed with its neighbours.
    HRESULT TakeSmoothed(const ColourPlanes& picture, const MVRECT& part);

    MVRECT Rect() const { return m_planes[0].Rect(); }
    PixelPoint Nearest(const OrvinPoint& point) const { return NearestPixel(Rect(), point.x, point.y); }
    const uint8_t* Row(int32_t colour, int32_t y) const { return m_planes[colour].Row(y); }

private:
    std::array<OwnedMask, 3> m_planes;
};

// The top left samples of a mask, as many as `size` has. E_INVALIDARG where it has fewer.
HRESULT GetPlane(const OrvinMask& mask, const MVRECT& size, MaskPlane& plane);

// Answers work(plane, plane) with that much of both masks, and lets no exception out.
template <class Work>
HRESULT WithPlanes(const OrvinMask& a, const OrvinMask& b, const MVRECT& size, Work work) {
    MaskPlane first, second;
    CHECK_HR(GetPlane(a, size, first));
    CHECK_HR(GetPlane(b, size, second));
    return Guarded([&] { return work(first, second); });
}

// False for not-a-number too.
constexpr bool InRange(double value, double lowest, double highest) {
    return lowest <= value && value <= highest;
}

}  // namespace pixora::segmentation
