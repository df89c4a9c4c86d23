#include "masks/ellipse.h"

#include <array>
#include <cmath>
#include <tuple>

#include "runtime/rect.h"

namespace pixora {
namespace {

// Samples for 4095 times the squared distance from the centre, which is 1 at the edge.
using FeatherTable = std::array<int32_t, 4096>;

// The ellipse lies upright in a grid of 2 rx by 2 ry cells. A pixel is turned back into that grid and blends
// the four cells around it.
struct TurnedEllipse {
    MVRECT box;        // around the turned grid, in the mask
    double left, top;  // the mask's corner, from the centre
    double cosine, sine;
    int32_t nRadiusX, nRadiusY;
    int32_t nOutside;
    FeatherTable table;
};

// Stored edits were turned by this short value of a degree.
double RadiansOf(const EllipseInfo& ellipse) {
    return -ellipse.dAngle * 0.017453;
}

// The part of `rect` within the box around the turned grid. Empty too where the ellipse has no shape.
MVRECT BoxAround(const EllipseInfo& ellipse, const MVRECT& rect) {
    if (ellipse.nRadiusX <= 0 || ellipse.nRadiusY <= 0 || ellipse.dFeather < 0.0 || ellipse.dFeather > 100.0)
        return {};
    const double cosine = std::fabs(std::cos(RadiansOf(ellipse)));
    const double sine = std::fabs(std::sin(RadiansOf(ellipse)));
    const auto extent = [&](double along, double across) {
        return static_cast<int64_t>(2.0 * along * cosine + 2.0 * across * sine + 0.5);
    };
    const int64_t width = extent(ellipse.nRadiusX, ellipse.nRadiusY);
    const int64_t height = extent(ellipse.nRadiusY, ellipse.nRadiusX);
    const int64_t left = ellipse.nCenterX - width / 2, top = ellipse.nCenterY - height / 2;
    return PartWithin(rect, left, top, left + width, top + height);
}

FeatherTable MakeFeatherTable(const EllipseInfo& ellipse, int32_t nMaximum) {
    FeatherTable table;
    const double hardness = (100.0 - ellipse.dFeather) / 100.0;
    const auto flat = static_cast<int32_t>(3890.25 * std::pow(hardness, 6));
    for (int32_t i = 0; i < 4096; ++i) {
        const double way = std::pow(std::max(i - flat, 0) / (4095.0 - flat), 0.7 + 2.0 * hardness);
        const double share = (1.0 - way) * (1.0 - way);
        table[i] = static_cast<int32_t>(nMaximum * (ellipse.bInverse ? 1.0 - share : share) + 0.5);
    }
    return table;
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "masks/ellipse.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

EllipseInfo CEllipseAdjustment::TakeIn(EllipseInfo ellipse, const RecordTarget& target) const {
    for (int32_t* value : {&ellipse.nCenterX, &ellipse.nCenterY, &ellipse.nRadiusX, &ellipse.nRadiusY}) {
        *value = target.Rounded(*value);
    }
    DbgLog("[MaskInfo] Ellipse Mask ID: (%d) (%d, %d, %d, %d, %f, %f)", ellipse.nMaskID, ellipse.nCenterX,
           ellipse.nCenterY, ellipse.nRadiusX, ellipse.nRadiusY, ellipse.dFeather, ellipse.dAngle);
    return ellipse;
}

bool CEllipseAdjustment::IsSame(const EllipseInfo& a, const EllipseInfo& b) const {
    const auto values = [](auto& r) {
        return std::tie(r.nCenterX, r.nCenterY, r.nRadiusX, r.nRadiusY, r.dFeather, r.dAngle, r.bInverse);
    };
    return values(a) == values(b);
}

MVRECT CEllipseAdjustment::BoxOf(const EllipseInfo& ellipse, const MVRECT& rect) const {
    return ellipse.bInverse ? rect : BoxAround(ellipse, rect);
}

HRESULT CEllipseAdjustment::GetMask(const EllipseInfo& ellipse, const MVRECT&, const MVRECT& rect,
                                    const BufferData& mask) const {
    const int32_t nOutside = ellipse.bInverse ? mask.nChannelBoundary : 0;
    const MVRECT box = BoxAround(ellipse, rect);
    if (box.IsEmpty()) return FillMask(mask, nOutside);

    const double radians = RadiansOf(ellipse);
    const TurnedEllipse turned{RelativeTo(box, rect),
                               static_cast<double>(rect.left) - ellipse.nCenterX,
                               static_cast<double>(rect.top) - ellipse.nCenterY,
                               std::cos(radians),
                               std::sin(radians),
                               ellipse.nRadiusX,
                               ellipse.nRadiusY,
                               nOutside,
                               MakeFeatherTable(ellipse, mask.nChannelBoundary)};
    return WithSamples(mask, [&]<class Sample>(Plane<Sample> samples) {
        using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(DrawEllipse<Sample>)>;
        return Kernel::Run(samples, samples, turned);
    });
}

}  // namespace pixora
