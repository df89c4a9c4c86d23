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

// Where the radii of a strip lie in the tables of a lens, which all reach equally far.
struct alignas(32) RadialPlaces {
    int32_t entries[ShiftedStrip::kSize];
    float shares[ShiftedStrip::kSize];

    void Find(const RadialTable& table, const LensStrip& strip) {
        for (int32_t i = 0; i < strip.count; ++i) entries[i] = table.Place(strip.Get(i).Radius(), shares[i]);
    }
};

// For eight neighbours whose entries lie among eight that stand side by side, as most do. False: they do not.
inline bool LookUpEight([[maybe_unused]] const RadialTable& table, [[maybe_unused]] const int32_t* places,
                        [[maybe_unused]] const float* shares, [[maybe_unused]] float* values) {
#if PIXORA_SIMD >= 2
    const int32_t first = std::min(places[0], places[7]);
    const __m256i nearby =
        _mm256_sub_epi32(*reinterpret_cast<const __m256i*>(places), _mm256_set1_epi32(first));
    if (first + 9 > std::ssize(table.entries) || !_mm256_testz_si256(nearby, _mm256_set1_epi32(~7)))
        return false;
    const float* const entries = table.entries.data() + first;
    const __m256 inner = _mm256_permutevar8x32_ps(_mm256_loadu_ps(entries), nearby);
    const __m256 outer = _mm256_permutevar8x32_ps(_mm256_loadu_ps(entries + 1), nearby);
    _mm256_storeu_ps(values, inner + _mm256_load_ps(shares) * (outer - inner));
    return true;
#else
    return false;
#endif
}

inline void LookUp(const RadialTable& table, const RadialPlaces& places, int32_t count,
                   float* __restrict values) {
    for (int32_t i = 0; i < count; i += 8) {
        if (i + 8 <= count && LookUpEight(table, places.entries + i, places.shares + i, values + i)) continue;
        for (int32_t j = i; j < std::min(i + 8, count); ++j)
            values[j] = RadialTable::Between(&table.entries[places.entries[j]], places.shares[j]);
    }
}

// `from` and `to` may be the same. Only a profile, always the first stage, needs the places of `from`.
template <class Stage>
void MoveBy(const Stage& stage, const LensStrip& from, const RadialPlaces&, LensStrip& to) {
    const int32_t count = to.count = from.count;
#pragma GCC ivdep
    for (int32_t i = 0; i < count; ++i) to.Set(i, stage(from.Get(i)));
}

inline void MoveBy(const ProfileStage& stage, const LensStrip& from, const RadialPlaces& places,
                   LensStrip& to) {
    float ratios[ShiftedStrip::kSize];
    LookUp(stage.ratios, places, from.count, ratios);
    const int32_t count = to.count = from.count;
#pragma GCC ivdep
    for (int32_t i = 0; i < count; ++i) to.Set(i, from.Get(i) * ratios[i]);
}

// Answers `room`, or without stages the strip itself.
inline const LensStrip& Moved(const LensStages& stages, const LensStrip& strip, const RadialPlaces& places,
                              LensStrip& room) {
    const LensStrip* moved = &strip;
    stages.ForEach([&](const auto& stage) {
        MoveBy(stage, *moved, places, room);
        moved = &room;
    });
    return *moved;
}

inline const LensStrip& Moved(const LensStages& stages, const LensStrip& home, LensStrip& room) {
    RadialPlaces places;
    if (stages.profile) places.Find(stages.profile->ratios, home);
    return Moved(stages, home, places, room);
}

// Calls make(home, x, y) for all strips of a rectangle of the picture: `home` has the pixels' own positions,
// the first of them is (x, y).
template <class Make>
void ForEachStrip(const LensGeometry& lens, const MVRECT& rect, Make make) {
    LensStrip home;
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        for (int32_t x = rect.left; x < rect.right; x += ShiftedStrip::kSize) {
            home.count = std::min(ShiftedStrip::kSize, rect.right - x);
            const LensPoint<> first = lens.FromCentre(x, y);
            for (int32_t i = 0; i < ShiftedStrip::kSize; ++i) {
                home.x[i] = static_cast<float>(first.x) + static_cast<float>(i);
                home.y[i] = static_cast<float>(first.y);
            }
            make(home, x, y);
        }
    }
}

inline ShiftedStrip Shifted(const LensStrip& home, const LensStrip& moved, int32_t x, int32_t y) {
    ShiftedStrip shifted;
    shifted.x = x;
    shifted.y = y;
    shifted.count = home.count;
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

inline void Brighten(const RadialTable& table, const RadialPlaces& places, int32_t count, int32_t nBoundary,
                     uint16_t* pixels) {
    float gains[ShiftedStrip::kSize];
    LookUp(table, places, count, gains);
    const auto highest = static_cast<float>(nBoundary);
    PixelWords* const __restrict words = AsWords(pixels);
    for (int32_t i = 0; i < count; ++i) {
        const auto scaled = [&](int32_t sample) { return LimitedSample(sample * gains[i] + 0.5f, highest); };
        words[i].SetColour(scaled(words[i].Blue()), scaled(words[i].Green()), scaled(words[i].Red()));
    }
}

HRESULT CorrectPixels(const RegionPart& part, Plane<const uint16_t>, Plane<uint16_t> destination,
                      const LensCorrectParam& param) {
    const LensModel& lens = param.lens;
    const MVRECT& origin = param.rectOut;
    const int32_t boundary = param.source.pixels.nChannelBoundary;
    const MVRECT& area = part.destination;
    const MVRECT rect{origin.left + area.left, origin.top + area.top, origin.left + area.right,
                      origin.top + area.bottom};
    ForEachStrip(lens, rect, [&](const LensStrip& home, int32_t x, int32_t y) {
        uint16_t* const pixels = destination.At(x - origin.left, y - origin.top);
        LensStrip greenRoom, blueRoom, redRoom;
        const LensStrip& green = Moved(lens.Stages(), home, greenRoom);
        RadialPlaces places;
        if (lens.TableFromGreen()) places.Find(*lens.TableFromGreen(), green);
        uint64_t outside = 0;
        if (IsFarOutside(green, lens.Centre())) {
            outside = ~uint64_t{0} >> (64 - home.count);
        } else if (!lens.Blue().IsEmpty() || !lens.Red().IsEmpty()) {
            const LensStrip &blue = Moved(lens.Blue(), green, places, blueRoom),
                            &red = Moved(lens.Red(), green, places, redRoom);
            outside = SampleCubicStrip(
                param.source,
                {Shifted(home, blue, x, y), Shifted(home, green, x, y), Shifted(home, red, x, y)}, pixels);
        } else if (!lens.Stages().IsEmpty()) {
            outside = SampleCubicStrip(param.source, Shifted(home, green, x, y), pixels);
        } else {
            const PictureWindow& window = param.source;
            std::copy_n(window.pixels.At(x - window.nLeft, y - window.nTop), 4 * home.count, pixels);
        }
        if (lens.Gain()) Brighten(*lens.Gain(), places, home.count, boundary, pixels);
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
    ForEachStrip(param.lens, part.destination, [&](const LensStrip& home, int32_t x, int32_t y) {
        LensStrip room;
        const LensStrip& moved = param.bBack ? home : Moved(param.lens.Stages(), home, room);
        uint8_t* const cells = destination.At(x, y);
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
