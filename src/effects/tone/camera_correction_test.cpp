/*
 * Tests the camera correction from its setting to the corrected pixels. The first tests cover how
 * a setting reads, shares, compares and refuses grids. The others build a setting and its data
 * through Corrected and compare mapped colours with known ones and with a plain computation in
 * double precision. Grid stands in for a host that owns the cells it passes.
 */
#include "effects/tone/camera_correction.h"

#include <limits>

#include "effects/colour/colour_testing.h"
#include "tasks/setting_testing.h"

namespace pixora {
namespace {

using namespace testing;

// 2 x 3 x 2 cells
struct Grid : TrTaskInfo {
    CameraCorrectTableEntry cells[12];

    Grid() { UseIn(*this); }

    void UseIn(TrTaskInfo& info) {
        info.cameraCorrectSetting.nHueDivisions = 2;
        info.cameraCorrectSetting.nSatDivisions = 3;
        info.cameraCorrectSetting.nValDivisions = 2;
        info.cameraCorrectSetting.pTable = cells;
    }
};

TEST(CameraCorrection, Setting) {
    Grid grid;
    // Blacks and contrast; the exposure belongs to another setting.
    ExpectSettingWorks<CCameraCorrectTable>({.nRead = 8}, [&](TrTaskInfo& info) { grid.UseIn(info); });
}

TEST(CameraCorrection, SharesItsGridWithCopiesAndHost) {
    Grid host;
    const auto setting = MakeSetting<CCameraCorrectTable>(host);
    TrTaskInfo answer;
    EXPECT_EQ(setting->DeepCopy()->GetTrTaskInfo(answer), S_OK);
    EXPECT_EQ(answer.cameraCorrectSetting.nSatDivisions, 3);
    // The copy hands out the very cells of the setting, while the setting itself has left the
    // host's array and holds its own. That is why the host may change its cells below.
    EXPECT_EQ(answer.cameraCorrectSetting.pTable, setting->pTable.data());
    EXPECT_NE(answer.cameraCorrectSetting.pTable, host.cells);

    EXPECT_TRUE(setting->IsEqual(MakeSetting<CCameraCorrectTable>(host).get()));
    // This is the last of the 12 cells, so a comparison that stops early would miss the change.
    host.cells[11].nHueOffset = 1;
    EXPECT_FALSE(setting->IsEqual(MakeSetting<CCameraCorrectTable>(host).get()));

    EXPECT_TRUE(MakeSetting<CCameraCorrectTable>(host)->IsFinite());
    // PackGrid does not read this factor, yet infinity in it still makes the setting count as not
    // finite.
    host.cells[11].dValueFactor = std::numeric_limits<double>::infinity();
    EXPECT_FALSE(MakeSetting<CCameraCorrectTable>(host)->IsFinite());
}

TEST(CameraCorrection, TakesNoGridThatCannotBe) {
    // The product of 1024 * 1024 cells is the largest count allowed, and twice that gives -1. A
    // negative division gives -1 even where the product would be positive, as for -1 * -2 * 1, or
    // where a zero came before it.
    constexpr struct {
        int32_t nHue, nSat, nVal, nCells;
    } kCases[] = {
        {0, 0, 0, 0},        {0, INT32_MAX, INT32_MAX, 0},          {-1, -2, 1, -1}, {1024, 1024, 1, 1 << 20},
        {1024, 1024, 2, -1}, {INT32_MAX, INT32_MAX, INT32_MAX, -1}, {0, 1, -1, -1}};
    for (const auto& [nHue, nSat, nVal, nCells] : kCases) {
        Grid host;
        host.cameraCorrectSetting.nHueDivisions = nHue;
        host.cameraCorrectSetting.nSatDivisions = nSat;
        host.cameraCorrectSetting.nValDivisions = nVal;
        EXPECT_EQ(CountGridCells(host.cameraCorrectSetting), nCells);
        // A count above 0 would be taken, so here the missing pointer has to keep the grid empty.
        // In the other cases the pointer is set and the count does it.
        if (nCells > 0) host.cameraCorrectSetting.pTable = nullptr;
        const auto setting = MakeSetting<CCameraCorrectTable>(host);
        EXPECT_TRUE(setting->pTable.empty());
        // Without a grid a setting differs even from itself.
        EXPECT_FALSE(setting->IsEqual(setting.get()));
    }
}

auto Corrected(std::array<int32_t, 3> nDivisions, const std::vector<CameraCorrectTableEntry>& cells,
               int32_t nBlacks = 0, int32_t nContrast = 0) {
    TrTaskInfo info;
    info.cameraCorrectSetting = {nDivisions[0], nDivisions[1], nDivisions[2], 0, nBlacks, 0, nContrast, 0,
                                 cells.data()};
    const auto setting = MakeSetting<CCameraCorrectTable>(info);
    const auto data = std::make_shared<CCameraCorrectData>();
    EXPECT_EQ(S_OK, CCameraCorrect().GenerateEffectData(*setting, *data));
    // The closure holds the setting and the data by value, and the setting has its own cells, so
    // the vector passed in may be a temporary.
    return [=](const PixelBuffer& in, const PixelBuffer& out) {
        return CCameraCorrect().ApplyCameraCorrectMapping(in, out, *setting, *data);
    };
}

TEST(CameraCorrection, KnownColours) {
    // The second offset is the first less three whole turns and must give the same colours.
    for (const int32_t nOffset : {1000, 1000 - 3 * 36000}) {
        const auto oneCell = Corrected({1, 1, 1}, {{{}, nOffset, 0.8}}, 20, 30);
        EXPECT_TRUE(IsNear({29342, 24126, 13693}, Mapped(kOrange, oneCell)));
        // Grey has no saturation for the cell to change, so the step from 20000 to 17267 comes
        // from blacks and contrast alone.
        EXPECT_TRUE(IsNear(Grey(17267), Mapped(Grey(20000), oneCell)));
    }

    // Each hue cell spans 6000 of 36000. The upper row has hue 3000, halfway between cells 0 and
    // 1, and the lower has 33000, halfway between cell 5 and, around the circle, cell 0. Both thus
    // get an offset of 600 and a factor of (1.4 + 1) / 2 = 1.2, which lifts their saturation from
    // 2/3 to 0.8.
    const auto sixHues = Corrected({6, 1, 1}, {{{}, 1200, 1.4}, {}, {}, {}, {}, {}});
    GuardedPlane<uint16_t> picture(7, 2);
    for (int32_t x = 0; x < 7; ++x) {
        std::ranges::copy(std::array{10000, 20000, 30000}, picture.View().At(x, 0));
        std::ranges::copy(std::array{20000, 10000, 30000}, picture.View().At(x, 1));
    }
    // Input and output are the same buffer, so this also covers work in place.
    ASSERT_EQ(S_OK, sixHues(BufferOf(picture.View()), BufferOf(picture.View())));
    for (int32_t x = 0; x < 7; ++x) {
        EXPECT_TRUE(IsNear({30001, 20399, 5999}, ColourAt(picture.View().At(x, 0))));
        EXPECT_TRUE(IsNear({30001, 5999, 15597}, ColourAt(picture.View().At(x, 1))));
    }
}

TEST(CameraCorrection, EqualsANaiveComputation) {
    constexpr int32_t kHues = 7, kSaturations = 4, kValues = 3;
    std::vector<CameraCorrectTableEntry> cells(kHues * kSaturations * kValues);
    std::minstd_rand random(1);
    // The fixed seed gives the same cells in each run. Offsets go from -4000 to 3999 and factors
    // from -0.2 to 1.799, so some would make the saturation negative and need the clamp below.
    for (auto& cell : cells) cell = {{}, int32_t(random() % 8000) - 4000, random() % 2000 / 1000.0 - 0.2};
    const auto naive = [&](const Rgb& rgb, int32_t, int32_t) {
        const auto [H, S, V] = Hsv(rgb);
        const double place[] = {H * kHues / 36000.0, S * kSaturations / 32640.0, V * kValues / 32640.0};
        double offset = 0, factor = 0;
        for (int corner = 0; corner < 8; ++corner) {
            int32_t at[3];
            double weight = 1;
            for (int side = 0; side < 3; ++side) {
                // Bit number side of corner picks the lower or the upper neighbour on that axis.
                // At place 2.25 these are 2 with weight 0.75 and 3 with weight 0.25, so the
                // weights of the eight corners add up to 1.
                at[side] = int32_t(place[side]) + (corner >> side & 1);
                weight *= 1 - std::abs(place[side] - at[side]);
            }
            // Hue wraps from the last cell to the first, whereas saturation and value stay at
            // their last cell.
            const auto& cell =
                cells[(at[0] % kHues * kSaturations + std::min(at[1], kSaturations - 1)) * kValues +
                      std::min(at[2], kValues - 1)];
            offset += weight * cell.nHueOffset;
            factor += weight * cell.dSaturationFactor;
        }
        // Adding a turn keeps the remainder from going negative, as no offset is below -4000.
        return Hsv((H + std::lround(offset) + 36000) % 36000,
                   std::clamp<int32_t>(std::lround(S * factor), 0, 32640), V)
            .ToRgb();
    };
    // Single precision may round the hue the other way, which is 11 levels of a pure colour.
    ExpectMapsNoiseAs(Corrected({kHues, kSaturations, kValues}, cells), naive, 13);
}

}  // namespace
}  // namespace pixora
