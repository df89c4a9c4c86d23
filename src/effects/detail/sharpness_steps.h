// What lies between the passes of sharpening over the pixels.
#pragma once

#include <span>

#include "effects/detail/sharpness.h"

namespace pixora {

enum SharpnessOutput : int32_t {
    OUTPUT_COLOUR,     // the sharpened picture
    OUTPUT_LIGHTNESS,  // all others are grey
    OUTPUT_EDGES,
    OUTPUT_EDGES_TOO,
    OUTPUT_MASK,
};

// What one part of a picture adds to the analysis.
struct alignas(64) RangeCount {
    int32_t nMaxEdge;
    int32_t nMinEdge;
    uint32_t nRangeNumber[SharpnessInfo::kRanges] = {};

    void Add(int32_t nRange, uint32_t nEdges) {
        if (nRange < SharpnessInfo::kRanges) nRangeNumber[nRange] += nEdges;
    }
};

// Edges above nFirst rise by fSlope from fStart on. All in tenths.
struct EdgeScale {
    int32_t nFirst;
    float fStart, fSlope;
};

struct Sharpening {
    Plane<const int32_t> edges;
    Plane<const uint16_t> mask;  // empty without one
    int32_t nBoundary;
    float fGain;
    float fThreshold;
    float fGrey;
    int32_t nOutputMode;
};

// Sets the dividers of an analysis that has none yet. Answers the width of a range.
int32_t BeginCounting(int32_t nBoundary, SharpnessInfo& info);

// Adds what the parts have counted, and finds pivot and bound anew.
void SumUp(std::span<const RangeCount> parts, SharpnessInfo& info);

// The analysis of a picture from those of its tiles.
SharpnessInfo Join(std::span<const SharpnessInfo> tiles);

EdgeScale EdgeScaleOf(const SharpnessInfo& info);

// E_INVALIDARG for a setting out of range.
HRESULT PlanSharpening(int32_t nBoundary, const IntPixelBuffer& image, const PixelBuffer& mask,
                       const CSharpenSetting& setting, const SharpnessInfo& info, Sharpening& how);

}  // namespace pixora
