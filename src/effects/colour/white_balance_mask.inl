inline void AddBalances(const RowStrip& strip, const std::vector<MaskedBalance>& balances,
                        int32_t nBoundary) {
    const int32_t count = strip.count;
    const auto mayCover = [&](const MaskedBalance& balance) {
        return balance.mask.MayCover(strip.x, strip.y, count);
    };
    if (std::ranges::none_of(balances, mayCover)) return;

    const ColourStrip source(strip);
    const auto& [blue, green, red] = source.channels;
    ColourStrip sums = source;
    for (const MaskedBalance& balance : balances) {
        StripOf<> samples;
        if (!balance.mask.ReadStrip(strip.x, strip.y, count, samples)) continue;
        const MaskShare share = balance.share;
        for (int32_t c = 0; c < 3; ++c) {
            const double* const row = balance.RowOf(c);
            const double ofRed = row[0], ofGreen = row[1], ofBlue = row[2];
            for (int32_t i = 0; i < count; ++i) {
                const double value = ofRed * red[i] + ofGreen * green[i] + ofBlue * blue[i] + 0.5;
                const int32_t balanced = std::min(std::max(static_cast<int32_t>(value), 0), nBoundary);
                sums.channels[c][i] += share.Of(balanced - source.channels[c][i], samples[i]);
            }
        }
    }
    sums.Store(strip, nBoundary);
}

// The lighter a pixel is, the less it changes: white stays white.
inline void AddBalancesInSRGB(const RowStrip& strip, const std::vector<MaskedBalance>& balances,
                              const GammaTables& gamma) {
    const auto linearAt = [&](int32_t i) {
        const uint16_t* const pixel = strip.pixels + 4 * i;
        return std::array{gamma.Decode(pixel[2]), gamma.Decode(pixel[1]), gamma.Decode(pixel[0])};
    };
    StripOf<double[3]> changes;
    StripOf<bool> covered = {};
    for (const MaskedBalance& balance : balances) {
        StripOf<> samples;
        if (!balance.mask.ReadStrip(strip.x, strip.y, strip.count, samples)) continue;
        for (int32_t i = 0; i < strip.count; ++i) {
            if (samples[i] == 0) continue;
            if (!std::exchange(covered[i], true)) std::fill_n(changes[i], 3, 0.0);
            const auto rgb = linearAt(i);
            double balanced[3];
            CColorTemperatureBase::m_fnTransformVector(balance.dTransform, rgb.data(), balanced);
            for (int32_t c = 0; c < 3; ++c)
                changes[i][c] += samples[i] * (balanced[c] - rgb[c]) / balance.mask.nChannelBoundary;
        }
    }
    const double N = gamma.nBoundary;
    for (int32_t i = 0; i < strip.count; ++i) {
        if (!covered[i]) continue;
        const auto rgb = linearAt(i);
        double Y = 0;
        gamma.context.GetLuminance(rgb.data(), &Y);
        for (int32_t c = 0; c < 3; ++c)
            strip.pixels[4 * i + 2 - c] = gamma.Encode((Y * rgb[c] + (rgb[c] + changes[i][c]) * (N - Y)) / N);
    }
}
