// Whole renders in which processor and OpenCL device take turns.
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <thread>

#include "example_testing.h"
#include "mask_tools.h"
#include "opencl/gpu_generation.h"
#include "opencl/opencl_testing.h"
#include "pipeline/working_picture.h"
#include "runtime/performance_center.h"

namespace pixora::host {
namespace {

using namespace testing;
using Counts = OclLayer::Counts;

// The tests rest on the order of Variants(): first the processor, then the device.
const Variant &kCpu = Variants()[0], &kDevice = Variants()[1];
// The kernel by which the tests count how often tone ran on the device.
constexpr char kMapping[] = "DoMappingAvoidHueShiftEX_Fast";

void Tone(Editor& e) {
    // Assigns the whole setting, which wipes tone values set by an earlier tool. Brightness is the
    // one value that goes through e.Slider; the others are the same at each amount.
    e.task.toneSetting = {
        .nWhitePoint = 20, .nBlackPoint = -10, .nBrightness = e.Slider(15), .nContrast = 25};
    e.Push(TASK_TONE);
}

// No twin knows this white balance, or the curve.
void ToneBetweenOthers(Editor& e) {
    Tone(e);
    e.task.toneCurveRGBSetting = {.nLights = e.Slider(30)};
    e.Push(TASK_TONE_CURVE_RGB);
    e.task.sharpnessSetting = {.nAmount = 60, .fRadius = 2, .fInfoRadius = 4};
    e.Push(TASK_SHARPNESS);
    // The version decides here: the table in TakesTheRightRow has no kernel for white balance at
    // 3, but colorTemperature at 8.
    e.task.eEffectVersion = EFFECT_VERSION_3;
    e.task.whiteBalanceSetting.nWhitePointTemperature = 5000;
    e.task.whiteBalanceSetting.nTemperature = 4000;
    e.Push(TASK_WHITE_BALANCE);
}

void Crop(Editor& e) {
    e.task.cropRotateSetting = {{.fAngle = -5, .nLeft = 30, .nTop = 10, .nWidth = 120, .nHeight = 140}};
    e.Push(TASK_CROP_ROTATE);
}

void Exposure(Editor& e) {
    // Sets one field and leaves the rest of toneSetting, so after Tone it adds exposure to that
    // tool's values.
    e.task.toneSetting.dExposure = 0.4;
    e.Push(TASK_TONE);
}

void LocalExposure(Editor& e) {
    AddMask(e.task.toneMaskSetting, SendEllipse(e, {.5, .4}, .3, .2), {.dExposure = 1});
    e.Push(TASK_TONE_MASK);
}

void WhiteBalance(Editor& e) {
    e.task.whiteBalanceSetting.nWhitePointTemperature = 5000;
    e.task.whiteBalanceSetting.nTemperature = 5600;
    e.Push(TASK_WHITE_BALANCE);
}

void Light(Editor& e) {
    e.task.toneSetting.nRecovery = 40;
    e.task.toneSetting.nFillLight = e.Slider(50);
    e.Push(TASK_TONE);
}

void Hsl(Editor& e) {
    e.task.hslColorSetting.nHue[1] = 20;
    e.task.hslColorSetting.nSaturation[1] = e.Slider(-30);
    e.task.hslColorSetting.nLuminance[5] = 40;
    e.Push(TASK_HSL_COLOR);
}

void Clarity(Editor& e) {
    e.task.claritySetting.nClarity = 70;
    e.Push(TASK_CLARITY);
}

void Saturation(Editor& e) {
    e.task.saturationSetting.nSaturation = 20;
    e.Push(TASK_SATURATION);
}

void Sharpness(Editor& e) {
    e.task.sharpnessSetting = {.nAmount = e.Slider(40), .fRadius = 2, .fInfoRadius = 4, .nMask = 20};
    e.Push(TASK_SHARPNESS);
}

// Joins tools into one that is a tool itself. The fold calls them from left to right on the same
// editor, so each finds the fields that earlier ones have set. As template arguments they need no
// capture.
template <Editor::Tool... kTools>
void All(Editor& e) {
    (kTools(e), ...);
}
// Tone has to stand before Exposure and Light: it assigns the whole toneSetting and would wipe
// what they set.
constexpr Editor::Tool kWholeLook =
    All<WhiteBalance, Tone, Exposure, Light, Hsl, Clarity, Saturation, Sharpness>;

class OpenCLRender : public ::testing::Test {
protected:
    // A new desk for each call, so no render can lean on what an earlier one kept.
    HostPicture Render(const Variant& variant, Editor::Tool tool, const Use& use = {}) const {
        Desk desk(m_pictures, variant);
        desk[kFull].Apply(tool, use);
        return desk.Render(kFull);
    }

    const SwitchesRestored m_restored;
    const Pictures m_pictures{kPortrait};
};

TEST_F(OpenCLRender, TakesTurnsWithTheProcessor) {
    const OclSession session({.nVendorID = 0x10DE});
    for (const Way& way : {Way{}, Way{.blocks = 3, .imageCache = true, .sharedMemory = true},
                           Way{.workers = 3, .blocks = 3, .sideBySide = true, .imageCache = true}}) {
        if (way.workers > UsableProcessors()) continue;  // fewer get fewer blocks
        SCOPED_TRACE(way);
        // Both desks live through all steps of a way. What the device keeps from one edit is thus
        // put to the test by the next.
        Desk cpu(m_pictures, kCpu), device(m_pictures, kDevice);
        device.Choose(way);
        const auto expectSameAfter = [&](Editor::Tool tool, const Use& use, int nLaunches) {
            for (Desk* desk : {&cpu, &device}) (*desk)[kFull].Apply(tool, use);
            // Comes after Apply and just before the render, so that the count below belongs to
            // this one render. The renders at 8 and 16 bits follow once it has been read.
            Layer().Reset();
            EXPECT_TRUE(Same(cpu.Render(kFull), device.Render(kFull, {}, true)));
            EXPECT_EQ(Layer().Launches()[kMapping], nLaunches);
            for (const int bits : {8, 16})
                EXPECT_TRUE(cpu[kFull].Render(bits).pixels == device[kFull].Render(bits).pixels);
        };
        // One launch for each block: three blocks give three.
        expectSameAfter(ToneBetweenOthers, {}, way.blocks);
        for (const double amount : {0.8, 0.6, 0.4})
            expectSameAfter(Tone, {.amount = amount}, way.blocks);  // from a snapshot
        // After the crop, the ways with three blocks launch the mapping twice, so way.blocks is
        // not the measure here.
        expectSameAfter(Crop, {}, way.blocks == 1 ? 1 : 2);
    }
}

TEST_F(OpenCLRender, LeavesToTheProcessorWhatNoTwinKnows) {
    const OclSession session;
    EXPECT_TRUE(Same(Render(kCpu, Tone, {5}), Render(kDevice, Tone, {5})));
    // The global switch is off for both variants, so their pictures stay comparable, and goes back
    // to 1 before the test ends.
    s_lEnableProPhotoRGB = 0;
    EXPECT_TRUE(Same(Render(kCpu, Tone), Render(kDevice, Tone)));
    s_lEnableProPhotoRGB = 1;
    // Nothing resets the counts in between, so this one check covers the four renders: no kernel
    // of any name was launched.
    EXPECT_EQ(Layer().Launches(), Counts());
}

TEST_F(OpenCLRender, LeavesPicturesOfAnotherRangeToTheProcessor) {
    const OclSession session;
    WorkingPicture working;
    ASSERT_EQ(MakeWorkingPicture(Describe(m_pictures.bySize[kHalf]), working), S_OK);
    // Refers to the rows that working holds, so working has to outlive the desks. The samples stay
    // as they are; what changes is the upper bound they are declared with.
    BufferData pixels{{working.rows.pBuffer}, working.rows};
    pixels.nChannelBoundary = 16383;
    for (const Editor::Tool tool : {WhiteBalance, Light, Clarity, Sharpness}) {
        Desk cpu(pixels, pixels, kCpu), device(pixels, pixels, kDevice);
        for (Desk* desk : {&cpu, &device}) (*desk)[kFull].Apply(tool);
        EXPECT_TRUE(Same(cpu.Render(kFull), device.Render(kFull)));
    }
}

TEST_F(OpenCLRender, NeedsNoDeviceAndNoLibrary) {
    // A library stays loaded once another test has used it, so the question needs a process in
    // which nothing has.
    InOwnProcess({}, [&] {
        const Variant switchedOn{"", [](IPixora2& engine) { SetProperty(engine, PROPERTY_OPENCL, 1); }};
        EXPECT_TRUE(Same(Render(kCpu, Tone), Render(switchedOn, Tone)));
        // RTLD_NOLOAD loads nothing and gives a handle just when the library is already there.
        // Null therefore proves that the render with the switch on, but no device chosen, did not
        // load it.
        EXPECT_EQ(dlopen("libOpenCL.so.1", RTLD_NOW | RTLD_NOLOAD), nullptr);
    });
}

TEST_F(OpenCLRender, TakesAnyLevel) {
    const OclSession session;
    for (const int32_t nLevel : {-1, 99}) {
        Desk desk(m_pictures, kDevice);
        SetProperty(desk.Engine(), PROPERTY_OPENCL_LEVEL, nLevel);
        desk[kFull].Apply(Tone);
        Layer().Reset();
        EXPECT_TRUE(Same(Render(kCpu, Tone), desk.Render(kFull)));
        // The comparison counts as 0 or 1: level 99 makes exactly one shared allocation, level -1
        // none.
        EXPECT_EQ(Layer().Calls()["clSVMAlloc"], nLevel == 99);
    }
}

TEST_F(OpenCLRender, RunsNoKernelOnAMappedBuffer) {
    OnOclgrind([&](const OclSession&) {
        Desk cpu(m_pictures, kCpu), device(m_pictures, kDevice);
        device.Choose({.blocks = 9, .sharedMemory = true});
        for (Desk* desk : {&cpu, &device}) (*desk)[kFull].Apply(ToneBetweenOthers);
        const MVRECT part{10, 20, 77, 95};
        EXPECT_TRUE(Same(cpu.Render(kFull, part), device.Render(kFull, part)));
        // More than one launch shows that the part was really split into blocks; otherwise the
        // test would say little about mapping between them.
        EXPECT_GT(Layer().Launches()[kMapping], 1);
    });
}

TEST_F(OpenCLRender, NamesItsRecords) {
    const OclSession session({.nVendorID = 0x10DE});
    Desk desk(m_pictures, kDevice);
    SetProperty(desk.Engine(), PROPERTY_PERFORMANCE, 1);
    desk[kFull].Apply(ToneBetweenOthers);
    desk.Render(kFull);
    // Switched off before the records are read: those already made have to survive that.
    SetProperty(desk.Engine(), PROPERTY_PERFORMANCE, 0);

    std::vector<PerformanceRecord> records;
    g_PerformanceCenter.GetRecords(desk[kFull].ImageID(), kFull, records);
    std::set<std::string> names;
    for (const PerformanceRecord& record : records) names.insert(record.name);
    // Other names may occur as well. Tone is listed as work of the device, while white balance and
    // sharpness appear without the OCL mark, as this session leaves them to the processor.
    EXPECT_THAT(names, ::testing::IsSupersetOf({"(OCL) Run All Task", "(OCL) Total", "(OCL)Create Buffer",
                                                "(GE)(OCL) Tone", "(OCL) Tone", "(OCL) Get output buffer",
                                                "(GE) WhiteBalance", "Sharpness"}));
}

// Each call of these entries that a fresh engine makes for a picture fails once.
void ExpectEachFailureToBeTold(const Pictures& pictures, Editor::Tool tool, const Use& use, const Way& way,
                               std::initializer_list<const char*> entries) {
    SCOPED_TRACE(way);
    // Everything up to Start happens before the counting begins, in the first desk as in those
    // that fail. So call number i means the same call in each.
    const auto prepare = [&](Desk& desk) {
        desk.Choose(way);
        desk[kHalf].Apply(tool, use);
        desk[kHalf].Start();
    };
    Desk first(pictures, kDevice);
    prepare(first);
    Layer().Reset();
    const HostPicture expected = first.Render(kHalf);
    Counts calls = Layer().Calls();
    // The first desk lives to the end of the function, so its objects and pages are part of both
    // numbers. Anything above them later was left by a desk that failed.
    const int nLiving = Layer().LivingObjects();
    const size_t nPages = platform::PagesInUse();
    // Makes sure that the render really used the kind of memory that the way asks for.
    EXPECT_GT(calls[way.sharedMemory ? "clEnqueueSVMUnmap" : "clEnqueueUnmapMemObject"], 0);

    for (const char* const entry : entries) {
        // An entry that was called 3 times fails in turn after 0, 1 and 2 good calls. One that was
        // not called gives no round, so the same list serves plain and shared memory.
        for (int i = 0; i < calls[entry]; ++i) {
            SCOPED_TRACE(entry + (" after " + std::to_string(i)));
            Desk desk(pictures, kDevice);
            prepare(desk);
            Layer().FailAfter(entry, i);
            ::testing::internal::CaptureStderr();
            // The failure has to come back as an error code. What is written to stderr on the way
            // is caught to keep the test's output short.
            EXPECT_EQ(desk.Run(kHalf, desk.Output(kHalf)), PIXORA_E_OPENCL);
            ::testing::internal::GetCapturedStderr();
            EXPECT_EQ(Layer().LivingObjects(), nLiving);
            // The same desk renders again after its failure, so a half-made table or block that it
            // had kept would show. ASSERT ends the function at the first difference.
            ASSERT_TRUE(Same(expected, desk.Render(kHalf)));
        }
    }
    // Each failed desk is gone by now, so the number of pages has to be back where it was after
    // the first render.
    EXPECT_EQ(platform::PagesInUse(), nPages);
}

TEST_F(OpenCLRender, TellsEachFailureAndRecovers) {
    const OclSession session;
    // Each kind of memory has its own entries for allocating, mapping and setting arguments; the
    // list names both.
    for (const bool bShared : {false, true}) {
        ExpectEachFailureToBeTold(
            m_pictures, Tone, {},
            {.blocks = 2, .imageCache = true, .dataCache = true, .sharedMemory = bShared},
            {"clCreateBuffer", "clSVMAlloc", "clSetKernelArg", "clSetKernelArgSVMPointer",
             "clEnqueueNDRangeKernel", "clWaitForEvents", "clEnqueueMapBuffer", "clEnqueueSVMMap",
             "clEnqueueUnmapMemObject", "clEnqueueSVMUnmap"});
    }
}

// In three rows clarity has a first, a middle and a last band.
TEST_F(OpenCLRender, LeavesNothingOfAWholeLookHalfMade) {
    Pictures pictures = m_pictures;
    // The helper renders kHalf, so each size gets the tiny picture. It also keeps the many
    // repeated renders short.
    pictures.bySize.fill(Resized(m_pictures.bySize[kFull], 67, 3));
    const OclSession session;
    for (const bool bShared : {false, true}) {
        // Shared memory goes with version 4 and plain buffers with 8, so the two rounds also
        // differ in the kernels they can reach.
        ExpectEachFailureToBeTold(pictures, kWholeLook, {bShared ? 4 : 8},
                                  {.imageCache = true, .dataCache = true, .sharedMemory = bShared},
                                  {"clCreateBuffer", "clSVMAlloc", "clEnqueueNDRangeKernel",
                                   "clEnqueueMapBuffer", "clEnqueueSVMMap"});
    }
}

TEST_F(OpenCLRender, TakesTheRightRow) {
    constexpr uint32_t kIntel = 0x8086, kOther = 0x10DE;
    // Tool, version and vendor decide together: Light at version 6 runs GetLumi for kIntel but
    // stays on the processor for kOther.
    const struct {
        Editor::Tool tool;
        int32_t version;
        uint32_t nVendorID;
        const char* szKernel;  // null: the processor does it all
    } cases[] = {
        {Exposure, 7, kOther, kMapping},
        {Exposure, 5, kIntel, nullptr},
        {WhiteBalance, 8, kOther, "colorTemperature"},
        {WhiteBalance, 3, kIntel, nullptr},
        {Light, 5, kOther, "GradientMask2"},
        {Light, 3, kIntel, nullptr},
        {Light, 6, kIntel, "GetLumi"},
        {Light, 6, kOther, nullptr},
        {Light, 8, kOther, nullptr},
        {Sharpness, 8, kIntel, "ApplyNormalEdge"},
        {Sharpness, 8, kOther, nullptr},
        {Hsl, 8, kOther, "DoMappingHSV"},
        {Clarity, 8, kOther, "DoClarity_pipeline"},
        {Saturation, 8, kOther, "ApplySaturationProPhotoRGB_LAB"},
    };
    for (const auto& [tool, version, nVendorID, szKernel] : cases) {
        const OclSession session({nVendorID});
        const HostPicture picture = Render(kDevice, tool, {version});
        if (szKernel) {
            // Asks just whether the named kernel ran; others may have run beside it. Without a
            // name, no kernel may run at all, and the picture has to be the processor's.
            EXPECT_TRUE(Layer().Launches().contains(szKernel)) << szKernel;
        } else {
            EXPECT_EQ(Layer().Launches(), Counts());
            EXPECT_TRUE(Same(Render(kCpu, tool, {version}), picture));
        }
    }
}

TEST_F(OpenCLRender, BringsTheBlockBackForMasks) {
    const OclSession session;
    constexpr Editor::Tool kLook = All<WhiteBalance, Exposure, LocalExposure, Saturation>;
    EXPECT_TRUE(Same(Render(kCpu, kLook), Render(kDevice, kLook), 4));
    // The whole map is compared, so a kernel for either exposure would fail the test. The
    // processor does both, which means the block has to leave the device and return for
    // saturation.
    EXPECT_EQ(Layer().Launches(), (Counts{{"colorTemperature", 1}, {"ApplySaturationProPhotoRGB_LAB", 1}}));
}

TEST_F(OpenCLRender, GivesTheWholeLookOfTheProcessor) {
    const OclSession session;
    for (const int32_t version : {4, 8}) {
        Desk cpu(m_pictures, kCpu), device(m_pictures, kDevice);
        for (Desk* desk : {&cpu, &device}) (*desk)[kFull].Apply(kWholeLook, {version});
        const Picture expected = cpu[kFull].Render(), result = device[kFull].Render();
        size_t nBeyond = 0;
        for (size_t i = 0; i < result.pixels.size(); ++i)
            nBeyond += std::abs(expected.pixels[i] - result.pixels[i]) > 1;
        // At most one in a thousand colour samples may be off by more than 1: 400,000 bytes allow
        // 300.
        EXPECT_LE(nBeyond, result.pixels.size() / 4 * 3 / 1000);
    }
}

TEST_F(OpenCLRender, MapsNothingBetweenTwins) {
    const OclSession session;
    Render(kDevice, Tone);
    // A render with a single twin sets the measure. Four twins in a row may not map more often,
    // though they launch four kernels.
    const int nMaps = Layer().Maps();
    Layer().Reset();
    Render(kDevice, All<WhiteBalance, Tone, Exposure, Saturation>);
    EXPECT_EQ(Layer().Calls()["clEnqueueNDRangeKernel"], 4);
    EXPECT_LE(Layer().Maps(), nMaps);
}

TEST_F(OpenCLRender, HasNoSeamsInClarity) {
    const OclSession session;
    Pictures pictures = m_pictures;
    pictures.bySize[kFull] = Resized(m_pictures.bySize[kFull], PictureSide(6000), PictureSide(4000));
    // Made from the same picture, so the small copy shows what the large one shows, apart from the
    // grain added next.
    pictures.bySize[kHalf] = Resized(m_pictures.bySize[kFull], 60, 40);
    AddGrain(pictures.bySize[kFull]);
    Desk desk(pictures, kDevice);
    desk[kFull].Apply(Clarity);
    // The same desk gives the expected picture with the device switched off, so the settings
    // cannot differ between the two.
    SetProperty(desk.Engine(), PROPERTY_OPENCL, 0);
    const HostPicture expected = desk.Render(kFull);
    SetProperty(desk.Engine(), PROPERTY_OPENCL, 1);

    // A takes plain buffers, B shared memory, and C shared memory with g_bBroadwellOrSkylake set.
    for (const char mode : {'A', 'B', 'C'}) {
        SCOPED_TRACE(mode);
        g_bBroadwellOrSkylake = mode == 'C';
        desk.Choose({.workers = 3, .blocks = 3, .sharedMemory = mode != 'A'});
        Layer().Reset();
        EXPECT_TRUE(Same(expected, desk.Render(kFull), 1));
        // More than 24 launches over 3 blocks: at least one block is worked on in more than 8
        // pieces, so there are inner borders where a seam could show.
        EXPECT_GT(Layer().Launches()["DoClarity_pipeline"], 3 * 8);
        // Holds in both directions: C maps no buffer, while A and B have to. Shared memory alone
        // does not end the mapping.
        EXPECT_EQ(Layer().Calls()["clEnqueueMapBuffer"] == 0, mode == 'C');
        // A narrow strip has to match the same rows of the full picture, although its borders lie
        // elsewhere.
        const MVRECT nineRows{0, 0, PictureSide(6000), 9};
        EXPECT_TRUE(Same(CutOut(expected, nineRows), desk.Render(kFull, nineRows), 1));
    }
    g_bBroadwellOrSkylake = false;
}

TEST_F(OpenCLRender, KeepsNothingThatASwitchSpoils) {
    constexpr Editor::Tool kLook = All<Hsl, Light, Sharpness>;
    const OclSession session;
    const struct {
        bool bOpenCL;
        bool bShared;
        uint32_t nDevice;
        // The steps go through the processor, shared memory, another device and another amount,
        // one after the other on the same desk. The last returns to amount 1, where tables kept
        // from 0.5 would give a wrong picture.
        double amount;
    } steps[] = {{true, false, 0, 1}, {false, false, 0, 1}, {true, true, 0, 1},
                 {true, true, 1, 1},  {true, true, 1, 0.5}, {true, true, 1, 1}};
    Desk desk(m_pictures, kDevice);
    desk[kFull].Apply(kLook, {4});
    for (const auto& [bOpenCL, bShared, nDevice, amount] : steps) {
        UseDevice(desk.Engine(), nDevice);
        desk.Choose({.dataCache = true, .sharedMemory = bShared});
        SetProperty(desk.Engine(), PROPERTY_OPENCL, bOpenCL);
        desk[kFull].Drag({4, amount});
        Layer().Reset();
        const HostPicture picture = desk.Render(kFull);
        // After each change, the device has to build its table anew, exactly once; the processor's
        // step launches nothing.
        EXPECT_EQ(Layer().Launches()["UpdateMappingTable"], bOpenCL);
        Layer().Reset();
        EXPECT_TRUE(Same(picture, desk.Render(kFull)));
        EXPECT_EQ(Layer().Launches()["DoMappingHSV"], bOpenCL);
        // The second render changes nothing, so the mapping runs again but its table and the mask
        // of Light have to come from the cache.
        EXPECT_EQ(Layer().Launches()["UpdateMappingTable"] + Layer().Launches()["GradientMask2"], 0);
        // A desk without any past gives the picture that this one must reach.
        EXPECT_TRUE(Same(Render(bOpenCL ? kDevice : kCpu, kLook, {4, amount}), picture));
    }
}

TEST_F(OpenCLRender, GoesOnWhileOtherEnginesComeAndGo) {
    Layer().Reset();
    const HostPicture expected = Render(kCpu, Tone);
    {
        // Inside a scope of their own, so that the desks and their engines are gone when the
        // living objects are counted below.
        Desk desks[] = {{m_pictures, kDevice}, {m_pictures, kDevice}};
        std::atomic<int> nRendering = 2;
        const auto render = [&](Desk& desk) {
            desk[kFull].Apply(Tone);
            for (int i = 0; i < 40; ++i) EXPECT_TRUE(Same(expected, desk.Render(kFull)));
            --nRendering;
        };
        // Declared after the desks, the counter and the lambda, so the threads are joined before
        // any of these is destroyed.
        const std::jthread one(render, std::ref(desks[0])), other(render, std::ref(desks[1]));
        for (uint32_t i = 0; nRendering > 0; ++i) {
            const Reference<IPixora2> engine = CreateEngine(&DllGetClassObject);
            UseDevice(*engine, i);
            // The level goes 0, 0, 3, 3 and then starts again, while the device index changes each
            // round. Even and odd indices thus meet both levels.
            SetProperty(*engine, PROPERTY_OPENCL_LEVEL, i / 2 % 2 * 3);
        }
    }
    // Two desks with 40 renders each. The engines that come and go render nothing and add no
    // launch.
    EXPECT_EQ(Layer().Launches()[kMapping], 80);
    EXPECT_EQ(Layer().LivingObjects(), 0);
    // With the last engine gone no target is left; the render that follows has to set one up again
    // and brings the count to 81.
    EXPECT_FALSE(GetOclTarget());
    EXPECT_TRUE(Same(expected, Render(kDevice, Tone)));
    EXPECT_EQ(Layer().Launches()[kMapping], 81);
    // The short-lived engines have changed the level, which is global, so it is put back for the
    // tests that follow.
    g_nOCLDevVersion = 0;
}

}  // namespace
}  // namespace pixora::host
