#include "effects/detail/dual_tree_wavelet.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <tuple>

#include "runtime/saturate.h"

namespace pixora {
namespace {

// The symmetric 9/7 filters of level 1 in 32768ths, from the centre outwards. Synthesis reads both bands
// woven into one line, so its taps come from the lowpass and the highpass filter in turn.
using HalfFilter = std::array<int32_t, 5>;
constexpr HalfFilter kAnalysisLow{27941, 12366, -3624, -781, 1239};
constexpr HalfFilter kAnalysisHigh{25837, -13700, -1333, 2114, 0};
constexpr HalfFilter kSynthesisAtLow{25837, -12366, -1333, 781, 0};
constexpr HalfFilter kSynthesisAtHigh{27941, 13700, -3624, -2114, 1239};

// The quarter-shift filters of the later levels, as tree a has them; tree b has them reversed.
constexpr int32_t kTaps = 8;
constexpr float kLow[kTaps] = {0.0351638384f, 0, -0.0883294195f, 0.233890325f, 0.760272384f,
                               0.587518275f,  0, -0.114301838f};
constexpr float kHigh[kTaps] = {-0.114301838f, 0, 0.587518275f,  -0.760272384f, 0.233890325f,
                                0.0883294195f, 0, -0.0351638384f};

enum Direction { kAcross, kDown };

// In each direction a tree has one of two phases: P and then tree a, or Q and then tree b.
constexpr bool HasSecondPhase(size_t tree, Direction direction) {
    return direction == kAcross ? tree >= 2 : tree % 2 == 1;
}

// Replaces each row or column of the plane's top left corner by what the filter makes of it.
template <class T>
void FilterLines(WaveletPlane<T>& plane, int32_t nHalvings, size_t tree, Direction direction,
                 void (*filter)(std::span<const T>, std::span<T>, bool bSecondPhase)) {
    const int32_t width = plane.nWidth >> nHalvings, height = plane.nHeight >> nHalvings;
    const int32_t length = direction == kAcross ? width : height;
    std::vector<T> in(length), out(length);
    for (int32_t line = 0; line < (direction == kAcross ? height : width); ++line) {
        const auto at = [&](int32_t i) -> T& {
            return direction == kAcross ? plane.At(i, line) : plane.At(line, i);
        };
        for (int32_t i = 0; i < length; ++i) in[i] = at(i);
        filter(in, out, HasSecondPhase(tree, direction));
        for (int32_t i = 0; i < length; ++i) at(i) = out[i];
    }
}

// Samples that share a tap are added first, and each product keeps its upper half. The line is mirrored about
// its first and its last sample.
int16_t Filter(std::span<const int16_t> line, int32_t centre, const HalfFilter& taps) {
    const int32_t last = static_cast<int32_t>(line.size()) - 1;
    int32_t sum = line[centre] * taps[0] >> 16;
    for (int32_t d = 1; d < std::ssize(taps); ++d) {
        const auto pair =
            static_cast<int16_t>(line[std::abs(centre - d)] + line[last - std::abs(last - centre - d)]);
        sum += pair * taps[d] >> 16;
    }
    return static_cast<int16_t>(2 * sum + 1);
}

// The first phase takes its lowpass samples at odd places, the second at even ones.
constexpr bool IsLow(int32_t i, bool bSecondPhase) {
    return (i % 2 == 0) == bSecondPhase;
}

constexpr int32_t PlaceInBands(int32_t i, int32_t length, bool bSecondPhase) {
    return i / 2 + (IsLow(i, bSecondPhase) ? 0 : length / 2);
}

void AnalyseFirst(std::span<const int16_t> line, std::span<int16_t> bands, bool bSecondPhase) {
    const auto length = static_cast<int32_t>(line.size());
    for (int32_t i = 0; i < length; ++i) {
        bands[PlaceInBands(i, length, bSecondPhase)] =
            Filter(line, i, IsLow(i, bSecondPhase) ? kAnalysisLow : kAnalysisHigh);
    }
}

void SynthesiseFirst(std::span<const int16_t> bands, std::span<int16_t> line, bool bSecondPhase) {
    const auto length = static_cast<int32_t>(line.size());
    std::vector<int16_t> woven(length);
    for (int32_t i = 0; i < length; ++i) woven[i] = bands[PlaceInBands(i, length, bSecondPhase)];
    for (int32_t i = 0; i < length; ++i)
        line[i] = Filter(woven, i, IsLow(i, bSecondPhase) ? kSynthesisAtLow : kSynthesisAtHigh);
}

// Calls use(place in the bands, place in the line, tap) for all taps of a later level. The line is periodic.
// The filters are orthonormal, so synthesis walks the same taps the other way.
template <class Use>
void ForEachTap(int32_t length, bool bTreeB, Use use) {
    const int32_t lowOffset = bTreeB ? 3 : 5, highOffset = bTreeB ? 5 : 3;
    for (int32_t j = 0; j < length / 2; ++j) {
        for (int32_t k = 0; k < kTaps; ++k) {
            const int32_t tap = bTreeB ? kTaps - 1 - k : k, start = 2 * j - k + kTaps * length;
            use(j, (start + lowOffset) % length, kLow[tap]);
            use(length / 2 + j, (start + highOffset) % length, kHigh[tap]);
        }
    }
}

void AnalyseLater(std::span<const float> line, std::span<float> bands, bool bTreeB) {
    std::ranges::fill(bands, 0.0f);
    ForEachTap(std::ssize(line), bTreeB, [&](int32_t j, int32_t i, float tap) { bands[j] += tap * line[i]; });
}

void SynthesiseLater(std::span<const float> bands, std::span<float> line, bool bTreeB) {
    std::ranges::fill(line, 0.0f);
    ForEachTap(std::ssize(line), bTreeB, [&](int32_t j, int32_t i, float tap) { line[i] += tap * bands[j]; });
}

// Calls mix(a, b) for the values at each place of trees 0 and 3, and of trees 1 and 2.
template <class T, class Mix>
void MixTrees(CDTCWTCoef& coef, WaveletPlane<T> CDTCWTPlane::* plane, Mix mix) {
    for (size_t tree = 0; tree < 2; ++tree) {
        std::vector<T>&a = (coef[tree].*plane).values, &b = (coef[3 - tree].*plane).values;
        for (size_t i = 0; i < a.size(); ++i) mix(a[i], b[i]);
    }
}

}  // namespace

CDTCWTCoef DTCWTForward(const WaveletPlane<int16_t>& plane, int32_t nLevels) {
    CDTCWTCoef coef;
    for (size_t tree = 0; tree < coef.size(); ++tree) {
        auto& [first, later] = coef[tree];
        first = plane;
        for (const Direction direction : {kDown, kAcross})
            FilterLines(first, 0, tree, direction, AnalyseFirst);

        later = {plane.nWidth / 2, plane.nHeight / 2};
        for (int32_t y = 0; y < later.nHeight; ++y) {
            for (int32_t x = 0; x < later.nWidth; ++x) later.At(x, y) = first.At(x, y) / 16.0f;
        }
        for (int32_t level = 2; level <= nLevels; ++level) {
            for (const Direction direction : {kAcross, kDown})
                FilterLines(later, level - 2, tree, direction, AnalyseLater);
        }
    }
    const auto combine = [](auto& a, auto& b) { std::tie(a, b) = std::pair(a + b, a - b); };
    MixTrees(coef, &CDTCWTPlane::first, combine);
    MixTrees(coef, &CDTCWTPlane::later, combine);
    return coef;
}

WaveletPlane<int16_t> DTCWTInverse(CDTCWTCoef coef, int32_t nLevels) {
    MixTrees(coef, &CDTCWTPlane::first, [](int16_t& a, int16_t& b) {
        a = static_cast<int16_t>(a + b) >> 1;
        b = static_cast<int16_t>(a - b);
    });
    MixTrees(coef, &CDTCWTPlane::later, [](float& a, float& b) {
        a = (a + b) * 0.5f;
        b = a - b;
    });
    for (size_t tree = 0; tree < coef.size(); ++tree) {
        auto& [first, later] = coef[tree];
        for (int32_t level = nLevels; level >= 2; --level) {
            for (const Direction direction : {kAcross, kDown})
                FilterLines(later, level - 2, tree, direction, SynthesiseLater);
        }
        for (int32_t y = 0; y < later.nHeight; ++y) {
            for (int32_t x = 0; x < later.nWidth; ++x)
                first.At(x, y) = SaturatingCast<int16_t>(later.At(x, y) * 16);
        }
        for (const Direction direction : {kAcross, kDown})
            FilterLines(first, 0, tree, direction, SynthesiseFirst);
    }
    WaveletPlane<int16_t> mean(coef[0].first.nWidth, coef[0].first.nHeight);
    for (size_t i = 0; i < mean.values.size(); ++i) {
        int32_t sum = 2;
        for (const CDTCWTPlane& tree : coef) sum += tree.first.values[i];
        mean.values[i] = static_cast<int16_t>(sum) >> 2;
    }
    return mean;
}

}  // namespace pixora
