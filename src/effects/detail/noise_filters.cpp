/*
 * Smooths luminance by local statistics and colours by borrowing from a similar neighbour. Both
 * filters refuse unfit buffers through CheckBuffers before they write. The luminance filter then
 * gathers whole planes of doubles, derives means and variances with WindowMeans and writes back
 * pixel by pixel, while the similarity filter asks MostSimilar at each inner pixel. CNoiseRemove
 * only makes and keeps the filters that a setting needs, or hands the picture to the library.
 */
#include "effects/detail/noise_filters.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "effects/detail/wavelet_filter.h"
#include "runtime/check.h"
#include "runtime/guarded.h"
#include "runtime/saturate.h"

namespace pixora {
namespace {

constexpr int32_t kRed = 2;

// The mean of the square around each place. Places outside count as the nearest inside.
std::vector<double> WindowMeans(const std::vector<double>& values, int32_t width, int32_t height,
                                int32_t radius) {
    const auto index = [&](int32_t x, int32_t y) {
        return static_cast<size_t>(std::clamp(y, 0, height - 1)) * width + std::clamp(x, 0, width - 1);
    };
    // The square is summed along rows and then along columns. Clamping acts on each axis alone, so
    // the result is the same, and radius 10 takes 42 additions for each place instead of 441.
    const auto sumAlong = [&](const std::vector<double>& in, int32_t dx, int32_t dy) {
        std::vector<double> sums(in.size());
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) {
                for (int32_t i = -radius; i <= radius; ++i)
                    sums[index(x, y)] += in[index(x + i * dx, y + i * dy)];
            }
        }
        return sums;
    };
    std::vector<double> means = sumAlong(sumAlong(values, 1, 0), 0, 1);
    // The divisor is the full window even at an edge, 25 at radius 2, because the repeated edge
    // values were summed too.
    for (double& mean : means) mean /= (2 * radius + 1) * (2 * radius + 1);
    return means;
}

// Of the pixel and its four neighbours, the one whose red is nearest to the eight reds around the pixel. A
// neighbour is not compared with itself, so the pixel is ahead by one vote.
const uint16_t* MostSimilar(const PixelBuffer& source, int32_t x, int32_t y) {
    constexpr std::pair<int32_t, int32_t> kCandidates[] = {{0, -1}, {-1, 0}, {0, 0}, {1, 0}, {0, 1}};
    const uint16_t* const centre = source.At(x, y);
    const uint16_t* best = centre;
    double dBestScore = 0;
    // If all neighbours have red 100, each scores 7. A centre of 133 scores 8 * (1 - 0.00372 * 33)
    // = 7.02 and stays; one of 134 scores 6.99 and loses. Of equal candidates the first in the
    // list wins. The caller must keep off the border, since the whole 3x3 square is read.
    for (const auto& [dx, dy] : kCandidates) {
        const uint16_t* const candidate = source.At(x + dx, y + dy);
        double dScore = 0;
        for (int32_t i = 0; i < 9; ++i) {
            const uint16_t* const other = source.At(x + i % 3 - 1, y + i / 3 - 1);
            if (other != centre && other != candidate)
                dScore += 1 - 0.00372 * std::abs(candidate[kRed] - other[kRed]);
        }
        if (dScore > dBestScore) {
            dBestScore = dScore;
            best = candidate;
        }
    }
    return best;
}

// NOISE_FILTER_LIBRARY ends at the wavelet filter too, when it is the colour type beside another
// luminance type.
std::unique_ptr<MvLumaChromaNoiseRemoveBase> MakeFilter(int32_t nFilterType) {
    if (nFilterType == NOISE_FILTER_WIENER) return std::make_unique<CWeinerNoiseRemove>();
    if (nFilterType == NOISE_FILTER_SIMILARITY) return std::make_unique<CSimilarityNoiseRemove>();
    return std::make_unique<CMvWaveletNoiseRemove>();
}

}  // namespace

HRESULT MvLumaChromaNoiseRemoveBase::CheckBuffers(const PixelBuffer& source, const PixelBuffer& destination) {
    CHECK_PTR(source.pBuffer);
    CHECK_PTR(destination.pBuffer);
    return !source.Rect().IsEmpty() && source.Rect() == destination.Rect() ? S_OK : E_INVALIDARG;
}

auto MvLumaChromaNoiseRemoveBase::ReadYUV(const PixelBuffer& buffer, int32_t x, int32_t y) const -> Colour {
    Colour RGB, YUV;
    std::reverse_copy(buffer.At(x, y), buffer.At(x, y) + 3, RGB.begin());
    m_context.RGBToYUV(RGB.data(), YUV.data(), buffer.nChannelBoundary / 2.0);
    return YUV;
}

void MvLumaChromaNoiseRemoveBase::WriteYUV(const Colour& YUV, int32_t nBoundary, double dRounding,
                                           uint16_t* pixel) const {
    Colour RGB;
    m_context.YUVToRGB(YUV.data(), RGB.data(), nBoundary / 2.0);
    // The index runs 2, 1, 0, so alpha is left. With dRounding 0 a result of 99.9 becomes 99.
    for (int32_t c = 0; c < 3; ++c) pixel[kRed - c] = static_cast<uint16_t>(RGB[c] + dRounding);
}

HRESULT CWeinerNoiseRemove::LumaNoiseRemove(const PixelBuffer& source, const PixelBuffer& destination,
                                            const CNoiseSetting& setting) const {
    constexpr int32_t kNoiseRadius = 10, kLocalRadius = 2;
    CHECK_HR(CheckBuffers(source, destination));
    DbgLog("LumaNoiseRemove Start : Amount %d, Radius %d, Filter %d\n", setting.nLAmount, kNoiseRadius,
           kLocalRadius);
    return Guarded([&] {
        const int32_t width = source.nWidth, height = source.nHeight;
        std::vector<double> lumas, squares;
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) {
                lumas.push_back(ReadYUV(source, x, y)[0]);
                squares.push_back(lumas.back() * lumas.back());
            }
        }
        const std::vector<double> means = WindowMeans(lumas, width, height, kLocalRadius);
        std::vector<double> variances = WindowMeans(squares, width, height, kLocalRadius);
        // Mean of the squares less square of the mean. Rounding can push this just below zero on
        // flat ground, and the weight below needs it to be at least zero.
        for (size_t i = 0; i < means.size(); ++i)
            variances[i] = std::max(variances[i] - means[i] * means[i], 0.0);
        // The mean of the variances over 21x21 places serves as the noise level there.
        const std::vector<double> noise = WindowMeans(variances, width, height, kNoiseRadius);

        for (size_t i = 0; i < means.size(); ++i) {
            const auto x = static_cast<int32_t>(i % width), y = static_cast<int32_t>(i / width);
            // Amount zero copies the samples and so avoids the loss of the way through YUV and
            // back.
            if (setting.nLAmount == 0) {
                for (int32_t c = 0; c < 3; ++c)
                    destination.At(x, y)[c] = std::min<int32_t>(source.At(x, y)[c], source.nChannelBoundary);
                continue;
            }
            const double dTotal = setting.nLAmount / 50.0 * noise[i] + variances[i];
            Colour YUV = ReadYUV(source, x, y);
            // Where the variance equals the noise level, amount 50 keeps 1/2 of the distance from
            // the mean and amount 100 keeps 1/3. Where both are zero, the quotient would be 0/0,
            // so the mean itself is taken.
            YUV[0] = means[i] + (YUV[0] - means[i]) * (dTotal == 0 ? 0 : variances[i] / dTotal);
            WriteYUV(YUV, source.nChannelBoundary, 0, destination.At(x, y));
        }
        DbgLog("LumaNoiseRemove End:\n");
        return S_OK;
    });
}

HRESULT CSimilarityNoiseRemove::ChromaNoiseRemove(const PixelBuffer& source, const PixelBuffer& destination,
                                                  const CNoiseSetting& setting) const {
    CHECK_HR(CheckBuffers(source, destination));
    DbgLog("ChromaNoiseRemove Start Amount : %d \n", setting.nCAmount);
    const double w = setting.nCAmount / 100.0;
    // Neighbours are read from the source while results are written, so the two buffers must not
    // share memory.
    for (int32_t y = 0; y < source.nHeight; ++y) {
        for (int32_t x = 0; x < source.nWidth; ++x) {
            const uint16_t* const own = source.At(x, y);
            uint16_t* const result = destination.At(x, y);
            // MostSimilar needs all eight neighbours, so the outermost pixels are copied. A
            // picture up to two pixels wide or high is copied whole.
            if (x == 0 || y == 0 || x == source.nWidth - 1 || y == source.nHeight - 1) {
                std::copy_n(own, 3, result);
                continue;
            }
            const uint16_t* const best = MostSimilar(source, x, y);
            for (int32_t c = 0; c < 3; ++c)
                result[c] = SaturatingCast<uint16_t>(w * best[c] + (1 - w) * own[c]);
        }
    }
    DbgLog("ChromaNoiseRemove End \n");
    return S_OK;
}

HRESULT CNoiseRemove::PreProcessNoiseInfo(const PixelBuffer& source, const CNoiseSetting& setting) {
    // The luminance type alone chooses the library, for both amounts; nCFilterType is not looked
    // at then.
    if (setting.nLFilterType == NOISE_FILTER_LIBRARY)
        return setting.IsNoEffect() ? S_OK : m_library.PreProcessNoiseInfo(source, setting);
    if (setting.nLAmount > 0 && !m_pLumaFilter) m_pLumaFilter = MakeFilter(setting.nLFilterType);
    if (setting.nCAmount > 0 && !m_pChromaFilter) m_pChromaFilter = MakeFilter(setting.nCFilterType);
    return S_OK;
}

}  // namespace pixora
