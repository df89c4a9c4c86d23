#include "retouch/spot_source.h"

#include <algorithm>
#include <limits>
#include <utility>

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
    ContrastPattern(const PixelBuffer& picture, const CSpotRemoveSetting& spot)
        : m_picture(picture),
          m_nRadius(static_cast<int32_t>(spot.OuterRadius())),
          m_nSide(2 * m_nRadius + 1),
          m_bRepeatsEdge(spot.nStyle != CSpotRemoveSetting::kClone) {}

    HRESULT TakeFrom(Place centre) {
        CHECK_HR(CreateScratchBuffer(m_nSide, m_nSide, 1, m_contrasts));
        CHECK_HR(CreateScratchBuffer(m_nSide, 2, 1, m_means));
        ForEachContrast(centre,
                        [&](int32_t x, int32_t y, uint16_t contrast) { m_contrasts.Row(y)[x] = contrast; });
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

    // No place that is as far as this counts.
    int64_t LargestDistance() const {
        const int64_t extent = int64_t{m_nSide} * m_picture.nChannelBoundary;
        return extent * extent;
    }

private:
    // Of all four samples. Beyond the picture the edge repeats for a heal, and a clone sees zeros.
    void ReadMeans(int64_t left, int64_t y, uint16_t* means) const {
        const int64_t row = std::clamp<int64_t>(y, 0, m_picture.nHeight - 1);
        for (int32_t i = 0; i < m_nSide; ++i) {
            const int64_t column = std::clamp<int64_t>(left + i, 0, m_picture.nWidth - 1);
            const uint16_t* const p = m_picture.At(static_cast<int32_t>(column), static_cast<int32_t>(row));
            const bool bSeen = m_bRepeatsEdge || (row == y && column == left + i);
            means[i] = bSeen ? static_cast<uint16_t>((p[0] + p[1] + p[2] + p[3]) / 4) : 0;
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
    const bool m_bRepeatsEdge;
    OwnedPixelBuffer m_contrasts;
    OwnedPixelBuffer m_means;  // of the last two rows
};

// Square rings nearer than `reach`, each clockwise from below its top right corner.
template <class Visit>
void WalkSpiral(Place place, int64_t step, int64_t reach, Visit visit) {
    const auto walk = [&](int64_t count, int64_t dx, int64_t dy) {
        for (int64_t i = 0; i < count; ++i) visit(place = {place.x + dx, place.y + dy});
    };
    for (int64_t distance = step; distance < reach; distance += step) {
        const int64_t side = 2 * distance / step;
        walk(1, step, 0);
        walk(side - 1, 0, step);
        walk(side, -step, 0);
        walk(side, 0, -step);
        walk(side, step, 0);
    }
}

int32_t Limited(int64_t value) {
    using Limits = std::numeric_limits<int32_t>;
    return static_cast<int32_t>(std::clamp<int64_t>(value, Limits::min(), Limits::max()));
}

}  // namespace

MVRECT SpotSettingToDetectRegion(int32_t nWidth, int32_t nHeight, const CSpotRemoveSetting& spot) {
    const int64_t reach = 4 * spot.OuterRadius();
    return PartWithin({0, 0, nWidth, nHeight}, spot.nDstX - reach, spot.nDstY - reach, spot.nDstX + reach,
                      spot.nDstY + reach);
}

HRESULT DetectSpot(const PixelBuffer& picture, CSpotRemoveSetting& spot) {
    CHECK_PTR(picture.pBuffer);
    const int64_t radius = spot.OuterRadius();
    if (radius < 1) return E_FAIL;
    if (radius > CSpotRemoveSetting::kLargestRadius || picture.Rect().IsEmpty()) return E_INVALIDARG;

    const Place centre{spot.nDstX, spot.nDstY};
    ContrastPattern pattern(picture, spot);
    CHECK_HR(pattern.TakeFrom(centre));
    Place best = centre;
    int64_t bestDistance = pattern.LargestDistance();
    const int64_t core = std::min<int64_t>(spot.nRadius, radius);  // a negative feather cuts into it
    WalkSpiral(centre, radius < 5 ? 1 : radius, 2 * core, [&](Place place) {
        const int64_t distance = pattern.DistanceTo(place);
        if (distance >= bestDistance) return;
        bestDistance = distance;
        best = place;
    });
    spot.nSrcX = Limited(best.x);
    spot.nSrcY = Limited(best.y);
    DbgLog("DetectSpot DstX(%d) DstY(%d) nRadius(%d) nFeather(%d) nSrcX(%d) nSrcY(%d)", spot.nDstX,
           spot.nDstY, spot.nRadius, spot.nFeather, spot.nSrcX, spot.nSrcY);
    return S_OK;
}

}  // namespace pixora
