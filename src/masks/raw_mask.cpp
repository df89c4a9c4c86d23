#include "masks/raw_mask.h"

#include "runtime/rect.h"
#include "strategies/box_blur.h"

#define PIXORA_INL "masks/raw_mask.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

Plane<uint8_t> BytesOf(uint8_t* pFirst, const MVRECT& rect, int32_t nStride) {
    return {pFirst, rect.Width(), rect.Height(), static_cast<size_t>(nStride)};
}

HRESULT Cut(Plane<const uint8_t> plane, const MVRECT& rect, bool bInverse, Plane<uint8_t> cut) {
    using Kernel = RegionKernel<Split::Rows, INSTRUCTION_SETS(CopyFlipped)>;
    return Kernel::Run(plane, cut, bInverse ? 255 : 0, {.source = rect});
}

}  // namespace

int32_t FeatherRadius(int32_t nFeather, const MVRECT& picture) {
    const auto [shorter, longer] = std::minmax({picture.Width(), picture.Height()});
    return std::clamp(SaturatingCast<int32_t>(nFeather * 0.025 * longer / 100 + 0.5), 0, (shorter - 1) / 2);
}

HRESULT CRawMaskAdjustment::Check(const RawMaskInfo& rawSetting, const RecordTarget& target) const {
    CHECK_PTR(rawSetting.mask.pBuffer);
    const BufferData& plane = rawSetting.mask;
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
    const Plane<uint8_t> plane = BytesOf(raw.mask.pBuffer, picture, raw.mask.nStride);
    const Plane<uint8_t> samples = BytesOf(mask.pBuffer, rect, mask.nStride);
    const int32_t nRadius = FeatherRadius(raw.nFeather, picture);
    if (nRadius == 0) return Cut(plane, rect, raw.bInverse, samples);

    const MVRECT grown = GrowWithin(rect, nRadius, picture);
    const size_t bytes = static_cast<size_t>(grown.Width()) * grown.Height();
    const auto pages = platform::Pages::Scratch(2 * bytes);
    CHECK_ALLOC(pages);
    const Plane<uint8_t> hard = BytesOf(pages.Data<uint8_t>(), grown, grown.Width());
    const Plane<uint8_t> soft = BytesOf(hard.first + bytes, grown, grown.Width());
    CHECK_HR(Cut(plane, grown, raw.bInverse, hard));
    CHECK_HR(
        CFastBlurStrategy().BlurAlpha(hard.first, soft.first, hard.width, hard.height, hard.width, nRadius));
    return Cut(soft, RelativeTo(rect, grown), false, samples);
}

}  // namespace pixora
