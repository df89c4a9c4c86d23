// Masks for the pictures of colour_testing.h.
#pragma once

#include <random>
#include <vector>

#include "effects/colour/colour_testing.h"
#include "runtime/copy_plane.h"
#include "runtime/rect.h"
#include "tasks/mask_testing.h"
#include "tasks/masked_strips.h"

namespace pixora::testing {

struct TestMasks {
    TestMask& Add(TestMask mask) {
        views.push_back(mask.View());
        return masks.emplace_back(std::move(mask));
    }

    std::vector<TestMask> masks;
    std::vector<MaskView> views;
};

// Of one pixel each, with a maximum of 255 unless it is given.
inline TestMasks EvenMasks(const std::vector<int32_t>& samples, const std::vector<int32_t>& maxima = {}) {
    TestMasks made;
    for (size_t i = 0; i < samples.size(); ++i)
        made.Add({1, 1, i < maxima.size() ? maxima[i] : 255, samples[i]});
    return made;
}

// For ExpectMapsNoiseAs. A third of the rows is empty, and so are a third of the other samples.
inline TestMasks NoiseMasks(const std::vector<int32_t>& maxima) {
    TestMasks made;
    std::minstd_rand random(5);
    for (const int32_t maximum : maxima) {
        TestMask& mask = made.Add({kNoiseWidth, kNoiseHeight, maximum});
        for (int32_t y = 0; y < kNoiseHeight; ++y) {
            if (random() % 3 == 0) continue;
            for (int32_t x = 0; x < kNoiseWidth; ++x) {
                mask.Set(x, y, std::clamp<int32_t>(random() % (3 * maximum) - maximum, 0, maximum));
            }
        }
    }
    return made;
}

// The same, but only in three bands of columns with whole tiles between them.
inline TestMasks IslandMasks(const std::vector<int32_t>& maxima) {
    TestMasks made = NoiseMasks(maxima);
    for (TestMask& mask : made.masks) {
        mask.Fill({32, 0, 96, kNoiseHeight}, 0);
        mask.Fill({160, 0, 288, kNoiseHeight}, 0);
    }
    return made;
}

// For engines that work in place: the output with the pixels of the input, as a block of a square picture.
inline BlockWithMargin CopiedBlock(const PixelBuffer& in, const PixelBuffer& out, int32_t nPictureSide) {
    if (in.pBuffer != out.pBuffer) CopyPlane(Plane<const uint16_t>(in.View()), out.View());
    return {out, out.Rect(), nPictureSide, nPictureSide};
}

inline int32_t NaiveShare(int32_t amount, const TestMask& mask, int32_t x, int32_t y) {
    const int32_t maximum = mask.View().nChannelBoundary;
    return (amount * mask.At(x, y) + (maximum + 1) / 2) / maximum;
}

// Of at(x, y) within the noise picture.
template <class At>
int32_t NaiveBoxMean(int32_t x, int32_t y, int32_t radius, At at) {
    const MVRECT window = GrowWithin({x, y, x + 1, y + 1}, radius, {0, 0, kNoiseWidth, kNoiseHeight});
    int32_t sum = 0;
    for (int32_t v = window.top; v < window.bottom; ++v) {
        for (int32_t u = window.left; u < window.right; ++u) sum += at(u, v);
    }
    return sum / (window.Width() * window.Height());
}

}  // namespace pixora::testing
