// Moves the window of every column down a row.
template <class Sample>
void SlideDown(uint32_t* sums, const Sample* entering, const Sample* leaving, int32_t samples) {
    for (int32_t i = 0; i < samples; ++i) sums[i] += uint32_t{entering[i]} - leaving[i];
}

// The same, with fully transparent pixels left out; `counts` tells how many pixels remain.
void SlideDownOpaque(uint32_t* sums, uint32_t* counts, const uint16_t* entering, const uint16_t* leaving,
                     int32_t pixels) {
    for (int32_t i = 0; i < pixels; ++i, sums += 4, entering += 4, leaving += 4) {
        const uint32_t in = entering[3] != 0, out = leaving[3] != 0;
        counts[i] += in - out;
        for (int32_t lane = 0; lane < 4; ++lane) sums[lane] += in * entering[lane] - out * leaving[lane];
    }
}

template <int32_t kLanes>
void SumFirstWindow(uint64_t* window, const uint32_t* sums, int32_t columns) {
    std::fill_n(window, kLanes, 0);
    for (int32_t x = 0; x < columns; ++x) {
        for (int32_t lane = 0; lane < kLanes; ++lane) window[lane] += sums[x * kLanes + lane];
    }
}

// From the window sums of one pixel to those of the next ones.
template <int32_t kLanes>
void SlideRight(uint64_t* window, const uint32_t* sums, int32_t columns, int32_t pixels) {
    const uint32_t* entering = sums + columns * kLanes;
    // Two loops, because only the second one depends on the pixel before.
    for (int32_t i = 0; i < pixels * kLanes; ++i) window[i + kLanes] = uint64_t{entering[i]} - sums[i];
    for (int32_t i = 0; i < pixels * kLanes; ++i) window[i + kLanes] += window[i];
}

// The inverse pixel counts of one chunk's windows, for each sample, and which samples are written.
template <class Kind>
struct Divisors {
    double inverse[kChunk * Kind::kLanes];
    typename Kind::Sample mask[kChunk * Kind::kLanes];
    bool full = false;  // no window reaches over the border, or has a pixel that does not count

    void Set(const BoxMeanRun& run, int32_t x, int32_t pixels, int32_t rows, const uint64_t* opaque) {
        const uint64_t area = static_cast<uint64_t>(rows) * (2 * run.radius + 1);
        uint64_t lacking = x < run.radius || x + pixels > run.width - run.radius;
        for (int32_t i = 0; Kind::kOpaqueOnly && i < pixels; ++i) lacking |= area - opaque[i];
        const bool wasFull = std::exchange(full, lacking == 0);
        if (wasFull && full) return;
        for (int32_t i = 0; i < pixels; ++i) {
            const int32_t right = std::min(run.width, x + i + run.radius + 1);
            const int32_t left = std::max(0, x + i - run.radius);
            const double all = 1.0 / (static_cast<double>(rows) * (right - left));
            const bool hasColour = !Kind::kOpaqueOnly || opaque[i] != 0;
            const double colours =
                Kind::kOpaqueOnly && hasColour ? 1.0 / static_cast<double>(opaque[i]) : all;
            for (int32_t lane = 0; lane < Kind::kLanes; ++lane) {
                inverse[i * Kind::kLanes + lane] = lane < 3 ? colours : all;
                mask[i * Kind::kLanes + lane] = (lane < 3 ? hasColour : Kind::kOpaqueOnly) ? -1 : 0;
            }
        }
    }
};

// The truncated quotient of a sum and a count, exact for every window; takes the inverse of the count.
int32_t TruncatedMean(uint64_t sum, double inverse) {
    // A plain conversion of 64-bit integers would keep the loop from being vectorised.
    constexpr double kTwoTo52 = 4503599627370496.0;
    const double exact = std::bit_cast<double>(sum | std::bit_cast<uint64_t>(kTwoTo52)) - kTwoTo52;
    return static_cast<int32_t>((exact + 0.5) * inverse);
}

// Divides the window sums of some pixels. Samples whose mask is 0 stay as they are.
template <class Kind>
void Divide(const uint64_t* sums, const Divisors<Kind>& by, typename Kind::Sample* out, int32_t pixels) {
    for (int32_t i = 0; i < pixels * Kind::kLanes; ++i) {
        const int32_t mean = TruncatedMean(sums[i], by.inverse[i]);
        const int32_t mask = Kind::kLanes == 1 ? -1 : by.mask[i];
        out[i] = static_cast<typename Kind::Sample>((out[i] & ~mask) | (mean & mask));
    }
}

// One row of output, from column sums that begin a column left of the first pixel's window.
template <class Kind>
void WriteMeans(const BoxMeanRun& run, const MVRECT& area, int32_t y, const uint32_t* sums,
                const uint32_t* counts, typename Kind::Sample* out) {
    constexpr int32_t kLanes = Kind::kLanes;
    const int32_t r = run.radius, side = 2 * r + 1;
    const int32_t rows = std::min(run.bottom, y + r + 1) - std::max(run.top, y - r);

    // Both begin with the sum left of the first pixel.
    uint64_t window[(kChunk + 1) * kLanes], opaque[kChunk + 1];
    SumFirstWindow<kLanes>(window, sums, side);
    if (Kind::kOpaqueOnly) SumFirstWindow<1>(opaque, counts, side);
    Divisors<Kind> divisors;
    for (int32_t x = area.left, pixels; x < area.right; x += pixels) {
        pixels = std::min(kChunk, area.right - x);
        SlideRight<kLanes>(window, sums, side, pixels);
        if (Kind::kOpaqueOnly) SlideRight<1>(opaque, counts, side, pixels);
        divisors.Set(run, x, pixels, rows, opaque + 1);
        Divide<Kind>(window + kLanes, divisors, out, pixels);
        std::copy_n(window + pixels * kLanes, kLanes, window);
        if (Kind::kOpaqueOnly) opaque[0] = opaque[pixels];
        sums += pixels * kLanes;
        counts += pixels;
        out += pixels * kLanes;
    }
}

template <class Kind>
HRESULT BoxMean(const RegionPart& part, Plane<const typename Kind::Sample> source,
                Plane<typename Kind::Sample> destination, const BoxMeanRun& run) {
    using Sample = typename Kind::Sample;
    const MVRECT& area = part.destination;
    const int32_t r = run.radius;

    // Columns outside the picture keep the sum 0, and rows outside it are rows of zeros.
    const int32_t before = std::max(0, r + 1 - area.left);
    const int32_t left = area.left - r - 1 + before, right = std::min(run.width, area.right + r);
    uint32_t* const sums = run.sums[part.index].template Data<uint32_t>();
    uint32_t* const counts = sums + static_cast<size_t>(area.Width() + 2 * r + 1) * Kind::kLanes;
    const auto* const noRow = run.zeros.template Data<const Sample>();
    const auto rowAt = [&](int32_t y) { return y >= run.top && y < run.bottom ? source.At(left, y) : noRow; };
    const auto slideDown = [&](const Sample* entering, const Sample* leaving) {
        if constexpr (Kind::kOpaqueOnly) {
            SlideDownOpaque(sums + before * 4, counts + before, entering, leaving, right - left);
        } else {
            SlideDown(sums + before * Kind::kLanes, entering, leaving, (right - left) * Kind::kLanes);
        }
    };

    for (int32_t y = area.top; y < area.bottom; ++y) {
        if (y == area.top && !run.continued) {
            for (int32_t first = y - r; first <= y + r; ++first) slideDown(rowAt(first), noRow);
        } else {
            slideDown(rowAt(y + r), rowAt(y - r - 1));
        }
        WriteMeans<Kind>(run, area, y, sums, counts, destination.At(area.left, y));
    }
    return S_OK;
}
