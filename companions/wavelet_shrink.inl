// The loops over one row. Outer taps are added first, so that flat areas stay exact.

inline float Root(int32_t sample) {
    return std::sqrt(static_cast<float>(sample));
}

inline float Taps(float before, float centre, float behind) {
    return (before + behind) + 2 * centre;
}

template <bool kColour>
void SplitRoots(const uint16_t* pixels, float* __restrict y, float* __restrict u, float* __restrict v,
                int32_t count) {
    const PixelWords* const words = AsWords(pixels);
    for (int32_t i = 0; i < count; ++i) {
        const float r = Root(words[i].Red()), g = Root(words[i].Green()), b = Root(words[i].Blue());
        y[i] = (r + b + g) * kToY;
        if constexpr (kColour) {
            u[i] = (r - b) * kToU;
            v[i] = (r + b - 2 * g) * kToV;
        }
    }
}

// Subtracts what was removed from the roots of the pixels, and squares them again.
void JoinRoots(const uint16_t* pixels, const float* y, const float* u, const float* v, uint16_t* result,
               int32_t count) {
    const auto sample = [](int32_t before, float removed) {
        const float root = std::max(Root(before) - removed, 0.0f);
        return static_cast<int32_t>(std::min(root * root + 0.5f, 65535.0f));
    };
    const PixelWords* const in = AsWords(pixels);
    PixelWords* const __restrict out = AsWords(result);
    for (int32_t i = 0; i < count; ++i) {
        const float grey = y[i] * kToY, warm = u[i] * kToU, purple = v[i] * kToV;
        const uint32_t blue = sample(in[i].Blue(), grey + purple - warm);
        const uint32_t green = sample(in[i].Green(), grey - 2 * purple);
        const uint32_t red = sample(in[i].Red(), grey + purple + warm);
        out[i].redAlpha = red | (in[i].redAlpha & 0xffff0000);
        out[i].blueGreen = blue | green << 16;
    }
}

void SumDown(const float* above, const float* row, const float* below, float* __restrict sums,
             int32_t count) {
    for (int32_t i = 0; i < count; ++i) sums[i] = Taps(above[i], row[i], below[i]);
}

void SumSquaresDown(const float* above, const float* row, const float* below, float* __restrict sums,
                    int32_t count) {
    for (int32_t i = 0; i < count; ++i)
        sums[i] = Taps(above[i] * above[i], row[i] * row[i], below[i] * below[i]);
}

// Finishes the smoothing across the row; the band is what it took away.
void TakeBand(const float* sums, int32_t step, const float* row, float* __restrict smooth,
              float* __restrict band, int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        smooth[i] = Taps(sums[i - step], sums[i], sums[i + step]) * (1.0f / kTapWeight);
        band[i] = row[i] - smooth[i];
    }
}

void Shrink(const float* squareSums, int32_t step, const float* band, Shrinkage shrinkage,
            float* __restrict removed, int32_t count) {
    const float threshold = shrinkage.threshold * kTapWeight;
    const float strength = shrinkage.share * threshold;
    for (int32_t i = 0; i < count; ++i) {
        const float energy = Taps(squareSums[i - step], squareSums[i], squareSums[i + step]);
        removed[i] += band[i] * strength / std::max(energy, threshold);
    }
}

constexpr RowLoops kLoops{SplitRoots<false>, SplitRoots<true>, JoinRoots, SumDown,
                          SumSquaresDown,    TakeBand,         Shrink};

const RowLoops& Loops() {
    return kLoops;
}
