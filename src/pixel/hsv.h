// Integer HSV: hue in hundredths of a degree (0..35999, red at 0, green at 12000, blue at 24000), saturation
// and value 0..32640.
#pragma once

#include <cstdint>

namespace pixora {

// Single colours. The hue of grey is -1 from RGB8ToHSV and left as it was by RGB16ToHSV; the way back ignores
// it.
void RGB8ToHSV(uint8_t R, uint8_t G, uint8_t B, int32_t& H, int32_t& S, int32_t& V);
void HSVToRGB8(int32_t H, int32_t S, int32_t V, uint8_t& R, uint8_t& G, uint8_t& B);
void RGB16ToHSV(uint16_t R, uint16_t G, uint16_t B, int32_t& H, int32_t& S, int32_t& V);
void HSVToRGB16(int32_t H, int32_t S, int32_t V, uint16_t& R, uint16_t& G, uint16_t& B);

// The same for pixels of a row (blue, green, red, alpha); grey has hue 0. Alpha stays. Kernels call these for
// a part of a row at a time, so that H, S and V stay in the cache.
void RGB16ToHSVRow(const uint16_t* pPixels, int32_t* H, int32_t* S, int32_t* V, int32_t nCount);
void HSVToRGB16Row(const int32_t* H, const int32_t* S, const int32_t* V, uint16_t* pPixels, int32_t nCount);

// Four pixels; nothing happens without them.
inline void RGB16ToHSV_SSE4(const uint16_t* pPixels, int32_t* H, int32_t* S, int32_t* V) {
    if (pPixels) RGB16ToHSVRow(pPixels, H, S, V, 4);
}
inline void HSVToRGB16_SSE4(const int32_t* H, const int32_t* S, const int32_t* V, uint16_t* pPixels) {
    if (pPixels) HSVToRGB16Row(H, S, V, pPixels, 4);
}
constexpr auto RGB16ToHSV_SSE4_B = RGB16ToHSV_SSE4;
constexpr auto HSVToRGB16_SSE4_B = HSVToRGB16_SSE4;

}  // namespace pixora
