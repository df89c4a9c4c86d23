// Doubles divide as integers would, hold products beyond 32 bits, and come in vectors.
inline void AddByMask(const StripOf<>& amount, const StripOf<>& samples, int32_t maximum, int32_t count,
                      StripOf<>& sum) {
    const double half = std::min((maximum + 1) >> 1, maximum - 1);
    for (int32_t i = 0; i < count; ++i) {
        sum[i] += static_cast<int32_t>((static_cast<double>(amount[i]) * samples[i] + half) / maximum);
    }
}

inline void AmountsOfSliders(const SliderPairs& sliders, const BandStrip& bands, StripOf<>& amount) {
    const int32_t count = bands.count;
    StripOf<> pairs;
    LookUp(sliders, bands.band, count, pairs);
    for (int32_t i = 0; i < count; ++i) {
        amount[i] =
            (static_cast<int16_t>(pairs[i]) * bands.weight[i] + (pairs[i] >> 16) * bands.nextWeight[i] + 50) /
            100;
    }
}

// The short way where a hue crosses red.
inline void HueShifts(const HueTable& table, const HsvStrip& hsv, StripOf<>& shift) {
    const int32_t count = hsv.count;
    LookUp(table, hsv.H, count, shift);
    for (int32_t i = 0; i < count; ++i) {
        const int32_t from = hsv.H[i], to = shift[i];
        const int32_t turns = ((from >= 33000) & (to <= 3000)) - ((from <= 3000) & (to >= 33000));
        shift[i] = to - from + turns * kHueCircle;
    }
}

// What all masks ask of the pixels of a strip: kFullWeight is one step along a curve of +100.
struct Sums {
    StripOf<> luminance{}, saturation{}, master{}, hue{};

    void Add(const Entry& entry, const StripOf<>& samples, const HsvStrip& hsv, const BandStrip& bands) {
        const int32_t count = hsv.count, maximum = entry.mask.nChannelBoundary;
        StripOf<> amount;
        if (entry.active.bLuminance) {
            AmountsOfSliders(entry.luminance, bands, amount);
            AddByMask(amount, samples, maximum, count, luminance);
        }
        if (entry.active.bSaturation) {
            AmountsOfSliders(entry.saturation, bands, amount);
            AddByMask(amount, samples, maximum, count, saturation);
        }
        if (entry.active.bMaster) {
            std::fill_n(amount, count, entry.master);
            AddByMask(amount, samples, maximum, count, master);
        }
        if (entry.active.bHue) {
            HueShifts(*entry.hueTable, hsv, amount);
            AddByMask(amount, samples, maximum, count, hue);
        }
    }
};

// At most one whole step for each pixel. One of size 0 changes nothing.
struct Step {
    // Takes it off the sums. False: nothing was left.
    bool Take(StripOf<>& __restrict sum, int32_t pixels) {
        int32_t any = 0;
        for (int32_t i = 0; i < pixels; ++i) {
            const int32_t step = std::min(std::max(sum[i], -kFullWeight), kFullWeight);
            any |= step;
            sum[i] -= step;
            size[i] = std::abs(step);
            side[i] = step >> 31 & LimitCurves::kSide;
        }
        count = pixels;
        return any != 0;
    }

    void Read(const LimitCurves::Curve& curve, const StripOf<>& level, StripOf<>& target) const {
        StripOf<> index;
        for (int32_t i = 0; i < count; ++i) index[i] = side[i] + level[i];
        LookUp(curve, index, count, target);
    }

    void Changes(const LimitCurves::Curve& curve, const StripOf<>& level,
                 StripOf<>& __restrict change) const {
        Read(curve, level, change);
        for (int32_t i = 0; i < count; ++i) change[i] = Weigh(change[i] - level[i], size[i]);
    }

    StripOf<> size, side;
    int32_t count;
};

// To a millionth, for a share from 2^-16 to 1 and an exponent from 1 to 2. Unlike std::pow it becomes SIMD.
inline float Power(float share, float exponent) {
    const int32_t octave = (std::bit_cast<int32_t>(share) - std::bit_cast<int32_t>(0.70710678f)) >> 23;
    const float rest = std::bit_cast<float>(std::bit_cast<int32_t>(share) - (octave << 23));
    const float t = (rest - 1) / (rest + 1), tt = t * t;
    const float log2 =
        octave + t * (2.88539008f + tt * (0.96179669f + tt * (0.57707802f + tt * 0.41219858f)));

    const float y = log2 * exponent;
    const auto whole = static_cast<int32_t>(y - 0.5f);
    const float x = (y - whole) * 0.69314718f;
    const float e =
        1 + x * (1 + x * (0.5f + x * (1 / 6.f + x * (1 / 24.f + x * (1 / 120.f + x * (1 / 720.f))))));
    return std::bit_cast<float>(std::bit_cast<int32_t>(e) + (whole << 23));
}

// A loss of saturation starts gently, the more so the darker the pixel is.
inline void SoftenLosses(const HsvStrip& hsv, StripOf<>& __restrict change) {
    const int32_t count = hsv.count;
    if (!HasNegative(change, count)) return;
    for (int32_t i = 0; i < count; ++i) {
        const float saturation = std::max(hsv.S[i], 1);
        const float exponent = 1.7f - hsv.V[i] * (0.7f / kHsvFull);
        const auto loss =
            static_cast<int32_t>(Power(std::max(-change[i], 1) / saturation, exponent) * saturation + 0.5f);
        change[i] = std::max(change[i], 0) - (loss & change[i] >> 31);
    }
}

inline void LuminanceStep(HsvStrip& hsv, const Step& step, const Mapping& mapping) {
    StripOf<> saturationChange, valueChange;
    step.Changes(mapping.limits.luminanceSaturation, hsv.S, saturationChange);
    step.Changes(mapping.limits.luminanceValue, hsv.V, valueChange);
    ChangeLuminance(hsv, saturationChange, valueChange, mapping.tables);
}

inline void SaturationStep(HsvStrip& hsv, const Step& step, const LimitCurves& limits) {
    StripOf<> dark, bright, saturationChange, valueChange;
    step.Read(limits.dark, hsv.S, dark);
    step.Read(limits.bright, hsv.S, bright);
    for (int32_t i = 0; i < step.count; ++i) {
        saturationChange[i] = Weigh(MixByValue(dark[i], bright[i], hsv.V[i]) - hsv.S[i], step.size[i]);
    }
    SoftenLosses(hsv, saturationChange);
    step.Changes(limits.value, hsv.V, valueChange);
    ChangeSaturation(hsv, saturationChange, valueChange);
}

inline void MasterStep(HsvStrip& hsv, const Step& step, const BandStrip& bands, const LimitCurves& limits) {
    StripOf<> dark, nextDark, bright, saturationChange, valueChange;
    for (int32_t i = 0; i < step.count; ++i) {
        dark[i] = limits.masterDark[bands.band[i]][step.side[i] + hsv.S[i]];
        nextDark[i] = limits.masterDark[NextBand(bands.band[i])][step.side[i] + hsv.S[i]];
    }
    step.Read(limits.masterBright, hsv.S, bright);
    for (int32_t i = 0; i < step.count; ++i) {
        const BandPair target = MixByValue({dark[i], nextDark[i]}, {bright[i], bright[i]}, hsv.V[i]);
        saturationChange[i] = Weigh(target.first - hsv.S[i], Weigh(bands.weight[i], step.size[i])) +
                              Weigh(target.next - hsv.S[i], Weigh(bands.nextWeight[i], step.size[i]));
    }
    SoftenLosses(hsv, saturationChange);
    step.Changes(limits.masterValue, hsv.V, valueChange);
    ChangeSaturation(hsv, saturationChange, valueChange);
}

// Pixels outside the masks go to HSV and back too, so that a mask's edge leaves no step.
inline void MapHslInMasks(const RowStrip& strip, const Mapping& mapping) {
    const int32_t count = strip.count;
    HsvStrip hsv(strip);
    std::optional<BandStrip> bands;
    std::optional<Sums> sums;
    bool bHue = false;
    for (const Entry& entry : mapping.entries) {
        StripOf<> samples;
        if (!entry.mask.ReadStrip(strip.x, strip.y, count, samples)) continue;
        if (!sums) {
            bands.emplace(hsv, mapping.tables);
            sums.emplace();
        }
        sums->Add(entry, samples, hsv, *bands);
        bHue |= entry.active.bHue;
    }
    if (sums) {
        Step step;
        while (step.Take(sums->luminance, count)) LuminanceStep(hsv, step, mapping);
        while (step.Take(sums->saturation, count)) SaturationStep(hsv, step, mapping.limits);
        while (step.Take(sums->master, count)) MasterStep(hsv, step, *bands, mapping.limits);
    }
    if (bHue) {
        for (int32_t i = 0; i < count; ++i) hsv.H[i] = WrapHue(hsv.H[i] + sums->hue[i]);
    }
    hsv.Store(strip.pixels);
}
