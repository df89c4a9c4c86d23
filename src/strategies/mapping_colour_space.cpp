/*
 * Maps one component of a pixel in another colour model and converts back. Each strategy hands a
 * pixel rule to Apply, which checks the buffers and runs MapColours over the rows; that calls the
 * rule for each pixel. MapComponent serves the models with floating-point components, while
 * MapSaturation works on bytes and integers. Both read the whole pixel into locals before they
 * write, so source and destination may be the same. The workers share one constant colour context.
 */
#include "strategies/mapping_colour_space.h"

#include <algorithm>

#include "pixel/rgb_context.h"
#include "runtime/round.h"

namespace pixora {
namespace {

using PixelRule = void (*)(const RuleTable& table, const uint16_t* in, uint16_t* out);

// Built during static initialisation, so an initialiser in another source file must not map
// colours: the context may not be ready yet.
const CSRGBColorContext kContext(GammaMode::Linear);

// Conversions can leave the range by a little or, for colours that RGB cannot show, by more.
// Clamping keeps the table index valid and the later cast to 16 bits from wrapping.
int32_t Rounded(double value, int32_t nBoundary) {
    return std::clamp(Round(value), 0, nBoundary);
}

// The component runs from 0 to kWhite.
template <auto kFromRGB, auto kToRGB, int kComponent, int kWhite>
void MapComponent(const RuleTable& table, const uint16_t* in, uint16_t* out) {
    const double boundary = table.nBoundary;
    // Pixels are stored blue, green, red, but the context takes red first; the loop at the end
    // turns the order back with 2 - c.
    double rgb[3] = {double(in[2]), double(in[1]), double(in[0])};
    double colour[3];
    (kContext.*kFromRGB)(rgb, colour, boundary);
    double& component = colour[kComponent];
    // Scales the component to a table index and the entry back to the component's range. With
    // kWhite 100 and a boundary of 255, lightness 40 reads entry 102, and a value of 153 there
    // becomes lightness 60.
    component =
        table.entry[Rounded(component * boundary / kWhite, table.nBoundary)] * double(kWhite) / boundary;
    (kContext.*kToRGB)(colour, rgb, boundary);
    for (int32_t c = 0; c < 3; ++c) out[c] = static_cast<uint16_t>(Rounded(rgb[2 - c], table.nBoundary));
}

void MapSaturation(const RuleTable& table, const uint16_t* in, uint16_t* out) {
    constexpr float kFull = 65532;
    const auto boundary = static_cast<float>(table.nBoundary);
    int32_t h, s, l;
    // The casts keep the low eight bits, so a sample of 256 would count as 0.
    kContext.RGBToHSLSaturation(static_cast<uint8_t>(in[2]), static_cast<uint8_t>(in[1]),
                                static_cast<uint8_t>(in[0]), h, s, l);
    // Saturation is scaled from 0..65532 to the table, and adding 0.5 rounds it: with a boundary
    // of 255, 32766 reads entry 128. The index is not clamped here, so s must stay within that
    // range. Hue and lightness go back unchanged.
    const int32_t mapped = table.entry[static_cast<int32_t>(s / kFull * boundary + 0.5f)];
    uint8_t r, g, b;
    kContext.HSLSaturationToRGB(h, static_cast<int32_t>(mapped / boundary * kFull + 0.5f), l, r, g, b);
    out[0] = b;
    out[1] = g;
    out[2] = r;
}

template <PixelRule kRule>
HRESULT MapColours(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                   const RuleTable& table) {
    // CheckMapping compares sizes but not samples a pixel, and the rules read and write three of
    // them. Testing here, before the loops, stops a narrower pixel from being overrun.
    if (source.step < 3 || destination.step < 3) return E_INVALIDARG;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; ++x) {
            kRule(table, source.At(x, y), destination.At(x, y));
        }
    }
    return S_OK;
}

// The conversions are calls, so one form serves every instruction set.
template <PixelRule kRule>
HRESULT Apply(const RuleTable& table, const PixelBuffer& source, const PixelBuffer& destination) {
    const HRESULT hr = CheckMapping(source, destination);
    if (FAILED(hr)) return hr;
    using Functions = OneInstructionSet<&MapColours<kRule>>;
    return RegionKernel<Split::Rows, Functions>::Run(source.View(), destination.View(), table);
}

}  // namespace

HRESULT CHSLMappingStrategy::ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                          const PixelBuffer& destination) {
    // The template arguments name the conversion there and back, the place of the component in the
    // triple, and its largest value: lightness stands third and runs to 1.
    return Apply<MapComponent<&CRGBColorContext::RGBToHSL, &CRGBColorContext::HSLToRGB, 2, 1>>(table, source,
                                                                                               destination);
}

HRESULT CHSVMappingStrategy::ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                          const PixelBuffer& destination) {
    return Apply<MapComponent<&CRGBColorContext::RGBToHSV, &CRGBColorContext::HSVToRGB, 2, 1>>(table, source,
                                                                                               destination);
}

HRESULT CLABMappingStrategy::ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                          const PixelBuffer& destination) {
    // Here lightness stands first and runs to 100.
    return Apply<MapComponent<&CRGBColorContext::RGBToLAB, &CRGBColorContext::LABToRGB, 0, 100>>(
        table, source, destination);
}

HRESULT CHSLSaturationMappingStrategy::ApplyMapping(const RuleTable& table, const PixelBuffer& source,
                                                    const PixelBuffer& destination) {
    return Apply<MapSaturation>(table, source, destination);
}

}  // namespace pixora
