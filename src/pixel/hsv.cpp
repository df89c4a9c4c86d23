#include "pixel/hsv.h"

#include <algorithm>
#include <cstdlib>

#include "pixel/pixel_words.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

constexpr int32_t kFull = 32640;     // saturation and value
constexpr int32_t kSector = 6000;    // hue from red to yellow, yellow to green and so on
constexpr int32_t kSector16 = 5440;  // the same in the finer steps in which 16-bit colours find their hue

struct HSV {
    int32_t hue, saturation, value;
};
struct RGB {
    uint32_t red, green, blue;
};

// Integer division. Doubles hold both numbers exactly, and unlike the integer instruction they come in
// vectors.
[[gnu::always_inline]] inline int32_t Divide(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<double>(a) / static_cast<double>(b));
}

// Hue and saturation, both 0 for grey. No branch, so that loops become SIMD.
template <int32_t kSixth>
[[gnu::always_inline]] inline HSV HueAndSaturation(int32_t red, int32_t green, int32_t blue) {
    const int32_t highest = std::max(red, std::max(green, blue));
    const int32_t lowest = std::min(red, std::min(green, blue));
    const int32_t chroma = highest - lowest;
    const int32_t saturation = kFull - Divide(kFull * lowest + highest / 2, std::max(highest, 1));

    const int32_t distance = red == highest ? green - blue : green == highest ? blue - red : red - green;
    const int32_t start = red == highest ? 0 : green == highest ? 2 * kSixth : 4 * kSixth;
    const int32_t hue = Divide(distance * kSixth + chroma / 2, std::max(chroma, 1)) + start;
    return {hue < 0 ? hue + 6 * kSixth : hue, chroma == 0 ? 0 : saturation, highest};
}

[[gnu::always_inline]] inline HSV ToHSV16(int32_t red, int32_t green, int32_t blue) {
    HSV hsv = HueAndSaturation<kSector16>(red, green, blue);
    hsv.hue = (36000u * hsv.hue + kFull / 2) / kFull;
    hsv.value = (uint32_t{kFull} * hsv.value + 32768u) / 65535u;
    return hsv;
}

// Each channel loses a share of the value that grows with the distance of the hue from the channel's own
// third of the circle.
[[gnu::always_inline]] inline RGB FromHSV(int32_t H, uint32_t saturation, uint32_t value) {
    const uint32_t unsignedHue = H;
    const int32_t hue = unsignedHue < 36000 ? H : 5 * kSector + unsignedHue % kSector;
    const auto channel = [&](int32_t distance) {
        const uint32_t share = (saturation * std::clamp(distance, 0, kSector) + kSector / 2) / kSector;
        return ((kFull - share) * value + kFull / 2) / kFull;
    };
    return {channel(2 * kSector - std::abs(hue - 3 * kSector)),
            channel(std::abs(hue - 2 * kSector) - kSector), channel(std::abs(hue - 4 * kSector) - kSector)};
}

[[gnu::always_inline]] inline RGB FromHSV16(int32_t hue, int32_t saturation, int32_t value) {
    const auto scale = [](uint32_t channel) { return (65535u * channel + kFull / 2) / kFull; };
    const RGB rgb = FromHSV(hue, saturation, value);
    return {scale(rgb.red), scale(rgb.green), scale(rgb.blue)};
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/store_colours.inl"
#include "runtime/instruction_sets.inl"
#define PIXORA_INL "pixel/hsv.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

void RGB8ToHSV(uint8_t R, uint8_t G, uint8_t B, int32_t& H, int32_t& S, int32_t& V) {
    const HSV hsv = HueAndSaturation<kSector>(R, G, B);
    H = R == G && G == B ? -1 : hsv.hue;
    S = hsv.saturation;
    V = 128 * hsv.value;
}

void HSVToRGB8(int32_t H, int32_t S, int32_t V, uint8_t& R, uint8_t& G, uint8_t& B) {
    const RGB rgb = FromHSV(H, S, V);
    R = (rgb.red + 64) >> 7;
    G = (rgb.green + 64) >> 7;
    B = (rgb.blue + 64) >> 7;
}

void RGB16ToHSV(uint16_t R, uint16_t G, uint16_t B, int32_t& H, int32_t& S, int32_t& V) {
    const HSV hsv = ToHSV16(R, G, B);
    if (R != G || G != B) H = hsv.hue;
    S = hsv.saturation;
    V = hsv.value;
}

void HSVToRGB16(int32_t H, int32_t S, int32_t V, uint16_t& R, uint16_t& G, uint16_t& B) {
    const RGB rgb = FromHSV16(H, S, V);
    R = rgb.red;
    G = rgb.green;
    B = rgb.blue;
}

void RGB16ToHSVRow(const uint16_t* pPixels, int32_t* H, int32_t* S, int32_t* V, int32_t nCount) {
    INSTRUCTION_SETS(RowToHSV)::Choose()(pPixels, H, S, V, nCount);
}

void HSVToRGB16Row(const int32_t* H, const int32_t* S, const int32_t* V, uint16_t* pPixels, int32_t nCount) {
    INSTRUCTION_SETS(RowFromHSV)::Choose()(H, S, V, pPixels, nCount);
}

}  // namespace pixora
