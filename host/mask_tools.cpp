/*
 * Turns masks given in shares of the picture into the engine's records, which count in pixels, and
 * sends them through an Editor that hands back a MaskRef. Brushes, gradients and ellipses are
 * converted by the editor's own helpers, ovals become one run for each row, and painted masks go
 * over as one byte a pixel. Expose takes such a MaskRef, so the mask must be sent before the edit
 * that uses it.
 */
#include "mask_tools.h"

#include <algorithm>

namespace pixora::host {

MaskRef SendBrush(Editor& e, const std::vector<Stroke>& strokes, bool inverse) {
    std::vector<BrushPointInfo> points;
    for (const auto& [brush, path] : strokes) {
        for (const Place& place : path) {
            // The start of a stroke is told by address, not by coordinates: a path that returns to
            // its first place does not begin a new stroke there. An empty path adds no point.
            points.push_back({.nX = e.X(place.x),
                              .nY = e.Y(place.y),
                              .nInnerRadius = e.Length(brush.innerRadius),
                              .nOuterRadius = e.Length(brush.outerRadius),
                              .nFlow = brush.flow,
                              .bColorAware = brush.colourAware,
                              .bErase = brush.erases,
                              .bStrokeStart = &place == &path.front()});
        }
    }
    return e.Send(MASK_TYPE_BRUSH, BrushMaskInfo{.bInverse = inverse}, points);
}

void SendDab(Editor& e, const BrushPointInfo& dab) {
    BaseMaskInfo record(MASK_TYPE_BRUSH);
    // The record points at the caller's dab, without a copy of its own, so the dab must live at
    // least until Send returns.
    record.pBrushPoints = &dab;
    record.nBrushPointCount = 1;
    e.Send(record);
}

MaskRef SendGradient(Editor& e, Place centre, double distance, float angle) {
    return e.Send(MASK_TYPE_GRADIENT, GradientInfo{.nCenterX = e.X(centre.x),
                                                   .nCenterY = e.Y(centre.y),
                                                   .fDistance = static_cast<float>(e.Length(distance)),
                                                   .fAngle = angle});
}

MaskRef SendEllipse(Editor& e, Place centre, double radiusX, double radiusY, double feather, double angle,
                    bool inverse) {
    return e.Send(MASK_TYPE_ELLIPSE, EllipseInfo{.nCenterX = e.X(centre.x),
                                                 .nCenterY = e.Y(centre.y),
                                                 .nRadiusX = e.Length(radiusX),
                                                 .nRadiusY = e.Length(radiusY),
                                                 .dFeather = feather,
                                                 .dAngle = angle,
                                                 .bInverse = inverse});
}

std::vector<MaskRun> RunsOfOval(const MVRECT& box) {
    std::vector<MaskRun> runs;
    for (int32_t y = box.top; y < box.bottom; ++y) {
        // The middle of the row, from -1 to 1. In a box 10 wide and 4 high the first row has
        // -0.75, which gives an inset of 1 and a run of 8; the second has -0.25, an inset of 0 and
        // a run of 10. Row middles never reach the ends, so the root stays real.
        const double down = (2.0 * (y - box.top) + 1) / box.Height() - 1;
        const auto inset = static_cast<int32_t>(box.Width() * (1 - std::sqrt(1 - down * down)) / 2);
        runs.push_back({int16_t(box.left + inset), int16_t(y), int16_t(box.Width() - 2 * inset)});
    }
    return runs;
}

MaskRef SendOval(Editor& e, const MVRECT& box, int32_t feather) {
    const std::vector<MaskRun> runs = RunsOfOval(box);
    return e.Send(
        MASK_TYPE_SELECTION,
        SelectionMaskInfo{.nRunCount = int32_t(runs.size()), .nFeather = feather, .pRuns = runs.data()});
}

MaskRef SendPainted(Editor& e, const std::function<double(Place)>& cover, int32_t feather) {
    const int32_t width = e.Pixels().nWidth, height = e.Pixels().nHeight;
    std::vector<uint8_t> plane;
    plane.reserve(static_cast<size_t>(width) * height);
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            const double share = cover({(x + 0.5) / width, (y + 0.5) / height});
            // Adding 0.5 before the cut rounds to the nearest step: a share of 0.5 becomes 128.
            // The clamp keeps a cover outside 0 to 1 from overflowing the byte.
            plane.push_back(static_cast<uint8_t>(255 * std::clamp(share, 0.0, 1.0) + 0.5));
        }
    }
    return e.SendRaw(std::move(plane), {.nFeather = feather});
}

void Expose(Editor& e, MaskRef mask, double stops) {
    AddMask(e.task.toneMaskSetting, mask, {.dExposure = e.Slider(stops)});
    e.Push(TASK_TONE_MASK);
}

}  // namespace pixora::host
