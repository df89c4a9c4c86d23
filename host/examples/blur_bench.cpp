// What a photographer waits for while dragging the zone of focus over a preview.
#include "example.h"
#include "runtime/bench_support.h"

namespace pixora::host {
namespace {

void DragFocus(benchmark::State& state) {
    const Picture picture = LoadSample(kLandscape, 1936);
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    // With the caches on, moving the zone leaves the blurred picture in place, so a round measures
    // the response to the drag.
    SetProperty(*engine, PROPERTY_ALL_CACHES, 1);
    Photo photo(*engine, 1, picture);
    Editor editor(photo, 1, picture);
    CircleFocusInfo focus{0, 900, 600, 200, 600};
    const MaskRef mask = editor.Send(MASK_TYPE_CIRCLE_FOCUS, focus);
    editor.task.eEffectVersion = EFFECT_VERSION_8;
    editor.task.lensBlurMaskSetting = {mask,
                                       {.eBlurType = LENS_BLUR_BOKEH, .settingBokeh = {.nStrength = 80}}};
    editor.Push(TASK_LENS_BLUR_MASK);
    const Picture first = editor.Render();

    // Carrying the number of the existing mask makes each send a change of that mask, and the
    // pushed task goes on using it. The record points at focus, so a new centre is picked up by
    // the next send.
    focus.nMaskID = mask.nMaskID;
    BaseMaskInfo record(MASK_TYPE_CIRCLE_FOCUS);
    record.pMaskEntries = &focus;
    record.nMaskEntryCount = 1;
    Picture result = first;
    int32_t round = 0;
    bench::Measure(state, int64_t{result.width} * result.height, [&] {
        // The centre runs from 910 to 1100 in steps of 10 and starts again. It never returns to
        // the 900 of the first render, which the check after the loop relies on.
        focus.fCenterX = static_cast<float>(910 + 10 * (round++ % 20));
        editor.Send(record);
        editor.RenderInto(result);
    });
    if (result.pixels == first.pixels) state.SkipWithError("the focus has not moved");
}
BENCHMARK(DragFocus)->Name("FocusMask/drag")->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::host
