// The blur object: it checks and notes what it is told, draws the focus masks, and leaves the blurs to bokeh
// and path_blur.
#include "pixora/companions/blur.h"

#include <initializer_list>
#include <vector>

#include "bokeh.h"
#include "path_blur.h"
#include "platform/pages.h"
#include "roles.h"
#include "runtime/counted_object.h"
#include "samples.h"

namespace pixora {
namespace {

// A zone of focus. A circle is a level band in which the way along it counts too.
struct Zone {
    // Centres are given in picture coordinates while the mask may cover just a part, so this
    // offset links the two.
    int32_t left, top;  // of the mask in the picture
    float centreX, centreY;
    float cosine, sine;
    float roundness;  // 1 or 0
    float inner;
    float slope;  // of the way from the inner to the outer distance, for each pixel
};

}  // namespace
}  // namespace pixora

#define PIXORA_INL "blur.inl"
#include "runtime/instruction_sets.inl"

namespace pixora::companions {
namespace {

// Draws both kinds of mask; roundness alone tells a circle from a band. Nothing is copied back
// after the kernel, so the plane has to lie over the caller's own memory.
HRESULT DrawFocus(const FocusMaskTarget* pTarget, const LinearFocus& focus, float roundness) {
    CHECK_PTR(pTarget);
    Plane<uint16_t> mask;
    CHECK_HR(ReadSamples(pTarget->pData, pTarget->nWidth, pTarget->nHeight, pTarget->nStride, 1, mask));
    constexpr float kJump = 1e6f;
    // Whole turns go first, so 450 degrees becomes 90. The sign stays, which cosine and sine can
    // take.
    const double angle = std::fmod(focus.fAngle, 360.0f) * std::numbers::pi / 180;
    const float fade = focus.fOuterDist - focus.fInnerDist;
    const Zone zone{pTarget->nROILeft,
                    pTarget->nROITop,
                    focus.fCenterX,
                    focus.fCenterY,
                    static_cast<float>(std::cos(angle)),
                    static_cast<float>(std::sin(angle)),
                    roundness,
                    focus.fInnerDist,
                    fade > 1 / kJump ? 1 / fade : kJump};
    return Guarded(
        [&] { return RegionKernel<Split::Rows, INSTRUCTION_SETS(DrawZone)>::Run(mask, mask, zone); });
}

bool LiesWithin(const BlurImageDesc& image, int32_t width, int32_t height, int32_t nImageWidth,
                int32_t nImageHeight) {
    // The sums are made in 64 bits, as x near the 32-bit limit would overflow. A part may end
    // exactly on the edge: in a width of 100, x 60 takes a width of 40 but not 41.
    return width > 0 && height > 0 && image.x >= 0 && image.y >= 0 &&
           int64_t{image.x} + width <= nImageWidth && int64_t{image.y} + height <= nImageHeight;
}

// Planes are scratch pages, which the module keeps until the last keeper goes.
HRESULT ReleaseKeptPages() {
    // This keeper ends as the function returns. While another one lives, the pages stay, and the
    // answer is S_OK all the same.
    const platform::PageKeeper last;
    return S_OK;
}

// Works in two steps. A generate call notes the kind of blur and the picture's size, and the
// matching get call then blurs the pixels it is given, in place. Get calls change no member, so
// one generate call serves many of them, until the next generate call replaces what was noted.
class Blur final : public CountedObject<IBlur, IID_IBlur> {
    enum class Kind { None, Bokeh, Circular, Zoom, Motion };
    using Image = const BlurImageDesc*;

    HRESULT GenerateBokeh(Image pMaster) override { return Generate(pMaster, Kind::Bokeh); }
    // Generate reads only the width and height, so it makes no difference how the rows are stored.
    HRESULT GenerateBokehChunk(Image pMaster) override { return GenerateBokeh(pMaster); }

    HRESULT GetBokehImage(Image pImage, BokehProcessMode mode, BokehShape shape, int32_t nStrength) override {
        CHECK_PTR(pImage);
        return GetBokeh(*pImage, {pImage->data}, mode, shape, nStrength);
    }
    HRESULT GetBokehSteps(Image pImage, void* pHalf, void* pQuarter, BokehProcessMode mode, BokehShape shape,
                          int32_t nStrength) override {
        CHECK_PTR(pImage);
        // All three buffers are read with the width, height and stride of pImage, so pHalf and
        // pQuarter must be as large as the image itself.
        return GetBokeh(*pImage, {pImage->data, pHalf, pQuarter}, mode, shape, nStrength);
    }

    HRESULT DrawCircleFocusMask(const FocusMaskTarget* pTarget, int32_t, int32_t,
                                const CircleFocus* pFocus) override {
        CHECK_PTR(pFocus);
        // A circle has no direction, so its angle is 0, and its radii serve as the inner and outer
        // distances.
        return DrawFocus(
            pTarget, {pFocus->fCenterX, pFocus->fCenterY, 0, pFocus->fInnerRadius, pFocus->fOuterRadius}, 1);
    }
    HRESULT DrawLinearFocusMask(const FocusMaskTarget* pTarget, int32_t, int32_t,
                                const LinearFocus* pFocus) override {
        CHECK_PTR(pFocus);
        return DrawFocus(pTarget, *pFocus, 0);
    }

    HRESULT GenerateCircularBlur(Image pImage, float fCenterX, float fCenterY) override {
        return Generate(pImage, Kind::Circular, fCenterX, fCenterY);
    }
    HRESULT GenerateCircularBlurChunk(Image pImage, float fCenterX, float fCenterY) override {
        return GenerateCircularBlur(pImage, fCenterX, fCenterY);
    }
    HRESULT GetCircularBlurImage(Image pImage, float fStrength, float fBlurDirection) override {
        return GetPath(pImage, Rows::Contiguous, Kind::Circular, fStrength, fBlurDirection);
    }
    HRESULT GetCircularBlurImageChunk(Image pImage, float fStrength, float fBlurDirection) override {
        // Here data points to an array of row pointers, not to pixels.
        return GetPath(pImage, Rows::Chunked, Kind::Circular, fStrength, fBlurDirection);
    }

    HRESULT GenerateZoomBlur(Image pImage, float fCenterX, float fCenterY) override {
        return Generate(pImage, Kind::Zoom, fCenterX, fCenterY);
    }
    HRESULT GenerateZoomBlurChunk(Image pImage, float fCenterX, float fCenterY) override {
        return GenerateZoomBlur(pImage, fCenterX, fCenterY);
    }
    HRESULT GetZoomBlurImage(Image pImage, float fStrength, float fBlurDirection) override {
        return GetPath(pImage, Rows::Contiguous, Kind::Zoom, fStrength, fBlurDirection);
    }
    HRESULT GetZoomBlurImageChunk(Image pImage, float fStrength, float fBlurDirection) override {
        return GetPath(pImage, Rows::Chunked, Kind::Zoom, fStrength, fBlurDirection);
    }

    HRESULT GenerateMotionBlur(Image pImage, float fLength, float fAngle, int32_t nMasterWidth,
                               int32_t nMasterHeight) override {
        // Generate must succeed first, because the path is built from the size it notes. Length
        // and angle come with this call and not with the get call, so the whole path is kept.
        CHECK_HR(Generate(pImage, Kind::Motion));
        m_motion = BlurPath::Motion(m_nWidth, m_nHeight, fLength, fAngle, nMasterWidth, nMasterHeight);
        return S_OK;
    }
    HRESULT GenerateMotionBlurChunk(Image pImage, float fLength, float fAngle, int32_t nMasterWidth,
                                    int32_t nMasterHeight) override {
        return GenerateMotionBlur(pImage, fLength, fAngle, nMasterWidth, nMasterHeight);
    }
    HRESULT GetMotionBlurImage(Image pImage) override {
        return GetPath(pImage, Rows::Contiguous, Kind::Motion);
    }

    // Releasing pages leaves the noted blur alone, so a get call still works afterwards without a
    // new generate call.
    HRESULT ReleaseBokehBuffers() override { return ReleaseKeptPages(); }
    HRESULT ReleaseFocusEffectBuffers() override { return ReleaseKeptPages(); }
    HRESULT ReleaseRadialBlurBuffers() override { return ReleaseKeptPages(); }

    HRESULT Generate(Image pImage, Kind eKind, float fCenterX = 0, float fCenterY = 0) {
        // The kind is cleared before the checks, so after a failed call every get call answers
        // E_FAIL instead of using the values of an earlier one.
        m_eKind = Kind::None;
        CHECK_PTR(pImage);
        if (pImage->width < 1 || pImage->height < 1) return E_INVALIDARG;
        m_eKind = eKind;
        m_nWidth = pImage->width;
        m_nHeight = pImage->height;
        m_fCenterX = fCenterX;
        m_fCenterY = fCenterY;
        return S_OK;
    }

    HRESULT GetBokeh(const BlurImageDesc& image, std::initializer_list<void*> buffers, BokehProcessMode mode,
                     BokehShape shape, int32_t nStrength) const {
        // Only the kind matters here. The size noted by Generate is not used, as the image brings
        // that of the whole picture in regionWidth and regionHeight.
        if (m_eKind != Kind::Bokeh) return E_FAIL;
        return Guarded([&]() -> HRESULT {
            std::vector<Plane<uint16_t>> planes;
            for (void* const pData : buffers) {
                CHECK_HR(
                    ReadSamples(pData, image.width, image.height, image.stride, 4, planes.emplace_back()));
            }
            // For bokeh, width and height are those of the buffer, and the region is the whole
            // picture around it. GetPath uses the same fields the other way: there the region is
            // the part to blur.
            if (!LiesWithin(image, image.width, image.height, image.regionWidth, image.regionHeight))
                return E_INVALIDARG;
            const BokehSize size(image.regionWidth, image.regionHeight, nStrength);
            // With one buffer and a radius below 1 the pixels are already the result. With three,
            // the call goes on, whatever the radius.
            if (size.radius < 1 && planes.size() == 1) return S_OK;
            return BlurToBokeh(planes, image.x, image.y, size, mode, shape);
        });
    }

    HRESULT GetPath(Image pImage, Rows eRows, Kind eKind, float fStrength = 0, float fDirection = 0) const {
        CHECK_PTR(pImage);
        // Chunked rows are read straight from data below, without ReadSamples, so null has to be
        // caught here.
        CHECK_PTR(pImage->data);
        if (m_eKind != eKind) return E_FAIL;
        const BlurImageDesc& image = *pImage;
        const int32_t width = image.regionWidth, height = image.regionHeight;
        // The part must fit the picture that the generate call was told of. This also keeps the
        // sums in the next line from overflowing.
        if (!LiesWithin(image, width, height, m_nWidth, m_nHeight)) return E_INVALIDARG;
        // Right and bottom are exclusive: x 10 with a width of 30 gives 10 to 40.
        const MVRECT rect{image.x, image.y, image.x + width, image.y + height};
        // For motion this picks Zoom, but the choice is then not used.
        const auto about = eKind == Kind::Circular ? BlurPath::Circular : BlurPath::Zoom;
        const BlurPath path = eKind == Kind::Motion
                                  ? m_motion
                                  : about(m_nWidth, m_nHeight, m_fCenterX, m_fCenterY, fStrength, fDirection);
        return Guarded([&]() -> HRESULT {
            std::vector<uint16_t*> rows(height);
            if (eRows == Rows::Chunked) {
                // Copies the row pointers, not the pixels, so data must hold one pointer for each
                // row of the region.
                std::copy_n(static_cast<uint16_t* const*>(image.data), height, rows.begin());
            } else {
                Plane<uint16_t> pixels;
                CHECK_HR(ReadSamples(image.data, width, height, image.stride, 4, pixels));
                // The plane is gone before the blur starts, so these pointers rely on the caller's
                // memory and not on the plane.
                for (int32_t y = 0; y < height; ++y) rows[y] = pixels.Row(y);
            }
            return BlurAlongPath(rows, rect, path);
        });
    }

    Kind m_eKind = Kind::None;  // of the last generate call
    // Size of the whole picture, against which GetPath checks each part and from which it builds
    // circular and zoom paths.
    int32_t m_nWidth = 0;
    int32_t m_nHeight = 0;
    float m_fCenterX = 0;
    float m_fCenterY = 0;
    // Belongs to the noted blur only while m_eKind is Motion; other generate calls leave an old
    // path here.
    BlurPath m_motion;
};

}  // namespace

HRESULT MakeBlur(const GUID& riid, void** ppv) {
    return MakeObject<Blur>(riid, ppv);
}

}  // namespace pixora::companions
