// Larger eyes, a slimmer face and lighter skin below the eyes.
#include "example.h"
#include "face_tools.h"

namespace pixora::host {
namespace {

// The points are sent under ID 1 and the task names the same ID, which ties the amount to this
// face.
void ChangeFace(Editor& e, TaskID task, int32_t amount) {
    e.Send(PointsRecord({FindFace(e, 1)}));
    PushFaces(e, task, {{.nAmount = e.Slider(amount), .nFaceID = 1}});
}

void EyeEnlarge(Editor& e) {
    ChangeFace(e, TASK_EYE_ENLARGE, 80);
}

void FaceThinning(Editor& e) {
    ChangeFace(e, TASK_FACE_THINNING, 60);
}

void PaintEyeBags(Picture& picture) {
    // Each bag is a row of overlapping discs along a shallow arc. At t = 0 the radius is .002; at
    // t = -1 and 1 it is .0005 and the arc lies .005 higher, so the ends run thin and upwards.
    for (const auto [x, y] : {Place{.396, .215}, {.483, .219}}) {
        for (double t = -1; t <= 1; t += .02)
            PaintDisc(picture, x + .013 * t, y - .005 * t * t, .002 - .0015 * t * t, {196, 155, 132});
    }
}
constexpr Sample kTiredFace{"tired_face", "portrait.jpg", PaintEyeBags, kFaceOfPortrait};

void EyeBags(Editor& e) {
    ChangeFace(e, TASK_EYE_BAG_REMOVAL, 100);
}

// The second face is made up; it overlaps the first.
void TwoFaces(Editor& e) {
    e.Send(PointsRecord({FindFace(e, 1), FindFace(e, 2, 90)}));
    // Each pair is an amount and a face ID, and the IDs are those of the points sent above.
    PushFaces(e, TASK_EYE_ENLARGE, {{e.Slider(50), 1}, {e.Slider(90), 2}});
    PushFaces(e, TASK_FACE_THINNING, {{e.Slider(60), 1}, {e.Slider(30), 2}});
    PushFaces(e, TASK_EYE_BAG_REMOVAL, {{e.Slider(70), 1}, {e.Slider(40), 2}});
}

const Examples kExamples{
    {"eye_enlarge", EyeEnlarge, kFace, EFFECT_VERSION_7},
    {"face_thinning", FaceThinning, kFace, EFFECT_VERSION_7},
    {"eye_bags", EyeBags, kTiredFace, EFFECT_VERSION_7},
    {"two_faces", TwoFaces, kPortrait, EFFECT_VERSION_7},
};

}  // namespace
}  // namespace pixora::host
