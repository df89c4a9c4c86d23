/*
 * Turns task IDs into readable names, narrow for one lookup and wide for the other. Both go
 * through Find, which scans one constant table, and both fall back to a text with the ID in
 * hexadecimal when there is no row or the row lacks the kind of name asked for. The narrow lookup
 * returns a string of its own, while the wide one returns a pointer, either into the table or to a
 * buffer that belongs to the calling thread.
 */
#include "runtime/task_names.h"

#include <algorithm>
#include <cstdio>
#include <cwchar>
#include <iterator>

#include "pixora/task_ids.h"

namespace pixora {
namespace {

// One row of the table. The rows are filled by position, so the order of the fields must stay ID,
// narrow name, wide name.
struct TaskName {
    int32_t nTaskID;
    const char* name;         // null: the task has a wide name only
    const wchar_t* wideName;  // null: the task has a narrow name only
};

// Fills both name fields from one literal by pasting an L in front of it: BOTH("Tone") becomes
// "Tone", L"Tone". The argument must therefore be a string literal, and the two names cannot drift
// apart.
#define BOTH(name) name, L##name
// The rows need no order, because the search goes from the first to the last. If two rows had the
// same ID, the later one would never be found. A task with only one kind of name is written
// without BOTH, with nullptr in the other place.
constexpr TaskName kTaskNames[] = {
    {TASK_BLACK_WHITE, BOTH("BlackAndWhite")},
    {TASK_WHITE_BALANCE, BOTH("WhiteBalance")},
    {TASK_WHITE_BALANCE_MASK, BOTH("WhiteBalance Mask")},
    {TASK_TONE, BOTH("Tone")},
    {TASK_TONE_MASK, BOTH("Tone Mask")},
    {TASK_LEVEL, BOTH("Level")},
    {TASK_HSL_COLOR, BOTH("HSL Color")},
    {TASK_SHARPNESS, BOTH("Sharpness")},
    {TASK_SHARPNESS_MASK, BOTH("Sharpness Mask")},
    {TASK_VIGNETTE, BOTH("Vignette")},
    {TASK_LENS_CORRECT, BOTH("Lens Correct")},
    {TASK_CROP_ROTATE, BOTH("CropRotate")},
    {TASK_CLARITY, BOTH("Clarity")},
    {TASK_CLARITY_MASK, BOTH("Clarity Mask")},
    {TASK_SATURATION, BOTH("Saturation")},
    {TASK_SATURATION_MASK, BOTH("Saturation Mask")},
    {TASK_POST_VIGNETTE, BOTH("Post Vignette")},
    {TASK_SHOW_MASK, "Show Mask", nullptr},
    {TASK_LEVEL_RGB, BOTH("Level RGB")},
    {TASK_TOOTH_WHITENING, BOTH("White Tooth")},
    {TASK_DODGE_BURN, BOTH("Dodge Burn")},
    {TASK_TONE_CURVE, BOTH("Tone Curve")},
    {TASK_TONE_CURVE_RGB, BOTH("Tone Curve RGB")},
    {TASK_BW_TINT, BOTH("BWTint single mask")},
    {TASK_SKIN_SMOOTH, BOTH("Skin Smooth")},
    {TASK_LIGHT, "Light", nullptr},
    {TASK_HSL_COLOR_MASK, "HSL Color Mask", nullptr},
    {TASK_EXPOSURE_MASK, "Exposure Mask", nullptr},
    {TASK_SPLIT_TONE, BOTH("Split Tone")},
    {TASK_CAMERA_CORRECT, BOTH("Camera Correct")},
    {TASK_SKIN_TONE, BOTH("Skin Tone")},
    {TASK_GRAIN, BOTH("Grain")},
    {TASK_LENS_BLUR_MASK, BOTH("Lens Blur Mask")},
    {TASK_BW_TINT_MASKS, BOTH("BWTint multiple mask")},
    {TASK_MEAN_BLUR_MASKS, BOTH("Mean Blur multiple mask")},
    {TASK_COLOR_SPLASH, BOTH("Color splash")},
    {TASK_COLOR_SPLASH_MASK, BOTH("Mask Color splash")},
    {TASK_HUE_SHIFT, BOTH("Hue shift")},
    {TASK_NOISE, BOTH("Noise")},
    {TASK_NOISE_MASK, "Denoise Mask", nullptr},
    {TASK_HDR, "HDR", nullptr},
    {TASK_SPOT_REMOVE, BOTH("Spot Removal")},
    {TASK_RED_EYE_RECOVERY, BOTH("RedEye Recovery")},
    {TASK_GRADIENT, BOTH("Gradient")},
    {TASK_BRUSH, BOTH("Brush")},
    {TASK_ADD_BRUSH_POINT, BOTH("Add brush point")},
    {TASK_APPLY_SPOT, BOTH("Apply spot")},
    {TASK_OBJECT_REMOVE, BOTH("Object clone/removal")},
    {TASK_APPLY_OBJECT, BOTH("Apply object")},
    {TASK_WRINKLE_REMOVE, "Wrinkle removal", nullptr},
    {TASK_MESH_WARP, "Mesh Warp", nullptr},
    {TASK_GENERATE_WARP, nullptr, L"Generate warp"},
    {TASK_APPLY_WARP, nullptr, L"Apply warp"},
    {TASK_OUTPUT_BUFFER, BOTH("Get output buffer")},
    {TASK_HISTOGRAM, BOTH("Get Histogram")},
    {TASK_LEVEL_HISTOGRAM, BOTH("Get level histogram")},
    {TASK_HSL_TAT_MAP, BOTH("Get HSL TAT map")},
    {TASK_DROPPER_TEMPERATURE, BOTH("Get Dropper Temperature")},
    {TASK_LEVEL_RGB_HISTOGRAM, BOTH("Get level RGB histogram")},
    {TASK_TONE_CURVE_HISTOGRAM, BOTH("Get tone curve histogram")},
    {TASK_TONE_CURVE_RGB_HISTOGRAM, BOTH("Get tone curve RGB histogram")},
    {TASK_LIGHT_INFO, BOTH("Internal tone lighting info")},
    {TASK_HDR_INFO, "Internal hdr info", nullptr},
    {TASK_TONE_CURVE_TAT_MAP, BOTH("Get Tone Curve TAT map")},
    {TASK_SKIN_TONE_INFO, BOTH("Internal skintone info")},
    {TASK_EYE_BAG_REMOVAL_INFO, BOTH("Internal Eye Bag Removal Info")},
    {TASK_COLOR_SPLASH_INFO, BOTH("Internal color splash info")},
    {TASK_COLOR_SPLASH_MASK_INFO, BOTH("Internal mask color splash info")},
    {TASK_DETECT_AUTO_TONE, BOTH("Detect Auto Tone")},
    {TASK_DETECT_AUTO_WHITE_BALANCE, BOTH("Detect Auto WB")},
    {TASK_DETECT_RED_EYE, BOTH("Detect Red eye")},
    {TASK_DETECT_SPOT, BOTH("Detect Spot removal")},
    {TASK_DETECT_AUTO_DENOISE, BOTH("Detect Auto Denoise")},
    {TASK_DETECT_AUTO_SATURATION, "Detect Auto Saturation", nullptr},
    {TASK_CACHE_BUFFER, BOTH("Internal cache buffer")},
    {TASK_NOISE_INFO, BOTH("Internal noise info")},
    {TASK_SHARPNESS_INFO, BOTH("Internal sharpness info")},
    {TASK_VIGNETTE_MASK, BOTH("Internal vignette mask")},
    {TASK_CREATE_BRUSH, "Internal Create Brush", nullptr},
    {TASK_LENS_CORRECT_INFO, "Internal lens correct", nullptr},
    {TASK_BLUR_INFO, BOTH("Internal blur info")},
    {TASK_GENERATE_OBJECT, BOTH("Generate object")},
    {TASK_GENERATE_SPOT, BOTH("Generate spot")},
    {TASK_EYE_ENLARGE, BOTH("Eye Enlarge")},
    {TASK_FACE_THINNING, BOTH("Face Thinning")},
    {TASK_EYE_BAG_REMOVAL, BOTH("Eye Bag Removal")},
};
#undef BOTH

// Null means that no row has this ID. A row that is found may still lack one of its names, so
// callers test the name as well as the pointer.
const TaskName* Find(int32_t taskID) {
    // Compares the ID field of each row in turn; without a match the search answers the end of the
    // table, which must not be read.
    const TaskName* found = std::ranges::find(kTaskNames, taskID, &TaskName::nTaskID);
    return found == std::end(kTaskNames) ? nullptr : found;
}

}  // namespace

std::string GetTaskName(int32_t taskID) {
    // A row without a narrow name falls through to the text for unknown tasks. ID 290 has only a
    // wide name, so it gives "Unknown: (0x00000122)".
    if (const TaskName* task = Find(taskID); task && task->name) return task->name;
    char unknown[64];
    // The cast suits %x, which takes an unsigned value, so -1 prints as ffffffff. The text is 21
    // characters long for any ID, well within the buffer.
    std::snprintf(unknown, std::size(unknown), "Unknown: (0x%08x)", static_cast<unsigned>(taskID));
    return unknown;
}

// The caller must not free the result. A name from the table lasts as long as the program; the
// text for an unknown task does not, so copy it before asking again.
const wchar_t* GetTaskNameW(int32_t taskID) {
    if (const TaskName* task = Find(taskID); task && task->wideName) return task->wideName;
    // One buffer for each thread, so threads do not overwrite each other's text. Two unknown IDs
    // asked for on one thread give the same pointer, and both then read as the second ID.
    thread_local wchar_t t_unknown[64];
    // The size is counted in wide characters, as std::size gives it, and not in bytes.
    std::swprintf(t_unknown, std::size(t_unknown), L"Unknown: (0x%08x)", static_cast<unsigned>(taskID));
    return t_unknown;
}

}  // namespace pixora
