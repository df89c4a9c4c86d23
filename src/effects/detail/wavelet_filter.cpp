/*
 * Removes noise from the luma of a picture with samples up to 255. The pixels become three byte
 * planes of YUV, the luma plane is padded and taken through a wavelet transform of four levels,
 * weak coefficients are shrunk, and the inverse is written back. Chroma passes through with no
 * more than rounding. Each level is judged with the energy of its parent, so energies are computed
 * before a coefficient changes.
 */
#include "effects/detail/wavelet_filter.h"

#include <algorithm>
#include <cmath>

#include "effects/detail/dual_tree_wavelet.h"
#include "runtime/check.h"
#include "runtime/guarded.h"
#include "runtime/round.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

constexpr int32_t kLevels = 4;

int32_t PaddedSide(int32_t side) {
    // Each level halves the side, so it must divide by 16: 50 becomes 64. The least, 48, leaves 3
    // at the last level.
    constexpr int32_t kStep = 1 << kLevels, kLeast = 48;
    return std::max((side + kStep - 1) / kStep * kStep, kLeast);
}

// The place in a line that is continued by its mirror images.
int32_t Reflect(int32_t i, int32_t length) {
    // The border sample is repeated: with length 10, place 10 reads 9 and 12 reads 7. The
    // remainder is needed because a small picture is mirrored more than once to fill 48, so place
    // 25 reads 5.
    i %= 2 * length;
    return i < length ? i : 2 * length - 1 - i;
}

// Calls visit(x, y) for the three detail quadrants of the level that fills this much of a plane.
template <class Visit>
void ForEachDetail(int32_t width, int32_t height, Visit visit) {
    for (int32_t y = 0; y < height; ++y) {
        // The upper rows start at the middle, which leaves out the top left quadrant.
        for (int32_t x = y < height / 2 ? width / 2 : 0; x < width; ++x) visit(x, y);
    }
}

// What stays of a coefficient of the middle levels, by its own energy and its parent's.
float KeptShare(float own, float parent, float limit) {
    // 0 up to the limit, 1 from twice the limit. The caller adds 4 to the threshold, so the
    // divisor cannot be 0.
    const auto ramp = [limit](float energy) { return std::clamp((energy - limit) / limit, 0.0f, 1.0f); };
    if (own >= limit) return parent >= limit ? 1 : ramp(0.5f * own);
    // With a strong parent, an energy of 0.75 of the limit keeps (3 + 0.5) / 4 = 0.875. With a
    // parent at half the limit it keeps only 0.25.
    return parent >= limit ? (3 * ramp(2 * parent) + ramp(2 * own)) / 4
                           : (ramp(2 * parent) + ramp(2 * own)) / 2;
}

// Weak coefficients of level 1 are scaled by 4 over their energy, in fixed point.
void ShrinkFirst(int16_t& a, int16_t& b, float parent, int16_t limit) {
    const auto square = [](int32_t value) {
        // The shift undoes the factor 16 of the samples, and the cap of 127 holds the sum of two
        // squares at 32258.
        const int32_t size = std::min(std::abs(value >> 4), 127);
        return size * size;
    };
    const int32_t own = square(a) + square(b);
    // At an energy of 4 or less the factor 4 / own would no longer shrink, so such values stay.
    if (own <= 4 || (own >= limit && parent >= limit)) return;
    // For a = 160 and b = 0 the energy is 100 and the reciprocal 655, so 640 * 655 >> 16 gives 6.
    const auto reciprocal = static_cast<uint32_t>(std::lrint(65536.0f / own));
    for (int16_t* pValue : {&a, &b}) {
        const auto size =
            static_cast<int32_t>(static_cast<uint16_t>(4 * std::abs(*pValue)) * reciprocal >> 16);
        *pValue = static_cast<int16_t>(*pValue < 0 ? -size : size);
    }
}

// `a` and `b` are the two parts of complex coefficients.
void Shrink(CDTCWTPlane& a, CDTCWTPlane& b, float threshold) {
    WaveletPlane<float> energy = a.later;
    for (size_t i = 0; i < energy.values.size(); ++i)
        energy.values[i] = a.later.values[i] * a.later.values[i] + b.later.values[i] * b.later.values[i];

    const float limit = threshold + 4;
    ForEachDetail(a.first.nWidth, a.first.nHeight, [&](int32_t x, int32_t y) {
        ShrinkFirst(a.first.At(x, y), b.first.At(x, y), energy.At(x / 2, y / 2),
                    SaturatingCast<int16_t>(limit));
    });
    const float lastLimit = std::min(threshold, 2304.0f);
    for (int32_t level = 2; level <= kLevels; ++level) {
        // Level 2 fills the whole plane, and each further level the top left quarter of the one
        // before. Halving x and y therefore leads to the parent.
        ForEachDetail(energy.nWidth >> (level - 2), energy.nHeight >> (level - 2), [&](int32_t x, int32_t y) {
            const float own = energy.At(x, y);
            const float share =
                level < kLevels ? KeptShare(own, energy.At(x / 2, y / 2), limit) : own >= lastLimit;
            a.later.At(x, y) *= share;
            b.later.At(x, y) *= share;
        });
    }
}

void DenoiseY(WaveletPlane<uint8_t>& luma, float T) {
    WaveletPlane<int16_t> padded(PaddedSide(luma.nWidth), PaddedSide(luma.nHeight));
    for (int32_t y = 0; y < padded.nHeight; ++y) {
        for (int32_t x = 0; x < padded.nWidth; ++x)
            padded.At(x, y) = 16 * luma.At(Reflect(x, luma.nWidth), Reflect(y, luma.nHeight));
    }
    CDTCWTCoef coef = DTCWTForward(padded, kLevels);
    // Parts belong together two places apart, 0 with 2 and 1 with 3. An amount of 50 gives T =
    // 10.5 and a threshold of 441.
    for (size_t pair = 0; pair < 2; ++pair) Shrink(coef[pair], coef[pair + 2], 4 * T * T);
    padded = DTCWTInverse(std::move(coef), kLevels);

    // The 1 makes up for the roundings, which all go down.
    for (int32_t y = 0; y < luma.nHeight; ++y) {
        for (int32_t x = 0; x < luma.nWidth; ++x)
            luma.At(x, y) = std::clamp((padded.At(x, y) >> 4) + 1, 0, 255);
    }
}

}  // namespace

HRESULT CMvWaveletNoiseRemove::LumaNoiseRemove(const PixelBuffer& source, const PixelBuffer& destination,
                                               const CNoiseSetting& setting) const {
    CHECK_HR(CheckBuffers(source, destination));
    // The planes hold bytes, so larger samples would not fit.
    if (source.nChannelBoundary > 255) return E_INVALIDARG;
    return Guarded([&] {
        std::vector<WaveletPlane<uint8_t>> planes(3, {source.nWidth, source.nHeight});
        for (int32_t y = 0; y < source.nHeight; ++y) {
            for (int32_t x = 0; x < source.nWidth; ++x) {
                const Colour YUV = ReadYUV(source, x, y);
                for (size_t c = 0; c < 3; ++c) planes[c].At(x, y) = Round<uint8_t>(YUV[c]);
            }
        }
        if (setting.nLAmount != 0) DenoiseY(planes[0], static_cast<float>(setting.nLAmount) / 100 * 21);
        // Writing starts only after the whole source has been read into the planes.
        for (int32_t y = 0; y < source.nHeight; ++y) {
            for (int32_t x = 0; x < source.nWidth; ++x) {
                Colour YUV;
                for (size_t c = 0; c < 3; ++c) YUV[c] = planes[c].At(x, y);
                WriteYUV(YUV, source.nChannelBoundary, 0.5, destination.At(x, y));
            }
        }
        return S_OK;
    });
}

}  // namespace pixora
