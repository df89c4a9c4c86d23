#include "retouch/spot_source.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "pixel/places.h"
#include "runtime/check.h"
#include "runtime/rect.h"

namespace pixora {
namespace {

struct Place {
    int64_t x = 0;
    int64_t y = 0;
};

// Tells how badly another place of the picture would stand in for a spot. Steps dx, dy count from the centre
// of either.
class Surroundings {
public:
    Surroundings(const PixelBuffer& picture, Place spot, int32_t nRadius, bool bHeals)
        : m_picture(picture), m_spot(spot), m_nRadius(nRadius), m_bHeals(bHeals) {}

    HRESULT Measure() {
        CHECK_HR(CreateScratchBuffer(m_picture.nWidth, m_picture.nHeight, 1, m_means));
        ForEachPlace(m_means.Rect(), [&](int32_t x, int32_t y) {
            const uint16_t* const p = m_picture.At(x, y);
            *m_means.At(x, y) = static_cast<uint16_t>((p[0] + p[1] + p[2] + p[3]) / 4);
        });
        CHECK_HR(CreateScratchBuffer(2 * m_nRadius + 1, 2 * m_nRadius + 1, 1, m_contrasts));
        MeasureContrasts();
        const int32_t outer = m_nRadius + kRim;
        ForEachPlace({-outer, -outer, outer + 1, outer + 1}, [&](int32_t dx, int32_t dy) {
            if (IsAround(dx, dy) && !IsBeyond(outer, dx, dy)) m_rim.push_back({dx, dy});
        });
        return S_OK;
    }

    // For a place whose square lies in the picture. From the limit on it is not exact.
    double DistanceTo(Place place, double limit) const {
        const double area = m_contrasts.nWidth * m_contrasts.nHeight;
        double distance = kRimWeight * area * RimDistanceTo(place);
        if (distance < limit) distance += area * BulgeAt(place);
        for (int32_t dy = -m_nRadius; dy <= m_nRadius && distance < limit; ++dy)
            distance += static_cast<double>(ContrastDistanceTo(place, dy));
        return distance;
    }

private:
    static constexpr int32_t kRim = 2;  // pixels around the disc, as a heal has them

    // Most of the expected contrasts are guesses. They keep the source clean of other specks; with more
    // weight they would also keep it off the line that the spot lies on.
    static constexpr double kRimWeight = 4;

    // What shall go is no pattern to look for: where a contrast sees the spot or nothing at all, the mean of
    // the others stands for it.
    void MeasureContrasts() {
        const int32_t r = m_nRadius;
        const MVRECT square{-r, -r, r + 1, r + 1};
        const auto counts = [&](int32_t dx, int32_t dy) {
            const int32_t left = std::max(dx - 1, -r), above = std::max(dy - 1, -r);
            return IsAround(dx, dy) && IsAround(left, dy) && IsAround(dx, above) && IsAround(left, above);
        };
        int64_t sum = 0, count = 0;
        ForEachPlace(square, [&](int32_t dx, int32_t dy) {
            if (!counts(dx, dy)) return;
            const uint16_t* const above = Mean(m_spot, dx, std::max(dy - 1, -r));
            sum += *Expected(dx, dy) = Contrast(Mean(m_spot, dx, dy), above, dx > -r ? -1 : 0);
            ++count;
        });
        const auto mean = static_cast<uint16_t>(sum / std::max<int64_t>(count, 1));
        ForEachPlace(square, [&](int32_t dx, int32_t dy) {
            if (!counts(dx, dy)) *Expected(dx, dy) = mean;
        });
    }

    // The squares of the differences in one row, summed up.
    int64_t ContrastDistanceTo(Place place, int32_t dy) const {
        const uint16_t* const own = Mean(place, -m_nRadius, dy);
        const uint16_t* const above = Mean(place, -m_nRadius, std::max(dy - 1, -m_nRadius));
        const uint16_t* const expected = Expected(-m_nRadius, dy);
        int64_t squares = 0;
        const auto add = [&](int32_t x, int32_t left) {
            const int64_t difference = Contrast(own + x, above + x, left) - expected[x];
            squares += difference * difference;
        };
        add(0, 0);
        for (int32_t x = 1; x <= 2 * m_nRadius; ++x) add(x, -1);
        return squares;
    }

    // The range of the means of a pixel and its three neighbours to the left and above, within the square.
    static uint16_t Contrast(const uint16_t* own, const uint16_t* above, int32_t left) {
        const uint16_t a = own[0], b = own[left], c = above[0], d = above[left];  // for SIMD, no references
        return std::max(std::max(a, b), std::max(c, d)) - std::min(std::min(a, b), std::min(c, d));
    }

    // The mean square of the differences in the rim. A heal takes the colour of the surroundings, so there a
    // difference that is the same all around does not count.
    double RimDistanceTo(Place place) const {
        std::array<int64_t, 3> sums{}, squares{};
        for (const Place& step : m_rim) {
            const uint16_t* const here = Pixel(m_spot.x + step.x, m_spot.y + step.y);
            const uint16_t* const there = Pixel(place.x + step.x, place.y + step.y);
            for (size_t i = 0; i < 3; ++i) {
                const int64_t difference = there[i] - here[i];
                sums[i] += difference;
                squares[i] += difference * difference;
            }
        }
        const auto count = static_cast<double>(std::max<size_t>(m_rim.size(), 1));
        double distance = 0;
        for (size_t i = 0; i < 3; ++i) {
            const double shift = m_bHeals ? static_cast<double>(sums[i]) / count : 0;
            distance += (static_cast<double>(squares[i]) / count - shift * shift) / 3;
        }
        return distance;
    }

    // The square of what parts the middle of a source from its rim. A soft light has hardly any contrasts.
    double BulgeAt(Place place) const {
        if (m_rim.empty()) return 0;
        std::array<double, 3> middle{}, rim{};
        double count = 0;
        const int32_t inner = m_nRadius * 3 / 4;
        for (int32_t dy = -inner; dy <= inner; ++dy) {
            const MVRECT row = ChordWithin({-inner, dy, inner + 1, dy + 1}, dy, 0, 0, inner * inner + 1);
            const uint16_t* pixel = Pixel(place.x + row.left, place.y + dy);
            std::array<uint32_t, 4> sums{};  // alpha too, for SIMD
            for (int32_t x = row.left; x < row.right; ++x, pixel += 4) {
                for (size_t i = 0; i < 4; ++i) sums[i] += pixel[i];
            }
            for (size_t i = 0; i < 3; ++i) middle[i] += sums[i];
            count += row.Width();
        }
        for (const Place& step : m_rim) {
            const uint16_t* const pixel = Pixel(place.x + step.x, place.y + step.y);
            for (size_t i = 0; i < 3; ++i) rim[i] += pixel[i];
        }
        double squares = 0;
        for (size_t i = 0; i < 3; ++i) {
            const double bulge = middle[i] / count - rim[i] / static_cast<double>(m_rim.size());
            squares += bulge * bulge;
        }
        return squares / 3;
    }

    // Beyond the picture the edge repeats.
    const uint16_t* Pixel(int64_t x, int64_t y) const {
        return m_picture.At(static_cast<int32_t>(std::clamp<int64_t>(x, 0, m_picture.nWidth - 1)),
                            static_cast<int32_t>(std::clamp<int64_t>(y, 0, m_picture.nHeight - 1)));
    }

    const uint16_t* Mean(Place place, int32_t dx, int32_t dy) const {
        return m_means.At(static_cast<int32_t>(place.x + dx), static_cast<int32_t>(place.y + dy));
    }

    uint16_t* Expected(int32_t dx, int32_t dy) const {
        return m_contrasts.At(dx + m_nRadius, dy + m_nRadius);
    }

    static bool IsBeyond(int64_t radius, int64_t dx, int64_t dy) {
        return dx * dx + dy * dy > radius * radius;
    }

    // Whether that pixel lies in the picture and beside the disc.
    bool IsAround(int32_t dx, int32_t dy) const {
        return IsBeyond(m_nRadius, dx, dy) && IsWithin(m_spot.x + dx, 0, m_picture.nWidth - 1) &&
               IsWithin(m_spot.y + dy, 0, m_picture.nHeight - 1);
    }

    const PixelBuffer m_picture;
    const Place m_spot;
    const int32_t m_nRadius;
    const bool m_bHeals;
    OwnedPixelBuffer m_means;      // of all four samples of each pixel
    OwnedPixelBuffer m_contrasts;  // expected of a source
    std::vector<Place> m_rim;
};

// The places of a square ring, clockwise from below its top right corner.
template <class Visit>
void WalkRing(Place centre, int64_t ring, int64_t step, Visit visit) {
    Place place{centre.x + ring * step, centre.y - ring * step};
    const auto walk = [&](int64_t dx, int64_t dy) {
        for (int64_t i = 0; i < 2 * ring; ++i) visit(place = {place.x + dx, place.y + dy});
    };
    walk(0, step);
    walk(-step, 0);
    walk(0, -step);
    walk(step, 0);
}

}  // namespace

MVRECT SpotSettingToDetectRegion(int32_t nWidth, int32_t nHeight, const CSpotRemoveSetting& spot) {
    const int64_t reach = 4 * spot.OuterRadius() + 1;
    return PartWithin({0, 0, nWidth, nHeight}, spot.nDstX - reach, spot.nDstY - reach, spot.nDstX + reach,
                      spot.nDstY + reach);
}

HRESULT DetectSpot(const PixelBuffer& picture, CSpotRemoveSetting& spot) {
    CHECK_PTR(picture.pBuffer);
    const int64_t radius = spot.OuterRadius();
    if (radius < 1) return E_FAIL;
    if (radius > CSpotRemoveSetting::kLargestRadius || picture.Rect().IsEmpty()) return E_INVALIDARG;

    const Place centre{spot.nDstX, spot.nDstY};
    Surroundings surroundings(picture, centre, static_cast<int32_t>(radius),
                              spot.nStyle != CSpotRemoveSetting::kClone);
    CHECK_HR(surroundings.Measure());
    constexpr double kNone = std::numeric_limits<double>::infinity();
    Place best = centre;
    double bestDistance = kNone;
    const auto tryAt = [&](Place place) {
        if (!IsWithin(place.x, radius, picture.nWidth - 1 - radius)) return;
        if (!IsWithin(place.y, radius, picture.nHeight - 1 - radius)) return;
        const double distance = surroundings.DistanceTo(place, bestDistance);
        if (distance >= bestDistance) return;
        bestDistance = distance;
        best = place;
    };
    const auto tryBeside = [&](Place place) {
        if (std::max(std::abs(place.x - centre.x), std::abs(place.y - centre.y)) >= 2 * radius) tryAt(place);
    };
    for (const int64_t ring : {2, 3}) WalkRing(centre, ring, radius, tryAt);  // these win among equals
    ForEachPlace({-12, -12, 13, 13}, [&](int32_t x, int32_t y) {
        tryBeside({centre.x + x * radius / 4, centre.y + y * radius / 4});
    });
    if (bestDistance == kNone) WalkRing(centre, 1, radius, tryAt);  // it overlaps the spot
    for (int64_t step = (radius + 7) / 8; step > 0; step /= 2) WalkRing(best, 1, step, tryBeside);
    spot.nSrcX = static_cast<int32_t>(best.x);
    spot.nSrcY = static_cast<int32_t>(best.y);
    DbgLog("DetectSpot DstX(%d) DstY(%d) nRadius(%d) nFeather(%d) nSrcX(%d) nSrcY(%d)", spot.nDstX,
           spot.nDstY, spot.nRadius, spot.nFeather, spot.nSrcX, spot.nSrcY);
    return S_OK;
}

}  // namespace pixora
