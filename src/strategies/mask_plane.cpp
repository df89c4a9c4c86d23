/*
 * Fills and copies masks row by row, and copies an input whose memory range overlaps the output's.
 */
#include "strategies/mask_plane.h"

#include <algorithm>
#include <functional>

#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/each_row.h"

namespace pixora {

HRESULT FillPlane(MaskPlane plane, uint8_t value) {
    return ForEachRow(plane.Rect(), [&](int32_t y) { std::fill_n(plane.Row(y), plane.width, value); });
}

HRESULT CopyMask(ConstMaskPlane plane, OwnedMask& copy) {
    CHECK_HR(CreateScratchBuffer(plane.width, plane.height, 1, copy));
    return CopyPlane(plane, copy.View());
}

HRESULT KeepApart(ConstMaskPlane& input, ConstMaskPlane output, OwnedMask& copy) {
    if (input.Rect().IsEmpty() || output.Rect().IsEmpty()) return S_OK;
    // The end is one past the last sample of the last row. std::less orders pointers even into
    // unrelated buffers.
    const auto beginsBeforeEnd = [](ConstMaskPlane a, ConstMaskPlane b) {
        return std::less()(a.first, b.At(b.width, b.height - 1));
    };
    // Ranges that only touch stay uncopied.
    if (!beginsBeforeEnd(input, output) || !beginsBeforeEnd(output, input)) return S_OK;
    CHECK_HR(CopyMask(input, copy));
    input = copy.View();
    return S_OK;
}

}  // namespace pixora
