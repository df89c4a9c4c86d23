#include "retouch/spot_source.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "pixel/places.h"
#include "runtime/check.h"
#include "runtime/rect.h"

namespace pixora {
namespace {

struct Place {
    int64_t x = 0;
    int64_t y = 0;
};

// Compares squares of the picture with the one around the spot, a row at a time.
class ContrastPattern {
public:
    ContrastPattern(const PixelBuffer& picture, int32_t nRadius)
        : m_picture(picture), m_nRadius(nRadius), m_nSide(2 * nRadius + 1) {}

    // What shall go is no pattern to look for: where a contrast sees the spot or nothing at all, the mean of
    // the others stands for it.
    HRESULT TakeFrom(Place centre) {
        CHECK_HR(CreateScratchBuffer(m_nSide, m_nSide, 1, m_contrasts));
        CHECK_HR(CreateScratchBuffer(m_nSide, 2, 1, m_means));
        const auto counts = [&](int32_t x, int32_t y) {
            const int32_t left = std::max(x - 1, 0), above = std::max(y - 1, 0);
            return IsAround(centre, x, y) && IsAround(centre, left, y) && IsAround(centre, x, above) &&
                   IsAround(centre, left, above);
        };
        int64_t sum = 0, count = 0;
        ForEachContrast(centre, [&](int32_t x, int32_t y, uint16_t contrast) {
            m_contrasts.Row(y)[x] = contrast;
            if (!counts(x, y)) return;
            sum += contrast;
            ++count;
        });
        const auto mean = static_cast<uint16_t>(sum / std::max<int64_t>(count, 1));
        ForEachPlace(m_contrasts.Rect(), [&](int32_t x, int32_t y) {
            if (!counts(x, y)) m_contrasts.Row(y)[x] = mean;
        });
        return S_OK;
    }

    int64_t DistanceTo(Place centre) const {
        int64_t sum = 0;
        ForEachContrast(centre, [&](int32_t x, int32_t y, uint16_t contrast) {
            const int64_t difference = contrast - m_contrasts.Row(y)[x];
            sum += difference * difference;
        });
        return sum;
    }

private:
    // Whether this pixel of the square lies in the picture and beside the disc.
    bool IsAround(Place centre, int32_t x, int32_t y) const {
        const int64_t dx = x - m_nRadius, dy = y - m_nRadius;
        return dx * dx + dy * dy > int64_t{m_nRadius} * m_nRadius &&
               IsWithin(centre.x + dx, 0, m_picture.nWidth - 1) &&
               IsWithin(centre.y + dy, 0, m_picture.nHeight - 1);
    }

    // Of all four samples. Beyond the picture the edge repeats.
    void ReadMeans(int64_t left, int64_t y, uint16_t* means) const {
        const int64_t row = std::clamp<int64_t>(y, 0, m_picture.nHeight - 1);
        for (int32_t i = 0; i < m_nSide; ++i) {
            const int64_t column = std::clamp<int64_t>(left + i, 0, m_picture.nWidth - 1);
            const uint16_t* const p = m_picture.At(static_cast<int32_t>(column), static_cast<int32_t>(row));
            means[i] = static_cast<uint16_t>((p[0] + p[1] + p[2] + p[3]) / 4);
        }
    }

    // The range of the means of a pixel and its three neighbours to the left and above, within the square.
    template <class Visit>
    void ForEachContrast(Place centre, Visit visit) const {
        const auto boundary = static_cast<uint16_t>(m_picture.nChannelBoundary);
        for (int32_t y = 0; y < m_nSide; ++y) {
            uint16_t* const own = m_means.Row(y % 2);
            const uint16_t* const above = m_means.Row(std::max(y - 1, 0) % 2);
            ReadMeans(centre.x - m_nRadius, centre.y - m_nRadius + y, own);
            for (int32_t x = 0; x < m_nSide; ++x) {
                const int32_t left = std::max(x - 1, 0);
                const auto [least, most] = std::minmax({own[left], own[x], above[left], above[x]});
                visit(x, y, static_cast<uint16_t>(most - std::min(least, boundary)));
            }
        }
    }

    const PixelBuffer m_picture;
    const int32_t m_nRadius;
    const int32_t m_nSide;
    OwnedPixelBuffer m_contrasts;
    OwnedPixelBuffer m_means;  // of the last two rows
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
    ContrastPattern pattern(picture, static_cast<int32_t>(radius));
    CHECK_HR(pattern.TakeFrom(centre));
    constexpr int64_t kNone = std::numeric_limits<int64_t>::max();
    Place best = centre;
    int64_t bestDistance = kNone;
    for (const int64_t ring : {2, 3, 1}) {
        if (ring == 1 && bestDistance != kNone) break;  // it overlaps the spot
        WalkRing(centre, ring, radius, [&](Place place) {
            const bool bWithin = place.x >= radius && place.x + radius < picture.nWidth &&
                                 place.y >= radius && place.y + radius < picture.nHeight;
            const int64_t distance = bWithin ? pattern.DistanceTo(place) : kNone;
            if (distance >= bestDistance) return;
            bestDistance = distance;
            best = place;
        });
    }
    spot.nSrcX = static_cast<int32_t>(best.x);
    spot.nSrcY = static_cast<int32_t>(best.y);
    DbgLog("DetectSpot DstX(%d) DstY(%d) nRadius(%d) nFeather(%d) nSrcX(%d) nSrcY(%d)", spot.nDstX,
           spot.nDstY, spot.nRadius, spot.nFeather, spot.nSrcX, spot.nSrcY);
    return S_OK;
}

}  // namespace pixora
