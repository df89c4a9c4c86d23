// Sets the weight of all pixels that do not match to 0. False: none is left.
inline bool KeepMatches(const HsvStrip& hsv, const ReplaceInfo info, StripOf<>& __restrict weight) {
    int32_t any = 0;
    for (int32_t i = 0; i < hsv.count; ++i) {
        const int32_t turn = std::abs(hsv.H[i] - info.source.H);
        const bool bHueNear = std::min(turn, kHueCircle - turn) <= info.nHueThreshold;
        const bool bValueNear = std::abs(hsv.V[i] - info.source.V) <= info.nValueThreshold;
        const bool bSaturationNear = std::abs(hsv.S[i] - info.source.S) <= info.nSaturationThreshold;
        // Grey has no hue to compare.
        const bool bColoured = std::min(hsv.S[i], info.source.S) != 0;
        weight[i] &= -(bSaturationNear & ((bColoured & bHueNear) | (!bColoured & bValueNear)));
        any |= weight[i];
    }
    return any != 0;
}

// The brightness jumps where the rules meet, and a bright target lifts black. Stored edits rely on both.
inline void ReplaceColours(const ReplaceInfo& info, HsvStrip& hsv) {
    const auto mapValues = [&hsv](auto map) {
        for (int32_t i = 0; i < hsv.count; ++i) hsv.V[i] = LimitHsv(map(hsv.V[i]));
    };
    const int32_t target = info.target.V;
    if (info.source.S == 0 && info.target.S == 0) {
        return mapValues([lift = target - info.source.V](int32_t v) { return v + lift; });
    }
    std::fill_n(hsv.H, hsv.count, info.target.H);
    std::fill_n(hsv.S, hsv.count, info.target.S);
    if (target < 8160) {
        const float root = std::sqrt(target * 4.0f / kHsvFull);
        mapValues([root](int32_t v) { return static_cast<int32_t>(v * 0.125f * root); });
    } else if (target < 16320) {
        mapValues([](int32_t v) { return std::max(v >> 1, v - 4080); });
    } else if (target <= 24480) {
        const int32_t lift = target == 16320 ? -4080 : 4080;
        mapValues([lift](int32_t v) { return v > 24480 ? (v >> 2) + 24480 : v + lift; });
    } else {
        mapValues([](int32_t v) { return v > 24480 ? (v >> 3) + 28560 : v + 4080; });
    }
}

// Where the weight is above 0, a pixel of the strip becomes the blend of its original and the replacement.
template <class Blend>
inline void ReplaceMatches(const RowStrip& strip, const PixelWords* original, const HsvStrip& found,
                           const ReplaceInfo& info, const StripOf<>& weight, Blend blend) {
    const int32_t count = strip.count;
    StripOf<PixelWords> replaced{};
    HsvStrip hsv = found;
    ReplaceColours(info, hsv);
    hsv.Store(reinterpret_cast<uint16_t*>(replaced));
    for (int32_t i = 0; i < count; ++i) {
        replaced[i].SetColour(blend(original[i].Blue(), replaced[i].Blue(), weight[i]),
                              blend(original[i].Green(), replaced[i].Green(), weight[i]),
                              blend(original[i].Red(), replaced[i].Red(), weight[i]));
    }
    TakeColours(strip, replaced, weight);
}

inline void Replace(const RowStrip& strip, const ReplaceInfo& info) {
    const HsvStrip hsv(strip);
    StripOf<> weight;
    std::fill_n(weight, strip.count, 1);
    if (!KeepMatches(hsv, info, weight)) return;
    ReplaceMatches(strip, strip.Words(), hsv, info, weight, [](int32_t, int32_t to, int32_t) { return to; });
}

// All entries look at the pixels as they came, so the last that matches decides.
inline void ReplaceInMasks(const RowStrip& strip, std::span<const MaskView> masks,
                           std::span<const ReplaceInfo> infos) {
    std::optional<HsvStrip> hsv;
    StripOf<PixelWords> original;
    for (size_t i = 0; i < masks.size(); ++i) {
        StripOf<> weight;
        if (!masks[i].ReadStrip(strip.x, strip.y, strip.count, weight)) continue;
        if (!hsv) {
            hsv.emplace(strip);
            std::copy_n(strip.Words(), strip.count, original);
        }
        if (!KeepMatches(*hsv, infos[i], weight)) continue;
        const double maximum = masks[i].nChannelBoundary;
        ReplaceMatches(strip, original, *hsv, infos[i], weight,
                       [maximum](double from, double to, double share) {
                           return static_cast<int32_t>((to * share + from * (maximum - share)) / maximum);
                       });
    }
}
