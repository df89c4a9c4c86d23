/*
 * Compares the box blur on an OpenCL device with CFastBlurStrategy, sample for sample, on noise
 * and on white.
 */
#include "strategies/box_blur_opencl.h"

#include "opencl/opencl_testing.h"
#include "runtime/kernel_testing.h"
#include "strategies/box_blur.h"

namespace pixora {
namespace {

using namespace testing;

// Tall enough for two work items a column, and for windows whose sums pass 32 bits.
TEST(OpenCLBoxBlur, EqualsThatOfTheProcessor) {
    // With 1024 rows a work item, 1101 rows make (1101 + 1023) / 1024 = 2.
    constexpr int32_t kHeight = 1101;
    const OclSession session;
    CMemoryPool pool(session.Select());
    for (const int32_t width : {7, 100, 1001}) {
        for (const bool bWhite : {true, false}) {
            // The copies are taken before the noise, so both outputs start out equal.
            GuardedPlane<uint16_t> plane(width, kHeight, 1), expected = plane, blur = plane;
            const Plane<uint16_t> in = plane.FillWithNoise().View();
            for (int32_t y = 0; bWhite && y < kHeight; ++y) std::fill_n(in.Row(y), width, 65535);
            const CBlurStrategyOCL device(pool, in);
            // One device object serves every radius, as its row sums do not depend on it. White at
            // radius 150 sums to 301 * 301 * 65535, about 5.9 billion, in the widest plane.
            for (const int32_t radius : {0, 1, 4, 35, 150}) {
                ASSERT_EQ(CFastBlurStrategy().BlurLuminance(in.first, expected.View().first, width, kHeight,
                                                            in.stride, radius),
                          S_OK);
                device.BlurLuminance(blur.View(), radius);
                EXPECT_TRUE(blur == expected) << "width " << width << ", radius " << radius;
            }
        }
    }
}

}  // namespace
}  // namespace pixora
