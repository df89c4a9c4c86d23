// Soft backgrounds, lights that become discs, movement, and harsh scenes tamed.
#include "example.h"
#include "selection_tools.h"

namespace pixora::host {
namespace {

// Full away from the zone. Lengths are shares of the longer side.
MaskRef SendCircleFocus(Editor& e, Place centre, double inner, double outer) {
    // The centre is converted with X and Y but the radii with Length, so the zone stays a circle
    // on a photo that is not square. The casts are needed because braces do not allow a double to
    // narrow to float. The mask's number is left at its default, as this is a new mask.
    return e.Send(MASK_TYPE_CIRCLE_FOCUS, CircleFocusInfo{.fCenterX = float(e.X(centre.x)),
                                                          .fCenterY = float(e.Y(centre.y)),
                                                          .fInnerRadius = float(e.Length(inner)),
                                                          .fOuterRadius = float(e.Length(outer))});
}

// The angle is in degrees and turns the sharp band: 0 gives a level band and 90 an upright one,
// with distances measured across it.
MaskRef SendLinearFocus(Editor& e, Place centre, float angle, double inner, double outer) {
    return e.Send(MASK_TYPE_LINEAR_FOCUS, LinearFocusInfo{.fCenterX = float(e.X(centre.x)),
                                                          .fCenterY = float(e.Y(centre.y)),
                                                          .fLinearParam = angle,
                                                          .fInnerDist = float(e.Length(inner)),
                                                          .fOuterDist = float(e.Length(outer))});
}

// Circular, zoom and motion blur share this place. The first two use it for the centre of the
// movement as well as of the mask, so that what stays sharp is also what the blur turns about or
// runs from.
constexpr Place kFace{.44, .25};

// The fourth value is a gain on fine detail, and 1 is the value that adds nothing, hence its
// second argument. The second and fifth are radii, for the large tones and for the detail.
void Hdr(Editor& e) {
    e.task.hdrSetting = {.nHdrParam1 = e.Slider(60),
                         .nHdrParam2 = e.Slider(40, 20),
                         .nHdrParam3 = e.Slider(-20),
                         .fHdrParam4 = e.Slider(2.0f, 1.0f),
                         .nHdrParam5 = e.Slider(10, 30),
                         .nHdrParam6 = e.Slider(20)};
    e.Push(TASK_HDR);
}

void BlurMask(Editor& e) {
    const MaskRef around = SendEllipse(e, {.42, .5}, .3, .5, 50, 0, true);
    e.task.blurMaskSetting = {.dAmount = e.Slider(120.0), .mask = around};
    e.Push(TASK_BLUR_MASK);
}

// Where masks overlap, the later one blurs what the earlier has left.
void MeanBlurMasks(Editor& e) {
    const MaskRef masks[] = {SendGradient(e, {.25, .5}, .1, 0), SendGradient(e, {.5, .25}, .1, 90),
                             SendEllipse(e, {.3, .3}, .15, .1)};
    MeanBlurMaskSetting& blur = e.task.meanBlurMaskSetting;
    for (const MaskRef& mask : masks) {
        // The count serves as index and as step of the amount, giving 100, 130 and 160, so it may
        // rise only after the entry is written. The loop starts from the count in the record,
        // which must be 0 for the three masks to be the whole list.
        blur.entries[blur.nCount] = {.dAmount = e.Slider(100.0 + 30 * blur.nCount), .mask = mask};
        ++blur.nCount;
    }
    e.Push(TASK_MEAN_BLUR_MASKS);
}

void LensMean(Editor& e) {
    e.task.lensBlurMaskSetting = {.mask = SendLinearFocus(e, {.5, .55}, 10, .06, .2),
                                  .params = {.eBlurType = LENS_BLUR_MEAN, .dAmount = e.Slider(100.0)}};
    e.Push(TASK_LENS_BLUR_MASK);
}

// The mask decides where the blur goes, and the two callers differ in that and in strength. Mode 1
// keeps small lights bright: in blur_test.cpp one white pixel becomes a disc of level 3158,
// against 207 in mode 0.
void BlurToBokeh(Editor& e, MaskRef mask, int32_t strength) {
    e.task.lensBlurMaskSetting = {
        mask, {.eBlurType = LENS_BLUR_BOKEH, .settingBokeh = {.nStrength = e.Slider(strength), .mode = 1}}};
    e.Push(TASK_LENS_BLUR_MASK);
}

void Bokeh(Editor& e) {
    BlurToBokeh(e, SendSurroundings(e, kAstronaut), 60);
}

void FocusZone(Editor& e) {
    BlurToBokeh(e, SendCircleFocus(e, {.5, .5}, .12, .3), 80);
}

// The order is centre x, centre y, strength and direction, and circular and zoom blur take the
// same record. A direction of 0 spreads to both sides, and 1 or -1 to one side.
RadialBlurSetting AboutTheFace(Editor& e, float direction) {
    return {float(e.X(kFace.x)), float(e.Y(kFace.y)), e.Slider(50.0f), e.Slider(direction)};
}

void CircularBlur(Editor& e) {
    e.task.lensBlurMaskSetting = {
        .mask = SendCircleFocus(e, kFace, .15, .3),
        .params = {.eBlurType = LENS_BLUR_CIRCULAR, .settingCircular = AboutTheFace(e, 0.3f)}};
    e.Push(TASK_LENS_BLUR_MASK);
}

void ZoomBlur(Editor& e) {
    e.task.lensBlurMaskSetting = {.mask = SendCircleFocus(e, kFace, .15, .3),
                                  .params = {.eBlurType = LENS_BLUR_ZOOM, .settingZoom = AboutTheFace(e, 1)}};
    e.Push(TASK_LENS_BLUR_MASK);
}

void MotionBlur(Editor& e) {
    // The band is upright, since the angle is 90, and runs through the face. The length of the
    // movement is a share of the photo's longer side, so the effect looks alike on a photo of
    // another size.
    e.task.lensBlurMaskSetting = {.mask = SendLinearFocus(e, kFace, 90, .14, .28),
                                  .params = {.eBlurType = LENS_BLUR_TYPE4,
                                             .settingType4 = {e.Slider(e.Length(.08)), e.Slider(-15.0f)}}};
    e.Push(TASK_LENS_BLUR_MASK);
}

// The circular, zoom and motion examples name no sample and so get the default photo. Their centre
// kFace is a place in that photo, and another sample would need another centre.
const Examples kExamples{
    {.name = "hdr", .tool = Hdr, .sample = kLandscape, .looks = {3}},
    {.name = "blur_mask", .tool = BlurMask, .looks = {3}},
    {.name = "mean_blur_masks", .tool = MeanBlurMasks, .sample = kStill, .firstVersion = 7, .looks = {7}},
    {.name = "lens_mean", .tool = LensMean, .sample = kLandscape, .firstVersion = 7, .looks = {7}},
    {.name = "bokeh", .tool = Bokeh, .firstVersion = 7, .looks = {7}},
    {.name = "focus_zone", .tool = FocusZone, .sample = kLandscape, .firstVersion = 7, .looks = {7}},
    {.name = "circular_blur", .tool = CircularBlur, .firstVersion = 7, .looks = {7}},
    {.name = "zoom_blur", .tool = ZoomBlur, .firstVersion = 7, .looks = {7}},
    {.name = "motion_blur", .tool = MotionBlur, .firstVersion = 7, .looks = {7}},
};

}  // namespace
}  // namespace pixora::host
