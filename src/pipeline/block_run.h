#pragma once

#include <cstdint>

#include "pipeline/render_plan.h"
#include "pipeline/task_runner.h"

namespace pixora {

// Makes the planned region of a picture, block by block, and stores it.
class BlockRun {
public:
    // `output` is where the region goes; without samples its pixels are only looked at.
    BlockRun(const RenderPlan& plan, const SourceInfo& sourceInfo, const TaskRunner& runner,
             const CImageCacheManager& imageCache, const COutputBufferSetting& output)
        : m_plan(plan),
          m_sourceInfo(sourceInfo),
          m_runner(runner),
          m_imageCache(imageCache),
          m_output(output) {}

    // One block after another, each on all workers, or a block on each worker. Answers the failure of the
    // topmost block that has one.
    HRESULT Run(bool bSideBySide) const;

private:
    class Buffers;

    HRESULT RunBlock(int32_t index, Buffers& buffers) const;
    HRESULT Read(int32_t index, const MVRECT& rect, Buffers& buffers, PixelBuffer& buffer) const;
    HRESULT m_fnProcessBlockGroups(int32_t index, Buffers& buffers, PixelBuffer& buffer, MVRECT& rect) const;
    HRESULT m_fnWriteBlockOutput(const MVRECT& block, const PixelBuffer& buffer) const;

    const RenderPlan& m_plan;
    const SourceInfo& m_sourceInfo;
    const TaskRunner& m_runner;
    const CImageCacheManager& m_imageCache;
    const COutputBufferSetting& m_output;
};

}  // namespace pixora
