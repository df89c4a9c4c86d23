// One part of a blur in floating point. Each row is blurred across the rows first, then along itself.
template <class Sample>
HRESULT BlurInFloat(const RegionPart& part, Plane<const uint16_t> source, Plane<Sample> destination,
                    const GaussianRun<float, float>& run) {
    const MVRECT& area = part.destination;
    const int32_t r = run.radius, lastRow = source.height - 1;
    const float* const weights = run.weights.data();
    float* const line = run.MemoryOf(part);
    const auto keep = [](float value) { return value; };
    const auto round = [](float value) { return SaturatingCast<Sample>(value * kTimes<Sample> + 0.5f); };

    for (int32_t x = area.left, end; x < area.right; x = end) {
        end = std::min(x + kStrip, area.right);
        const int32_t left = std::max(0, x - r), right = std::min(source.width, end + r);
        for (int32_t y = area.top; y < area.bottom; ++y) {
            const auto across = [&](int32_t k) {
                const int32_t row = std::abs(y + k);
                return source.At(left, row > lastRow ? 2 * lastRow - row : row);
            };
            const auto along = [&](int32_t k) { return line + r + k; };
            WeighNeighbours(line + left - (x - r), right - left, weights, r, across, keep);
            MirrorEnds(line, x - r, end + r, source.width);
            WeighNeighbours(destination.At(x, y), end - x, weights, r, along, round);
        }
    }
    return S_OK;
}

struct WeightedSum {
    uint32_t sum = 0;
    uint32_t weight = 0;
};

// Sums the samples from `first` to `last` steps away from a place; at(k) is the one k steps away.
template <class At>
WeightedSum Weigh(const std::vector<uint32_t>& weights, int32_t first, int32_t last, At at) {
    WeightedSum result;
    for (int32_t k = first; k <= last; ++k) {
        const uint32_t weight = weights[std::abs(k)];
        result.sum += weight * at(k);
        result.weight += weight;
    }
    return result;
}

// One part of a blur with integer weights: rows are blurred along themselves into a ring of 2r + 1 rows, then
// across. Near the borders the weights inside the picture count for all.
template <class Sample>
HRESULT BlurInIntegers(const RegionPart& part, Plane<const uint16_t> source, Plane<Sample> destination,
                       const GaussianRun<uint32_t, uint16_t>& run) {
    const MVRECT& area = part.destination;
    const int32_t r = run.radius, width = source.width, height = source.height;
    const auto ringRow = [&](int32_t y) {
        return run.MemoryOf(part) + size_t{1} * width * (y % (2 * r + 1));
    };
    int32_t next = std::max(0, area.top - r);
    for (int32_t y = area.top; y < area.bottom; ++y) {
        for (; next < std::min(height, y + r + 1); ++next) {
            const uint16_t* const in = source.Row(next);
            uint16_t* const blurred = ringRow(next);
            for (int32_t x = 0; x < width; ++x) {
                const int32_t first = std::max(-r, -x), last = std::min(r, width - 1 - x);
                const auto [sum, weight] =
                    Weigh(run.weights, first, last, [&](int32_t k) { return in[x + k]; });
                const uint32_t mean = last - first == 2 * r ? sum / kWeightOfAll : sum / weight;
                blurred[x] = static_cast<uint16_t>(std::min(mean, 65535u));
            }
        }
        const int32_t first = std::max(-r, -y), last = std::min(r, height - 1 - y);
        for (int32_t x = 0; x < width; ++x) {
            const auto [sum, weight] =
                Weigh(run.weights, first, last, [&](int32_t k) { return ringRow(y + k)[x]; });
            destination.Row(y)[x] = static_cast<Sample>(uint64_t{kTimes<Sample>} * sum / weight);
        }
    }
    return S_OK;
}
