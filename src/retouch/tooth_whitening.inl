// Takes the shift from pixels below the threshold, and fades it in above that and out towards white. In
// doubles, since without a ramp the threshold is a step.
inline void GateByLuminance(const ColourStrip& colours, const Whitening& how, int32_t count,
                            StripOf<>& __restrict shifts) {
    const auto& [blue, green, red] = colours.channels;
    const double threshold = how.dThreshold, ramp = how.dRamp;
    const double divisor = ramp > 0 ? ramp : 1;
    for (int32_t i = 0; i < count; ++i) {
        const double Y = std::min(0.3 * red[i] + 0.59 * green[i] + 0.11 * blue[i], 65535.0);
        const double way = (Y > threshold) & (Y < threshold + ramp) ? Y - threshold : 65535 - Y;
        const double shift = shifts[i], faded = shift * way / divisor;
        const double gated = way < ramp ? faded : shift;
        shifts[i] = static_cast<int32_t>((Y < threshold ? 0.0 : gated) + 0.5);
    }
}

inline void WhitenTeeth(const RowStrip& strip, const Whitening& how) {
    SaturateThroughMasks(strip, how.saturation);
    StripOf<> shifts;
    if (!how.brightness.Sum(strip, shifts)) return;
    ColourStrip colours(strip);
    if (how.bBrightens) GateByLuminance(colours, how, strip.count, shifts);
    ShiftLevels(how.curves, shifts, strip.count, colours.channels);
    const auto& [blue, green, red] = colours.channels;
    KeepHues<true>(blue, green, red, strip.count, strip.pixels);
}
