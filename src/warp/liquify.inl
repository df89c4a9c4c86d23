// Fades a stamp out towards the two ends of a side.
[[gnu::always_inline]] inline float EdgeFactor(int32_t position, int32_t size, float band) {
    const auto before = static_cast<float>(position), behind = static_cast<float>(size - position);
    return std::min(before < band ? before / band : 1.0f, behind <= band ? (behind - 1) / band : 1.0f);
}

[[gnu::always_inline]] inline float Freedom(float protection) {
    return 1 - protection / kFullProtection;
}

// A loop does a whole vector sooner than the last few cells one by one. Those too many are dropped.
[[gnu::always_inline]] inline int32_t Filled(int32_t count) {
    return (count + 7) & ~7;
}

// How strongly the brush acts on the cells of a strip: 0 outside it.
inline void FindWeights(const Stamp& stamp, int32_t left, int32_t y, int32_t count,
                        float* __restrict weights) {
    const double first = left - stamp.x, dy = y - stamp.y;
    const float squared = stamp.radius * stamp.radius;
    int32_t steps[kStrip];
    for (int32_t i = 0; i < count; ++i) {
        const double dx = first + i;
        const float step = static_cast<float>((dx * dx + dy * dy) * kFalloffSteps) / squared + 0.5f;
        steps[i] = static_cast<int32_t>(step < kFalloffSteps ? step : kFalloffSteps);
    }
    for (int32_t i = 0; i < count; ++i) weights[i] = stamp.falloff[steps[i]] * stamp.strength;
}

inline void RestoreStrip(const Stamp& stamp, const ConstWarpVectorData& field, int32_t left, int32_t y,
                         int32_t count, const float* weights, WarpCell* __restrict out) {
    for (int32_t i = 0; i < count; ++i) {
        const int32_t x = left + i;
        const float freedom = stamp.protection.first ? Freedom(stamp.protection.Row(y)[x]) : 1.0f;
        const WarpVector v = field.Row(y)[x].v * (1 - 0.5f * weights[i] * freedom);
        out[i].v = WarpVector{KeptInside(v[0], x, field.width), KeptInside(v[1], y, field.height)};
    }
}

// Where the cells of a strip read. Finding that vectorises; reading there does not.
struct Places {
    int32_t column[kStrip], row[kStrip];
    float fx[kStrip], fy[kStrip];

    [[gnu::always_inline]] Places(const MVRECT& field, int32_t left, int32_t y, int32_t count,
                                  const float* ux, const float* uy) {
        for (int32_t i = 0; i < count; ++i) {
            const auto across = CellPosition::Of(static_cast<float>(left + i) + ux[i], field.right);
            const auto down = CellPosition::Of(static_cast<float>(y) + uy[i], field.bottom);
            column[i] = across.cell;
            fx[i] = across.fraction;
            row[i] = down.cell;
            fy[i] = down.fraction;
        }
    }
    CellPosition X(int32_t i) const { return {column[i], fx[i]}; }
    CellPosition Y(int32_t i) const { return {row[i], fy[i]}; }
};

// Protected cells neither move nor are pulled to another place. Stored edits have the edge factor twice.
inline void HoldBack(const Plane<const uint16_t> protection, int32_t left, int32_t y, int32_t count,
                     const float* edges, float* __restrict ux, float* __restrict uy) {
    const Places places(protection.Rect(), left, y, count, ux, uy);
    float there[kStrip];
    for (int32_t i = 0; i < count; ++i) {
        there[i] = SampleBetween(protection, places.X(i), places.Y(i),
                                 [](uint16_t sample) { return static_cast<float>(sample); });
    }
    const uint16_t* const here = protection.Row(y) + left;
    for (int32_t i = 0; i < count; ++i) {
        const float freedom = Freedom(std::max<float>(here[i], there[i]));
        const float factor = freedom >= 1 ? 1.0f : edges[i] * freedom;
        ux[i] *= factor;
        uy[i] *= factor;
    }
}

inline void MoveStrip(const Stamp& stamp, const ConstWarpVectorData field, int32_t left, int32_t y,
                      int32_t count, const float* weights, WarpCell* __restrict out) {
    const float band = 0.2f * stamp.radius, edgeY = EdgeFactor(y, field.height, band);
    const float firstX = static_cast<float>(left - stamp.x);
    const float pushX = stamp.push[0], spreadX = stamp.spread[0];
    const float moveY = stamp.push[1] + stamp.spread[1] * static_cast<float>(y - stamp.y);
    const int32_t filled = Filled(count);
    float ux[kStrip], uy[kStrip], edges[kStrip];
    for (int32_t i = 0; i < filled; ++i) {
        edges[i] = std::min(EdgeFactor(left + i, field.width, band), edgeY);
        const float moveX = pushX + spreadX * (firstX + static_cast<float>(i));
        ux[i] = KeptInside(moveX * weights[i] * edges[i], left + i, field.width);
        uy[i] = KeptInside(moveY * weights[i] * edges[i], y, field.height);
    }
    const MVRECT guarded = PartWithin(stamp.guarded, left, y, left + count, y + 1);
    if (!guarded.IsEmpty()) {
        const int32_t i = guarded.left - left;
        HoldBack(stamp.protection, guarded.left, y, guarded.Width(), edges + i, ux + i, uy + i);
    }
    const Places places(field.Rect(), left, y, filled, ux, uy);
    float moved[kStrip][2];
    for (int32_t i = 0; i < filled; ++i) {
        const WarpVector earlier = SampleField(field, places.X(i), places.Y(i));
        std::memcpy(moved[i], &earlier, sizeof earlier);
    }
    for (int32_t i = 0; i < filled; ++i) {
        moved[i][0] = KeptInside(ux[i] + moved[i][0], left + i, field.width);
        moved[i][1] = KeptInside(uy[i] + moved[i][1], y, field.height);
    }
    std::memcpy(out, moved, sizeof(WarpCell) * count);
}

// Writes the chords of the stamp into its square.
HRESULT CalLiquifyAreaWarp(const RegionPart& part, ConstWarpVectorData field, WarpVectorData square,
                           const Stamp& stamp) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const auto [left, right] = stamp.Chord(y);
        for (int32_t x = left; x < right; x += kStrip) {
            const int32_t count = std::min(kStrip, right - x);
            WarpCell* const out = square.At(x - stamp.square.left, y - stamp.square.top);
            float weights[kStrip];
            FindWeights(stamp, x, y, Filled(count), weights);
            if (stamp.bRestores) {
                RestoreStrip(stamp, field, x, y, count, weights, out);
            } else {
                MoveStrip(stamp, field, x, y, count, weights, out);
            }
        }
    }
    return S_OK;
}

HRESULT CopyChords(const RegionPart& part, ConstWarpVectorData square, WarpVectorData field,
                   const Stamp& stamp) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const auto [left, right] = stamp.Chord(y);
        std::copy_n(square.At(left - stamp.square.left, y - stamp.square.top), right - left,
                    field.At(left, y));
    }
    return S_OK;
}
