// Soft masking: keeps a hard mask, and the recipe of its matte.
#include <functional>
#include <tuple>

#include "matte.h"
#include "pixel/places.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"
#include "runtime/each_row.h"
#include "runtime/guarded.h"
#include "runtime/rect.h"
#include "strategies/mask_edges.h"
#include "tools.h"

namespace pixora::segmentation {
namespace {

// Change asks this of the whole edited recipe before storing it, so a setter cannot put a value
// outside these ranges into m_recipe.
bool IsValid(const MatteRecipe& r) {
    return InRange(r.nRadius, 0, 100) && InRange(r.fSoftness, 1, 255) && InRange(r.fGain, 0, 100) &&
           InRange(r.nLevel, 0, 255) && InRange(r.fFeatherShare, 0, 1) && InRange(r.nFeatherRadius, 0, 100) &&
           InRange(r.fOpacity, 0, 1);
}

// The new value of one hard mask pixel. Intersecting keeps the old sample inside the piece, so 180
// stays 180, while the default case ignores the old sample and clears what lies outside.
uint8_t Joined(int32_t eMode, uint8_t sample, bool bInPiece) {
    switch (eMode) {
        case MATTING_ADD:
            return bInPiece ? 255 : sample;
        case MATTING_SUBTRACT:
            return bInPiece ? 0 : sample;
        case MATTING_INTERSECT:
            return bInPiece ? sample : 0;
        default:
            return bInPiece ? 255 : 0;
    }
}

// The setters change only the recipe, and Op6 and Op10 only the hard mask. A matte is made from
// both when Begin, Op13 or Op15 is called, so edits show up with the next of these.
class SoftMasking final : public ISoftMasking {
public:
    HRESULT Begin(const OrvinImage& image, const OrvinMask& hard, const OrvinMask& matte,
                  int32_t nRadius) override {
        // Comes first because MakeWhole below reads the recipe, and a bad radius is refused before
        // anything is taken in. It also turns inversion off; the other settings stay as they are.
        CHECK_HR(Op11(nRadius, false));
        const MVRECT rect{0, 0, image.nWidth, image.nHeight};
        return WithPlanes(hard, matte, rect, [&](MaskPlane given, MaskPlane output) -> HRESULT {
            CHECK_HR(m_picture.Take(image));
            // Op6 and Op10 edit this copy, so the caller's mask does not change with them.
            CHECK_HR(CopyMask(given, m_hard));
            return MakeWhole(m_hard.View(), output);
        });
    }
    HRESULT End() override { return S_OK; }

    HRESULT Op5(const int32_t& eMode) override {
        m_eMode = eMode;
        return S_OK;
    }

    HRESULT Op6(uint64_t, uint64_t, int32_t nThreshold, const OrvinPiece& piece) override {
        const OrvinMask& mask = piece.region.mask;
        MaskPlane samples;
        CHECK_HR(GetPlane(mask, {0, 0, mask.nWidth, mask.nHeight}, samples));
        // In 64 bits, since the sum of a position and an offset may not fit in 32.
        const int64_t left = int64_t{piece.region.nLeft} + piece.offset.x;
        const int64_t top = int64_t{piece.region.nTop} + piece.offset.y;
        const MVRECT covered = PartWithin(m_hard.Rect(), left, top, left + mask.nWidth, top + mask.nHeight);
        const auto joinRow = [&](int32_t y) {
            uint8_t* const row = m_hard.Row(y);
            // Runs over the full width, not just the covered part, because replacing and
            // intersecting also clear pixels outside the piece.
            for (int32_t x = 0; x < m_hard.nWidth; ++x) {
                // Contains has to be asked first, as it keeps the sample position inside the
                // piece's mask. With left at -3, column 0 of the picture reads column 3 of the
                // piece. A sample equal to the threshold is not selected.
                const bool bInPiece =
                    Contains(covered, PixelRect(x, y)) &&
                    *samples.At(static_cast<int32_t>(x - left), static_cast<int32_t>(y - top)) > nThreshold;
                row[x] = Joined(m_eMode, row[x], bInPiece);
            }
        };
        return Guarded([&] { return ForEachRow(m_hard.Rect(), joinRow); });
    }

    HRESULT Op7(const float& fSoftness) override {
        return Change([&](MatteRecipe& r) { r.fSoftness = fSoftness; });
    }
    HRESULT Op8(const float& fGain, const int32_t& nLevel) override {
        return Change([&](MatteRecipe& r) { std::tie(r.fGain, r.nLevel) = std::tie(fGain, nLevel); });
    }
    HRESULT Op9(const float& fShare, const int32_t& nRadius) override {
        return Change(
            [&](MatteRecipe& r) { std::tie(r.fFeatherShare, r.nFeatherRadius) = std::tie(fShare, nRadius); });
    }
    HRESULT Op11(const int32_t& nRadius, const uint8_t& bInvert) override {
        return Change([&](MatteRecipe& r) { std::tie(r.nRadius, r.bInvert) = std::tie(nRadius, bInvert); });
    }
    HRESULT Op12(const float& fOpacity) override {
        return Change([&](MatteRecipe& r) { r.fOpacity = fOpacity; });
    }

    HRESULT Op10(const int32_t& nRadius, const uint8_t& bGrow) override {
        if (!InRange(nRadius, 0, 100)) return E_INVALIDARG;
        // The sign carries the direction: a negative radius shrinks the mask.
        return Guarded([&] { return GrowMask(m_hard, bGrow ? nRadius : -nRadius); });
    }

    // Makes the matte for one rectangle only and mixes it with what was there before. Both regions
    // must cover the same rectangle, wholly inside the picture.
    HRESULT Op13(const float& fShare, const OrvinRegion& base, const OrvinRegion& mixed) override {
        const MVRECT rect = RectOf(mixed);
        if (!InRange(fShare, 0, 1) || rect.IsEmpty() || rect != RectOf(base)) return E_INVALIDARG;
        return WithPlanes(base.mask, mixed.mask, rect,
                          [&](ConstMaskPlane before, MaskPlane output) -> HRESULT {
                              OwnedMask copy;
                              // MakeMatte overwrites the output, which may share memory with the
                              // base, so the base has to be secured before it.
                              CHECK_HR(KeepApart(before, output, copy));
                              CHECK_HR(MakeMatte(m_picture, m_hard.View(), m_recipe, rect, output));
                              return ForEachRow(output.Rect(), [=](int32_t y) {
                                  uint8_t* const row = output.Row(y);
                                  // Mixed gets the share, then the new matte sample, then the
                                  // earlier one. The row is both input and output, which
                                  // std::transform allows.
                                  std::transform(row, row + output.width, before.Row(y), row,
                                                 std::bind_front(Mixed, fShare));
                              });
                          });
    }

    // Hands out the kept hard mask together with its matte, both for the whole picture.
    HRESULT Op15(const OrvinMask& hard, const OrvinMask& matte) override {
        return WithPlanes(hard, matte, m_picture.Rect(), [&](MaskPlane kept, MaskPlane output) -> HRESULT {
            CHECK_HR(CopyPlane(m_hard.View(), kept));
            return MakeWhole(m_hard.View(), output);
        });
    }

    // Applies the recipe to a mask of the caller's and leaves m_hard alone.
    HRESULT Op18(const OrvinMask& hard, const OrvinMask& matte) override {
        return WithPlanes(hard, matte, m_picture.Rect(),
                          [&](MaskPlane given, MaskPlane output) { return MakeWhole(given, output); });
    }

private:
    template <class Edit>
    HRESULT Change(Edit edit) {
        // Edits a copy, so values that go together are taken together or not at all.
        MatteRecipe recipe = m_recipe;
        edit(recipe);
        if (!IsValid(recipe)) return E_INVALIDARG;
        m_recipe = recipe;
        return S_OK;
    }

    HRESULT MakeWhole(ConstMaskPlane hard, MaskPlane output) const {
        return MakeMatte(m_picture, hard, m_recipe, m_picture.Rect(), output);
    }

    // Empty for one that leaves the picture.
    MVRECT RectOf(const OrvinRegion& region) const {
        const int64_t left = region.nLeft, top = region.nTop;
        const MVRECT rect =
            PartWithin(m_picture.Rect(), left, top, left + region.mask.nWidth, top + region.mask.nHeight);
        // Clipping makes a region that sticks out smaller: in a picture 100 wide, 20 pixels from
        // 90 on shrink to 10, which differs from 20. The empty result makes Op13 refuse it.
        return rect.Width() == region.mask.nWidth && rect.Height() == region.mask.nHeight ? rect : MVRECT{};
    }

    ColourPlanes m_picture;
    // As large as the picture once Begin has succeeded.
    OwnedMask m_hard;
    MatteRecipe m_recipe;
    int32_t m_eMode = MATTING_REPLACE;
};

}  // namespace

IOrvinObject* NewSoftMasking() {
    return new SoftMasking;
}

}  // namespace pixora::segmentation
