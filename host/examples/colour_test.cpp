// What only whole renders show of the colour tools: their masks, their caches, and edits that make no sense.
#include <chrono>
#include <limits>

#include "effects/colour/colour_testing.h"
#include "pictures_testing.h"
#include "runtime/configuration.h"
#include "runtime/log.h"
#include "runtime/performance_center.h"
#include "runtime/task_names.h"
#include "stripes_testing.h"

namespace pixora::host {
namespace {

using testing::Grey;
using testing::IsNear;
using testing::kBlue;
using testing::kOrange;
using testing::Rgb;

// The mask and the hue shift stay at their defaults; tests that need them set them on their own
// copy.
constexpr ColorSplashSetting kKeepOrange{
    .fTolerance = 0.1f, .nDropperColor = {30000, 20000, 10000}, .bEnable = 1};
constexpr ColorReplaceSetting kOrangeToBlue{30000, 20000, 10000, 9000, 14000, 36000, 0.1f, 0, ROMMRGB_SPACE};
// FillRecords sets nValDivisions to the number of masks, so it reads one of these cells per mask
// and must not get more than two.
constexpr CameraCorrectTableEntry kCells[] = {{{}, 1000, 0.8}, {{}, -500, 1.3}};

// Gives every task a record that shows on orange and blue.
void FillRecords(TrTaskInfo& t, const std::vector<MaskRef>& masks, int32_t nAmount = 40) {
    // The reset also puts the counts of the mask lists back to 0. Without it a second call would
    // append its entries behind those of the first. The list of masks must not be empty, as
    // masks[0] is read below.
    t = {};
    t.eEffectVersion = EFFECT_VERSION_8;
    // Index 1 is the orange band.
    t.hslColorSetting.nHue[1] = t.hslColorSetting.nLuminance[1] = t.hslColorSetting.nMasterSaturation =
        nAmount;
    t.bwSetting.nLevels[1] = nAmount;
    t.bwMaskSetting = {t.bwSetting, masks[0]};
    t.tintSetting = {{200, 140, 60}, 1.0 * nAmount, masks[0]};
    t.splitToneSetting = {45, 1.0f * nAmount, 0, 230, 50};
    t.hueShiftSetting.fHueShift = nAmount / 100.0f;
    t.colorSplashSetting = t.colorSplashMaskSetting = kKeepOrange;
    // The default amount of 40 gives 40 / 50 - 0.7 = 0.1, the tolerance of kKeepOrange. An amount
    // of 90 gives 1.1, so another amount changes the splash as well.
    t.colorSplashSetting.fTolerance = t.colorSplashMaskSetting.fTolerance = nAmount / 50.0f - 0.7f;
    t.colorSplashMaskSetting.mask = masks[0];
    t.colorReplaceSetting = kOrangeToBlue;
    t.cameraCorrectSetting = {.nHueDivisions = 1,
                              .nSatDivisions = 1,
                              .nValDivisions = int32_t(masks.size()),
                              .nContrast = nAmount,
                              .pTable = kCells};
    for (const MaskRef& mask : masks) {
        AddMask(t.hslColorMaskSetting, mask, t.hslColorSetting);
        AddMask(t.colorReplaceMaskSetting, mask, kOrangeToBlue);
        t.bwTintMaskSetting.entries[t.bwTintMaskSetting.nCount++] = {{40, 90, 200}, 1.0 * nAmount, mask};
    }
}

// Each test gets a photo and an unedited render of its own. RenderOnly hands back the result code
// instead of checking it, so tests can also ask for edits that fail.
class Colour : public ::testing::Test {
protected:
    // A test may switch this off and then stop at a failed ASSERT, so the next test relies on the
    // reset here.
    ~Colour() override { s_lEnableProPhotoRGB = 1; }

    // The only edit: the record of FillRecords in two masks that leave the lower half out, but for the
    // change.
    template <class Change>
    HRESULT RenderOnly(TaskID id, Change change, HostPicture& output) {
        // The order matters: FillRecords wipes the whole record, so the change has to follow it,
        // and Push has to follow the change to send it.
        Editor& e = m_photo.Edit();
        e.Clear();
        FillRecords(e.task, UpperMasks());
        change(e.task);
        e.Push(id);
        e.Start();
        return m_photo.desk.Run(kFull, output);
    }
    std::vector<MaskRef> UpperMasks() {
        // The masks overlap: the top quarter lies in both, the second quarter only in the first,
        // which has half strength, and the lower half in neither.
        return {SendPainted(m_photo.Edit(), [](Place p) { return p.y < .5 ? 0.5 : 0; }),
                SendPainted(m_photo.Edit(), [](Place p) { return p.y < .25; })};
    }

    // Members are destroyed in reverse order, so this one outlives the photo declared after it.
    const testing::SwitchesRestored m_restored;
    // At full size the picture has 300 x 100 pixels, so each stripe is 100 wide: x = .1 is orange,
    // .5 blue and .8 grey.
    Stripes m_photo{{kOrange, kBlue, Grey(20000)}};
    // This render uses m_photo and must stay declared after it.
    const HostPicture m_unedited = m_photo.desk.Render(kFull);
};

using Change = void (*)(TrTaskInfo&);
// A lambda without captures converts to the plain function pointer, which lets tables of cases
// hold such changes.
constexpr Change kAsIs = [](auto&) {};

// For these two tasks a brush without strokes covers the whole picture, and a stroke takes the
// effect away where it runs.
TEST_F(Colour, BlackAndWhiteCoversAllButTheStrokes) {
    for (const auto& [id, expected] :
         {std::pair(TASK_BLACK_WHITE_MASK, Grey(36187)), {TASK_BW_TINT, {22879, 18901, 12161}}}) {
        for (const bool bStroke : {false, true}) {
            Editor& e = m_photo.Edit();
            e.Clear();
            // The bool serves as the count of the vector: false makes no stroke, true makes one.
            // That stroke runs from (.1, .2) to (.1, .4), so (.1, .3) lies in its middle and (.25,
            // .8) far from it.
            FillRecords(e.task, {SendBrush(e, std::vector<Stroke>(bStroke, {{}, {{.1, .2}, {.1, .4}}}))});
            e.task.tintSetting.dAmount = 50;
            e.Push(id);
            EXPECT_TRUE(IsNear(expected, m_photo.RenderAt({.25, .8})));
            // Dabs may leave 1 of the mask's 4095.
            EXPECT_TRUE(IsNear(bStroke ? kOrange : expected, m_photo.RenderAt({.1, .3}), 8));
        }
    }
}

// The stripes differ from the picked colour by their green alone, apart from the blue one. At
// tolerance 0.1 a green of 23000 still keeps its colour exactly, while 25000 has already turned
// grey.
TEST_F(Colour, SplashKeepsThePickedColour) {
    Stripes photo({kOrange, {30000, 23000, 10000}, {30000, 25000, 10000}, kBlue});
    Editor& e = photo.Edit();
    e.task.colorSplashSetting = kKeepOrange;
    e.Push(TASK_COLOR_SPLASH);
    EXPECT_EQ((Rgb{30000, 23000, 10000}), photo.RenderAt({.4, .5}));
    for (const float fHueShift : {0.0f, 0.5f}) {
        e.task.colorSplashSetting.fHueShift = fHueShift;
        e.Push(TASK_COLOR_SPLASH);
        // The shift moves the kept colour only; the two grey stripes below must come out the same
        // with and without it.
        EXPECT_TRUE(IsNear(fHueShift ? Rgb{10001, 30001, 10001} : kOrange, photo.RenderAt({.1, .5})));
        EXPECT_EQ(Grey(30001), photo.RenderAt({.6, .5}));
        EXPECT_EQ(Grey(36000), photo.RenderAt({.9, .5}));
    }
}

TEST_F(Colour, SplashFollowsALensCorrection) {
    const HostPicture disc = OpaquePicture(400, 300, [](int32_t x, int32_t y) {
        const bool bInside = std::hypot(x - 300, y - 80) < 50;
        return bInside ? std::array{30000, 20000, 10000} : std::array{9000, 14000, 36000};
    });
    // A new desk for each task keeps the edits of the first out of the second.
    for (const TaskID id : {TASK_COLOR_SPLASH, TASK_COLOR_SPLASH_MASK}) {
        Desk desk(SourceOf(disc), SourceOf(disc), Variants().front());
        Editor& e = desk[kFull];
        const auto countOrange = [&] {
            int32_t count = 0;
            const HostPicture result = desk.Render(kFull);
            ForEachPlace(result.Rows().Rect(), [&](int32_t x, int32_t y) {
                const Rgb colour = Stripes::At(result, x, y);
                // Orange has 20000 more red than blue and counts. Grey has no difference and blue
                // a negative one, so neither does.
                count += colour[0] > colour[2] + 15000;
            });
            return count;
        };
        e.task.lensCorrectSetting = {.nDistortion = 20, .nVertical = -40};
        e.Push(TASK_LENS_CORRECT);
        // This counts the disc after the lens correction but before the splash. If the splash
        // looked for its colour at the uncorrected places, part of the moved disc would turn grey
        // and the second count would fall short.
        const int32_t expected = countOrange();
        EXPECT_GT(expected, 3000);
        e.task.colorSplashSetting = e.task.colorSplashMaskSetting = kKeepOrange;
        // The masked splash works only inside its mask, so this one covers the whole picture. The
        // other task ignores this record.
        e.task.colorSplashMaskSetting.mask = SendPainted(e, [](Place) { return 1; });
        e.Push(id);
        EXPECT_NEAR(expected, countOrange(), 0.02 * expected);
    }
}

TEST_F(Colour, SplashFadesBetweenTheSamplesOfItsMask) {
    // Two stripes on 4096 pixels meet at x = 2048, so the places checked below all lie on the
    // orange side.
    Stripes photo({kOrange, kBlue}, 4096, 8);
    photo.Edit().task.colorSplashSetting = kKeepOrange;
    photo.Edit().Push(TASK_COLOR_SPLASH);
    const HostPicture result = photo.desk.Render(kFull);
    // Green rises from the 20000 of orange towards the 30001 of its grey. At 2045 it is about a
    // quarter of the way (22471) and at 2046 about half (24981), so the change is a ramp and not a
    // step.
    for (const auto& [x, green] : {std::pair(2044, 20000), {2045, 22471}, {2046, 24981}}) {
        EXPECT_NEAR(green, Stripes::At(result, x, 7)[1], 2) << x;
    }
}

TEST_F(Colour, SplashStrokesTakeColourAndErasingOnesBringItBack) {
    for (const Size size : {kFull, kHalf}) {
        Editor& e = m_photo.Edit(size);
        e.task.colorSplashSetting = kKeepOrange;
        // The first stroke runs over orange, which the splash would keep, and turns it grey. The
        // erasing one runs over blue, which would be grey, and brings its colour back. The places
        // at y = .8 show both stripes untouched by strokes.
        e.task.colorSplashSetting.mask =
            SendBrush(e, {{{}, {{.1, .2}, {.2, .2}}}, {{.erases = true}, {{.45, .2}, {.55, .2}}}});
        e.Push(TASK_COLOR_SPLASH);
        EXPECT_EQ(Grey(30001), m_photo.RenderAt({.15, .2}, size));
        EXPECT_EQ(kOrange, m_photo.RenderAt({.15, .8}, size));
        EXPECT_EQ(kBlue, m_photo.RenderAt({.5, .2}, size));
        EXPECT_EQ(Grey(36000), m_photo.RenderAt({.5, .8}, size));
    }
}

TEST_F(Colour, MaskedSplashChangesExactlyWhatItsMaskCovers) {
    // A mask is sent to two photos, so each kind is a function that can send the same shape to
    // either editor.
    const std::function<MaskRef(Editor&)> kinds[] = {
        [](Editor& e) { return SendEllipse(e, {.4, .5}, .2, .1, 60, 20); },
        [](Editor& e) { return SendBrush(e, {{{.02, .08, 30}, {{.2, .3}, {.7, .6}}}}); },
        [](Editor& e) { return SendPainted(e, [](Place p) { return p.x - p.y; }); },
    };
    for (const auto& send : kinds) {
        // Even the least sample of a mask takes something from pure red on its way to grey.
        Stripes blue({kBlue}), reference({{65535, 0, 0}});
        // The tint serves as a detector: wherever it changes the red of 65535, the mask has a
        // value above zero.
        reference.Edit().task.bwTintMaskSetting = {{{{90, 90, 90}, 50, send(reference.Edit())}}, 1};
        reference.Edit().Push(TASK_BW_TINT_MASKS);
        blue.Edit().task.colorSplashMaskSetting = kKeepOrange;
        blue.Edit().task.colorSplashMaskSetting.mask = send(blue.Edit());
        blue.Edit().Push(TASK_COLOR_SPLASH_MASK);
        const HostPicture cover = reference.desk.Render(kFull), result = blue.desk.Render(kFull);
        int32_t nCovered = 0;
        for (int32_t i = 0; i < 300 * 100; ++i) {
            const bool bCovered = Stripes::At(cover, i % 300, i / 300)[0] != 65535;
            nCovered += bCovered;
            // The comparison is exact and knows no mixed colours: a pixel that the mask touches at
            // all must be fully grey, and its neighbour outside must keep its blue.
            ASSERT_EQ(bCovered ? Grey(36000) : kBlue, Stripes::At(result, i % 300, i / 300)) << i;
        }
        // Of the 30000 pixels some must be covered and some not, or the loop would have proved
        // only one half of the rule.
        EXPECT_TRUE(nCovered > 3000 && nCovered < 20000) << nCovered;
    }
}

TEST_F(Colour, PixelsOutsideTheMasksStay) {
    for (const TaskID id : {TASK_HSL_COLOR_MASK, TASK_BLACK_WHITE_MASK, TASK_BW_TINT, TASK_BW_TINT_MASKS,
                            TASK_COLOR_SPLASH_MASK, TASK_COLOR_REPLACE_MASK}) {
        HostPicture output = m_unedited;
        ASSERT_EQ(S_OK, RenderOnly(id, kAsIs, output));
        const MVRECT upper{0, 0, 300, 50}, lower{0, 50, 300, 100};
        // The upper half has to differ by more than the tolerance, which shows that the task ran
        // at all. The lower half must match exactly, except that the HSL task may stray by up to
        // 30.
        EXPECT_FALSE(Same(CutOut(m_unedited, upper), CutOut(output, upper), 30)) << id;
        EXPECT_TRUE(
            Same(CutOut(m_unedited, lower), CutOut(output, lower), id == TASK_HSL_COLOR_MASK ? 30 : 0))
            << id;
    }
}

// With the caches on, each task renders setting A, then B, then A again. Data kept too long would
// make B look like A, or the second A look like B.
TEST_F(Colour, EffectDataFollowsItsSettingThereAndBack) {
    m_photo.desk.Choose({.imageCache = true, .dataCache = true});
    for (const TaskID id : {TASK_HSL_COLOR, TASK_HSL_COLOR_MASK, TASK_BLACK_WHITE, TASK_BLACK_WHITE_MASK,
                            TASK_BW_TINT, TASK_BW_TINT_MASKS, TASK_SPLIT_TONE, TASK_CAMERA_CORRECT,
                            TASK_COLOR_SPLASH, TASK_COLOR_SPLASH_MASK}) {
        m_photo.Edit().Clear();
        const auto render = [&](size_t nMasks, int32_t nAmount) {
            std::vector<MaskRef> masks = UpperMasks();
            // Dropping a mask changes the number of entries as well as their amounts, so the
            // cached data must also follow a shorter list.
            masks.resize(nMasks);
            FillRecords(m_photo.Edit().task, masks, nAmount);
            m_photo.Edit().Push(id);
            return m_photo.desk.Render(kFull);
        };
        const HostPicture first = render(2, 40);
        EXPECT_FALSE(Same(first, render(1, 90))) << id;
        EXPECT_TRUE(Same(first, render(2, 40))) << id;
    }
}

TEST_F(Colour, AChangeBehindATaskDoesNotRunItAgain) {
    m_photo.desk.Choose({.imageCache = true, .dataCache = true});
    Editor& e = m_photo.Edit();
    SetProperty(e.Engine(), PROPERTY_PERFORMANCE, 1);
    for (const TaskID id : {TASK_SPLIT_TONE, TASK_CAMERA_CORRECT, TASK_COLOR_SPLASH}) {
        e.Clear();
        // One empty mask is enough here, but FillRecords needs at least one.
        FillRecords(e.task, {{}});
        e.task.cameraCorrectSetting.dExposure = 0.5;  // a task of its own, in front of the camera's table
        // Pushes the task with the same setting each time and changes only the hue shift behind
        // it, then tells from the performance records whether the task itself ran in that render.
        const auto runs = [&](float fHueShift) {
            e.Push(id);
            e.task.hueShiftSetting.fHueShift = fHueShift;
            e.Push(TASK_HUE_SHIFT);
            m_photo.desk.Render(kFull);
            std::vector<PerformanceRecord> records;
            g_PerformanceCenter.GetRecords(e.ImageID(), e.BufferID(), records);
            return std::ranges::any_of(records, [&](const PerformanceRecord& record) {
                return record.nCategory == PERFORMANCE_TASK_4 && record.name == GetTaskName(id);
            });
        };
        EXPECT_TRUE(runs(0.1f)) << id;
        runs(0.2f);  // leaves the snapshot
        EXPECT_FALSE(runs(0.3f)) << id;
    }
    SetProperty(e.Engine(), PROPERTY_PERFORMANCE, 0);
}

TEST_F(Colour, OnlyItsOwnSettingDrawsTheDropperMaskAnew) {
    m_photo.desk.Choose({.imageCache = true, .dataCache = true, .fastMask = true});
    Editor& e = m_photo.Edit();
    // A reference into the task record, so the edits to splash below reach the engine with the
    // next Push in draws().
    ColorSplashSetting& splash = e.task.colorSplashSetting = kKeepOrange;
    splash.mask = SendBrush(e, {});
    const auto draws = [&] {
        e.Push(TASK_COLOR_SPLASH);
        // The log is the only sign of the drawing, so this text must match what the renderer
        // writes there. The first EXPECT_TRUE would fail if it no longer did.
        return LogOf([&] { m_photo.desk.Render(kFull); }).find("GenerateDropperMask") != std::string::npos;
    };
    EXPECT_TRUE(draws());

    // The dab goes into the brush mask, not into the setting. The dropper mask must be kept, and
    // yet the dab must show in the next render as grey.
    SendDab(e, {splash.mask.nMaskID, e.X(.1), e.Y(.5), 8, 10, 100, 0, 0, 1});
    EXPECT_FALSE(draws());
    EXPECT_EQ(Grey(30001), m_photo.RenderAt({.1, .5}));

    // The hue shift and the tone edit must leave the dropper mask alone; the tolerance decides
    // which colours match, so it must draw it anew.
    splash.fHueShift = 0.5f;
    EXPECT_FALSE(draws());
    e.task.toneSetting.nBrightness = 20;
    e.Push(TASK_TONE);
    EXPECT_FALSE(draws());
    splash.fTolerance = 0.2f;
    EXPECT_TRUE(draws());
}

// Some of these values lie outside their range; others ask for nothing, such as an amount of 0 or
// a target equal to its source. Both kinds must return S_OK and the unedited picture.
TEST_F(Colour, EditsOutOfRangeLeaveThePhoto) {
    const std::pair<TaskID, Change> cases[] = {
        {TASK_HSL_COLOR, [](auto& t) { t.hslColorSetting.nSaturation[7] = 101; }},
        {TASK_HSL_COLOR, [](auto& t) { t.hslColorSetting.nHue[0] = INT32_MIN; }},
        {TASK_HSL_COLOR_MASK, [](auto& t) { t.hslColorMaskSetting.nCount = 0; }},
        {TASK_BW_TINT, [](auto& t) { t.tintSetting.dAmount = 0; }},
        {TASK_BW_TINT, [](auto& t) { t.tintSetting.RGB[2] = 256; }},
        {TASK_BW_TINT_MASKS,
         [](auto& t) {
             // Both entries have to be invalid, as one good entry would still show.
             t.bwTintMaskSetting.entries[0].dAmount = t.bwTintMaskSetting.entries[1].dAmount = -1;
         }},
        {TASK_SPLIT_TONE, [](auto& t) { t.splitToneSetting.fBalance = 101; }},
        {TASK_HUE_SHIFT, [](auto& t) { t.hueShiftSetting.fHueShift = 0; }},
        {TASK_COLOR_REPLACE, [](auto& t) { t.colorReplaceSetting = {200, 0, 0, 200, 0, 0, 1, 1}; }},
        {TASK_CAMERA_CORRECT, [](auto& t) { t.cameraCorrectSetting.nBlacks = 101; }},
        {TASK_CAMERA_CORRECT, [](auto& t) { t.cameraCorrectSetting = {.nBlacks = 50}; }},
        {TASK_COLOR_SPLASH,
         [](auto& t) { t.colorSplashSetting = {.eDropperColorSpace = SRGB64_SPACE, .mask = {7, 7}}; }},
        {TASK_COLOR_SPLASH_MASK,
         [](auto& t) { t.colorSplashMaskSetting = {.eDropperColorSpace = SRGB64_SPACE, .mask = {7, 7}}; }},
    };
    for (const auto& one : cases) {
        HostPicture output = m_photo.desk.Output(kFull);
        // The pointer difference is the index of the case, printed on failure.
        EXPECT_EQ(S_OK, RenderOnly(one.first, one.second, output)) << &one - cases;
        EXPECT_TRUE(Same(m_unedited, output)) << &one - cases;
    }
}

TEST_F(Colour, ARefusedEditWritesNothingAndLeavesNoTrace) {
    constexpr Change kOtherSpace = [](auto& t) {
        // Only the second entry of the mask list gets the other space. The first is still valid,
        // so this also shows that one bad entry refuses the whole edit before anything is written.
        t.colorReplaceSetting.nColorSpace = t.colorReplaceMaskSetting.entries[1].nColorSpace = SRGB64_SPACE;
        // FillRecords leaves bEnable at 1, so the splash is refused here. The previous test uses
        // the same space with bEnable at 0 and gets S_OK.
        t.colorSplashSetting.eDropperColorSpace = t.colorSplashMaskSetting.eDropperColorSpace = SRGB64_SPACE;
    };
    constexpr Change k8Bits = [](auto&) { s_lEnableProPhotoRGB = 0; };
    const struct {
        TaskID id;
        Change change;
        HRESULT hr = E_NOTIMPL;
    } cases[] = {
        {TASK_COLOR_REPLACE, kOtherSpace},
        {TASK_COLOR_REPLACE_MASK, kOtherSpace},
        {TASK_COLOR_SPLASH, kOtherSpace, E_INVALIDARG},
        {TASK_COLOR_SPLASH_MASK, kOtherSpace, E_INVALIDARG},
        {TASK_HSL_COLOR, k8Bits},
        {TASK_HSL_COLOR_MASK, k8Bits},
        {TASK_BW_TINT, k8Bits},
        {TASK_BW_TINT_MASKS, k8Bits},
        {TASK_SPLIT_TONE, k8Bits},
        {TASK_COLOR_REPLACE, k8Bits},
        {TASK_COLOR_REPLACE_MASK, k8Bits},
        {TASK_CAMERA_CORRECT, k8Bits},
    };
    m_photo.desk.Choose({.imageCache = true, .dataCache = true});
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        // Both start as the desk's fresh output, so after a refused edit the output must still
        // equal another fresh one.
        HostPicture before = m_photo.desk.Output(kFull), output = before;
        ASSERT_EQ(S_OK, RenderOnly(one.id, kAsIs, before));
        EXPECT_EQ(one.hr, RenderOnly(one.id, one.change, output));
        EXPECT_TRUE(Same(m_photo.desk.Output(kFull), output));
        // The switch has to be on again before the valid edit below, which k8Bits would otherwise
        // refuse too.
        s_lEnableProPhotoRGB = 1;
        ASSERT_EQ(S_OK, RenderOnly(one.id, kAsIs, output));
        // The same valid edit before and after the refusal must agree, or the refused one has left
        // something in the caches.
        EXPECT_TRUE(Same(before, output));
    }
}

TEST_F(Colour, ValuesAtTheEndsOfTheirTypesRender) {
    CameraCorrectTableEntry cells[2];
    // The field comes as a function that returns a reference, so one helper can find its type and
    // write to it. The lambdas below need their "-> auto&" for this, since a copy could not be
    // assigned.
    const auto tryEnds = [&](TaskID id, auto field) {
        using T = std::remove_reference_t<decltype(field(std::declval<TrTaskInfo&>()))>;
        // For floating-point types min() is the smallest positive value, so lowest() is used to
        // get the negative end.
        for (const T end : {std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max()}) {
            HostPicture output = m_unedited;
            const auto change = [&](TrTaskInfo& t) {
                // Restores both cells on each try, as an earlier one may have left an extreme
                // value in them. The copy returns the end of what it wrote, and 2 less is the
                // first cell. It has to come before the assignment, which may write to a cell.
                t.cameraCorrectSetting.pTable = std::ranges::copy(kCells, cells).out - 2;
                field(t) = end;
            };
            const auto start = std::chrono::steady_clock::now();
            EXPECT_EQ(S_OK, RenderOnly(id, change, output)) << id << ": " << end;
            // The time limit catches loops whose length grows with the value, which would still
            // end in S_OK.
            EXPECT_LT(std::chrono::steady_clock::now() - start,
                      std::chrono::seconds(testing::kSanitized ? 20 : 1))
                << id;
        }
    };
    tryEnds(TASK_BLACK_WHITE, [](auto& t) -> auto& { return t.bwSetting.nLevels[1]; });
    tryEnds(TASK_HSL_COLOR_MASK,
            [](auto& t) -> auto& { return t.hslColorMaskSetting.entries[0].nLuminance[1]; });
    tryEnds(TASK_BW_TINT, [](auto& t) -> auto& { return t.tintSetting.dAmount; });
    tryEnds(TASK_BW_TINT_MASKS, [](auto& t) -> auto& { return t.bwTintMaskSetting.entries[0].dAmount; });
    tryEnds(TASK_HUE_SHIFT, [](auto& t) -> auto& { return t.hueShiftSetting.fHueShift; });
    tryEnds(TASK_COLOR_SPLASH, [](auto& t) -> auto& { return t.colorSplashSetting.fTolerance; });
    tryEnds(TASK_COLOR_SPLASH, [](auto& t) -> auto& { return t.colorSplashSetting.fHueShift; });
    tryEnds(TASK_COLOR_SPLASH, [](auto& t) -> auto& { return t.colorSplashSetting.nDropperColor[0]; });
    tryEnds(TASK_COLOR_REPLACE, [](auto& t) -> auto& { return t.colorReplaceSetting.fSrcTolerance; });
    tryEnds(TASK_COLOR_REPLACE, [](auto& t) -> auto& { return t.colorReplaceSetting.nSrcG; });
    // These two fields live in the table and not in the task record, so the lambdas ignore their
    // argument and return a cell.
    tryEnds(TASK_CAMERA_CORRECT, [&](auto&) -> auto& { return cells[0].nHueOffset; });
    tryEnds(TASK_CAMERA_CORRECT, [&](auto&) -> auto& { return cells[1].dSaturationFactor; });
}

}  // namespace
}  // namespace pixora::host
