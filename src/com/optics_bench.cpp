// Lens, vignettes and grain from the push to the output: a preview, and a small region of a large picture.
#include <vector>

#include "com/engine_object.h"
#include "runtime/bench_support.h"

namespace pixora {
namespace {

// The user drags the slider of one task and sees this region of the picture.
void Drag(benchmark::State& state, TaskID task, int32_t nWidth, int32_t nHeight, ROI region) {
    const bench::Picture picture(nWidth, nHeight);
    // The source has four channels of 16 bits, so a row takes 8 bytes a pixel; the output below
    // takes 4.
    const BufferData source{{reinterpret_cast<uint8_t*>(picture.View().first)},
                            {nWidth, nHeight, 8 * nWidth, 16, 65535, PF_BGRA64, ROMMRGB_SPACE}};
    std::vector<uint8_t> shown(4 * region.width * region.height);
    TrTaskInfo edit, output;
    // One edit carries the settings for every benchmark, and the task ID chooses among them.
    edit.eTaskID = task;
    edit.eEffectVersion = EFFECT_VERSION_8;
    edit.lensCorrectSetting.params1 = {.distortion = {-0.08, 0.02}};
    edit.grainSetting.mask = {MASK_TYPE_BRUSH, 0};
    output.eTaskID = TASK_OUTPUT_BUFFER;
    output.outputBufferSetting = {.pBuffer = shown.data(),
                                  .nWidth = region.width,
                                  .nHeight = region.height,
                                  .nStride = 4 * region.width};
    const BrushMaskInfo everywhere;
    BaseMaskInfo brush(MASK_TYPE_BRUSH);
    brush.pMaskEntries = &everywhere;
    brush.nMaskEntryCount = 1;

    void* pObject = nullptr;
    // The query takes the reference that engine.Release() gives back below.
    CPixora::CreateInstance(nullptr)->InnerQueryInterface(IID_IPixora2, &pObject);
    IPixora2& engine = *static_cast<IPixora2*>(pObject);
    // S_OK is 0, so joining the results with OR keeps any refusal visible until the single check
    // at the end. The joined value is no meaningful code by itself.
    HRESULT hr = engine.SetImage(1, &source, 1.0f);
    hr |= engine.RegisterImageRatio(1, 1, 1.0f, &source);
    hr |= engine.Image_AddEffectInfo(1, 1, &brush);
    const auto render = [&](int32_t amount) {
        // The amount goes into three settings at once, negated: render(90) sets -90 in each.
        edit.grainSetting.dAmount = edit.vignetteSetting.nAmount = edit.lensCorrectSetting.nDistortion =
            -amount;
        hr |= engine.Image_PushTask(1, 1, &edit);
        // A render uses up its output task, so a new one is pushed each round, after the edit.
        hr |= engine.Image_PushTask(1, 1, &output);
        hr |= engine.Image_StartRunAllTask(1, 1);
        hr |= engine.Image_RunAllTask(1, 1, region);
    };
    // This render is not timed. Its amount of 90 lies outside the 40 to 49 of the timed ones, so
    // an equal picture at the end means that the edit had no effect.
    render(90);
    const std::vector<uint8_t> first = shown;
    int32_t round = 0;
    // The amount changes from one round to the next, so a result kept from the round before cannot
    // be passed off as a new one.
    bench::Measure(state, int64_t{region.width} * region.height, [&] { render(40 + round++ % 10); });
    engine.Release();
    if (hr != S_OK || shown == first) state.SkipWithError("the slider does not show");
}

// The initializer registers the benchmarks while the program starts, before main runs them; the
// value itself means nothing.
const bool registered = [] {
    const auto add = [](const char* name, auto... arguments) {
        benchmark::RegisterBenchmark(name, Drag, arguments...)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond);
    };
    add("Lens/drag", TASK_LENS_CORRECT, 1936, 1291, ROI{0, 0, 1936, 1291});
    // The region ends at 5256 and 3556, inside the 6000 x 4000 picture but far from its centre,
    // where distortion and vignettes are weakest.
    const ROI region{5000, 3300, 256, 256};
    add("Lens/region", TASK_LENS_CORRECT, 6000, 4000, region);
    add("Vignette/region", TASK_VIGNETTE, 6000, 4000, region);
    add("PostVignette/region", TASK_POST_VIGNETTE, 6000, 4000, region);
    add("Grain/region", TASK_GRAIN, 6000, 4000, region);
    return true;
}();

}  // namespace
}  // namespace pixora
