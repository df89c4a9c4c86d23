inline void EncodeChannel(const RowStrip& strip, const Smoothing& how, int32_t channel,
                          const Plane<uint16_t>& encoded) {
    const uint16_t* const samples = strip.pixels + channel;
    const uint16_t* const encode = how.gamma.encode;
    uint16_t* const __restrict out = encoded.At(strip.x, strip.y);
#pragma GCC unroll 4
    for (int32_t i = 0, count = strip.count; i < count; ++i) out[i] = encode[samples[4 * i]];
}

// Replaces the large blur by the inverted difference of the two, and flags where that is an edge.
HRESULT FindBand(const RegionPart& part, Plane<const uint16_t> fine, Plane<uint16_t> coarse,
                 const Plane<uint8_t>& flags) {
    const int32_t left = part.source.left, count = part.source.Width();
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const uint16_t* const __restrict small = fine.At(left, y);
        uint16_t* const __restrict band = coarse.At(left, y);
        uint8_t* const __restrict flag = flags.At(left, y);
        for (int32_t i = 0; i < count; ++i) {
            const int32_t inverted = 65535 - std::min(std::max(small[i] - band[i] + kMiddle, 0), 65535);
            band[i] = static_cast<uint16_t>(inverted);
            flag[i] = std::abs(2 * inverted - 65535) <= kWeakBand ? 0 : kKeptOfEdge;
        }
    }
    return S_OK;
}

// The vivid-light blend: a light below the middle burns the sample, one above dodges it.
inline int32_t VividLight(int32_t sample, int32_t light) {
    const bool bBurns = light <= kMiddle;
    const int32_t way = bBurns ? 65535 - sample : sample, room = bBurns ? light : 65535 - light;
    const double quotient = (room == 0 ? 65535 : way) * 65535.0 / std::max(2 * room, 1);
    const auto moved = static_cast<int32_t>(std::min(quotient, 65535.0));
    return bBurns ? 65535 - moved : moved;
}

inline void CancelBand(const RowStrip& strip, const Smoothing& how, int32_t channel, const MaskView& mask,
                       const Plane<const uint16_t>& bands, const Plane<const uint8_t>& edges) {
    const int32_t count = strip.count;
    StripOf<> covered, level, decoded;
    if (!mask.ReadStrip(strip.x, strip.y, count, covered)) return;
    uint16_t* const samples = strip.pixels + channel;
#pragma GCC unroll 4
    for (int32_t i = 0; i < count; ++i) level[i] = how.gamma.encode[samples[4 * i]];

    const uint16_t* const band = bands.At(strip.x, strip.y);
    const uint8_t* const kept = edges.At(strip.x, strip.y);
    const int32_t strength = how.nAdjAmount, half = (mask.nChannelBoundary + 1) / 2;
    const int32_t shift = mask.ePixelFormat == PF_GRAY8 ? 8 : 12;
    for (int32_t i = 0; i < count; ++i) {
        const int32_t percent = std::min((covered[i] * strength + half) >> shift, 100);
        const int32_t smooth = VividLight(level[i], kMiddle + percent * (band[i] - kMiddle) / 100);
        level[i] = static_cast<uint32_t>(level[i] * kept[i] + smooth * (255 - kept[i]) + 128) / 255;
    }
    LookUp(how.gamma.decode, level, count, decoded);

    // By words, which become vectors.
    const int32_t nBoundary = how.nBoundary, bit = channel == ColourStrip::kGreen ? 16 : 0;
    PixelWords* const __restrict words = strip.Words();
    const uint32_t inFirst = channel == ColourStrip::kRed ? 0 : ~0u;
    for (int32_t i = 0; i < count; ++i) {
        const uint32_t bits = covered[i] != 0 ? 65535u << bit : 0u;
        const uint32_t value = static_cast<uint32_t>(std::min(decoded[i], nBoundary)) << bit;
        words[i].blueGreen ^= (words[i].blueGreen ^ value) & bits & inFirst;
        words[i].redAlpha ^= (words[i].redAlpha ^ value) & bits & ~inFirst;
    }
}
