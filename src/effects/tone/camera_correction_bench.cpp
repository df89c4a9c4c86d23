/*
 * Times deep copies of a camera correction setting with a grid of one cell and with one of 90 * 30
 * * 16 = 43200 cells, to compare the two.
 */
#include "effects/tone/camera_correction.h"

#include <benchmark/benchmark.h>

namespace pixora {
namespace {

// Copies share the grid, so its size must not show.
void DeepCopyGrid(benchmark::State& state) {
    const std::vector<CameraCorrectTableEntry> cells(state.range(0) * state.range(1) * state.range(2));
    TrTaskInfo info;
    info.cameraCorrectSetting.nHueDivisions = static_cast<int32_t>(state.range(0));
    info.cameraCorrectSetting.nSatDivisions = static_cast<int32_t>(state.range(1));
    info.cameraCorrectSetting.nValDivisions = static_cast<int32_t>(state.range(2));
    info.cameraCorrectSetting.pTable = cells.data();
    const auto setting = MakeSetting<CCameraCorrectTable>(info);
    // A grid that was not taken up would make copies cheap at both sizes and so hide the cost in
    // question.
    if (setting->pTable.size() != cells.size()) state.SkipWithError("the grid is missing");
    for (auto _ : state) benchmark::DoNotOptimize(setting->DeepCopy());
}
BENCHMARK(DeepCopyGrid)->Name("Settings/DeepCopyGrid")->Args({1, 1, 1})->Args({90, 30, 16});

}  // namespace
}  // namespace pixora
