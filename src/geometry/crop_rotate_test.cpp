/*
 * Compares the cut with a slow computation of every pixel, for the three pairs of formats and for
 * both ways in which a host can lay out its rows. Further tests turn a square four times, probe
 * the bounds one pixel at a time and check what is refused, and scale a setting. Noise serves as
 * the source, so that a pixel taken from the wrong place almost surely shows.
 */
#include "geometry/crop_rotate.h"

#include <cmath>
#include <limits>

#include "pixel/pixel_testing.h"
#include "pixel/plane_record.h"
#include "runtime/kernel_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using testing::BufferOf;
using testing::GuardedPlane;

TEST(CropRotate, Setting) {
    ExpectSettingWorks<CCropRotateSetting>({.nRead = 20});
}

// A picture of the host, in one block or with rows apart.
template <class Sample>
class Picture {
public:
    Picture(int32_t width, int32_t height, PixelFormat format = sizeof(Sample) == 1 ? PF_BGRA32 : PF_BGRA64)
        : m_format(format), m_plane(width, height, PixelLayoutOf(format).nChannel) {}

    // The table of row pointers belongs to the picture and so outlives this call. It is filled
    // anew each time, because a copied picture would otherwise still hold pointers to the rows of
    // the one it was copied from.
    HostRows Rows(bool bApart = false) const {
        const auto view = const_cast<Picture*>(this)->m_plane.View();
        m_rows.clear();
        for (int32_t y = 0; y < view.height; ++y) m_rows.push_back(reinterpret_cast<uint8_t*>(view.Row(y)));
        BufferDataChunk apart;
        apart.nWidth = view.width;
        apart.nHeight = view.height;
        apart.ePixelFormat = m_format;
        apart.ppBuffer = m_rows.data();
        BufferData block;
        // Takes over only the size and format that both descriptions share; the pointer and the
        // stride follow.
        static_cast<BufferLayout&>(block) = apart;
        // The view counts its stride in samples, the host in bytes.
        block.nStride = static_cast<int32_t>(view.stride * sizeof(Sample));
        block.pBuffer = reinterpret_cast<uint8_t*>(view.first);
        return bApart ? HostRows(apart) : HostRows(block);
    }
    GuardedPlane<Sample>& Plane() { return m_plane; }
    friend bool operator==(const Picture& a, const Picture& b) { return a.m_plane == b.m_plane; }

private:
    PixelFormat m_format;
    GuardedPlane<Sample> m_plane;
    mutable std::vector<uint8_t*> m_rows;
};

// Every pixel for itself, in the plainest way.
template <class Sample>
void CutNaively(Picture<Sample>& source, const CropRegion& r, Picture<Sample>& result) {
    const auto in = source.Plane().View(), out = result.Plane().View();
    const double angle = std::fmod(r.fAngle, 360.0) * 3.141592654 / 180;
    // 0.05 degrees are 0.00087 radians and are copied, 0.06 degrees are 0.00105 and are sampled.
    const bool bCopy = std::fabs(angle) < 0.001;
    for (int32_t j = 0; j < out.height; ++j) {
        for (int32_t i = 0; i < out.width; ++i) {
            double x = r.nLeft + i, y = r.nTop + j;
            if (!bCopy) {
                // Stopping at 0 repeats the first column and row. It must happen before the
                // conversion to int32_t, which would cut -0.5 to 0 but leave a negative fraction.
                x = std::max(r.nLeft + i * std::cos(angle) + j * std::sin(angle), 0.0);
                y = std::max(r.nTop - i * std::sin(angle) + j * std::cos(angle), 0.0);
            }
            const int32_t ix = std::min(int32_t(x), in.width - 1), iy = std::min(int32_t(y), in.height - 1);
            // At the last column both neighbours are the same pixel, so a fraction above 1 does no
            // harm: with x = 211.5 in a width of 211 the weights are -0.5 and 1.5 and still add up
            // to 1.
            const int32_t nextX = std::min(ix + 1, in.width - 1), nextY = std::min(iy + 1, in.height - 1);
            const double fx = x - ix, fy = y - iy;
            for (int c = 0; c < out.step; ++c) {
                const double upper = in.At(ix, iy)[c] * (1 - fx) + in.At(nextX, iy)[c] * fx;
                const double lower = in.At(ix, nextY)[c] * (1 - fx) + in.At(nextX, nextY)[c] * fx;
                // Channel 3 is taken unblended from the upper left pixel. A result of three
                // samples never gets there. For a copy the fractions are 0, so adding 0.5 and
                // cutting gives back the sample itself.
                out.At(i, j)[c] = c == 3 ? in.At(ix, iy)[c] : Sample(upper * (1 - fy) + lower * fy + 0.5);
            }
        }
    }
}

template <class Sample>
void ExpectNaiveResult(PixelFormat format) {
    Picture<Sample> source(211, 157);
    source.Plane().FillWithNoise();
    // The angles lie on both sides of the limit for copying. 359.99 is almost a full turn but is
    // still sampled, as only whole turns are taken off; -720 leaves 0 and is copied. The region of
    // 211 by 157 is the whole source.
    for (const CropRegion& region : {CropRegion{7, 20, 30, 137, 83},
                                     {-30, 90, 20, 101, 70},
                                     {123.4f, 120, 100, 60, 90},
                                     {359.99f, 1, 1, 209, 155},
                                     {0.06f, 0, 1, 210, 156},
                                     {0.05f, 7, 5, 100, 90},
                                     {0, 0, 0, 211, 157},
                                     {-720, 111, 57, 101, 101}}) {
        Picture<Sample> expected(region.nWidth, region.nHeight, format);
        CutNaively(source, region, expected);
        // The layout of the rows must not change a byte, so all four combinations are held against
        // the same expected picture.
        for (const bool bSourceApart : {false, true}) {
            for (const bool bResultApart : {false, true}) {
                testing::ExpectSameInEveryWay([&] {
                    Picture<Sample> result(region.nWidth, region.nHeight, format);
                    EXPECT_EQ(S_OK, CCropRotate().CropRotate(source.Rows(bSourceApart), region,
                                                             result.Rows(bResultApart)));
                    EXPECT_TRUE(result == expected) << region.fAngle;
                    return result == expected;
                });
            }
        }
    }
}

TEST(CropRotate, AgreesWithANaiveComputation) {
    ExpectNaiveResult<uint8_t>(PF_BGR24);
    ExpectNaiveResult<uint8_t>(PF_BGRA32);
    ExpectNaiveResult<uint16_t>(PF_BGRA64);
}

TEST(CropRotate, FourQuarterTurnsGiveASquareBack) {
    constexpr int32_t kSide = 301;
    // With this corner, pixel (i, j) reads column j and row 300 - i, which maps the square exactly
    // onto itself.
    const CropRegion quarter{90, 0, kSide - 1, kSide, kSide};
    GuardedPlane<uint16_t> photo(kSide, kSide), turned = photo.FillWithNoise();
    for (int i = 0; i < 4; ++i) {
        GuardedPlane<uint16_t> next(kSide, kSide);
        EXPECT_EQ(S_OK, CCropRotate().CropRotate(Describe(turned.View()), quarter, Describe(next.View())));
        // Without this, a cut that merely copied would also pass the comparison at the end.
        EXPECT_FALSE(next == turned);
        turned = next;
        // The lower left pixel comes to the upper left.
        if (i == 0) {
            EXPECT_EQ(photo.At(0, kSide - 1, 3), turned.At(0, 0, 3));
        }
    }
    // Compares alpha as well, which would come from a neighbour if a position fell just short of a
    // whole pixel.
    EXPECT_TRUE(turned == photo);
}

TEST(CropRotate, RepeatsTheBorderOrRefuses) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    Picture<uint8_t> source(100, 80), bgr(100, 80, PF_BGR24), grey(100, 80, PF_GRAY8);
    source.Plane().FillWithNoise();
    struct Case {
        CropRegion region;
        HRESULT hr;
        const Picture<uint8_t>* source;
    };
    // The source is 100 by 80. A copy from (91, 71) ends at column 100 and row 80, one past the
    // last, and passes; starting one further fails. Turned by 180 degrees, a corner at 8 reaches
    // back to 8 - 9 = -1 and passes, while 7 reaches -2 and fails. The huge but finite angle
    // passes because a square of 10 around (50, 40) stays inside however it is turned. The last
    // five differ from the result in size or have a source without four samples.
    for (const auto& [region, hr, from] : {Case{{0, 91, 71, 10, 10}, S_OK, &source},
                                           {{0, 92, 70, 10, 10}, E_FAIL, &source},
                                           {{0, 90, 72, 10, 10}, E_FAIL, &source},
                                           {{0, -1, 0, 10, 10}, E_FAIL, &source},
                                           {{180, 8, 8, 10, 10}, S_OK, &source},
                                           {{180, 7, 8, 10, 10}, E_FAIL, &source},
                                           {{180, 8, 7, 10, 10}, E_FAIL, &source},
                                           {{180, 100, 80, 10, 10}, S_OK, &source},
                                           {{180, 101, 80, 10, 10}, E_FAIL, &source},
                                           {{0, INT32_MAX, INT32_MIN, 10, 10}, E_FAIL, &source},
                                           {{1e30f, 50, 40, 10, 10}, S_OK, &source},
                                           {{kInfinity, 50, 40, 10, 10}, E_INVALIDARG, &source},
                                           {{-kInfinity, 50, 40, 10, 10}, E_INVALIDARG, &source},
                                           {{std::nanf(""), 50, 40, 10, 10}, E_INVALIDARG, &source},
                                           {{0, 50, 40, 11, 10}, E_INVALIDARG, &source},
                                           {{0, 50, 40, 10, 9}, E_INVALIDARG, &source},
                                           {{0, 50, 40, 10, 10}, E_INVALIDARG, &bgr},
                                           {{0, 50, 40, 10, 10}, E_INVALIDARG, &grey}}) {
        Picture<uint8_t> result(10, 10), untouched = result;
        EXPECT_EQ(hr, CCropRotate().CropRotate(from->Rows(), region, result.Rows()))
            << region.fAngle << ' ' << region.nLeft << ' ' << region.nTop;
        // The result must stay untouched exactly when the call is refused.
        EXPECT_EQ(hr != S_OK, result == untouched);
    }
    // A plane of one channel has no format that the cut accepts as a source.
    GuardedPlane<uint16_t> plane(20, 20, 1), picture(20, 20);
    EXPECT_EQ(E_INVALIDARG,
              CCropRotate().CropRotate(Describe(plane.View()), {0, 0, 0, 20, 20}, Describe(picture.View())));
    // The missing samples are noticed before the formats and sizes, hence E_POINTER.
    EXPECT_EQ(E_POINTER, CCropRotate().CropRotate(HostRows(), {}, source.Rows()));
}

TEST(CropRotate, IsCountedInPixelsOfTheBuffer) {
    CCropRotateSetting crop;
    static_cast<CropRegion&>(crop) = {30, 101, 98, 5999, 1};
    const auto scaled = [&](float fScale) {
        const CropRegion region = Scaled(crop, fScale);
        return std::tuple(region.fAngle, region.nLeft, region.nTop, region.nWidth, region.nHeight);
    };
    EXPECT_EQ(std::tuple(30.0f, 101, 98, 5999, 1), scaled(1));
    // Halves go up: 101 / 2 = 50.5 gives 51. The height of 1 does not vanish, here or at a quarter
    // of the size.
    EXPECT_EQ(std::tuple(30.0f, 51, 49, 3000, 1), scaled(2));
    EXPECT_EQ(std::tuple(30.0f, 25, 25, 1500, 1), scaled(4));
}

}  // namespace
}  // namespace pixora
