/*
 * Refines a mask by fitting it to the colours of a picture, on a thinned grid when the radius is
 * large. GuidedMask settles the grid and the window radii, and its TakeSamples has to succeed
 * before Run. Run then calls FindTrust, Fit and FindMeans in that order, each filling a buffer
 * that the next one reads. Last, it interpolates the averaged fits between samples and applies
 * them to the colours at full size, which keeps detail finer than the grid. The buffers belong to
 * the GuidedFilter and are reused, so two runs at once need two filters, while they can share a
 * GuidedMask.
 */
#include "guided_filter.h"

#include <cmath>
#include <utility>

#include "runtime/check.h"
#include "runtime/each_row.h"

namespace pixora::segmentation {
namespace {

// a stays below 64 and b below 50,000, so both fit 32 bits in these units, and their weighed sums are exact
// as doubles.
constexpr double kUnit = 1 << 14;

// The first four moments are the sums of the three colours and the mask; these products of them follow, and
// then the weights.
constexpr size_t kMask = 3;
// The order is fixed by FitWindows, where cov(i) pairs entry i with moment 4 + i. Fit takes the
// first index from the weighted rows and the second from the plain ones, so the weight enters
// once.
constexpr std::pair<size_t, size_t> kProducts[] = {{0, 0}, {0, 1},     {0, 2},     {1, 1},    {1, 2},
                                                   {2, 2}, {0, kMask}, {1, kMask}, {2, kMask}};
constexpr size_t kWeight = 13;

// The cast cuts towards zero, so half is added away from zero: -2.6 becomes -3.1 and then -3.
int32_t Rounded(double value) {
    return static_cast<int32_t>(value + (value < 0 ? -0.5 : 0.5));
}

// Solves the 3 x 3 system of each window by its cofactors. Covariances are n² times their values.
void FitWindows(const std::array<double*, 14> moments, int32_t count, double epsilon,
                int32_t* __restrict fitB, int32_t* __restrict fitG, int32_t* __restrict fitR,
                int32_t* __restrict offset) {
    for (int32_t x = 0; x < count; ++x) {
        // The ridge grows by n² like the covariances. As n and epsilon are positive, it keeps the
        // determinant above zero even in a window of one flat colour.
        const double n = moments[kWeight][x], ridge = epsilon * n * n;
        const auto sum = [&](size_t i) { return moments[i][x]; };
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
        // Taken from the rounded factors, so that the offset makes up for their rounding error at
        // the window's mean colour.
        offset[x] = Rounded((kUnit * sum(kMask) - aB * sum(0) - aG * sum(1) - aR * sum(2)) / n);
    }
}

// With about six samples in a radius, a matte differs by about one level from one of all pixels.
constexpr int32_t kSamplesInRadius = 6;

int32_t Scaled(double factor, int32_t nRadius, int32_t nStep) {
    return static_cast<int32_t>(factor * nRadius / nStep + 0.5);
}

}  // namespace

// A radius up to 9 uses all pixels; 10 gives a step of 12 / 6 = 2, and 100 gives 17, with window
// radii of 6, 9 and 5 samples. The first sample sits half a step in, or on the last row or column
// of a smaller mask. The other members are worked out from m_nStep, which is therefore declared
// before them.
GuidedMask::GuidedMask(const ColourPlanes& picture, ConstMaskPlane mask, int32_t nRadius, float fSoftness)
    : m_picture(picture),
      m_mask(mask),
      m_fSoftness(fSoftness),
      m_nStep(std::max((nRadius + 2) / kSamplesInRadius, 1)),
      m_nFirst(std::min({m_nStep / 2, mask.width - 1, mask.height - 1})),
      m_nBlur(Scaled(1, nRadius, m_nStep)),
      m_nFit(Scaled(1.6, nRadius, m_nStep)),
      m_nMean(Scaled(0.8, nRadius, m_nStep)) {}

HRESULT GuidedMask::TakeSamples() {
    // With a step of 1, Colours() and Mask() hand out the originals, so nothing is copied.
    if (m_nStep == 1) return S_OK;
    CHECK_HR(m_fewerColours.TakeSome(m_picture, m_nFirst, m_nStep));
    const MVRECT size = m_fewerColours.Rect();
    CHECK_HR(CreateScratchBuffer(size.Width(), size.Height(), 1, m_fewerSamples));
    return ForEachRow(size, [&](int32_t y) {
        for (int32_t x = 0; x < size.Width(); ++x)
            m_fewerSamples.Row(y)[x] = *m_mask.At(m_nFirst + m_nStep * x, m_nFirst + m_nStep * y);
    });
}

int32_t* GuidedFilter::FitRow(size_t term, int32_t y) {
    return &m_fits[(size_t{4} * (y - m_fitted.top) + term) * m_fitted.Width()];
}

float* GuidedFilter::MeanRow(size_t term, int32_t y) {
    return &m_meanFits[(kTerms * (y - m_meant.top) + term) * m_meant.Width()];
}

// Blurs the mask twice with a box window and judges each sample by how far the result is from
// half. The first blur covers m_nBlur more samples on each side, where the mask has them, because
// the second reads that far.
void GuidedFilter::FindTrust(const GuidedMask& guided) {
    constexpr uint32_t kOne = 255 * 256;
    const ConstMaskPlane mask = guided.Mask();
    const MVRECT area = GrowWithin(m_trusted, guided.m_nBlur, mask.Rect());
    const size_t width = area.Width();
    m_blurred.resize(width * area.Height());
    m_trust.resize(static_cast<size_t>(m_trusted.Width()) * m_trusted.Height());
    const auto blurredAt = [&](int32_t x, int32_t y) -> uint16_t& {
        return m_blurred[width * (y - area.top) + (x - area.left)];
    };
    SlideOne(
        m_blur, area, guided.m_nBlur, mask.Rect(), [&](int32_t x, int32_t y) { return mask.Row(y)[x]; },
        [&](int32_t x, int32_t y, uint32_t sum, uint32_t samples) {
            // Keeps eight bits of fraction; a full mask gives 255 · 256 = 65280, which still fits
            // 16 bits.
            blurredAt(x, y) = static_cast<uint16_t>(256 * sum / samples);
        });
    // Filled in sequence, so the results have to arrive row by row and from left to right, as
    // TrustAt reads them.
    Trust* next = m_trust.data();
    SlideOne(m_blur, m_trusted, guided.m_nBlur, mask.Rect(), blurredAt,
             [&](int32_t, int32_t, uint32_t sum, uint32_t samples) {
                 // 0 where the blurred mask is half, 1 where it is empty or full. The weight runs
                 // from 13 to 255 and so never reaches 0, which keeps the divisions by summed
                 // weights defined. The hard share starts above 0.9, so 0.95 gives about half.
                 const float sure = std::abs(2 * static_cast<float>(sum / samples) / kOne - 1);
                 const float hard = std::max(10 * sure - 9, 0.0f);
                 *next++ = {static_cast<uint8_t>(255 * (0.05f + 0.95f * sure * sure) + 0.5f),
                            static_cast<uint8_t>(255 * hard + 0.5f)};
             });
}

void GuidedFilter::Fit(const GuidedMask& guided) {
    const ColourPlanes& colours = guided.Colours();
    const ConstMaskPlane mask = guided.Mask();
    // Four rows of weighted samples and one of weights, packed at a distance of count, which must
    // not exceed the width of m_trusted.
    m_weighed.resize(5 * m_trusted.Width());
    const auto addRow = [&](int32_t y, int32_t left, int32_t count, int32_t sign, const auto& columns) {
        const uint8_t* const rows[] = {colours.Row(0, y) + left, colours.Row(1, y) + left,
                                       colours.Row(2, y) + left, mask.At(left, y)};
        const Trust* const trust = TrustAt(left, y);
        int32_t* const weights = &m_weighed[4 * count];
        for (int32_t x = 0; x < count; ++x) weights[x] = trust[x].weight;
        AddTerms(columns[kWeight], count, sign, [=](int32_t x) { return weights[x]; });
        for (size_t i = 0; i < 4; ++i) {
            int32_t* __restrict const weighed = &m_weighed[i * count];
            for (int32_t x = 0; x < count; ++x) weighed[x] = weights[x] * rows[i][x];
            AddTerms(columns[i], count, sign, [=](int32_t x) { return weighed[x]; });
        }
        for (size_t i = 0; i < std::size(kProducts); ++i) {
            const int32_t* const p = &m_weighed[kProducts[i].first * count];
            const uint8_t* const q = rows[kProducts[i].second];
            // At most 255³ = 16,581,375, so the product fits 32 bits.
            AddTerms(columns[4 + i], count, sign, [=](int32_t x) { return p[x] * q[x]; });
        }
    };
    const auto fitRow = [&](int32_t y, const auto& moments, const int32_t*) {
        FitWindows(moments, m_fitted.Width(), double{guided.m_fSoftness} * guided.m_fSoftness, FitRow(0, y),
                   FitRow(1, y), FitRow(2, y), FitRow(3, y));
    };
    m_fits.resize(size_t{4} * m_fitted.Width() * m_fitted.Height());
    m_moments.Slide(m_fitted, guided.m_nFit, mask.Rect(), addRow, fitRow);
}

void GuidedFilter::FindMeans(const GuidedMask& guided) {
    const auto addRow = [&](int32_t y, int32_t left, int32_t count, int32_t sign, const auto& columns) {
        const Trust* const trust = TrustAt(left, y);
        AddTerms(columns[4], count, sign, [=](int32_t x) { return trust[x].weight; });
        for (size_t i = 0; i < 4; ++i) {
            AddTerms(columns[i], count, sign, [=, row = FitRow(i, y)](int32_t x) {
                return static_cast<double>(trust[x].weight) * row[x];
            });
        }
    };
    const auto keepRow = [&](int32_t y, const std::array<double*, kTerms> sums, const int32_t*) {
        const Trust* const trust = TrustAt(m_meant.left, y);
        for (int32_t x = 0; x < m_meant.Width(); ++x) {
            // Divides out the summed weights and the fixed-point unit in one go.
            const double scale = 1 / (kUnit * sums[4][x]);
            for (size_t i = 0; i < 4; ++i) MeanRow(i, y)[x] = static_cast<float>(sums[i][x] * scale);
            MeanRow(4, y)[x] = static_cast<float>(trust[x].hard) / 255;
        }
    };
    m_meanFits.resize(kTerms * m_meant.Width() * m_meant.Height());
    m_means.Slide(m_meant, guided.m_nMean, guided.Mask().Rect(), addRow, keepRow);
}

void GuidedFilter::Run(const GuidedMask& guided, const MVRECT& rect, MaskPlane output) {
    const MVRECT samples = guided.Mask().Rect();
    const int32_t first = guided.m_nFirst, step = guided.m_nStep;
    // The sample at or before a pixel, and how far the pixel is on the way to the next one.
    const auto before = [=](int32_t place, int32_t count) {
        // Places before the first sample or past the last are moved onto it, so the way is 0
        // there. With samples at 1, 4 and 7, numbered from 0, place 5 gives sample 1 and a third
        // of the way, and place 9 gives sample 2 and no way.
        const int32_t way = std::clamp(place - first, 0, step * (count - 1));
        return std::pair(way / step, static_cast<float>(way % step) / static_cast<float>(step));
    };
    // The + 2 covers the next sample as well as the exclusive end.
    m_meant = PartWithin(
        samples, before(rect.left, samples.right).first, before(rect.top, samples.bottom).first,
        before(rect.right - 1, samples.right).first + 2, before(rect.bottom - 1, samples.bottom).first + 2);
    // Found from the inside out, then filled from the outside in: a mean reads fits up to m_nMean
    // away, and a fit reads trust up to m_nFit away.
    m_fitted = GrowWithin(m_meant, guided.m_nMean, samples);
    m_trusted = GrowWithin(m_fitted, guided.m_nFit, samples);
    FindTrust(guided);
    Fit(guided);
    FindMeans(guided);

    const size_t width = m_meant.Width();
    m_row.resize(kTerms * width + 1);  // a column past the last may be read, but does not count
    m_columns.clear();
    for (int32_t x = rect.left; x < rect.right; ++x) m_columns.push_back(before(x, samples.right));
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        const auto [above, down] = before(y, samples.bottom);
        // On the last row of samples there is none below; the min stays within the buffer, and
        // down is 0, so the choice has no effect.
        const float *const upper = MeanRow(0, above), *const lower =
                                                          MeanRow(0, std::min(above + 1, m_meant.bottom - 1));
        for (size_t i = 0; i < kTerms * width; ++i) m_row[i] = upper[i] + (lower[i] - upper[i]) * down;

        const uint8_t *const blue = guided.m_picture.Row(0, y), *const green = guided.m_picture.Row(1, y),
                             *const red = guided.m_picture.Row(2, y), *const hard = guided.m_mask.Row(y);
        uint8_t* __restrict const row = output.Row(y - rect.top);
        for (int32_t x = rect.left; x < rect.right; ++x) {
            const auto [left, way] = m_columns[x - rect.left];
            const float* const terms = &m_row[left - m_meant.left];
            const auto term = [=, right = way](size_t i) {
                return terms[i * width] + (terms[i * width + 1] - terms[i * width]) * right;
            };
            // A linear fit can leave the range of a byte, and the cast below needs it inside.
            const float fitted =
                std::clamp(term(0) * blue[x] + term(1) * green[x] + term(2) * red[x] + term(3), 0.0f, 255.0f);
            row[x - rect.left] = static_cast<uint8_t>(fitted + (hard[x] - fitted) * term(4) + 0.5f);
        }
    }
}

}  // namespace pixora::segmentation
