/*
 * Corrects the colours of a picture by a camera profile. GenerateEffectData turns a setting into a
 * curve for the value and a packed grid for hue and saturation, and ApplyCameraCorrectMapping then
 * runs both over the strips of a 16-bit picture. The data does not hold the divisions of the grid,
 * so both calls need the same setting.
 */
#include "effects/tone/camera_correction.h"

#include <algorithm>
#include <cmath>

#include "effects/tone/tone_adjusters.h"
#include "pixel/hsv_strip.h"
#include "platform/vectors.h"
#include "runtime/check.h"
#include "tasks/effect_task.h"

#define PIXORA_INL "effects/tone/camera_correction.inl"
#include "runtime/instruction_sets.inl"

namespace pixora {
namespace {

// Offsets and factors beyond all sense are cut, so that the pixel loop needs to check nothing. An offset
// loses whole turns only.
std::array<float, 2> NumbersOf(const CameraCorrectTableEntry& cell) {
    // The remainder keeps the sign, so an offset of 5 below minus 100 turns becomes -5.
    return {static_cast<float>(cell.nHueOffset % (100 * kHueCircle)),
            static_cast<float>(std::clamp(cell.dSaturationFactor, -1e20, 1e20))};
}

HRESULT PackGrid(const CCameraCorrectTable& setting, platform::Pages& grid) {
    const CameraCorrectTableEntry* const cells = setting.pTable.data();
    grid = platform::Pages(setting.pTable.size() * sizeof(Float4));
    CHECK_ALLOC(grid);
    for (size_t i = 0; i < setting.pTable.size(); ++i) {
        // The last cell of a value column is its own next cell, so that blending by value never
        // runs into another saturation. With 3 value divisions, cell 1 is followed by 2, cell 2 by
        // itself and cell 3 by 4. The divisor is not 0 here, as the table would then be empty.
        const auto own = NumbersOf(cells[i]),
                   next = NumbersOf(cells[(i + 1) % setting.nValDivisions ? i + 1 : i]);
        grid.Data<Float4>()[i] = Float4{own[0], own[1], next[0], next[1]};
    }
    return S_OK;
}

HRESULT PrepareAdjuster(CBasicAdjuster& adjuster) {
    CHECK_HR(adjuster.SetBoundary(kHsvFull));
    return adjuster.SetCurveStrategy(C1SPLINE_STRATEGY);
}

}  // namespace

HRESULT CCameraCorrect::GenerateEffectData(const CCameraCorrectTable& setting,
                                           CCameraCorrectData& data) const {
    CHECK_PTR(setting.pTable.data());
    CBlackPointAdjuster blackPointAdjuster;
    CContrastAdjuster contrastAdjuster;
    CHECK_HR(PrepareAdjuster(blackPointAdjuster));
    CHECK_HR(PrepareAdjuster(contrastAdjuster));
    CHECK_HR(blackPointAdjuster.SetBlackPoint(setting.nBlacks));
    CHECK_HR(contrastAdjuster.SetContrast(setting.nContrast));
    // Contrast has to join before the table is read, since the one table copied below carries both
    // curves.
    CHECK_HR(blackPointAdjuster.AddAdjuster(&contrastAdjuster, true));
    std::ranges::copy(blackPointAdjuster.Table(), data.pValueMappingTable.begin());
    return PackGrid(setting, data.grid);
}

HRESULT CCameraCorrect::ApplyCameraCorrectMapping(const PixelBuffer& in, const PixelBuffer& out,
                                                  const CCameraCorrectTable& setting,
                                                  const CCameraCorrectData& data) const {
    CHECK_HR(Needs16Bits(in));
    return ChangeStrips<INSTRUCTION_SETS(Correct)>(in, out, setting, data);
}

namespace {

struct CSetCameraCorrect final : EffectTask<CCameraCorrect, CCameraCorrectTable, CCameraCorrectData> {
    HRESULT Process(const Call& call) const override {
        return engine().ApplyCameraCorrectMapping(call.in, call.out, call.setting, *call.data);
    }
};

}  // namespace

TaskRows CameraCorrectionTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetCameraCorrect>(TASK_CAMERA_CORRECT, EFFECT_VERSION_3)};
    return kRows;
}

}  // namespace pixora
