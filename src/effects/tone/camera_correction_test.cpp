#include "effects/tone/camera_correction.h"

#include <limits>

#include "tasks/setting_testing.h"

namespace pixora {
namespace {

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
    EXPECT_EQ(answer.cameraCorrectSetting.pTable, setting->pTable.data());
    EXPECT_NE(answer.cameraCorrectSetting.pTable, host.cells);

    EXPECT_TRUE(setting->IsEqual(MakeSetting<CCameraCorrectTable>(host).get()));
    host.cells[11].nHueOffset = 1;
    EXPECT_FALSE(setting->IsEqual(MakeSetting<CCameraCorrectTable>(host).get()));

    EXPECT_TRUE(MakeSetting<CCameraCorrectTable>(host)->IsFinite());
    host.cells[11].dValueFactor = std::numeric_limits<double>::infinity();
    EXPECT_FALSE(MakeSetting<CCameraCorrectTable>(host)->IsFinite());
}

TEST(CameraCorrection, TakesNoGridThatCannotBe) {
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
        if (nCells > 0) host.cameraCorrectSetting.pTable = nullptr;
        const auto setting = MakeSetting<CCameraCorrectTable>(host);
        EXPECT_TRUE(setting->pTable.empty());
        EXPECT_FALSE(setting->IsEqual(setting.get()));
    }
}

}  // namespace
}  // namespace pixora
