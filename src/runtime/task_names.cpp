#include "runtime/task_names.h"

#include <algorithm>
#include <cstdio>
#include <cwchar>
#include <iterator>

namespace pixora {
namespace {

struct TaskName {
    int32_t nTaskID;
    const char* name;         // null: the task has a wide name only
    const wchar_t* wideName;  // null: the task has a narrow name only
};

#define BOTH(name) name, L##name
constexpr TaskName kTaskNames[] = {
    {17, BOTH("BlackAndWhite")},
    {33, BOTH("WhiteBalance")},
    {49, BOTH("WhiteBalance Mask")},
    {65, BOTH("Tone")},
    {81, BOTH("Tone Mask")},
    {97, BOTH("Level")},
    {113, BOTH("HSL Color")},
    {129, BOTH("Sharpness")},
    {145, BOTH("Sharpness Mask")},
    {177, BOTH("Vignette")},
    {193, BOTH("Lens Correct")},
    {209, BOTH("CropRotate")},
    {225, BOTH("Clarity")},
    {241, BOTH("Clarity Mask")},
    {257, BOTH("Saturation")},
    {273, BOTH("Saturation Mask")},
    {289, BOTH("Post Vignette")},
    {305, "Show Mask", nullptr},
    {321, BOTH("Level RGB")},
    {337, BOTH("White Tooth")},
    {353, BOTH("Dodge Burn")},
    {369, BOTH("Tone Curve")},
    {385, BOTH("Tone Curve RGB")},
    {401, BOTH("BWTint single mask")},
    {449, BOTH("Skin Smooth")},
    {465, "Light", nullptr},
    {481, "HSL Color Mask", nullptr},
    {513, "Exposure Mask", nullptr},
    {593, BOTH("Split Tone")},
    {609, BOTH("Camera Correct")},
    {625, BOTH("Skin Tone")},
    {641, BOTH("Grain")},
    {657, BOTH("Lens Blur Mask")},
    {673, BOTH("BWTint multiple mask")},
    {689, BOTH("Mean Blur multiple mask")},
    {705, BOTH("Color splash")},
    {721, BOTH("Mask Color splash")},
    {737, BOTH("Hue shift")},
    {0x1000A1, BOTH("Noise")},
    {0x1001F1, "Denoise Mask", nullptr},
    {0x100241, "HDR", nullptr},
    {18, BOTH("Spot Removal")},
    {34, BOTH("RedEye Recovery")},
    {50, BOTH("Gradient")},
    {66, BOTH("Brush")},
    {98, BOTH("Add brush point")},
    {130, BOTH("Apply spot")},
    {146, BOTH("Object clone/removal")},
    {178, BOTH("Apply object")},
    {210, "Wrinkle removal", nullptr},
    {226, "Mesh Warp", nullptr},
    {290, nullptr, L"Generate warp"},
    {306, nullptr, L"Apply warp"},
    {19, BOTH("Get output buffer")},
    {35, BOTH("Get Histogram")},
    {51, BOTH("Get level histogram")},
    {67, BOTH("Get HSL TAT map")},
    {83, BOTH("Get Dropper Temperature")},
    {99, BOTH("Get level RGB histogram")},
    {115, BOTH("Get tone curve histogram")},
    {131, BOTH("Get tone curve RGB histogram")},
    {259, BOTH("Internal tone lighting info")},
    {275, "Internal hdr info", nullptr},
    {291, BOTH("Get Tone Curve TAT map")},
    {323, BOTH("Internal skintone info")},
    {339, BOTH("Internal Eye Bag Removal Info")},
    {355, BOTH("Internal color splash info")},
    {371, BOTH("Internal mask color splash info")},
    {20, BOTH("Detect Auto Tone")},
    {36, BOTH("Detect Auto WB")},
    {52, BOTH("Detect Red eye")},
    {68, BOTH("Detect Spot removal")},
    {84, BOTH("Detect Auto Denoise")},
    {100, "Detect Auto Saturation", nullptr},
    {21, BOTH("Internal cache buffer")},
    {37, BOTH("Internal noise info")},
    {53, BOTH("Internal sharpness info")},
    {69, BOTH("Internal vignette mask")},
    {85, "Internal Create Brush", nullptr},
    {101, "Internal lens correct", nullptr},
    {133, BOTH("Internal blur info")},
    {149, BOTH("Generate object")},
    {261, BOTH("Generate spot")},
    {24, BOTH("Eye Enlarge")},
    {40, BOTH("Face Thinning")},
    {56, BOTH("Eye Bag Removal")},
};
#undef BOTH

const TaskName* Find(int32_t taskID) {
    const TaskName* found = std::ranges::find(kTaskNames, taskID, &TaskName::nTaskID);
    return found == std::end(kTaskNames) ? nullptr : found;
}

}  // namespace

std::string GetTaskName(int32_t taskID) {
    if (const TaskName* task = Find(taskID); task && task->name) return task->name;
    char unknown[64];
    std::snprintf(unknown, std::size(unknown), "Unknown: (0x%08x)", static_cast<unsigned>(taskID));
    return unknown;
}

const wchar_t* GetTaskNameW(int32_t taskID) {
    if (const TaskName* task = Find(taskID); task && task->wideName) return task->wideName;
    thread_local wchar_t t_unknown[64];
    std::swprintf(t_unknown, std::size(t_unknown), L"Unknown: (0x%08x)", static_cast<unsigned>(taskID));
    return t_unknown;
}

}  // namespace pixora
