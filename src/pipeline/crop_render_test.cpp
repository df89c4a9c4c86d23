// What a render reads and writes for a crop.
#include "geometry/crop_rotate.h"
#include "pipeline/pipeline_testing.h"

namespace pixora {
namespace {

using namespace testing;

// The sides differ, so a mix-up of width and height shows.
constexpr int32_t kWidth = 97, kHeight = 71;

const HostPicture& Photo() {
    static const HostPicture photo(kWidth, kHeight, PF_BGRA32, SRGB_SPACE, false, 1);
    return photo;
}

// Each crop reaches to the edges of the photo.
TEST(CropRender, CropsAsIfTheWholePhotoHadBeenRendered) {
    // Left and top name the photo pixel that lands in the first corner of the output. At 90
    // degrees that is the lower left one, (0, 70), and the output is 71 wide and 97 high.
    for (const CropRegion& region : {CropRegion{90, 0, kHeight - 1, kHeight, kWidth},
                                     {180, kWidth - 1, kHeight - 1, kWidth, kHeight},
                                     {-90, kWidth - 1, 0, kHeight, kWidth},
                                     {7, 0, 10, 90, 60},
                                     {-30, 30, 0, 70, 40},
                                     {180, 0, kHeight - 1, 1, kHeight},
                                     {90, 0, 0, 1, kWidth},
                                     {0, 0, 0, kWidth, kHeight}}) {
        const auto crop = std::make_shared<CCropRotateSetting>();
        static_cast<CropRegion&>(*crop) = region;
        Studio studio(Photo().Rows(), kInitialProperties, {CropRotateTasks()});
        studio.Push(crop);
        HostPicture output(region.nWidth, region.nHeight, PF_BGRA32, SRGB_SPACE), expected = output;
        EXPECT_EQ(S_OK, studio.Render(output));
        // The reference cuts straight from the photo in a single call, with no blocks involved.
        EXPECT_EQ(S_OK, CCropRotate().CropRotate(Photo().Rows(), region, expected.Rows()));
        EXPECT_TRUE(output == expected) << region.fAngle;

        // A quarter turn holds every pixel once.
        for (int32_t y = 0; region.fAngle == 90 && y < region.nWidth; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                // Columns of the photo become rows. With a width of 71, photo pixel (3, 0) lands
                // in row 3, column 70, and (3, 70) in row 3, column 0.
                const uint8_t* const turned = output.Rows().Row(x) + (region.nWidth - 1 - y) * 4;
                ASSERT_TRUE(std::equal(turned, turned + 4, Photo().Rows().Row(y) + x * 4)) << x << ' ' << y;
            }
        }
    }
}

// The host counts in pixels of its large picture. Rounding brings the crop one pixel past the border.
TEST(CropRender, CropOfASmallerBuffer) {
    Studio studio(Photo().Rows(), kInitialProperties, {CropRotateTasks()});
    EXPECT_EQ(S_OK, studio.Master().RegisterRatio(1, 0.5f, Photo().Rows()));
    const auto crop = std::make_shared<CCropRotateSetting>();
    // At half the size, left 1 and width 193 become 0.5 and 96.5, which round to 1 and 97. The
    // crop then ends at column 98 of a picture with 97.
    static_cast<CropRegion&>(*crop) = {0, 1, 0, 2 * kWidth - 1, 2 * kHeight - 1};
    HostPicture output(kWidth, kHeight, PF_BGRA32, SRGB_SPACE), expected = output;
    studio.Master().GetImage(1)->PushTasks({crop, std::make_shared<COutputBufferSetting>(output.Output())},
                                           {});
    EXPECT_EQ(S_OK, studio.Master().RunAllTask(1, {}));
    // Columns 1 to 96 of the photo fill columns 0 to 95.
    expected.Paste(Photo(), {1, 0, kWidth, kHeight});
    for (int32_t y = 0; y < kHeight; ++y) {
        // Nothing is left for the last column, so it repeats its neighbour.
        uint8_t* const last = expected.Rows().Row(y) + (kWidth - 1) * 4;
        std::copy_n(last - 4, 4, last);
    }
    EXPECT_TRUE(output == expected);
}

}  // namespace
}  // namespace pixora
