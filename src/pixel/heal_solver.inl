// The two passes of a step. Each takes the stencil anew, which is cheaper than a fourth plane in the cache.

#if PIXORA_SIMD >= 2
using Lanes [[gnu::vector_size(32)]] = float;  // two pixels
#else
using Lanes = Float4;
#endif

template <class V>
[[gnu::always_inline]] inline V Load(const Float4* pixels) {
    V lanes;
    __builtin_memcpy(&lanes, pixels, sizeof(V));
    return lanes;
}

template <class V>
[[gnu::always_inline]] inline void Store(V lanes, Float4* pixels) {
    __builtin_memcpy(pixels, &lanes, sizeof(V));
}

// The same four values for each pixel.
template <class V>
[[gnu::always_inline]] inline V Each(Float4 values) {
    if constexpr (sizeof(V) == sizeof(Float4)) {
        return values;
    } else {
        return __builtin_shufflevector(values, values, 0, 1, 2, 3, 0, 1, 2, 3);
    }
}

// Four times the pixel less its four neighbours.
template <class V>
[[gnu::always_inline]] inline V Stencil(const Float4* pixel, size_t stride) {
    return 4 * Load<V>(pixel) -
           ((Load<V>(pixel - 1) + Load<V>(pixel + 1)) + (Load<V>(pixel - stride) + Load<V>(pixel + stride)));
}

// Adds up term(V(), x) over a run: every other pixel in a sum of its own, so that one or two pixels a vector
// round alike.
template <class Term>
[[gnu::always_inline]] inline Float4 SumOver(UnknownRun run, Term term) {
    constexpr int32_t kPixels = sizeof(Lanes) / sizeof(Float4);
    Lanes sums[2 / kPixels] = {};
    int32_t x = run.left;
    for (; x + 2 <= run.right; x += 2) {
        for (int32_t i = 0; i < 2 / kPixels; ++i) sums[i] += term(Lanes(), x + i);
    }
    Float4 halves[2];
    __builtin_memcpy(halves, sums, sizeof(halves));
    if (x < run.right) halves[0] += term(Float4(), x);
    return halves[0] + halves[1];
}

// direction = residual + kept * direction. Answers the curvature along it, which it measures a row behind.
Sums TurnDirection(const System& system, Float4 kept) {
    const size_t stride = system.direction.stride;
    Sums curvature{};
    auto turned = system.runs.begin();
    for (const UnknownRun& run : system.runs) {
        for (; turned != system.runs.end() && turned->y <= run.y + 1; ++turned) {
            const Float4* const residual = system.residual.Row(turned->y);
            Float4* const direction = system.direction.Row(turned->y);
            SumOver(*turned, [=]<class V>(V zero, int32_t x) {
                Store(Load<V>(residual + x) + Each<V>(kept) * Load<V>(direction + x), direction + x);
                return zero;
            });
            RepeatEdge(system.direction, *turned);
        }
        const Float4* const direction = system.direction.Row(run.y);
        const auto term = [=]<class V>(V, int32_t x) {
            return Load<V>(direction + x) * Stencil<V>(direction + x, stride);
        };
        Add(SumOver(run, term), curvature);
    }
    return curvature;
}

// Moves the solution along the direction, within the range of the samples; the residual follows as if there
// were no such limit. Answers its length, squared.
Sums Advance(const System& system, Float4 stepLength) {
    const size_t stride = system.direction.stride;
    const Float4 boundary = Float4{} + system.fBoundary;
    Sums length{};
    for (const UnknownRun& run : system.runs) {
        const Float4* const direction = system.direction.Row(run.y);
        Float4* const residual = system.residual.Row(run.y);
        Float4* const solution = system.solution.Row(run.y);
        const auto term = [=]<class V>(V zero, int32_t x) {
            const V step = Each<V>(stepLength), highest = Each<V>(boundary);
            const V left = Load<V>(residual + x) - step * Stencil<V>(direction + x, stride);
            V moved = Load<V>(solution + x) + step * Load<V>(direction + x);
            moved = moved > zero ? moved : zero;
            Store(moved < highest ? moved : highest, solution + x);
            Store(left, residual + x);
            return left * left;
        };
        Add(SumOver(run, term), length);
    }
    return length;
}
