// The record that describes one edit to the engine, and one edit back to the host.
//
// To push an edit, make a TrTaskInfo, set eTaskID and the record of that task (task_ids.h names it) and pass
// a pointer to it. The task looks at no other record, so one TrTaskInfo can hold several edits and be pushed
// once for each. Values out of range are stored as they come and switch the task off. To take an edit back,
// clear the task list and push the others again.
//
// Everything a record points to belongs to the host and needs to live only until the call returns, except
// where a field says otherwise. Positions and lengths are pixels of the picture that was set with SetImage,
// in detections and histograms those of the buffer.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>

#include "pixora/image.h"
#include "pixora/task_ids.h"

namespace pixora {

struct HistogramDist;  // results.h

// Masks (or meshes) that one task can use.
inline constexpr int32_t kMaxTaskMasks = 46;

// The mask that limits a task.
//
// TASK_BW_TINT, TASK_BLACK_WHITE_MASK, TASK_BLUR_MASK, TASK_GRAIN and TASK_LENS_BLUR_MASK make the brush that
// they name start full, and strokes take it away; in TASK_DODGE_BURN, TASK_TOOTH_WHITENING and
// TASK_SKIN_SMOOTH it starts empty, whatever its BrushMaskInfo says. It is so for every task that names this
// brush: give each of these a brush of its own.
struct MaskRef {
    int32_t nMaskType = 0;  // MaskType, or the identifier of the tool that made it
    int32_t nMaskID = -1;   // as in the record that was sent with Image_AddEffectInfo (masks.h)

    friend constexpr auto operator<=>(const MaskRef&, const MaskRef&) = default;
};

// One set of values for each mask: entries[i] works through the mask nMaskType[i], nMaskID[i]. Those from
// nCount on are ignored.
template <class Entry, int32_t kFreshMaskID>
struct MaskedEntries {
    constexpr MaskedEntries() {
        for (int32_t& nID : nMaskID) nID = kFreshMaskID;
    }

    Entry entries[kMaxTaskMasks];
    int32_t nMaskType[kMaxTaskMasks] = {};  // as in MaskRef
    int32_t nMaskID[kMaxTaskMasks];
    int32_t nCount = 0;  // 0..46
};

// A rectangle, turned about its top left corner.
struct CropRegion {
    float fAngle = 0.0f;  // degrees; positive turns the picture clockwise
    int32_t nLeft = 0;
    int32_t nTop = 0;
    int32_t nWidth = 0;
    int32_t nHeight = 0;
};

// A colour to show, with the scale and space of its values.
struct MaskColor {
    int32_t nMaskColorR = 0;
    int32_t nMaskColorG = 0;
    int32_t nMaskColorB = 0;
    int32_t nMaskColorBoundary = 65535;  // 255: 8-bit values; otherwise 16-bit values of the working space
    ColorSpace eMaskColorSpace = ROMMRGB_SPACE;  // of 8-bit values: SRGB_SPACE or ROMMRGB_SPACE
};

// ---- Colour ----

// Without a wanted temperature the tint is off too.
struct WhiteBalanceValues {
    int32_t nWhitePointTemperature = 5000;  // as shot, 1667..50000 kelvin; any other fails the render
    int32_t nWhitePointTint = 0;            // as shot
    int32_t nTemperature = 0;  // wanted, 2000..50000 kelvin; a higher one makes the picture warmer
    int32_t nTint = 0;         // wanted, -300..300; a higher one makes the picture more magenta
};

struct WhiteBalanceSetting : WhiteBalanceValues {
    uint8_t bFlag = 1;  // kept for the host
    uint8_t byReserved[159] = {};
};

// One entry without a wanted temperature switches all of them off.
struct WhiteBalanceMaskEntry : WhiteBalanceValues {
    uint8_t byReserved[16] = {};  // kept for the host
};

struct WhiteBalanceMaskSetting : MaskedEntries<WhiteBalanceMaskEntry, 0> {
    uint8_t byReserved[20] = {};
};

struct SaturationSetting {
    int32_t nSaturation = 0;  // -100..100 percent
    uint8_t byReserved[16] = {};
};

struct SaturationMaskSetting : MaskedEntries<SaturationSetting, 0> {
    uint8_t byReserved[16] = {};
};

// Bands: red, orange, yellow, green, aqua, blue, purple, magenta. All values -100..100.
struct HSLColorSetting {
    int32_t nHue[8] = {};
    int32_t nSaturation[8] = {};
    int32_t nLuminance[8] = {};
    int32_t nMasterSaturation = 0;  // all bands
    uint8_t byReserved[16] = {};
};

// A stroke paints its entry in, and the sliders of overlapping masks add up. While one entry is within its
// range, the others count with values up to 1000 either way; beyond that an entry counts as all 0.
struct HSLColorMaskSetting : MaskedEntries<HSLColorSetting, -1> {};

struct HueShiftSetting {
    float fHueShift = 0.0f;  // -1..1 half turns
    uint8_t byReserved[20] = {};
};

struct BWSetting {
    int32_t nLevels[8] = {};  // brightness of each hue band, percent; 0 leaves its grey as it is
    uint8_t byReserved[16] = {};
};

struct BWMaskSetting {
    BWSetting values = {};
    MaskRef mask = {};
    uint8_t byReserved[16] = {};
};

// Turns what the mask covers grey and tones it. Only the hue of the colour matters, unless it is very strong;
// pure grey tones nothing.
struct TintSetting {
    uint16_t RGB[3] = {};  // sRGB, 0..255
    double dAmount = 0.0;  // 0..100 percent
    MaskRef mask = {};
    uint8_t byReserved[16] = {};
};

// A stroke paints its entry in. An entry with amount 0 still turns its mask grey while another has an effect.
struct BWTintMaskSetting {
    TintSetting entries[kMaxTaskMasks] = {};
    int32_t nCount = 0;  // 0..46
    uint8_t byReserved[20] = {};
};

struct SplitToneSetting {
    float fHighlightHue = 0.0f;         // 0..360 degrees
    float fHighlightSaturation = 0.0f;  // 0..100 percent
    float fBalance = 0.0f;              // -100..100: from strong shadows to strong highlights
    float fShadowHue = 0.0f;            // 0..360 degrees
    float fShadowSaturation = 0.0f;     // 0..100 percent
    uint8_t byReserved[4] = {};
};

// The source is a colour as the other edits of light and colour leave it, beside TASK_BLACK_WHITE only white
// balance. Pixels get the target's hue and saturation. They become lighter if its largest linear sample is
// above half of the range, else darker, and almost black below a quarter.
struct ColorReplaceSetting {
    uint16_t nSrcR = 0;
    uint16_t nSrcG = 0;
    uint16_t nSrcB = 0;
    uint16_t nTgtR = 0;
    uint16_t nTgtG = 0;
    uint16_t nTgtB = 0;
    // 0..1, about 0.1 for one garment. Hues within this share of a half turn match, up to five times as many
    // for a pale source, if their saturation is near too. Brightness counts only where one of the two is
    // grey.
    float fSrcTolerance = 0.0f;
    float fTgtTolerance = 0.0f;  // changes no pixel; equal colours with equal tolerances switch the task off
    int32_t nColorSpace = SRGB_SPACE;  // of both colours: SRGB_SPACE (0..255) or ROMMRGB_SPACE (0..65535)
    uint8_t byReserved[16] = {};
};

// A stroke paints its entry in. All entries look at the pixel as it came; the last that matches decides. An
// entry with equal colours still evens out what matches while another one has an effect.
struct ColorReplaceMaskSetting : MaskedEntries<ColorReplaceSetting, -1> {};

// Keeps the picked colour and turns all others grey. The colour is looked for before white balance and tone.
// TASK_COLOR_SPLASH needs no mask; a stroke of a brush that it names turns grey, an erasing one brings colour
// back. TASK_COLOR_SPLASH_MASK works in full wherever its mask is above 0; only an eraser with a flow above
// 50 gets it to 0.
struct ColorSplashSetting {
    // 0..1. Hues within twice its arc sine stay (11 degrees at 0.1) if their saturation, from 0 to 1, differs
    // by less than four times the tolerance. Brightness does not count.
    float fTolerance = 0.0f;
    int32_t nDropperColor[4] = {0, 0, 0, 65535};    // red, green, blue; the fourth is kept for the host
    ColorSpace eDropperColorSpace = ROMMRGB_SPACE;  // SRGB_SPACE (0..255) or ROMMRGB_SPACE (0..65535)
    uint8_t bEnable = 0;                            // 0 switches the task off
    MaskRef mask = {};
    float fHueShift = 0.0f;  // turns the kept colours, -1..1 half turns
    uint8_t byReserved[16] = {};
};

// ---- Tone and light ----

struct ToneSetting {
    double dExposure = 0.0;   // -5..5 EV; one beyond does not switch the task off
    int32_t nRecovery = 0;    // -100..100, as all that follow; positive darkens the highlights
    int32_t nFillLight = 0;   // positive lifts the shadows
    int32_t nWhitePoint = 0;  // positive makes the lights brighter
    int32_t nBlackPoint = 0;  // positive makes the shadows darker
    int32_t nBrightness = 0;
    int32_t nContrast = 0;
    uint8_t byReserved[56] = {};
};

struct ToneMaskEntry {
    double dExposure = 0.0;   // -5..5 EV
    int32_t nBrightness = 0;  // -100..100
    int32_t nContrast = 0;    // -100..100
    uint8_t byReserved[16] = {};
};

// The exposure of the whole picture stands in toneSetting, that of a mask in its entry.
struct ToneMaskHead {
    double dExposure = 0.0;  // written by the engine
    uint8_t byReservedHead[80] = {};
};

struct ToneMaskSetting : ToneMaskHead, MaskedEntries<ToneMaskEntry, 0> {
    uint8_t byReserved[20] = {};
};

// Opens shadows, holds lights and brings out texture.
struct HDRSetting {
    int32_t nHdrParam1 = 0;   // strength of the compression, 0..100
    int32_t nHdrParam2 = 1;   // its radius in 2000ths of the longer side, 1..50
    int32_t nHdrParam3 = 0;   // its balance, from -100 (spares the bright side) to 100 (the dark one)
    float fHdrParam4 = 1.0f;  // gain of the detail, 0..5; 1 leaves it
    int32_t nHdrParam5 = 1;   // its radius, as above
    int32_t nHdrParam6 = 0;   // -100 spares what is lighter than its surroundings, 100 what is darker
    uint8_t byReserved[16] = {};
};

struct DodgeBurnSlot {
    double dExposure = 0.0;    // -12..12, not in EV: weakest in the highlights
    double dSaturation = 0.0;  // 0 derives the saturation, any other value moves it with the exposure
    MaskRef mask = {};         // identifier -1: the slot is not used
};

// Both slots brighten with a positive exposure: the burn slot darkens only with a negative one.
struct DodgeBurnSetting {
    DodgeBurnSlot dodge = {};
    DodgeBurnSlot burn = {};
    uint8_t byReserved[16] = {};
};

// Gamma-encoded values of the working space, as bGammaEncode has them counted: the grey 128 of sRGB is 109.
struct LevelPivots {
    int32_t nInput[5] = {};   // 0..255, rising; all below the first becomes black
    int32_t nOutput[5] = {};  // 0..255; a level outside this range, in or out, fails the render
};

struct LevelSetting {
    int32_t nCount = 0;            // pivots in use, 0..5, the same for all channels
    LevelPivots channels[3] = {};  // red, green, blue
    uint8_t byReserved[16] = {};
};

struct LevelRGBSetting {
    int32_t nCount = 0;  // pivots in use, 0..5
    LevelPivots pivots = {};
    uint8_t byReserved[16] = {};
};

// One tone curve: four regions, points of a free curve, or a finished table in place of both.
struct ChannelSetting {
    int32_t nHighlights = 0;  // -100..100, as the three that follow
    int32_t nLights = 0;
    int32_t nDarks = 0;
    int32_t nShadows = 0;
    float fShadowSplit = 0.25f;     // 0.1..0.7; each split lies 0.05 or more below the next
    float fMiddleSplit = 0.5f;      // 0.2..0.8
    float fHighlightSplit = 0.75f;  // 0.3..0.9
    int32_t nMaxValue = 65535;      // 1..65535, end of the curve's table; renders leave lighter samples alone
    int32_t nPointCount = 0;        // 0 or 2..20; before the first and behind the last the curve is level
    float fPointX[20] = {};         // 0..1 on the scale of LevelPivots, strictly increasing
    float fPointY[20] = {};         // 0..1
    uint8_t bManual = 0;            // use the finished table
    int32_t nManualBoundary = 0;    // largest index and value of the table: 65535, or lighter samples stay
    int32_t nManualCount = 0;       // entries of the table, more than nManualBoundary

    // For linear samples, unlike that of GetToneCurveInfo, which is for drawing. The host's when it pushes a
    // curve. In a record that the engine filled it belongs to the engine and lives until the buffer is
    // unregistered (for the engine's own task list: until the engine object is gone).
    const int32_t* pnManualMappingTable = nullptr;
    uint8_t byReserved[16] = {};
};

struct ToneCurveSetting {
    ChannelSetting channels[3] = {};  // red, green, blue
};

struct CameraCorrectTableEntry {
    uint8_t byReserved[12] = {};
    int32_t nHueOffset = 0;  // hundredths of a degree
    double dSaturationFactor = 1.0;
    double dValueFactor = 1.0;  // kept for the host
};

struct CameraCorrectSetting {
    int32_t nHueDivisions = 0;  // the product of the three is at most 2^20; all 0: no table
    int32_t nSatDivisions = 0;
    int32_t nValDivisions = 0;
    double dExposure = 0.0;  // EV; comes before the tone task's, up to version 7 added to that
    int32_t nBlacks = 0;     // -100..100; like the contrast, it counts only with a table
    int32_t nReserved0 = 0;
    int32_t nContrast = 0;  // -100..100
    int32_t nReserved1 = 0;

    // Hue slowest, value fastest, of linear samples. Entry i of n stands at i / n of the range; the last
    // saturation and value hold to its end. Owned like pnManualMappingTable of ChannelSetting.
    const CameraCorrectTableEntry* pTable = nullptr;
};

struct ClaritySetting {
    int32_t nClarity = 0;  // -100..100: contrast of the midtones over a 64th of the shorter side
    uint8_t byReserved[16] = {};
};

struct ClarityMaskSetting : MaskedEntries<ClaritySetting, 0> {
    uint8_t byReserved[16] = {};
};

// ---- Detail ----

// Beside a positive amount, a value out of range fails the render with E_INVALIDARG. Sharpness is judged at
// full size: a preview shows more of it, or less.
//
//     nOutputMode  shows
//     0            the sharpened picture
//     1            its lightness, in grey
//     2, 3         the edges that count, around nGrayLevel
//     4            the mask: white where it sharpens in full
//     others       the picture as it was
struct SharpnessSetting {
    int32_t nAmount = 0;       // 0..100 percent
    float fRadius = 0.0f;      // 1..15 pixels, to be set: 0 fails the render; it shows from 2 on
    float fInfoRadius = 8.0f;  // 1..15, radius of the analysis before sharpening
    int32_t nDetail = 0;       // 0..100 percent, edges weaker than this stay as they are
    int32_t nMask = 0;         // 0..100, keeps flat areas from being sharpened
    int32_t nOutputMode = 0;
    int32_t nGrayLevel = 0;  // up to the largest sample; 0 stands for 70 percent of that
    uint8_t byReserved[16] = {};
};

struct SharpnessMaskEntry {
    int32_t nAmount = 0;          // -100..100, negative softens
    float fRadius = 12.0f;        // 1..15; that of the first mask counts for all
    uint8_t byReserved[16] = {};  // kept for the host
};

struct SharpnessMaskSetting : MaskedEntries<SharpnessMaskEntry, 0> {
    uint8_t byReserved[16] = {};
};

// An amount is the noise to remove: its deviation in thousandths of the range of the linear samples' square
// roots. One for luminance grows faster above 60, up to a deviation of 150 at 100, for the highest
// sensitivities; one for colour counts 1.9 times, as much as the working space weakens colour noise. 20 to 40
// suit a photo taken in poor light; Detect_AutoDenoise measures them, best on the full-size buffer. A detail
// of 100 keeps half of what would be removed. Beside a positive amount, any of the five values outside 0..100
// fails the render with E_INVALIDARG. The work is done by a companion module (companions/module.h), whatever
// the filter types say; without it the render fails.
struct NoiseSetting {
    int32_t nLAmount = 0;      // grain: noise of the luminance
    int32_t nLHostValue1 = 0;  // kept for the host, as the other host values
    int32_t nLDetail = 0;      // of the finest grain
    int32_t nLHostValue2 = 0;
    int32_t nLThird = 0;  // detail of the coarser grain, from effect version 5 on
    int32_t nLFilterType = 4;
    int32_t nCAmount = 0;  // blotches: noise of the colours
    int32_t nCHostValue1 = 0;
    int32_t nCDetail = 0;  // of blotches of all sizes
    int32_t nCHostValue2 = 0;
    int32_t nCFilterType = 4;
    float resize_ratio = 1.0f;  // send 1: on a buffer of another size the engine puts its scale here
    int32_t raw_iso_speed = 0;  // ISO speed of a raw picture, 0 if unknown
    uint8_t byReserved[16] = {};
};

struct NoiseMaskSetting : MaskedEntries<NoiseSetting, -1> {
    uint8_t byReserved[64] = {};
};

// The next four serve BrushEffect and GradientEffect, which edit nothing and check only nCount.
struct LocalAdjustment {
    uint8_t byReserved0[32] = {};
    float fRadius = 12.0f;
    uint8_t byReserved1[8] = {};
    int32_t nWhitePointTemperature = 5000;
    uint8_t byReserved2[24] = {};
};

struct BrushEffectSetting {
    LocalAdjustment adjustments[23] = {};
    uint8_t byReserved0[92] = {};
    int32_t nCount = 0;  // 1..23
    uint8_t byReserved1[92] = {};
    MaskColor colors[23] = {};
    uint8_t byReserved2[112] = {};
};

struct GradientEffectEntry {
    uint8_t byReserved0[20] = {};
    MaskColor color = {};
    uint8_t byReserved1[16] = {};
};

struct GradientEffectSetting {
    LocalAdjustment adjustments[23] = {};
    GradientEffectEntry gradients[23] = {};
    uint8_t byReserved0[92] = {};
    int32_t nCount = 0;  // 1..23
    uint8_t byReserved1[16] = {};
};

// Grain everywhere is dAmount and mask = {MASK_TYPE_BRUSH, 99}, with a number that no brush has; nothing
// needs to be sent. A buffer of another size than the picture's shows 65 percent of it.
struct GrainSetting {
    double dAmount = 0.0;        // 0..100 percent
    double dGrainParam2 = 25.0;  // this and the next change nothing
    double dGrainParam3 = 50.0;
    uint8_t byReserved0[32] = {};
    MaskRef mask = {};
    uint8_t byReserved1[16] = {};
    BrushEffectSetting reservedBrush = {};  // not read
};

// Also one entry of MeanBlurMaskSetting.
struct BlurMaskSetting {
    double dAmount = 0.0;  // radius in percent of a hundredth of the longer side
    MaskRef mask = {};
    uint8_t byReserved[16] = {};
};

struct MeanBlurMaskSetting {
    BlurMaskSetting entries[kMaxTaskMasks] = {};  // each blurs what the one before has left
    int32_t nCount = 0;                           // 0..46
    uint8_t byReserved[20] = {};
};

enum LensBlurType : int32_t {
    LENS_BLUR_MEAN = 0,
    LENS_BLUR_BOKEH = 1,     // this and the others take no light from what the mask leaves out, so a sharp
    LENS_BLUR_CIRCULAR = 2,  // subject does not shine into them; under a focus mask they take all light, and
    LENS_BLUR_ZOOM = 3,      // bokeh grows with the mask
    LENS_BLUR_TYPE4 = 4,     // motion; any higher type has no effect
};

struct BokehSetting {
    int32_t nStrength = 0;  // radius in 5000ths of the longer side, 0..100
    int32_t mode = 0;       // 0: the plain mean; others: lights stand out
    int32_t shape = 0;      // 1: a hexagon with corners left and right; others: a disc
};

// A blur along circles about a point, or along lines from it. Values beyond a range count as its end.
struct RadialBlurSetting {
    float fInfo0 = 0.0f;     // column of the point; at most the longer side outside the picture
    float fInfo1 = 0.0f;     // row of the point
    float fStrength = 0.0f;  // 0..100: an arc of a fifth as many degrees, or a zoom by exp(strength / 400)
    float fBlurDirection = 0.0f;  // -1..1; 0 trails to both sides, 1 only clockwise or outward
};

struct LensBlurType4Setting {
    int32_t nValue = 0;   // length of the motion in pixels, at most the longer side; the sign is ignored
    float fValue = 0.0f;  // its direction in degrees clockwise, 0 is level
};

struct LensBlurParams {
    int32_t eBlurType = LENS_BLUR_MEAN;  // LensBlurType; decides which of the others count
    double dAmount = 0.0;                // as in BlurMaskSetting
    BokehSetting settingBokeh = {};
    RadialBlurSetting settingCircular = {};
    RadialBlurSetting settingZoom = {};
    LensBlurType4Setting settingType4 = {};
};

struct LensBlurMaskSetting {
    MaskRef mask = {};
    LensBlurParams params = {};
    uint8_t byReserved[8] = {};
};

// ---- Geometry ----

// What stays of the picture. Scaled to the buffer, it is the size of the output of a whole render. It lies
// within the picture, also when it is turned; otherwise the render answers E_INVALIDARG. A preview is less
// strict, since its sides are rounded: limit a crop that was drawn there to the picture, or the export fails.
struct CropRotateSetting : CropRegion {
    uint8_t byReserved[16] = {};
};

// TASK_VIGNETTE runs in front of the lens correction and bends with it. TASK_POST_VIGNETTE follows the crop
// and ignores nMode; before version 6 it takes an output in the working space for sRGB. Except there from
// version 6 on, the amount passes through the curve of the midpoint, so small ones do little: -30 at midpoint
// 50 less than a tenth.
struct VignetteSetting {
    int32_t nAmount = 0;     // -100..100, negative darkens the edges
    int32_t nMidpoint = 0;   // 0..100, larger values keep the effect nearer to the edges
    int32_t nFeather = 100;  // 0..100, 0 is a hard edge
    int32_t nRoundness = 0;  // -100..100; 0 follows the frame, 100 is a circle, -100 a rectangle, which shows
                             // more on buffers with a side below 300 pixels
    int32_t nMode = 1;       // 0 by tone curve, 1 by blending toward white or black
    int32_t nCropWidth = 0;  // this and the next two are kept for the host: the engine knows the crop
    int32_t nCropHeight = 0;
    MVRECT rectCropROI = {};
    uint8_t byReserved[16] = {};
};

// f(r) = 1 + dK1 r^2 + dK2 r^4 + dK3 r^6, with r the distance from the centre. What the photo shows at r
// moves to r f(r), red and blue against green; vignetting multiplies by f(r). Three zeros in params1 switch
// the polynomial off, in params2 the blend; a dK1 of 1e-9 is neutral in it.
//
// For the distortion r is 1 at the corners of the corrected picture, unless LensProfileEntry says otherwise.
// A profile whose r is 1 at those of the photo, and f(1) below 1, becomes dK1 f(1)^2, dK2 f(1)^4, dK3 f(1)^6.
struct LensPolynomial {
    double dK1 = 0.0;
    double dK2 = 0.0;
    double dK3 = 0.0;
    double dScale = 1.0;   // 0 or less in params1 switches the polynomial off
    double dWeight = 0.5;  // share of its entry in the blend of both entries
};

struct LensProfileEntry {
    double dRadiusScaleNum = 1.0;  // the quotient, limited to 0..1, is r at the corners; read in params1 only
    double dRadiusScaleDen = 1.0;
    LensPolynomial distortion = {};
    LensPolynomial chromaticRed = {};
    LensPolynomial chromaticBlue = {};
    LensPolynomial vignetting = {};
};

// Manual amounts are made for -100..100 but not limited. The red and blue polynomials are scaled to fill the
// picture as that of the distortion is, and the two amounts alone make GetCropRegion give up a few pixels.
// Crops, centres of blurs, histograms, the map queries and some masks (masks.h) count in the corrected
// picture, all else in the uncorrected one. Empty corners are opaque grey.
struct LensCorrectRecord {
    int32_t nDistortion = 0;  // positive shrinks the middle of the picture; the corners stay
    int32_t nVertical = 0;    // perspective; 100 tilts by 35 degrees
    int32_t nHorizontal = 0;
    int32_t nChromaticRed = 0;      // positive enlarges the middle of the red channel
    int32_t nChromaticBlue = 0;     // positive shrinks that of the blue one
    LensProfileEntry params1 = {};  // lens profile, for example of the two nearest focal lengths
    LensProfileEntry params2 = {};
};

struct MeshWarpSetting {
    int32_t nWarpMaskID[kMaxTaskMasks] = {};  // meshes to apply, in the order in which they were sent
    int32_t nCount = 0;                       // 0..46
};

struct LiquifySetting {
    int32_t nLiquifyParam = 0;  // kept for the host
    int32_t nWarpMaskID = -1;   // strokes to apply
    int32_t nBrushMaskID = -1;  // strokes of LIQUIFY_PROTECT that hold them back; negative: none
};

// ---- Retouch ----

// Covers a disc with another one. Each spot is made on the picture as the earlier ones left it; alpha stays.
// A render answers E_INVALIDARG for a value out of range, for radius plus feather outside 1..4096 (a heal:
// 1..4094), and for a disc that lies wholly outside the picture.
//
// A clone leaves out source pixels outside the picture, and those of four zeros unless the pixel they would
// cover has alpha 0 too. A heal keeps the source's texture and takes the colour of the spot's surroundings;
// it works on 8-bit sRGB, so what it changes stays within sRGB. The search for a source suits it to nStyle;
// it looks two to three times as far away as the spot reaches with its feather.
struct SpotSetting {
    int32_t nSrcX = 0;  // centre of the place to copy from
    int32_t nSrcY = 0;
    int32_t nDstX = 0;  // centre of the spot
    int32_t nDstY = 0;
    int32_t nRadius = 0;
    int32_t nStyle = 0;    // 0 clone, 1 heal
    int32_t nOpacity = 1;  // 0..100 percent; note that a fresh record has next to none
    int32_t nFeather = 0;  // width of the soft rim around the radius
    uint8_t byReserved[16] = {};
};

// An object to clone, or to remove by filling its place; a wrinkle is one too. It is made on 16-bit sRGB, so
// what it changes stays within sRGB, and from the picture with its spots and earlier objects gone.
// Pushed again with the same mask, it replaces its earlier version.
//
// Leave room in the box for the selection's feather, which is cut there. Where the source of a fill leaves
// the picture, that part of the object stays. A render answers E_INVALIDARG for a selection that was not sent
// and for a box that is empty or, at either place, wholly outside; E_POINTER without the companion module.
//
//     nCloneMode  lays in
//     0           the source, with its mean colour matched to the surroundings
//     1, others   the source's texture, meeting the surroundings without a seam
//     2           the source as it is
//     3, 4        as 1, where that darkens; where that lightens, which suits wrinkles
struct TrObjectInfo {
    int32_t nMaskTaskID = 0;  // TASK_BRUSH, TASK_GRADIENT or TASK_SELECTION; only tells objects apart
    int32_t nMaskID = 0;      // always that of a selection
    int32_t nSelectX = 0;     // box around the object
    int32_t nSelectY = 0;
    int32_t nSelectWidth = 0;
    int32_t nSelectHeight = 0;
    int32_t nReserved0 = 0;
    int32_t nShiftX = 0;  // where the box goes, or where the filling comes from
    int32_t nShiftY = 0;
    int32_t nShiftWidth = 0;  // kept for the host
    int32_t nShiftHeight = 0;
    int32_t nReserved1 = 0;
    int32_t bFillSelection = 0;  // 0 copies the object to its new place, otherwise its own place is filled
    float fScale = 1.0f;         // of the other place, about its centre; 0 or less is refused at the push
    int32_t nCloneMode = 1;
    int32_t nReserved2[4] = {};
};

// Where Detect_Redeye looks for a pupil.
struct RedEyeDetectionSetting : CropRegion {
    uint8_t byReserved[36] = {};
};

// A pupil: an ellipse with a soft rim. A render answers E_INVALIDARG for a core that is negative or larger
// than the rim, and for a level out of range.
struct RedEyeRecoverySetting {
    int32_t nCx = 0;  // the centre
    int32_t nCy = 0;
    int32_t nMajor = 0;  // half axes of the core, horizontal and vertical before the rotation
    int32_t nMinor = 0;
    float fAngle = 0.0f;  // degrees
    int32_t nReserved0 = 0;
    double dWorkValue1 = 0.0;  // this and the next are kept for the host; the detection sets them to 0
    double dWorkValue2 = 0.0;
    int32_t nOutMajor = 0;  // half axes of the rim
    int32_t nOutMinor = 0;
    int32_t nDarkenLevel = 0;  // 0..100, larger values make the pupil darker
    int32_t nReserved1 = 0;
    double dAveLumi = 0.0;        // kept for the host
    int32_t nDetectionLevel = 0;  // detected: 100 or 80 a red pupil, 70 or 50 a guess, better in a close box
    uint8_t byReserved[20] = {};
};

// An amount beyond -255..255 switches the task off.
struct ToothSetting {
    int32_t nAmount = 0;      // 0..100, takes colour away and brightens; 0 only brightens, as much as 20
    int32_t nThreshold = -1;  // 0..65535, linear; darker pixels only lose colour; negative: task off
    MaskRef mask = {};
    uint8_t byReserved[16] = {};
};

// Lays the colour over the picture: half under a full mask, 70 percent under a full gradient.
struct ShowMaskSetting {
    MaskRef mask = {};
    MaskColor color = {};
    uint8_t byReserved[36] = {};
};

// ---- Faces ----

struct SkinSmoothSetting {
    int32_t nAmount = 0;  // 0..100 percent
    int32_t nLevel = 0;   // 0..100, larger values smooth coarser structures
    MaskRef mask = {};
    uint8_t byReserved[16] = {};
};

// From effect version 6 on. What looks like the colour under the dropper counts as skin; it is found after
// white balance and tone, and follows a lens correction but no warps.
struct SkinToneSetting {
    uint16_t OriColor[3] = {};  // as picked; the engine itself reads the colour under the dropper
    uint16_t DstColor[3] = {};  // wanted red, green, blue of the working space, 0..65535; black fails
    // 0..100, how far from the dropper's a colour counts as skin; 0 switches the task off.
    float fRange = 0.0f;
    float fAmount = 0.0f;  // percent, also of the next three; it counts as 0 where both colours are the same
    float fWarmth = 0.0f;  // -100..100, towards yellow
    float fTint = 0.0f;    // -100..100, towards magenta
    float fWhiten = 0.0f;  // -100..100, makes the skin paler; a negative one also dims its highlights
    MaskRef mask = {};  // may stay fresh; strokes of the brush of this identifier add to the skin or erase it
    // Where OriColor was picked. It comes back as it was sent, not in pixels of the buffer.
    int32_t nDropperX = 0;
    int32_t nDropperY = 0;
    int32_t nShowMask = 0;  // leaves the colours, and shows in alpha what counts as skin
    uint8_t byReserved[16] = {};
};

struct FaceAmount {
    int32_t nAmount = 0;  // percent; 0 leaves the face as it is
    int32_t nFaceID = 0;  // as in FaceFeaturePoints
};

// One entry for each face, in an array of the host. Getting such a task back writes into that array, and
// answers E_INVALIDARG unless nArraySize is the task's number of faces.
struct FaceEffectSetting {
    FaceEffectSetting() = default;
    FaceEffectSetting(const FaceEffectSetting&) = default;
    FaceEffectSetting& operator=(const FaceEffectSetting&) = default;
    virtual ~FaceEffectSetting() = default;

    FaceAmount* pArray = nullptr;
    int32_t nArraySize = 0;
};

struct EyeEnlargeSetting : FaceEffectSetting {};
struct FaceThinningSetting : FaceEffectSetting {};
struct EyeBagRemovalSetting : FaceEffectSetting {};

// ---- Queries ----

// Where the next render puts its picture; push it again for each render. The memory belongs to the host. It
// has room for the whole region, and with a crop exactly the size of the result. The format is PF_BGR24,
// PF_BGRA32 or PF_BGRA64.
struct OutputBufferSetting {
    uint8_t* pBuffer = nullptr;    // one block, or
    uint8_t** ppBuffer = nullptr;  // one pointer for each row; this table too stays until the render is done
    int32_t bChunk = 0;            // 0: pBuffer counts, otherwise ppBuffer
    int32_t nWidth = 0;
    int32_t nHeight = 0;
    int32_t nStride = 0;  // bytes
    PixelFormat ePixelFormat = PF_BGRA32;
    ColorSpace eColorSpace = SRGB_SPACE;
    uint8_t byReserved[16] = {};
};

// Counts the levels of the working space, where colours that clip in sRGB do not. For those of the picture as
// it is shown, call GetHistogram on the output.
struct HistogramSetting {
    HistogramDist* pHistogramDist = nullptr;  // the host's, filled by the next render

    // What is counted, from the corner of the rendered region; nothing if it is empty, and a render fails if
    // it lies outside. With a crop, what that leaves is counted in its place.
    CropRegion region = {};
    uint8_t byReserved[32] = {};
};

struct VelmorPropertySetting {
    uint64_t nProperty = 0;  // handed to the denoise library; the engine's own ignores it
};

// One edit: its task, its version, and the record of each task.
struct TrTaskInfo {
    TrTaskInfo();  // every field at its default
    TrTaskInfo(const TrTaskInfo&) = default;
    TrTaskInfo& operator=(const TrTaskInfo&) = default;

    TaskID eTaskID = TASK_NONE;
    int32_t eEffectVersion = EFFECT_VERSION_LATEST;  // EffectVersion

    WhiteBalanceSetting whiteBalanceSetting;
    WhiteBalanceMaskSetting whiteBalanceMaskSetting;
    ToneSetting toneSetting;
    HDRSetting hdrSetting;
    ToneMaskSetting toneMaskSetting;
    ToothSetting toothSetting;
    DodgeBurnSetting dodgeBurnSetting;
    TintSetting tintSetting;
    BWTintMaskSetting bwTintMaskSetting;
    BWMaskSetting bwMaskSetting;
    BlurMaskSetting blurMaskSetting;
    MeanBlurMaskSetting meanBlurMaskSetting;
    LensBlurMaskSetting lensBlurMaskSetting;
    GrainSetting grainSetting;
    RedEyeDetectionSetting redEyeDetectionSetting;
    RedEyeRecoverySetting redEyeRecoverySetting;
    LevelSetting levelSetting;
    LevelRGBSetting levelRGBSetting;
    ToneCurveSetting toneCurveSetting;
    ChannelSetting toneCurveRGBSetting;
    ClaritySetting claritySetting;
    ClarityMaskSetting clarityMaskSetting;
    SaturationSetting saturationSetting;
    uint8_t byReserved[24] = {};
    SaturationMaskSetting saturationMaskSetting;
    HSLColorSetting hslColorSetting;
    HSLColorMaskSetting hslColorMaskSetting;
    CropRotateSetting cropRotateSetting;
    NoiseSetting noiseSetting;
    NoiseMaskSetting noiseMaskSetting;
    SharpnessSetting sharpnessSetting;
    SharpnessMaskSetting sharpnessMaskSetting;
    VignetteSetting vignetteSetting;
    LensCorrectRecord lensCorrectSetting;
    BWSetting bwSetting;
    ColorSplashSetting colorSplashSetting;
    ColorSplashSetting colorSplashMaskSetting;
    HueShiftSetting hueShiftSetting;
    SpotSetting spotSetting;
    TrObjectInfo objectSetting;
    TrObjectInfo wrinkleSetting;
    GradientEffectSetting reservedGradient;  // not read
    ShowMaskSetting showMaskSetting;
    SkinSmoothSetting skinSmoothSetting;
    SkinToneSetting skinToneSetting;
    MeshWarpSetting meshWarpSetting;
    LiquifySetting liquifySetting;
    ColorReplaceSetting colorReplaceSetting;
    ColorReplaceMaskSetting colorReplaceMaskSetting;
    SplitToneSetting splitToneSetting;
    CameraCorrectSetting cameraCorrectSetting;
    EyeEnlargeSetting eyeEnlargeSetting;
    FaceThinningSetting faceThinningSetting;
    EyeBagRemovalSetting eyeBagRemovalSetting;
    VelmorPropertySetting velmorPropertySetting;
    OutputBufferSetting outputBufferSetting;
    HistogramSetting histogramSetting;

private:
    struct FieldDefaults {};
    constexpr explicit TrTaskInfo(FieldDefaults) {}

    union Fresh;
    static const Fresh s_Fresh;
};

// Copying a finished record is faster than setting thousands of fields. This one is never destroyed,
// as threads may need it until the process is gone.
union TrTaskInfo::Fresh {
    constexpr Fresh() : info(FieldDefaults{}) {}
    constexpr ~Fresh() {}
    TrTaskInfo info;
};
inline constinit const TrTaskInfo::Fresh TrTaskInfo::s_Fresh;
inline TrTaskInfo::TrTaskInfo() : TrTaskInfo(s_Fresh.info) {}

}  // namespace pixora
