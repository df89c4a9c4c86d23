// Pixels on their way through vector code, their samples in planes.
struct PixelStrip {
    static constexpr int32_t kSize = 64;
    int32_t b[kSize], g[kSize], r[kSize];

    Bgr Get(int32_t i) const { return {b[i], g[i], r[i]}; }
    void Set(int32_t i, Bgr pixel) {
        b[i] = pixel.b;
        g[i] = pixel.g;
        r[i] = pixel.r;
    }
};

inline void LoadStrip(const uint16_t* pixels, int32_t step, int32_t count, PixelStrip& strip) {
    if (step == 4) {
        const PixelWords* const words = AsWords(pixels);
        for (int32_t i = 0; i < count; ++i) strip.Set(i, {words[i].Blue(), words[i].Green(), words[i].Red()});
    } else {
        for (int32_t i = 0; i < count; ++i, pixels += step) strip.Set(i, {pixels[0], pixels[1], pixels[2]});
    }
}

inline void StoreStrip(const PixelStrip& strip, int32_t count, int32_t step, uint16_t* pixels) {
    if (step == 4) {
        PixelWords* const __restrict words = AsWords(pixels);
        for (int32_t i = 0; i < count; ++i) words[i].SetColour(strip.b[i], strip.g[i], strip.r[i]);
    } else {
        for (int32_t i = 0; i < count; ++i, pixels += step) {
            pixels[0] = static_cast<uint16_t>(strip.b[i]);
            pixels[1] = static_cast<uint16_t>(strip.g[i]);
            pixels[2] = static_cast<uint16_t>(strip.r[i]);
        }
    }
}

struct NoShortcut {
    bool operator()(const uint16_t*, uint16_t*) const { return false; }
};

// ChangeStrips within one part of a region, with the samples in planes: calls change(strip, count, x, y) for
// all its pixels, `count` of them from (x, y) on, which it changes in the strip. Behind them the strip holds
// samples of other pixels, which it may change as well.
//
// A full strip of pixels with four samples goes to shortcut(in, out) first, which answers whether it has done
// the work.
template <class Change, class Shortcut = NoShortcut>
HRESULT ChangeSamples(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                      Change change, Shortcut shortcut = {}) {
    if (source.step < 3 || destination.step < 3) return E_INVALIDARG;
    const bool bFourSamples = source.step == 4 && destination.step == 4;
    constexpr int32_t kAhead = 4 * PixelStrip::kSize;
    PixelStrip strip{};
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += PixelStrip::kSize) {
            const int32_t count = std::min(PixelStrip::kSize, part.source.right - x);
            platform::Prefetch(AsWords(source.At(x, y)), kAhead, PixelStrip::kSize);
            if (bFourSamples && count == PixelStrip::kSize && shortcut(source.At(x, y), destination.At(x, y)))
                continue;
            LoadStrip(source.At(x, y), source.step, count, strip);
            change(strip, count, x, y);
            StoreStrip(strip, count, destination.step, destination.At(x, y));
        }
    }
    return S_OK;
}

// Writes get(0)...get(7) at once. Vector code would have to wait for values that were just written singly.
template <class Get>
inline void StoreLanes(int32_t* lanes, Get get) {
    const Int8 values{get(0), get(1), get(2), get(3), get(4), get(5), get(6), get(7)};
    std::memcpy(lanes, &values, sizeof values);
}

// Makes each pixel rule(pixel, map(i, pixel)), eight at a time: so the processor looks up the next ones while
// it calculates.
template <class Map, class Rule>
inline void MapStrip(PixelStrip& strip, int32_t count, Map map, Rule rule) {
    for (int32_t first = 0; first < count; first += 8) {
        const auto look = [&](int32_t i) { return map(first + i, strip.Get(first + i)); };
        const Bgr mapped[] = {look(0), look(1), look(2), look(3), look(4), look(5), look(6), look(7)};
        int32_t b[8], g[8], r[8];
        StoreLanes(b, [&](int32_t i) { return mapped[i].b; });
        StoreLanes(g, [&](int32_t i) { return mapped[i].g; });
        StoreLanes(r, [&](int32_t i) { return mapped[i].r; });
        for (int32_t i = 0; i < 8; ++i)
            strip.Set(first + i, rule(strip.Get(first + i), Bgr{b[i], g[i], r[i]}));
    }
}
