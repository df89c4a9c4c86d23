#include "effects/tone/auto_tone.h"

#include <cmath>

#include "runtime/bench_support.h"

namespace pixora {
namespace {

// No picture takes every search to its end. A nearly black one does so for the longest, that of the exposure;
// the ramp for whites and blacks. The time is that of both.
void ToneTrials(benchmark::State& state) {
    HistogramDist dark, ramp;
    dark.nLuminance[3] = dark.nLuminance[4] = 1000;
    for (int32_t i = 17; i < 100; ++i) ramp.nLuminance[i] = static_cast<uint32_t>(100 * std::pow(i, 0.8));
    ToneSetting ofDark, ofRamp;
    for (auto _ : state) {
        CAutoToneAdjuster().m_fnCalcAutoTone(dark, ROMMRGB_SPACE, ofDark);
        CAutoToneAdjuster().m_fnCalcAutoTone(ramp, ROMMRGB_SPACE, ofRamp);
    }
    if (ofDark.dExposure != 2 || ofRamp.nWhitePoint != 75 || ofRamp.nBlackPoint != 50)
        state.SkipWithError("a search ended early");
}
BENCHMARK(ToneTrials)->Name("Detect/tone_trials")->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora
