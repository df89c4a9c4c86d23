// The search for a spot's source, held against a naive one on a photo.
#include "retouch/spot_source.h"

#include "example_testing.h"
#include "pixel/buffer_control.h"
#include "runtime/memory_testing.h"

namespace pixora::host {
namespace {

using Point = std::pair<int32_t, int32_t>;

CSpotRemoveSetting SpotAt(Point at, int32_t nRadius, int32_t nFeather, int32_t nStyle = 1) {
    CSpotRemoveSetting spot;
    spot.ReadRecord(
        {.nDstX = at.first, .nDstY = at.second, .nRadius = nRadius, .nStyle = nStyle, .nFeather = nFeather});
    return spot;
}

Point Found(const PixelBuffer& picture, CSpotRemoveSetting spot) {
    EXPECT_EQ(S_OK, DetectSpot(picture, spot));
    return {spot.nSrcX, spot.nSrcY};
}

OwnedPixelBuffer Stripes(int32_t nStripeWidth) {
    OwnedPixelBuffer picture;
    Check(CreatePixelBuffer(400, 200, 1600, 16, 65535, picture));
    for (int32_t y = 0; y < 200; ++y) {
        for (int32_t x = 0; x < 400; ++x) std::fill_n(picture.At(x, y), 4, x / nStripeWidth % 2 ? 65535 : 0);
    }
    return picture;
}

// The distance of each place on the grid within reach, in no particular order.
std::map<Point, int64_t> NaiveDistances(const PixelBuffer& picture, const CSpotRemoveSetting& spot) {
    const int32_t r = spot.nRadius + spot.nFeather, step = r < 5 ? 1 : r;
    const auto mean = [&](int32_t x, int32_t y) {
        if (spot.nStyle == 0 && !Contains(picture.Rect(), {x, y, x + 1, y + 1})) return 0;
        const uint16_t* p =
            picture.At(std::clamp(x, 0, picture.nWidth - 1), std::clamp(y, 0, picture.nHeight - 1));
        return (p[0] + p[1] + p[2] + p[3]) / 4;
    };
    const auto contrast = [&](Point centre, int32_t dx, int32_t dy) {
        std::vector<int> means;
        for (int32_t v = std::max(dy - 1, -r); v <= dy; ++v) {
            for (int32_t u = std::max(dx - 1, -r); u <= dx; ++u)
                means.push_back(mean(centre.first + u, centre.second + v));
        }
        return std::ranges::max(means) - std::ranges::min(means);
    };
    std::map<Point, int64_t> distances;
    const Point own{spot.nDstX, spot.nDstY};
    const int32_t rings = (2 * spot.nRadius - 1) / step, side = 2 * r + 1;
    for (int32_t j = -rings; j <= rings; ++j) {
        for (int32_t i = -rings; i <= rings; ++i) {
            const Point place{own.first + i * step, own.second + j * step};
            for (int32_t k = 0; place != own && k < side * side; ++k) {
                const int64_t difference =
                    contrast(place, k % side - r, k / side - r) - contrast(own, k % side - r, k / side - r);
                distances[place] += difference * difference;
            }
        }
    }
    return distances;
}

TEST(SpotSource, TheFirstOfEqualPlacesWins) {
    EXPECT_EQ(Point(112, 100), Found(Stripes(400), SpotAt({100, 100}, 10, 2)));
    EXPECT_EQ(Point(100, 112), Found(Stripes(5), SpotAt({100, 100}, 10, 2)));
    EXPECT_EQ(Point(100, 100), Found(Stripes(5), SpotAt({100, 100}, 3, 3)));
}

TEST(SpotSource, AgreesWithANaiveSearch) {
    const Picture photo = LoadSample(kPortrait, 400);
    OwnedPixelBuffer picture;
    Check(CBufferControl::m_fnPreProcessInputBuffer(Describe(photo), picture));
    for (const Point& at : {Point{170, 100}, {130, 300}, {280, 275}, {3, 2}, {398, 395}}) {
        for (const CSpotRemoveSetting& spot :
             {SpotAt(at, 10, 2), SpotAt(at, 10, 2, 0), SpotAt(at, 4, 0), SpotAt(at, 3, 1, 0)}) {
            const std::map<Point, int64_t> distances = NaiveDistances(picture, spot);
            EXPECT_EQ(std::ranges::min(std::views::values(distances)), distances.at(Found(picture, spot)))
                << at.first << ", " << at.second << ", radius " << spot.nRadius << ", style " << spot.nStyle;
        }
    }
}

TEST(SpotSource, LimitsAndFailures) {
    EXPECT_EQ((MVRECT{0, 0, 45, 45}), SpotSettingToDetectRegion(100, 100, SpotAt({5, 5}, 8, 2)));
    EXPECT_TRUE(SpotSettingToDetectRegion(100, 100, SpotAt({INT32_MAX, 5}, 8, 2)).IsEmpty());

    const OwnedPixelBuffer picture = Stripes(5);
    EXPECT_EQ(Point(INT32_MAX, INT32_MIN), Found(picture, SpotAt({INT32_MAX, INT32_MIN}, 10, 0)));
    for (auto [spot, hr] : {std::pair{SpotAt({9, 9}, 0, 0), E_FAIL},
                            {SpotAt({9, 9}, 4096, 1), E_INVALIDARG},
                            {SpotAt({9, 9}, INT32_MAX, INT32_MAX), E_INVALIDARG}}) {
        EXPECT_EQ(hr, DetectSpot(picture, spot));
        EXPECT_EQ(0, spot.nSrcX);
    }
    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        CSpotRemoveSetting spot = SpotAt({100, 100}, 10, 2);
        const HRESULT hr = refusal.During([&] { return DetectSpot(picture, spot); });
        EXPECT_EQ(FAILED(hr) ? 0 : 112, spot.nSrcY);
    });
}

}  // namespace
}  // namespace pixora::host
