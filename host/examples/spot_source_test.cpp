// The search for a spot's source, held against a naive one on a photo.
#include "retouch/spot_source.h"

#include "example_testing.h"
#include "pixel/buffer_control.h"
#include "pixel/places.h"
#include "runtime/memory_testing.h"

namespace pixora::host {
namespace {

using Point = std::pair<int32_t, int32_t>;

CSpotRemoveSetting SpotAt(Point at, int32_t nRadius, int32_t nFeather) {
    CSpotRemoveSetting spot;
    spot.ReadRecord({.nDstX = at.first, .nDstY = at.second, .nRadius = nRadius, .nFeather = nFeather});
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

// The distance of each place that the search may choose, in no particular order.
std::map<Point, int64_t> NaiveDistances(const PixelBuffer& picture, const CSpotRemoveSetting& spot) {
    const int32_t r = spot.nRadius + spot.nFeather;
    const auto mean = [&](int32_t x, int32_t y) {
        const uint16_t* p =
            picture.At(std::clamp(x, 0, picture.nWidth - 1), std::clamp(y, 0, picture.nHeight - 1));
        return (p[0] + p[1] + p[2] + p[3]) / 4;
    };
    // Of the square around a place; if not all count, none where it sees the disc or beyond the picture.
    const auto contrasts = [&](Point centre, bool bAll) {
        std::vector<std::optional<int64_t>> values;
        ForEachPlace({-r, -r, r + 1, r + 1}, [&](int32_t dx, int32_t dy) {
            std::vector<int> means;
            bool bHidden = false;
            ForEachPlace({std::max(dx - 1, -r), std::max(dy - 1, -r), dx + 1, dy + 1},
                         [&](int32_t u, int32_t v) {
                             means.push_back(mean(centre.first + u, centre.second + v));
                             bHidden |= u * u + v * v <= r * r ||
                                        !Meet(picture.Rect(), PixelRect(centre.first + u, centre.second + v));
                         });
            values.push_back(std::ranges::max(means) - std::ranges::min(means));
            if (bHidden && !bAll) values.back().reset();
        });
        return values;
    };
    const Point own{spot.nDstX, spot.nDstY};
    const auto around = contrasts(own, false);
    int64_t sum = 0, count = 0;
    for (const auto& value : around) {
        sum += value.value_or(0);
        count += value.has_value();
    }

    std::map<Point, int64_t> distances;
    ForEachPlace({-3, -3, 4, 4}, [&](int32_t i, int32_t j) {
        const Point place{own.first + i * r, own.second + j * r};
        const MVRECT square{place.first - r, place.second - r, place.first + r + 1, place.second + r + 1};
        if (std::max(std::abs(i), std::abs(j)) < 2 || !Contains(picture.Rect(), square)) return;
        const auto there = contrasts(place, true);
        for (size_t k = 0; k < there.size(); ++k) {
            const int64_t difference = *there[k] - around[k].value_or(sum / count);
            distances[place] += difference * difference;
        }
    });
    return distances;
}

TEST(SpotSource, ASpeckInTheSkyGoesWithoutATrace) {
    const Picture sky = LoadSample(kLandscape, 640);
    for (const auto& [nRadius, nFeather] : {std::pair{3, 0}, {3, 5}, {10, 0}, {12, 4}}) {
        for (const Place& at : {Place{.25, .2}, {.62, .3}, {.78, .68}, {.7, .01}}) {
            Picture clean = sky, dusty = sky;
            PaintDisc(dusty, at.x, at.y, (nRadius - 1.5) / 640, {});
            Desk desk(dusty, dusty, Variants().front());
            Editor& e = desk[kFull];
            SpotSetting& spot = e.task.spotSetting;
            spot = {0, 0, e.X(at.x), e.Y(at.y), nRadius, 1, 100, nFeather};
            e.Call(&IPixora2::Detect_CloneHeal, &e.task);
            e.Push(TASK_SPOT_REMOVE);
            Picture healed = e.Render();
            double sum = 0, count = 0;
            ForEachPlace({0, 0, sky.width, sky.height}, [&](int32_t x, int32_t y) {
                if (std::hypot(x - spot.nDstX, y - spot.nDstY) > nRadius) return;
                sum += std::abs(healed.Row(y)[4 * x + 1] - clean.Row(y)[4 * x + 1]);
                ++count;
            });
            EXPECT_LT(sum / count, 3) << "radius " << nRadius << " at " << at.x << ", " << at.y;
        }
    }
}

TEST(SpotSource, TheFirstOfEqualPlacesWins) {
    EXPECT_EQ(Point(124, 88), Found(Stripes(400), SpotAt({100, 100}, 10, 2)));
    EXPECT_EQ(Point(100, 124), Found(Stripes(5), SpotAt({100, 100}, 10, 2)));
}

TEST(SpotSource, OnlyWithoutOtherRoomItOverlapsTheSpot) {
    const OwnedPixelBuffer picture = Stripes(400);
    EXPECT_EQ(Point(50, 30), Found(picture.Sub({0, 0, 71, 61}), SpotAt({30, 30}, 16, 4)));
    EXPECT_EQ(Point(30, 30), Found(picture.Sub({0, 0, 61, 61}), SpotAt({30, 30}, 16, 4)));
}

TEST(SpotSource, AgreesWithANaiveSearch) {
    const Picture photo = LoadSample(kPortrait, 400);
    OwnedPixelBuffer picture;
    Check(CBufferControl::m_fnPreProcessInputBuffer(Describe(photo), picture));
    for (const Point& at : {Point{170, 100}, {130, 300}, {280, 275}, {3, 2}, {398, 395}}) {
        for (const CSpotRemoveSetting& spot : {SpotAt(at, 10, 2), SpotAt(at, 4, 0), SpotAt(at, 3, 1)}) {
            const std::map<Point, int64_t> distances = NaiveDistances(picture, spot);
            EXPECT_EQ(std::ranges::min(std::views::values(distances)), distances.at(Found(picture, spot)))
                << at.first << ", " << at.second << ", radius " << spot.nRadius;
        }
    }
}

TEST(SpotSource, LimitsAndFailures) {
    EXPECT_EQ((MVRECT{0, 0, 46, 46}), SpotSettingToDetectRegion(100, 100, SpotAt({5, 5}, 8, 2)));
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
        EXPECT_EQ(FAILED(hr) ? 0 : 124, spot.nSrcY);
    });
}

}  // namespace
}  // namespace pixora::host
