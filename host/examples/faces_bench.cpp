// What a photographer waits for after moving a slider of a face, from the push to the picture.
#include "example.h"
#include "face/face_mapping.h"
#include "face_tools.h"
#include "runtime/bench_support.h"

namespace pixora::host {
namespace {

constexpr int32_t kWidth = 6000, kHeight = 4000;
constexpr int64_t kPixels = int64_t{kWidth} * kHeight;  // what a copy copies, however little is rendered
// These places fit a face at scale 12 in the large picture. With another scale or size they may
// miss what the tools move, and the benchmark would then report that the face does not show.
constexpr ROI kOnTheJaw{2280, 1860, 16, 16}, kOnTheEye{3000, 1260, 16, 16}, kBelowTheEye{2960, 1330, 16, 16};

// A picture with the portrait's face in it, at a multiple of its size.
class Session {
public:
    // m_source points into the pixels of m_picture, with 4 channels of 2 bytes and so 8 * width
    // bytes a row. A region 16 wide gets a 16-bit result, any other an 8-bit one.
    Session(int32_t width, int32_t height, double scale, const ROI& region)
        : m_picture(width, height),
          m_source{{reinterpret_cast<uint8_t*>(m_picture.View().first)},
                   {width, height, 8 * width, 16, 65535, PF_BGRA64, ROMMRGB_SPACE}},
          m_scale(scale),
          m_region(region),
          m_result{.width = region.width, .height = region.height, .bits = region.width == 16 ? 16 : 8} {
        SetProperty(*m_engine, PROPERTY_CACHE_DATA, 1);
        m_result.Allocate();
        editor.task.eEffectVersion = EFFECT_VERSION_8;
        SendFace(0);
    }

    // Sends the points of face 1 again under the same ID, so they take the place of the earlier
    // ones.
    void SendFace(double shift) {
        editor.Send(PointsRecord({PortraitFace(1, {shift, 0}, {m_scale, m_scale})}));
    }

    // Those of RenderPhoto.
    void PushUsualEdits() {
        editor.task.whiteBalanceSetting.nWhitePointTemperature = 5000;
        editor.task.whiteBalanceSetting.nTemperature = 5600;
        editor.task.toneSetting.dExposure = 0.3;
        editor.task.toneSetting.nContrast = 15;
        editor.task.saturationSetting.nSaturation = 12;
        editor.task.sharpnessSetting = {.nAmount = 20, .fRadius = 5, .nDetail = 10};
        for (const TaskID id : {TASK_WHITE_BALANCE, TASK_TONE, TASK_SATURATION, TASK_SHARPNESS})
            editor.Push(id);
    }

    // Returns the session's one result picture, which the next call overwrites; copy it to keep
    // it. An empty list of tasks pushes nothing and renders the edits as they stand.
    const Picture& Render(const std::vector<TaskID>& tasks, int32_t amount) {
        for (const TaskID id : tasks) PushFaces(editor, id, {{amount, 1}});
        editor.RenderInto(m_result, m_region);
        return m_result;
    }

private:
    const bench::Picture m_picture;
    const BufferData m_source;
    const double m_scale;
    const ROI m_region;
    Picture m_result;
    const Reference<IPixora2> m_engine = CreateEngine(&DllGetClassObject);
    Photo m_photo{*m_engine, 1, m_source};

public:
    // The editor is built from m_photo and m_source, so it has to be declared after them, although
    // it is public.
    Editor editor{m_photo, 1, m_source};
};

// Times step(round), which renders, and checks that the faces show in it.
template <class Step>
void MeasureSteps(benchmark::State& state, Session& session, int64_t pixels, Step step) {
    // A copy, since the following renders write into the same picture.
    const Picture plain = session.Render({}, 0);
    // The first step runs untimed and takes the one-time costs. The timed rounds then start at 1.
    const Picture* pResult = &step(0);
    int32_t round = 0;
    bench::Measure(state, pixels, [&] { pResult = &step(++round); });
    if (pResult->pixels == plain.pixels) state.SkipWithError("the face does not show");
}

void AnotherAmount(benchmark::State& state, TaskID task, ROI region) {
    Session session(kWidth, kHeight, 12, region);
    MeasureSteps(state, session, kPixels,
                 [&](int32_t round) -> auto& { return session.Render({task}, 50 + round % 10); });
}

void OtherPoints(benchmark::State& state) {
    Session session(kWidth, kHeight, 12, kOnTheJaw);
    MeasureSteps(state, session, kPixels, [&](int32_t round) -> auto& {
        // The shift alternates between 0 and 1, so each step brings points other than the last.
        session.SendFace(round % 2);
        return session.Render({TASK_EYE_ENLARGE, TASK_FACE_THINNING, TASK_EYE_BAG_REMOVAL}, 60);
    });
}

// At amount 0 it is the render without faces.
void Unchanged(benchmark::State& state, int32_t amount) {
    Session session(kWidth, kHeight, 12, {0, 0, kWidth, kHeight});
    // The contrast is set here but pushed only in the step, after MeasureSteps has made its plain
    // render. The result therefore differs from it at amount 0 too, where the face task alone
    // would show nothing.
    session.editor.task.toneSetting.nContrast = 15;
    const auto step = [&](int32_t) -> auto& {
        session.editor.Push(TASK_TONE);
        return session.Render({TASK_FACE_THINNING}, amount);
    };
    MeasureSteps(state, session, kPixels, step);
}

void Drag(benchmark::State& state) {
    Session session(1936, 1291, 4, {0, 0, 1936, 1291});
    // Pushed once and before timing, so a step pushes the face task alone, as when only its slider
    // moves.
    session.PushUsualEdits();
    MeasureSteps(state, session, 1936 * 1291, [&](int32_t round) -> auto& {
        return session.Render({TASK_FACE_THINNING}, 50 + round % 10);
    });
}

void Dabs(benchmark::State& state) {
    const FaceFeaturePoints face = PortraitFace(1, {}, {12, 12});
    std::vector<Dab> sent(20'000), drawn;
    std::minstd_rand random;
    // The generator has its default seed, so each run gets the same dabs, at x from 2100 to 3299
    // and y from 1000 to 2199.
    for (Dab& dab : sent) dab = {2100.0f + random() % 1200, 1000.0f + random() % 1200, 20, 30};
    FaceMapper mapper;
    int32_t round = 0;
    bench::Measure(state, kPixels, [&] {
        const int32_t amount = 50 + round++ % 10;
        const LiquifyFilter filter(*FaceZone::Of(face, {0, 0, kWidth, kHeight}));
        mapper.SetWarps({EyeWarp(face, amount), ThinningWarp{filter, amount}});
        const MaskMappings mappings{mapper.GetMaskMapping()};
        // Keeps the memory of the vector, so later rounds do not time its growth.
        drawn.clear();
        for (const Dab& dab : sent) drawn.push_back(Mapped(dab, mappings));
    });
    if (drawn == sent) state.SkipWithError("no dab has moved");
}

void ThinningKernel(benchmark::State& state) {
    const MVRECT picture{0, 0, kWidth, kHeight};
    // The face must lie in the picture, as the zone is used without a check. The buffers cover its
    // warp area only, not the whole picture.
    const FaceZone zone = *FaceZone::Of(PortraitFace(1, {}, {12, 12}), picture);
    const MVRECT& area = zone.rcWarp;
    const bench::Picture in(area.Width(), area.Height()), out(area.Width(), area.Height());
    const auto bufferOf = [](const Plane<uint16_t>& p) {
        return PixelBuffer{p.first, p.width, p.height, 4 * p.width};
    };
    WarpWeights weights;
    // The weights do not depend on the amount, so they are made once, outside the timing.
    HRESULT hr = CFaceThinning().GenerateFaceMask(zone, area, weights);
    bench::Measure(state, int64_t{area.Width()} * area.Height(), [&] {
        // S_OK is 0, so a failure in any round leaves hr different from it.
        hr |= CFaceThinning().ApplyWarp(bufferOf(in.View()), bufferOf(out.View()), zone, weights, 60);
    });
    // The place on the jaw is given in the picture, but the buffers start at the corner of the
    // area, which is subtracted.
    const int32_t x = kOnTheJaw.x - area.left, y = kOnTheJaw.y - area.top;
    if (hr != S_OK || *in.View().At(x, y) == *out.View().At(x, y))
        state.SkipWithError("the jaw has not moved");
}

// The initialiser of this constant runs before main and registers the benchmarks. The arguments
// after the function are passed on to it behind the state.
const bool registered = [] {
    const auto add = [](const char* name, auto... arguments) {
        benchmark::RegisterBenchmark(name, arguments...)->UseManualTime()->Unit(benchmark::kMillisecond);
    };
    add("Face/thinning", AnotherAmount, TASK_FACE_THINNING, kOnTheJaw);
    add("Face/eyes", AnotherAmount, TASK_EYE_ENLARGE, kOnTheEye);
    add("Face/eye_bags", AnotherAmount, TASK_EYE_BAG_REMOVAL, kBelowTheEye);
    add("Face/all", OtherPoints);
    add("Face/unchanged", Unchanged, 60);
    add("Face/without", Unchanged, 0);
    add("Face/drag", Drag);
    add("Face/dabs", Dabs);
    add("Face/kernel", ThinningKernel);
    return true;
}();

}  // namespace
}  // namespace pixora::host
