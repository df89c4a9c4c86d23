// The search for a spot's source, held against a naive one on a photo.
#include "retouch/spot_source.h"

#include "example_testing.h"
#include "pixel/buffer_control.h"
#include "pixel/places.h"
#include "runtime/memory_testing.h"

namespace pixora::host {
namespace {

using Point = std::pair<int32_t, int32_t>;

// The style is left as ReadRecord sets it; tests that depend on it set it themselves.
CSpotRemoveSetting SpotAt(Point at, int32_t nRadius, int32_t nFeather) {
    CSpotRemoveSetting spot;
    spot.ReadRecord({.nDstX = at.first, .nDstY = at.second, .nRadius = nRadius, .nFeather = nFeather});
    return spot;
}

// Works on a copy, so the caller's spot keeps its source and can be searched for again.
Point Found(const PixelBuffer& picture, CSpotRemoveSetting spot) {
    EXPECT_EQ(S_OK, DetectSpot(picture, spot));
    return {spot.nSrcX, spot.nSrcY};
}

// Vertical stripes, black first. A width of 5 repeats every 10 columns, and a width of 400 leaves
// the whole picture black, so that all places are equal.
OwnedPixelBuffer Stripes(int32_t nStripeWidth) {
    OwnedPixelBuffer picture;
    Check(CreatePixelBuffer(400, 200, 1600, 16, 65535, picture));
    for (int32_t y = 0; y < 200; ++y) {
        for (int32_t x = 0; x < 400; ++x) std::fill_n(picture.At(x, y), 4, x / nStripeWidth % 2 ? 65535 : 0);
    }
    return picture;
}

// How unlike the place is to what lies around the spot.
double NaiveDistance(const PixelBuffer& picture, const CSpotRemoveSetting& spot, Point place) {
    const int32_t r = spot.nRadius + spot.nFeather;
    const Point own{spot.nDstX, spot.nDstY};
    const auto pixel = [&](Point centre, int32_t dx, int32_t dy) {
        // Beyond the border the nearest pixel of the picture is repeated.
        return picture.At(std::clamp(centre.first + dx, 0, picture.nWidth - 1),
                          std::clamp(centre.second + dy, 0, picture.nHeight - 1));
    };
    // Hidden is what the spot covers and what falls outside the picture around the spot. It
    // depends on the offset alone, so the same pixels are left out at both places.
    const auto isHidden = [&](int32_t dx, int32_t dy) {
        return dx * dx + dy * dy <= r * r ||
               !Meet(picture.Rect(), PixelRect(own.first + dx, own.second + dy));
    };

    std::vector<double> differences[3];
    // A ring two pixels wide just outside the disc; the ends of the rectangle are exclusive.
    ForEachPlace({-r - 2, -r - 2, r + 3, r + 3}, [&](int32_t dx, int32_t dy) {
        if (isHidden(dx, dy) || std::hypot(dx, dy) > r + 2) return;
        for (int i = 0; i < 3; ++i) differences[i].push_back(pixel(place, dx, dy)[i] - pixel(own, dx, dy)[i]);
    });
    double levels = 0;
    for (const std::vector<double>& ofColour : differences) {
        const double count = ofColour.size();
        const double mean = std::accumulate(ofColour.begin(), ofColour.end(), 0.0) / count;
        // Healing adapts the level, so only the spread around the mean counts; cloning pays for
        // the offset as well. Differences of 10 and 14 give 4 when healing and 148 when cloning,
        // before the division among the three colours.
        const double shift = spot.nStyle == CSpotRemoveSetting::kHeal ? mean : 0;
        for (const double difference : ofColour) levels += std::pow(difference - shift, 2) / count / 3;
    }

    // The range of grey in the block of 2 x 2 pixels that ends at dx, dy. The block shrinks at the
    // left and top of the square, and bHidden is set if any pixel in it is hidden.
    const auto contrast = [&](Point centre, int32_t dx, int32_t dy, bool& bHidden) {
        std::vector<int> means;
        ForEachPlace({std::max(dx - 1, -r), std::max(dy - 1, -r), dx + 1, dy + 1}, [&](int32_t u, int32_t v) {
            const uint16_t* const p = pixel(centre, u, v);
            means.push_back((p[0] + p[1] + p[2] + p[3]) / 4);
            bHidden |= isHidden(u, v);
        });
        return std::ranges::max(means) - std::ranges::min(means);
    };
    std::vector<std::optional<int>> around;
    std::vector<int> there;
    int sum = 0, count = 0;
    ForEachPlace({-r, -r, r + 1, r + 1}, [&](int32_t dx, int32_t dy) {
        bool bHidden = false;
        there.push_back(contrast(place, dx, dy, bHidden));
        const int value = contrast(own, dx, dy, bHidden);
        around.push_back(bHidden ? std::nullopt : std::optional(value));
        if (!bHidden) sum += value, ++count;
    });
    double contrasts = 0;
    for (size_t i = 0; i < there.size(); ++i)
        contrasts += std::pow(there[i] - around[i].value_or(sum / count), 2) / there.size();

    double bulge = 0;
    for (int i = 0; i < 3; ++i) {
        double middle = 0, inMiddle = 0, rim = 0, inRim = 0;
        ForEachPlace({-r - 2, -r - 2, r + 3, r + 3}, [&](int32_t dx, int32_t dy) {
            // The middle reaches to three quarters of r, rounded down: 9 pixels for an r of 12. A
            // place with a light or dark blob inside is thus marked down even if its ring fits.
            if (std::hypot(dx, dy) <= r * 3 / 4) middle += pixel(place, dx, dy)[i], ++inMiddle;
            if (!isHidden(dx, dy) && std::hypot(dx, dy) <= r + 2) rim += pixel(place, dx, dy)[i], ++inRim;
        });
        bulge += std::pow(middle / inMiddle - rim / inRim, 2) / 3;
    }
    return 4 * levels + contrasts + bulge;
}

TEST(SpotSource, ASpeckInTheSkyGoesWithoutATrace) {
    const Picture sky = LoadSample(kLandscape, 640);
    for (const auto& [nRadius, nFeather] : {std::pair{3, 0}, {3, 5}, {10, 0}, {12, 4}}) {
        for (const Place& at : {Place{.25, .2}, {.62, .3}, {.78, .68}, {.7, .01}}) {
            Picture clean = sky, dusty = sky;
            // The speck is 1.5 pixels smaller than the spot, so its edge is covered too. The last
            // place lies close to the top of the picture.
            PaintDisc(dusty, at.x, at.y, (nRadius - 1.5) / 640, {});
            Desk desk(dusty, dusty, Variants().front());
            Editor& e = desk[kFull];
            for (const int32_t nStyle : {CSpotRemoveSetting::kClone, CSpotRemoveSetting::kHeal}) {
                e.Clear();
                SpotSetting& spot = e.task.spotSetting;
                spot = {0, 0, e.X(at.x), e.Y(at.y), nRadius, nStyle, 100, nFeather};
                // The search writes the source into the task, so it must come before the push.
                e.Call(&IPixora2::Detect_CloneHeal, &e.task);
                e.Push(TASK_SPOT_REMOVE);
                Picture mended = e.Render();
                double sum = 0, count = 0;
                ForEachPlace({0, 0, sky.width, sky.height}, [&](int32_t x, int32_t y) {
                    if (std::hypot(x - spot.nDstX, y - spot.nDstY) > nRadius) return;
                    for (int i = 0; i < 3; ++i)
                        sum += std::abs(mended.Row(y)[4 * x + i] - clean.Row(y)[4 * x + i]);
                    count += 3;
                });
                // The mean error of a colour channel inside the spot, in levels of 8 bits.
                EXPECT_LT(sum / count, 3)
                    << "style " << nStyle << ", radius " << nRadius << " at " << at.x << ", " << at.y;
            }
        }
    }
}

TEST(SpotSource, WhatTheSpotLiesOnGoesOn) {
    using Level = int32_t (*)(int32_t x, int32_t y);
    // The edge of the horizon, the wire and the mast each run through the spot at (150, 150), so a
    // good source lies further along the same line. The specks of the dusty sky repeat every 50
    // pixels and miss the spot, so the source has to miss them as well.
    constexpr std::pair<const char*, Level> kPictures[] = {
        {"a sky", [](int32_t, int32_t y) { return 60 + y / 2; }},
        {"a dusty sky",
         [](int32_t x, int32_t y) { return std::hypot(x % 50 - 25, y % 50 - 25) < 3 ? 60 : 120; }},
        {"a horizon", [](int32_t x, int32_t y) { return x + 2 * y > 450 ? 40 : 160; }},
        {"a wire", [](int32_t x, int32_t y) { return std::abs(x - 8 * (y - 132)) < 16 ? 20 : 120; }},
        {"a mast", [](int32_t x, int32_t) { return std::abs(x - 152) < 4 ? 200 : 80; }}};
    for (const auto& [szName, level] : kPictures) {
        OwnedPixelBuffer picture;
        Check(CreatePixelBuffer(300, 300, 1200, 8, 255, picture));
        ForEachPlace(picture.Rect(), [&](int32_t x, int32_t y) {
            std::fill_n(picture.At(x, y), 4, static_cast<uint16_t>(level(x, y)));
        });
        CSpotRemoveSetting spot = SpotAt({150, 150}, 16, 4);
        for (spot.nStyle = 0; spot.nStyle < 2; ++spot.nStyle) {
            const auto [x, y] = Found(picture, spot);
            int32_t least = 255, most = -255;
            ForEachPlace({-20, -20, 21, 21}, [&, x = x, y = y](int32_t dx, int32_t dy) {
                if (std::hypot(dx, dy) > 20) return;
                const int32_t lighter = level(x + dx, y + dy) - level(150 + dx, 150 + dy);
                least = std::min(least, lighter);
                most = std::max(most, lighter);
            });
            // When healing, an even offset costs nothing. In the plain sky a place 40 rows down is
            // 20 lighter throughout: that is 0 for healing but 20 for cloning. The limit of 1
            // leaves room for the rounding of y / 2.
            const int32_t nOff =
                spot.nStyle == CSpotRemoveSetting::kHeal ? most - least : std::max(most, -least);
            EXPECT_LE(nOff, 1) << szName << ", style " << spot.nStyle << ", from " << x << ", " << y;
        }
    }
}

TEST(SpotSource, ASoftLightIsNoSource) {
    constexpr Point kLight{200, 150};
    OwnedPixelBuffer picture;
    Check(CreatePixelBuffer(300, 300, 1200, 16, 65535, picture));
    std::minstd_rand random(1);
    ForEachPlace(picture.Rect(), [&](int32_t x, int32_t y) {
        const double distance = std::hypot(x - kLight.first, y - kLight.second);
        // At 20 pixels from its centre the light has faded to about 590, close to the mean of the
        // grain, which is 500. The ring around it therefore looks like the ring around the spot,
        // and only the bright middle gives it away.
        const double light = 500 + 5000 * std::exp(-std::pow(distance / 10, 2)), grain = random() % 1000;
        std::fill_n(picture.At(x, y), 4, static_cast<uint16_t>(20000 + (distance < 25 ? light : grain)));
    });
    CSpotRemoveSetting spot = SpotAt({150, 150}, 16, 4);
    for (spot.nStyle = 0; spot.nStyle < 2; ++spot.nStyle) {
        const auto [x, y] = Found(picture, spot);
        EXPECT_GT(std::hypot(x - kLight.first, y - kLight.second), 20) << "style " << spot.nStyle;
    }
}

TEST(SpotSource, TheFirstOfEqualPlacesWins) {
    // With all places equal, the order of the search decides. 24 is twice the radius with its
    // feather, the least distance at which the two discs no longer overlap.
    EXPECT_EQ(Point(124, 88), Found(Stripes(400), SpotAt({100, 100}, 10, 2)));
    // Straight below, the stripes continue unshifted.
    EXPECT_EQ(Point(100, 124), Found(Stripes(5), SpotAt({100, 100}, 10, 2)));
}

TEST(SpotSource, OnlyWithoutOtherRoomItOverlapsTheSpot) {
    const OwnedPixelBuffer picture = Stripes(400);
    // The disc reaches 20 pixels, so its centre can lie in columns 20 to 50 and rows 20 to 40.
    // Nowhere is it 40 away from the spot, and the farthest column is taken.
    EXPECT_EQ(Point(50, 30), Found(picture.Sub({0, 0, 71, 61}), SpotAt({30, 30}, 16, 4)));
    // Here the centre can move by 10 at most, and the spot's own place comes back.
    EXPECT_EQ(Point(30, 30), Found(picture.Sub({0, 0, 61, 61}), SpotAt({30, 30}, 16, 4)));
}

TEST(SpotSource, NoPlaceIsBetterByANaiveMeasure) {
    const Picture photo = LoadSample(kPortrait, 400);
    OwnedPixelBuffer picture;
    Check(CBufferControl::m_fnPreProcessInputBuffer(Describe(photo), picture));
    std::vector<CSpotRemoveSetting> spots = {SpotAt({170, 100}, 10, 2), SpotAt({398, 395}, 10, 2)};
    // Forty small spots scattered over the photo, some so close to the border that their disc is
    // cut off.
    for (int32_t i = 0; i < 40; ++i) spots.push_back(SpotAt({3 + 10 * i, 2 + 170 * i % 397}, 3, 1));
    for (CSpotRemoveSetting& spot : spots) {
        for (spot.nStyle = 0; spot.nStyle < 2; ++spot.nStyle) {
            const int32_t r = spot.nRadius + spot.nFeather;
            double least = std::numeric_limits<double>::infinity();
            // Offsets in quarters of r, up to 3 r each way. Those of at least 2 r along one axis
            // count, provided the whole square lies in the picture: for an r of 12, 24 to 36
            // pixels in steps of 3.
            ForEachPlace({-12, -12, 13, 13}, [&](int32_t i, int32_t j) {
                const Point place{spot.nDstX + i * r / 4, spot.nDstY + j * r / 4};
                const MVRECT square{place.first - r, place.second - r, place.first + r + 1,
                                    place.second + r + 1};
                if (std::max(std::abs(i), std::abs(j)) >= 8 && Contains(picture.Rect(), square))
                    least = std::min(least, NaiveDistance(picture, spot, place));
            });
            // The factor forgives rounding in the sums. Where no place fits, least stays infinite
            // and any answer passes.
            EXPECT_LE(NaiveDistance(picture, spot, Found(picture, spot)), least * 1.000001)
                << spot.nDstX << ", " << spot.nDstY << ", radius " << r << ", style " << spot.nStyle;
        }
    }
}

TEST(SpotSource, LimitsAndFailures) {
    // The region reaches 4 r from the spot, a centre up to 3 r away and its own r: 5 + 40, and 1
    // for the exclusive end, makes 46. On the other side it is clipped at 0.
    EXPECT_EQ((MVRECT{0, 0, 46, 46}), SpotSettingToDetectRegion(100, 100, SpotAt({5, 5}, 8, 2)));
    EXPECT_TRUE(SpotSettingToDetectRegion(100, 100, SpotAt({INT32_MAX, 5}, 8, 2)).IsEmpty());

    const OwnedPixelBuffer picture = Stripes(5);
    // A spot far outside the picture is no error; it gets its own place as the source.
    EXPECT_EQ(Point(INT32_MAX, INT32_MIN), Found(picture, SpotAt({INT32_MAX, INT32_MIN}, 10, 0)));
    // No size at all fails, and radius and feather together may not reach 4097. The last pair
    // would overflow 32 bits when added, and must still be refused.
    for (auto [spot, hr] : {std::pair{SpotAt({9, 9}, 0, 0), E_FAIL},
                            {SpotAt({9, 9}, 4096, 1), E_INVALIDARG},
                            {SpotAt({9, 9}, INT32_MAX, INT32_MAX), E_INVALIDARG}}) {
        EXPECT_EQ(hr, DetectSpot(picture, spot));
        EXPECT_EQ(0, spot.nSrcX);
    }
    testing::RefuseEachAllocation([&](testing::Refusal& refusal) {
        CSpotRemoveSetting spot = SpotAt({100, 100}, 10, 2);
        const HRESULT hr = refusal.During([&] { return DetectSpot(picture, spot); });
        // A refused allocation may end in failure with the source untouched, or in success with
        // the full answer, (100, 124) as above, but in nothing between.
        EXPECT_EQ(FAILED(hr) ? 0 : 124, spot.nSrcY);
    });
}

}  // namespace
}  // namespace pixora::host
