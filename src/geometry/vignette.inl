#include "geometry/vignette_strip.inl"

// Calls change(pixels, count, mask) for the strips of a part that the mask touches.
template <class Change>
HRESULT ChangeMaskedStrips(const RegionPart& part, Plane<const uint8_t> mask, Plane<uint16_t> pixels,
                           Change change) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += PixelStrip::kSize) {
            const int32_t count = std::min(PixelStrip::kSize, part.source.right - x);
            const MaskBytes strip(mask.At(x, y), count);
            if (!strip.IsEmpty()) change(pixels.At(x, y), count, strip);
        }
    }
    return S_OK;
}

HRESULT BlendToEdgeColour(const RegionPart& part, Plane<const uint8_t> mask, Plane<uint16_t> picture,
                          const BlendParam& param) {
    const float target = param.fTarget;
    return ChangeMaskedStrips(part, mask, picture,
                              [&](uint16_t* pixels, int32_t count, const MaskBytes& strip) {
                                  float weight[PixelStrip::kSize];
                                  for (int32_t i = 0; i < PixelStrip::kSize; ++i)
                                      weight[i] = param.weights[strip.bytes[i]];
                                  PixelWords* const __restrict words = AsWords(pixels);
                                  for (int32_t i = 0; i < count; ++i) {
                                      const float kept = 1 - weight[i], added = weight[i] * target + 0.5f;
                                      const auto blended = [&](int32_t sample) {
                                          return LimitedSample(sample * kept + added, 65535);
                                      };
                                      words[i].SetColour(blended(words[i].Blue()), blended(words[i].Green()),
                                                         blended(words[i].Red()));
                                  }
                              });
}

HRESULT ChangeEdgeTones(const RegionPart& part, Plane<const uint8_t> mask, Plane<uint16_t> picture,
                        const ToneParam& param) {
    return ChangeMaskedStrips(
        part, mask, picture, [&](uint16_t* pixels, int32_t count, const MaskBytes& strip) {
            MoveTones(pixels, count, strip, param.weights, param.moves, param.nBoundary);
        });
}
