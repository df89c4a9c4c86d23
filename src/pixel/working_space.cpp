/*
 * Converts colours between sRGB, in 8 or 16 bits, and a 16-bit working space that holds linear
 * light in the ProPhoto primaries. On the way in, a sample is decoded to linear light by a table
 * and mixed by an integer matrix; on the way out, the matrix comes first and its result is the
 * index into an encoding table. The constructor fills these tables, and single colours, rows,
 * whole buffers and host images then share them read-only. Whole buffers find their conversion in
 * kConversions and are relabelled only after it succeeds.
 */
#include "pixel/working_space.h"

#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "pixel/look_up.h"
#include "pixel/pixel_words.h"
#include "pixel/srgb_curve.h"
#include "platform/prefetch.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "runtime/region_kernel.h"
#include "runtime/round.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

// Matrices have a row for each result and a column for each source channel, in the order red, green, blue.
constexpr double kSRGBToProPhoto[3][3] = {
    {0.52302, 0.346692, 0.130288}, {0.08928, 0.8627, 0.04802}, {0.017757, 0.109468, 0.872775}};
// Fixed point with 13 fraction bits. Each row adds up to 8192, so grey stays grey: equal red,
// green and blue give that same value in each result. Keep those sums when changing a number.
constexpr int32_t kToSRGB[3][3] = {{16845, -6496, -2157}, {-1736, 10232, -304}, {-125, -1151, 9468}};

// The two encodings of the host. Decode gives linear light. The table that encodes it does without the last
// kLostBits of 16.
struct SRGB8 {
    // Light of 1 is 4096 here and should become 65536 before the cap, so a coefficient is scaled
    // by 16 << 15 = 524288: 0.52302 becomes 274213.
    static constexpr uint32_t kToProPhoto[3][3] = {
        {274213, 181766, 68308}, {46808, 452303, 25176}, {9310, 57393, 457585}};
    static constexpr uint32_t kRounding = 16386;
    static constexpr int kShift = 15;
    static constexpr int kLostBits = 4;

    // The table has 256 entries while samples come in 16 bits, so larger values are read as 255.
    static uint32_t Decode(const CROMMRGBColorContext& context, uint16_t value) {
        return context.m_pixelSRGBFastGammaDecode[std::min<uint16_t>(value, 255)];
    }
    static const uint16_t* EncodeTable(const CROMMRGBColorContext& context) {
        return context.m_pixelSRGBFastGammaEncode;
    }
};

struct SRGB16 {
    // Light of 1 is 16383 here and a row adds up to 262144. White gives 16383 * 262144 + 32768 =
    // 4294737920, which just fits in 32 unsigned bits, and after the shift 65532.
    static constexpr uint32_t kToProPhoto[3][3] = {
        {137107, 90883, 34154}, {23404, 226152, 12588}, {4655, 28696, 228793}};
    static constexpr uint32_t kRounding = 32768;
    static constexpr int kShift = 16;
    static constexpr int kLostBits = 0;

    static uint32_t Decode(const CROMMRGBColorContext& context, uint16_t value) {
        return context.m_pixelSRGB64FastGammaDecode[value];
    }
    static const uint16_t* EncodeTable(const CROMMRGBColorContext& context) {
        return context.m_pixelSRGB64FastGammaEncode;
    }
};

// Linear light into the working space. The sums need all 32 bits.
template <class Encoding>
void Mix(uint32_t linearRed, uint32_t linearGreen, uint32_t linearBlue, uint16_t& red, uint16_t& green,
         uint16_t& blue) {
    const auto row = [&](const uint32_t(&m)[3]) {
        // White in SRGB8 gives 4096 * 524287 + 16386 = 2147495938 in the first row. That is beyond
        // a signed 32-bit integer, and shifted by 15 it is 65536, one too many for the result,
        // hence the cap.
        const uint32_t sum = m[0] * linearRed + m[1] * linearGreen + m[2] * linearBlue + Encoding::kRounding;
        return static_cast<uint16_t>(std::min(sum >> Encoding::kShift, 65535u));
    };
    red = row(Encoding::kToProPhoto[0]);
    green = row(Encoding::kToProPhoto[1]);
    blue = row(Encoding::kToProPhoto[2]);
}

using ConvertColour = void(const CROMMRGBColorContext& context, uint16_t& red, uint16_t& green,
                           uint16_t& blue);

template <class Encoding>
void ToProPhoto(const CROMMRGBColorContext& context, uint16_t& red, uint16_t& green, uint16_t& blue) {
    // The three samples are decoded into arguments passed by value before Mix writes a result, so
    // the same variables can be input and output.
    Mix<Encoding>(Encoding::Decode(context, red), Encoding::Decode(context, green),
                  Encoding::Decode(context, blue), red, green, blue);
}

// From the sum of a row of kToSRGB. It is rounded twice: to 16 bits, and to those of the table.
template <class Encoding>
[[gnu::always_inline]] inline int32_t EncodedIndex(int32_t sum) {
    // One shift does both roundings. With four lost bits, grey 1000 has the sum 8192000; adding
    // 4096 and 65536 and shifting by 17 gives 63, just as (1000 + 8) >> 4 does. Colours outside
    // sRGB have sums below zero or above white, which are cut to the ends of the table. Its last
    // index is 4096 for SRGB8 and 65535 for SRGB16.
    constexpr int32_t kLost = Encoding::kLostBits, kHalf = (1 << kLost) / 2;
    return std::min(std::max((sum + 4096 + (kHalf << 13)) >> (13 + kLost), 0), (65535 + kHalf) >> kLost);
}

template <class Encoding>
void FromProPhoto(const CROMMRGBColorContext& context, uint16_t& red, uint16_t& green, uint16_t& blue) {
    // Each result needs all three sources, so they are copied before red is overwritten. They are
    // signed because kToSRGB has negative numbers.
    const int32_t r = red, g = green, b = blue;
    const auto row = [&](const int32_t(&m)[3]) {
        return Encoding::EncodeTable(context)[EncodedIndex<Encoding>(m[0] * r + m[1] * g + m[2] * b)];
    };
    red = row(kToSRGB[0]);
    green = row(kToSRGB[1]);
    blue = row(kToSRGB[2]);
}

// 255 becomes 65280 and not 65535. SRGB16To8 drops the low byte without rounding, so 8-bit values
// come back unchanged.
void SRGB8To16(const CROMMRGBColorContext&, uint16_t& red, uint16_t& green, uint16_t& blue) {
    for (uint16_t* value : {&red, &green, &blue}) *value = std::min<uint16_t>(*value, 255) << 8;
}

void SRGB16To8(const CROMMRGBColorContext&, uint16_t& red, uint16_t& green, uint16_t& blue) {
    for (uint16_t* value : {&red, &green, &blue}) *value >>= 8;
}

// Cuts values at the boundary and does not scale them to it.
void Limit(uint16_t& red, uint16_t& green, uint16_t& blue, int32_t nBoundary) {
    for (uint16_t* value : {&red, &green, &blue}) *value = std::min<int32_t>(*value, nBoundary);
}

}  // namespace
}  // namespace pixora

#define PIXORA_UP_TO_AVX2
#define PIXORA_INL "pixel/working_space.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Three channels that are converted where they stand, on planes of their own or between each other.
struct Channels {
    // Only a reference and views, so the context and the buffers must outlive the run.
    const CROMMRGBColorContext& context;
    Plane<uint16_t> red, green, blue;
};

// The unnamed planes only satisfy the kernel's signature; the samples are reached through
// `channels`. The step, 4 within pixels and 1 on planes of their own, is taken from blue and holds
// for red and green too. With a step of 4 the alpha between them is left alone.
template <ConvertColour* kConvert>
HRESULT ConvertChannels(const RegionPart& part, Plane<const uint16_t>, Plane<uint16_t>,
                        const Channels& channels) {
    const int32_t left = part.source.left, step = channels.blue.step;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        uint16_t* red = channels.red.At(left, y);
        uint16_t* green = channels.green.At(left, y);
        uint16_t* blue = channels.blue.At(left, y);
        for (int32_t i = 0; i < part.source.Width() * step; i += step) {
            kConvert(channels.context, red[i], green[i], blue[i]);
        }
    }
    return S_OK;
}

template <ConvertColour* kConvert>
HRESULT RunOnChannels(const Channels& channels) {
    constexpr auto kKernel = &ConvertChannels<kConvert>;
    // Blue serves as source and destination and so sets the region. Red and green must cover at
    // least the same rows and columns.
    return RegionKernel<Split::Rows, OneInstructionSet<kKernel>>::Run(channels.blue, channels.blue, channels);
}

template <class Kernel>
HRESULT RunOnPixels(const Channels& channels) {
    // Blue is the first sample of a pixel, so its view with a step of 4 is that of the whole
    // pixels. The views of red and green are not needed here.
    return Kernel::Run(channels.blue, channels.blue, channels.context);
}

using AcceleratorFastSRGBtoProPhotoRGB =
    RegionKernel<Split::Rows, INSTRUCTION_SETS(ToProPhotoRGB<SRGB8, uint16_t>)>;
using AcceleratorFastSRGB64toProPhotoRGB =
    RegionKernel<Split::Rows, INSTRUCTION_SETS(ToProPhotoRGB<SRGB16, uint16_t>)>;
using AcceleratorFastProPhotoRGBtoSRGB =
    RegionKernel<Split::Rows, INSTRUCTION_SETS(ToSRGB<SRGB8, uint16_t, 4>)>;
using AcceleratorFastProPhotoRGBtoSRGB64 =
    RegionKernel<Split::Rows, INSTRUCTION_SETS(ToSRGB<SRGB16, uint16_t, 4>)>;

struct Conversion {
    ColorSpace from;
    ColorSpace to;
    const char* pName;
    const char* pNameSplitBGR;
    HRESULT (*pRun)(const Channels&);
    HRESULT (*pRunSplitBGR)(const Channels&);
};

// The last two rows use one function for both layouts, since they change each channel by itself
// and the step in Channels tells the layouts apart.
constexpr Conversion kConversions[] = {
    {SRGB_SPACE, ROMMRGB_SPACE, "m_fnFastSRGBtoProPhotoRGB", "m_fnFastSRGBtoProPhotoRGBSplitBGR",
     RunOnPixels<AcceleratorFastSRGBtoProPhotoRGB>, RunOnChannels<ToProPhoto<SRGB8>>},
    {SRGB64_SPACE, ROMMRGB_SPACE, "m_fnFastSRGB64toProPhotoRGB", "m_fnFastSRGB64toProPhotoRGBSplitBGR",
     RunOnPixels<AcceleratorFastSRGB64toProPhotoRGB>, RunOnChannels<ToProPhoto<SRGB16>>},
    {ROMMRGB_SPACE, SRGB_SPACE, "m_fnFastProPhotoRGBtoSRGB", "m_fnFastProPhotoRGBtoSRGBSplitBGR",
     RunOnPixels<AcceleratorFastProPhotoRGBtoSRGB>, RunOnChannels<FromProPhoto<SRGB8>>},
    {ROMMRGB_SPACE, SRGB64_SPACE, "m_fnFastProPhotoRGBtoSRGB64", "m_fnFastProPhotoRGBtoSRGB64SplitBGR",
     RunOnPixels<AcceleratorFastProPhotoRGBtoSRGB64>, RunOnChannels<FromProPhoto<SRGB16>>},
    {SRGB_SPACE, SRGB64_SPACE, "Do32To64Transform", "Do32To64Transform", RunOnChannels<SRGB8To16>,
     RunOnChannels<SRGB8To16>},
    {SRGB64_SPACE, SRGB_SPACE, "Do64To32Transform", "Do64To32Transform", RunOnChannels<SRGB16To8>,
     RunOnChannels<SRGB16To8>},
};

// S_OK with null when there is nothing to do.
HRESULT FindConversion(ColorSpace from, ColorSpace to, const Conversion*& pConversion) {
    // Null has two meanings, told apart by the result: S_OK for equal spaces and an error for a
    // pair that is not in the table. That error is E_INVALIDARG if the working space is on either
    // side, otherwise E_NOTIMPL.
    pConversion = nullptr;
    if (from == to) return S_OK;
    for (const Conversion& conversion : kConversions) {
        if (conversion.from == from && conversion.to == to) pConversion = &conversion;
    }
    if (pConversion) return S_OK;
    return from == ROMMRGB_SPACE || to == ROMMRGB_SPACE ? E_INVALIDARG : E_NOTIMPL;
}

template <class Functions, class From, class To>
void ConvertStrip(const CROMMRGBColorContext& context, const From* from, To* to, int32_t count) {
    // A strip is a plane of `count` pixels in a single row, with four samples to the pixel on both
    // sides. The chosen kernel is called directly on all of it, and what it returns is dropped.
    const Plane<const From> source{from, count, 1, 0, 4};
    Functions::Choose()({source.Rect(), source.Rect()}, source, {to, count, 1, 0, 4}, context);
}

// Changes only the description. Samples stay in 16-bit words even when the depth becomes 8.
void Label(PixelBuffer& buffer, ColorSpace space) {
    buffer.eColorSpace = space;
    buffer.nColorDepth = space == SRGB_SPACE ? 8 : 16;
    buffer.nChannelBoundary = space == SRGB_SPACE ? 255 : 65535;
}

}  // namespace

// The tables are filled during static initialisation, so static initialisers in other source files
// must not count on them.
const CROMMRGBColorContext g_ROMMRGBColorContext;

CROMMRGBColorContext::CROMMRGBColorContext() {
    for (int i = 0; i < 256; ++i) {
        m_dsRGB_GammaDecodeMapping[i] = DecodeSRGB(i / 255.0);
        m_pixelSRGBFastGammaDecode[i] = static_cast<uint16_t>(m_dsRGB_GammaDecodeMapping[i] * 4096 + 0.5);
        for (int from = 0; from < 3; ++from) {
            for (int to = 0; to < 3; ++to) {
                // What one source byte adds to each result, in the order blue, green, red, hence
                // the 2 - index. The shares of a pixel's three bytes add up to the sum in Mix
                // before its shift. The rounding is put into the blue share alone so that it
                // counts once. As in Mix, a sum can pass 2147483647.
                m_nSRGBShare[from][i][to] =
                    SRGB8::kToProPhoto[2 - to][2 - from] * m_pixelSRGBFastGammaDecode[i] +
                    (from == 0 ? SRGB8::kRounding : 0);
            }
            // The fourth sample, alpha, gets nothing from the colours.
            m_nSRGBShare[from][i][3] = 0;
        }
    }
    // 4097 entries, since EncodedIndex reaches 4096 for white.
    for (int i = 0; i <= 4096; ++i) {
        m_pixelSRGBFastGammaEncode[i] = static_cast<uint16_t>(EncodeSRGB(i / 4096.0) * 255 + 0.5);
    }
    for (int i = 0; i < 65536; ++i) {
        // The scale is 16383 because 16384 * 262144 is already 4294967296, which would wrap to 0
        // in the sum of Mix and turn white into black.
        m_pixelSRGB64FastGammaDecode[i] = static_cast<uint16_t>(DecodeSRGB(i / 65535.0) * 16383 + 0.5);
        m_pixelSRGB64FastGammaEncode[i] = static_cast<uint16_t>(EncodeSRGB(i / 65535.0) * 65535 + 0.5);
    }
}

// Converts one colour in place through the same steps as the planes of ColorTransformSplitBGR. The
// boundary is applied last, to the finished 16-bit values.
HRESULT CROMMRGBColorContext::SRGBToProPhotoRGB(uint16_t& red, uint16_t& green, uint16_t& blue,
                                                int32_t nBoundary) const {
    ToProPhoto<SRGB8>(*this, red, green, blue);
    Limit(red, green, blue, nBoundary);
    return S_OK;
}

HRESULT CROMMRGBColorContext::ProPhotoRGBToSRGB(uint16_t& red, uint16_t& green, uint16_t& blue) const {
    FromProPhoto<SRGB8>(*this, red, green, blue);
    return S_OK;
}

HRESULT CROMMRGBColorContext::SRGB64ToProPhotoRGB(uint16_t& red, uint16_t& green, uint16_t& blue,
                                                  int32_t nBoundary) const {
    ToProPhoto<SRGB16>(*this, red, green, blue);
    Limit(red, green, blue, nBoundary);
    return S_OK;
}

HRESULT CROMMRGBColorContext::ProPhotoRGBToSRGB64(uint16_t& red, uint16_t& green, uint16_t& blue) const {
    FromProPhoto<SRGB16>(*this, red, green, blue);
    return S_OK;
}

// The way in floating point. Unlike the integer conversions it can put the ROMM curve on the
// result, and it scales to any output boundary. The input boundary is a divisor when bGammaDecode
// is off and must not be 0 then.
HRESULT CROMMRGBColorContext::SRGBToProPhotoRGBDouble(const uint16_t* RGB, uint16_t* ProPhotoRGB,
                                                      int32_t nInputBoundary, int32_t nOutputBoundary,
                                                      bool bGammaDecode, bool bGammaEncode) const {
    CHECK_PTR(RGB);
    CHECK_PTR(ProPhotoRGB);
    const auto decode = [&](uint16_t value) {
        if (!bGammaDecode) return value / static_cast<double>(nInputBoundary);
        // Other boundaries are brought down to the 256 entries of the table. With 65535 the
        // divisor is 256, so 65535 gives about 256.5, which the limit below brings back to 255.
        const double index = nInputBoundary == 255 ? value : value / ((nInputBoundary + 1.0) / 256) + 0.5;
        return m_dsRGB_GammaDecodeMapping[std::min(SaturatingCast<int32_t>(index), 255)];
    };
    // Decoded completely before the first write, so both pointers may be the same array.
    const double linear[] = {decode(RGB[0]), decode(RGB[1]), decode(RGB[2])};
    for (int i = 0; i < 3; ++i) {
        const auto& m = kSRGBToProPhoto[i];
        const double value = m[0] * linear[0] + m[1] * linear[1] + m[2] * linear[2];
        // EncodeROMM also cuts to 0..1. Without it the linear value is scaled as it is.
        ProPhotoRGB[i] = Round<uint16_t>((bGammaEncode ? EncodeROMM(value) : value) * nOutputBoundary);
    }
    return S_OK;
}

HRESULT CROMMRGBColorContext::ColorTransform(PixelBuffer& input, ColorSpace eDestination) const {
    const Conversion* pConversion = nullptr;
    const HRESULT hrFound = FindConversion(input.eColorSpace, eDestination, pConversion);
    // Equal spaces return S_OK here, before the buffer is looked at, so even a null buffer
    // succeeds then.
    if (!pConversion) return hrFound;
    DbgLog("[%s] start", pConversion->pName);
    CHECK_PTR(input.pBuffer);
    if (input.nChannel != 4) return E_INVALIDARG;
    // Three views of the same interleaved samples, moved to the start of green and red. This needs
    // the order blue, green, red, alpha.
    Plane<uint16_t> blue = input.View(), green = blue, red = blue;
    green.first += 1;
    red.first += 2;
    const HRESULT hr = pConversion->pRun({*this, red, green, blue});
    // After a failure the old label stays, and with it the old boundary and depth.
    if (!FAILED(hr)) Label(input, eDestination);
    DbgLog("[%s] end", pConversion->pName);
    return hr;
}

HRESULT CROMMRGBColorContext::ColorTransformSplitBGR(PixelBuffer& blue, PixelBuffer& green, PixelBuffer& red,
                                                     ColorSpace eDestination) const {
    const Conversion* pConversion = nullptr;
    // Blue's colour space alone picks the conversion; green and red are taken to be in the same
    // one.
    const HRESULT hrFound = FindConversion(blue.eColorSpace, eDestination, pConversion);
    if (!pConversion) return hrFound;
    DbgLog("[%s] start", pConversion->pNameSplitBGR);
    CHECK_PTR(blue.pBuffer);
    CHECK_PTR(green.pBuffer);
    CHECK_PTR(red.pBuffer);
    const auto plane = [](const PixelBuffer& buffer) {
        Plane<uint16_t> view = buffer.View();
        // On a plane of its own, neighbouring samples belong to neighbouring pixels, whatever step
        // the view came with.
        view.step = 1;
        return view;
    };
    const HRESULT hr = pConversion->pRunSplitBGR({*this, plane(red), plane(green), plane(blue)});
    if (!FAILED(hr)) {
        for (PixelBuffer* pPlane : {&blue, &green, &red}) Label(*pPlane, eDestination);
    }
    DbgLog("[%s] end", pConversion->pNameSplitBGR);
    return hr;
}

HRESULT CROMMRGBColorContext::ReadHostRowsToProPhotoRGB(const HostRows& source, const MVRECT& rect,
                                                        PixelBuffer& destination) const {
    // The rectangle lies within the source, but its pixels go to the top left of the destination,
    // which may be larger.
    if (!source.HasSamples() || !destination.pBuffer || destination.nChannel != 4 ||
        !Contains(source.Rect(), rect) || rect.Width() > destination.nWidth ||
        rect.Height() > destination.nHeight)
        return E_INVALIDARG;
    // The argument is an empty tag: its type carries the kernels, so each format below gets its
    // own instance.
    const auto convert = [&]<class Functions>(Functions) {
        return HostKernel<Functions>::Run(source.Sub(rect), destination.View(), *this);
    };
    // Stays for combinations of space and format without a kernel, and then the label is not
    // touched.
    HRESULT hr = E_NOTIMPL;
    if (source.eColorSpace == SRGB_SPACE && source.ePixelFormat == PF_BGRA32) {
        hr = convert(INSTRUCTION_SETS(ToProPhotoRGB<SRGB8, uint8_t, true>)());
    } else if (source.eColorSpace == SRGB_SPACE && source.ePixelFormat == PF_BGRA64) {
        // Values of the 8-bit encoding in 16-bit words. The colour space picks the curve and
        // matrix, the pixel format the width of a sample.
        hr = convert(INSTRUCTION_SETS(ToProPhotoRGB<SRGB8, uint16_t, true>)());
    } else if (source.eColorSpace == SRGB64_SPACE && source.ePixelFormat == PF_BGRA64) {
        hr = convert(INSTRUCTION_SETS(ToProPhotoRGB<SRGB16, uint16_t>)());
    }
    // The label covers the whole destination, even where the rectangle was smaller.
    if (!FAILED(hr)) Label(destination, ROMMRGB_SPACE);
    return hr;
}

HRESULT CROMMRGBColorContext::WriteProPhotoRGBToHostRows(const PixelBuffer& source,
                                                         const HostRows& destination) const {
    if (!source.pBuffer || source.nChannel != 4 || !destination.HasSamples() ||
        source.nWidth > destination.nWidth || source.nHeight > destination.nHeight)
        return E_INVALIDARG;
    // Only linear working-space values fit kToSRGB, so a source with another label is turned away.
    if (source.eColorSpace != ROMMRGB_SPACE) return E_NOTIMPL;
    const auto convert = [&]<class Functions>(Functions) {
        return HostKernel<Functions>::Run(source.View(), destination, *this);
    };
    if (destination.eColorSpace == SRGB_SPACE) {
        // The last numbers are the samples of a host pixel: three in PF_BGR24, which has no room
        // for alpha, and four in the others.
        switch (destination.ePixelFormat) {
            case PF_BGR24:
                return convert(INSTRUCTION_SETS(ToSRGB<SRGB8, uint8_t, 3>)());
            case PF_BGRA32:
                return convert(INSTRUCTION_SETS(ToSRGB<SRGB8, uint8_t, 4, true>)());
            case PF_BGRA64:
                return convert(INSTRUCTION_SETS(ToSRGB<SRGB8, uint16_t, 4, true>)());
            default:
                return E_NOTIMPL;
        }
    }
    if (destination.eColorSpace == SRGB64_SPACE && destination.ePixelFormat == PF_BGRA64)
        return convert(INSTRUCTION_SETS(ToSRGB<SRGB16, uint16_t, 4>)());
    return E_NOTIMPL;
}

// Works in place on `count` pixels of four samples. An encoding other than SRGB_SPACE is handled
// as the 16-bit one, without an error.
void CROMMRGBColorContext::RowToProPhotoRGB(ColorSpace eEncoding, uint16_t* pixels, int32_t count) const {
    (eEncoding == SRGB_SPACE
         ? ConvertStrip<INSTRUCTION_SETS(ToProPhotoRGB<SRGB8, uint16_t>), uint16_t, uint16_t>
         : ConvertStrip<INSTRUCTION_SETS(ToProPhotoRGB<SRGB16, uint16_t>), uint16_t, uint16_t>)(*this, pixels,
                                                                                                pixels,
                                                                                                count);
}

// The way back, also in place and with the same choice: SRGB_SPACE leaves values up to 255 in
// 16-bit words, anything else values up to 65535.
void CROMMRGBColorContext::RowFromProPhotoRGB(ColorSpace eEncoding, uint16_t* pixels, int32_t count) const {
    (eEncoding == SRGB_SPACE
         ? ConvertStrip<INSTRUCTION_SETS(ToSRGB<SRGB8, uint16_t, 4>), uint16_t, uint16_t>
         : ConvertStrip<INSTRUCTION_SETS(ToSRGB<SRGB16, uint16_t, 4>), uint16_t, uint16_t>)(*this, pixels,
                                                                                            pixels, count);
}

// Here source and result differ in width, so they are separate arrays, of 4 * count samples each.
void CROMMRGBColorContext::RowToProPhotoRGB(const uint8_t* encoded, uint16_t* pixels, int32_t count) const {
    ConvertStrip<INSTRUCTION_SETS(ToProPhotoRGB<SRGB8, uint8_t>)>(*this, encoded, pixels, count);
}

void CROMMRGBColorContext::RowFromProPhotoRGB(const uint16_t* pixels, uint8_t* encoded, int32_t count) const {
    ConvertStrip<INSTRUCTION_SETS(ToSRGB<SRGB8, uint8_t, 4>)>(*this, pixels, encoded, count);
}

// The same arithmetic as SRGBToProPhotoRGB, but the curve is computed instead of looked up. It
// therefore needs no context and does not depend on g_ROMMRGBColorContext being built.
void SRGB8ToROMMRGB16(uint16_t& red, uint16_t& green, uint16_t& blue, int32_t nBoundary, bool bGammaDecode) {
    const auto linear = [&](uint16_t sample) {
        const double value = std::min<uint16_t>(sample, 255) / 255.0;
        // Without decoding, the sample counts as linear light already: 255 becomes 4096 and 128
        // becomes 2056, the scale that Mix<SRGB8> expects.
        return static_cast<uint32_t>((bGammaDecode ? DecodeSRGB(value) : value) * 4096 + 0.5);
    };
    Mix<SRGB8>(linear(red), linear(green), linear(blue), red, green, blue);
    Limit(red, green, blue, nBoundary);
}

}  // namespace pixora
