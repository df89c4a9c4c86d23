#include "geometry/vignette_run.inl"

// Calls change(pixels, count, mask) for the runs of a part that the mask touches.
template <class Change>
HRESULT ChangeMaskedRuns(const RegionPart& part, Plane<const uint8_t> mask, Plane<uint16_t> pixels,
                         Change change) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += PixelRun::kSize) {
            const int32_t count = std::min(PixelRun::kSize, part.source.right - x);
            const MaskBytes run(mask.At(x, y), count);
            if (!run.IsEmpty()) change(pixels.At(x, y), count, run);
        }
    }
    return S_OK;
}

HRESULT BlendToEdgeColour(const RegionPart& part, Plane<const uint8_t> mask, Plane<uint16_t> picture,
                          const BlendParam& param) {
    const float target = param.fTarget;
    return ChangeMaskedRuns(part, mask, picture, [&](uint16_t* pixels, int32_t count, const MaskBytes& run) {
        float weight[PixelRun::kSize];
        for (int32_t i = 0; i < PixelRun::kSize; ++i) weight[i] = param.weights[run.bytes[i]];
        PixelWords* const __restrict words = AsWords(pixels);
        for (int32_t i = 0; i < count; ++i) {
            const float kept = 1 - weight[i], added = weight[i] * target + 0.5f;
            const auto blended = [&](int32_t sample) { return LimitedSample(sample * kept + added, 65535); };
            words[i].SetColour(blended(words[i].Blue()), blended(words[i].Green()), blended(words[i].Red()));
        }
    });
}

HRESULT ChangeEdgeTones(const RegionPart& part, Plane<const uint8_t> mask, Plane<uint16_t> picture,
                        const ToneParam& param) {
    PixelRun colours;
    return ChangeMaskedRuns(part, mask, picture, [&](uint16_t* pixels, int32_t count, const MaskBytes& run) {
        LoadRun(pixels, 4, count, colours);
        MoveTones(colours, count, run, param.weights, param.moves, param.nBoundary);
        StoreRun(colours, count, 4, pixels);
    });
}
