// The few lines with which a photo program sends its masks. Places are shares of width and height, lengths
// shares of the longer side.
#pragma once

#include <functional>
#include <vector>

#include "editor.h"

namespace pixora::host {

struct Place {
    double x = 0;
    double y = 0;
};

struct BrushTip {
    double innerRadius = 0.03;
    double outerRadius = 0.045;
    int32_t flow = 100;  // percent
    bool erases = false;
    bool colourAware = false;
};

// One place makes one dab.
struct Stroke {
    BrushTip brush;
    std::vector<Place> path;
};

// An inverse mask starts full. Without strokes it is its plain fill.
MaskRef SendBrush(Editor& e, const std::vector<Stroke>& strokes, bool inverse = false);

// One more point of a brush mask, while the user paints. It counts in pixels of the photo.
void SendDab(Editor& e, const BrushPointInfo& dab);

// Fades over `distance` on both sides of the centre: at 0 degrees to the right, at 90 downwards.
MaskRef SendGradient(Editor& e, Place centre, double distance, float angle);

MaskRef SendEllipse(Editor& e, Place centre, double radiusX, double radiusY, double feather = 50,
                    double angle = 0, bool inverse = false);

// The oval that fills a box, in pixels of the photo, and the same as a selection.
std::vector<MaskRun> RunsOfOval(const MVRECT& box);
MaskRef SendOval(Editor& e, const MVRECT& box, int32_t feather = 0);

// A plane that the host paints: cover(place) is 0 to 1.
MaskRef SendPainted(Editor& e, const std::function<double(Place)>& cover, int32_t feather = 0);

// The plainest edit inside a mask, with one slider.
void Expose(Editor& e, MaskRef mask, double stops);

}  // namespace pixora::host
