// How much each pixel looks like skin, and the bins of its colour.
inline void JudgeColours(const RowStrip& strip, const SkinColours& skin, const MaskPlane& likeness,
                         const Plane<uint8_t>& bins) {
    const int32_t count = strip.count;
    StripOf<uint16_t> L;
    StripOf<> a, b, index;
    g_LABColorContext.RGBToLABRow(strip.pixels, L, a, b, count);

    uint8_t* const __restrict bin = bins.At(strip.x, strip.y);
    const auto binOf = [](float percent) {
        return static_cast<uint8_t>(LimitedSample(100 + percent + 0.5f, 200));
    };
    for (int32_t i = 0; i < count; ++i) {
        bin[3 * i] = static_cast<uint8_t>(LightnessPercent(L[i]) / 10);
        bin[3 * i + 1] = binOf(kPercentOfA.Of(a[i]));
        bin[3 * i + 2] = binOf(kPercentOfB.Of(b[i]));
    }

    uint8_t* const __restrict samples = likeness.At(strip.x, strip.y);
    if (!skin.bAny) return void(std::fill_n(samples, count, 0));
    const LabColour dropper = skin.dropper;
    const double reach = skin.dReach, A = skin.A, B = skin.B, C = skin.C;
    for (int32_t i = 0; i < count; ++i)
        index[i] = static_cast<int32_t>(std::min(std::abs(L[i] - dropper.L) / reach * 99, 99.0));
    StripOf<double> falloff;
    LookUp(skin.fpLightArray, index, count, falloff);
    for (int32_t i = 0; i < count; ++i) {
        // Lighter skin is paler, darker skin stronger in colour.
        const int32_t lighter = L[i] - dropper.L;
        const double chroma = lighter > 0 ? falloff[i] : 2 - falloff[i];
        const double da = (a[i] - dropper.a * chroma) * (1 / 190350.0),
                     db = (b[i] - dropper.b * chroma) * (1 / 225972.0);
        const double inside = 1 - ((A * da + B * db) * da + (B * da + C * db) * db);
        const auto sample = static_cast<int32_t>(std::sqrt(std::min(std::max(inside, 0.0), 1.0)) * 255);
        const bool bPossible = (std::abs(lighter) <= reach) & (a[i] >= kLeastA) & (b[i] >= kLeastB);
        samples[i] = static_cast<uint8_t>(bPossible ? sample : 0);
    }
}

HRESULT SumBands(const RegionPart& part, Plane<const uint8_t> mask, Plane<const uint8_t> bins,
                 BandSums* const& sumsOfParts) {
    BandSums sums{};
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const uint8_t* const samples = mask.Row(y);
        for (int32_t x = 0; (x = EndOfValue(samples, x, mask.width, 0)) < mask.width;) {
            for (const int32_t end = FindValue(samples, x, mask.width, 0); x < end; ++x) {
                const uint8_t* const bin = bins.At(x, y);
                sums[bin[0]].Add({1, bin[1], bin[2]});
            }
        }
    }
    sumsOfParts[part.index] = sums;
    return S_OK;
}
