// Light and clarity in whole renders, where their examples never go.
#include "effects/light/light.h"

#include "com/engine_object.h"
#include "effects/light/light_testing.h"
#include "pictures_testing.h"
#include "runtime/configuration.h"

namespace pixora::host {
namespace {

using testing::GuardedPlane;
using Samples = GuardedPlane<uint16_t>;

// Versions 5 and 7 are left out of the loops over these, as the card test expects the same greys
// from them as from 4 and 6.
constexpr int32_t kLooks[] = {3, 4, 6, 8};

// Wraps the samples without owning them: the buffer points into their memory, so they must outlive
// the source and the desk built from it. The same buffer serves as given and as shown. A plane
// counts its stride in 16-bit samples and a buffer in bytes, hence the factor 2: 1024 samples
// become 2048 bytes.
Source InWorkingSpace(Samples& samples) {
    const Plane<uint16_t> plane = samples.View();
    Source source{Picture()};
    source.given = source.shown = {{reinterpret_cast<uint8_t*>(plane.first)},
                                   {plane.width, plane.height, static_cast<int32_t>(plane.stride) * 2, 16,
                                    65535, PF_BGRA64, ROMMRGB_SPACE}};
    return source;
}

// Sets the version and the two sliders and leaves the other tone values in the task alone, so an
// exposure or contrast set earlier goes out with them.
void PushLight(Editor& editor, int32_t version, int32_t nRecovery, int32_t nFillLight) {
    editor.task.eEffectVersion = static_cast<EffectVersion>(version);
    editor.task.toneSetting.nRecovery = nRecovery;
    editor.task.toneSetting.nFillLight = nFillLight;
    editor.Push(TASK_TONE);
}

// Sets no version: the edit goes out with the one the task holds at that moment, such as one left
// by PushLight.
void PushClarity(Editor& editor, int32_t nClarity) {
    editor.task.claritySetting.nClarity = nClarity;
    editor.Push(TASK_CLARITY);
}

// Leaves version 8 in the task, so a test that wants light in another version has to call
// PushLight after this.
void PushWhiteBalance(Editor& editor, int32_t nTemperature, int32_t nAsShot = 5000) {
    editor.task.eEffectVersion = EFFECT_VERSION_8;
    editor.task.whiteBalanceSetting.nWhitePointTemperature = nAsShot;
    editor.task.whiteBalanceSetting.nTemperature = nTemperature;
    editor.Push(TASK_WHITE_BALANCE);
}

class Light : public ::testing::Test {
protected:
    // The switch is global and one test sets it to 0. Resetting it here works even if that test
    // ends early, and the next one starts with 1 again.
    ~Light() override { s_lEnableProPhotoRGB = 1; }

    static Desk DeskOf(Samples& samples) {
        return {InWorkingSpace(samples), InWorkingSpace(samples), Variants().front()};
    }
    Desk PhotoDesk() const { return {m_pictures, Variants().front()}; }

    // What the log says of a render.
    struct Work {
        bool bMeasures, bBalancesWhite, bFindsMask, bFindsBlur;
    };
    // Tells from the log which steps a full-size render went through; the texts stand in the order
    // of the fields of Work. Were a text to change in the log, its flag would stay false and
    // checks with EXPECT_FALSE would pass for nothing. That is why each flag is also expected to
    // be true somewhere.
    static Work Render(Desk& desk) {
        const std::string log = LogOf([&] { desk.Render(kFull); });
        const auto says = [&](const char* text) { return log.find(text) != std::string::npos; };
        return {says("CLightInfo::FindValley"), says("WhiteBalanceTask"), says("Get Lighting mask!"),
                says("Get Clarity mask!")};
    }

    const testing::SwitchesRestored m_restored;
    const Pictures m_pictures{kPortrait};
};

// The last two places are neighbours in column 200, rows 64 and 65. Version 6 without video
// expects 14000 in the first and 28000 in the second, so a result that is off by one row fails.
TEST_F(Light, RendersTheCardInEveryVersion) {
    constexpr struct {
        int32_t version;
        bool bVideo;
        int32_t greys[5];
    } kCases[] = {
        {3, false, {11469, 6646, 39263, 22942, 39263}}, {4, false, {1149, 560, 16071, 5687, 16071}},
        {5, false, {1149, 560, 16071, 5687, 16071}},    {6, false, {1750, 1044, 28000, 14000, 28000}},
        {7, false, {1750, 1044, 28000, 14000, 28000}},  {6, true, {2692, 1303, 39244, 20416, 39361}},
        {8, false, {3010, 1474, 30012, 14000, 31035}}};
    constexpr std::pair<int32_t, int32_t> kPlaces[] = {{50, 20}, {50, 64}, {200, 20}, {200, 64}, {200, 65}};
    Samples card = testing::Card();
    Desk desk = DeskOf(card);
    for (const auto& c : kCases) {
        // Set for each case because they share the desk: version 8 would otherwise render in the
        // video mode of the case before it.
        SetProperty(desk.Engine(), PROPERTY_VIDEO_MODE, c.bVideo);
        PushLight(desk[kFull], c.version, 60, 40);
        const HostPicture result = desk.Render(kFull);
        for (int32_t i = 0; i < 5; ++i) {
            EXPECT_NEAR(GreenAt(result, kPlaces[i].first, kPlaces[i].second), c.greys[i],
                        c.version < 6 ? 12 : 3)
                << "version " << c.version << ", place " << i;
        }
    }
}

// With its few tones and a negative slider, where the card never goes.
TEST_F(Light, RendersFogInEveryVersion) {
    constexpr std::pair<int32_t, std::array<int32_t, 3>> kCases[] = {{3, {31263, 33740, 35648}},
                                                                     {4, {24898, 25512, 26128}},
                                                                     {6, {25782, 26112, 26554}},
                                                                     {8, {33315, 35698, 40057}}};
    // The greys rise from 30000 to 36120. At the places checked, x = 28, 128 and 228, they are
    // 30672, 33072 and 35472; version 4 has to darken all three and version 8 to lighten them.
    Samples fog = testing::GreyPicture(256, 128, [](int32_t x, int32_t) { return 30000 + 24 * x; });
    Desk desk = DeskOf(fog);
    for (const auto& [version, greys] : kCases) {
        PushLight(desk[kFull], version, -60, 40);
        const HostPicture result = desk.Render(kFull);
        for (int32_t i = 0; i < 3; ++i)
            EXPECT_NEAR(GreenAt(result, 28 + 100 * i, 64), greys[i], 12)
                << "version " << version << ", " << i;
    }
}

// Unless sanitized, the noise is large enough for all eight levels of the filter, and its margin is the full
// one.
TEST_F(Light, HasNoSeamsOnNoise) {
    constexpr int32_t kWidth = testing::kSanitized ? 171 : 1345, kHeight = testing::kSanitized ? 255 : 1407;
    Samples noise(kWidth, kHeight);
    Desk desk = DeskOf(noise.FillWithNoise());
    // First the four corner pixels, each as a part of its own, where a margin is cut off on two
    // sides.
    std::vector<MVRECT> parts = {{0, 0, 1, 1},
                                 {kWidth - 1, kHeight - 1, kWidth, kHeight},
                                 {0, kHeight - 1, kWidth, kHeight},
                                 {kWidth - 1, 0, kWidth, kHeight}};
    // Three inner parts of 29 x 33 pixels. They fit the small picture too: there the last one has
    // at = 85 + 95 = 180 and ends at column 169 of 171.
    for (const int32_t at : {kWidth / 3, kWidth / 2, kWidth / 2 + 95})
        parts.push_back({at - 40, at - 33, at - 11, at});

    int32_t blocks = 0;
    // 0 is no version here but stands for clarity.
    for (const int32_t version : {3, 4, 6, 8, 0}) {
        desk[kFull].Clear();
        version ? PushLight(desk[kFull], version, -100, -100) : PushClarity(desk[kFull], -100);
        desk.Choose({.workers = 8});
        // The reference comes from the same code, so this test shows that parts and blocks agree
        // with the whole, not that the greys are right. The card and the fog pin those down.
        const HostPicture whole = desk.Render(kFull);
        for (const MVRECT& part : parts) {
            EXPECT_TRUE(Same(CutOut(whole, part), desk.Render(kFull, part))) << version << ": " << Text(part);
        }
        for (const bool sideBySide : {false, true}) {
            // The counter runs on across versions, so the ten renders get 2 to 8 blocks and then 2
            // to 4: version 3 is cut into 2 and 3, version 8 into 8 and 2.
            const Way way{.workers = 8, .blocks = 2 + blocks++ % 7, .sideBySide = sideBySide};
            desk.Choose(way);
            EXPECT_TRUE(desk.Render(kFull) == whole) << version << ": " << way;
        }
    }
}

// What a render works out from one picture or size must not reach another. The two sizes get
// different white balances and a second picture joins in the same engine; renders of the others
// then come between two renders of the full size, which have to match.
TEST_F(Light, PicturesAndBuffersKeepTheirOwnCurves) {
    const Pictures others{kLandscape};
    for (const int32_t version : kLooks) {
        Desk desk = PhotoDesk();
        Photo photo(desk.Engine(), 2, others.bySize[kFull]);
        Editor other(photo, 0, others.bySize[kFull]);
        PushWhiteBalance(desk[kFull], 3000);
        PushWhiteBalance(desk[kHalf], 9000);
        // Comes after the white balance, which has put version 8 into the task.
        for (Editor* editor : {&desk[kFull], &desk[kHalf], &other}) PushLight(*editor, version, 50, 50);

        const HostPicture first = desk.Render(kFull);
        other.Render();
        EXPECT_TRUE(Same(first, desk.Render(kFull))) << version;
        const HostPicture half = desk.Render(kHalf);
        EXPECT_TRUE(Same(first, desk.Render(kFull))) << version;

        // A desk that has rendered nothing else gives the half size its reference. A value left
        // over from the full size would show up here.
        Desk fresh = PhotoDesk();
        PushWhiteBalance(fresh[kHalf], 9000);
        PushLight(fresh[kHalf], version, 50, 50);
        EXPECT_TRUE(Same(half, fresh.Render(kHalf))) << version;
    }
}

// Both caches are on. Moving a tone slider must neither measure nor balance white again, and
// neither must clearing the edits and pushing the same white balance anew. A white balance with
// other values has to bring the measuring back.
TEST_F(Light, MeasuresAnewOnlyBehindAnotherWhiteBalance) {
    Desk desk = PhotoDesk();
    desk.Choose({.imageCache = true, .dataCache = true});
    Editor& editor = desk[kFull];
    PushWhiteBalance(editor, 4000);
    PushLight(editor, 8, 10, 10);
    const Work first = Render(desk);
    EXPECT_TRUE(first.bMeasures && first.bBalancesWhite);
    PushLight(editor, 8, 10, 20);
    EXPECT_FALSE(Render(desk).bMeasures);  // takes the snapshot

    // A reference into the task, so the changes add up: when the contrast moves, fill light,
    // recovery and exposure keep their new values.
    ToneSetting& tone = editor.task.toneSetting;
    const std::function<void()> changes[] = {
        [&] { tone.nFillLight = 30; },  [&] { tone.nRecovery = 30; },
        [&] { tone.dExposure = 0.5; },  [&] { tone.nContrast = 30; },
        [&] { tone.nBlackPoint = 30; }, [&] { editor.Clear(), PushWhiteBalance(editor, 4000); }};
    for (const auto& change : changes) {
        change();
        editor.Push(TASK_TONE);
        const Work work = Render(desk);
        // The difference of the addresses is the index of the change, which names the failing one.
        EXPECT_FALSE(work.bMeasures) << &change - changes;
        EXPECT_FALSE(work.bBalancesWhite) << &change - changes;
    }
    // The temperature stays at 4000 and just the as-shot value moves from 5000 to 5200; that alone
    // must count as another white balance.
    PushWhiteBalance(editor, 4000, 5200);
    EXPECT_TRUE(Render(desk).bMeasures);
}

TEST_F(Light, AMovedSliderFindsItsMaskOrBlurInTheCache) {
    Desk desk = PhotoDesk();
    // The image cache is not asked for, so that a second render has to reach the step that looks
    // up its mask or blur.
    desk.Choose({.dataCache = true});
    for (const int32_t version : {3, 4}) {
        PushLight(desk[kFull], version, 10, 10);
        // For version 4 this also shows that the mask kept from version 3 is not taken for its
        // own.
        EXPECT_FALSE(Render(desk).bFindsMask);
        PushLight(desk[kFull], version, 20, 30);
        EXPECT_TRUE(Render(desk).bFindsMask);
    }

    // Once the version needs no mask, switching the cache off frees nothing more.
    PushLight(desk[kFull], 8, 20, 30);
    desk.Render(kFull);
    // Counted after the render in version 8. If that render had kept the mask of version 4,
    // switching the cache off would free its pages and the counts would differ.
    const size_t used = platform::PagesInUse();
    desk.Choose({});
    EXPECT_EQ(platform::PagesInUse(), used);

    desk.Choose({.dataCache = true});
    PushClarity(desk[kFull], 10);
    EXPECT_FALSE(Render(desk).bFindsBlur);
    PushClarity(desk[kFull], 20);
    EXPECT_TRUE(Render(desk).bFindsBlur);
}

TEST_F(Light, FillLightBrightensWithoutTheWorkingSpace) {
    Desk desk = PhotoDesk();
    s_lEnableProPhotoRGB = 0;
    // Starting the sum at 0.0 makes it a double, so it neither overflows nor loses its fraction in
    // the division. It runs over all bytes of the pixels, not one channel.
    const auto mean = [](const Picture& picture) {
        return std::accumulate(picture.pixels.begin(), picture.pixels.end(), 0.0) / picture.pixels.size();
    };
    for (const int32_t version : kLooks) {
        PushLight(desk[kFull], version, 0, 60);
        EXPECT_GT(mean(desk[kFull].Render()), mean(m_pictures.bySize[kFull]) + 5) << version;
    }
}

// One slider out of range drops the whole edit, even with a valid 50 in the other: the result must
// equal the source exactly, not an edit with a clamped value.
TEST_F(Light, SlidersOutOfRangeAreSkipped) {
    Desk desk = PhotoDesk();
    // 101 and -101 lie just past the limits. INT32_MIN has no positive counterpart in 32 bits, so
    // a check that negates the amount first would overflow.
    for (const int32_t amount : {101, -101, INT32_MAX, INT32_MIN}) {
        for (const int32_t version : kLooks) {
            PushLight(desk[kFull], version, amount, 50);
            PushLight(desk[kFull], version, 50, amount);
        }
        PushClarity(desk[kFull], amount);
        EXPECT_TRUE(desk[kFull].Render().pixels == m_pictures.bySize[kFull].pixels) << amount;
    }
}

// Goes through tiny and narrow pictures, flat greys, extreme scales, channel boundaries of 1 and 0
// and another colour space, each with the sliders at their limits. Apart from black, which must
// stay black, it asks for success and not for certain greys.
TEST_F(Light, SurvivesOddPictures) {
    constexpr int32_t kNoise = -1;
    constexpr struct {
        int32_t width, height, grey;
        float fScale = 1;
        int32_t nBoundary = 65535;
        ColorSpace space = ROMMRGB_SPACE;
    } kCases[] = {{1, 1, kNoise},           {5, 400, kNoise},
                  {21, 100, kNoise},        {70, 65, 0},
                  {70, 65, 65535},          {70, 65, 20000},
                  {70, 65, kNoise, 1e-30f}, {70, 65, kNoise, 1e30f},
                  {70, 65, kNoise, 1, 1},   {70, 65, kNoise, 1, 0, SRGB64_SPACE}};
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    const auto task = std::make_unique<TrTaskInfo>();
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        Samples samples = testing::GreyPicture(c.width, c.height, [&](int32_t, int32_t) { return c.grey; });
        if (c.grey == kNoise) samples.FillWithNoise();
        // A copy of the record, so boundary and colour space can be changed for this case; the
        // pixels are still those of samples, which lives until the case ends.
        BufferData source = InWorkingSpace(samples).shown;
        source.nChannelBoundary = c.nBoundary;
        source.eColorSpace = c.space;
        const HostPicture output(c.width, c.height, PF_BGRA64, ROMMRGB_SPACE);
        // Written once per case: the task is reused for each push below, and its output setting
        // stays in place while the ID, version and sliders change.
        output.Output().WriteRecord(task->outputBufferSetting);
        ASSERT_EQ(engine->SetImage(1, &source, c.fScale), S_OK);
        ASSERT_EQ(engine->RegisterImageRatio(1, 1, 1, &source), S_OK);
        for (const int32_t version : kLooks) {
            for (const auto& [nRecovery, nFillLight] :
                 {std::pair{100, 100}, {-100, -100}, {100, -100}, {-100, 100}}) {
                task->eEffectVersion = static_cast<EffectVersion>(version);
                task->toneSetting = {.nRecovery = nRecovery, .nFillLight = nFillLight};
                task->claritySetting.nClarity = nRecovery;
                // The output comes last, so that it receives the picture behind both edits.
                for (const TaskID id : {TASK_TONE, TASK_CLARITY, TASK_OUTPUT_BUFFER}) {
                    task->eTaskID = id;
                    ASSERT_EQ(engine->Image_PushTask(1, 1, task.get()), S_OK);
                }
                EXPECT_EQ(engine->Image_RunAllTask(1, 1, {}), S_OK) << version;
                // The grey is tested first, which keeps GreenAt from reading place 30, 30 in
                // pictures that are too small for it, such as the one of 1 x 1.
                EXPECT_TRUE(c.grey != 0 || GreenAt(output, 30, 30) == 0) << version;
            }
        }
        // Each case registers its picture under ID 1, so the one before has to be released first.
        engine->ReleaseImage(1);
    }
}

// The light setting is pushed without the information that a measuring run would have supplied.
// The render has to report E_POINTER and leave the output as it was, in each of the looks.
TEST_F(Light, FailsWithoutItsInformation) {
    const HostPicture picture(40, 30, PF_BGRA64, ROMMRGB_SPACE, false, 1),
        untouched(40, 30, PF_BGRA64, ROMMRGB_SPACE);
    for (const int32_t version : kLooks) {
        testing::Studio studio(picture.Rows(), kInitialProperties, {LightTasks(), LightInfoTasks()});
        const auto setting = std::make_shared<CLightDetailSetting>();
        setting->eEffectVersion = static_cast<EffectVersion>(version);
        setting->nFillLight = 50;
        studio.Push(setting);
        const HostPicture output = untouched;
        EXPECT_EQ(studio.Render(output), E_POINTER);
        EXPECT_TRUE(output == untouched);
    }
}

// Lets one more allocation succeed on each turn until a run meets no failure. If a render needed
// three, the runs with 0, 1 and 2 successes would fail somewhere and the one with 3 would end the
// loop.
TEST_F(Light, RecoversFromEachFailedAllocation) {
    const auto edit = [](Desk& desk, int32_t version) {
        desk.Choose({.imageCache = true, .dataCache = true});
        PushLight(desk[kHalf], version, 50, 50);
        PushClarity(desk[kHalf], 50);
    };
    for (const int32_t version : kLooks) {
        Desk plain = PhotoDesk();
        edit(plain, version);
        const HostPicture expected = plain.Render(kHalf);
        bool bAllSucceeded = false;
        for (int successes = 0; !bAllSucceeded; ++successes) {
            // A new desk for each turn, since a cache filled by the last one would save
            // allocations and shift the point of failure.
            Desk desk = PhotoDesk();
            edit(desk, version);
            // Made before failures are switched on, so that they strike the render and not the
            // test's own buffer.
            const HostPicture output = desk.Output(kHalf);
            platform::FailPagesAfter(successes);
            const HRESULT hr = desk.Run(kHalf, output);
            // Switches failures off again, before anything else allocates, and tells whether the
            // run got all it asked for.
            bAllSucceeded = platform::FailPagesAfter(-1);
            // A run may get by without some memory, but then its picture must be right; success
            // with a wrong picture is what this catches.
            ASSERT_TRUE(FAILED(hr) || output == expected) << version << ", " << successes;
            // The same desk renders again with memory at hand. An unfinished result left in a
            // cache by the failed run would show here.
            ASSERT_TRUE(Same(expected, desk.Render(kHalf))) << version << ", " << successes;
        }
    }
}

}  // namespace
}  // namespace pixora::host
