/*
 * Carries out the mask operations a host can ask for: masks to runs and back, hit tests, adding
 * alpha to colours, bounding boxes, and combining, turning, growing or feathering masks. The
 * methods check their pointers first and return the first failure. GetPath and SetPath are a pair
 * over m_path: the first encodes the runs and reports their count so that the caller can size an
 * array, the second fills that array and empties the path. The other methods are static and keep
 * nothing between calls.
 */
#include "selection/selection_tool.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>
#include <utility>

#include "pixel/turned_strip.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/each_row.h"
#include "runtime/rect.h"
#include "selection/host_mask.h"
#include "selection/mask_runs.h"
#include "strategies/box_blur.h"
#include "strategies/mask_edges.h"

#define PIXORA_INL "selection/selection_tool.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// The top left samples of a mask, where writing the output cannot change them.
struct Input {
    ConstMaskPlane plane;
    OwnedMask copy;

    HRESULT Open(const BufferData& mask, int32_t nWidth, int32_t nHeight, MaskPlane output) {
        MaskPlane samples;
        CHECK_HR(GetPlane(mask, nWidth, nHeight, samples));
        plane = samples;
        return KeepApart(plane, output, copy);
    }
};

// The output sets the size, and both masks are opened at its width and height. Samples of 0 and
// 255 combine as sets do, while grey ones combine bit by bit: 128 or 127 gives 255, and 128 and
// 127 gives 0.
template <class Operation>
HRESULT CombineBits(const BufferData& mask1, const BufferData& mask2, const BufferData& output,
                    Operation bits) {
    MaskPlane to;
    Input a, b;
    CHECK_HR(GetPlane(output, to));
    CHECK_HR(a.Open(mask1, to.width, to.height, to));
    CHECK_HR(b.Open(mask2, to.width, to.height, to));
    return ForEachRow(to.Rect(), [&](int32_t y) {
        std::transform(a.plane.Row(y), a.plane.At(to.width, y), b.plane.Row(y), to.Row(y), bits);
    });
}

HRESULT RotateCrop(const BufferData& mask, const RotateCropMaskSetting& crop, const BufferData& output) {
    MaskPlane to;
    Input from;
    CHECK_HR(GetPlane(output, crop.nWidth, crop.nHeight, to));
    CHECK_HR(from.Open(mask, mask.nWidth, mask.nHeight, to));
    // A NaN or infinite angle and an empty source are refused before a Turn is built from them.
    if (!std::isfinite(crop.fAngle) || from.plane.Rect().IsEmpty()) return E_INVALIDARG;
    const Turn turn(crop.fAngle, crop.nLeft, crop.nTop, from.plane.width, from.plane.height);
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(TurnMask)>::Run(from.plane, to, turn,
                                                                      {.source = to.Rect()});
}

// The work is done on a copy and the output is written last, so both buffers may be the same, and
// a failure while growing or feathering leaves the output as it was. Only the feather radius is
// fitted to the mask's size; a growth radius is passed on as given.
HRESULT FeatherOrGrow(const BufferData& mask, int32_t eKind, int32_t nRadius, const BufferData& output) {
    MaskPlane from, to;
    CHECK_HR(GetPlane(mask, from));
    const int32_t width = from.width, height = from.height;
    CHECK_HR(GetPlane(output, width, height, to));
    OwnedMask copy;
    CHECK_HR(CopyMask(from, copy));
    CHECK_HR(eKind == SELECTION_MASK_GROW ? GrowMask(copy, nRadius)
                                          : FeatherMask(copy, FitBoxRadius(nRadius, width, height)));
    return CopyPlane(copy.View(), to);
}

}  // namespace

HRESULT CSelectionTool::GetPath(const BufferData& mask, uint32_t* pnRunCount) {
    CHECK_PTR(mask.pBuffer);
    CHECK_PTR(pnRunCount);
    MVRECT rect;
    MaskPlane plane;
    CHECK_HR(GetRegion(mask, rect, plane));
    CHECK_HR(EncodeMaskRuns(plane, rect, m_path));
    *pnRunCount = static_cast<uint32_t>(m_path.size());
    return S_OK;
}

HRESULT CSelectionTool::SetPath(MaskRun* pslPath) {
    CHECK_PTR(pslPath);
    // The exchange empties m_path while its runs are copied out, so a second call without a new
    // GetPath writes nothing. The caller's array needs room for the count that GetPath reported.
    std::ranges::copy(std::exchange(m_path, {}), pslPath);
    return S_OK;
}

HRESULT CSelectionTool::m_fnPathToMask(int32_t nRunCount, const MaskRun* pslPath, const BufferData& mask,
                                       bool bInvert) {
    CHECK_PTR(pslPath);
    CHECK_PTR(mask.pBuffer);
    MVRECT rect;
    MaskPlane plane;
    CHECK_HR(GetRegion(mask, rect, plane));
    return DecodeMaskRuns(RunsOfHost(pslPath, nRunCount), plane, rect, bInvert);
}

HRESULT CSelectionTool::m_fnPathToMaskEx(int32_t nRunCount, const MaskRun* pslPath, int32_t x, int32_t y,
                                         uint8_t* pbInside) {
    CHECK_PTR(pslPath);
    CHECK_PTR(pbInside);
    return IsPointInMaskRuns(RunsOfHost(pslPath, nRunCount), x, y, *pbInside);
}

HRESULT CSelectionTool::ComposeAlpha(const BufferData& inputBGR, const BufferData& inputAlpha,
                                     const BufferData& output) {
    CHECK_PTR(inputBGR.pBuffer);
    CHECK_PTR(inputAlpha.pBuffer);
    CHECK_PTR(output.pBuffer);
    Plane<uint8_t> colours, alpha, to;
    // The output's size rules here too: the colours are read with three samples a pixel, the alpha
    // with one, and four are written.
    CHECK_HR(GetPlane(output, output.nWidth, output.nHeight, to, 4));
    CHECK_HR(GetPlane(inputBGR, to.width, to.height, colours, 3));
    CHECK_HR(GetPlane(inputAlpha, to.width, to.height, alpha));
    return ForEachRow(to.Rect(), [=](int32_t y) {
        // copy_n returns the place behind the third colour sample, and that fourth sample receives
        // the alpha.
        for (int32_t x = 0; x < to.width; ++x)
            *std::copy_n(colours.At(x, y), 3, to.At(x, y)) = *alpha.At(x, y);
    });
}

HRESULT CSelectionTool::GetBoundary(const BufferData& mask, uint32_t* pnBoundary) {
    CHECK_PTR(mask.pBuffer);
    CHECK_PTR(pnBoundary);
    MaskPlane plane;
    CHECK_HR(GetPlane(mask, plane));
    // Each row writes only its own box, so the order in which rows are measured does not matter. A
    // row of zeros leaves its box empty.
    std::vector<MVRECT> rows(plane.height);
    const auto measure = [&](int32_t y) {
        // The right edge is exclusive: a row 0 0 9 9 0 gives left 2 and right 4, hence a width of
        // 2.
        const int32_t left = EndOfValue(plane.Row(y), 0, plane.width, 0);
        if (left < plane.width) rows[y] = {left, y, StartOfValue(plane.Row(y), plane.width, 0), y + 1};
    };
    CHECK_HR(ForEachRow(plane.Rect(), measure));
    const MVRECT box = std::accumulate(rows.begin(), rows.end(), MVRECT{}, Union);
    // A mask without a sample above 0 has no box; the caller's four numbers then stay unwritten.
    if (box.IsEmpty()) return E_FAIL;
    std::ranges::copy(std::array{box.left, box.top, box.Width(), box.Height()}, pnBoundary);
    return S_OK;
}

// The kind decides what pSetting points to: a RotateCropMaskSetting for the turn, one int32_t
// radius for feathering and growing, nothing that is read for union and intersection. Kinds that
// work on mask1 alone still need a mask2 with a buffer, because the pointers are checked before
// the kind.
HRESULT CSelectionTool::m_fnMakeMask(const BufferData& mask1, const BufferData& mask2, int32_t eKind,
                                     const void* pSetting, const BufferData& output) {
    CHECK_PTR(mask1.pBuffer);
    CHECK_PTR(mask2.pBuffer);
    CHECK_PTR(output.pBuffer);
    switch (eKind) {
        case SELECTION_MASK_UNION:
            return CombineBits(mask1, mask2, output, std::bit_or<uint8_t>());
        case SELECTION_MASK_INTERSECTION:
            return CombineBits(mask1, mask2, output, std::bit_and<uint8_t>());
        case SELECTION_MASK_ROTATE_CROP:
            CHECK_PTR(pSetting);
            return RotateCrop(mask1, *static_cast<const RotateCropMaskSetting*>(pSetting), output);
        case SELECTION_MASK_FEATHER:
        case SELECTION_MASK_GROW:
            CHECK_PTR(pSetting);
            return FeatherOrGrow(mask1, eKind, *static_cast<const int32_t*>(pSetting), output);
        default:
            return E_INVALIDARG;
    }
}

}  // namespace pixora
