// The linear working space of every engine (ROMM RGB, 16 bits) and the way there from the host's sRGB and
// back.
#pragma once

#include <cstdint>
#include <type_traits>

#include "pixel/host_rows.h"
#include "pixel/pixel_buffer.h"
#include "pixora/image.h"
#include "pixora/result.h"

namespace pixora {

// Single colours are converted where they stand. nBoundary is the largest result. 8-bit values above 255
// count as 255 everywhere.
class CROMMRGBColorContext {
public:
    CROMMRGBColorContext();

    // 8-bit sRGB, held in 16-bit values.
    HRESULT SRGBToProPhotoRGB(uint16_t& red, uint16_t& green, uint16_t& blue, int32_t nBoundary) const;
    HRESULT ProPhotoRGBToSRGB(uint16_t& red, uint16_t& green, uint16_t& blue) const;

    // 16-bit sRGB. Its white comes out as 65532.
    HRESULT SRGB64ToProPhotoRGB(uint16_t& red, uint16_t& green, uint16_t& blue, int32_t nBoundary) const;
    HRESULT ProPhotoRGBToSRGB64(uint16_t& red, uint16_t& green, uint16_t& blue) const;

    // One colour (red, green, blue) in double precision. The flags ask for sRGB decoding of the input and for
    // the ROMM transfer curve on the output.
    HRESULT SRGBToProPhotoRGBDouble(const uint16_t* RGB, uint16_t* ProPhotoRGB, int32_t nInputBoundary,
                                    int32_t nOutputBoundary, bool bGammaDecode, bool bGammaEncode) const;

    // Converts a buffer of four channels where it stands and writes its new colour space, depth and boundary;
    // alpha stays. E_NOTIMPL or E_INVALIDARG for a pair of spaces that has no conversion.
    HRESULT ColorTransform(PixelBuffer& input, ColorSpace eDestination) const;

    // The same for three planes of one size.
    HRESULT ColorTransformSplitBGR(PixelBuffer& blue, PixelBuffer& green, PixelBuffer& red,
                                   ColorSpace eDestination) const;

    // A rectangle of an sRGB picture straight into the start of a working-space buffer, and a whole buffer
    // straight into a picture: the colours of ReadHostRows or WriteHostRows with ColorTransform, in one pass
    // over the memory. Alpha has 16 bits in the working space and 8 beside 8-bit sRGB. E_NOTIMPL for a
    // picture that needs the two steps, E_INVALIDARG as there; then nothing is written.
    HRESULT ReadHostRowsToProPhotoRGB(const HostRows& source, const MVRECT& rect,
                                      PixelBuffer& destination) const;
    HRESULT WriteProPhotoRGBToHostRows(const PixelBuffer& source, const HostRows& destination) const;

    // For kernels: `count` pixels of four samples where they stand, on the calling thread. eEncoding is
    // SRGB_SPACE or SRGB64_SPACE.
    void RowToProPhotoRGB(ColorSpace eEncoding, uint16_t* pixels, int32_t count) const;
    void RowFromProPhotoRGB(ColorSpace eEncoding, uint16_t* pixels, int32_t count) const;

    // The same between samples of 8-bit sRGB and those of the working space. Alpha keeps its value.
    void RowToProPhotoRGB(const uint8_t* encoded, uint16_t* pixels, int32_t count) const;
    void RowFromProPhotoRGB(const uint16_t* pixels, uint8_t* encoded, int32_t count) const;

    // Never changed after construction. Linear light has 12 bits in the 8-bit tables and 14 in
    // m_pixelSRGB64FastGammaDecode.
    double m_dsRGB_GammaDecodeMapping[256];
    uint16_t m_pixelSRGBFastGammaDecode[256];
    uint16_t m_pixelSRGBFastGammaEncode[4097];
    uint16_t m_pixelSRGB64FastGammaDecode[65536];
    uint16_t m_pixelSRGB64FastGammaEncode[65536];

    // What an 8-bit blue, green or red adds to the working-space blue, green and red, before the last shift.
    alignas(16) uint32_t m_nSRGBShare[3][256][4];
};

// Without destructors, threads that outlive the module's statics may still convert colours.
static_assert(std::is_trivially_destructible_v<CROMMRGBColorContext>);

extern const CROMMRGBColorContext g_ROMMRGBColorContext;

// An 8-bit colour into the working space without tables; the flag asks for sRGB decoding.
void SRGB8ToROMMRGB16(uint16_t& red, uint16_t& green, uint16_t& blue, int32_t nBoundary, bool bGammaDecode);

}  // namespace pixora
