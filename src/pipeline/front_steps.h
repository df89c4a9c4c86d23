#pragma once

#include "pipeline/render_plan.h"
#include "pipeline/task_runner.h"

namespace pixora {

// Tasks that run once on the whole picture, before effect data is made and the blocks begin.
bool IsFrontTask(TaskID task);

HRESULT RunFrontSteps(const RenderPlan& plan, const SourceInfo& sourceInfo, const TaskRunner& runner,
                      bool bVideoMode);

}  // namespace pixora
