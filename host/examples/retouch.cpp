// Spots and objects: covering one place of a photo with another.
#include "example.h"
#include "face_tools.h"

namespace pixora::host {
namespace {

constexpr int32_t kClone = 0, kHeal = 1;
constexpr int32_t kSeamless = 1, kLighten = 4;

void PushSpot(Editor& e, int32_t style, Place from, Place to, double radius, int32_t opacity) {
    e.task.spotSetting = {.nSrcX = e.X(from.x),
                          .nSrcY = e.Y(from.y),
                          .nDstX = e.X(to.x),
                          .nDstY = e.Y(to.y),
                          .nRadius = e.Length(radius),
                          .nStyle = style,
                          .nOpacity = opacity,
                          .nFeather = e.Length(radius / 2)};
    e.Push(TASK_SPOT_REMOVE);
}

// Selects an oval between two corners. The object's box has room for the feather.
TrObjectInfo SelectObject(Editor& e, Place first, Place last, Place move) {
    const MVRECT oval{e.X(first.x), e.Y(first.y), e.X(last.x), e.Y(last.y)};
    const int32_t room = std::max(oval.Width(), oval.Height()) / 16 + 1;
    return {.nMaskTaskID = TASK_SELECTION,
            .nMaskID = SendOval(e, oval, 60).nMaskID,
            .nSelectX = oval.left - room,
            .nSelectY = oval.top - room,
            .nSelectWidth = oval.Width() + 2 * room,
            .nSelectHeight = oval.Height() + 2 * room,
            .nShiftX = oval.left - room + e.X(move.x),
            .nShiftY = oval.top - room + e.Y(move.y)};
}

// One more lamp, and another that is cloned from this one.
void Clone(Editor& e) {
    PushSpot(e, kClone, {.235, .883}, {.385, .9}, .025, e.Slider(100));
    PushSpot(e, kClone, {.385, .9}, {.62, .92}, .025, e.Slider(100));
}

constexpr Place kDust[] = {{.25, .2}, {.39, .55}, {.62, .3}, {.64, .45}, {.78, .68}, {.45, .005}};

void PaintDust(Picture& picture) {
    for (const Place& speck : kDust) PaintDisc(picture, speck.x, speck.y, .011, {14, 16, 22});
}
constexpr Sample kDustySky{"dusty_sky", "landscape.jpg", PaintDust};

// The sources may be brighter or darker: only their texture counts.
void Heal(Editor& e) {
    const int32_t opacity = e.Slider(100);
    for (const Place& speck : kDust) PushSpot(e, kHeal, {.36, .3}, speck, .018, opacity);
}

// A smaller badge for the other side of the chest.
void ObjectCopy(Editor& e) {
    e.task.objectSetting = SelectObject(e, {.255, .672}, {.41, .83}, {-.08, -.19});
    e.task.objectSetting.fScale = e.Slider(.6f, 1);
    e.task.objectSetting.nCloneMode = kSeamless;
    e.Push(TASK_OBJECT_REMOVE);
}

// The window's reflection leaves the helmet.
void ObjectFill(Editor& e) {
    e.task.objectSetting = SelectObject(e, {.655, .805}, {.745, .92}, {e.Slider(-.075, -.07), 0});
    e.task.objectSetting.bFillSelection = 1;
    e.task.objectSetting.nCloneMode = kSeamless;
    e.Push(TASK_OBJECT_REMOVE);
}

void PaintCrease(Picture& picture) {
    for (double t = -1; t <= 1; t += .02)
        PaintDisc(picture, .496 + .011 * t, .242 - .003 * t * t, .0012, {150, 112, 88});
}
constexpr Sample kCreasedCheek{"creased_cheek", "portrait.jpg", PaintCrease, kFaceOfPortrait};

// The skin below it fills the crease, and only what is darker gives way.
void Wrinkle(Editor& e) {
    e.task.wrinkleSetting = SelectObject(e, {.476, .234}, {.516, .248}, {0, e.Slider(.015, .014)});
    e.task.wrinkleSetting.bFillSelection = 1;
    e.task.wrinkleSetting.nCloneMode = kLighten;
    e.Push(TASK_WRINKLE_REMOVE);
}

// The removed wrinkle and the lightened cheek stay on their skin while the face gets slimmer.
void FaceRetouch(Editor& e) {
    e.Send(PointsRecord({FindFace(e, 1)}));
    const MaskRef cheek = SendBrush(e, {{{.004, .022, 60}, {{.378, .27}, {.385, .295}}}});
    Wrinkle(e);
    AddMask(e.task.toneMaskSetting, cheek, {.dExposure = e.Slider(.25)});
    e.Push(TASK_TONE_MASK);
    PushFaces(e, TASK_FACE_THINNING, {{.nAmount = e.Slider(80), .nFaceID = 1}});
}

const Examples kExamples{
    {.name = "clone", .tool = Clone, .sample = kLandscape, .looks = {3}},
    {.name = "heal", .tool = Heal, .sample = kDustySky, .looks = {3}},
    {.name = "object_copy", .tool = ObjectCopy, .sample = kPortrait, .looks = {3}},
    {.name = "object_fill", .tool = ObjectFill, .sample = kPortrait, .looks = {3}},
    {.name = "wrinkle", .tool = Wrinkle, .sample = kCreasedCheek, .looks = {3}},
    {.name = "face_retouch", .tool = FaceRetouch, .sample = kCreasedCheek, .firstVersion = EFFECT_VERSION_7},
};

}  // namespace
}  // namespace pixora::host
