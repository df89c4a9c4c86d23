/*
 * Clones or fills a selected object through the companion's clone object and leaves the result as
 * a patch. GetObjectROI works out, with one Span for columns and one for rows, which part of the
 * selection lands in the picture and where. CloneObject then splits both rectangles into sRGB
 * planes held by a Side each, draws the selection mask on one of them, has RunClone do the work
 * and joins the planes again. TakeBackChanges finally gets the states before and after, to bring
 * the result into the destination.
 */
#include "retouch/object.h"

#include <algorithm>
#include <cmath>

#include "bridges/draxil_loader.h"
#include "pixel/colour_planes.h"
#include "pixel/image_stretch.h"
#include "pixel/working_space.h"
#include "runtime/check.h"
#include "runtime/each_row.h"
#include "runtime/rect.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

// The columns, or the rows, of a box that is scaled about its centre and moved.
class Span {
public:
    // Take columns 100 to 200 of a picture 1000 wide, moved by 850 at scale 2. The centre 150
    // lands at 1000, so ShiftFirst is 900 and ShiftEnd 1100, cut to 1000. SelectEnd is 150 + (1000
    // - 1000) / 2 = 150: columns 100 to 150 fill 900 to 1000.
    Span(int32_t first, int32_t end, int32_t size, int64_t move, float fScale)
        : m_first(first),
          m_end(end),
          m_size(size),
          m_centre((int64_t{first} + end + 1) / 2),
          m_landed(m_centre + move),
          m_fScale(fScale) {}

    int32_t SelectFirst() const { return std::clamp(From(0), m_first, m_end); }
    int32_t SelectEnd() const { return std::clamp(From(m_size), m_first, m_end); }
    // Stops at the last place, so that a box with less than one place left in the picture still
    // has a landing. For one wholly past the edge, the select range is empty instead.
    int32_t ShiftFirst() const { return std::clamp(To(m_first), 0, m_size - 1); }
    int32_t ShiftEnd() const { return std::clamp(To(m_end), 0, m_size); }

private:
    static int32_t Beside(int64_t place, float distance) {
        return SaturatingCast<int32_t>(static_cast<double>(place) + std::ceil(distance));
    }
    int32_t To(int32_t place) const {
        return Beside(m_landed, static_cast<float>(place - m_centre) * m_fScale);
    }
    int32_t From(int32_t place) const {
        return Beside(m_centre, static_cast<float>(place - m_landed) / m_fScale);
    }

    int32_t m_first, m_end, m_size;
    int64_t m_centre, m_landed;
    float m_fScale;
};

CloneMode LibraryMode(int32_t nCloneMode) {
    // nCloneMode is a place in this list; numbers outside it give CLONE_SEAMLESS.
    constexpr CloneMode kModes[] = {CLONE_MATCH_COLOUR, CLONE_SEAMLESS, CLONE_COPY, CLONE_DARKEN,
                                    CLONE_LIGHTEN};
    return nCloneMode >= 0 && nCloneMode < std::ssize(kModes) ? kModes[nCloneMode] : CLONE_SEAMLESS;
}

// A rectangle of the picture as the clone object takes it.
class Side {
public:
    // Turns the pixels into 16-bit sRGB where they stand. The mask is left to the caller.
    HRESULT Create(const MVRECT& rect, const PixelBuffer& pixels) {
        m_rect = rect;
        for (OwnedPixelBuffer& plane : m_planes)
            CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 1, plane));
        CHECK_HR(CreateScratchBuffer(rect.Width(), rect.Height(), 1, m_mask));
        // Walks the rows of pixels but writes planes of the size of rect, so the two sizes must
        // match.
        return ForEachRow(pixels.Rect(), [&](int32_t y) {
            g_ROMMRGBColorContext.RowFromProPhotoRGB(SRGB64_SPACE, pixels.Row(y), pixels.nWidth);
            SplitPlanes(pixels.Row(y), pixels.nWidth,
                        {m_planes[0].Row(y), m_planes[1].Row(y), m_planes[2].Row(y)});
        });
    }

    void JoinRow(int32_t y, uint16_t* pixels) const {
        JoinPlanes({m_planes[0].Row(y), m_planes[1].Row(y), m_planes[2].Row(y)}, m_rect.Width(), pixels);
    }

    MaskPlane Mask() const { return m_mask.View(); }
    CloneMask MaskRecord() const { return {m_rect, m_mask.nStride, m_mask.pBuffer}; }
    // The record points into this Side and owns nothing. The stride is doubled from 16-bit samples
    // to bytes, and plane 0 speaks for all three, which have one size. Pixels hold blue first, so
    // plane 2 is red.
    CloneImage ImageRecord(const MVRECT& picture = {}) const {
        return {.rect = m_rect,
                .nPictureWidth = picture.right,
                .nPictureHeight = picture.bottom,
                .nStride = 2 * m_planes[0].nStride,
                .pRed = m_planes[2].pBuffer,
                .pGreen = m_planes[1].pBuffer,
                .pBlue = m_planes[0].pBuffer};
    }

private:
    MVRECT m_rect;
    std::array<OwnedPixelBuffer, 3> m_planes;
    OwnedMask m_mask;
};

HRESULT RunClone(IClone& clone, const ObjectRecord& record, const MVRECT& picture, const Side& from,
                 const Side& to) {
    const CloneImage source = from.ImageRecord(), destination = to.ImageRecord(picture);
    const CloneMask sourceMask = from.MaskRecord(), destinationMask = to.MaskRecord();
    CHECK_HR(clone.SetPictureSize(picture.right, picture.bottom));
    // A fill crosses the masks: SetFillMask gets the destination's, which holds the selection, and
    // Fill the source's, which is all 0. A copy gives each side its own.
    if (record.bFillSelection) {
        CHECK_HR(clone.SetFillSource(&source));
        CHECK_HR(clone.SetFillMask(&destinationMask));
        return clone.Fill(&destination, &sourceMask, LibraryMode(record.nCloneMode));
    }
    CHECK_HR(clone.SetCopySource(&source, &sourceMask));
    return clone.Copy(&destination, &destinationMask, LibraryMode(record.nCloneMode));
}

}  // namespace

HRESULT GetObjectROI(const TrObjectInfo& object, const MVRECT& picture, ObjectRecord& record) {
    // In 64 bits the sums with the sizes below cannot overflow.
    const int64_t x = object.nSelectX, y = object.nSelectY;
    const MVRECT box =
        PartWithin(picture, x - 1, y - 1, x + object.nSelectWidth + 1, y + object.nSelectHeight + 1);
    const Span columns(box.left, box.right, picture.right, object.nShiftX - x, object.fScale);
    const Span rows(box.top, box.bottom, picture.bottom, object.nShiftY - y, object.fScale);
    record = {object.nMaskID,
              {columns.SelectFirst(), rows.SelectFirst(), columns.SelectEnd(), rows.SelectEnd()},
              {columns.ShiftFirst(), rows.ShiftFirst(), columns.ShiftEnd(), rows.ShiftEnd()},
              object.fScale,
              object.bFillSelection,
              object.nCloneMode};
    // Needs its own test, since growing by a pixel on each side makes a box 2 wide even from width
    // 0.
    if (object.nSelectWidth < 1 || object.nSelectHeight < 1) return E_INVALIDARG;
    if (!record.objectSelectROI.IsEmpty() && !record.objectShiftROI.IsEmpty()) return S_OK;
    DbgLog("[CObjectGenerator] GenerateObjects: objectSelectROI or objectShiftROI is over srcROI !!");
    LogMisplaced("CObjectGenerator", picture, record.Rects(), "objectSelectROI", "objectShiftROI");
    return E_INVALIDARG;
}

HRESULT CMvObjectClone::CreateClone() {
    // Made once and kept for later calls.
    if (m_pObjectClone) return S_OK;
    const auto pLoader = g_DraxilLoaderPtr.Get();
    CHECK_PTR(pLoader);
    return pLoader->CreateClone(m_pObjectClone);
}

HRESULT CMvObjectClone::CloneObject(const ObjectRecord& record, const SelectionLineInfo& selection,
                                    const MVRECT& picture, const PixelBuffer& source,
                                    const PixelBuffer& destination) {
    CHECK_HR(CreateClone());
    const PatchRects rects = record.Rects();
    OwnedPixelBuffer before, after;
    Side from, to;
    // Side::Create converts in place, so it gets this copy and the destination keeps its
    // working-space pixels.
    CHECK_HR(CopyPixelBuffer(destination, before));
    CHECK_HR(from.Create(rects.source, source));
    CHECK_HR(to.Create(rects.destination, before));

    // Feather and growth are shares of what is written, also where the selection lies in the source.
    const int32_t nLongerSide = std::max(destination.nWidth, destination.nHeight);
    // objectSelectROI is the destination of a fill but the source of a copy, so the selection mask
    // belongs to that side.
    const auto [selected, other] = record.bFillSelection ? std::pair(&to, &from) : std::pair(&from, &to);
    CHECK_HR(SelectionGetMask(selection, picture, nLongerSide, record.objectSelectROI, selected->Mask()));
    CHECK_HR(FillPlane(other->Mask(), 0));
    CHECK_HR(RunClone(*m_pObjectClone, record, picture, from, to));

    // The patch needs the mask at its own size, say 50 columns stretched to 100. This waits until
    // after RunClone, which has to pass on an empty destination mask. A fill has its mask there
    // already.
    if (!record.bFillSelection) CHECK_HR(CImageStretch().StretchPlane(from.Mask(), to.Mask()));
    CHECK_HR(CreateScratchBuffer(destination.nWidth, destination.nHeight, 4, after));
    return ForEachRow(destination.Rect(), [&](int32_t y) {
        uint16_t* const row = destination.Row(y);
        to.JoinRow(y, after.Row(y));
        TakeBackChanges(SRGB64_SPACE, before.Row(y), after.Row(y), destination.nWidth, row);
        const uint8_t* const mask = to.Mask().Row(y);
        // Comes after TakeBackChanges has written the row, so that the mask is what stays in this
        // sample.
        for (int32_t x = 0; x < destination.nWidth; ++x) row[4 * x + kShapeSample] = mask[x];
    });
}

}  // namespace pixora
