/*
 * Runs both lens blur settings through the shared setting checks once for each blur type, then
 * makes sure that two settings of different type never count as equal.
 */
#include "effects/detail/lens_blur.h"

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(LensBlur, Setting) {
    constexpr struct {
        LensBlurType eType;
        int32_t nCompared;
    } kCases[] = {{LENS_BLUR_MEAN, 8},
                  {LENS_BLUR_BOKEH, 12},
                  {LENS_BLUR_CIRCULAR, 16},
                  {LENS_BLUR_ZOOM, 16},
                  {LENS_BLUR_TYPE4, 8}};
    for (const auto& [eType, nCompared] : kCases) {
        SCOPED_TRACE(eType);
        const auto useType = [eType = eType](TrTaskInfo& info) {
            info.lensBlurMaskSetting.params.eBlurType = eType;
        };
        // The 60 are all the parameters but the type itself, the sum of the column above: 8 + 12 +
        // 16 + 16 + 8.
        ExpectSettingWorks<CMaskLensBlurSetting>({.nRead = 60, .nCompared = nCompared}, useType);
        ExpectSettingWorks<CMaskBlurInfoSetting>({.nRead = 0, .nCompared = nCompared}, useType);
    }
}

TEST(LensBlur, TypesDiffer) {
    CMaskLensBlurSetting mean, bokeh;
    bokeh.params.eBlurType = LENS_BLUR_BOKEH;
    EXPECT_FALSE(mean.IsEqual(&bokeh));
}

}  // namespace
}  // namespace pixora
