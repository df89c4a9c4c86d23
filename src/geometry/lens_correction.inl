// The positions of a strip of pixels, on their way through the stages.
struct alignas(32) LensStrip {
    float x[ShiftedStrip::kSize], y[ShiftedStrip::kSize];
    int32_t count;

    LensPoint<float> Get(int32_t i) const { return {x[i], y[i]}; }
    void Set(int32_t i, LensPoint<float> p) {
        x[i] = p.x;
        y[i] = p.y;
    }
};

// Both entries come with one load, which halves the part that cannot be done in lanes.
inline void LookUp(const RadialTable& table, const LensStrip& strip, float* __restrict values) {
    const int32_t count = strip.count;
    int32_t places[ShiftedStrip::kSize];
    float shares[ShiftedStrip::kSize], pairs[ShiftedStrip::kSize][2];
    for (int32_t i = 0; i < count; ++i) places[i] = table.Place(strip.Get(i).Radius(), shares[i]);
    for (int32_t i = 0; i < count; ++i) std::memcpy(pairs[i], &table.entries[places[i]], sizeof pairs[i]);
    for (int32_t i = 0; i < count; ++i) values[i] = RadialTable::Between(pairs[i], shares[i]);
}

// `from` and `to` may be the same.
template <class Stage>
void MoveBy(const Stage& stage, const LensStrip& from, LensStrip& to) {
    const int32_t count = to.count = from.count;
#pragma GCC ivdep
    for (int32_t i = 0; i < count; ++i) to.Set(i, stage(from.Get(i)));
}

inline void MoveBy(const ProfileStage& stage, const LensStrip& from, LensStrip& to) {
    float ratios[ShiftedStrip::kSize];
    LookUp(stage.ratios, from, ratios);
    const int32_t count = to.count = from.count;
#pragma GCC ivdep
    for (int32_t i = 0; i < count; ++i) to.Set(i, from.Get(i) * ratios[i]);
}

// Answers `room`, or without stages the strip itself.
inline const LensStrip& Moved(const LensStages& stages, const LensStrip& strip, LensStrip& room) {
    const LensStrip* moved = &strip;
    stages.ForEach([&](const auto& stage) {
        MoveBy(stage, *moved, room);
        moved = &room;
    });
    return *moved;
}

// Calls make(home, shifted) for all strips of a rectangle of the picture: `home` has the pixels' own
// positions, `shifted` their place and number.
template <class Make>
void ForEachStrip(const LensGeometry& lens, const MVRECT& rect, Make make) {
    LensStrip home;
    ShiftedStrip shifted;
    for (shifted.y = rect.top; shifted.y < rect.bottom; ++shifted.y) {
        for (shifted.x = rect.left; shifted.x < rect.right; shifted.x += ShiftedStrip::kSize) {
            home.count = shifted.count = std::min(ShiftedStrip::kSize, rect.right - shifted.x);
            const LensPoint<> first = lens.FromCentre(shifted.x, shifted.y);
            for (int32_t i = 0; i < ShiftedStrip::kSize; ++i) {
                home.x[i] = static_cast<float>(first.x) + static_cast<float>(i);
                home.y[i] = static_cast<float>(first.y);
            }
            make(home, shifted);
        }
    }
}

inline const ShiftedStrip& Shift(const LensStrip& home, const LensStrip& moved,
                                 ShiftedStrip& __restrict shifted) {
    for (int32_t i = 0; i < home.count; ++i) {
        shifted.dx[i] = moved.x[i] - home.x[i];
        shifted.dy[i] = moved.y[i] - home.y[i];
    }
    return shifted;
}

// Spares the grey areas the slow way along the border. Close calls are left to the sampling.
inline bool IsFarOutside(const LensStrip& strip, LensPoint<> centre) {
    const auto right = static_cast<float>(centre.x + 2), bottom = static_cast<float>(centre.y + 2);
    int32_t near = 0;
    for (int32_t i = 0; i < strip.count; ++i)
        near |= (std::abs(strip.x[i]) < right) & (std::abs(strip.y[i]) < bottom);
    return !near;
}

inline void Brighten(const RadialTable& table, const LensStrip& strip, int32_t nBoundary, uint16_t* pixels) {
    const int32_t count = strip.count;
    float gains[ShiftedStrip::kSize];
    LookUp(table, strip, gains);
    const auto highest = static_cast<float>(nBoundary);
    PixelWords* const __restrict words = AsWords(pixels);
    for (int32_t i = 0; i < count; ++i) {
        const auto scaled = [&](int32_t sample) { return LimitedSample(sample * gains[i] + 0.5f, highest); };
        words[i].SetColour(scaled(words[i].Blue()), scaled(words[i].Green()), scaled(words[i].Red()));
    }
}

HRESULT CorrectPixels(const RegionPart& part, Plane<const uint16_t>, Plane<uint16_t> destination,
                      const LensCorrectParam& param) {
    const MVRECT& origin = param.rectOut;
    const int32_t boundary = param.source.pixels.nChannelBoundary;
    const MVRECT& area = part.destination;
    const MVRECT rect{origin.left + area.left, origin.top + area.top, origin.left + area.right,
                      origin.top + area.bottom};
    ForEachStrip(param.lens, rect, [&](const LensStrip& home, ShiftedStrip& shifted) {
        uint16_t* const pixels = destination.At(shifted.x - origin.left, shifted.y - origin.top);
        LensStrip greenRoom, colourRoom;
        const LensStrip& green = Moved(param.lens.Stages(), home, greenRoom);
        uint64_t outside = 0;
        if (param.lens.Stages().IsEmpty()) {
            const PictureWindow& window = param.source;
            std::copy_n(window.pixels.At(shifted.x - window.nLeft, shifted.y - window.nTop), 4 * home.count,
                        pixels);
        } else if (IsFarOutside(green, param.lens.Centre())) {
            outside = ~uint64_t{0} >> (64 - home.count);
        } else if (param.lens.Blue().IsEmpty() || param.lens.Red().IsEmpty()) {
            outside = SampleCubicStrip(param.source, Shift(home, green, shifted), pixels);
        } else {
            outside = SampleCubicStrip(param.source, Shift(home, green, shifted), 1, pixels);
        }
        for (const int32_t channel : {0, 2}) {
            const LensStages& fringe = channel == 0 ? param.lens.Blue() : param.lens.Red();
            if (fringe.IsEmpty() || std::popcount(outside) == home.count) continue;
            const LensStrip& colour = Moved(fringe, green, colourRoom);
            SampleCubicStrip(param.source, Shift(home, colour, shifted), channel, pixels);
        }
        if (param.lens.Gain()) Brighten(*param.lens.Gain(), green, boundary, pixels);
        for (; outside; outside &= outside - 1) {
            uint16_t* const pixel = pixels + 4 * std::countr_zero(outside);
            std::fill_n(pixel, 3, (boundary + 1) / 2);
            pixel[3] = 65535;
        }
    });
    return S_OK;
}

// Each cell takes the nearest one of the source, or 0 outside.
HRESULT CorrectMask(const RegionPart& part, Plane<const uint8_t> source, Plane<uint8_t> destination,
                    const LensMaskParam& param) {
    const LensPoint<> centre = param.lens.Centre();
    ForEachStrip(param.lens, part.destination, [&](const LensStrip& home, const ShiftedStrip& shifted) {
        LensStrip room;
        const LensStrip& moved = param.bBack ? home : Moved(param.lens.Stages(), home, room);
        uint8_t* const cells = destination.At(shifted.x, shifted.y);
        for (int32_t i = 0; i < home.count; ++i) {
            LensPoint<> p{moved.x[i], moved.y[i]};
            if (param.bBack) p = param.lens.Stages().ToDestination(p);
            const bool bInside = std::abs(p.x) <= centre.x && std::abs(p.y) <= centre.y;
            cells[i] = bInside ? *source.At(static_cast<int32_t>(p.x + centre.x + 0.5),
                                            static_cast<int32_t>(p.y + centre.y + 0.5))
                               : 0;
        }
    });
    return S_OK;
}
