// The entry of an exponential table for x, and 0 for x up to 0.
template <class T>
T Exponential(const T* table, double x) {
    if (!(x > 0)) return 0;
    const double index = x * kExponentialScale + 0.5;
    return table[index < 65535 ? static_cast<int32_t>(index) : 65535];
}

// Maps a pixel by the gradient there, from 0 to 1.
void MapPixel(const WeightMapping& mapping, const uint16_t* in, uint16_t* out, double gradient) {
    const RuleTable& table = mapping.table;
    const ChannelOrder c(in);
    const int32_t max = in[c.max], mid = in[c.mid], min = in[c.min];
    const int32_t mappedMax = table.entry[max];
    const double weight = gradient * mapping.dWeight;
    const auto brightened = [&](int32_t mapped) {
        return Exponential(mapping.powers.exponential, mapping.powers.logarithm[mapped] + weight);
    };
    int32_t newMax = brightened(mappedMax);
    int32_t newMid = brightened(table.entry[mid]);
    double saturation = max ? static_cast<double>(max - min) / max : 0;
    if (max < mappedMax) {
        newMax = std::max(newMax, max);
        newMid = std::max(newMid, mid);
        const double left = newMax ? static_cast<double>(max) / newMax : 1;
        const double boundary = table.nBoundary;
        const double wanted =
            mapping.pnSatMappingTable[static_cast<int32_t>(saturation * boundary + 0.5)] / boundary;
        saturation += (wanted - saturation) * (1 - left) * mapping.pnSatWeightingTable[max] / boundary;
    }
    const int32_t newMin = std::min(Round(std::max(newMax * (1 - saturation), 0.0)), newMid);
    if (max != min) newMid = PlaceBetween(min, mid, max, newMin, newMax);
    c.Write(out, newMax, newMid, newMin, table.nBoundary);
}

void MapPixel(const LevelsMapping& mapping, const uint16_t* in, uint16_t* out, double gradient) {
    const RuleTable& table = mapping.table;
    const DetailLevels& levels = mapping.levels;
    const ChannelOrder c(in);
    const int32_t max = in[c.max], mid = in[c.mid], min = in[c.min];
    const double weight = gradient * levels.dAmount / 10.0;
    const double boundary = table.nBoundary;
    const auto detailed = [&](int32_t sample) {
        const double spread = std::min(std::max((sample - levels.dLow) * mapping.dScale, 0.0), boundary);
        const auto i = static_cast<int32_t>(spread + 0.5);
        const double power = Exponential(
            levels.dExpTable, levels.dWeightingTable[i] * weight + levels.dLogTable[table.entry[i]]);
        return Round(std::max((power - mapping.dBase) * mapping.dFactor + levels.dLow, 0.0));
    };
    int32_t newMax = detailed(max), newMid = detailed(mid), newMin = detailed(min);
    if (max < table.entry[max]) {
        newMax = std::max(newMax, max);
        newMid = std::max(newMid, mid);
        newMin = std::max(newMin, min);
    }
    const double newSaturation = newMax ? (static_cast<double>(newMax) - newMin) / newMax : 0;
    const double oldSaturation = max ? static_cast<double>(max - min) / max : 0;
    const double saturation = 0.4 * newSaturation + 0.6 * oldSaturation;
    newMin = Round(std::max(newMax * (1 - saturation), 0.0));
    if (max != min) {
        const int32_t hueKept = PlaceBetween(min, mid, max, newMin, newMax);
        newMid = std::min(std::max(hueKept, std::min(newMid, mid)), std::max(newMid, mid));
    }
    c.Write(out, newMax, newMid, newMin, table.nBoundary);
}

template <class Mapping>
HRESULT MapByGradient(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                      const Mapping& mapping) {
    if (source.step < 3 || destination.step < 3) return E_INVALIDARG;
    const double boundary = mapping.table.nBoundary;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const uint16_t* in = source.At(part.source.left, y);
        uint16_t* out = destination.At(part.source.left, y);
        const uint16_t* gradient = mapping.gradient.At(part.source.left, y);
        for (int32_t x = part.source.left; x < part.source.right; ++x) {
            MapPixel(mapping, in, out, *gradient / boundary);
            in += source.step;
            out += destination.step;
            gradient += mapping.gradient.step;
        }
    }
    return S_OK;
}
