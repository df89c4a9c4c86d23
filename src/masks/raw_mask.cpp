/*
 * Cuts the wanted part out of a plane of the host, inverted and feathered on request. ShapeMaker
 * lets Check refuse a bad entry before TakeIn keeps it, and later calls GetMask for each block.
 * Without a feather one copy is enough; otherwise a larger part is copied, blurred and cut down to
 * the block.
 */
#include "masks/raw_mask.h"

#include "pixel/plane_record.h"
#include "runtime/rect.h"
#include "runtime/round.h"
#include "strategies/box_blur.h"
#include "strategies/mask_edges.h"

#define PIXORA_INL "masks/raw_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

HRESULT Cut(Plane<const uint8_t> plane, const MVRECT& rect, bool bInverse, Plane<uint8_t> cut) {
    using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(CopyFlipped)>;
    return Kernel::Run(plane, cut, bInverse ? 255 : 0, {.source = rect});
}

// A feather of 100 is 2.5 percent of the longer side; 0 and less is none.
int32_t FeatherRadius(int32_t nFeather, const MVRECT& picture) {
    const int32_t nWidth = picture.Width(), nHeight = picture.Height();
    // On a picture of 400 by 300 a feather of 100 gives 100 * 0.025 * 400 / 100 = 10.
    const int32_t nRadius = Round(nFeather * 0.025 * std::max(nWidth, nHeight) / 100);
    return FitBoxRadius(std::max(nRadius, 0), nWidth, nHeight);
}

}  // namespace

HRESULT CRawMaskAdjustment::Check(const RawMaskInfo& rawSetting, const RecordTarget& target) const {
    CHECK_PTR(rawSetting.mask.pBuffer);
    const BufferData& plane = rawSetting.mask;
    // A plane of 0 by 0 has an untold size. Then only the stride can be compared with the buffer.
    const bool bUntold = plane.nWidth == 0 && plane.nHeight == 0;
    const bool bCovers = bUntold || (plane.nWidth >= target.nWidth && plane.nHeight >= target.nHeight);
    return bCovers && plane.nStride >= target.nWidth ? S_OK : E_INVALIDARG;
}

RawMaskInfo CRawMaskAdjustment::TakeIn(RawMaskInfo raw, const RecordTarget&) const {
    DbgLog("[MaskInfo] Raw Mask ID: (%d) (%d)", raw.nMaskID, raw.nFeather);
    return raw;
}

HRESULT CRawMaskAdjustment::GetMask(const RawMaskInfo& raw, const MVRECT& picture, const MVRECT& rect,
                                    const BufferData& mask) const {
    // The host need not tell the size of its plane.
    const ConstMaskPlane plane{raw.mask.pBuffer, picture.Width(), picture.Height(),
                               static_cast<size_t>(raw.mask.nStride)};
    const MaskPlane samples = SamplesOf(mask);
    const int32_t nRadius = FeatherRadius(raw.nFeather, picture);
    if (nRadius == 0) return Cut(plane, rect, raw.bInverse, samples);

    // The blur reads nRadius samples to each side, so the part is widened by as much, up to the
    // picture's edges. Otherwise neighbouring blocks would not meet without a seam.
    const MVRECT grown = GrowWithin(rect, nRadius, picture);
    OwnedMask around;
    CHECK_HR(CreateScratchBuffer(grown.Width(), grown.Height(), 1, around));
    CHECK_HR(Cut(plane, grown, raw.bInverse, around.View()));
    CHECK_HR(FeatherMask(around, nRadius));
    // The first cut has already inverted the samples, so a second inversion here would undo it.
    return Cut(around.View(), RelativeTo(rect, grown), false, samples);
}

}  // namespace pixora
