// Integer HSV: hue in hundredths of a degree (0..35999, red at 0, green at 12000, blue at 24000), saturation
// and value 0..32640.
#pragma once

#include <cstdint>

namespace pixora {

constexpr int32_t kHueCircle = 36000;
constexpr int32_t kHsvFull = 32640;  // the highest saturation and value

// The value of a 16-bit colour with this highest sample, and the way back.
constexpr int32_t ValueOfSample(int32_t sample) {
    const int32_t scaled = kHsvFull * sample + 32768;
    return (scaled + (scaled >> 16) + 1) >> 16;  // divided by 65535
}
constexpr int32_t SampleOfValue(int32_t value) {
    return 2 * value + ((value + 64) >> 7);
}

// Whether the saturation of a 16-bit colour is above 0: very bright ones round a difference of 1 away.
constexpr bool HasSaturation(int32_t highest, int32_t lowest) {
    return kHsvFull * (highest - lowest) > highest >> 1;
}

// The same place on the circle, from 0 to 35999.
constexpr int32_t WrapHue(int32_t hue) {
    const int32_t rest = hue % kHueCircle;
    return rest < 0 ? rest + kHueCircle : rest;
}

// Single colours. The hue of grey is -1 from RGB8ToHSV and left as it was by RGB16ToHSV; the way back ignores
// it.
void RGB8ToHSV(uint8_t R, uint8_t G, uint8_t B, int32_t& H, int32_t& S, int32_t& V);
void HSVToRGB8(int32_t H, int32_t S, int32_t V, uint8_t& R, uint8_t& G, uint8_t& B);
void RGB16ToHSV(uint16_t R, uint16_t G, uint16_t B, int32_t& H, int32_t& S, int32_t& V);
void HSVToRGB16(int32_t H, int32_t S, int32_t V, uint16_t& R, uint16_t& G, uint16_t& B);

// The same for pixels of a row (blue, green, red, alpha); grey has hue 0, and every hue lies on the circle.
// Alpha stays. Kernels call these for a part of a row at a time, so that H, S and V stay in the cache.
void RGB16ToHSVRow(const uint16_t* pPixels, int32_t* H, int32_t* S, int32_t* V, int32_t nCount);
void HSVToRGB16Row(const int32_t* H, const int32_t* S, const int32_t* V, uint16_t* pPixels, int32_t nCount);

}  // namespace pixora
