// Lifts shadows and lowers lights without flattening their texture: a local Laplacian filter on the
// luminance.
//
// Four sample images hold the luminance as the two curves change it, each with the detail around one grey
// amplified by as much as the curves changed. Their Laplacian pyramids are blended, at every level and place,
// by how bright the picture is there. The collapsed result scales the colours.
#pragma once

#include <cstdint>
#include <span>

#include "pixel/pixel_buffer.h"
#include "tasks/source_info.h"

namespace pixora {

// What both curves make of one level.
struct LightTones {
    uint32_t both;

    static LightTones Of(uint32_t nFillLight, uint32_t nRecovery) { return {nFillLight | nRecovery << 16}; }
    int32_t FillLight() const { return both & 65535; }
    int32_t Recovery() const { return both >> 16; }
};

// Where the pixels of a call lie. The pyramid is always that of the whole picture, and a call makes a window
// of each level, so every part of a picture has the bytes of the whole.
struct FilterPlace {
    int32_t nImgWidth = 0;
    int32_t nImgHeight = 0;
    MVRECT rectInput;   // what the buffers and planes show
    MVRECT rectWanted;  // what is written; the input holds the margin around it, as far as the picture goes

    static FilterPlace Of(const SourceInfo& block) {
        return {block.picture.nWidth, block.picture.nHeight, block.rectInput, block.rectOutput};
    }
    static FilterPlace Whole(int32_t nWidth, int32_t nHeight) {
        return {nWidth, nHeight, {0, 0, nWidth, nHeight}, {0, 0, nWidth, nHeight}};
    }
};

// All calls answer E_INVALIDARG for an input without the margin.
class CLightDetailFilter {
public:
    static constexpr int32_t kIntensity = 4;  // sample images, for the greys 0, 1/4, 1/2 and 3/4
    static constexpr float kAlpha = 12.0f;    // gain of the detail
    static constexpr float kColourOffset = 0.02f;

    // One entry for each level from 0 on. The filter only looks at them.
    explicit CLightDetailFilter(std::span<const LightTones> curves) : m_curves(curves) {}

    static int32_t GetMargin(int32_t nImgWidth, int32_t nImgHeight);

    // Both buffers may be the same.
    HRESULT Process(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                    const FilterPlace& place) const;

    // The steps alone. Devices make luminance and sample images themselves and need only the last one; the
    // others are for its test. Luminances are planes of one value a pixel, from 0 to 1; sample images have
    // kIntensity values a pixel.
    HRESULT GetSampleImages(const PixelBuffer& pixelBufferSrc, Plane<float> luminance,
                            Plane<float> samples) const;
    HRESULT FilterLuminance(const PixelBuffer& pixelBufferSrc, Plane<float> filtered,
                            const FilterPlace& place) const;
    static HRESULT BlendAndCollapse(Plane<const float> luminance, Plane<const float> samples,
                                    Plane<float> filtered, const FilterPlace& place);

private:
    std::span<const LightTones> m_curves;
};

}  // namespace pixora
