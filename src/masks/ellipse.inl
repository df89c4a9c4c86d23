constexpr int32_t kStrip = 64;

// Where the pixels of a strip lie along one axis of the grid.
struct AxisStrip {
    float first[kStrip], second[kStrip];  // squared distances of two neighbouring cells, 1 at the edge
    int32_t weight[kStrip];               // of the second, in 256ths; negative outside the grid

    // place(i) counts cells from the grid's edge. False: the whole strip lies beyond one edge or the other.
    template <class Place>
    bool Find(int32_t nRadius, int32_t count, Place place) {
        const double radius = nRadius, side = 2.0 * radius;
        const auto [lowest, highest] = std::minmax({place(0), place(count - 1)});
        if (highest < 0.0 || lowest >= side) return false;

        const float edge = static_cast<float>(radius * radius);
        const auto squared = [edge](int32_t cell) {
            const auto distance = static_cast<float>(cell < 0 ? -1 - cell : cell);
            return distance * distance / edge;
        };
        for (int32_t i = 0; i < count; ++i) {
            const double at = place(i), whole = std::floor(at);
            const bool bInside = at >= 0.0 && at < side;
            const auto cell = static_cast<int32_t>(bInside ? whole - radius : 0.0);  // from the middle
            weight[i] = static_cast<int32_t>(bInside ? (at - whole) * 256.0 : -1.0);
            first[i] = squared(cell);
            second[i] = squared(std::min(cell + 1, nRadius - 1));
        }
        return true;
    }
};

template <class Sample>
void DrawEllipseStrip(const TurnedEllipse& ellipse, int32_t x, int32_t y, int32_t count, Sample* samples) {
    const double dx = ellipse.left + x, dy = ellipse.top + y, cosine = ellipse.cosine, sine = ellipse.sine;
    const double rx = ellipse.nRadiusX, ry = ellipse.nRadiusY;
    const int32_t outside = ellipse.nOutside;
    AxisStrip u, v;
    if (!u.Find(ellipse.nRadiusX, count, [=](int32_t i) { return rx + cosine * (dx + i) - sine * dy; }) ||
        !v.Find(ellipse.nRadiusY, count, [=](int32_t i) { return ry + sine * (dx + i) + cosine * dy; })) {
        std::fill_n(samples, count, static_cast<Sample>(outside));
        return;
    }
    const auto cell = [table = ellipse.table.data()](float across, float down) {
        return table[std::min(static_cast<int32_t>((across + down) * 4095.0f), 4095)];
    };
    int32_t values[kStrip];
    for (int32_t i = 0; i < count; ++i) {
        const int32_t a = u.weight[i], b = v.weight[i];
        const int32_t upper = (256 - a) * cell(u.first[i], v.first[i]) + a * cell(u.second[i], v.first[i]);
        const int32_t lower = (256 - a) * cell(u.first[i], v.second[i]) + a * cell(u.second[i], v.second[i]);
        const int32_t inside = ((256 - b) * upper + b * lower) >> 16;
        const int32_t beyond = (a | b) >> 31;
        values[i] = (outside & beyond) | (inside & ~beyond);
    }
    std::copy_n(values, count, samples);
}

template <class Sample>
HRESULT DrawEllipse(const RegionPart& part, Plane<const Sample>, Plane<Sample> mask,
                    const TurnedEllipse& ellipse) {
    const MVRECT& box = ellipse.box;
    const auto outside = static_cast<Sample>(ellipse.nOutside);
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        Sample* const row = mask.Row(y);
        if (y < box.top || y >= box.bottom) {
            std::fill_n(row, mask.width, outside);
            continue;
        }
        std::fill_n(row, box.left, outside);
        for (int32_t x = box.left; x < box.right; x += kStrip) {
            DrawEllipseStrip(ellipse, x, y, std::min(kStrip, box.right - x), row + x);
        }
        std::fill(row + box.right, row + mask.width, outside);
    }
    return S_OK;
}
