// Identifiers of everything the engine can do to a picture, and the versions in which it does it.
#pragma once

#include <cstdint>

namespace pixora {

// The low four bits tell the kind: 1 adjustment of the picture, 2 local tool, 3 query, 4 detection, 5
// internal step, 7 state of the denoise library, 8 face. Comments name the record of TrTaskInfo that a task
// reads, and its first effect version unless that is 3.
enum TaskID : int32_t {
    TASK_NONE = 0,

    // Tone
    TASK_TONE = 65,             // toneSetting
    TASK_TONE_MASK = 81,        // toneMaskSetting, toneSetting
    TASK_EXPOSURE_MASK = 513,   // toneMaskSetting, toneSetting
    TASK_LIGHT = 465,           // toneSetting: nRecovery, nFillLight; for old files, always as in version 3
    TASK_LEVEL = 97,            // levelSetting
    TASK_LEVEL_RGB = 321,       // levelRGBSetting
    TASK_TONE_CURVE = 369,      // toneCurveSetting
    TASK_TONE_CURVE_RGB = 385,  // toneCurveRGBSetting
    TASK_CAMERA_CORRECT = 609,  // cameraCorrectSetting
    TASK_HDR = 0x100241,        // hdrSetting
    TASK_CLARITY = 225,         // claritySetting
    TASK_CLARITY_MASK = 241,    // clarityMaskSetting
    TASK_DODGE_BURN = 353,      // dodgeBurnSetting

    // Colour
    TASK_WHITE_BALANCE = 33,        // whiteBalanceSetting
    TASK_WHITE_BALANCE_MASK = 49,   // whiteBalanceMaskSetting
    TASK_SATURATION = 257,          // saturationSetting
    TASK_SATURATION_MASK = 273,     // saturationMaskSetting
    TASK_HSL_COLOR = 113,           // hslColorSetting
    TASK_HSL_COLOR_MASK = 481,      // hslColorMaskSetting
    TASK_HUE_SHIFT = 737,           // hueShiftSetting; from 8
    TASK_BLACK_WHITE = 17,          // bwSetting
    TASK_BLACK_WHITE_MASK = 417,    // bwMaskSetting
    TASK_BW_TINT = 401,             // tintSetting
    TASK_BW_TINT_MASKS = 673,       // bwTintMaskSetting; from 7
    TASK_SPLIT_TONE = 593,          // splitToneSetting
    TASK_COLOR_REPLACE = 545,       // colorReplaceSetting
    TASK_COLOR_REPLACE_MASK = 561,  // colorReplaceMaskSetting
    TASK_COLOR_SPLASH = 705,        // colorSplashSetting; from 8
    TASK_COLOR_SPLASH_MASK = 721,   // colorSplashMaskSetting; from 8
    TASK_SHOW_MASK = 305,           // showMaskSetting

    // Detail
    TASK_SHARPNESS = 129,        // sharpnessSetting
    TASK_SHARPNESS_MASK = 145,   // sharpnessMaskSetting
    TASK_NOISE = 0x1000A1,       // noiseSetting
    TASK_NOISE_MASK = 0x1001F1,  // noiseMaskSetting
    TASK_GRAIN = 641,            // grainSetting; from 6
    TASK_BLUR_MASK = 433,        // blurMaskSetting
    TASK_MEAN_BLUR_MASKS = 689,  // meanBlurMaskSetting; from 7
    TASK_LENS_BLUR_MASK = 657,   // lensBlurMaskSetting; from 7

    // Geometry
    TASK_CROP_ROTATE = 209,    // cropRotateSetting
    TASK_LENS_CORRECT = 193,   // lensCorrectSetting
    TASK_VIGNETTE = 177,       // vignetteSetting
    TASK_POST_VIGNETTE = 289,  // vignetteSetting; follows the crop
    TASK_MESH_WARP = 226,      // meshWarpSetting
    TASK_LIQUIFY = 529,        // liquifySetting

    // Retouch and faces
    TASK_SPOT_REMOVE = 18,       // spotSetting
    TASK_OBJECT_REMOVE = 146,    // objectSetting
    TASK_WRINKLE_REMOVE = 210,   // wrinkleSetting
    TASK_RED_EYE_RECOVERY = 34,  // redEyeRecoverySetting
    TASK_TOOTH_WHITENING = 337,  // toothSetting
    TASK_SKIN_SMOOTH = 449,      // skinSmoothSetting
    TASK_SKIN_TONE = 625,        // skinToneSetting; from 6
    TASK_EYE_ENLARGE = 24,       // eyeEnlargeSetting; from 7
    TASK_FACE_THINNING = 40,     // faceThinningSetting; from 7
    TASK_EYE_BAG_REMOVAL = 56,   // eyeBagRemovalSetting; from 7

    // Queries, answered by the next render. A render that is refused leaves them waiting, and with them their
    // pointers to the host's memory: call Image_ClearTask before that memory goes.
    TASK_OUTPUT_BUFFER = 19,              // outputBufferSetting
    TASK_HISTOGRAM = 35,                  // histogramSetting, as all histograms; counts the result
    TASK_LEVEL_HISTOGRAM = 51,            // in front of TASK_LEVEL
    TASK_LEVEL_RGB_HISTOGRAM = 99,        // in front of TASK_LEVEL_RGB
    TASK_TONE_CURVE_HISTOGRAM = 115,      // in front of both curves; all channels show the highest count
    TASK_TONE_CURVE_RGB_HISTOGRAM = 131,  // between TASK_TONE_CURVE_RGB and TASK_TONE_CURVE
    TASK_HSL_TAT_MAP = 67,                // no record; fills what Query_TATMapInfo reads
    TASK_TONE_CURVE_TAT_MAP = 291,        // no record; fills what Query_ToneCurveTATMapInfo reads
    TASK_DROPPER_TEMPERATURE = 83,        // not pushed: see Query_ColorTemperature

    // Detections. A host calls the Detect_ methods; a pushed one answers nothing.
    TASK_DETECT_AUTO_TONE = 20,
    TASK_DETECT_AUTO_WHITE_BALANCE = 36,
    TASK_DETECT_RED_EYE = 52,  // redEyeDetectionSetting
    TASK_DETECT_SPOT = 68,     // spotSetting
    TASK_DETECT_AUTO_DENOISE = 84,
    TASK_DETECT_AUTO_SATURATION = 100,

    // Tools that make masks; they are not pushed, but name a kind of mask in MaskRef and EffectInfo
    TASK_GRADIENT = 50,
    TASK_BRUSH = 66,
    TASK_BRUSH_LIST = 82,
    TASK_SELECTION = 194,

    // Steps that the engine derives from the tasks above; a host does not push them
    TASK_CACHE_BUFFER = 21,
    TASK_NOISE_INFO = 37,
    TASK_SHARPNESS_INFO = 53,
    TASK_VIGNETTE_MASK = 69,
    TASK_CREATE_BRUSH = 85,
    TASK_ADD_BRUSH_POINT = 98,
    TASK_LENS_CORRECT_INFO = 101,
    TASK_RELEASE_DENOISE = 117,
    TASK_BLUR_INFO = 133,
    TASK_LIGHT_INFO = 259,
    TASK_HDR_INFO = 275,
    TASK_SKIN_TONE_INFO = 323,
    TASK_EYE_BAG_REMOVAL_INFO = 339,
    TASK_COLOR_SPLASH_INFO = 355,
    TASK_COLOR_SPLASH_MASK_INFO = 371,
    TASK_CAMERA_CORRECT_EXPOSURE = 753,
    TASK_GENERATE_SPOT = 261,
    TASK_APPLY_SPOT = 130,
    TASK_GENERATE_OBJECT = 149,
    TASK_APPLY_OBJECT = 178,
    TASK_GENERATE_WARP = 290,
    TASK_APPLY_WARP = 306,

    // State of the denoise and HDR library in PROPERTY_VIDEO_MODE
    TASK_VELMOR_PROPERTY = 39,           // velmorPropertySetting; from 5
    TASK_VELMOR_DENOISE = 55,            // derived from TASK_NOISE
    TASK_VELMOR_HDR = 71,                // derived from TASK_HDR
    TASK_VELMOR_NEW_SEGMENT = 0x100017,  // no record; from 5; a new segment of a film begins
};

// How a task renders. An edit stored with its version keeps its look; versions in between and above use the
// nearest lower one that the task has.
enum EffectVersion : int32_t {
    EFFECT_VERSION_3 = 3,
    EFFECT_VERSION_4 = 4,
    EFFECT_VERSION_5 = 5,
    EFFECT_VERSION_6 = 6,
    EFFECT_VERSION_7 = 7,
    EFFECT_VERSION_8 = 8,
    EFFECT_VERSION_9 = 9,
    EFFECT_VERSION_LATEST = EFFECT_VERSION_9,
};

}  // namespace pixora
