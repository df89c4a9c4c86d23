// Noise removal as a host sees it: on photos, and with modules that are missing or fail.
#include <gmock/gmock.h>

#include <cmath>
#include <set>

#include "bridges/companion_testing.h"
#include "effects/detail/wavelet_filter.h"
#include "example_testing.h"
#include "failure_testing.h"
#include "pipeline/working_picture.h"
#include "runtime/configuration.h"

namespace pixora::host {
namespace {

using testing::CompanionFolder;
using testing::Probe;

// The seed is fixed, so pictures of one size get the same pattern on each call, only scaled by the
// deviation. Each colour sample draws its own value, so the noise differs between the channels of
// a pixel. Sums outside 0 to 255 are cut off.
Picture WithNoise(Picture picture, double deviation = 10) {
    std::mt19937 random(1);
    std::normal_distribution<double> noise(0, deviation);
    for (size_t i = 0; i < picture.pixels.size(); ++i) {
        // The fourth sample of a pixel is alpha. It stays as it was and draws no random number.
        if (i % 4 != 3)
            picture.pixels[i] = std::clamp<long>(std::lround(picture.pixels[i] + noise(random)), 0, 255);
    }
    return picture;
}

// Each byte becomes 128, the fourth of every pixel included. With no detail in the picture,
// whatever is measured after WithNoise comes from the noise.
Picture GreyPicture(int width, int height) {
    Picture picture{.width = width, .height = height};
    picture.Allocate();
    std::ranges::fill(picture.pixels, 128);
    return picture;
}

// The middle sample is copied over its two neighbours, so a pixel of 10, 20, 30 becomes 20, 20,
// 20. After WithNoise this leaves noise that is equal in all three colours.
Picture Grey(Picture picture) {
    for (size_t i = 0; i < picture.pixels.size(); i += 4)
        picture.pixels[i] = picture.pixels[i + 2] = picture.pixels[i + 1];
    return picture;
}

// Of the differences of all colour samples, raised to the power.
double Mean(const Picture& a, const Picture& b, int power) {
    double sum = 0;
    for (size_t i = 0; i < a.pixels.size(); ++i)
        sum += i % 4 == 3 ? 0 : std::pow(a.pixels[i] - b.pixels[i], power);
    // Three samples a pixel are summed, as alpha counts for nothing. Power 1 keeps the signs and
    // shows a shift in brightness; power 2 gives the mean squared error.
    return sum / (3.0 * a.width * a.height);
}

// Tells how far the result has come nearer to the clean picture than the noisy one was. An error
// that falls from 100 to 20 gives 10 * log10(5), about 7 decibels. A result no better than its
// input gives 0, a worse one a negative number.
double GainInDecibels(const Picture& clean, const Picture& noisy, const Picture& result) {
    return 10 * std::log10(Mean(noisy, clean, 2) / Mean(result, clean, 2));
}

void PushNoise(Editor& e, const NoiseSetting& setting, int32_t nVersion = EFFECT_VERSION_8) {
    e.task.eEffectVersion = nVersion;
    e.task.noiseSetting = setting;
    e.Push(TASK_NOISE);
}

// Each setting under a mask of its own that has this value everywhere.
void PushMaskedNoise(Editor& e, const std::vector<NoiseSetting>& settings,
                     int32_t nVersion = EFFECT_VERSION_8, uint8_t nValue = 255) {
    e.task.eEffectVersion = nVersion;
    // The editor keeps its task between pushes, so masks from an earlier call would otherwise be
    // pushed again with the new ones.
    e.task.noiseMaskSetting = {};
    for (const NoiseSetting& setting : settings)
        AddMask(e.task.noiseMaskSetting,
                e.SendRaw(std::vector(e.Pixels().nWidth * e.Pixels().nHeight, nValue)), setting);
    e.Push(TASK_NOISE_MASK);
}

// Tests build their own Desk from these pictures, or from pictures of their own. The first variant
// is the starting point, and tests that care about workers and blocks call Choose afterwards.
class NoiseRender : public ::testing::Test {
protected:
    const testing::SwitchesRestored m_restored;
    const Pictures m_pictures{kPortrait};
    const Variant& m_plain = Variants()[0];
};

TEST_F(NoiseRender, CleansPhotos) {
    // Noise with a deviation of 10 has a mean squared error near 100, so 7 decibels ask for about
    // 20 or less.
    for (const auto& [sample, side, gain] : {std::tuple{kPortrait, 512, 7.0}, {kLandscape, 640, 6.0}}) {
        const Picture clean = LoadSample(sample, side), noisy = WithNoise(clean);
        Desk desk(noisy, noisy, m_plain);
        PushNoise(desk[kFull], {.nLAmount = 44, .nCAmount = 24});
        const Picture result = desk[kFull].Render();
        EXPECT_GE(GainInDecibels(clean, noisy, result), gain);
        // The signed mean must stay within one level: cleaning may not make the photo brighter or
        // darker.
        EXPECT_NEAR(Mean(result, noisy, 1), 0, 1);
    }
}

// The same pixels are measured from the working picture and from a HostPicture, with different
// versions and a different last argument. Both answers must agree exactly, while the amounts
// themselves have a tolerance of 3.
TEST_F(NoiseRender, MeasuresAPhotoInOneBlockAndInChunks) {
    const Picture noisy = WithNoise(LoadSample(kPortrait, 512));
    WorkingPicture working;
    ASSERT_EQ(MakeWorkingPicture(Describe(noisy), working), S_OK);
    HostPicture chunks(512, 512, PF_BGRA64, ROMMRGB_SPACE, true);
    // A pixel has four samples of 16 bits, which makes 8 bytes. Copying row by row lets the two
    // pictures have different distances between their rows.
    for (int32_t y = 0; y < 512; ++y) std::copy_n(working.rows.Row(y), 512 * 8, chunks.Rows().Row(y));
    NoiseSetting found, ofChunks;
    ASSERT_EQ(CMvNoiseRemove().GetAutoDenoise(working.rows, found, EFFECT_VERSION_5, false), S_OK);
    ASSERT_EQ(CMvNoiseRemove().GetAutoDenoise(chunks.Rows(), ofChunks, EFFECT_VERSION_8, true), S_OK);
    EXPECT_NEAR(found.nLAmount, 40, 3);
    EXPECT_NEAR(found.nCAmount, 20, 3);
    EXPECT_EQ(std::pair(ofChunks.nLAmount, ofChunks.nCAmount), std::pair(found.nLAmount, found.nCAmount));
}

// Asks with a fresh task in which only the version is set, so neither the editor's own task nor
// anything pushed changes, and the answer can be handed to PushNoise.
NoiseSetting Measure(const Editor& e) {
    TrTaskInfo found;
    found.eEffectVersion = EFFECT_VERSION_8;
    e.Call(&IPixora2::Detect_AutoDenoise, &found);
    return found.noiseSetting;
}

TEST(Noise, WhatASmallBufferAnswersHoldsForThePhoto) {
    // Halving a photo averages four pixels into one, which halves independent noise: 10 / sqrt(4)
    // = 5. The small picture therefore has the noise that the large one would show at half size.
    const Picture photo = WithNoise(GreyPicture(800, 600)), half = WithNoise(GreyPicture(400, 300), 5);
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    Photo whole(*engine, 1, photo), smallDecode(*engine, 2, photo, half);
    const NoiseSetting expected = Measure(Editor(whole, 1, photo));
    // One photo has only its full pixels, the other was also given the small decode. Asked through
    // the small buffer, both must answer nearly what the full photo answers, as the setting is
    // meant for the photo and not for the buffer.
    for (Photo* const pPhoto : {&whole, &smallDecode}) {
        const NoiseSetting found = Measure(Editor(*pPhoto, 2, half));
        EXPECT_NEAR(found.nLAmount, expected.nLAmount, 2);
        EXPECT_NEAR(found.nCAmount, expected.nCAmount, 2);
    }
}

// Phones smooth what their sensors see, and an enlarged photo is like that too.
TEST_F(NoiseRender, MeasuresCoarseNoise) {
    // The noise is added before the enlargement from 512 to 1024, so each grain spreads over about
    // two pixels each way. A measurement that looks only at differences between neighbours would
    // find too little.
    const Picture small = LoadSample(kPortrait, 512), clean = Resized(small, 1024, 1024),
                  noisy = Resized(WithNoise(small), 1024, 1024);
    Desk desk(noisy, noisy, m_plain);
    // The measured setting is the one that cleans, so an amount that is far too low fails the gain
    // below.
    PushNoise(desk[kFull], Measure(desk[kFull]));
    EXPECT_GE(GainInDecibels(clean, noisy, desk[kFull].Render()), 5);
}

// The folds of a spacesuit, with hardly a smooth place among them.
TEST_F(NoiseRender, TextureDoesNotPassForNoise) {
    Picture portrait = LoadSample(kPortrait, 512);
    Picture suit = GreyPicture(256, 256);
    // Cuts out 256 by 256 pixels from column 160 and row 224 of the portrait, at four bytes a
    // pixel.
    for (int y = 0; y < 256; ++y) std::copy_n(portrait.Row(224 + y) + 4 * 160, 4 * 256, suit.Row(y));
    Desk desk(suit, Resized(suit, 128, 128), m_plain);
    // No noise was added here, so a high amount could only come from the folds. The half size is
    // asked too, because there the texture is finer.
    for (const Size size : {kFull, kHalf}) EXPECT_LE(Measure(desk[size]).nLAmount, 25);
}

// The relief of a rough wall or a wrinkled face is the same in all colours. So is the grain of a
// black-and-white film, but its scanner adds a little noise to each.
TEST_F(NoiseRender, ReliefDoesNotPassForNoise) {
    Picture portrait = LoadSample(kPortrait, 512);
    // Grey comes after WithNoise, so all three colours of a pixel carry the same deviation.
    const Picture relief = Grey(WithNoise(GreyPicture(512, 512), 20));
    for (size_t i = 0; i < portrait.pixels.size(); ++i) {
        // The relief lies around 128, so taking 128 away leaves a signed change: a sample of 100
        // under a relief of 148 becomes 120.
        if (i % 4 != 3) portrait.pixels[i] = std::clamp(portrait.pixels[i] + relief.pixels[i] - 128, 0, 255);
    }
    EXPECT_LE(Measure(Desk(portrait, portrait, m_plain)[kFull]).nLAmount, 45);

    // The order of the calls makes the difference: the film's grain is equal in all colours, while
    // the scan gets its small noise after Grey, separately for each colour. Both must still be
    // measured as strong grain, unlike the relief above.
    const Picture film = Grey(WithNoise(LoadSample(kPortrait, 512), 20)), scan = WithNoise(film, 2);
    for (const Picture& grain : {film, scan})
        EXPECT_GE(Measure(Desk(grain, grain, m_plain)[kFull]).nLAmount, 80);
}

// Cameras flatten lights, and white cuts off half of the noise that is left there.
TEST_F(NoiseRender, AWhiteWallDoesNotHideNoise) {
    // The amount is taken before the wall goes in. The wall then replaces the top 16 of 256 rows,
    // and as its samples start at 255, noise upwards is cut off and only noise downwards remains.
    Picture room = WithNoise(GreyPicture(256, 256)), wall = GreyPicture(256, 16);
    const int32_t nBefore = Measure(Desk(room, room, m_plain)[kFull]).nLAmount;
    std::ranges::fill(wall.pixels, 255);
    std::ranges::copy(WithNoise(wall, 7).pixels, room.pixels.begin());
    EXPECT_NEAR(Measure(Desk(room, room, m_plain)[kFull]).nLAmount, nBefore, 5);
}

// Calls the two filters directly, without an engine or a render. The noise is made grey so that
// all of it is in the luma, the only part LumaNoiseRemove is asked to clean.
TEST(NoiseFilters, CleanAGreyPhoto) {
    const Picture clean = Grey(LoadSample(kPortrait, 512)), noisy = Grey(WithNoise(clean));
    const auto gain = [&](const MvLumaChromaNoiseRemoveBase& filter, int32_t nAmount) {
        OwnedPixelBuffer in, out;
        for (OwnedPixelBuffer* pBuffer : {&in, &out})
            Check(CreatePixelBuffer(512, 512, 512 * 4, 8, 255, *pBuffer));
        std::ranges::copy(noisy.pixels, in.pBuffer);
        CNoiseSetting setting;
        setting.nLAmount = nAmount;
        Check(filter.LumaNoiseRemove(in, out, setting));
        // The copy only lends its size and alpha layout; the next line overwrites all its samples
        // with the filter's output.
        Picture result = noisy;
        std::copy_n(out.pBuffer, result.pixels.size(), result.pixels.begin());
        return GainInDecibels(clean, noisy, result);
    };
    EXPECT_GE(gain(CMvWaveletNoiseRemove(), 100), 5);
    EXPECT_GE(gain(CWeinerNoiseRemove(), 25), 2);
}

// Every render has a desk of its own, so nothing is carried over from one combination to the next.
// The reference is version 3 outside video mode with filter type 4; the loop pairs versions 3, 4
// and 5 with types 1, 2 and 3 in video mode.
TEST_F(NoiseRender, ModesAndFilterTypesGiveTheSameBytes) {
    const auto render = [&](int32_t nVersion, bool bVideoMode, int32_t nFilterType) {
        Desk desk(m_pictures, m_plain);
        SetProperty(desk.Engine(), PROPERTY_VIDEO_MODE, bVideoMode);
        PushNoise(desk[kFull],
                  {.nLAmount = 40, .nLFilterType = nFilterType, .nCAmount = 30, .nCFilterType = nFilterType},
                  nVersion);
        return desk.Render(kFull);
    };
    const HostPicture expected = render(3, false, 4);
    for (int32_t nVersion = 3; nVersion <= 5; ++nVersion)
        EXPECT_TRUE(Same(render(nVersion, true, nVersion - 2), expected));

    // The switch is not part of the desk, so it is set back after the comparison.
    s_lEnableProPhotoRGB = 0;
    EXPECT_TRUE(Same(render(5, false, 4), expected));
    s_lEnableProPhotoRGB = 1;
}

TEST_F(NoiseRender, EachVersionSpeaksItsProtocolWithItsOwnFile) {
    // The probe logs the calls it gets with their values. The settings are 1 to 5, so the log also
    // shows which field reached which call; the older protocol has no call for the third luma
    // value and drops the 3.
    const std::string make =
        "DllGetClassObject CreateInstance QueryInterface SetImage SetLAmount(1) SetLDetail(2) ";
    const std::string old = make + "SetCAmount(4) SetCDetail(5) SetConstant(300) EndPreparation GetImage";
    const std::string third =
        make + "SetLThird(3) SetCAmount(4) SetCDetail(5) SetConstant(300) SetExtra(0) GetImage";
    const std::tuple<int32_t, const char*, std::string> kCases[] = {
        {3, "Draxil3.so", old},
        {4, "Draxil4.so", old + " Reset Release"},
        {8, "Draxil5.so", third + " Reset Release"}};
    for (const auto& [nVersion, szFile, calls] : kCases) {
        // Each case has a folder with only its own file, so a version that asked for another one
        // would leave the probe without the expected calls.
        const CompanionFolder folder;
        Probe& probe = folder.AddProbe(szFile);
        Desk desk(m_pictures, m_plain);
        PushNoise(desk[kFull], {.nLAmount = 1, .nLDetail = 2, .nLThird = 3, .nCAmount = 4, .nCDetail = 5},
                  nVersion);
        desk.Render(kFull);
        EXPECT_EQ(probe.TakeText(), calls);
    }
}

TEST_F(NoiseRender, AFilmsObjectsAreMadeAndReleasedOnTheWorker) {
    const CompanionFolder folder;
    Probe& probe = folder.AddProbe("Velmor5.so");
    {
        // The inner block ends the desk's life before the calls are read, so releases made on the
        // way out are in the list as well.
        Desk desk(m_pictures, m_plain);
        Editor& e = desk[kFull];
        e.task.eEffectVersion = EFFECT_VERSION_5;
        e.task.velmorPropertySetting.nProperty = 77;
        e.Push(TASK_VELMOR_PROPERTY);
        e.Push(TASK_VELMOR_NEW_SEGMENT);
        SetProperty(desk.Engine(), PROPERTY_VIDEO_MODE, 1);
        SetProperty(desk.Engine(), PROPERTY_THREAD_AFFINITY, testing::OneProcessor(true));
        PushNoise(e, {.nLAmount = 20}, EFFECT_VERSION_5);
        desk.Render(kFull);
        EXPECT_THAT(
            probe.TakeText(),
            ::testing::StartsWith(
                "DllGetClassObject CreateInstance SetNewSegment SetProperty(77) QueryInterface SetImage"));

        // The second render is still expected to succeed, although the call for the new segment
        // now fails.
        probe.Fail("SetNewSegment");
        desk.Render(kFull);
    }
    std::set<std::string> onWorker;
    for (const Probe::Call& call : probe.TakeCalls()) {
        // Calls on the test's own thread are passed over. What remains must be exactly
        // QueryInterface and Release, each on a thread bound to one processor; a SetImage there
        // would make the set differ.
        if (call.thread == std::this_thread::get_id()) continue;
        onWorker.insert(call.name);
        EXPECT_EQ(call.nProcessors, 1);
    }
    EXPECT_EQ(onWorker, (std::set<std::string>{"QueryInterface", "Release"}));
}

// There are 22 cases: one for EndPreparation, ten for values just outside 0 to 100, and eleven for
// failing calls. Each runs once as a global task and once under masks.
TEST_F(NoiseRender, FailuresHaveTheirCodeAndWriteNothing) {
    struct Case {
        NoiseSetting setting;
        HRESULT hr;
        const char* szFailing = "";
        int32_t nVersion = EFFECT_VERSION_5;
    };
    const NoiseSetting good{.nLAmount = 20, .nCAmount = 20};
    // EndPreparation belongs to the older protocol, so this case needs version 4 and its file
    // instead of the default.
    std::vector<Case> cases{{good, Probe::kFailure, "EndPreparation", EFFECT_VERSION_4}};
    for (const auto value : {&NoiseSetting::nLAmount, &NoiseSetting::nLDetail, &NoiseSetting::nLThird,
                             &NoiseSetting::nCAmount, &NoiseSetting::nCDetail}) {
        for (const int32_t nValue : {-1, 101})
            cases.emplace_back(Case{good, E_INVALIDARG}).setting.*value = nValue;
    }
    for (const char* szCall :
         {"CreateInstance", "QueryInterface", "SetImage", "SetLAmount", "SetLDetail", "SetLThird",
          "SetCAmount", "SetCDetail", "SetConstant", "SetExtra", "GetImage"})
        cases.push_back({good, Probe::kFailure, szCall});

    for (const Case& bad : cases) {
        for (const bool bMasked : {false, true}) {
            const CompanionFolder folder;
            folder.AddProbe("Draxil" + std::to_string(bad.nVersion) + ".so").Fail(bad.szFailing);
            Desk desk(m_pictures, m_plain);
            // The bad setting comes first and a good one follows, so success of the later mask
            // must not hide the earlier error.
            if (bMasked) PushMaskedNoise(desk[kFull], {bad.setting, good}, bad.nVersion);
            if (!bMasked) PushNoise(desk[kFull], bad.setting, bad.nVersion);
            EXPECT_EQ(FailedRender(desk), bad.hr) << &bad - cases.data() << bad.szFailing << bMasked;
        }
    }
}

// The folder starts empty. A detail without an amount renders all the same, but an amount in the
// second mask needs the file, even though the first mask asks for nothing.
TEST_F(NoiseRender, MasksNeedTheModuleOnlyForAnAmount) {
    const CompanionFolder folder;
    Desk desk(m_pictures, m_plain);
    PushMaskedNoise(desk[kFull], {{.nLDetail = 50}});
    desk.Render(kFull);
    PushMaskedNoise(desk[kFull], {{}, {.nCAmount = 20}});
    EXPECT_EQ(FailedRender(desk), E_FAIL);
    // The desk stays the same, so this also shows that a failed search for the file is not
    // remembered.
    folder.Add("Draxil5.so");
    desk.Render(kFull);
}

TEST_F(NoiseRender, AFullMaskEqualsTheGlobalTaskAndAnEmptyOneTheInput) {
    const NoiseSetting setting{.nLAmount = 40, .nLThird = 30, .nCAmount = 30};
    for (const Size size : {kFull, kHalf}) {
        Desk global(m_pictures, m_plain), masked(m_pictures, m_plain);
        // This comparison has to come first: the global desk has no noise task yet at this size
        // and so gives the untouched input.
        PushMaskedNoise(masked[size], {setting}, EFFECT_VERSION_8, 0);
        EXPECT_TRUE(Same(masked.Render(size), global.Render(size)));
        PushMaskedNoise(masked[size], {setting});
        PushNoise(global[size], setting);
        EXPECT_TRUE(Same(masked.Render(size), global.Render(size)));
    }
}

// Colour noise at full strength carries farthest, and the second mask carries on what the first has brought.
TEST_F(NoiseRender, OverlappingMasksHaveNoSeams) {
    const Picture noisy = WithNoise(LoadSample(kLandscape, 300));
    Desk desk(noisy, noisy, m_plain);
    PushMaskedNoise(desk[kFull], {{.nCAmount = 100}, {.nCAmount = 100}});
    // The picture rendered with the default choice is the reference for the single pixel and for
    // the renders in blocks below.
    desk.Choose({});
    const HostPicture whole = desk.Render(kFull);
    // The right and bottom edges are exclusive, so this is one pixel. It only comes out equal if
    // the render reads enough of the surroundings for both masks, one after the other.
    const MVRECT pixel{150, 100, 151, 101};
    EXPECT_TRUE(Same(desk.Render(kFull, pixel), CutOut(whole, pixel)));
    for (const bool bSideBySide : {false, true}) {
        desk.Choose({.workers = 8, .blocks = 8, .sideBySide = bSideBySide});
        EXPECT_TRUE(Same(desk.Render(kFull), whole));
    }
}

TEST_F(NoiseRender, BlocksSideBySidePileUpNoObjects) {
    for (const bool bVideoMode : {false, true}) {
        const CompanionFolder folder;
        Probe& probe = folder.AddProbe(bVideoMode ? "Velmor5.so" : "Draxil5.so");
        const int32_t nBefore = probe.nLiving;
        {
            Desk desk(m_pictures, m_plain);
            SetProperty(desk.Engine(), PROPERTY_VIDEO_MODE, bVideoMode);
            desk.Choose({.workers = 2, .blocks = 4, .sideBySide = true});
            PushMaskedNoise(desk[kHalf], {{.nLAmount = 20}});
            PushNoise(desk[kHalf], {.nLAmount = 20});  // brings the step that gives all objects back
            // A hundred renders make even one forgotten object each visible: with 8 usable
            // processors the limit is 1 + 4 * 8 = 33.
            for (int32_t i = 0; i < 100; ++i) desk.Render(kHalf);
            // At worst each worker once made the objects of all blocks.
            EXPECT_LE(probe.nLiving - nBefore, 1 + 4 * testing::UsableProcessors());
        }
        // The desk is gone here, and with it every object it still held.
        EXPECT_EQ(probe.nLiving, nBefore);
    }
}

TEST_F(NoiseRender, BlocksDoNotUseAnEarlierRendersPreparation) {
    Desk desk(m_pictures, m_plain);
    desk.Choose({});
    PushNoise(desk[kFull], {.nLAmount = 20}, EFFECT_VERSION_3);
    desk.Render(kFull);
    // Makes sure that the task about to be erased is the preparation, not the noise task itself.
    ASSERT_EQ(desk.Tasks(kFull)[0]->eTaskID, TASK_NOISE_INFO);
    desk[kFull].Call(&IPixora2::Image_EraseTask, 0u, 1u);
    // The first render's preparation must not stand in for the erased one, so the render has to
    // fail instead of giving a plausible picture.
    EXPECT_EQ(FailedRender(desk), E_INVALIDARG);
}

// A copy of the library is loaded from a folder of its own, where no companion lies at first.
// Amount 0 needs none and prints 0, amount 20 fails with 80004003, and after the file is added the
// same render prints 0.
TEST_F(NoiseRender, TheModuleLooksForItsCompanionsBesideItself) {
    const auto renderWithACopy = [&] {
        const CompanionFolder folder;
        const std::filesystem::path copy = folder.Path() / "libpixora.so";
        std::filesystem::copy_file(platform::g_ModuleDirectory + "libpixora.so", copy);
        const Reference<IPixora2> engine = CreateEngine(platform::FindEntry<decltype(DllGetClassObject)>(
            platform::LoadModule(copy), "DllGetClassObject"));
        Picture result = m_pictures.bySize[kHalf];
        Photo photo(*engine, 1, m_pictures.bySize[kHalf]);
        Editor editor(photo, 1, m_pictures.bySize[kHalf]);
        const auto render = [&](int32_t nAmount) {
            PushNoise(editor, {.nLAmount = nAmount, .nLDetail = 50});
            editor.Start();
            std::cerr << std::hex << editor.Run(OutputInto(result)) << " ";
        };
        render(0);
        render(20);
        folder.Add("Draxil5.so");
        render(20);
    };
    // This style runs the test program anew for the child process instead of only forking, so the
    // child does not inherit a state in which other threads held locks. The printed codes are
    // matched against its error stream.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT((renderWithACopy(), std::exit(0)), ::testing::ExitedWithCode(0), "^0 80004003 0 $");
}

TEST_F(NoiseRender, StartsNoThreadWhenTheHostWantsNone) {
    const auto threads = [] {
        // On Linux this directory has one entry for each thread of the process.
        return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    };
    const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
    // The property is set before the count and before the first photo, so any thread started later
    // would show up in the difference.
    SetProperty(*engine, PROPERTY_MULTI_THREAD, 0);
    const auto nBefore = threads();
    const Picture picture = LoadSample(kLandscape, 640);
    Photo photo(*engine, 1, picture);
    Editor editor(photo, 1, picture);
    PushNoise(editor, {.nLAmount = 20, .nCAmount = 20});
    // Without this check the test would also pass if no noise removal had run.
    EXPECT_NE(editor.Render().pixels, picture.pixels);
    // Fewer threads are allowed, since one left from before may end in the meantime.
    EXPECT_LE(threads(), nBefore);
}

}  // namespace
}  // namespace pixora::host
