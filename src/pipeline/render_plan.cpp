/*
 * Turns a region and a task list into a RenderPlan, or refuses them before a pixel is touched.
 * Plan checks the region, lets a crop take its place if the caller gave none, and computes the
 * rectangle of the picture that the blocks must make. It then sorts the tasks into front, block,
 * tail and finish steps and checks the output against the size that comes out. The order counts:
 * histograms and finish steps are placed relative to the source rectangle, and the output is
 * compared with the last finish step.
 */
#include "pipeline/render_plan.h"

#include <algorithm>
#include <cmath>

#include "pixel/angles.h"
#include "runtime/rect.h"
#include "runtime/saturate.h"
#include "tasks/output_task.h"
#include "tasks/task_manager.h"
#include "tasks/task_role.h"

namespace pixora {
namespace {

// A crop counts even without a processor. It then reaches PlanFinish, which fails the render
// instead of leaving the picture uncropped.
bool IsFinish(const PlannedTask& task) {
    return task.ID() == TASK_CROP_ROTATE || dynamic_cast<const CFinishTaskProcessor*>(task.processor);
}

// A task that asks for a map runs as the step that caches this map; other tasks run as they are.
std::shared_ptr<CBaseTaskInfo> AsItRuns(const std::shared_ptr<CBaseTaskInfo>& task) {
    const ImageCacheType eMap = MapCacheOf(task->eTaskID);
    return eMap == NO_CACHE ? task : std::make_shared<CCacheBufferSetting>(eMap);
}

ROI RegionOf(const CropRegion& crop) {
    return {crop.nLeft, crop.nTop, crop.nWidth, crop.nHeight, crop.fAngle};
}

// Four zeros stand for no region of one's own. The angle is not looked at.
bool IsWhole(const ROI& region) {
    return region.x == 0 && region.y == 0 && region.width == 0 && region.height == 0;
}

// Full turns such as 360 or -720 degrees count as not turned. NaN and infinity count as turned,
// because fmod gives NaN for them.
bool IsTurned(const ROI& region) {
    return std::fmod(region.angle, 360.0f) != 0;
}

// Histograms count what the crop leaves, or the part of it that the host asks for.
HRESULT CropHistograms(const ROI& region, const MVRECT& rendered, TaskList& tasks) {
    // The list must hold a crop, as the iterator is used unchecked; Plan calls this only then.
    CropRegion cut = static_cast<const CBaseCropSetting&>(**FindTask(tasks, TASK_CROP_ROTATE));
    if (!IsWhole(region))
        cut = {cut.fAngle, region.x - rendered.left, region.y - rendered.top, region.width, region.height};
    // TASK_HISTOGRAM counts the finished picture, where the cut already lies upright at the
    // origin. The others count in the rendered rectangle and need the cut's place there. The size
    // is taken before the clipping below.
    const CropRegion result{0, 0, 0, cut.nWidth, cut.nHeight};
    if (!IsTurned(RegionOf(cut))) {  // rounding may have put it further outside than a histogram reaches
        const MVRECT reach{0, 0, rendered.Width() + 1, rendered.Height() + 1};
        // With 100 rendered columns, a cut from 2 to 102 is clipped to 2 to 101 and keeps a width
        // of 99.
        const MVRECT part = Intersection(reach, Moved({0, 0, cut.nWidth, cut.nHeight}, cut.nLeft, cut.nTop));
        cut = {0, part.left, part.top, part.Width(), part.Height()};
    }
    for (auto& entry : tasks) {
        if (!IsHistogram(entry->eTaskID)) continue;
        // The list shares its settings with the caller, so the new region goes into a copy.
        entry = entry->DeepCopy();
        auto* histogram = dynamic_cast<CBaseCropSetting*>(entry.get());
        CHECK_PTR(histogram);
        static_cast<CropRegion&>(*histogram) = entry->eTaskID == TASK_HISTOGRAM ? result : cut;
    }
    return S_OK;
}

}  // namespace

bool IsOneShot(const CBaseTaskInfo& task) {
    return RoleOf(task.eTaskID) == TaskRole::Query || IsDetection(task);
}

bool IsDetection(const CBaseTaskInfo& task) {
    return RoleOf(task.eTaskID) == TaskRole::Detection;
}

HRESULT RenderPlanner::Plan(const ROI& region, TaskList tasks, RenderPlan& plan) const {
    ROI roi = region;
    CHECK_HR(m_fnCheckROIValid(roi));
    SortTasks(tasks);
    // May replace roi by the crop, so everything below has to use roi and not region.
    CHECK_HR(m_fnUpdateInfo(roi, tasks));
    const bool bCrop = HasTaskId(tasks, TASK_CROP_ROTATE);
    CHECK_HR(m_fnComputeSourceROI(roi, bCrop, plan.rectSource));

    // A turned crop also reads the pixels around its corners.
    if (bCrop && IsTurned(roi)) plan.rectSource = GrowWithin(plan.rectSource, 2, m_picture);
    // Comes after the growing, since the cut is measured from the corner of the final rectSource.
    if (bCrop) CHECK_HR(CropHistograms(roi, plan.rectSource, tasks));

    plan.tasks = std::move(tasks);
    plan.outputProcessor = m_image.factory.GetTaskProcesor(plan.output);
    TaskList tail;
    m_fnSplitTaskList(plan, tail);
    CHECK_HR(PlanFinish(roi, tail, plan));
    CHECK_HR(CheckOutput(plan));

    // Only front steps of the information image run without pixels: they see no more than the picture's size.
    const bool bOwnFrontSteps = !m_image.source.render.bHostList && plan.front.size() == plan.tasks.size();
    if (!m_image.source.picture.HasSamples() && !bOwnFrontSteps) return E_INVALIDARG;
    // Cleared only now, when PlanFinish has checked the steps: a bad crop fails the render even if
    // nobody wants the picture.
    if (!OutputRows(plan.output).HasSamples() && !plan.histogram.processor)
        plan.finish.clear();  // nobody looks at their result
    return S_OK;
}

// Catches bad sizes early; where the region lies is checked in m_fnComputeSourceROI.
HRESULT RenderPlanner::m_fnCheckROIValid(const ROI& region) const {
    if (IsWhole(region)) return S_OK;
    // A turned region may be larger than the picture: a quarter turn is.
    const int64_t beyond = 2 * (1 + int64_t{CropSlack()});
    if (!IsTurned(region) &&
        (region.width > m_picture.right + beyond || region.height > m_picture.bottom + beyond)) {
        DbgLog("[ROI] invalid!! region: (%d, %d, %d, %d, %f) source: (%d, %d, %d)", region.x, region.y,
               region.width, region.height, region.angle, m_picture.right, m_picture.bottom,
               m_image.source.picture.nStride);
        return E_INVALIDARG;
    }
    // Also stops NaN and infinite angles, which pass the size test above because they count as
    // turned.
    if (region.width >= 1 && region.height >= 1 && std::isfinite(region.angle)) return S_OK;
    DbgLog("[ROI] invalid! region: (%d, %d, %d, %d, %f)", region.x, region.y, region.width, region.height,
           region.angle);
    return E_INVALIDARG;
}

// Without a region of its own the render makes just what the crop leaves, unless a histogram waits.
HRESULT RenderPlanner::m_fnUpdateInfo(ROI& region, const TaskList& tasks) const {
    const auto task = FindTask(tasks, TASK_CROP_ROTATE);
    if (task == tasks.end()) return S_OK;
    const auto* pCropSetting = dynamic_cast<const CBaseCropSetting*>(task->get());
    CHECK_PTR(pCropSetting);
    // The caller's own region wins over the crop. The crop is not checked here then, but
    // PlanFinish still looks at it.
    if (!IsWhole(region)) return S_OK;

    CHECK_HR(CheckCrop(*pCropSetting));
    // With a histogram the region stays whole, so the blocks make the entire picture and
    // PlanFinish cuts the crop out of it.
    if (std::ranges::none_of(tasks, IsHistogram, &CBaseTaskInfo::eTaskID)) region = RegionOf(*pCropSetting);
    return S_OK;
}

// A crop may be larger than the picture: a quarter turn is.
HRESULT RenderPlanner::CheckCrop(const CropRegion& crop) const {
    if (crop.nWidth < 1 || crop.nHeight < 1 || !std::isfinite(crop.fAngle)) return E_INVALIDARG;
    MVRECT box;
    // Only the result matters; the box is thrown away.
    return m_fnComputeSourceROI(RegionOf(crop), true, box);
}

// Effects behind the last task that looks at the picture are left out, and so are tasks that nothing can run.
void RenderPlanner::m_fnSplitTaskList(RenderPlan& plan, TaskList& tail) const {
    const auto looks = [](const auto& task) {
        return task->bInfoTask || IsOneShot(*task) || RoleOf(task->eTaskID) == TaskRole::Internal;
    };
    // The base of the reverse iterator is the place right behind the last such task: if that is
    // index 6, tasks from 7 on are dropped. If there is none, the range is empty and nothing is
    // planned.
    const auto end = std::find_if(plan.tasks.rbegin(), plan.tasks.rend(), looks).base();
    for (const auto& setting : std::span(plan.tasks.begin(), end)) {
        const PlannedTask task = PlanTask(AsItRuns(setting));
        // A task without a processor is taken as a block task, so that it can be dropped at the
        // end of the chain below.
        const TaskStage stage = task.processor ? task.processor->Kind().eStage : TaskStage::Block;
        if (task.ID() == TASK_OUTPUT_BUFFER) {
            // The setting is copied into the plan; of several outputs the last one counts.
            plan.output = static_cast<const COutputBufferSetting&>(*setting);
        } else if (stage == TaskStage::Tail) {
            // Tested before the finish steps, so a step of this stage goes to plan.tail even
            // behind a crop.
            plan.tail.push_back(task);
        } else if (IsFinish(task) || !tail.empty()) {
            // Once a crop or vignette is in the tail, what follows joins it, because it would have
            // to see the finished picture. A crop without effect stays out, and the tasks behind
            // it remain block tasks.
            if (!task.processor || !task.processor->IsNoEffect(*setting)) tail.push_back(setting);
        } else if (stage != TaskStage::Block) {
            // One front step serves the whole picture, so a second with the same ID is left out.
            if (std::ranges::count(plan.front, task.ID(), &PlannedTask::ID) == 0) plan.front.push_back(task);
        } else if (task.processor) {
            plan.blockTasks.push_back(task);
        }
    }
    // Each entry has a processor, since a task without one got stage Block. Stable, so steps of
    // one stage keep the order of the list.
    std::ranges::stable_sort(plan.front, {}, [](const auto& task) { return task.processor->Kind().eStage; });
}

// A crop that lies in the picture may leave a scaled buffer: its corner and size are rounded, the host may
// have cut the buffer's size, and the two pixels that it is allowed outside the picture are scaled too.
int32_t RenderPlanner::CropSlack() const {
    const float fHostScale = m_image.source.fHostScale;
    // At half size this is 3 + 2 / 0.5 = 7 pixels. The cast caps the value for tiny scales.
    return fHostScale == 1.0f ? 0 : SaturatingCast<int16_t>(3 + 2 / fHostScale);
}

// The box around the region, which is turned about its top left corner.
HRESULT RenderPlanner::m_fnComputeSourceROI(const ROI& region, bool bCrop, MVRECT& rect) const {
    if (IsWhole(region)) {
        rect = m_picture;
        return rect.IsEmpty() ? E_INVALIDARG : S_OK;
    }
    float angle = std::fmod(region.angle, 360.0f);
    // Brings the angle into 0 to 360, so -90 becomes 270. A tiny negative angle rounds to 360
    // itself in the sum and is set to 0 by the next line.
    if (angle < 0.0f) angle += 360.0f;
    if (angle >= 360.0f) angle = 0.0f;
    const float radians = angle * 3.1415927f / 180.0f;
    const float sine = std::fabs(std::sin(radians)), cosine = std::fabs(std::cos(radians));
    const float w = static_cast<float>(region.width), h = static_cast<float>(region.height);
    const auto whole = [](float value) { return static_cast<int64_t>(value); };

    // 64 bits, because a corner plus a size may exceed 32.
    int64_t width = region.width, height = region.height, left = region.x, top = region.y;
    if (angle > 0.0f) {
        width = whole(cosine * w + 0.5f + sine * h);
        height = whole(sine * w + 0.5f + cosine * h);
        // A positive angle turns the region counterclockwise, and each quarter moves other corners
        // beyond the fixed one. For 100 x 50 at (10, 160) and 90 degrees the box is 50 wide and
        // 100 high, and its top rises by 100: it runs from (10, 60) to (60, 160).
        if (angle <= 90.0f) {
            top -= whole(sine * w + 0.5f);
        } else if (angle <= 180.0f) {
            left -= whole(cosine * w + 0.5f);
            top -= height;
        } else if (angle <= 270.0f) {
            left -= width;
            top -= whole(cosine * h + 0.5f);
        } else {
            left -= whole(sine * h + 0.5f);
        }
    }
    const int64_t right = left + width, bottom = top + height;

    // What rounding put outside is clipped, and a crop repeats the last pixels there. Of a turned or scaled
    // one, a narrow strip may lie there whole.
    const int64_t slack = bCrop ? CropSlack() : 0;
    const auto clip = [&](int64_t from, int64_t to, int64_t size, int32_t& first, int32_t& end) {
        // Without slack, one pixel on either side is forgiven: in a size of 100, -1 to 101 becomes
        // 0 to 100, while a start at -2 is refused.
        if (from < -1 - slack || to > size + 1 + slack) return false;
        if (angle == 0.0f && slack == 0 && (to <= 0 || from >= size)) return false;
        // The result keeps at least one pixel. A turned strip from 100 to 101 beside a picture of
        // 100 becomes 99 to 100, its last column.
        first = static_cast<int32_t>(std::clamp<int64_t>(from, 0, size - 1));
        end = static_cast<int32_t>(std::clamp<int64_t>(to, first + 1, size));
        return true;
    };
    if (clip(left, right, m_picture.right, rect.left, rect.right) &&
        clip(top, bottom, m_picture.bottom, rect.top, rect.bottom))
        return S_OK;
    DbgLog("[ROI] error! image: (%d, %d) roiRegion(%d, %d, %d, %d, %f) srcROI: (%lld, %lld, %lld, %lld)",
           m_picture.right, m_picture.bottom, region.x, region.y, region.width, region.height, region.angle,
           static_cast<long long>(left), static_cast<long long>(top), static_cast<long long>(right),
           static_cast<long long>(bottom));
    return E_INVALIDARG;
}

// What the crop cuts out and the vignette darkens, and with it the size of the result.
HRESULT RenderPlanner::PlanFinish(const ROI& region, const TaskList& tail, RenderPlan& plan) const {
    // What the next finish step sees: the size of its picture and the rectangle of it that is
    // rendered. A vignette in front of the crop gets the uncropped picture, one behind it the
    // crop's.
    PicturePart part{m_picture.right, m_picture.bottom, plan.rectSource};
    const bool bWhole = IsWhole(region);
    const CropRegion* pCrop = nullptr;
    for (const auto& task : tail) {
        const PlannedTask planned = PlanTask(task);
        if (!IsFinish(planned)) continue;
        const auto* processor = dynamic_cast<const CFinishTaskProcessor*>(planned.processor);
        if (!processor) return E_FAIL;
        if (task->eTaskID != TASK_CROP_ROTATE) {
            if (pCrop) CHECK_HR(CheckCrop(*pCrop));  // its size is that of the vignette
            // The region may reach past the crop, but a vignette is defined only within its
            // picture.
            if (pCrop && !Contains({0, 0, part.nWidth, part.nHeight}, part.rect)) {
                const CropRegion& crop = *pCrop;
                DbgLog(
                    "[PostCropVignette][ROI] error! MVRECT in crop-rotate (l,t,r,b) = (%d, %d, %d, %d) "
                    "crop-rotate setting (l,t,w,h,angle) = (%d, %d, %d, %d, %f)",
                    part.rect.left, part.rect.top, part.rect.right, part.rect.bottom, crop.nLeft, crop.nTop,
                    crop.nWidth, crop.nHeight, crop.fAngle);
                return E_INVALIDARG;
            }
            plan.finish.push_back({task, processor, part});
            continue;
        }
        const auto& crop = static_cast<const CBaseCropSetting&>(*task);
        pCrop = &crop;
        // For a whole region rectSource is the picture itself, so the crop's own corner fits.
        // Otherwise the corner is measured from rectSource: 300 in a rectangle that begins at 298
        // gives 2.
        const int32_t left = bWhole ? crop.nLeft : region.x - plan.rectSource.left;
        const int32_t top = bWhole ? crop.nTop : region.y - plan.rectSource.top;
        const int32_t width = bWhole ? crop.nWidth : region.width;
        const int32_t height = bWhole ? crop.nHeight : region.height;
        const PicturePart cut{plan.rectSource.Width(),
                              plan.rectSource.Height(),
                              {left, top, left + width, top + height},
                              CropSlack()};
        if (!processor->CanFinish(*task, cut)) return E_INVALIDARG;
        plan.finish.push_back({task, processor, cut});

        part = {crop.nWidth, crop.nHeight, {0, 0, width, height}};
        // The rectangle set above, which starts at the origin, is already right when the crop is
        // made in full.
        if (bWhole) continue;
        const double angle = crop.fAngle * kHostPi / 180;
        const double dx = static_cast<double>(region.x) - crop.nLeft;
        const double dy = static_cast<double>(region.y) - crop.nTop;
        // Turns the offset between region and crop into the crop's upright coordinates. With a
        // crop at (10, 160) turned by 90 degrees, a region at (10, 150) has the offset (0, -10)
        // and lands at (10, 0). A region taken from the crop itself gives (0, 0).
        const double x = std::trunc(std::cos(angle) * dx + 0.5 - std::sin(angle) * dy);
        const double y = std::trunc(0.5 + std::sin(angle) * dx + std::cos(angle) * dy);
        // Computed in double and saturated, so that far offsets cannot overflow.
        part.rect = {SaturatingCast<int32_t>(x), SaturatingCast<int32_t>(y),
                     SaturatingCast<int32_t>(x + width), SaturatingCast<int32_t>(y + height)};
    }
    for (const auto& task : tail) {
        // Goes into the plan apart from the finish steps, as it counts what they leave. The last
        // one in the tail is kept.
        if (!plan.finish.empty() && task->eTaskID == TASK_HISTOGRAM) plan.histogram = PlanTask(task);
    }
    return S_OK;
}

HRESULT RenderPlanner::CheckOutput(const RenderPlan& plan) const {
    const HostRows output = OutputRows(plan.output);
    // Without memory there is nothing to write, so format and size do not matter.
    if (!output.HasSamples()) return S_OK;
    const PixelFormat format = output.ePixelFormat;
    if (format != PF_BGR24 && format != PF_BGRA32 && format != PF_BGRA64) return E_NOTIMPL;

    const ColorSpace space = output.eColorSpace;
    if (space != SRGB_SPACE && space != SRGB64_SPACE && space != ROMMRGB_SPACE) return E_INVALIDARG;

    // The last finish step has the final size; without one the blocks' rectangle is the result.
    const MVRECT result = plan.finish.empty() ? plan.rectSource : plan.finish.back().part.rect;
    const int64_t rowBytes = int64_t{output.nWidth} * PixelLayoutOf(format).BytesPerPixel();
    // A plain render may go into a larger buffer, but a finished picture must match it exactly.
    const bool bFits = plan.finish.empty()
                           ? output.nWidth >= result.Width() && output.nHeight >= result.Height()
                           : output.nWidth == result.Width() && output.nHeight == result.Height();
    if (!bFits && !plan.finish.empty() && plan.finish.back().setting->eTaskID != TASK_CROP_ROTATE) {
        DbgLog(
            "[PostCropVignette] output buffer mismatch error! post-vignette setting (l,t,r,b) = "
            "(%d, %d, %d, %d) output buffer setting (w,h) = (%d, %d)",
            result.left, result.top, result.right, result.bottom, output.nWidth, output.nHeight);
    } else if (!bFits || output.nStride < rowBytes) {
        DbgLog(
            "[Output] The result has (%d x %d) pixels, the output buffer (%d x %d), with (%d) bytes a row.",
            result.Width(), result.Height(), output.nWidth, output.nHeight, output.nStride);
    }
    // A stride that splits a sample would put later rows at odd addresses, for instance with
    // 16-bit samples. A negative stride already fails the test against rowBytes.
    const bool bWholeSamples = output.nStride % PixelLayoutOf(format).nSampleBytes == 0;
    if (!bFits || output.nStride < rowBytes || !bWholeSamples) return E_INVALIDARG;
    const auto isNull = [](const uint8_t* row) { return !row; };
    // Where the host passes a table of row pointers, a single null row refuses the output.
    return output.ppBuffer && std::any_of(output.ppBuffer, output.ppBuffer + output.nHeight, isNull)
               ? E_INVALIDARG
               : S_OK;
}

}  // namespace pixora
