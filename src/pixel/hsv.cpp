#include "pixel/hsv.h"

#include <algorithm>
#include <cstdlib>

#include "pixel/pixel_words.h"
#include "runtime/region_kernel.h"

namespace pixora {
namespace {

constexpr int32_t kSector = 6000;    // hue from red to yellow, yellow to green and so on
constexpr int32_t kSector16 = 5440;  // the same in the finer steps in which 16-bit colours find their hue

struct RGB {
    int32_t red, green, blue;
};

// The steps below have no branch and divide in single precision, so that loops over them become SIMD. Each
// gives exactly what integer division would.

// For a quotient below 32768: an estimate that is a little low, put right by the remainder.
[[gnu::always_inline]] inline int32_t Divide(int32_t a, int32_t b) {
    const auto estimate = static_cast<int32_t>(static_cast<float>(a) / static_cast<float>(b) - 0x1p-6f);
    return estimate + (a - estimate * b >= b);
}

// For a whole dividend below 2^24, which single precision holds.
[[gnu::always_inline]] inline int32_t DivideSmall(float a, float b) {
    return static_cast<int32_t>(a / b);
}

// The compiler makes branches of a row of conditions, but not of these.
[[gnu::always_inline]] inline int32_t Select(bool condition, int32_t a, int32_t b) {
    return b ^ ((a ^ b) & -static_cast<int32_t>(condition));
}

// What hue, saturation and value are made from.
struct Spread {
    int32_t highest, chroma;
    int32_t primary;  // of the highest channel: 0 red, 1 green, 2 blue
    int32_t lean;     // from -chroma towards the primary before it to +chroma towards the next
};

[[gnu::always_inline]] inline Spread SpreadOf(int32_t red, int32_t green, int32_t blue) {
    const int32_t highest = std::max(red, std::max(green, blue));
    const bool bRed = red == highest, bGreen = green == highest;
    return {highest, highest - std::min(red, std::min(green, blue)), Select(bRed, 0, 2 - bGreen),
            Select(bRed, green - blue, Select(bGreen, blue - red, red - green))};
}

[[gnu::always_inline]] inline int32_t Saturation(int32_t highest, int32_t chroma) {
    const int32_t divisor = std::max(highest, 1);
    return Divide(kHsvFull * chroma + ((divisor - 1) >> 1), divisor);  // halves round down
}

// 0 for grey. The quotient is cut towards zero.
template <int32_t kSixth>
[[gnu::always_inline]] inline int32_t Hue(int32_t chroma, int32_t primary, int32_t lean) {
    const int32_t dividend = lean * kSixth + (chroma >> 1);
    const int32_t way = Divide(std::abs(dividend), std::max(chroma, 1));
    const int32_t hue = 2 * kSixth * primary + Select(dividend < 0, -way, way);
    return hue + (hue >> 31 & 6 * kSixth);
}

[[gnu::always_inline]] inline int32_t Hue16(int32_t chroma, int32_t primary, int32_t lean) {
    // In hundredths it is (75 h + 34) / 68. The half more keeps every product clear of a whole number.
    return static_cast<int32_t>(Hue<kSector16>(chroma, primary, lean) * (75 / 68.0f) + 34.5f / 68);
}

// What a channel keeps of the value when it loses a share of it. The lowest channel loses the saturation.
[[gnu::always_inline]] inline int32_t Keep(int32_t value, int32_t share) {
    return DivideSmall(((kHsvFull - share) * value + kHsvFull / 2) >> 7, kHsvFull >> 7);
}

// The middle channel loses less the nearer the hue is to yellow, cyan or magenta.
[[gnu::always_inline]] inline int32_t MiddleShare(int32_t hue, int32_t saturation) {
    const int32_t fromCyan = std::abs(hue - 3 * kSector);
    const int32_t distance = std::min(fromCyan, std::abs(fromCyan - 2 * kSector));
    return DivideSmall((saturation * distance + kSector / 2) >> 4, kSector >> 4);
}

[[gnu::always_inline]] inline RGB Arrange(int32_t hue, int32_t highest, int32_t middle, int32_t lowest) {
    const auto behind = [hue](int32_t sector, int32_t from, int32_t before) {
        return Select(hue > sector * kSector, from, before);
    };
    const int32_t green = behind(4, lowest, behind(3, middle, behind(1, highest, middle)));
    const int32_t blue = behind(5, middle, behind(3, highest, behind(2, middle, lowest)));
    return {highest + middle + lowest - green - blue, green, blue};
}

// Channels from 0 to 32640. A hue beside the circle counts as one of the last sector.
RGB FromHSV(uint32_t H, int32_t saturation, int32_t value) {
    const int32_t hue = H < kHueCircle ? H : 5 * kSector + H % kSector;
    return Arrange(hue, value, Keep(value, MiddleShare(hue, saturation)), Keep(value, saturation));
}

}  // namespace
}  // namespace pixora

#define PIXORA_INL "pixel/hsv.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {

void RGB8ToHSV(uint8_t R, uint8_t G, uint8_t B, int32_t& H, int32_t& S, int32_t& V) {
    const auto [highest, chroma, primary, lean] = SpreadOf(R, G, B);
    H = chroma == 0 ? -1 : Hue<kSector>(chroma, primary, lean);
    S = Saturation(highest, chroma);
    V = 128 * highest;
}

void HSVToRGB8(int32_t H, int32_t S, int32_t V, uint8_t& R, uint8_t& G, uint8_t& B) {
    const RGB rgb = FromHSV(H, S, V);
    R = (rgb.red + 64) >> 7;
    G = (rgb.green + 64) >> 7;
    B = (rgb.blue + 64) >> 7;
}

void RGB16ToHSV(uint16_t R, uint16_t G, uint16_t B, int32_t& H, int32_t& S, int32_t& V) {
    const auto [highest, chroma, primary, lean] = SpreadOf(R, G, B);
    if (chroma != 0) H = Hue16(chroma, primary, lean);
    S = Saturation(highest, chroma);
    V = ValueOfSample(highest);
}

void HSVToRGB16(int32_t H, int32_t S, int32_t V, uint16_t& R, uint16_t& G, uint16_t& B) {
    const RGB rgb = FromHSV(H, S, V);
    R = SampleOfValue(rgb.red);
    G = SampleOfValue(rgb.green);
    B = SampleOfValue(rgb.blue);
}

void RGB16ToHSVRow(const uint16_t* pPixels, int32_t* H, int32_t* S, int32_t* V, int32_t nCount) {
    INSTRUCTION_SETS(RowToHSV)::Choose()(pPixels, H, S, V, nCount);
}

void HSVToRGB16Row(const int32_t* H, const int32_t* S, const int32_t* V, uint16_t* pPixels, int32_t nCount) {
    INSTRUCTION_SETS(RowFromHSV)::Choose()(H, S, V, pPixels, nCount);
}

}  // namespace pixora
