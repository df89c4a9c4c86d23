// Local edits on 24 megapixels, through a mask that covers all and through a small one; and the search for
// skin.
#include "effects/colour/white_balance_mask.h"
#include "effects/detail/sharpness_mask.h"
#include "effects/light/clarity_mask.h"
#include "effects/light/saturation_mask.h"
#include "effects/tone/dodge_burn.h"
#include "effects/tone/tone_mask.h"
#include "example.h"
#include "masks/ellipse.h"
#include "pixel/pixel_testing.h"
#include "retouch/skin_smoothing.h"
#include "retouch/skin_tone.h"
#include "retouch/tooth_whitening.h"
#include "runtime/bench_support.h"
#include "tasks/mask_testing.h"

namespace pixora::host {
namespace {

constexpr MVRECT kPicture{0, 0, 6000, 4000};
constexpr int32_t kX = 800, kY = 600;  // every layout covers this pixel

// Masks as a render has drawn them. Each is a list of ellipses; an empty one stands for a ramp that is
// nowhere 0.
class Masks {
public:
    using Layout = std::vector<std::vector<EllipseInfo>>;

    // Draws the masks in full before a tool sees them. The ramp falls in strips of 20 columns from
    // 4095 at the left to 1105 in the last one, so it never reaches 0. An ellipse is drawn into
    // its bounding box alone, which therefore has to lie within the picture.
    explicit Masks(const Layout& layout) {
        for (const auto& ellipses : layout) {
            TestMask& mask = m_masks.emplace_back(kPicture.right, kPicture.bottom);
            for (int32_t x = 0; ellipses.empty() && x < kPicture.right; x += 20)
                mask.Fill({x, 0, x + 20, kPicture.bottom}, 4095 - x / 2);
            for (const EllipseInfo& one : ellipses) {
                const MVRECT rect{one.nCenterX - one.nRadiusX, one.nCenterY - one.nRadiusY,
                                  one.nCenterX + one.nRadiusX, one.nCenterY + one.nRadiusY};
                Check(CEllipseAdjustment().GetMask(one, kPicture, rect, mask.View().Sub(rect)));
            }
            // The cover is taken from the finished mask; drawing into the mask afterwards would
            // leave it out of date.
            Check(m_covers.emplace_back().Update(mask.View(), kPicture));
            views.emplace_back(mask.View(), &m_covers.back());
        }
    }

    std::vector<MaskView> views;

private:
    // Lists, because their elements stay where they are as more are added, and views holds
    // pointers to the covers. For the same reason a copy of this object would still point into the
    // original.
    std::list<TestMask> m_masks;
    std::list<MaskCover> m_covers;
};

// The second spot mirrors the first through the centre of the picture, at 5200, 3400, so the two
// are far apart.
constexpr EllipseInfo kSpot{0, kX, kY, 560, 410, 50}, kFarSpot{0, 6000 - kX, 4000 - kY, 560, 410, 50};

// One ellipse per mask, for as many masks as a task may have. The first lands on 200 + 600 = 800
// and 200 + 400 = 600, the pixel that MeasureTool checks; the second on 2037, 1411. Centres stay
// within 200 to 5799 and 200 to 3799, so with radii of 145 and 105 no box leaves the picture.
Masks::Layout Scattered() {
    Masks::Layout layout;
    for (int32_t i = 0; i < kMaxTaskMasks; ++i)
        layout.push_back(
            {{0, 200 + (kX - 200 + 1237 * i) % 5600, 200 + (kY - 200 + 811 * i) % 3600, 145, 105, 50}});
    return layout;
}

// Makes the work on a block, with all that a render would have prepared.
using Work = std::function<HRESULT(const PixelBuffer&)>;
using Tool = Work (*)(std::span<const MaskView>);

// Gives each mask the same entry; count has to match the number of masks the tool is run with.
template <class Setting, class Entry>
Setting Entries(size_t count, const Entry& entry) {
    Setting setting;
    setting.vecMaskSetting.assign(count, entry);
    return setting;
}

// Binds a tool that takes a source and a target, and passes the block as both, so it works in
// place. The setting is copied into the result but the masks only as a span: the Masks object must
// outlive the work.
template <class Engine, class Setting>
Work Call(HRESULT (Engine::*adjust)(const PixelBuffer&, const PixelBuffer&, std::span<const MaskView>,
                                    const Setting&) const,
          std::span<const MaskView> masks, const Setting& setting) {
    return [=](const PixelBuffer& block) { return (Engine().*adjust)(block, block, masks, setting); };
}
// The overload for tools that look at neighbouring pixels. The block is the whole picture, so
// there is nothing around it to hand over.
template <class Engine, class Setting>
Work Call(HRESULT (Engine::*adjust)(const BlockWithMargin&, std::span<const MaskView>, const Setting&) const,
          std::span<const MaskView> masks, const Setting& setting) {
    return [=](const PixelBuffer& block) {
        return (Engine().*adjust)({block, kPicture, kPicture.right, kPicture.bottom}, masks, setting);
    };
}

// The mask is the skin that was found, at a quarter of the size.
Work SkinTone(std::span<const MaskView> masks) {
    const auto skin = std::make_shared<CSkinToneInfoData>();
    Check(CreateScratchBuffer(1500, 1000, 1, skin->mask));
    WithSamples(masks[0], [&](auto samples) {
        // Takes every fourth pixel of every fourth row and brings 0 to 4095 down to 0 to 255. The
        // checked pixel 800, 600 ends up at 200, 150 of the small mask.
        for (int32_t i = 0; i < 1500 * 1000; ++i)
            skin->mask.pBuffer[i] = *samples.At(i % 1500 * 4, i / 1500 * 4) / 16;
    });
    skin->dropper = {40000, 8000, 10000};
    CSkinToneSetting setting;
    setting.DstColor[0] = setting.DstColor[1] = 20000;
    setting.fAmount = 50;
    const auto data = std::make_shared<CSkinToneData>();
    // The table is made once, here, and so stays out of the timing.
    Check(CMaskSkinToneAdjuster().GenerateTableInfo(setting, *skin, *data));
    // Holds shared pointers to the skin and the table, so both live as long as the work does, and
    // the masks are no longer needed.
    return [=](const PixelBuffer& block) {
        return CMaskSkinToneAdjuster().SkinToneLAB(block, block, skin->mask.View(), {kPicture.right}, *data);
    };
}

Work Tone(std::span<const MaskView> masks) {
    CToneSetting entry;
    // One entry per mask, since this tool also runs on the scattered masks.
    entry.nBrightness = entry.nContrast = 30;
    return Call(&CMaskToneAdjuster::AdjustMaskTone, masks,
                Entries<CMaskToneSettingArray>(masks.size(), entry));
}

template <class Setting>
Setting With(int32_t first, int32_t second) {
    Setting setting;
    Setting::Parameters(setting) = std::tuple(first, second);
    return setting;
}

Work SkinSmoothing(std::span<const MaskView> masks) {
    return Call(&CMaskSkinSmoothAdjuster::SkinSmooth, masks, With<CSkinSmoothSetting>(70, 50));
}

// The lambdas capture nothing, so they convert to the plain function pointer Tool. Their single
// entry fits the layouts of one mask; a run with several would need an entry for each, as in Tone.
const std::pair<const char*, Tool> kTools[] = {
    {"tone", Tone},
    {"white_balance",
     [](auto masks) {
         return Call(&CMaskWhiteBalanceAdjuster4::AdjustMaskWhiteBalance, masks,
                     Entries<CMaskWBSettingArray4>(1, WhiteBalanceMaskEntry{{.nTemperature = 6500}}));
     }},
    {"saturation",
     [](auto masks) {
         return Call(&CMaskSaturationAdjuster::AdjustMaskSaturation, masks,
                     Entries<CMaskSaturationSettingArray>(1, SaturationSetting{40}));
     }},
    {"dodge_burn",
     [](auto masks) {
         return Call(&CMaskDodgeBurnAdjuster::AdjustMaskDodgeBurn, masks,
                     Entries<CMaskDodgeBurnSettingArray>(1, MaskDodgeBurn{3}));
     }},
    {"teeth",
     [](auto masks) {
         return Call(&CMaskWhitenToothAdjuster::AdjustMaskWhitenTooth, masks,
                     With<CMaskToothSetting>(50, 1000));
     }},
    {"clarity",
     [](auto masks) {
         return Call(&CMaskClarityAdjuster::AdjustMaskClarity_Fast, masks,
                     Entries<CMaskClaritySettingArray>(1, ClaritySetting{-100}));
     }},
    {"sharpness",
     [](auto masks) {
         return Call(&CMaskSharpnessAdjuster::ApplyMaskSharpness, masks,
                     Entries<CMaskSharpnessSettingArray>(1, SharpnessMaskEntry{60, 12}));
     }},
    {"skin_smoothing", SkinSmoothing},
    {"skin_tone", SkinTone},
};

// Each run gets the picture anew, which is not timed.
void MeasureTool(benchmark::State& state, Tool tool, const Masks::Layout& layout) {
    // The tools overwrite block, so source keeps the picture from which restore refills it.
    // Without that, each run would edit the result of the last.
    const bench::Picture source, block;
    source.View().At(kX, kY)[2] = 30000;
    const Masks masks(layout);
    const Work work = tool(masks.views);
    const auto restore = [&] { CopyPlane(Plane<const uint16_t>(source.View()), block.View()); };
    const auto run = [&] {
        // Compares the sum of two channels at a pixel that every layout covers. A change below 50
        // stops the benchmark with an error, so a tool that does nothing cannot pass for a fast
        // one.
        const int32_t before = source.View().At(kX, kY)[2] + source.View().At(kX, kY)[0];
        const HRESULT hr = work(testing::BufferOf(block.View()));
        if (hr != S_OK || std::abs(block.View().At(kX, kY)[2] + block.View().At(kX, kY)[0] - before) < 50)
            state.SkipWithError("the tool does not show");
    };
    // The argument is the number of workers, 1 or 8 as set in Register. It is put back to 0 at the
    // end, so it does not carry over to the next benchmark.
    bench::UseWorkers(static_cast<int32_t>(state.range(0)));
    bench::Measure(state, 24'000'000, run, restore);
    bench::UseWorkers(0);
}

void Register(const std::string& name, Tool tool, const Masks::Layout& layout) {
    benchmark::RegisterBenchmark(("Local/" + name).c_str(), MeasureTool, tool, layout)
        ->Arg(1)
        ->Arg(8)
        ->Iterations(4)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
}

// The initializer runs before main and registers everything. A layout of {{}} is one mask without
// ellipses, which means the ramp; {{kSpot, kFarSpot}} is one mask with two spots, not two masks.
[[maybe_unused]] const bool kRegistered = [] {
    for (const auto& [name, tool] : kTools) {
        Register(name + std::string("/whole"), tool, {{}});
        Register(name + std::string("/spot"), tool, {{kSpot}});
    }
    Register("tone/many", Tone, Scattered());
    Register("skin_smoothing/two", SkinSmoothing, {{kSpot, kFarSpot}});
    return true;
}();

// The information run on 1500 x 1000 pixels, with a render of one pixel behind it: after the range has moved,
// or after one more dab.
void SkinAnalysis(benchmark::State& state, bool bDab) {
    // The sample is enlarged to 6000 x 4000, a quarter of which in each direction gives the 1500 x
    // 1000 pixels that are counted below.
    const Picture picture = Resized(LoadSample(kPortrait, 512), 6000, 4000);
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    SetProperty(*engine, PROPERTY_ALL_CACHES, 1);
    Photo photo(*engine, 1, picture);
    const Picture preview = Resized(picture, 300, 200);
    Editor e(photo, 1, preview);
    e.task.eEffectVersion = EFFECT_VERSION_8;
    SkinToneSetting& skin = e.task.skinToneSetting;
    skin = {.fRange = 35,
            .mask = SendBrush(e, {}),
            .nDropperX = e.X(.488),
            .nDropperY = e.Y(.248),
            .nShowMask = 1};
    BrushPointInfo dab{skin.mask.nMaskID, e.X(.1), e.Y(.85), 100, 150, 100, 0, 0, 1};
    Picture pixel{.width = 1, .height = 1};
    pixel.Allocate();
    // Something changes on each run, the range by 0.1 or the dab by 50 pixels. With all caches on,
    // a repeated request could be answered without a new search.
    const auto run = [&] {
        if (bDab) {
            dab.nX += 50;
            SendDab(e, dab);
        } else {
            skin.fRange += 0.1f;
        }
        e.Push(TASK_SKIN_TONE);
        // Just the pixel at the dropper is rendered, which keeps the share of the render in the
        // time small.
        e.RenderInto(pixel, {e.BufferX(.488), e.BufferY(.248), 1, 1});
    };
    // Runs once untimed, so that the caches are filled and the check below has a result. With
    // nShowMask the mask comes in alpha, byte 3 of the pixel, and a low value there means that the
    // search found no skin where it should.
    run();
    if (pixel.pixels[3] < 150) state.SkipWithError("no skin at the dropper");
    bench::Measure(state, 1500 * 1000, run);
}
BENCHMARK_CAPTURE(SkinAnalysis, a, false)
    ->Name("Skin/analysis")
    ->Iterations(20)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(SkinAnalysis, b, true)
    ->Name("Skin/analysis/dab")
    ->Iterations(20)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pixora::host
