#include "tasks/mask_blend.h"

#include "pixel/pixel_words.h"

namespace pixora {
namespace {

struct Blend {
    const MaskView& mask;
    double lift;  // added before the fraction is cut off
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "tasks/mask_blend.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

HRESULT BlendUnderMask(const PixelBuffer& target, const PixelBuffer& picture, const MaskView& mask,
                       BlendRounding eRounding) {
    // Half a step of the mask keeps a whole result from falling just below itself.
    const double lift = eRounding == BlendRounding::Down ? 0.5 / mask.nChannelBoundary : 0.5;
    return RegionKernel<Split::Rows, INSTRUCTION_SETS(BlendRows)>::Run(target.View(), picture.View(),
                                                                       {mask, lift});
}

}  // namespace pixora
