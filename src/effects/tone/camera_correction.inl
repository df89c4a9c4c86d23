// Where the pixels of a strip lie along one side of the grid.
struct Side {
    Side(const StripOf<>& level, int32_t range, int32_t divisions, int32_t count) {
        const float size = static_cast<float>(range) / divisions;
        for (int32_t i = 0; i < count; ++i) {
            cell[i] = std::min(static_cast<int32_t>(level[i] / size), divisions - 1);
            way[i] = (level[i] - cell[i] * size) / size;
        }
    }

    StripOf<> cell;
    StripOf<float> way;  // towards the next cell, from 0 to 1
};

// Each of a and b holds two pairs of numbers. Answers the pair between those of a, then that between those of
// b.
inline Float4 Between(Float4 a, Float4 b, float way) {
    return __builtin_shufflevector(a, b, 0, 1, 4, 5) * (1 - way) +
           __builtin_shufflevector(a, b, 2, 3, 6, 7) * way;
}

inline void Correct(const RowStrip& strip, const CCameraCorrectTable& setting,
                    const CCameraCorrectData& data) {
    const int32_t count = strip.count;
    const int32_t hues = setting.nHueDivisions, saturations = setting.nSatDivisions,
                  values = setting.nValDivisions;
    HsvStrip hsv(strip);
    const Side h(hsv.H, kHueCircle, hues, count), s(hsv.S, kHsvFull, saturations, count),
        v(hsv.V, kHsvFull, values, count);

    // The last hue blends with the first, the last saturation with itself.
    StripOf<> cell, nextByHue, stepBySaturation;
    for (int32_t i = 0; i < count; ++i) {
        const int32_t within = s.cell[i] * values + v.cell[i];
        cell[i] = h.cell[i] * saturations * values + within;
        nextByHue[i] = h.cell[i] + 1 < hues ? cell[i] + saturations * values : within;
        stepBySaturation[i] = s.cell[i] + 1 < saturations ? values : 0;
    }

    const Float4* const grid = data.grid.Data<Float4>();
    StripOf<float> offset, factor;
    for (int32_t i = 0; i < count; ++i) {
        const Float4 own = Between(grid[cell[i]], grid[cell[i] + stepBySaturation[i]], v.way[i]);
        const Float4 next = Between(grid[nextByHue[i]], grid[nextByHue[i] + stepBySaturation[i]], v.way[i]);
        const Float4 both = Between(own, next, s.way[i]);
        const Float4 correction = Between(both, both, h.way[i]);
        offset[i] = correction[0];
        factor[i] = correction[1];
    }

    for (int32_t i = 0; i < count; ++i) {
        hsv.H[i] = WrapHue(hsv.H[i] + static_cast<int32_t>(std::rint(offset[i])));
        const float saturation = std::min(std::max(hsv.S[i] * factor[i], 0.0f), float{kHsvFull});
        hsv.S[i] = static_cast<int32_t>(std::rint(saturation));
    }
    LookUp(data.pValueMappingTable, hsv.V, count, hsv.V);
    hsv.Store(strip.pixels);
}
