// Two last touches to a mask, which keep nothing.
#include "matte.h"
#include "runtime/check.h"
#include "runtime/each_row.h"
#include "runtime/guarded.h"
#include "tools.h"
#include "window_sums.h"

namespace pixora::segmentation {
namespace {

// Each pixel takes the majority of the window around it. KeepApart comes first because the window
// reads neighbours that the output, if it shares memory, would already have overwritten.
HRESULT RemoveSpecks(ConstMaskPlane source, int32_t nRadius, MaskPlane destination) {
    OwnedMask copy;
    CHECK_HR(KeepApart(source, destination, copy));
    const auto isSelected = [source](int32_t x, int32_t y) { return source.Row(y)[x] >= 128; };
    const auto takeMajority = [destination](int32_t x, int32_t y, uint32_t selected, uint32_t pixels) {
        // A strict majority: 5 selected of 9 give 10 > 9, so 255, while 2 of 4 give 4 > 4, so a
        // tie becomes 0.
        destination.Row(y)[x] = 2 * selected > pixels ? 255 : 0;
    };
    return ForEachBand(source.Rect(), RegionWorkerCount(), [&](const MVRECT& band, int32_t) {
        WindowSums<uint32_t, 1> windows;
        SlideOne(windows, band, nRadius, source.Rect(), isSelected, takeMajority);
        return S_OK;
    });
}

class PostProcessing final : public IPostProcessing {
public:
    HRESULT Op2(const OrvinMask& source, const OrvinMask& destination, int32_t nRadius) override {
        // A radius of 0 is allowed and leaves windows of one pixel, which is a plain threshold at
        // 128.
        if (!InRange(nRadius, 0, 100)) return E_INVALIDARG;
        return WithPlanes(
            source, destination, {0, 0, source.nWidth, source.nHeight},
            [&](MaskPlane given, MaskPlane output) { return RemoveSpecks(given, nRadius, output); });
    }

    HRESULT Op4(const OrvinImage& image, const OrvinMask& hard, const OrvinMask& matte) override {
        const MVRECT rect{0, 0, image.nWidth, image.nHeight};
        return WithPlanes(hard, matte, rect, [&](MaskPlane given, MaskPlane output) -> HRESULT {
            ColourPlanes picture;
            CHECK_HR(picture.Take(image));
            // A 200th of the longer side within limits: 300 pixels give 1, raised to 2; 4000 give
            // 20; 30000 give 150, lowered to 100.
            const int32_t nRadius = std::clamp(std::max(image.nWidth, image.nHeight) / 200, 2, 100);
            return MakeMatte(picture, given, {nRadius}, rect, output);
        });
    }
};

}  // namespace

IOrvinObject* NewPostProcessing() {
    return new PostProcessing;
}

}  // namespace pixora::segmentation
