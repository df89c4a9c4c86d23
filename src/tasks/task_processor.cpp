/*
 * Does the work common to all tasks around the steps that each class supplies. SetupTaskData
 * converts the input if the task's kind asks for it and gets the task data from PrepareTask;
 * DoTask then runs ProcessTask with that data, timing and logging it. The revision methods use the
 * row and services that Connect stores, so Connect has to come first.
 */
#include "tasks/task_processor.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <typeinfo>

#include "pixel/working_space.h"
#include "platform/clock.h"
#include "runtime/configuration.h"
#include "tasks/effect_data_pool.h"
#include "tasks/task_table.h"

namespace pixora {
namespace {

// As the log names a task class.
std::string NameOf(const CBaseTaskProcessor& processor) {
    int status = 0;
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(typeid(processor).name(), nullptr, nullptr, &status), &std::free);
    std::string text = name ? name.get() : "";
    // Template arguments go first, since they may hold colons: a::B<c::D> is cut to a::B, then to
    // B. Without a colon, npos + 1 is 0 and the name stays whole.
    text = text.substr(0, text.find('<'));
    return text.substr(text.rfind(':') + 1);
}

}  // namespace

Revision CBaseTaskProcessor::GetRevision(const SourceInfo& sourceInfo, const CBaseTaskInfo& task) const {
    return std::max(LinkedRecord(task).nRevision, GetKeptRevision(sourceInfo, task));
}

InformationRecord CBaseTaskProcessor::LinkedRecord(const CBaseTaskInfo& task) const {
    // The empty record has revision 0, so GetRevision then rests on the kept revision.
    if (Row().eLinkedTask == TASK_NONE) return {};
    return services().picture.Get<CEffectDataContainer>().GetRecord(Row().eLinkedTask, task.eEffectVersion);
}

ColorSpace CBaseTaskProcessor::GetWorkColorSpace() const {
    return s_lEnableProPhotoRGB ? ROMMRGB_SPACE : SRGB_SPACE;
}

HRESULT CBaseTaskProcessor::SetupTaskData(const SourceInfo& sourceInfo, PixelBuffer& pixelBufferIn,
                                          const CBaseTaskInfo& task, const CBaseEffectData* pEffectData,
                                          std::unique_ptr<BaseTaskData>& taskData) const {
    if (ConvertsInput(pixelBufferIn.eColorSpace)) {
        // This rewrites the caller's buffer, and it comes before PrepareTask, which gets the
        // converted pixels.
        CHECK_HR(g_ROMMRGBColorContext.ColorTransform(pixelBufferIn, GetWorkColorSpace()));
    }
    CHECK_HR(PrepareTask(sourceInfo, task, pixelBufferIn, pEffectData, taskData));
    if (!taskData) {  // the preparation was all there is to do
        DbgLog("Didn't Create BaseTaskData!");
        // DoTask takes a reference, so there has to be an object even here.
        taskData = std::make_unique<BaseTaskData>();
    }
    taskData->pEffectData = pEffectData;
    return S_OK;
}

HRESULT CBaseTaskProcessor::DoTask(const SourceInfo& sourceInfo, const CBaseTaskInfo& task,
                                   BaseTaskData& taskData, const PixelBuffer& pixelBufferIn,
                                   PixelBuffer& pixelBufferOut, double* pdSeconds) const {
    const PixelBuffer input = pixelBufferIn;  // stays as it is when a task in place labels its output anew
    DbgLog("INTERFACE: %s::m_fnProcessTask() entry", NameOf(*this).c_str());
    const double start = platform::Seconds();
    const HRESULT hr = ProcessTask(sourceInfo, task, taskData, input, pixelBufferOut);
    // Taken before the result is looked at, so a failed task reports its time too; the logging
    // lies outside the span.
    if (pdSeconds) *pdSeconds = platform::Seconds() - start;
    if (!FAILED(hr)) DbgLog("INTERFACE: %s::m_fnProcessTask() end", NameOf(*this).c_str());
    return hr;
}

}  // namespace pixora
