/*
 * Bends a picture by a field of shifts and tells which part of the source that needs. Side
 * converts between pixels and field cells along one axis, and both the region query and the
 * rendering take their cell positions from it. The task fetches the field from its information,
 * asks GetSourceROI for the input rectangle, and in Process passes that window with the whole
 * picture's size to ApplyWarp, which spreads the rows over a kernel.
 */
#include "warp/warp_apply.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "tasks/effect_task.h"
#include "tasks/no_setting_task.h"
#include "warp/warp_field.h"

namespace pixora {
namespace {

// How one side of the field lies on that of the picture.
struct Side {
    int32_t nCells, nPixels;
    double cellsPerPixel = 0, pixelsPerCell = 0;

    Side(int32_t cells, int32_t pixels) : nCells(cells), nPixels(pixels) {
        // Both factors stay 0 then: CellOf gives cell 0 with no fraction for each pixel, and Read
        // falls back to the pixels' own positions.
        if (cells == 1 || pixels == 1) return;
        // The first and the last pixel fall on the first and the last cell. With 5 cells and 9
        // pixels there are 0.5 cells for each pixel, so pixel 3 lies at 1.5: cell 1 and fraction
        // 0.5.
        cellsPerPixel = (cells - 1.0) / (pixels - 1);
        pixelsPerCell = (pixels - 1.0) / (cells - 1);
    }

    CellPosition CellOf(int32_t pixel) const {
        const double position = cellsPerPixel * pixel;
        const int32_t cell = std::min(static_cast<int32_t>(position), nCells - 1);
        return {cell, static_cast<float>(position - cell)};
    }

    // The last cell that a pixel is blended from.
    int32_t LastCellOf(int32_t pixel) const { return std::min(CellOf(pixel).cell + 1, nCells - 1); }

    // Turns the pixels from `first` up to `end` into those that they read, at these positions in the field.
    void Read(double lowest, double highest, int32_t& first, int32_t& end) const {
        constexpr double kGrid = 64, kMargin = 3;  // two of the cubic kernel, one for rounding
        // At 2 pixels for each cell, positions 40 to 60 become pixels 80 to 120. With the margin
        // and the grid they give 64 up to 128 in a side of 200.
        const double from = pixelsPerCell > 0 ? lowest * pixelsPerCell : first;
        const double to = pixelsPerCell > 0 ? highest * pixelsPerCell : end - 1;
        first = static_cast<int32_t>(
            std::clamp(std::floor((from - kMargin) / kGrid) * kGrid, 0.0, nPixels - 1.0));
        // Uses the new first, which is at most nPixels - 1, so at least one pixel remains and the
        // bounds of clamp are in order.
        end = static_cast<int32_t>(
            std::clamp<double>(std::ceil((to + 1 + kMargin) / kGrid) * kGrid, first + 1, nPixels));
    }
};

struct WarpParam {
    PictureWindow source;
    MVRECT rectOut;
    Side across, down;
    const CellPosition* columns = nullptr;  // for each of the output
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "warp/warp_apply.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

// A pixel reads between the positions that the cells around it read.
MVRECT CWarpingHandler::GetSourceROI(const ConstWarpVectorData& field, const MVRECT& picture,
                                     const MVRECT& rectOutput) {
    // The whole result may read from anywhere in the picture, so the scan of the field is spared.
    if (rectOutput == picture) return picture;
    const Side across(field.width, picture.right), down(field.height, picture.bottom);
    // right and bottom lie one behind the last pixel, hence the - 1. The rectangle must not be
    // empty, which the task checks before it calls.
    const int32_t left = across.CellOf(rectOutput.left).cell, right = across.LastCellOf(rectOutput.right - 1);
    const int32_t top = down.CellOf(rectOutput.top).cell, bottom = down.LastCellOf(rectOutput.bottom - 1);

    constexpr double kFar = std::numeric_limits<double>::infinity();
    double lowX = kFar, highX = -kFar, lowY = kFar, highY = -kFar;
    for (int32_t y = top; y <= bottom; ++y) {
        const WarpCell* const row = field.Row(y);
        for (int32_t x = left; x <= right; ++x) {
            // A cell holds a shift in units of cells. Adding its own index gives the position that
            // it reads, which Read then turns into pixels.
            const double readX = x + double{row[x].v[0]}, readY = y + double{row[x].v[1]};
            lowX = std::min(lowX, readX);
            highX = std::max(highX, readX);
            lowY = std::min(lowY, readY);
            highY = std::max(highY, readY);
        }
    }
    MVRECT rect = rectOutput;
    across.Read(lowX, highX, rect.left, rect.right);
    down.Read(lowY, highY, rect.top, rect.bottom);
    return rect;
}

HRESULT CWarpingHandler::ApplyWarp(const PictureWindow& source, const PixelBuffer& output,
                                   const ConstWarpVectorData& field, const MVRECT& rectROIOut) const {
    CHECK_PTR(source.pixels.pBuffer);
    CHECK_PTR(output.pBuffer);
    WarpParam warp{
        source, rectROIOut, {field.width, source.nPictureWidth}, {field.height, source.nPictureHeight}};
    std::vector<CellPosition> columns(output.nWidth);
    // The horizontal positions are the same for each row, so they are computed once. Output column
    // x stands for pixel rectROIOut.left + x of the result.
    for (int32_t x = 0; x < output.nWidth; ++x) columns[x] = warp.across.CellOf(rectROIOut.left + x);
    // A bare pointer into the local vector, which therefore must live until Run has returned.
    warp.columns = columns.data();
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(WarpRows)>::Run(field, output.View(), warp,
                                                                      {.source = output.Rect()});
}

// ---- Tasks ----

namespace {

// Without its information the task stays in the list, and fails the render.
struct CSetApplyWarp final : EffectTask<CWarpingHandler, CNoSettingTask> {
    // It rounds what it reads, and so may seem to move nothing.
    CSetApplyWarp() : EffectTask({.bConvertInput = true, .bMovesPixels = true}) {}

    bool HasNoEffect(const CNoSettingTask& setting) const override {
        // Only information that is there but carries no field means no effect. Missing information
        // gives false, so that Process is reached and reports it.
        const auto* pWarpInfoData = Information<CWarpInfoData>(setting);
        return pWarpInfoData && !pWarpInfoData->warpVectorData.first;
    }
    MVRECT GetSourceROI(const SourceInfo& info, const CBaseTaskInfo& task,
                        const MVRECT& rectOutput) const override {
        const auto* pWarpInfoData = Information<CWarpInfoData>(Cast(task));
        // Without a field nothing moves, so the input is the output's own part. An empty rectangle
        // also leaves here, as it has no last pixel to look up.
        if (!pWarpInfoData || !pWarpInfoData->warpVectorData.first || rectOutput.IsEmpty()) return rectOutput;
        return CWarpingHandler::GetSourceROI(pWarpInfoData->warpVectorData, info.picture.Rect(), rectOutput);
    }
    HRESULT Process(const Call& call) const override {
        const auto* pWarpInfoData = Information<CWarpInfoData>(call.setting);
        CHECK_PTR(pWarpInfoData);
        const SourceInfo& info = call.source;
        // The offsets of rectInput tell where the input buffer lies in the picture, because the
        // field's positions refer to the whole picture.
        return engine().ApplyWarp(
            {call.in, info.rectInput.left, info.rectInput.top, info.picture.nWidth, info.picture.nHeight},
            call.out, pWarpInfoData->warpVectorData, info.rectOutput);
    }
};

}  // namespace

TaskRows WarpApplyTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetApplyWarp>(TASK_APPLY_WARP, EFFECT_VERSION_3, TaskDevice::Cpu, TASK_GENERATE_WARP)};
    return kRows;
}

}  // namespace pixora
