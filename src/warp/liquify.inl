// Fades a stamp out towards the two ends of a side.
[[gnu::always_inline]] inline float EdgeFactor(int32_t position, int32_t size, float band) {
    const auto before = static_cast<float>(position), behind = static_cast<float>(size - position);
    return std::min(before < band ? before / band : 1.0f, behind <= band ? (behind - 1) / band : 1.0f);
}

[[gnu::always_inline]] inline float Freedom(float protection) {
    return 1 - protection / kFullProtection;
}

// How strongly the brush acts on the cells of a run: 0 outside it.
inline void FindWeights(const Stamp& stamp, int32_t left, int32_t y, int32_t count,
                        float* __restrict weights) {
    const double first = left - stamp.x, dy = y - stamp.y;
    const float squared = stamp.radius * stamp.radius;
    int32_t steps[kRun];
    for (int32_t i = 0; i < count; ++i) {
        const double dx = first + i;
        const float step = static_cast<float>((dx * dx + dy * dy) * kFalloffSteps) / squared + 0.5f;
        steps[i] = static_cast<int32_t>(step < kFalloffSteps ? step : kFalloffSteps);
    }
    for (int32_t i = 0; i < count; ++i) weights[i] = stamp.falloff[steps[i]] * stamp.strength;
}

inline void RestoreRun(const Stamp& stamp, const ConstWarpVectorData& field, int32_t left, int32_t y,
                       int32_t count, const float* weights, WarpCell* __restrict out) {
    for (int32_t i = 0; i < count; ++i) {
        const int32_t x = left + i;
        const float freedom = stamp.protection.first ? Freedom(stamp.protection.Row(y)[x]) : 1.0f;
        const WarpVector v = field.Row(y)[x].v * (1 - 0.5f * weights[i] * freedom);
        out[i].v = WarpVector{KeptInside(v[0], x, field.width), KeptInside(v[1], y, field.height)};
    }
}

inline void MoveRun(const Stamp& stamp, const ConstWarpVectorData field, int32_t left, int32_t y,
                    int32_t count, const float* weights, WarpCell* __restrict out) {
    const float band = 0.2f * stamp.radius, edgeY = EdgeFactor(y, field.height, band);
    const float firstX = static_cast<float>(left - stamp.x), fy = static_cast<float>(y);
    const float pushX = stamp.push[0], spreadX = stamp.spread[0];
    const float moveY = stamp.push[1] + stamp.spread[1] * static_cast<float>(y - stamp.y);
    float ux[kRun], uy[kRun], edges[kRun];
    for (int32_t i = 0; i < count; ++i) {
        edges[i] = std::min(EdgeFactor(left + i, field.width, band), edgeY);
        const float moveX = pushX + spreadX * (firstX + static_cast<float>(i));
        ux[i] = KeptInside(moveX * weights[i] * edges[i], left + i, field.width);
        uy[i] = KeptInside(moveY * weights[i] * edges[i], y, field.height);
    }
    // Protected cells neither move nor are pulled to another place. Stored edits have the edge factor twice.
    for (int32_t i = 0; stamp.protection.first && i < count; ++i) {
        const float there = SampleBetween(stamp.protection, static_cast<float>(left + i) + ux[i], fy + uy[i],
                                          [](uint16_t sample) { return static_cast<float>(sample); });
        const float freedom = Freedom(std::max<float>(stamp.protection.Row(y)[left + i], there));
        if (freedom >= 1) continue;
        ux[i] *= edges[i] * freedom;
        uy[i] *= edges[i] * freedom;
    }
    for (int32_t i = 0; i < count; ++i) {
        const WarpVector earlier = SampleField(field, static_cast<float>(left + i) + ux[i], fy + uy[i]);
        ux[i] += earlier[0];
        uy[i] += earlier[1];
    }
    for (int32_t i = 0; i < count; ++i) {
        out[i].v = WarpVector{KeptInside(ux[i], left + i, field.width), KeptInside(uy[i], y, field.height)};
    }
}

// Writes the chords of the stamp into its square.
HRESULT CalLiquifyAreaWarp(const RegionPart& part, ConstWarpVectorData field, WarpVectorData square,
                           const Stamp& stamp) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const auto [left, right] = stamp.Chord(y);
        for (int32_t x = left; x < right; x += kRun) {
            const int32_t count = std::min(kRun, right - x);
            WarpCell* const out = square.At(x - stamp.square.left, y - stamp.square.top);
            float weights[kRun];
            FindWeights(stamp, x, y, count, weights);
            if (stamp.bRestores) {
                RestoreRun(stamp, field, x, y, count, weights, out);
            } else {
                MoveRun(stamp, field, x, y, count, weights, out);
            }
        }
    }
    return S_OK;
}
