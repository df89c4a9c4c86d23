// Copies colours, each with its weight in place of alpha. Pixels on the rim of a mask are partly subject, so
// they weigh little.
HRESULT CopyWithWeights(const RegionPart& part, Plane<const uint16_t> picture, Plane<uint16_t> weighed,
                        const MaskView* const& pMask) {
    constexpr int32_t kStrip = 256;
    const float perLevel = pMask ? 1.0f / pMask->nChannelBoundary : 1;
    int32_t samples[kStrip];
    std::fill_n(samples, kStrip, 1);
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kStrip) {
            const int32_t count = std::min(kStrip, part.source.right - x);
            PixelWords* const __restrict to = AsWords(weighed.At(x, y));
            if (pMask && !pMask->ReadStrip(x, y, count, samples)) {
                std::fill_n(to, count, PixelWords{});
                continue;
            }
            const PixelWords* const from = AsWords(picture.At(x, y));
            for (int32_t i = 0; i < count; ++i) {
                const float share = samples[i] * perLevel;
                const float weight = 0.03f + 0.97f * (share * share) * (share * share);
                const auto level = static_cast<int32_t>(weight * 65535 + 0.5f);
                to[i] = {from[i].blueGreen,
                         static_cast<uint32_t>(from[i].Red() | (samples[i] > 0 ? level : 0) << 16)};
            }
        }
    }
    return S_OK;
}

// Pixels for which a blur tells no colour stay sharp.
HRESULT BlendSteps(const RegionPart& part, Plane<const uint16_t>, Plane<uint16_t> picture,
                   const BlurSteps& how) {
    constexpr int32_t kStrip = 256;
    const std::span<const BlurStep> steps = how.steps;
    int32_t samples[kStrip];
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        for (int32_t x = part.destination.left; x < part.destination.right; x += kStrip) {
            const int32_t count = std::min(kStrip, part.destination.right - x);
            if (!how.mask.ReadStrip(x, y, count, samples)) continue;
            int32_t lowest = samples[0], highest = samples[0];
            for (int32_t i = 1; i < count; ++i) {
                lowest = std::min(lowest, samples[i]);
                highest = std::max(highest, samples[i]);
            }
            PixelWords* const __restrict pixels = AsWords(picture.At(x, y));
            for (size_t step = 0; step < steps.size() && highest > steps[step].nBegin; ++step) {
                const bool bHidden = step + 1 < steps.size() && lowest >= steps[step + 1].nEnd;
                if (bHidden) continue;
                const int32_t nBegin = steps[step].nBegin, nEnd = steps[step].nEnd;
                const PixelWords* const to = AsWords(steps[step].blur.At(x, y));
                const float perLevel = 1.0f / (nEnd - nBegin);
                for (int32_t i = 0; i < count; ++i) {
                    const int32_t sample = samples[i] < nEnd ? samples[i] : nEnd;
                    const int32_t risen = sample > nBegin ? sample - nBegin : 0;
                    const int32_t tells = std::min(to[i].Alpha(), 1);
                    const float share = risen * tells * perLevel;
                    const auto blend = [&](int32_t a, int32_t b) {
                        return static_cast<int32_t>(a + (b - a) * share + 0.5f);
                    };
                    pixels[i].SetColour(blend(pixels[i].Blue(), to[i].Blue()),
                                        blend(pixels[i].Green(), to[i].Green()),
                                        blend(pixels[i].Red(), to[i].Red()));
                }
            }
        }
    }
    return S_OK;
}
