constexpr int32_t kStrip = 64;

// Where the samples of a strip lie along one axis: between two pixels of the buffer.
struct Between {
    int32_t first[kStrip], second[kStrip];
    float way[kStrip];

    // The shift is made of the picture's coordinates alone, so its rounding is the same in every block.
    [[gnu::always_inline]] void Set(int32_t i, int32_t pixel, float shift, int32_t last) {
        const float whole = std::floor(shift);
        const int32_t at = pixel + static_cast<int32_t>(whole);
        first[i] = std::min(std::max(at, 0), last);
        second[i] = std::min(std::max(at + 1, 0), last);
        way[i] = shift - whole;
    }
};

// A colour times its weight, which stays in the fourth lane.
[[gnu::always_inline]] inline Float4 LoadWeighed(const uint16_t* pixel) {
    const Float4 lanes = LoadPixel(pixel);
    const float weight = lanes[3] * (1.0f / 65535);
    return lanes * Float4{weight, weight, weight, 1};
}

struct Samples {
    Between columns, rows;

    void Find(const Shift& shift, const MVRECT& rect, int32_t x, int32_t y, int32_t count) {
        const int32_t left = rect.left + x, right = rect.Width() - 1, bottom = rect.Height() - 1;
        const auto a = static_cast<float>(shift.a), b = static_cast<float>(shift.b);
        const auto x0 = static_cast<float>(shift.x0 - shift.b * (rect.top + y));
        const auto y0 = static_cast<float>(shift.y0 + shift.a * (rect.top + y));
        for (int32_t i = 0; i < count; ++i) {
            const auto column = static_cast<float>(left + i);
            columns.Set(i, x + i, a * column + x0, right);
            rows.Set(i, y, b * column + y0, bottom);
        }
    }

    template <Float4 (*kLoad)(const uint16_t*)>
    [[gnu::always_inline]] Float4 Read(const Rows& from, int32_t i) const {
        return Bilinear<kLoad>(from.first[rows.first[i]], from.first[rows.second[i]], columns.first[i],
                               columns.second[i], columns.way[i], rows.way[i]);
    }
};

template <bool kFirst>
HRESULT AverageThree(const RegionPart& part, Rows from, Rows to, const Pass& pass) {
    constexpr auto kLoad = kFirst ? LoadWeighed : LoadPixel;
    Samples before, middle, behind;
    const bool bShifted = pass.bShifted;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kStrip) {
            const int32_t count = std::min(kStrip, part.source.right - x);
            before.Find(pass.before, pass.rect, x, y, count);
            behind.Find(pass.behind, pass.rect, x, y, count);
            if (bShifted) middle.Find(pass.middle, pass.rect, x, y, count);
            const uint16_t* in = from.first[y] + 4 * x;
            uint16_t* out = to.first[y] + 4 * x;
            for (int32_t i = 0; i < count; ++i, in += 4, out += 4) {
                const Float4 own = bShifted ? middle.Read<kLoad>(from, i) : kLoad(in);
                Float4 mean = (before.Read<kLoad>(from, i) + own + behind.Read<kLoad>(from, i)) * (1.0f / 3);
                if (pass.bLast) {
                    const bool bTells = mean[3] >= kLeastWeight;
                    mean *= 65535 / std::max(mean[3], kLeastWeight);
                    mean[3] = bTells ? 65535 : 0;
                }
                StorePixel(out, mean);
            }
        }
    }
    return S_OK;
}
