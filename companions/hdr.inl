// The logarithm of (R + 2G + B) / 4, from its exponent and a series in the rest; good to a 50th of a level.
[[gnu::always_inline]] inline int32_t LevelOf(const PixelWords& pixel) {
    constexpr int32_t kFirstExponent = kDarkestStop + 2, kRootOfHalf = 0x3f3504f3;
    const int32_t sum = std::max(pixel.Red() + 2 * pixel.Green() + pixel.Blue(), 1 << kFirstExponent);
    const int32_t bits = std::bit_cast<int32_t>(static_cast<float>(sum));
    const int32_t exponent = (bits - kRootOfHalf) >> 23;
    const float rest = std::bit_cast<float>(bits - (exponent << 23));
    const float z = (rest - 1) / (rest + 1), square = z * z;
    const float fraction = z * (2.8853901f + square * (0.9617967f + square * 0.5770780f));
    return static_cast<int32_t>((static_cast<float>(exponent - kFirstExponent) + fraction) * kLevelsPerStop +
                                0.5f);
}

// 2 to the power, which lies within 100 of 0; good to 3 millionths.
[[gnu::always_inline]] inline float FactorOf(float stops) {
    const int32_t whole = static_cast<int32_t>(stops + 127.5f);
    const float x = stops - static_cast<float>(whole - 127);
    const float rest =
        1 + x * (0.6931472f + x * (0.2402265f + x * (0.0555041f + x * (0.0096181f + x * 0.0013334f))));
    return rest * std::bit_cast<float>(whole << 23);
}

// A plain conversion of 64-bit integers would keep the loop from being vectorised.
[[gnu::always_inline]] inline double AsDouble(uint64_t sum) {
    constexpr double kLow = 0x1p52, kHigh = 0x1p84;
    const double high = std::bit_cast<double>(sum >> 32 | std::bit_cast<uint64_t>(kHigh)) - (kHigh + kLow);
    return high + std::bit_cast<double>((sum & 0xffffffff) | std::bit_cast<uint64_t>(kLow));
}

HRESULT SumLevels(const RegionPart& part, Plane<const uint16_t> pixels, Plane<uint16_t>,
                  const LevelSum& sum) {
    uint64_t total = 0;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const PixelWords* const row = AsWords(pixels.Row(y));
        for (int32_t x = 0; x < pixels.width; ++x) total += static_cast<uint32_t>(LevelOf(row[x]));
    }
    sum.total += total;
    return S_OK;
}

HRESULT FindLevels(const RegionPart& part, Plane<const uint16_t> pixels, Plane<uint16_t> levels,
                   const Nothing&) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const PixelWords* const row = AsWords(pixels.Row(y));
        uint16_t* const __restrict out = levels.Row(y);
        for (int32_t x = 0; x < pixels.width; ++x) out[x] = static_cast<uint16_t>(LevelOf(row[x]));
    }
    return S_OK;
}

struct Pair {
    uint32_t first, second;
};

// Calls write(x, y, first, second) for the pixels of the part, with the means over their windows of the two
// numbers that read(row, x) answers. Windows end at the border.
template <class Read, class Write>
[[gnu::always_inline]] inline void ForEachWindow(const RegionPart& part, Plane<const uint16_t> source,
                                                 const Windows& windows, Read read, Write write) {
    const int32_t r = windows.radius, side = 2 * r + 1, width = source.width, height = source.height;
    uint64_t* const __restrict firsts = windows.memory + part.index * windows.SumsOfPart();
    uint64_t* const __restrict seconds = firsts + width;
    uint64_t* const __restrict firstsUpTo = seconds + width;
    uint64_t* const __restrict secondsUpTo = firstsUpTo + windows.RunningSums();
    std::fill_n(firsts, windows.SumsOfPart(), 0);
    const auto slide = [&](int32_t y, auto combine) {
        const uint16_t* const row = source.Row(y);
        for (int32_t x = 0; x < width; ++x) {
            const Pair pair = read(row, x);
            firsts[x] = combine(firsts[x], uint64_t{pair.first});
            seconds[x] = combine(seconds[x], uint64_t{pair.second});
        }
    };
    int32_t top = std::max(part.source.top - r, 0), bottom = top;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        while (bottom < std::min(y + r + 1, height))
            slide(bottom++, [](uint64_t a, uint64_t b) { return a + b; });
        while (top < y - r) slide(top++, [](uint64_t a, uint64_t b) { return a - b; });
        uint64_t first = 0, second = 0;
        for (int32_t x = 0; x < width; ++x) {
            firstsUpTo[r + 1 + x] = first += firsts[x];
            secondsUpTo[r + 1 + x] = second += seconds[x];
        }
        std::fill_n(firstsUpTo + r + 1 + width, r, first);
        std::fill_n(secondsUpTo + r + 1 + width, r, second);

        const auto rows = static_cast<float>(bottom - top);
        for (int32_t x = 0; x < width; ++x) {
            const int32_t columns = std::min(x + r + 1, width) - std::max(x - r, 0);
            const double share = 1 / (rows * static_cast<float>(columns));
            write(x, y, static_cast<float>(AsDouble(firstsUpTo[x + side] - firstsUpTo[x]) * share),
                  static_cast<float>(AsDouble(secondsUpTo[x + side] - secondsUpTo[x]) * share));
        }
    }
}

// The line a L + b that stands for the levels of each window: a in 65535ths, then b.
HRESULT FitLines(const RegionPart& part, Plane<const uint16_t> levels, Plane<uint16_t> lines,
                 const Windows& windows) {
    ForEachWindow(
        part, levels, windows,
        [](const uint16_t* row, int32_t x) { return Pair{row[x], uint32_t{row[x]} * row[x]}; },
        [lines](int32_t x, int32_t y, float mean, float meanSquare) {
            const float variance = meanSquare - mean * mean;
            const int32_t a = LimitedSample(65535 * variance / (variance + kEdgeVariance) + 0.5f, 65535);
            const auto b = static_cast<int32_t>(mean * static_cast<float>(65535 - a) * (1.0f / 65535) + 0.5f);
            lines.Row(y)[2 * x] = static_cast<uint16_t>(a);
            lines.Row(y)[2 * x + 1] = static_cast<uint16_t>(b);
        });
    return S_OK;
}

HRESULT FollowLines(const RegionPart& part, Plane<const uint16_t> lines, Plane<uint16_t> base,
                    const Windows& windows) {
    ForEachWindow(
        part, lines, windows, [](const uint16_t* row, int32_t x) { return Pair{row[2 * x], row[2 * x + 1]}; },
        [base, levels = windows.levels](int32_t x, int32_t y, float a, float b) {
            const float level = a * (1.0f / 65535) * levels.Row(y)[x] + b;
            base.Row(y)[x] = static_cast<uint16_t>(static_cast<int32_t>(level + 0.5f));
        });
    return S_OK;
}

HRESULT ChangeByStops(const RegionPart& part, Plane<const uint16_t>, Plane<uint16_t> pixels,
                      const Change& shared) {
    const Change change = shared;  // which no store to the pixels can change
    const float pivotToWhite = std::max(kWhiteLevel - change.pivot, 1.0f);
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const PixelWords* const row = AsWords(pixels.Row(y));
        const uint16_t *const base = change.base.Row(y), *const detailBase = change.detailBase.Row(y);
        StoreColours(pixels.Row(y), pixels.width, [&](int32_t x) {
            const auto level = static_cast<float>(LevelOf(row[x]));
            const float light = std::max(level - change.pivot, 0.0f) / pivotToWhite;
            const float stops = change.compression.Stops((base[x] - change.pivot) * (1 - light * light)) +
                                change.detail.Stops(level - detailBase[x]);
            const float wanted = FactorOf(stops),
                        most = 65535 / static_cast<float>(std::max(row[x].Highest(), 1));
            const float factor = wanted < most ? wanted : most;
            const auto scaled = [&](int32_t sample) { return static_cast<int32_t>(sample * factor + 0.5f); };
            return Colour{scaled(row[x].Blue()), scaled(row[x].Green()), scaled(row[x].Red())};
        });
    }
    return S_OK;
}
