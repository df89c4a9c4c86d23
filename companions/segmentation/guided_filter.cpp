#include "guided_filter.h"

#include <utility>

namespace pixora::segmentation {
namespace {

// a stays below 64 and b below 30,000, so both fit 32 bits in these units, and their sums are exact as
// doubles.
constexpr double kUnit = 1 << 15;

// The first four moments are the sums of the three colours and the mask; these products of them follow.
constexpr size_t kMask = 3;
constexpr std::pair<size_t, size_t> kProducts[] = {{0, 0}, {0, 1},     {0, 2},     {1, 1},    {1, 2},
                                                   {2, 2}, {0, kMask}, {1, kMask}, {2, kMask}};

int32_t Rounded(double value) {
    return static_cast<int32_t>(value + (value < 0 ? -0.5 : 0.5));
}

// Solves the 3 x 3 system of each window by its cofactors. Covariances are n² times their values, which keeps
// them exact: where the mask is even, a is 0 and b the mask.
void FitWindows(const std::array<uint32_t*, 13> moments, const int32_t* pixels, int32_t count, double epsilon,
                int32_t* __restrict fitB, int32_t* __restrict fitG, int32_t* __restrict fitR,
                int32_t* __restrict offset) {
    for (int32_t x = 0; x < count; ++x) {
        const double n = pixels[x], ridge = epsilon * n * n;
        const auto sum = [&](size_t i) -> double { return moments[i][x]; };
        const auto cov = [&](size_t i) {
            return n * sum(4 + i) - sum(kProducts[i].first) * sum(kProducts[i].second);
        };
        const double bb = cov(0) + ridge, bg = cov(1), br = cov(2), gg = cov(3) + ridge, gr = cov(4),
                     rr = cov(5) + ridge;
        const double bm = cov(6), gm = cov(7), rm = cov(8);

        const double coBB = gg * rr - gr * gr, coBG = br * gr - bg * rr, coBR = bg * gr - br * gg;
        const double coGG = bb * rr - br * br, coGR = bg * br - bb * gr, coRR = bb * gg - bg * bg;
        const double scale = kUnit / (bb * coBB + bg * coBG + br * coBR);
        const int32_t aB = Rounded((coBB * bm + coBG * gm + coBR * rm) * scale);
        const int32_t aG = Rounded((coBG * bm + coGG * gm + coGR * rm) * scale);
        const int32_t aR = Rounded((coBR * bm + coGR * gm + coRR * rm) * scale);
        fitB[x] = aB;
        fitG[x] = aG;
        fitR[x] = aR;
        offset[x] = Rounded((kUnit * sum(kMask) - aB * sum(0) - aG * sum(1) - aR * sum(2)) / n);
    }
}

}  // namespace

int32_t* GuidedFilter::FitRow(size_t term, int32_t y) {
    return &m_fits[(size_t{4} * (y - m_fitted.top) + term) * m_fitted.Width()];
}

void GuidedFilter::Fit(const ColourPlanes& picture, ConstMaskPlane mask, int32_t nRadius, float fSoftness) {
    const auto addRow = [&](int32_t y, int32_t left, int32_t count, int32_t sign, const auto& columns) {
        const uint8_t* const rows[] = {picture.Row(0, y) + left, picture.Row(1, y) + left,
                                       picture.Row(2, y) + left, mask.At(left, y)};
        for (size_t i = 0; i < 4; ++i)
            AddTerms(columns[i], count, sign, [row = rows[i]](int32_t x) { return row[x]; });
        for (size_t i = 0; i < std::size(kProducts); ++i) {
            const uint8_t *const p = rows[kProducts[i].first], *const q = rows[kProducts[i].second];
            AddTerms(columns[4 + i], count, sign,
                     [=](int32_t x) { return static_cast<uint16_t>(p[x] * q[x]); });
        }
    };
    const auto fitRow = [&](int32_t y, const auto& moments, const int32_t* pixels) {
        FitWindows(moments, pixels, m_fitted.Width(), double{fSoftness} * fSoftness, FitRow(0, y),
                   FitRow(1, y), FitRow(2, y), FitRow(3, y));
    };
    m_fits.resize(size_t{4} * m_fitted.Width() * m_fitted.Height());
    m_moments.Slide(m_fitted, nRadius, picture.Rect(), addRow, fitRow);
}

void GuidedFilter::Run(const ColourPlanes& picture, ConstMaskPlane mask, int32_t nRadius, float fSoftness,
                       const MVRECT& rect, MaskPlane output) {
    m_fitted = GrowWithin(rect, nRadius, picture.Rect());
    Fit(picture, mask, nRadius, fSoftness);

    const auto addRow = [&](int32_t y, int32_t, int32_t count, int32_t sign, const auto& columns) {
        for (size_t i = 0; i < 4; ++i)
            AddTerms(columns[i], count, sign, [row = FitRow(i, y)](int32_t x) { return row[x]; });
    };
    const auto applyRow = [&](int32_t y, const std::array<double*, 4> sums, const int32_t* pixels) {
        const uint8_t *const blue = picture.Row(0, y) + rect.left,
                             *const green = picture.Row(1, y) + rect.left,
                             *const red = picture.Row(2, y) + rect.left;
        uint8_t* __restrict const row = output.Row(y - rect.top);
        for (int32_t x = 0, count = rect.Width(); x < count; ++x) {
            const double total =
                sums[0][x] * blue[x] + sums[1][x] * green[x] + sums[2][x] * red[x] + sums[3][x];
            row[x] = static_cast<uint8_t>(std::clamp(Rounded(total / (kUnit * pixels[x])), 0, 255));
        }
    };
    m_means.Slide(rect, nRadius, picture.Rect(), addRow, applyRow);
}

}  // namespace pixora::segmentation
