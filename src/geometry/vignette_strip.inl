#include "strategies/mapping_strip.inl"

// The mask under a strip of pixels, with zeros behind it.
struct MaskBytes {
    uint8_t bytes[PixelStrip::kSize];

    MaskBytes(const uint8_t* mask, int32_t count) {
        if (count == PixelStrip::kSize) {
            std::memcpy(bytes, mask, PixelStrip::kSize);
        } else {
            std::fill(std::copy_n(mask, count, bytes), std::end(bytes), 0);
        }
    }
    bool IsEmpty() const {
        uint8_t any = 0;
        for (const uint8_t byte : bytes) any |= byte;
        return any == 0;
    }
};

// Moves each sample by its weight of the way that the tone curve says, and keeps the hue.
inline void MoveTones(PixelStrip& strip, int32_t count, const MaskBytes& mask, const VignetteWeights& weights,
                      const float* moves, int32_t nBoundary) {
    constexpr int32_t kSize = PixelStrip::kSize;
    const auto highest = static_cast<float>(nBoundary);
    float weight[kSize], b[kSize], g[kSize], r[kSize];
    for (int32_t i = 0; i < count; ++i) {
        weight[i] = weights[mask.bytes[i]];
        b[i] = moves[strip.b[i]];
        g[i] = moves[strip.g[i]];
        r[i] = moves[strip.r[i]];
    }
    for (int32_t i = 0; i < count; ++i) {
        const auto moved = [&](int32_t sample, float move) {
            return LimitedSample(static_cast<float>(sample) + (move * weight[i] + 0.5f), highest);
        };
        const Bgr pixel = strip.Get(i);
        const SortedPixel sorted(pixel, {moved(pixel.b, b[i]), moved(pixel.g, g[i]), moved(pixel.r, r[i])});
        strip.Set(i, sorted.MappedWithinTable(sorted.HueKeepingMid()));
    }
}
