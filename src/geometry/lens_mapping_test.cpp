/*
 * Checks on pictures of known size where dabs and gradients land, and that a mapping is shared
 * until geometry or size changes and becomes null once nothing moves.
 */
#include "geometry/lens_mapping.h"

#include <gtest/gtest.h>

#include "geometry/lens_testing.h"

namespace pixora {
namespace {

using namespace testing;

TEST(LensMapping, MovesDabsAndGradients) {
    // The mapper is a temporary, so the shared pointer alone keeps the mapping alive from here on.
    const MaskMappings lens{CLensCorrectMapper().UpdateSetting(ManualLens(50), 400, 300)};
    EXPECT_EQ((Dab{284, 192, 8.5f, 17}), Mapped(Dab{300, 200, 10, 20}, lens));
    // A radius of 0 stays 0 while the centre still moves.
    EXPECT_EQ((Dab{284, 192, 0, 0}), Mapped(Dab{300, 200, 0, 0}, lens));

    const GradientInfo soft = Mapped(GradientInfo{7, 300, 200, 50, 30}, lens);
    EXPECT_EQ(std::tuple(7, 284, 192), std::tie(soft.nMaskID, soft.nCenterX, soft.nCenterY));
    EXPECT_NEAR(46.5, soft.fDistance, 0.1);
    EXPECT_NEAR(29.8, soft.fAngle, 0.1);
}

TEST(LensMapping, IsAnotherOneOnlyForAnotherGeometry) {
    CLensCorrectMapper mapper;
    CLensCorrectSetting lens = ProfiledLens();
    const auto first = mapper.UpdateSetting(lens, 400, 300);
    EXPECT_EQ(first, mapper.UpdateSetting(WithDarkCorners(ManualLens(0, 0, 0, 30, 30, lens)), 400, 300));
    lens.params1.dRadiusScaleNum = 0.5;
    const auto second = mapper.UpdateSetting(lens, 400, 300);
    EXPECT_NE(first, second);
    EXPECT_NE(second, mapper.UpdateSetting(lens, 200, 150));
    // A scale of 0 switches the profile off whatever its coefficients are.
    lens.params1.distortion.dScale = 0;
    EXPECT_EQ(nullptr, mapper.UpdateSetting(WithDarkCorners(ManualLens(0, 0, 0, 30, 30, lens)), 400, 300));
}

}  // namespace
}  // namespace pixora
