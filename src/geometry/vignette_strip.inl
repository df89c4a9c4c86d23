#include "strategies/mapping_strip.inl"

#include "strategies/hue_keeping.inl"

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
inline void MoveTones(uint16_t* pixels, int32_t count, const MaskBytes& mask, const VignetteWeights& weights,
                      const float* moves, int32_t nBoundary) {
    const auto highest = static_cast<float>(nBoundary);
    float weight[PixelStrip::kSize], move[PixelStrip::kSize];
    for (int32_t i = 0; i < count; ++i) weight[i] = weights[mask.bytes[i]];
    PixelStrip moved;
    LoadStrip(pixels, 4, count, moved);
    for (auto* const samples : {&moved.b, &moved.g, &moved.r}) {
        LookUp(moves, *samples, count, move);
        for (int32_t i = 0; i < count; ++i) {
            const auto sample = static_cast<float>((*samples)[i]);
            (*samples)[i] = LimitedSample(sample + (move[i] * weight[i] + 0.5f), highest);
        }
    }
    KeepHues(moved.b, moved.g, moved.r, count, pixels);
}
