#pragma once

#include <algorithm>
#include <cstdint>

namespace pixora {

// A pixel of four 16-bit samples as two words. Loops over words make good vector code; loops over samples
// that stand four apart do not.
struct [[gnu::packed, gnu::aligned(2), gnu::may_alias]] PixelWords {
    uint32_t blueGreen, redAlpha;

    int32_t Blue() const { return blueGreen & 65535; }
    int32_t Green() const { return blueGreen >> 16; }
    int32_t Red() const { return redAlpha & 65535; }
    int32_t Alpha() const { return redAlpha >> 16; }
    int32_t Highest() const { return std::max(Red(), std::max(Green(), Blue())); }
    int32_t Lowest() const { return std::min(Red(), std::min(Green(), Blue())); }

    // Values from 0 to 65535; alpha stays.
    void SetColour(int32_t blue, int32_t green, int32_t red) {
        blueGreen = blue | green << 16;
        redAlpha = red | (redAlpha & 0xffff0000);
    }
};

// A calculated value as a sample from 0 to fHighest, rounded down; not-a-number gives 0. Vectorises.
[[gnu::always_inline]] inline int32_t LimitedSample(float value, float fHighest) {
    value = value > 0.0f ? value : 0.0f;
    return static_cast<int32_t>(value < fHighest ? value : fHighest);
}

inline const PixelWords* AsWords(const uint16_t* pixels) {
    return reinterpret_cast<const PixelWords*>(pixels);
}
inline PixelWords* AsWords(uint16_t* pixels) {
    return reinterpret_cast<PixelWords*>(pixels);
}

}  // namespace pixora
