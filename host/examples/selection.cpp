// The selection tools, each with exposure inside what it selects.
#include <span>

#include "example.h"
#include "selection_tools.h"

namespace pixora::host {
namespace {

constexpr Place kAroundHead[] = {{.45, .03}, {.55, .075}, {.585, .17}, {.535, .262},
                                 {.44, .37}, {.355, .26}, {.3, .15},   {.36, .073}};

// Places are shares of the mask.
void FillPolygon(ISelectionTool& tool, std::span<const Place> corners, Canvas& mask) {
    const BufferData& size = *mask.Buffer();
    Check(tool.BasicLasso_Begin(&size));
    for (const auto [x, y] : corners) Check(tool.BasicLasso_AddPoint(x * size.nWidth, y * size.nHeight));
    Check(tool.BasicLasso_DrawMask(&mask.result));
    Check(tool.BasicLasso_End());
}

// A polygon over the sky, out of which the brush takes the rocket.
void Selection(Editor& e) {
    const auto tool = e.SelectionTool();
    Canvas mask(e.Width(), e.Height());
    FillPolygon(*tool, std::vector<Place>{{.18, .1}, {.84, .15}, {.66, .78}, {.36, .78}}, mask);
    Check(tool->ManualBrush_Begin(mask.Buffer()));
    Check(tool->ManualBrush_AddPoint(e.X(.503), e.Y(.33), e.Length(.035), true, false, mask.Buffer()));
    Check(tool->ManualBrush_AddPoint(e.X(.503), e.Y(.9), e.Length(.035), false, false, mask.Buffer()));
    Check(tool->ManualBrush_End());
    Expose(e, SendSelection(e, mask, {.nFeather = 40}), 1.3);
}

// Six clicks cut the astronaut out, and the rest goes dark.
void MagicSelection(Editor& e) {
    Expose(e, SendSelection(e, SelectByClicks(e, kAstronaut), {.bInvert = true}), -2);
}

// One click takes the colours of the sky, also between the struts.
void ColourSelection(Editor& e) {
    const auto tool = e.SelectionTool();
    Canvas mask(e.Width(), e.Height());
    const SelectionStroke click{
        .x = e.X(.4), .y = e.Y(.42), .nRadius = e.Length(.06), .nTolerance = 62, .bEverywhere = true};
    Check(tool->MagicSelection_Begin(Canvas(e.PhotoPixels()).Buffer()));
    Check(tool->MagicSelection_Op5(&click, &mask.result));
    Check(tool->MagicSelection_End());
    Expose(e, SendSelection(e, mask, {.nFeather = 15, .nExpand = -25}), .8);
}

// Eight clicks around the head; all else goes dark.
void MagneticLasso(Editor& e) {
    const auto tool = e.SelectionTool();
    Canvas mask(e.Width(), e.Height());
    Check(tool->MagneticLasso_Begin(Canvas(e.PhotoPixels()).Buffer()));
    for (const auto [x, y] : kAroundHead) Check(tool->MagneticLasso_Op8(e.X(x), e.Y(y)));
    Check(tool->MagneticLasso_Op21(&mask.result));
    Check(tool->MagneticLasso_End());
    Expose(e, SendSelection(e, mask, {.bInvert = true}), -2.5);
}

// The magic selection once more, hair by hair.
void SoftSelection(Editor& e) {
    Expose(e, SendSurroundings(e, kAstronaut), -2);
}

const Examples kExamples{
    {"selection", Selection, kLandscape},
    {"magic_selection", MagicSelection, kPortrait},
    {"colour_selection", ColourSelection, kLandscape},
    {"magnetic_lasso", MagneticLasso, kPortrait},
    {"soft_selection", SoftSelection, kPortrait},
};

}  // namespace
}  // namespace pixora::host
