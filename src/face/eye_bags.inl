// Skin that is brighter than the cheek is blended only as far as it stands out.
HRESULT BlendTowardsSkin(const RegionPart& part, Plane<const uint8_t> mask, Plane<uint16_t> picture,
                         const SkinBlend& blend) {
    const float red = blend.color.nRed, green = blend.color.nGreen, blue = blend.color.nBlue;
    const float intensity = blend.color.nIntensity, strength = blend.fStrength;
    const MVRECT rect = part.destination;
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        const uint8_t* __restrict const cover = mask.Row(y);
        PixelWords* __restrict const pixels = AsWords(picture.Row(y));
        for (int32_t x = rect.left; x < rect.right; ++x) {
            PixelWords pixel = pixels[x];
            const float mean = (pixel.Blue() + pixel.Green() + pixel.Red()) / 3.0f;
            const float brighter = 3 * strength * (mean - intensity) / (mean + 1e-6f);
            const float share = std::min(cover[x] / 255.0f * (intensity >= mean ? strength : brighter), 1.0f);
            const auto mix = [&](float own, float skin) {
                return LimitedSample(own * (1 - share) + skin * share + 0.5f, 65535);
            };
            pixel.SetColour(mix(pixel.Blue(), blue), mix(pixel.Green(), green), mix(pixel.Red(), red));
            pixels[x] = pixel;
        }
    }
    return S_OK;
}
