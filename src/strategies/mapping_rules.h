// How a mapping table is laid onto one pixel. Free of branches, so that a loop over pixels becomes vector
// code.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>

namespace pixora {

// The samples of a pixel, or what they are mapped to.
struct Bgr {
    int32_t b, g, r;
};

// A finished curve, as an adjuster hands it out and pixels are mapped by it. It is 128 KB large, so hand it
// on by reference.
struct RuleTable {
    uint16_t entry[65536];
    int32_t nBoundary;        // largest sample and entry, 1...65535
    int32_t nWhiteClipIndex;  // first sample that becomes nBoundary, or nBoundary
    int32_t nBlackClipIndex;  // last sample that becomes 0, or 0

    Bgr Map(Bgr pixel) const { return {entry[pixel.b], entry[pixel.g], entry[pixel.r]}; }

    // Those for samples from 0 to the boundary.
    std::span<const uint16_t> Entries() const { return {entry, size_t{1} + nBoundary}; }
};

// Where a middle value goes that keeps its place between min and max while these become newMin and newMax,
// rounded half up from newMin. The quotient of doubles is exact enough to round as the true one would, and
// other than that of integers has vector instructions.
inline int32_t PlaceBetween(int32_t min, int32_t mid, int32_t max, int32_t newMin, int32_t newMax) {
    const double way = static_cast<double>(mid - min) * (newMax - newMin) / std::max(max - min, 1);
    return newMin + static_cast<int32_t>(way + std::copysign(0.5, way));
}

// The samples of a pixel by size, each with what it is mapped to. Equal samples are mapped alike.
struct SortedPixel {
    Bgr pixel, mapped;
    int32_t max, mid, min;
    int32_t mappedMax, mappedMid, mappedMin;

    SortedPixel(Bgr samples, Bgr entries) : pixel(samples), mapped(entries) {
        const auto& [b, g, r] = pixel;
        const int32_t low = std::min(b, g), high = std::max(b, g);
        max = std::max(high, r);
        min = std::min(low, r);
        mid = b + g + r - max - min;
        mappedMax = b == max ? mapped.b : g == max ? mapped.g : mapped.r;
        mappedMin = b == min ? mapped.b : g == min ? mapped.g : mapped.r;
        mappedMid = mapped.b + mapped.g + mapped.r - mappedMax - mappedMin;
    }

    int32_t HueKeepingMid() const { return PlaceBetween(min, mid, max, mappedMin, mappedMax); }

    // The pixel with its largest and smallest sample mapped and newMid between them.
    Bgr Mapped(int32_t newMid) const {
        return {pixel.b == mid ? newMid : mapped.b, pixel.g == mid ? newMid : mapped.g,
                pixel.r == mid ? newMid : mapped.r};
    }

    // The same, but the middle sample stays between where it was and where the table alone would send it.
    Bgr MappedWithinTable(int32_t newMid) const {
        const int32_t low = std::min(mid, mappedMid), high = std::max(mid, mappedMid);
        return Mapped(std::clamp(newMid, low, high));
    }
};

// Keeps the hue whatever the table says about the middle sample.
inline Bgr FixHue(const RuleTable&, Bgr pixel, Bgr mapped) {
    const SortedPixel sorted(pixel, mapped);
    return sorted.Mapped(sorted.HueKeepingMid());
}

inline Bgr AvoidHueShiftEX(const RuleTable&, Bgr pixel, Bgr mapped) {
    const SortedPixel sorted(pixel, mapped);
    return sorted.MappedWithinTable(sorted.HueKeepingMid());
}

// As AvoidHueShiftEX, but where the table clips, the middle sample leaves the hue for its own mapped value:
// the less is left between the two others, the more.
inline Bgr AvoidHueShift(const RuleTable& table, Bgr pixel, Bgr mapped) {
    const SortedPixel s(pixel, mapped);
    const int32_t hueKept = s.HueKeepingMid();
    const int32_t span = s.mappedMax - s.mappedMin;
    const bool raised = s.mappedMid >= s.mid;
    const int32_t beyondClip = raised ? s.max - table.nWhiteClipIndex : table.nBlackClipIndex - s.min;

    const int32_t from = raised ? hueKept : s.mappedMid;
    const int32_t to = raised ? s.mappedMid : hueKept;
    const int32_t share = raised ? table.nBoundary - span : span;
    const double way = static_cast<double>(share) * (to - from) + (table.nBoundary + 1) / 2;
    const int32_t pulled = from + static_cast<int32_t>(way / table.nBoundary);
    return s.MappedWithinTable(beyondClip > 0 ? pulled : hueKept);
}

}  // namespace pixora
