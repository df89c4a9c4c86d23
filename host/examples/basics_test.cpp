// What whole renders make of the basic edits where an example never goes: neutral, out of range, refused.
#include "example_testing.h"

namespace pixora::host {
namespace {

using Change = void (*)(TrTaskInfo&);

// Each input pivot maps to itself, so levels built from this change nothing.
constexpr LevelPivots kStraight{{0, 128, 255}, {0, 128, 255}};

class Basics : public ::testing::Test {
protected:
    // The only edit: a record that is neutral, or for sharpness a valid one, but for the change.
    void Edit(TaskID id, Change change) {
        // Clearing the editor drops the task of an earlier case, and the fresh record drops its
        // settings. The change comes last but for the push, so it can override the defaults below.
        Editor& editor = m_desk[kFull];
        editor.Clear();
        TrTaskInfo& task = editor.task = {};
        // With 5000 the record counts as neutral. The white point's own temperature stays at the
        // record's default, and a case that needs another one sets it in its change.
        task.whiteBalanceSetting.nTemperature = 5000;
        task.levelSetting = {3, {kStraight, kStraight, kStraight}};
        task.levelRGBSetting = {3, kStraight};
        // An amount of 0 would leave the photo as it is, so sharpness starts from a record that
        // has an effect. A case then has one field to spoil, and the result can be blamed on that
        // field.
        task.sharpnessSetting = {.nAmount = 60, .fRadius = 3.6f, .nDetail = 10};
        change(task);
        editor.Push(id);
    }

    // The desk is built from the pictures, so they must be declared before it.
    const Pictures m_pictures{kStill};
    Desk m_desk{m_pictures, Variants().front()};
};

TEST_F(Basics, NeutralEditsAndThoseOutOfRangeLeaveThePhoto) {
    // A lambda without captures converts to the plain function pointer that Change is. Because its
    // parameter is auto&, it is turned into a function for TrTaskInfo at that conversion.
    constexpr Change kAsIs = [](auto&) {};
    const struct {
        TaskID id;
        Change change;
        // Cases leave this out when the photo must stay the same. Levels and curves have a second
        // case with true, which proves that a record so close to the neutral one still reaches the
        // pixels.
        bool shows = false;
    } cases[] = {
        {TASK_TONE, kAsIs},
        {TASK_TONE, [](auto& t) { t.toneSetting = {.nWhitePoint = 20, .nBlackPoint = 101}; }},
        {TASK_WHITE_BALANCE, kAsIs},
        {TASK_WHITE_BALANCE, [](auto& t) { t.whiteBalanceSetting.nTemperature = 1999; }},
        {TASK_WHITE_BALANCE, [](auto& t) { t.whiteBalanceSetting = {{.nTemperature = 6000, .nTint = 301}}; }},
        {TASK_SATURATION, kAsIs},
        {TASK_SATURATION, [](auto& t) { t.saturationSetting.nSaturation = 101; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nAmount = 0; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nOutputMode = 7; }},
        {TASK_LEVEL, kAsIs},
        {TASK_LEVEL, [](auto& t) { t.levelSetting.channels[0].nOutput[1] = 140; }, true},
        {TASK_LEVEL_RGB, kAsIs},
        {TASK_LEVEL_RGB, [](auto& t) { t.levelRGBSetting.pivots.nInput[0] = 10; }, true},
        {TASK_TONE_CURVE, kAsIs},
        {TASK_TONE_CURVE, [](auto& t) { t.toneCurveSetting.channels[2].nShadows = 30; }, true},
        {TASK_TONE_CURVE_RGB, kAsIs},
        {TASK_TONE_CURVE_RGB, [](auto& t) { t.toneCurveRGBSetting.nLights = -40; }, true},
    };
    for (const auto& one : cases) {
        Edit(one.id, one.change);
        // The test fails in both directions: when a neutral edit changes a pixel, and when a
        // visible one changes none. The pointer difference is the index of the case, so 4 means
        // the tint of 301.
        EXPECT_EQ(one.shows, m_desk[kFull].Render().pixels != m_pictures.bySize[kFull].pixels)
            << &one - cases;
    }
}

TEST_F(Basics, ARefusedEditWritesNothing) {
    const struct {
        TaskID id;
        Change change;
        HRESULT hr = E_INVALIDARG;
    } cases[] = {
        // Nothing is known of the light that the picture was taken in.
        {TASK_WHITE_BALANCE,
         [](auto& t) { t.whiteBalanceSetting = {{.nWhitePointTemperature = 0, .nTemperature = 6000}}; }},
        // Without its mask the picture would be a wrong one.
        {TASK_EXPOSURE_MASK,
         [](auto& t) { AddMask(t.toneMaskSetting, {MASK_TYPE_BRUSH, 1}, {.dExposure = 1}); }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nAmount = 101; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nDetail = -1; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nDetail = 101; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nMask = -1; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nMask = 101; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nGrayLevel = -1; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.nGrayLevel = 65536; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.fRadius = 0.4f; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.fRadius = 15.5f; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.fInfoRadius = 0; }},
        {TASK_SHARPNESS, [](auto& t) { t.sharpnessSetting.fInfoRadius = 15.5f; }},
    };
    for (const auto& one : cases) {
        Edit(one.id, one.change);
        // The output is made before the run and compared afterwards with a newly made one. Any
        // byte that a refused run had written would show as a difference.
        const HostPicture output = m_desk.Output(kFull);
        EXPECT_EQ(one.hr, m_desk.Run(kFull, output)) << &one - cases;
        EXPECT_TRUE(output == m_desk.Output(kFull)) << &one - cases;
    }
}

TEST_F(Basics, ARadiusIsJudgedAsItWasSent) {
    const Picture &large = m_pictures.bySize[kFull], &small = m_pictures.bySize[kHalf];
    // This photo is small but its buffer is large, the reverse of a preview. Together with the
    // desk's two buffers it covers equal, reduced and enlarged sizes.
    Photo photo(m_desk.Engine(), 2, small);
    Editor enlarged(photo, 1, large);
    const std::pair<Editor*, const Picture*> buffers[] = {
        {&m_desk[kFull], &large}, {&m_desk[kHalf], &small}, {&enlarged, &large}};
    for (const auto& [editor, picture] : buffers) {
        Editor& e = *editor;
        // Every call pushes one task, runs it into a copy of the picture and clears the list, so a
        // refused task cannot spoil the next call. The pixels are dropped, as just the code
        // matters here.
        const auto render = [&](TaskID id) {
            e.Push(id);
            e.Start();
            Picture result = *picture;
            const HRESULT hr = e.Run(OutputInto(result));
            e.Clear();
            return hr;
        };
        // The limits must hold before any scaling to the buffer. Were 0.5 first halved for a
        // preview it would be refused as 0.25, and 12 doubled for the enlarged buffer would be
        // refused as 24. The first pair fixes the type that the braces after it are converted to.
        for (const auto& [radius, hr] : {std::pair(0.0f, E_INVALIDARG),
                                         {0.4f, E_INVALIDARG},
                                         {0.5f, S_OK},
                                         {12, S_OK},
                                         {15.4f, S_OK},
                                         {15.5f, E_INVALIDARG},
                                         {20, E_INVALIDARG}}) {
            SCOPED_TRACE(::testing::Message() << "radius " << radius << ", buffer " << editor->BufferID());
            e.task.sharpnessSetting = {.nAmount = 60, .fRadius = radius};
            EXPECT_EQ(hr, render(TASK_SHARPNESS));
            // The main radius is a valid 3 here, so a refusal can come from fInfoRadius alone.
            e.task.sharpnessSetting = {.nAmount = 60, .fRadius = 3, .fInfoRadius = radius};
            EXPECT_EQ(hr, render(TASK_SHARPNESS));
            // The mask list is emptied first, or the entry of the previous radius would be judged
            // along with this one.
            e.task.sharpnessMaskSetting = {};
            AddMask(e.task.sharpnessMaskSetting, SendPainted(e, [](Place) { return 1; }),
                    {.nAmount = 60, .fRadius = radius});
            EXPECT_EQ(hr, render(TASK_SHARPNESS_MASK));
        }
    }
}

TEST_F(Basics, WithoutCachesSharpnessKeepsNoMemory) {
    Edit(TASK_SHARPNESS, [](auto&) {});
    // The count is taken after the edit is pushed, so memory held by the task itself does not
    // enter the comparison. The rendered picture is a temporary and is gone before the second
    // count.
    const size_t used = platform::PagesInUse();
    m_desk.Render(kFull);
    EXPECT_EQ(used, platform::PagesInUse());
}

}  // namespace
}  // namespace pixora::host
