/*
 * Builds a private list of tasks for each detection, renders it and copies the answer into the
 * caller's record once the render has succeeded. Tone, white balance and saturation work on a
 * reduced copy of the picture with the edits that still make sense there. Denoise and spot search
 * see the picture without edits, and red eye search sees the edited region at its real size. All
 * of them end in Run, which puts the detection in its place among the edits and cuts off what
 * comes after it.
 */
#include "pipeline/detection_run.h"

#include <algorithm>
#include <cmath>

#include "effects/tone/exposure.h"
#include "pipeline/image.h"
#include "pipeline/information_image.h"
#include "pipeline/render_plan.h"
#include "retouch/spot_source.h"
#include "runtime/rect.h"
#include "tasks/detection_task.h"
#include "tasks/task_role.h"

namespace pixora {
namespace {

// The state of a film stays as it is, too.
bool IsSeen(const CBaseTaskInfo& task) {
    return !IsOneShot(task) && RoleOf(task.eTaskID) != TaskRole::Library && task.IsSeenByDetections();
}

// The reduced picture has neither the places nor the masks of the buffer.
void DropLocalTasks(TaskList& tasks) {
    // Entries are set to null here and erased after the loop, so the iteration stays valid. The
    // list belongs to the request; swapping its pointers leaves the settings of the buffer alone.
    for (auto& task : tasks) {
        const TaskRole role = RoleOf(task->eTaskID);
        // This comes before the look at the role, so a mask array stays in the list without its
        // masks.
        if (task->eCategory == CATEGORY_MASK_ARRAY) {
            task = static_cast<const CBaseMaskSettingArray&>(*task).WithoutMasks();
        } else if (role == TaskRole::Tool || role == TaskRole::Internal) {
            task = nullptr;
        }
    }
    std::erase(tasks, nullptr);
}

// The user's own exposure is what automatic tone proposes: with it, a second click would undo the first.
void KeepOnlyTheCamerasExposure(TaskList& tasks, int32_t nVersion) {
    std::shared_ptr<CBaseTaskInfo> task;
    if (FAILED(FindTaskById(TASK_EXPOSURE_MASK, tasks, task, true))) return;
    // A new setting, because the one found may be shared with the buffer. Apart from version and
    // camera correction it keeps its defaults.
    const auto exposure = std::make_shared<CExposureSetting>();
    exposure->eEffectVersion = nVersion;
    exposure->dCameraCorrectExposure = static_cast<const CExposureSetting&>(*task).dCameraCorrectExposure;
    tasks.push_back(exposure);
}

// Renders those of the edits that stand in front of the detection, and then that.
template <class Answer>
HRESULT Run(Renderer& renderer, RenderRequest edits, TaskID id, int32_t nVersion, Answer fresh,
            Answer& answer) {
    if (!renderer.Factory().Table().Find(id, nVersion)) return E_INVALIDARG;
    // Takes over these four fields and leaves the rest of the request at its defaults.
    RenderRequest request{edits.region, std::move(edits.tasks), std::move(edits.infoTasks), edits.pSource};
    request.bThroughFaces = id == TASK_DETECT_RED_EYE;  // red eyes are mended on that picture
    TaskList& tasks = request.tasks;
    std::erase_if(tasks, [](const auto& task) { return !IsSeen(*task); });
    // The detection works on the local copy, and the caller's answer is assigned only after the
    // render succeeded.
    tasks.push_back(std::make_shared<CDetectionSetting<Answer>>(id, nVersion, fresh));
    // Sorting has to come before the cut: the place of the detection in the order decides which
    // edits it sees.
    SortTasks(tasks);
    tasks.erase(std::next(FindTask(tasks, id)), tasks.end());
    CHECK_HR(renderer.Render(request));
    answer = fresh;
    return S_OK;
}

template <class Answer>
HRESULT RunReduced(CImage& image, TaskID id, int32_t nVersion, const Answer& fresh, Answer& answer) {
    return image.WithRenderer([&](Renderer& renderer, RenderRequest edits) -> HRESULT {
        // A copy, so the renderer keeps its own picture. This and the reduced pixels have to
        // outlive Run, since the request points to them.
        SourceInfo source = renderer.Source();
        if (!source.picture.HasSamples()) return E_INVALIDARG;
        WorkingPicture reduced;
        CHECK_HR(MakeReducedPicture(source.picture, reduced));
        source.picture = reduced.rows;
        edits.pSource = &source;
        DropLocalTasks(edits.tasks);
        if (id == TASK_DETECT_AUTO_TONE) KeepOnlyTheCamerasExposure(edits.tasks, nVersion);
        return Run(renderer, std::move(edits), id, nVersion, fresh, answer);
    });
}

// A source that the crop takes away would be of no use. A turned crop has no such simple border.
MVRECT WithinUprightCrop(const MVRECT& rect, const TaskList& tasks) {
    const auto task = FindTask(tasks, TASK_CROP_ROTATE);
    if (task == tasks.end()) return rect;
    const CropRegion& crop = static_cast<const CBaseCropSetting&>(**task);
    // Full turns such as 360 or -720 count as upright. At 90 degrees the rectangle goes back
    // uncut.
    if (std::fmod(crop.fAngle, 360.0f) != 0) return rect;
    // The sums are made in 64 bits, as left plus width may exceed 32. A rectangle from 10 to 50
    // and a crop from 20 to 120 leave 20 to 50.
    return PartWithin(rect, crop.nLeft, crop.nTop, int64_t{crop.nLeft} + crop.nWidth,
                      int64_t{crop.nTop} + crop.nHeight);
}

}  // namespace

HRESULT DetectAutoTone(CImage& image, TrTaskInfo& info) {
    return RunReduced(image, TASK_DETECT_AUTO_TONE, info.eEffectVersion, {}, info.toneSetting);
}

HRESULT DetectColorTemperature(CImage& image, TrTaskInfo& info) {
    // The detection starts from the white point in the record; the other fields start from their
    // defaults and replace those in the record on success.
    WhiteBalanceSetting asShot;
    asShot.nWhitePointTemperature = info.whiteBalanceSetting.nWhitePointTemperature;
    asShot.nWhitePointTint = info.whiteBalanceSetting.nWhitePointTint;
    return RunReduced(image, TASK_DETECT_AUTO_WHITE_BALANCE, info.eEffectVersion, asShot,
                      info.whiteBalanceSetting);
}

HRESULT DetectAutoSaturation(CImage& image, TrTaskInfo& info) {
    return RunReduced(image, TASK_DETECT_AUTO_SATURATION, info.eEffectVersion, {}, info.saturationSetting);
}

HRESULT DetectAutoDenoise(CImage& image, TrTaskInfo& info) {
    return image.WithRenderer([&](Renderer& renderer, const RenderRequest&) {
        // The empty request means no edits and the whole picture, and nothing is reduced on this
        // way.
        return Run(renderer, {}, TASK_DETECT_AUTO_DENOISE, info.eEffectVersion, {}, info.noiseSetting);
    });
}

HRESULT DetectRedeye(CImage& image, TrTaskInfo& info) {
    const CropRegion& search = info.redEyeDetectionSetting;
    if (search.nWidth < 1 || search.nHeight < 1)
        return E_INVALIDARG;  // four zeros would be the whole picture
    return image.WithRenderer([&](Renderer& renderer, RenderRequest edits) {
        edits.region = {search.nLeft, search.nTop, search.nWidth, search.nHeight, search.fAngle};
        return Run(renderer, std::move(edits), TASK_DETECT_RED_EYE, EFFECT_VERSION_3, {},
                   info.redEyeRecoverySetting);
    });
}

HRESULT DetectCloneHeal(CImage& image, TrTaskInfo& info) {
    CSpotRemoveSetting spot;
    spot.ReadRecord(info.spotSetting);
    // Checked before any rectangle is computed, so a spot without a size gets its own error code.
    if (spot.OuterRadius() < 1) return E_FAIL;
    return image.WithRenderer([&](Renderer& renderer, const RenderRequest& edits) {
        const HostRows& picture = renderer.Source().picture;
        const MVRECT rect =
            WithinUprightCrop(SpotSettingToDetectRegion(picture.nWidth, picture.nHeight, spot), edits.tasks);
        if (rect.IsEmpty()) return E_INVALIDARG;
        // The edits served to find the crop. The search itself gets the region alone and so runs
        // on unedited pixels.
        const RenderRequest unedited{.region = {rect.left, rect.top, rect.Width(), rect.Height()}};
        return Run(renderer, unedited, TASK_DETECT_SPOT, EFFECT_VERSION_3, info.spotSetting,
                   info.spotSetting);
    });
}

}  // namespace pixora
