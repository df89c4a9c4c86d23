inline void LuminanceStep(HsvStrip& hsv, const BandStrip& bands, const BandCurves& curves,
                          const HueBandTables& tables) {
    StripOf<> saturationChange, valueChange;
    bands.Changes(curves.Words(HSL_SATURATION_CURVE), hsv.S, saturationChange);
    bands.Changes(curves.Words(HSL_VALUE_CURVE), hsv.V, valueChange);
    ChangeLuminance(hsv, saturationChange, valueChange, tables);
}

// A loss of saturation starts gently, the more so the darker the pixel is.
inline void SoftenLosses(const HsvStrip& hsv, StripOf<>& change, const HueBandTables& tables) {
    const int32_t count = hsv.count;
    StripOf<> index;
    for (int32_t i = 0; i < count; ++i) {
        const double loss = std::min(std::max(-change[i], 0), hsv.S[i]);
        const auto column = static_cast<int32_t>(loss * 4096 / std::max(hsv.S[i], 1));
        index[i] = 16u * hsv.V[i] / kHsvFull * HueBandTables::kPowColumns + column;
    }
    StripOf<float> share;
    LookUp(tables.m_fSaturationPowTable, index, count, share);
    for (int32_t i = 0; i < count; ++i) {
        change[i] = std::max(change[i], 0) - static_cast<int32_t>(hsv.S[i] * share[i] + 0.5f);
    }
}

inline void SaturationStep(HsvStrip& hsv, const BandStrip& bands, const BandCurves& curves,
                           const HueBandTables& tables) {
    const int32_t count = hsv.count;
    StripOf<uint32_t> dark, bright;
    bands.Read(curves.Words(HSL_SATURATION_CURVE), hsv.S, dark);
    bands.Read(curves.Words(HSL_BRIGHT_SATURATION_CURVE), hsv.S, bright);
    StripOf<> saturationChange, valueChange;
    for (int32_t i = 0; i < count; ++i) {
        const BandPair target = MixByValue(BandPair(dark[i]), BandPair(bright[i]), hsv.V[i]);
        saturationChange[i] = bands.Change(i, hsv.S[i], target);
    }
    if (HasNegative(saturationChange, count)) SoftenLosses(hsv, saturationChange, tables);
    bands.Changes(curves.Words(HSL_VALUE_CURVE), hsv.V, valueChange);
    ChangeSaturation(hsv, saturationChange, valueChange);
}

// All steps take the bands of the hue as it came. None of them changes a grey.
inline void MapHsl(const RowStrip& strip, const CHSVData& data, const HueBandTables& tables) {
    HsvStrip hsv(strip);
    if (data.bLuminance || data.bSaturation || data.bMaster) {
        const BandStrip bands(hsv, tables);
        if (data.bLuminance) LuminanceStep(hsv, bands, data.luminance, tables);
        if (data.bSaturation) SaturationStep(hsv, bands, data.saturation, tables);
        if (data.bMaster) SaturationStep(hsv, bands, data.master, tables);
    }
    if (data.bHue) LookUp(data.hueTable, hsv.H, hsv.count, hsv.H);
    hsv.Store(strip.pixels);
}
