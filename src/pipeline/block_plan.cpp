#include "pipeline/block_plan.h"

#include <algorithm>

#include "pipeline/shared_rows.h"
#include "runtime/task_names.h"
#include "runtime/thread_pool_holder.h"
#include "tasks/task_role.h"

namespace pixora {

void BlockPlanner::PlanTasks(RenderPlan& plan) const {
    for (PlannedTasks* tasks : {&plan.front, &plan.blockTasks, &plan.tail}) m_fnPruneTaskList(*tasks);
    plan.rectFront = m_fnExtendSourceRect(plan.blockTasks, plan.rectSource);
    PlanBlocks(m_fnComputeBlockCount(plan), plan);
}

void BlockPlanner::m_fnPruneTaskList(PlannedTasks& tasks) const {
    std::erase_if(tasks, [](const PlannedTask& task) { return task.processor->IsNoEffect(*task.setting); });
}

MVRECT BlockPlanner::m_fnExtendSourceRect(const PlannedTasks& tasks, MVRECT rect) const {
    for (auto task = tasks.rbegin(); task != tasks.rend(); ++task) rect = InputOf(*task, rect);
    return rect;
}

MVRECT BlockPlanner::InputOf(const PlannedTask& task, const MVRECT& wanted) const {
    const CBaseTaskProcessor& processor = *task.processor;
    if (processor.IsInPlace())
        return GrowInPicture(wanted, processor.GetOverlapSize(m_image.source, *task.setting));
    return GrowInPicture(processor.GetSourceROI(m_image.source, *task.setting, wanted), 0);
}

MVRECT BlockPlanner::GrowInPicture(const MVRECT& rect, int64_t margin) const {
    const auto within = [](int64_t value, int32_t end) {
        return static_cast<int32_t>(std::clamp<int64_t>(value, 0, end));
    };
    return {within(rect.left - margin, m_picture.right), within(rect.top - margin, m_picture.bottom),
            within(rect.right + margin, m_picture.right), within(rect.bottom + margin, m_picture.bottom)};
}

// ---- Blocks ----

// Blocks that follow each other are larger, since fewer make fewer margins. Side by side each has buffers of
// its own, and a device has less memory.
int64_t BlockPlanner::PixelsPerBlock() const {
    if (m_image.nPixelsPerBlock > 0) return m_image.nPixelsPerBlock;
    return m_image.properties[RUN_SBMT] && !m_image.source.render.pOpenCL ? 25'000'000 : 12'000'000;
}

int32_t BlockPlanner::m_fnComputeBlockCount(const RenderPlan& plan) const {
    const auto needsWhole = [](const auto& task) {
        return IsDetection(*task) || IsHistogram(task->eTaskID) || task->bInfoTask;
    };
    if (!m_image.properties[RUN_BLOCK_PROCESSING] || std::ranges::any_of(plan.tasks, needsWhole)) return 1;

    const MVRECT& rect = plan.rectSource;
    const int64_t pixels = int64_t{rect.Width()} * rect.Height();
    int64_t blockPixels = PixelsPerBlock();
    if (m_image.properties[RUN_BLOCK_DIVIDE] && pixels >= 36'000'000) blockPixels = 6'750'000;
    int64_t count = pixels > blockPixels ? pixels / blockPixels + 1 : 1;

    // Where blocks run side by side, each worker gets as many as the others.
    const auto pool = g_ThreadPoolPtr.Get();
    const int64_t workers = pool ? std::max(pool->WorkerCount(), 1) : 1;
    if (count > workers) count = count / workers * workers;
    return static_cast<int32_t>(std::min<int64_t>({count, kMaxBlocks, rect.Height()}));
}

void BlockPlanner::PlanBlocks(int32_t count, RenderPlan& plan) const {
    const MVRECT& rect = plan.rectSource;
    const int32_t height = rect.Height() / count;
    for (int32_t i = 0; i < count; ++i) {
        const int32_t top = rect.top + i * height;
        plan.blocks.push_back({rect.left, top, rect.right, i + 1 < count ? top + height : rect.bottom});
    }
}

// ---- Groups ----

HRESULT BlockPlanner::PlanGroups(RenderPlan& plan, bool bSnapshots) const {
    for (PlannedTask& task : plan.blockTasks) {
        task.nRevision = task.processor->GetRevision(m_image.source, *task.setting);
    }
    CImageCacheManager& cache = m_image.imageCache;
    bool bTake = false;
    const size_t start = bSnapshots ? cache.SnapShotMatch(plan.blockTasks) : 0;
    const size_t next = bSnapshots ? cache.PredictSnapShot(plan.blockTasks, bTake) : 0;
    if (bTake) {
        const auto snapshot = std::make_shared<CCacheBufferSetting>(SNAPSHOT_CACHE);
        plan.blockTasks.insert(plan.blockTasks.begin() + static_cast<ptrdiff_t>(next),
                               {snapshot, m_image.factory.GetTaskProcesor(*snapshot)});
    }
    m_fnPrepareTaskGroup(plan);
    if (start > 0 && start <= next) StartFromSnapshot(start, plan);

    const auto count = static_cast<int32_t>(plan.blocks.size());
    for (size_t i = plan.snapshot.empty() ? 0 : start; i < plan.blockTasks.size(); ++i) {
        const CBaseTaskInfo& task = *plan.blockTasks[i].setting;
        if (task.eTaskID != TASK_CACHE_BUFFER) continue;
        CHECK_HR(cache.InitCache(count, static_cast<const CCacheBufferSetting&>(task).eCacheType));
    }
    return S_OK;
}

void BlockPlanner::m_fnPrepareTaskGroup(RenderPlan& plan) const {
    bool bOpen = false;  // the last group takes more tasks
    for (size_t i = 0; i < plan.blockTasks.size(); ++i) {
        const PlannedTask& task = plan.blockTasks[i];
        const bool bInPlace = task.processor->IsInPlace();
        const bool bAlone = !bInPlace || task.processor->GetOverlapSize(m_image.source, *task.setting) > 0;
        const bool bJoins = bOpen && !bAlone;
        bOpen = !bAlone;
        if (!bJoins) {
            DbgLog("[m_fnPrepareTaskGroup] create %sin place group(%zu) at (%zu)th task",
                   bInPlace ? "" : "non ", plan.groups.size(), i);
            plan.groups.push_back({.bInPlace = bInPlace});
        }
        DbgLog("[m_fnPrepareTaskGroup] push (%s) to group (%zu)", GetTaskName(task.setting->eTaskID).c_str(),
               plan.groups.size() - 1);
        plan.groups.back().tasks.push_back(task);
    }
    m_fnPrepareGroupROI(plan.groups.size(), plan.blocks, plan);
    if (MaySkipRows()) plan.nSharingGroup = FindSharingGroup(plan.groups);
    if (plan.nSharingGroup > 0) m_fnPrepareGroupROI(plan.nSharingGroup, RowsToMake(plan), plan);
}

// The rectangles of the first `count` groups, from what the last of them has to leave of each block.
void BlockPlanner::m_fnPrepareGroupROI(size_t count, std::vector<MVRECT> wanted, RenderPlan& plan) const {
    while (count-- > 0) {
        TaskGroup& group = plan.groups[count];
        group.out = std::move(wanted);
        group.in.clear();
        group.nBlockOverlap = 0;
        for (const MVRECT& out : group.out) {
            const MVRECT in = InputOf(group.tasks.front(), out);
            if (!group.in.empty())
                group.nBlockOverlap =
                    std::max(group.nBlockOverlap, std::abs(in.top - group.in.back().bottom));
            group.in.push_back(in);
        }
        wanted = group.in;
    }
}

// Blocks that run side by side, may begin at a snapshot or lie on a device make all their rows themselves.
bool BlockPlanner::MaySkipRows() const {
    const PropertyBlock& properties = m_image.properties;
    return properties[RUN_SBMT] && !properties[RUN_CACHE_IMAGE] && !m_image.source.render.pOpenCL;
}

// The snapshot was taken behind `start` tasks, so it shows what the group of the last of them leaves.
void BlockPlanner::StartFromSnapshot(size_t start, RenderPlan& plan) const {
    size_t group = 0;
    while (start > plan.groups[group].tasks.size()) start -= plan.groups[group++].tasks.size();
    const bool bWithin = start < plan.groups[group].tasks.size();
    if (!m_image.imageCache.CheckSnapShotSizeMatch(plan.groups[group].out)) {
        DbgLog("[m_fnProcessBlock] CheckSnapShotSizeMatch failed reset start index");
        return;
    }
    plan.snapshot = plan.groups[group].out;
    plan.nStartGroup = bWithin ? group : group + 1;
    plan.nStartIndex = bWithin ? start : 0;
    DbgLog("[m_fnGetStartIndexFromGroup] start index: (%zu) from group: (%zu)", plan.nStartIndex,
           plan.nStartGroup);
}

}  // namespace pixora
