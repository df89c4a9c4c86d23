// Lookups and branches do not come in vectors, so rows are taken in strips, one loop after another.
constexpr int32_t kStrip = 256;

// Counts the edges of each range. Neighbours mostly belong to the same one.
HRESULT CountEdges(const RegionPart& part, Plane<const uint16_t> luma, Plane<const int32_t> image,
                   const EdgeCount& count) {
    RangeCount& result = count.parts[part.index];
    const float ranges = 1.0f / static_cast<float>(count.nStep);
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kStrip) {
            const int32_t length = std::min(kStrip, part.source.right - x);
            const uint16_t* const L = luma.At(x, y);
            const int32_t* const blurred = image.At(x, y);
            int32_t range[kStrip], lowest = INT32_MAX, highest = 0;
            for (int32_t i = 0; i < length; ++i) {
                const int32_t edge = std::abs(L[i] - blurred[i] / 10);
                lowest = std::min(lowest, edge);
                highest = std::max(highest, edge);
                // The half keeps edges on a divider clear of rounding errors.
                range[i] = static_cast<int32_t>((static_cast<float>(edge) + 0.5f) * ranges);
            }
            result.nMinEdge = std::min(result.nMinEdge, lowest);
            result.nMaxEdge = std::max(result.nMaxEdge, highest);
            if (lowest / count.nStep == highest / count.nStep) {
                result.Add(range[0], length);
            } else {
                for (int32_t i = 0; i < length; ++i) result.Add(range[i], 1);
            }
        }
    }
    return S_OK;
}

// Replaces ten times the blur by ten times the edge.
HRESULT FindEdges(const RegionPart& part, Plane<const uint16_t> luma, Plane<int32_t> image,
                  const EdgeScale& scale) {
    const int32_t left = part.destination.left, width = part.destination.Width();
    const int32_t first = scale.nFirst;
    const float slope = scale.fSlope, start = scale.fStart;
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        const uint16_t* const __restrict L = luma.At(left, y);
        int32_t* const __restrict out = image.At(left, y);
        for (int32_t i = 0; i < width; ++i) {
            const int32_t edge = 10 * L[i] - out[i];
            const int32_t size = std::abs(edge);
            const auto strong = SaturatingCast<int32_t>(static_cast<float>(size - first) * slope + start);
            const int32_t limited = size > first ? strong : size;
            out[i] = edge < 0 ? -limited : limited;
        }
    }
    return S_OK;
}

HRESULT MapEdges(const RegionPart& part, Plane<const int32_t> image, Plane<uint16_t> mask,
                 const MaskCurve& curve) {
    const double highest = curve.nBoundary;
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        for (int32_t x = part.destination.left; x < part.destination.right; x += kStrip) {
            const int32_t length = std::min(kStrip, part.destination.right - x);
            const int32_t* const edges = image.At(x, y);
            uint16_t* const out = mask.At(x, y);
            int32_t index[kStrip];
            for (int32_t i = 0; i < length; ++i) {
                const double strength = std::abs(edges[i]) * curve.dScale;
                index[i] = static_cast<int32_t>(std::min(strength, highest));
            }
            for (int32_t i = 0; i < length; ++i) out[i] = static_cast<uint16_t>(curve.table[index[i]]);
        }
    }
    return S_OK;
}

// Replaces a strip of lightness values by value(i).
template <class Value>
inline void Store(uint16_t* L, int32_t count, float highest, Value value) {
    for (int32_t i = 0; i < count; ++i) {
        L[i] = static_cast<uint16_t>(static_cast<int32_t>(std::clamp(value(i), 0.0f, highest)));
    }
}

inline void SharpenLuma(uint16_t* __restrict L, const int32_t* __restrict edges,
                        const uint16_t* __restrict mask, int32_t count, const Sharpening& how) {
    const float highest = static_cast<float>(how.nBoundary), weakest = 0.9f * how.fThreshold,
                offset = how.fThreshold / 2;
    const auto detail = [=](int32_t i) {
        const float edge = static_cast<float>(edges[i]) * 0.1f;
        const float size = std::fabs(edge);
        return size >= weakest ? std::copysign(size - offset, edge) : 0.0f;
    };
    const float gain = how.fGain, grey = how.fGrey;
    if (how.nOutputMode == OUTPUT_EDGES || how.nOutputMode == OUTPUT_EDGES_TOO) {
        Store(L, count, highest, [=](int32_t i) { return detail(i) * 16 + grey; });
    } else if (how.nOutputMode == OUTPUT_MASK) {
        Store(L, count, highest, [=](int32_t i) { return mask ? mask[i] : highest; });
    } else if (mask) {
        const float share = gain / highest;
        Store(L, count, highest, [=](int32_t i) { return L[i] + share * mask[i] * detail(i); });
    } else {
        Store(L, count, highest, [=](int32_t i) { return L[i] + gain * detail(i); });
    }
}

inline void Sharpen(const RowStrip& strip, const Sharpening& how) {
    LumiStrip lumi;
    lumi.Read(strip.pixels, strip.count, how.nBoundary);
    SharpenLuma(lumi.luma, how.edges.At(strip.x, strip.y),
                how.mask.first ? how.mask.At(strip.x, strip.y) : nullptr, strip.count, how);
    if (how.nOutputMode == OUTPUT_COLOUR) return lumi.Write(strip.pixels, strip.count, how.nBoundary);
    uint16_t* pixel = strip.pixels;
    for (int32_t i = 0; i < strip.count; ++i, pixel += 4) std::fill_n(pixel, 3, lumi.luma[i]);
}
