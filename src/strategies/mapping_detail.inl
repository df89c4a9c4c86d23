// One number for each pixel of a strip. Each loop over them either calculates, in vectors, or looks up.
template <class T = int32_t>
using Numbers = T[PixelStrip::kSize];

// The samples of a strip by size.
struct SortedStrip {
    Numbers<> max, mid, min;

    void Sort(const PixelStrip& strip) {
        for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
            const int32_t b = strip.b[i], g = strip.g[i], r = strip.r[i];
            max[i] = std::max(std::max(b, g), r);
            min[i] = std::min(std::min(b, g), r);
            mid[i] = b + g + r - max[i] - min[i];
        }
    }

    // Puts each where the sample of its rank stands. Among equal ones the largest is the first in the pixel,
    // then the smallest.
    void Replace(PixelStrip& __restrict strip, int32_t nBoundary) const {
        for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
            const int32_t b = strip.b[i], g = strip.g[i], r = strip.r[i];
            const int32_t high = max[i], middle = mid[i], low = min[i];
            const int32_t blue = b >= std::max(g, r) ? high : b <= std::min(g, r) ? low : middle;
            const int32_t red = r > std::max(b, g) ? high : r < std::min(b, g) ? low : middle;
            const int32_t green = (g > b) & (g >= r)                             ? high
                                  : ((b >= std::max(g, r)) | (g < b)) & (g <= r) ? low
                                                                                 : middle;
            strip.Set(i, {std::min(blue, nBoundary), std::min(green, nBoundary), std::min(red, nBoundary)});
        }
    }
};

// The entries of an exponential table for some logarithms, and 0 for those up to 0.
template <class T>
inline void Exponentials(const T* table, const Numbers<double>& logarithms, Numbers<T>& powers) {
    Numbers<> index;
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
        const double place = logarithms[i] * kExponentialScale + 0.5, above0 = place > 0 ? place : 0;
        index[i] = static_cast<int32_t>(above0 < 65535 ? above0 : 65535);
    }
    LookUp(table, index, PixelStrip::kSize, powers);
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) powers[i] = logarithms[i] > 0 ? powers[i] : 0;
}

inline double SaturationOf(int32_t max, int32_t min) {
    return max ? static_cast<double>(max - min) / std::max(max, 1) : 0;
}

// Round for levels from 0 on, in a form that becomes vector code.
inline int32_t RoundedLevel(double level) {
    return static_cast<int32_t>(std::min(std::max(level, 0.0) + 0.5, kHighestLevel));
}

inline void Brighten(const WeightMapping& mapping, const Numbers<>& mapped, const Numbers<double>& gradient,
                     Numbers<>& brightened) {
    Numbers<double> logarithms;
    LookUp(mapping.powers.logarithm, mapped, PixelStrip::kSize, logarithms);
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) logarithms[i] += gradient[i] * mapping.dWeight;
    Exponentials(mapping.powers.exponential, logarithms, brightened);
}

// Maps pixels by the gradient there, from 0 to 1.
inline void MapSorted(const WeightMapping& mapping, const SortedStrip& was, const Numbers<double>& gradient,
                      SortedStrip& __restrict now) {
    const double boundary = mapping.table.nBoundary;
    Numbers<> mappedMax, mappedMid, index, wanted, weight;
    LookUp(mapping.table.entry, was.max, PixelStrip::kSize, mappedMax);
    LookUp(mapping.table.entry, was.mid, PixelStrip::kSize, mappedMid);
    Brighten(mapping, mappedMax, gradient, now.max);
    Brighten(mapping, mappedMid, gradient, now.mid);

    Numbers<double> saturations;
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
        saturations[i] = SaturationOf(was.max[i], was.min[i]);
        index[i] = static_cast<int32_t>(saturations[i] * boundary + 0.5);
    }
    LookUp(mapping.saturation.mapping, index, PixelStrip::kSize, wanted);
    LookUp(mapping.saturation.weighting, was.max, PixelStrip::kSize, weight);
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
        const int32_t max = was.max[i], mid = was.mid[i], min = was.min[i];
        const int32_t lifted = max < mappedMax[i] ? -1 : 0;
        const int32_t newMax = std::max(now.max[i], max & lifted),
                      newMid = std::max(now.mid[i], mid & lifted);
        const double gained = 1 - static_cast<double>(max) / std::max(newMax, 1);
        const int32_t counts = newMax ? weight[i] & lifted : 0;
        const double saturation =
            saturations[i] + (wanted[i] / boundary - saturations[i]) * gained * counts / boundary;
        const int32_t newMin = std::min(RoundedLevel(newMax * (1 - saturation)), newMid);
        const int32_t hueKept = PlaceBetween(min, mid, max, newMin, newMax);
        now.max[i] = newMax;
        now.mid[i] = max != min ? hueKept : newMid;
        now.min[i] = newMin;
    }
}

inline void BringOutDetail(const LevelsMapping& mapping, const Numbers<>& samples,
                           const Numbers<double>& weights, Numbers<>& __restrict detailed) {
    const DetailLevels& levels = mapping.levels;
    const double boundary = mapping.table.nBoundary;
    Numbers<> spread, mapped;
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
        const double level = (samples[i] - levels.dLow) * mapping.dScale;
        spread[i] = static_cast<int32_t>(std::min(std::max(level, 0.0), boundary) + 0.5);
    }
    Numbers<double> weighting, logarithms, powers;
    LookUp(mapping.table.entry, spread, PixelStrip::kSize, mapped);
    LookUp(levels.dWeightingTable, spread, PixelStrip::kSize, weighting);
    LookUp(levels.dLogTable, mapped, PixelStrip::kSize, logarithms);
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) logarithms[i] += weighting[i] * weights[i];
    Exponentials(levels.dExpTable, logarithms, powers);
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
        detailed[i] = RoundedLevel((powers[i] - mapping.dBase) * mapping.dFactor + levels.dLow);
    }
}

inline void MapSorted(const LevelsMapping& mapping, const SortedStrip& was, const Numbers<double>& gradient,
                      SortedStrip& __restrict now) {
    Numbers<double> weights;
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) weights[i] = gradient[i] * mapping.levels.dAmount / 10.0;
    BringOutDetail(mapping, was.max, weights, now.max);
    BringOutDetail(mapping, was.mid, weights, now.mid);
    BringOutDetail(mapping, was.min, weights, now.min);
    Numbers<> mappedMax;
    LookUp(mapping.table.entry, was.max, PixelStrip::kSize, mappedMax);
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
        const int32_t max = was.max[i], mid = was.mid[i], min = was.min[i];
        const int32_t lifted = max < mappedMax[i] ? -1 : 0;
        const int32_t newMax = std::max(now.max[i], max & lifted),
                      newMid = std::max(now.mid[i], mid & lifted);
        const double saturation =
            0.4 * SaturationOf(newMax, std::max(now.min[i], min & lifted)) + 0.6 * SaturationOf(max, min);
        const int32_t newMin = RoundedLevel(newMax * (1 - saturation));
        const int32_t hueKept = PlaceBetween(min, mid, max, newMin, newMax);
        const int32_t within = std::min(std::max(hueKept, std::min(newMid, mid)), std::max(newMid, mid));
        now.max[i] = newMax;
        now.mid[i] = max != min ? within : newMid;
        now.min[i] = newMin;
    }
}

template <class Mapping>
HRESULT MapByGradient(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                      const Mapping& mapping) {
    const double boundary = mapping.table.nBoundary;
    Numbers<double> gradient = {};
    return ChangeSamples(part, source, destination,
                         [&](PixelStrip& strip, int32_t count, int32_t x, int32_t y) {
                             const uint16_t* const samples = mapping.gradient.At(x, y);
                             for (int32_t i = 0; i < count; ++i)
                                 gradient[i] = samples[i * mapping.gradient.step] / boundary;
                             SortedStrip was, now;
                             was.Sort(strip);
                             MapSorted(mapping, was, gradient, now);
                             now.Replace(strip, mapping.table.nBoundary);
                         });
}
