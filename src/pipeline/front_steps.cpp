/*
 * Runs those tasks of a plan that work once for the whole picture. One table serves both
 * functions: IsFrontTask asks it for membership, and RunFrontSteps takes from it the order and the
 * function to call.
 */
#include "pipeline/front_steps.h"

#include <algorithm>

namespace pixora {
namespace {

struct FrontCall {
    const PlannedTask& task;
    const MVRECT& region;  // what the blocks will read
    const SourceInfo& sourceInfo;
    const TaskRunner& runner;
};

// For tasks that gather information and look at no pixels of a block.
HRESULT RunWithoutPixels(const FrontCall& call) {
    // A task without a processor has nothing to run and counts as done.
    if (!call.task.processor) return S_OK;
    const HostRows& source = call.sourceInfo.source;
    PixelBuffer buffer;
    buffer.nWidth = source.nWidth;
    buffer.nHeight = source.nHeight;
    buffer.nStride = source.nStride / 2;
    buffer.eColorSpace = source.eColorSpace;
    return call.runner.RunTask(call.task, call.sourceInfo, buffer, buffer);
}

struct FrontStep {
    TaskID eTaskID;
    bool bVideoOnly;
    HRESULT (*run)(const FrontCall&);  // null: nothing does this yet
};

// In the order in which they run.
constexpr FrontStep kFrontSteps[] = {
    {TASK_VELMOR_DENOISE, true, nullptr},
    {TASK_VELMOR_HDR, true, nullptr},
    {TASK_VELMOR_NEW_SEGMENT, true, nullptr},
    {TASK_VELMOR_PROPERTY, true, nullptr},
    {TASK_NOISE_INFO, false, nullptr},
    {TASK_BLUR_INFO, false, nullptr},
    {TASK_GENERATE_SPOT, false, nullptr},
    {TASK_GENERATE_OBJECT, false, nullptr},
    {TASK_LENS_CORRECT_INFO, false, RunWithoutPixels},
    {TASK_SHARPNESS_INFO, false, RunWithoutPixels},
    {TASK_VIGNETTE_MASK, false, RunWithoutPixels},
    {TASK_ADD_BRUSH_POINT, false, RunWithoutPixels},
};

}  // namespace

// Also true for tasks whose step has no function yet: they belong to the front, but RunFrontSteps
// passes over them.
bool IsFrontTask(TaskID task) {
    return std::ranges::find(kFrontSteps, task, &FrontStep::eTaskID) != std::end(kFrontSteps);
}

HRESULT RunFrontSteps(const RenderPlan& plan, const SourceInfo& sourceInfo, const TaskRunner& runner,
                      bool bVideoMode) {
    // The table leads, not the plan: a TASK_VIGNETTE_MASK that stands before a TASK_SHARPNESS_INFO
    // in the plan still runs after it. Tasks with the same ID keep the plan's order.
    for (const FrontStep& step : kFrontSteps) {
        if (!step.run || (step.bVideoOnly && !bVideoMode)) continue;
        for (const PlannedTask& task : plan.front) {
            if (task.setting->eTaskID == step.eTaskID) {
                CHECK_HR(step.run({task, plan.rectFront, sourceInfo, runner}));
            }
        }
    }
    return S_OK;
}

}  // namespace pixora
