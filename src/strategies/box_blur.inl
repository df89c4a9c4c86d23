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

// The sums of a window that slides to the right over the sums of columns, all lanes of a pixel at once.
template <class Sum, int32_t kLanes>
class Window {
public:
    Window(const uint32_t* sums, int32_t columns) : m_pLeaving(sums), m_pEntering(sums + columns * kLanes) {
        for (int32_t x = 0; x < columns; ++x) {
            Lanes column;
            Load(sums + x * kLanes, column);
            m_sums += column;
        }
    }

    // Gives the sums at each of the next pixels.
    void Slide(int32_t pixels, Sum* __restrict windows) {
        Lanes sums = m_sums;
#pragma GCC unroll 4
        for (int32_t i = 0; i < pixels * kLanes; i += kLanes) {
            Lanes entering, leaving;
            Load(m_pEntering + i, entering);
            Load(m_pLeaving + i, leaving);
            sums += entering - leaving;
            std::memcpy(windows + i, &sums, sizeof sums);
        }
        m_sums = sums;
        m_pEntering += pixels * kLanes;
        m_pLeaving += pixels * kLanes;
    }

private:
    using Lanes [[gnu::vector_size(kLanes * sizeof(Sum))]] = Sum;
    using Column [[gnu::vector_size(kLanes * sizeof(uint32_t))]] = uint32_t;

    static void Load(const uint32_t* sums, Lanes& lanes) {
        Column column;
        std::memcpy(&column, sums, sizeof column);
        lanes = __builtin_convertvector(column, Lanes);
    }

    const uint32_t *m_pLeaving, *m_pEntering;
    Lanes m_sums = {};
};

// The inverse pixel counts of one chunk's windows, for each sample, and which samples are written.
template <class Kind>
struct Divisors {
    double inverse[kChunk * Kind::kLanes];
    typename Kind::Sample mask[kChunk * Kind::kLanes];
    bool full = false;  // no window reaches over the border, or has a pixel that does not count

    template <class Sum>
    void Set(const BoxMeanRun& run, int32_t x, int32_t pixels, int32_t rows, const Sum* opaque) {
        const uint64_t area = static_cast<uint64_t>(rows) * (2 * run.radius + 1);
        uint64_t lacking = x < run.radius || x + pixels > run.width - run.radius;
        for (int32_t i = 0; Kind::kOpaqueOnly && i < pixels; ++i) lacking |= area - opaque[i];
        const bool wasFull = std::exchange(full, lacking == 0);
        if (wasFull && full) return;
        bool leavesColours = false;
        for (int32_t i = 0; i < pixels; ++i) {
            const int32_t right = std::min(run.width, x + i + run.radius + 1);
            const int32_t left = std::max(0, x + i - run.radius);
            const double all = 1.0 / (static_cast<double>(rows) * (right - left));
            const bool hasColour = !Kind::kOpaqueOnly || opaque[i] != 0;
            leavesColours |= !hasColour;
            const double colours =
                Kind::kOpaqueOnly && hasColour ? 1.0 / static_cast<double>(opaque[i]) : all;
            for (int32_t lane = 0; lane < Kind::kLanes; ++lane) {
                inverse[i * Kind::kLanes + lane] = lane < 3 ? colours : all;
                mask[i * Kind::kLanes + lane] = (lane < 3 ? hasColour : Kind::kOpaqueOnly) ? -1 : 0;
            }
        }
        if (leavesColours && !*run.pbLeavesColours) *run.pbLeavesColours = true;
    }
};

double AsDouble(int32_t sum) {
    return sum;
}

// A plain conversion of 64-bit integers would keep the loop from being vectorised.
double AsDouble(uint64_t sum) {
    constexpr double kTwoTo52 = 4503599627370496.0;
    return std::bit_cast<double>(sum | std::bit_cast<uint64_t>(kTwoTo52)) - kTwoTo52;
}

// Divides the window sums of some pixels. Samples whose mask is 0 stay as they are.
template <class Kind, class Sum>
void Divide(const Sum* sums, const Divisors<Kind>& by, typename Kind::Sample* out, int32_t pixels) {
    for (int32_t i = 0; i < pixels * Kind::kLanes; ++i) {
        // The half makes it the truncated quotient exactly, for every window.
        const auto mean = static_cast<int32_t>((AsDouble(sums[i]) + 0.5) * by.inverse[i]);
        const int32_t mask = Kind::kLanes == 1 ? -1 : by.mask[i];
        out[i] = static_cast<typename Kind::Sample>((out[i] & ~mask) | (mean & mask));
    }
}

// One row of output, from column sums that begin a column left of the first pixel's window. Meanwhile the
// rows that the next step needs are fetched.
template <class Kind, class Sum>
void WriteMeans(const BoxMeanRun& run, const MVRECT& area, int32_t y, const uint32_t* sums,
                const uint32_t* counts, typename Kind::Sample* out,
                const typename Kind::Sample* const (&upcoming)[3]) {
    constexpr int32_t kLanes = Kind::kLanes;
    const int32_t r = run.radius, side = 2 * r + 1;
    const int32_t rows = std::min(run.bottom, y + r + 1) - std::max(run.top, y - r);

    // Both begin left of the first pixel.
    Window<Sum, kLanes> samples(sums, side);
    Window<Sum, 1> opaquePixels(counts, Kind::kOpaqueOnly ? side : 0);
    Divisors<Kind> divisors;
    for (int32_t x = area.left, pixels; x < area.right; x += pixels) {
        pixels = std::min(kChunk, area.right - x);
        for (const auto* row : upcoming) platform::Prefetch(row, (x - area.left) * kLanes, kChunk * kLanes);
        Sum windows[kChunk * kLanes], opaque[kChunk];
        samples.Slide(pixels, windows);
        if (Kind::kOpaqueOnly) opaquePixels.Slide(pixels, opaque);
        divisors.Set(run, x, pixels, rows, opaque);
        Divide<Kind>(windows, divisors, out, pixels);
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

    // Narrow sums are faster, and hold 16-bit samples up to a radius of 90.
    const double side = 2.0 * r + 1;
    const bool isNarrow =
        side * side * std::numeric_limits<Sample>::max() <= std::numeric_limits<int32_t>::max();
    const auto writeMeans = isNarrow ? WriteMeans<Kind, int32_t> : WriteMeans<Kind, uint64_t>;

    for (int32_t y = area.top; y < area.bottom; ++y) {
        if (y == area.top && !run.continued) {
            for (int32_t first = y - r; first <= y + r; ++first) slideDown(rowAt(first), noRow);
        } else {
            slideDown(rowAt(y + r), rowAt(y - r - 1));
        }
        const int32_t next = std::min(y + 1, area.bottom - 1);
        writeMeans(run, area, y, sums, counts, destination.At(area.left, y),
                   {destination.At(area.left, next), rowAt(next + r), rowAt(next - r - 1)});
    }
    return S_OK;
}
