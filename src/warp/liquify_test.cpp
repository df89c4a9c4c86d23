/*
 * Checks the setting and the shortcut by which the brush looks at protection only near protected
 * cells. The same strokes run with and without the shortcut and must give the same field, bit for
 * bit.
 */
#include "warp/liquify.h"

#include <cstring>
#include <vector>

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

TEST(Liquify, Setting) {
    ExpectSettingWorks<CLiquifySetting>({.nRead = 12});
}

// Erasing where nothing is protected changes no sample, but makes the brush look at all of them.
TEST(Liquify, ProtectionHoldsAllCellsThatReadFromIt) {
    for (const int32_t nMode : {LIQUIFY_PUSH, LIQUIFY_RADIAL_2, LIQUIFY_MIRRORED_1}) {
        const auto warp = [&](bool bLooksEverywhere) {
            std::vector<WarpCell> cells(120 * 120);
            CLiquify liquify;
            const auto add = [&](const LiquifyPoint& point) {
                EXPECT_EQ(S_OK, liquify.AddPoint(point, {cells.data(), 120, 120, 120}, 1));
            };
            if (bLooksEverywhere) add({.nMode = LIQUIFY_PROTECT, .bErase = true, .fRadius = 200});
            add({.nMode = LIQUIFY_PROTECT, .fX = 70, .fY = 45, .bStrokeStart = true, .fRadius = 4});
            add({.nMode = nMode, .fX = 30, .fY = 50, .bStrokeStart = true, .fRadius = 50});
            // The first round travels about 29 cells in two stamps. The second stays in place, so
            // the radial and mirrored modes act there with their full strength of 3, while a push
            // has no step left and moves nothing.
            for (int i = 0; i < 2; ++i)
                add({.nMode = nMode, .fX = 55, .fY = 65, .fRadius = 50, .nStrength = 300});
            return cells;
        };
        EXPECT_EQ(0, std::memcmp(warp(false).data(), warp(true).data(), 120 * 120 * sizeof(WarpCell)))
            << nMode;
    }
}

}  // namespace
}  // namespace pixora
