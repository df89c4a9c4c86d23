// How a mapping table is laid onto one pixel. Free of branches, so that a loop over pixels becomes vector
// code.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace pixora {

// The samples of a pixel, or what they are mapped to.
struct Bgr {
    int32_t b, g, r;
};

// A copy of an adjuster's mapping table as the rules read it. It is 128 KB large, so hand it on by reference.
struct RuleTable {
    uint16_t entry[65536];
    int32_t nBoundary;        // largest sample and entry, 1...65535
    int32_t nWhiteClipIndex;  // first sample that becomes nBoundary, or nBoundary
    int32_t nBlackClipIndex;  // last sample that becomes 0, or 0

    Bgr Map(Bgr pixel) const { return {entry[pixel.b], entry[pixel.g], entry[pixel.r]}; }
};

// Where a middle value goes that keeps its place between min and max while these become newMin and newMax,
// rounded half up from newMin. Division of doubles is exact here and, other than that of integers, has vector
// instructions.
inline int32_t PlaceBetween(int32_t min, int32_t mid, int32_t max, int32_t newMin, int32_t newMax) {
    const int32_t range = std::max(max - min, 1);
    const double way = static_cast<double>(mid - min) * std::abs(newMax - newMin) + range / 2;
    const auto steps = static_cast<int32_t>(way / range);
    return newMax >= newMin ? newMin + steps : newMin - steps;
}

// The samples of a pixel by size, each with what it is mapped to.
struct SortedPixel {
    int32_t max, mid, min;
    int32_t mappedMax, mappedMid, mappedMin;

    SortedPixel(Bgr pixel, Bgr mapped)
        : max(std::max(std::max(pixel.b, pixel.g), pixel.r)),
          min(std::min(std::min(pixel.b, pixel.g), pixel.r)),
          mappedMax(pixel.b == max   ? mapped.b
                    : pixel.g == max ? mapped.g
                                     : mapped.r),
          mappedMin(pixel.b == min   ? mapped.b
                    : pixel.g == min ? mapped.g
                                     : mapped.r) {
        mid = pixel.b + pixel.g + pixel.r - max - min;
        mappedMid = mapped.b + mapped.g + mapped.r - mappedMax - mappedMin;
    }

    int32_t HueKeepingMid() const { return PlaceBetween(min, mid, max, mappedMin, mappedMax); }

    // The pixel with its largest and smallest sample mapped and newMid between them.
    Bgr Mapped(Bgr pixel, int32_t newMid) const {
        const auto place = [&](int32_t sample) {
            return sample == max ? mappedMax : sample == min ? mappedMin : newMid;
        };
        return {place(pixel.b), place(pixel.g), place(pixel.r)};
    }

    // The same, but the middle sample stays between where it was and where the table alone would send it.
    Bgr MappedWithinTable(Bgr pixel, int32_t newMid) const {
        const int32_t low = std::min(mid, mappedMid), high = std::max(mid, mappedMid);
        return Mapped(pixel, std::min(std::max(newMid, low), high));
    }
};

// Keeps the hue whatever the table says about the middle sample.
inline Bgr FixHue(const RuleTable&, Bgr pixel, Bgr mapped) {
    const SortedPixel sorted(pixel, mapped);
    return sorted.Mapped(pixel, sorted.HueKeepingMid());
}

inline Bgr AvoidHueShiftEX(const RuleTable&, Bgr pixel, Bgr mapped) {
    const SortedPixel sorted(pixel, mapped);
    return sorted.MappedWithinTable(pixel, sorted.HueKeepingMid());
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
    return s.MappedWithinTable(pixel, beyondClip > 0 ? pulled : hueKept);
}

}  // namespace pixora
