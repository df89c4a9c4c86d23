// The clone object: Poisson cloning, and the simpler ways to lay an object into a picture.
#include "pixora/companions/clone.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "pixel/colour_planes.h"
#include "pixel/heal_solver.h"
#include "pixel/image_stretch.h"
#include "roles.h"
#include "runtime/check.h"
#include "runtime/counted_object.h"
#include "runtime/each_row.h"
#include "strategies/mask_plane.h"

namespace pixora::companions {
namespace {

// Lays a source into a destination, in the caller's memory, through a mask of weights from 0 to
// 255. The setters note views of the caller's planes, and Fill or Copy takes those notes and hands
// them to Run. Run checks sizes, stretches what differs from the destination and works out which
// edge pixels must hold, then LayIn picks the way to blend by mode. The picture's size, a source
// and a mask must be set before Fill or Copy, and the noted memory must live until that call
// returns.
constexpr int32_t kColours = 3;
using Planes = std::array<Plane<uint16_t>, kColours>;

// Sizes are taken in 64 bits, as right less left can pass the 32-bit range. The stride bounds the
// width, so the height alone needs its own limit. With 100 samples of 2 bytes, a stride of 200
// fits, 199 is too short, and 201 could not be turned into whole samples.
bool Fits(const MVRECT& rect, int32_t nStride, int32_t nSampleBytes) {
    const int64_t width = int64_t{rect.right} - rect.left, height = int64_t{rect.bottom} - rect.top;
    return !rect.IsEmpty() && height <= INT32_MAX && nStride >= width * nSampleBytes &&
           nStride % nSampleBytes == 0;
}

HRESULT ReadRecord(const CloneImage* pImage, std::optional<Planes>& planes) {
    // Cleared before any check, so a refused record leaves nothing noted and a later Run answers
    // E_FAIL instead of using the previous one.
    planes.reset();
    CHECK_PTR(pImage);
    CHECK_PTR(pImage->pBlue && pImage->pGreen && pImage->pRed);
    if (!Fits(pImage->rect, pImage->nStride, 2)) return E_INVALIDARG;
    const auto plane = [&](uint16_t* first) {
        return Plane<uint16_t>{first, pImage->rect.Width(), pImage->rect.Height(),
                               pImage->nStride / size_t{2}};
    };
    // The three planes share one rectangle and stride. These are views, no sample is copied. The
    // order blue, green, red is the meaning of the colour index from here on.
    planes = {plane(pImage->pBlue), plane(pImage->pGreen), plane(pImage->pRed)};
    return S_OK;
}

HRESULT ReadRecord(const CloneMask* pMask, std::optional<ConstMaskPlane>& mask) {
    mask.reset();
    CHECK_PTR(pMask);
    CHECK_PTR(pMask->pValues);
    if (!Fits(pMask->rect, pMask->nStride, 1)) return E_INVALIDARG;
    mask = {pMask->pValues, pMask->rect.Width(), pMask->rect.Height(), static_cast<size_t>(pMask->nStride)};
    return S_OK;
}

// A source and a mask of the destination's size.
struct Layers {
    // Loops take their bounds from the mask and index the planes with them, so a smaller plane
    // would be read or written past its end.
    Planes source;
    ConstMaskPlane mask;
    Planes destination;
};

// Blends top(colour, x, y, sample of the destination) into the destination.
template <class Top>
HRESULT Blend(const Layers& layers, Top top) {
    return ForEachRow(layers.mask.Rect(), [&](int32_t y) {
        const uint8_t* const mask = layers.mask.Row(y);
        const int32_t width = layers.mask.width;
        for (int32_t c = 0; c < kColours; ++c) {
            uint16_t* const row = layers.destination[c].Row(y);
            for (int32_t x = 0; x < width; ++x) {
                // The largest sum, 65535 * 255 = 16711425, fits easily. Adding 127 rounds to the
                // nearest: 1000 over 0 at mask 128 gives 128127 / 255 = 502. Mask 0 keeps the
                // sample exactly, and 255 replaces it.
                const uint32_t sum = top(c, x, y, row[x]) * mask[x] + row[x] * (255 - mask[x]);
                row[x] = static_cast<uint16_t>((sum + 127) / 255);
            }
        }
    });
}

HRESULT BlendSource(const Layers& layers, const std::array<int32_t, kColours>& offsets = {}) {
    return Blend(layers, [&](int32_t c, int32_t x, int32_t y, uint16_t) {
        // An offset can carry a sample out of range: 65000 + 1000 becomes 65535 instead of
        // wrapping to 464.
        return std::clamp(layers.source[c].Row(y)[x] + offsets[c], 0, 65535);
    });
}

// `inner` is the part of the rectangle that may be unknown. Answers whether any pixel is known.
bool MarkUnknown(ConstMaskPlane mask, const MVRECT& inner, MaskPlane unknown) {
    bool bAnyKnown = false;
    for (int32_t y = 0; y < mask.height; ++y) {
        uint8_t* const row = unknown.Row(y);
        std::fill_n(row, mask.width, 0);
        // A narrow rectangle can have an inner part whose right is less than its left, as 1 and 0
        // for a width of one pixel. The test keeps that from becoming a negative count.
        if (y >= inner.top && y < inner.bottom && inner.left < inner.right)
            std::copy_n(mask.At(inner.left, y), inner.Width(), row + inner.left);
        // Once a known pixel is found the search is skipped, but the loop goes on, as each row
        // still has to be filled.
        bAnyKnown = bAnyKnown || FindValue(row, 0, mask.width, 0) < mask.width;
    }
    return bAnyKnown;
}

// The mean of destination less source, over the known pixels that touch an unknown one.
std::array<int32_t, kColours> MeanDistanceAtRim(const Layers& layers, ConstMaskPlane unknown) {
    // In 64 bits, since some 32769 rim pixels with the largest difference would already overflow
    // 32.
    std::array<int64_t, kColours> sums{};
    int64_t count = 0;
    for (int32_t y = 0; y < unknown.height; ++y) {
        const uint8_t* const row = unknown.Row(y);
        // At the rectangle's edge a pixel stands in for its missing neighbour. It does not count
        // itself into the rim, because the test below wants the pixel itself to be known.
        const uint8_t* const above = unknown.Row(std::max(y - 1, 0));
        const uint8_t* const below = unknown.Row(std::min(y + 1, unknown.height - 1));
        for (int32_t x = 0; x < unknown.width; ++x) {
            const int32_t left = std::max(x - 1, 0), right = std::min(x + 1, unknown.width - 1);
            // Passes over unknown pixels and those with no unknown neighbour above, below, left or
            // right. Touching at a corner is not enough.
            if (row[x] || !(above[x] | below[x] | row[left] | row[right])) continue;
            ++count;
            for (int32_t c = 0; c < kColours; ++c)
                sums[c] += layers.destination[c].Row(y)[x] - layers.source[c].Row(y)[x];
        }
    }
    std::array<int32_t, kColours> means{};
    // Without a rim the means stay 0 and nothing is divided by zero. Two rim pixels of 500 and 520
    // over a source of 400 give 220 / 2 = 110, which BlendSource then adds to the source.
    for (int32_t c = 0; count > 0 && c < kColours; ++c)
        means[c] =
            static_cast<int32_t>(std::lround(static_cast<double>(sums[c]) / static_cast<double>(count)));
    return means;
}

HRESULT Interleave(const Planes& planes, OwnedPixelBuffer& pixels) {
    CHECK_HR(CreateScratchBuffer(planes[0].width, planes[0].height, 4, pixels));
    return ForEachRow(pixels.Rect(), [&](int32_t y) {
        JoinPlanes({planes[0].Row(y), planes[1].Row(y), planes[2].Row(y)}, pixels.nWidth, pixels.Row(y));
    });
}

HRESULT BlendSeamless(const Layers& layers, ConstMaskPlane unknown, CloneMode eMode) {
    OwnedPixelBuffer texture, solved;
    CHECK_HR(Interleave(layers.source, texture));
    // Starts as a copy of the destination and receives the solution, so a failure up to this point
    // leaves the caller's pixels as they were.
    CHECK_HR(Interleave(layers.destination, solved));
    CHECK_HR(SolveHeal({texture.View(), unknown, solved.View()}));
    return Blend(layers, [&](int32_t c, int32_t x, int32_t y, uint16_t below) {
        const uint16_t seamless = solved.Row(y)[4 * x + c];
        // Chosen for each colour by itself: with 900 solved over 700, darkening takes 700 and
        // lightening 900. The mask then weighs the result, so its values between 0 and 255 still
        // give soft edges.
        return eMode == CLONE_DARKEN    ? std::min(seamless, below)
               : eMode == CLONE_LIGHTEN ? std::max(seamless, below)
                                        : seamless;
    });
}

// A plain copy needs no neighbours, so it leaves before any scratch is made. The other modes fit
// the source to known pixels, and where the mask leaves none they fall back to the plain copy.
HRESULT LayIn(const Layers& layers, const MVRECT& inner, CloneMode eMode) {
    if (eMode == CLONE_COPY) return BlendSource(layers);
    OwnedMask unknown;
    CHECK_HR(CreateScratchBuffer(layers.mask.width, layers.mask.height, 1, unknown));
    if (!MarkUnknown(layers.mask, inner, unknown.View())) return BlendSource(layers);
    if (eMode == CLONE_MATCH_COLOUR) return BlendSource(layers, MeanDistanceAtRim(layers, unknown.View()));
    return BlendSeamless(layers, unknown.View(), eMode);
}

// A plane of another size becomes a view of `stretched`.
template <class Sample>
HRESULT StretchTo(const MVRECT& size, Plane<Sample>& plane,
                  OwnedBuffer<std::remove_const_t<Sample>>& stretched) {
    // The size has to start at 0, 0, because its right and bottom serve as width and height. After
    // stretching, the plane points into `stretched`, which must outlive it.
    if (plane.Rect() == size) return S_OK;
    CHECK_HR(CreateScratchBuffer(size.right, size.bottom, 1, stretched));
    CHECK_HR(CImageStretch().StretchPlane(plane, stretched.View()));
    plane = stretched.View();
    return S_OK;
}

class Clone final : public CountedObject<IClone, IID_IClone> {
    struct Notes {
        std::optional<Planes> source;
        std::optional<ConstMaskPlane> mask;
    };
    // Whose size the mask must have: Copy's mask belongs to the source and is stretched along with
    // it, while Fill's already has the destination's size.
    enum class MaskOf { Source, Destination };

    HRESULT SetPictureSize(int32_t nWidth, int32_t nHeight) override {
        // Stored even when it is refused, so after a bad size Run answers E_FAIL until a good one
        // is set.
        m_picture = {0, 0, nWidth, nHeight};
        return m_picture.IsEmpty() ? E_INVALIDARG : S_OK;
    }
    HRESULT SetFillSource(const CloneImage* pSource) override { return ReadRecord(pSource, m_fill.source); }
    HRESULT SetFillMask(const CloneMask* pMask) override { return ReadRecord(pMask, m_fill.mask); }
    HRESULT SetCopySource(const CloneImage* pSource, const CloneMask* pMask) override {
        // If the source is refused the mask is not read and an older one may stay. The cleared
        // source is enough to make Run refuse.
        CHECK_HR(ReadRecord(pSource, m_copy.source));
        return ReadRecord(pMask, m_copy.mask);
    }

    // The mask passed here is not used, the noted one is. The exchange empties the notes whether
    // or not Run succeeds, so a second Fill needs its source and mask set again.
    HRESULT Fill(const CloneImage* pDestination, const CloneMask*, CloneMode eMode) override {
        return Guarded(
            [&] { return Run(std::exchange(m_fill, {}), MaskOf::Destination, pDestination, eMode); });
    }
    HRESULT Copy(const CloneImage* pDestination, const CloneMask*, CloneMode eMode) override {
        return Guarded([&] { return Run(std::exchange(m_copy, {}), MaskOf::Source, pDestination, eMode); });
    }

    HRESULT Run(const Notes& notes, MaskOf eMaskOf, const CloneImage* pDestination, CloneMode eMode) const {
        if (m_picture.IsEmpty() || !notes.source || !notes.mask) return E_FAIL;
        std::optional<Planes> destination;
        CHECK_HR(ReadRecord(pDestination, destination));
        Layers layers{*notes.source, *notes.mask, *destination};
        // The size is checked before anything is stretched, as a mask of the wrong size would
        // otherwise be scaled without notice.
        const MVRECT size = layers.destination[0].Rect();
        if (layers.mask.Rect() != (eMaskOf == MaskOf::Source ? layers.source[0].Rect() : size))
            return E_INVALIDARG;

        // Declared here so that the stretched planes live until LayIn returns. Those that already
        // fit stay unallocated.
        std::array<OwnedPixelBuffer, kColours> source;
        OwnedMask mask;
        for (int32_t c = 0; c < kColours; ++c) CHECK_HR(StretchTo(size, layers.source[c], source[c]));
        CHECK_HR(StretchTo(size, layers.mask, mask));

        const MVRECT& rect = pDestination->rect;
        // An edge that has more picture beyond it keeps one line of known pixels, so the result
        // meets its surroundings there. An edge on the picture's border may be unknown. In a
        // picture of 1000 x 800, the rectangle from (0, 100) to (200, 300) gives left 0, top 1,
        // right 199 and bottom 199.
        const MVRECT inner{rect.left > 0, rect.top > 0, size.right - (rect.right < m_picture.right),
                           size.bottom - (rect.bottom < m_picture.bottom)};
        return LayIn(layers, inner, eMode);
    }

    MVRECT m_picture;
    Notes m_copy;
    Notes m_fill;
};

}  // namespace

HRESULT MakeClone(const GUID& riid, void** ppv) {
    return MakeObject<Clone>(riid, ppv);
}

}  // namespace pixora::companions
