/*
 * Covers a round spot with pixels from elsewhere in the picture, either copied or healed into
 * their new surroundings. GetSpotSrcDstROI checks the setting and clips both squares to the
 * picture; ApplySpot then copies the source into a patch of the destination's size. Cloning blends
 * that patch straight into the destination, while Heal solves for the inside on sRGB values and
 * blends the solution. The rectangles have to pass GetSpotSrcDstROI first, since GetSpot needs at
 * least one source pixel to repeat.
 */
#include "retouch/spot.h"

#include <algorithm>
#include <cmath>

#include "pixel/heal_solver.h"
#include "pixel/places.h"
#include "pixel/working_space.h"
#include "platform/clock.h"
#include "runtime/rect.h"
#include "strategies/mask_plane.h"
#include "tasks/effect_task.h"

namespace pixora {
namespace {

// The columns of a row of `rect`, counted from its left, whose squared distance from the spot's centre is
// below a limit.
struct Chord {
    int32_t first = 0;
    int32_t end = 0;

    // The limit itself is excluded: with 25, a row 4 below the centre needs dx * dx < 9, which
    // makes five columns. A row that misses the disc keeps 0 and 0, over which loops do nothing.
    Chord(const CSpotRemoveSetting& spot, const MVRECT& rect, int32_t row, int64_t limit) {
        const MVRECT chord = ChordWithin(rect, rect.top + row, spot.nDstX, spot.nDstY, limit);
        if (chord.IsEmpty()) return;
        first = chord.left - rect.left;
        end = chord.right - rect.left;
    }
};

// The source rectangle, moved to where it lands and seen from the destination's corner.
MVRECT Landing(const CSpotRemoveSetting& spot, const PatchRects& rects) {
    // The result starts beyond 0 where the picture cuts the source but not the destination. A
    // source at x = 2 with radius 5 starts at 0 instead of -3; for a destination at 20, which
    // starts at 15, it lands at 0 + 18 - 15 = 3.
    return RelativeTo(Moved(rects.source, spot.nDstX - spot.nSrcX, spot.nDstY - spot.nSrcY),
                      rects.destination);
}

// For each pixel of the destination the one of the source, whose edge is repeated beyond the picture.
HRESULT GetSpot(const CSpotRemoveSetting& spot, const PatchRects& rects, const PixelBuffer& source,
                OwnedPixelBuffer& patch) {
    CHECK_HR(CreateScratchBuffer(rects.destination.Width(), rects.destination.Height(), 4, patch));
    const MVRECT landing = Landing(spot, rects);
    // If the source lands wholly to one side of the patch, left equals right and a single fill
    // covers the row.
    const int32_t left = std::clamp(landing.left, 0, patch.nWidth);
    const int32_t right = std::clamp(landing.right, 0, patch.nWidth);
    for (int32_t y = 0; y < patch.nHeight; ++y) {
        const int32_t row = std::clamp(y - landing.top, 0, source.nHeight - 1);
        const auto fill = [&](int32_t first, int32_t end, int32_t column) {
            for (int32_t x = first; x < end; ++x) std::copy_n(source.At(column, row), 4, patch.At(x, y));
        };
        fill(0, left, 0);
        fill(right, patch.nWidth, source.nWidth - 1);
        if (left < right)
            std::copy_n(source.At(left - landing.left, row), 4 * (right - left), patch.At(left, y));
    }
    return S_OK;
}

// Lays a row of `top` over one of the destination: in the core by the opacity, and fading to the outer
// radius.
void BlendRow(const CSpotRemoveSetting& spot, const MVRECT& rect, int32_t y, const uint16_t* top,
              uint16_t* row) {
    // Even a spot without a feather gets a rim of one pixel.
    const int64_t outer = spot.OuterRadius(), core = spot.nRadius > 1 ? spot.nRadius - 1 : spot.nRadius;
    const double opacity = spot.nOpacity / 100.0, dy = rect.top + y - spot.nDstY;
    const auto blend = [&](int32_t first, int32_t end, auto weightAt) {
        for (int32_t x = first; x < end; ++x) {
            const uint16_t* const from = top + 4 * x;
            uint16_t* const to = row + 4 * x;
            // Where a host leaves alpha unused, four zeros are plain black.
            if ((from[0] | from[1] | from[2] | from[3]) == 0 && to[3] != 0) continue;
            const double a = weightAt(x);
            for (int32_t c = 0; c < 3; ++c)
                to[c] = static_cast<uint16_t>(to[c] * (1.0 - a) + 0.5 + from[c] * a);
        }
    };
    // Falls from the full opacity at the core to 0 at the outer radius: with radii of 15 and 20, a
    // distance of 18 at opacity 0.5 weighs 2 * 0.5 / 5 = 0.2.
    const auto fading = [&](int32_t x) {
        const double dx = rect.left + x - spot.nDstX;
        return (static_cast<double>(outer) - std::sqrt(dx * dx + dy * dy)) * opacity /
               static_cast<double>(outer - core);
    };
    // A core as large as the outer radius makes both chords equal, so fading, which would then
    // divide by 0, is not called.
    const int64_t inner = std::clamp<int64_t>(core, 0, outer);
    const Chord whole(spot, rect, y, outer * outer), middle(spot, rect, y, inner * inner);
    // An empty middle is 0 to 0, and the last blend below would start at column 0 rather than at
    // the edge of the disc.
    if (middle.first == middle.end) return blend(whole.first, whole.end, fading);
    blend(whole.first, middle.first, fading);
    blend(middle.first, middle.end, [&](int32_t) { return opacity; });
    blend(middle.end, whole.end, fading);
}

// Unknown are the pixels up to the outer radius that have a source.
HRESULT GenerateHealMask(const CSpotRemoveSetting& spot, const PatchRects& rects, OwnedMask& mask) {
    CHECK_HR(CreateScratchBuffer(rects.destination.Width(), rects.destination.Height(), 1, mask));
    // 0 marks a known pixel, 1 an unknown one.
    std::fill_n(mask.pBuffer, static_cast<size_t>(mask.nStride) * mask.nHeight, 0);
    const MVRECT landing = Intersection(Landing(spot, rects), mask.Rect());
    for (int32_t y = landing.top; y < landing.bottom; ++y) {
        // Squared distances are integers, so the added 1 takes in the pixels exactly on the outer
        // radius, which BlendRow leaves out.
        const Chord disc(spot, rects.destination, y, spot.OuterRadius() * spot.OuterRadius() + 1);
        const int32_t first = std::max(disc.first, landing.left), end = std::min(disc.end, landing.right);
        if (first < end) std::fill(mask.At(first, y), mask.At(end, y), 1);
    }
    return S_OK;
}

// On 8-bit sRGB values.
HRESULT Heal(const CSpotRemoveSetting& spot, const PatchRects& rects, const PixelBuffer& texture,
             const PixelBuffer& destination) {
    const double start = platform::Seconds();
    const int32_t width = destination.nWidth, height = destination.nHeight;
    OwnedMask unknown;
    OwnedPixelBuffer before, healed, after;
    CHECK_HR(GenerateHealMask(spot, rects, unknown));
    CHECK_HR(CreateScratchBuffer(width, height, 4, before));
    CHECK_HR(CreateScratchBuffer(width, height, 4, healed));
    CHECK_HR(CreateScratchBuffer(width, 1, 4, after));
    // texture becomes sRGB in place. before keeps the sRGB values of the destination for the
    // blend, and healed starts as a copy of them for the solver to work on.
    for (int32_t y = 0; y < height; ++y) {
        g_ROMMRGBColorContext.RowFromProPhotoRGB(SRGB_SPACE, texture.Row(y), width);
        std::copy_n(destination.Row(y), 4 * width, before.Row(y));
        g_ROMMRGBColorContext.RowFromProPhotoRGB(SRGB_SPACE, before.Row(y), width);
        std::copy_n(before.Row(y), 4 * width, healed.Row(y));
    }
    const auto radius = static_cast<int32_t>(spot.PatchRadius());
    // The last two values tell how much the picture cut off the square at the left and the top: a
    // centre at 3 with radius 5 starts at 0 instead of -2, which gives 2.
    CHECK_HR(SolveHeal({texture.View(), unknown.View(), healed.View(), 255,
                        rects.destination.left - (spot.nDstX - radius),
                        rects.destination.top - (spot.nDstY - radius)}));
    // The blend works on a copy of the row, so TakeBackChanges gets the sRGB values before and
    // after it, along with a destination that has not been written to until now.
    for (int32_t y = 0; y < height; ++y) {
        std::copy_n(before.Row(y), 4 * width, after.pBuffer);
        BlendRow(spot, rects.destination, y, healed.Row(y), after.pBuffer);
        TakeBackChanges(SRGB_SPACE, before.Row(y), after.pBuffer, width, destination.Row(y));
    }
    DbgLog("CSpotRemove : m_fnHeal End Time Consumption : %d ms",
           static_cast<int>(1000 * (platform::Seconds() - start)));
    return S_OK;
}

const char* StyleName(const CSpotRemoveSetting& spot) {
    return spot.nStyle == CSpotRemoveSetting::kHeal ? "Heal" : "Clone";
}

struct CSetSpotRemove final : EffectTask<CBaseEffect, CSpotRemoveSetting> {
    // Heal converts its rows from ProPhoto RGB, which is the same space under another name.
    ColorSpace GetWorkColorSpace() const override { return ROMMRGB_SPACE; }

    HRESULT Process(const Call& call) const override {
        const CSpotRemoveSetting& s = call.setting;
        DbgLog(
            "[SpotRemove] src: (%d, %d) dst: (%d, %d) radius: (%d) style: (%d) opacity: (%d) feather: (%d)",
            s.nSrcX, s.nSrcY, s.nDstX, s.nDstY, s.nRadius, s.nStyle, s.nOpacity, s.nFeather);
        const MVRECT& shown = call.source.rectInput;
        PatchRects rects;
        CHECK_HR(GetSpotSrcDstROI(s, shown, rects));
        // The rectangles are in picture coordinates, but the buffers begin at the corner of
        // rectInput.
        return ApplySpot(s, rects, call.in.Sub(RelativeTo(rects.source, shown)),
                         call.out.Sub(RelativeTo(rects.destination, shown)));
    }
};

}  // namespace

HRESULT GetSpotSrcDstROI(const CSpotRemoveSetting& spot, const MVRECT& picture, PatchRects& rects) {
    if (spot.nStyle != CSpotRemoveSetting::kClone && spot.nStyle != CSpotRemoveSetting::kHeal)
        return E_INVALIDARG;
    const int64_t radius = spot.PatchRadius();
    if (!IsWithin(spot.nOpacity, 0, 100) || radius > CSpotRemoveSetting::kLargestRadius) return E_INVALIDARG;
    if (spot.OuterRadius() < 1) {
        DbgLog("%s Error : Incorrect Radius", StyleName(spot));
        return E_INVALIDARG;
    }
    // Half open, so 2 * radius + 1 pixels a side. The 64-bit sums can't overflow for a centre near
    // the ends of int32_t.
    const auto square = [&](int64_t x, int64_t y) {
        return PartWithin(picture, x - radius, y - radius, x + radius + 1, y + radius + 1);
    };
    // A spot may hang over the edge of the picture; it is refused only if one of its squares lies
    // wholly outside.
    rects = {square(spot.nSrcX, spot.nSrcY), square(spot.nDstX, spot.nDstY)};
    if (!rects.source.IsEmpty() && !rects.destination.IsEmpty()) return S_OK;
    DbgLog("[CSpotGenerator] GenerateSpots: spotSrcROI or spotDstROI is over srcROI !!");
    LogMisplaced("CSpotGenerator", picture, rects, "spotSrcROI", "spotDstROI");
    return E_INVALIDARG;
}

HRESULT ApplySpot(const CSpotRemoveSetting& spot, const PatchRects& rects, const PixelBuffer& source,
                  const PixelBuffer& destination) {
    DbgLog("CSpotRemove : m_fn%s SrcX(%d) SrcY(%d) DstX(%d) DstY(%d) Radius(%d) Opacity(%d) Feather(%d)",
           StyleName(spot), spot.nSrcX, spot.nSrcY, spot.nDstX, spot.nDstY, spot.nRadius, spot.nOpacity,
           spot.nFeather);
    // This copy is complete before the first write, so source and destination may overlap.
    OwnedPixelBuffer texture;
    CHECK_HR(GetSpot(spot, rects, source, texture));
    if (spot.nStyle == CSpotRemoveSetting::kHeal) return Heal(spot, rects, texture, destination);
    // What has no source stays.
    const MVRECT covered = Intersection(Landing(spot, rects), texture.Rect());
    // BlendRow measures from the centre of the spot, so it needs the covered part in picture
    // coordinates again.
    const MVRECT part = Moved(covered, rects.destination.left, rects.destination.top);
    const PixelBuffer from = texture.Sub(covered), to = destination.Sub(covered);
    for (int32_t y = 0; y < to.nHeight; ++y) BlendRow(spot, part, y, from.Row(y), to.Row(y));
    return S_OK;
}

// Sets one sample of each pixel to 1 inside the patch radius and to 0 elsewhere. rect has to be
// the place of the patch in the picture, as the centre is given in those coordinates.
void ShapeAsSpot(const CSpotRemoveSetting& spot, const MVRECT& rect, const PixelBuffer& patch) {
    for (int32_t y = 0; y < patch.nHeight; ++y) {
        const Chord disc(spot, rect, y, spot.PatchRadius() * spot.PatchRadius());
        uint16_t* const shape = patch.Row(y) + kShapeSample;
        for (int32_t x = 0; x < patch.nWidth; ++x) shape[4 * x] = x >= disc.first && x < disc.end;
    }
}

TaskRows SpotTasks() {
    static constexpr TaskRow kRows[] = {MakeTaskRow<CSetSpotRemove>(TASK_SPOT_REMOVE, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
