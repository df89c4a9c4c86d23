#pragma once

#include <map>
#include <mutex>
#include <utility>

#include "face/feature_points.h"
#include "pipeline/renderer.h"
#include "pipeline/working_picture.h"

namespace pixora {

// A copy of a picture at its ReducedRect. The first tells its size and format, the second makes it, in the
// working space.
BufferData ReducedLayout(const HostRows& picture);
HRESULT MakeReducedPicture(const HostRows& picture, WorkingPicture& reduced);

// The small copy of a picture on which information tasks run, so that all its buffers and regions build on
// the same measurements. Its pixels are made when a task first reads them.
class InformationImage {
public:
    InformationImage(const ImageProperty& property, Kept& keptByPicture);

    // Runs those information tasks of the request whose records do not hold for it and for the faces of its
    // buffer. One that fails leaves no record, and the others still run; the answer is the first failure.
    HRESULT Update(const RenderRequest& request, const PropertyBlock& properties,
                   const CFeaturePointsAdjuster& faces);

    // Answers work(renderer) while nothing is measured. The lock of a buffer may be held, but not be taken.
    template <class Work>
    auto WithRenderer(Work work) {
        const std::lock_guard lock(m_lock);
        return work(m_renderer);
    }

private:
    // What a record was measured with.
    struct Measurement {
        PlannedTasks tasks;  // the edits in front, and the task itself
        ColorSpace eColorSpace = ROMMRGB_SPACE;
    };

    HRESULT Measure(const PlannedTask& task, PlannedTasks edits, const RenderRequest& request);
    HRESULT Run(const PlannedTasks& tasks, const RenderRequest& request);

    const HostRows m_master;
    std::mutex m_lock;
    Renderer m_renderer;
    WorkingPicture m_picture;
    std::map<std::pair<TaskID, int32_t>, Measurement> m_measured;  // for each task and version
};

}  // namespace pixora
