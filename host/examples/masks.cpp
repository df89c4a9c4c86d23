// The kinds of mask, each with exposure, and the overlay that shows one.
#include "example.h"

namespace pixora::host {
namespace {

// A soft stroke, a hard one, and one that erases across both.
void Brush(Editor& e) {
    const BrushTip soft{.innerRadius = .04, .outerRadius = .09, .flow = 50};
    const BrushTip hard{.innerRadius = .03, .outerRadius = .03};
    const BrushTip eraser{.innerRadius = .02, .outerRadius = .03, .erases = true};
    const MaskRef mask = SendBrush(e, {{soft, {{.1, .3}, {.4, .18}, {.9, .25}}},
                                       {hard, {{.1, .75}, {.5, .65}, {.9, .8}}},
                                       {eraser, {{.6, .05}, {.7, .95}}}});
    Expose(e, mask, -1.5);
}

// The stroke runs across the rocket, and takes only the sky.
void ColourAwareBrush(Editor& e) {
    const BrushTip brush{.innerRadius = .16, .outerRadius = .26, .flow = 60, .colourAware = true};
    Expose(e, SendBrush(e, {{brush, {{.38, .5}, {.7, .5}}}}), 1);
}

void Gradient(Editor& e) {
    Expose(e, SendGradient(e, {.5, .35}, .2, 85), -1.3);
}

void Ellipse(Editor& e) {
    Expose(e, SendEllipse(e, {.44, .24}, .16, .21, 60, 8), .3);
}

// The host's own plane: a frame with soft edges.
void RawMask(Editor& e) {
    const auto frame = [](Place p) { return p.x < .1 || p.x > .9 || p.y < .12 || p.y > .88; };
    Expose(e, SendPainted(e, frame, 60), -2);
}

void ShowMask(Editor& e) {
    e.task.showMaskSetting = {.mask = SendBrush(e, {{{.06, .09, 60}, {{.2, .6}, {.45, .35}, {.75, .55}}}}),
                              .color = {e.Slider(255), 0, e.Slider(60), 255, SRGB_SPACE}};
    e.Push(TASK_SHOW_MASK);
}

const Examples kExamples{
    {"brush", Brush, kLandscape},       {"colour_aware_brush", ColourAwareBrush, kLandscape},
    {"gradient", Gradient, kLandscape}, {"ellipse", Ellipse, kPortrait},
    {"raw_mask", RawMask, kStill},      {"show_mask", ShowMask, kLandscape},
};

}  // namespace
}  // namespace pixora::host
