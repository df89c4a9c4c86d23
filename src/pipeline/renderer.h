#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "cache/data_cache.h"
#include "pipeline/fast_mask.h"
#include "pipeline/image_cache.h"
#include "pipeline/image_property.h"
#include "pipeline/mask_upkeep.h"
#include "tasks/effect_data_pool.h"
#include "tasks/image_services.h"
#include "tasks/planned_task.h"
#include "tasks/source_info.h"

namespace pixora {

class CFaceBeautifyTasks;
class InformationImage;
struct RenderPlan;
class TaskRunner;

// One render. By default it leaves nothing behind but effect data and information.
struct RenderRequest {
    ROI region;
    TaskList tasks;      // in any order; an output task among them says where the picture goes
    TaskList infoTasks;  // those that a task links run first, on the information image
    const SourceInfo* pSource = nullptr;  // another picture than the buffer's, with its scales
    bool bCaches = false;                 // uses and renews snapshots and data caches, where they are on
    bool bHostList = false;               // the tasks are the host's edits: what they do not name may go
    bool bThroughFaces = false;           // another list sees the faces that the last host render showed
    const std::atomic<bool>* pCancelled = nullptr;  // once set, no further task runs
};

// Renders lists of tasks from one buffer, and has what lasts from one render to the next. Its owner keeps the
// calls apart.
class Renderer {
public:
    // `pInformation` is null for the information image itself.
    Renderer(const ImageProperty& property, const SourceInfo& source, Kept& keptByPicture,
             InformationImage* pInformation);
    Renderer(const Renderer&) = delete;

    // `pbRefused`: the request was turned down before anything ran or was written.
    HRESULT Render(const RenderRequest& request, bool* pbRefused = nullptr);

    const SourceInfo& Source() const { return m_SourceInfo; }
    ImageServices& Services() { return m_services; }
    CTaskProcessorFactory& Factory() { return m_factory; }
    MaskUpkeep& Masks() { return m_masks; }

    const PropertyBlock& Properties() const { return m_nPropertyValues; }
    void ApplyProperty(const PropertyBlock& values);

    // Larger regions are cut into blocks.
    void SetPixelsPerBlock(int64_t nPixels) { m_nPixelsPerBlock = nPixels; }

private:
    struct Run;

    HRESULT RunPlan(const Run& run);
    void UpdateConditions(const Run& run);
    HRESULT m_fnGenerateEffectData(const Run& run, HRESULT& hrMissing);
    bool KeepsPicture(const Run& run) const;
    HRESULT MakePicture(const Run& run, HRESULT& hrMissing);
    HRESULT RunAllTaskFastMask(const Run& run, const MVRECT& subRegion, HRESULT& hrMissing);
    HRESULT m_fnProcessBlock(const Run& run, const COutputBufferSetting& output);
    HRESULT m_fnProcessTail(const Run& run, const RenderedPicture& rendered);

    const SourceInfo m_SourceInfo;
    InformationImage* const m_pInformation;
    PropertyBlock m_nPropertyValues{};
    int64_t m_nPixelsPerBlock = 0;

    ImageServices m_services;
    CTaskProcessorFactory m_factory;
    CEffectDataContainer& m_EffectDataPool = m_services.picture.Get<CEffectDataContainer>();
    CDataCacheManager& m_DataCacheManager = m_services.buffer.Get<CDataCacheManager>();
    CImageCacheManager& m_ImageCacheManager = m_services.buffer.Get<CImageCacheManager>();
    MaskUpkeep m_masks{m_services, m_factory};
    FastMask m_fastMask{m_services, m_factory};
    std::vector<int64_t> m_conditions;  // what all pictures in the caches depend on
};

}  // namespace pixora
