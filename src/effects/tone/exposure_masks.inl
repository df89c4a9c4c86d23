// Sends the levels of each channel of a strip through the response to their pixel's amount.
inline void Respond(const ExposureTables& tables, const StripOf<double>& amounts, int32_t count,
                    std::span<StripOf<>> channels) {
    StripOf<> limited, bends;
    int32_t lowest = 0, highest = -1;
    for (int32_t i = 0; i < count; ++i) {
        limited[i] = ExposureTables::Limited(amounts[i]);
        bends[i] = ExposureTables::Bend(limited[i]);
        lowest = std::min(lowest, limited[i]);
        highest = std::max(highest, limited[i]);
    }
    StripOf<float> gains, toes = {};
    LookUp(tables.Gains(), limited, count, gains);
    for (StripOf<>& samples : channels) {
        StripOf<> levels, shoulders;
        int32_t brightest = 0;
        for (int32_t i = 0; i < count; ++i) {
            levels[i] = ExposureTables::Level(samples[i], gains[i]);
            shoulders[i] = std::min(levels[i], 65535);
            brightest = std::max(brightest, levels[i]);
        }
        // Most strips need only one of the two.
        if (highest >= 0) LookUp(tables.Shoulder(), shoulders, count, shoulders);
        if (lowest < 0 || brightest >= 65535) LookUp(tables.Toe(), samples, count, toes);
        for (int32_t i = 0; i < count; ++i) {
            samples[i] = ExposureTables::Bent(levels[i], limited[i] >= 0, bends[i], shoulders[i], toes[i]);
        }
    }
}

inline void Respond(const AmountTables& tables, const StripOf<double>& amounts, int32_t count,
                    std::span<StripOf<>> channels) {
    StripOf<> first;
    StripOf<double> upperShares;
    for (int32_t i = 0; i < count; ++i) {
        const AmountTables::Stretch stretch = tables.StretchOf(amounts[i]);
        first[i] = stretch.nFirst;
        upperShares[i] = stretch.dUpper;
    }
    for (StripOf<>& samples : channels) {
        StripOf<uint32_t> pairs;
        for (int32_t i = 0; i < count; ++i) samples[i] += first[i];
        LookUp(tables.Pairs(), samples, count, pairs);
        for (int32_t i = 0; i < count; ++i) samples[i] = AmountTables::Blend(pairs[i], upperShares[i]);
    }
}

// Hues are kept by the samples as they are, also beyond white. Few strips reach there, and only those need
// the slower loop.
inline void StoreExposed(const int32_t* __restrict blue, const int32_t* __restrict green,
                         const int32_t* __restrict red, const RowStrip& strip) {
    int32_t highest = 0;
    for (int32_t i = 0; i < strip.count; ++i)
        highest = std::max(highest, std::max(std::max(blue[i], green[i]), red[i]));
    if (highest <= 65535) return KeepHues(blue, green, red, strip.count, strip.pixels);
    PixelWords* const __restrict words = strip.Words();
    for (int32_t i = 0, count = strip.count; i < count; ++i) {
        const Bgr pixel{words[i].Blue(), words[i].Green(), words[i].Red()};
        const Bgr result = KeepHue(pixel, {blue[i], green[i], red[i]});
        words[i].SetColour(result.b, result.g, result.r);
    }
}

// Each pixel by the sum of what the masks give it. Where they give nothing, `even` serves.
template <class Unit>
void ExposeThroughMasks(const RowStrip& strip, const MaskedExposure<Unit>& exposure,
                        const ExposureTable& even) {
    const int32_t count = strip.count;
    StripOf<double> amounts;
    bool bCovered = false;
    for (const auto& [mask, amount] : exposure.layers) {
        StripOf<> samples;
        if (!mask.ReadStrip(strip.x, strip.y, count, samples)) continue;
        if (!std::exchange(bCovered, true)) std::fill_n(amounts, count, exposure.everywhere);
        for (int32_t i = 0; i < count; ++i)
            amounts[i] += Unit::Share(amount, samples[i], mask.nChannelBoundary);
    }
    if (!bCovered) {
        if (exposure.everywhere == 0) return;
        const Plane<uint16_t> row{strip.pixels, count, 1, 0, 4};
        ExposeEvenly({row.Rect(), row.Rect()}, row, row, even);
        return;
    }

    ColourStrip exposed(strip);
    Respond(exposure.tables, amounts, count, exposed.channels);
    const auto& [blue, green, red] = exposed.channels;
    StoreExposed(blue, green, red, strip);
}
