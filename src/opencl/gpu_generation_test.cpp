/*
 * Sends pairs of platform code and driver version through GetIntelGPUPlatform, then each resulting
 * name through NoteGPUPlatform to check the flag.
 */
#include "opencl/gpu_generation.h"

#include <gtest/gtest.h>

namespace pixora {
namespace {

TEST(GpuGeneration, ACodeMeansWhatItsDriverMeans) {
    // kOld is 815, the last version with the old count. kOld + 1 is 816, where code 9 already
    // changes its meaning.
    constexpr uint32_t kOld = 8 << 16 | 15, kNew = 20 << 16 | 19;
    const struct {
        platform::GraphicsDriver driver;
        std::string_view name;
        bool bFlag = false;
    } cases[] = {
        {{16, kOld}, "IGFX_SKYLAKE", true},
        {{16, kNew}, "IGFX_BROADWELL", true},
        {{18, kOld}, "INVALID"},
        {{9, kOld}, "IGFX_EAGLELAKE_G"},
        {{9, kOld + 1}, "IGFX_CEDARVIEW_G"},
        {{21, kNew}, "IGFX_CANNONLAKE"},
        {{22, kNew}, "INVALID"},
        {{0x7FFFFFFE, kNew}, "IGFX_GENNEXT"},
        {{0x7FFFFFFE, kOld}, "INVALID"},
        {{16, 0}, "INVALID"},
    };
    for (const auto& [driver, name, bFlag] : cases) {
        EXPECT_EQ(GetIntelGPUPlatform(driver), name);
        NoteGPUPlatform(name);
        // NoteGPUPlatform never clears the flag, so it is reset here for the next case.
        EXPECT_EQ(g_bBroadwellOrSkylake.exchange(false), bFlag) << name;
    }
    EXPECT_EQ(GetIntelGPUPlatform(platform::QueryGraphicsDriver()), "IGFX_UNKNOWN");
}

}  // namespace
}  // namespace pixora
