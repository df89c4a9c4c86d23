// What a photographer waits for while painting on a colour splash: from the dab to the preview.
#include "example.h"
#include "runtime/bench_support.h"

namespace pixora::host {
namespace {

// Everything up to the first render is setup and stays out of the timing. The measured step is one
// dab and the preview render that shows it.
void DabOnSplash(benchmark::State& state) {
    Picture picture = LoadSample(kPortrait, 4900);
    AddGrain(picture);
    const Picture preview = Resized(picture, 1580, 1580);
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    SetProperty(*engine, PROPERTY_ALL_CACHES, 1);
    Photo photo(*engine, 1, picture);
    Editor editor(photo, 1, preview);
    const MaskRef mask = SendBrush(editor, {});
    editor.task.eEffectVersion = EFFECT_VERSION_8;
    editor.task.colorSplashSetting = {0.1f, {225, 100, 60}, SRGB_SPACE, 1, mask};
    editor.Push(TASK_COLOR_SPLASH);
    const Picture first = editor.Render();

    Picture result = first;
    // The dab carries the ID of the mask that the splash uses, or the render would not change. Its
    // nX grows by 50 before each send, so no dab lands on the one before.
    BrushPointInfo dab{mask.nMaskID, editor.X(.1), editor.Y(.85), 100, 150, 100, 0, 0, 1};
    bench::Measure(state, int64_t{result.width} * result.height, [&] {
        dab.nX += 50;
        SendDab(editor, dab);
        editor.RenderInto(result);
    });
    // Without this check, a render that ignores the dabs would pass for a very fast one.
    if (result.pixels == first.pixels) state.SkipWithError("the dabs do not show");
}
BENCHMARK(DabOnSplash)->Name("Splash/dab")->Iterations(30)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::host
