// Each twin against the task that it stands in for.
#include <algorithm>
#include <cstring>

#include "effects/colour/black_white.h"
#include "effects/colour/hsl.h"
#include "effects/colour/hsl_opencl.h"
#include "effects/colour/white_balance.h"
#include "effects/detail/sharpness.h"
#include "effects/light/clarity.h"
#include "effects/light/light.h"
#include "effects/light/light_opencl.h"
#include "effects/light/saturation.h"
#include "effects/tone/exposure.h"
#include "effects/tone/tone.h"
#include "example_testing.h"
#include "opencl/memory_pool.h"
#include "opencl/opencl_testing.h"
#include "pipeline/all_tasks.h"
#include "pixel/hsv.h"
#include "pixel/pixel_testing.h"
#include "tasks/task_testing.h"

namespace pixora::host {
namespace {

using namespace testing;
using Pixels = GuardedPlane<uint16_t>;
using Counts = OclLayer::Counts;

// In levels of 65535.
struct Bound {
    int32_t nLargest = 0;
    double dMean = 1;
    bool bStrays = false;  // one sample in 10,000 may lie beyond it
};

struct Twin {
    std::string name;
    TaskList tasks;   // the last is the twin, those before measure for it
    Counts launches;  // the most for one block; each kernel runs
    Bound bound;
};

// GoogleTest finds this by argument type, and PrintToStringParamName makes the text part of the
// test's name. Names in the table must therefore be unique and hold just letters, digits and
// underscores.
void PrintTo(const Twin& twin, std::ostream* text) {
    *text << twin.name;
}

TaskList Exposure(int32_t version, double dExposure) {
    const auto setting = std::make_shared<CExposureSetting>();
    setting->eEffectVersion = version;
    setting->dExposure = dExposure;
    return {setting};
}

TaskList WhiteBalance(int32_t nTemperature, int32_t nTint) {
    return {TaskWith<CWhiteBalanceSetting>(TASK_WHITE_BALANCE, 4, 5000, 0, nTemperature, nTint, 1)};
}

TaskList Saturation(int32_t nSaturation) {
    return {TaskWith<CSaturationSetting>(TASK_SATURATION, 3, nSaturation)};
}

// Both tasks get the same values. The first gathers the statistics for the second, so their order
// matters, and RunTasks keeps one rig for the pair.
TaskList Sharpness(int32_t nAmount, float fRadius, int32_t nDetail = 0, int32_t nMask = 0,
                   int32_t nMode = 0) {
    const auto task = [&](TaskID id) {
        return TaskWith<CSharpenSetting>(id, 3, nAmount, fRadius, 8, nDetail, nMask, nMode, 0);
    };
    return {task(TASK_SHARPNESS_INFO), task(TASK_SHARPNESS)};
}

// Sliders of all sizes and both signs, up to nReach.
void Scatter(int32_t (&nSliders)[8], int32_t nReach, int32_t nFirst = 0) {
    // With nReach 200 and nFirst 0 the sliders become 200, -200, 70, -100, 0, 160, -30, -140.
    // Division cuts towards zero, so a reach of 5 turns -15 percent into 0. A negative reach swaps
    // the signs.
    constexpr int32_t kPercent[] = {100, -100, 35, -50, 0, 80, -15, -70};
    for (int i = 0; i < 8; ++i) nSliders[i] = nReach * kPercent[(i + nFirst) % 8] / 100;
}

TaskList BlackWhite(int32_t nReach) {
    const auto setting = std::make_shared<CBWSetting>();
    Scatter(setting->nLevels, nReach);
    return {setting};
}

// The offsets 1 and 5 keep the three sliders of a band apart: at a reach of 100 each, band 0 gets
// hue 100, saturation -100 and luminance 80.
TaskList Hsl(int32_t nHue, int32_t nSaturation, int32_t nLuminance, int32_t nMaster) {
    const auto setting = std::make_shared<CHSVSetting>();
    Scatter(setting->nHue, nHue);
    Scatter(setting->nSaturation, nSaturation, 1);
    Scatter(setting->nLuminance, nLuminance, 5);
    setting->nMasterSaturation = nMaster;
    return {setting};
}

// The order matters: without the first task, TASK_LIGHT answers E_POINTER, as the test of refusals
// below expects for versions 4 and 8.
TaskList Light(int32_t version, int32_t nRecovery, int32_t nFillLight) {
    const auto information = std::make_shared<CLightInfoSetting>();
    information->eEffectVersion = version;
    return {information, TaskWith<CLightDetailSetting>(TASK_LIGHT, version, nRecovery, nFillLight)};
}

TaskList Clarity(int32_t nClarity) {
    return {TaskWith<CClaritySetting>(TASK_CLARITY, 3, nClarity)};
}

// The launch lists pin the route of a case as well as its result: saturation above 0 goes through
// LAB and below 0 through LUV, light 4 and 5 through the mask kernels, light 6 and 8 through the
// filter kernels. With hue alone, HSL draws no curves.
const std::vector<Twin>& Twins() {
    const Counts mapping{{"DoMappingAvoidHueShiftEX_Fast", 1}}, balance{{"colorTemperature", 1}};
    const Counts lab{{"ApplySaturationProPhotoRGB_LAB", 1}}, luv{{"ApplySaturationProPhotoRGB_LUV", 1}};
    const Counts edges{
        {"ProPhotoRGB48toLAB", 2}, {"GetSharpenessInfo_Accelerator_ROIProc", 1}, {"ApplyNormalEdge", 1}};
    // Sharpening is the edge kernels plus the conversion back from LAB. The case with mode 2 keeps
    // the shorter list, so a conversion there fails the test.
    Counts sharpening = edges;
    sharpening["LABToProPhotoRGB48"] = 1;
    const Counts grey{{"DoMappingBW", 1}}, hsl{{"UpdateMappingTable", 1}, {"DoMappingHSV", 1}};
    const Counts mask{{"GetLuminance", 1},       {"Blur_Horizontal_Gray_sub_sum", 1},
                      {"Blur_Vertical_Gray", 3}, {"GradientMask1", 3},
                      {"GradientMask2", 1},      {"DoMappingWeightAndSaturationEx", 1}};
    const Counts filter{{"GetLumi", 1}, {"ProcessImage_If", 1}, {"ReintroduceColor", 1}};
    const Counts bands{{"DoClarity_pipeline", 16}};
    // The bound of HSL keeps the default mean of 1 and lets a few samples pass 16 levels. That of
    // light permits no strays and asks for a mean below 0.1.
    const Bound ofHsl{.nLargest = 16, .bStrays = true}, ofLight{16, 0.1};
    static const std::vector<Twin> twins{
        {"tone_weak", {TaskWith<CToneSetting>(TASK_TONE, 6, 5, -3, 2, 4)}, mapping},
        {"tone_extreme", {TaskWith<CToneSetting>(TASK_TONE, 7, 100, 100, -100, 100)}, mapping},
        {"tone_8", {TaskWith<CToneSetting>(TASK_TONE, 8, -100, -100, 100, -100)}, mapping},
        {"exposure_weak", Exposure(6, -0.1), mapping},
        {"exposure_extreme", Exposure(6, 12), mapping},
        {"exposure_8_weak", Exposure(8, 0.2), mapping},
        {"exposure_8_extreme", Exposure(8, -5), mapping},
        {"exposure_of_camera",
         {TaskWith<CCameraCorrectExpSetting>(TASK_CAMERA_CORRECT_EXPOSURE, 8, 0.7)},
         mapping},
        {"white_balance_weak", WhiteBalance(5100, 3), balance, {1}},
        {"white_balance_warm", WhiteBalance(50000, 300), balance, {1}},
        {"white_balance_cold", WhiteBalance(2000, -300), balance, {1}},
        {"saturation_weak", Saturation(5), lab, {2}},
        {"saturation_extreme", Saturation(100), lab, {2}},
        {"saturation_less", Saturation(-5), luv, {2}},
        {"saturation_none", Saturation(-100), luv, {2}},
        {"sharpness_weak", Sharpness(5, 1, 30), sharpening, {2}},
        {"sharpness_extreme", Sharpness(100, 15, 0, 40), sharpening, {2}},
        {"sharpness_view", Sharpness(50, 3, 10, 60, 2), edges, {2}},
        {"black_white_neutral", BlackWhite(0), grey},
        {"black_white_weak", BlackWhite(10), grey},
        {"black_white_extreme", BlackWhite(200), grey},
        {"hsl_hue", Hsl(100, 0, 0, 0), {{"DoMappingHSV", 1}}},
        {"hsl_weak", Hsl(0, 10, 0, 5), hsl, ofHsl},
        {"hsl_extreme", Hsl(-100, 100, 100, 100), hsl, ofHsl},
        {"hsl_pale", Hsl(0, 0, -100, -100), hsl, ofHsl},
        {"light_4_weak", Light(4, 5, 10), mask, ofLight},
        {"light_4_extreme", Light(4, 100, 100), mask, ofLight},
        {"light_5_reversed", Light(5, -100, -100), mask, ofLight},
        {"light_6_weak", Light(6, -5, 10), filter, ofLight},
        {"light_6_extreme", Light(6, 100, 100), filter, ofLight},
        {"light_8_weak", Light(8, 10, -5), filter, ofLight},
        {"light_8_extreme", Light(8, 100, 100), filter, ofLight},
        {"clarity_weak", Clarity(-5), bands, {1}},
        {"clarity_extreme", Clarity(100), bands, {1}},
    };
    return twins;
}

Pixels Noise(int32_t width, int32_t height) {
    return Pixels(width, height, 4, 12).FillWithNoise(width);
}

// What neither noise nor a photo has: black, white, pure colours, and equal samples in every order.
Pixels Extremes() {
    constexpr uint16_t kLevels[] = {0, 1, 2, 255, 4096, 32767, 32768, 65534, 65535};
    constexpr int32_t kCount = std::size(kLevels);
    // Makes 81 by 9 pixels, one for each of the 729 ordered triples of the nine levels. At x 12, y
    // 4 the first three samples are 255, 1 and 4096. The fourth keeps its noise.
    Pixels pixels = Noise(kCount * kCount, kCount);
    for (int32_t y = 0; y < kCount; ++y) {
        for (int32_t x = 0; x < kCount * kCount; ++x)
            std::ranges::copy(std::array{kLevels[x % kCount], kLevels[x / kCount], kLevels[y]},
                              &pixels.At(x, y));
    }
    return pixels;
}

Pixels Portrait() {
    const Picture picture = LoadSample(kPortrait, 301);
    WorkingPicture working;
    EXPECT_EQ(MakeWorkingPicture(Describe(picture), working), S_OK);
    Pixels pixels(picture.width, picture.height);
    PixelBuffer buffer = BufferOf(pixels.View());
    EXPECT_EQ(ReadHostRows(working.rows, buffer.Rect(), buffer), S_OK);
    return pixels;
}

// The offset of the view in its block. Framed adds 2 columns on the right and 1 row below, and
// ExpectWithin repeats those two numbers, so they have to change together.
constexpr int32_t kLeft = 3, kTop = 2;

// A larger block around a picture.
Pixels Framed(const Pixels& picture) {
    const Plane<const uint16_t> inner = picture.View();
    // A picture of 1 by 1 gives a block of 6 by 4 with the pixel at column 3, row 2. The noise
    // must repeat for equal sizes, since blocks that were framed separately are compared.
    Pixels block = Noise(inner.width + kLeft + 2, inner.height + kTop + 1);
    CopyPlane(inner,
              BufferOf(block.View()).Sub({kLeft, kTop, kLeft + inner.width, kTop + inner.height}).View());
    return block;
}

struct Outcome {
    // The result of the last task, as each one that runs overwrites it.
    HRESULT hr = S_OK;
    Pixels block;
    SharpnessInfo statistics;
};

// Runs the tasks on a view inside a larger block, on the processor if there is no pool.
Outcome RunTasks(const TaskList& tasks, Pixels picture, CMemoryPool* pPool = nullptr) {
    Outcome outcome{.block = Framed(picture)};
    const Plane<uint16_t> result = outcome.block.View();
    // Without a pool the plane is a view of the outcome's own memory, so the tasks write the
    // result there and no copy is needed. With a pool it is filled before the tasks and read back
    // after them.
    const auto block =
        pPool ? pPool->AllocPlane<uint16_t>(result.width, result.height, 4) : OclPlane<uint16_t>{result};
    if (pPool) {
        pPool->ToHost(block.first);
        CopyPlane<uint16_t>(result, block);
    }
    // The source describes the bare picture, and its size then cuts the view out of the block. The
    // tasks read and write that view in place.
    SourceInfo source = TaskRig::SourceOf(BufferOf(picture.View()));
    source.render.pOpenCL = pPool;
    PixelBuffer view =
        BufferOf(block).Sub({kLeft, kTop, kLeft + source.nMasterWidth, kTop + source.nMasterHeight});

    // The light of a few pixels cannot be measured.
    static Pixels measured = Portrait();
    // One rig serves the whole list, so that figures left in its services by one task reach the
    // next. TwinRows::None keeps the twins out of the processor's run.
    TaskRig rig(AllTasks(), pPool ? TwinRows::All : TwinRows::None);
    for (const auto& task : tasks) {
        // TASK_LIGHT_INFO gets the portrait in both runs, whatever picture is tested, so the light
        // task starts from measurements of the same pixels.
        outcome.hr = task->eTaskID == TASK_LIGHT_INFO ? rig.Run(*task, BufferOf(measured.View()))
                                                      : rig.Run(*task, source, view, view);
    }
    if (pPool) {
        pPool->ToHost(block.first);
        CopyPlane<uint16_t>(block, result);
    }
    outcome.statistics = rig.services.buffer.Get<SharpnessInfoData>().sharpnessInfo;
    return outcome;
}

void ExpectWithin(const Bound& bound, Plane<const uint16_t> a, Plane<const uint16_t> b) {
    int32_t nBeyond = 0, nLargest = 0, nChangedBeside = 0, nSamples = 0;
    double dSum = 0;
    for (int32_t y = 0; y < a.height; ++y) {
        for (int32_t i = 0; i < a.width * 4; ++i) {
            const int32_t difference = std::abs(a.Row(y)[i] - b.Row(y)[i]);
            // True for the three colour samples of a pixel in the view. In the 6 by 4 block of a
            // single pixel these are samples 12 to 14 of row 2; sample 15 is its alpha.
            const bool bColourOfView =
                i % 4 < 3 && y >= kTop && y < a.height - 1 && i / 4 >= kLeft && i / 4 < a.width - 2;
            nSamples += bColourOfView;
            nChangedBeside += !bColourOfView && difference;
            nBeyond += difference > bound.nLargest;
            nLargest = std::max(nLargest, difference);
            dSum += difference;
        }
    }
    EXPECT_EQ(nChangedBeside, 0) << "alpha, or pixels outside the view";
    // Whole-number division gives small pictures no strays: 81 by 9 has 2187 colour samples and
    // may have none, while 333 by 257 has 256743 and may have 25.
    EXPECT_LE(nBeyond, bound.bStrays ? nSamples / 10000 : 0) << "by up to " << nLargest;
    EXPECT_LT(dSum / nSamples, bound.dMean);
}

void ExpectAsOnTheProcessor(const Twin& twin, const Pixels& picture, const OclTarget& target) {
    SCOPED_TRACE(twin.name + ", " + Text(picture.View().Rect()) +
                 (target.bSharedMemory ? ", shared memory" : ""));
    CMemoryPool pool(target);
    // Clears the counters, so that the launches read below belong to these two runs. A kernel
    // started by the processor's run would be counted as well.
    Layer().Reset();
    const Outcome cpu = RunTasks(twin.tasks, picture), device = RunTasks(twin.tasks, picture, &pool);
    EXPECT_EQ(cpu.hr, S_OK);
    EXPECT_EQ(device.hr, S_OK);
    ExpectWithin(twin.bound, cpu.block.View(), device.block.View());

    // These figures must match exactly, even where the bound lets pixels differ. std::to_array
    // turns the C array into one that the tuple compares element by element.
    const auto counted = [](const SharpnessInfo& info) {
        return std::tuple(info.nMaxEdge, info.nMinEdge, std::to_array(info.nRangeNumber), info.nPivot,
                          info.dBound);
    };
    EXPECT_EQ(counted(cpu.statistics), counted(device.statistics));
    // Not const, because operator[] adds a missing kernel with a count of 0, which the lower limit
    // of 1 then rejects. The sizes are compared first, before such an entry can change them;
    // together the checks leave no room for an unlisted kernel.
    Counts launches = Layer().Launches();
    EXPECT_EQ(launches.size(), twin.launches.size());
    for (const auto& [kernel, nMost] : twin.launches)
        EXPECT_TRUE(IsWithin(launches[kernel], 1, nMost)) << kernel;
}

class TwinTest : public ::testing::TestWithParam<Twin> {};

TEST_P(TwinTest, EqualsTheProcessor) {
    const OclSession session;
    for (const Pixels& picture : {Portrait(), Extremes(), Noise(333, 257), Noise(1, 1), Noise(5, 130),
                                  Noise(131, 7), Noise(17, 5), Noise(700, 9)}) {
        for (const int32_t nLevel : {0, 3})
            ExpectAsOnTheProcessor(GetParam(), picture, session.Select(nLevel));
    }
}

// That device has no shared memory, whatever the level asks for.
using SimulatedTwinTest = TwinTest;
// The alias gives these tests a suite name of their own, so they can be instantiated with the
// shorter list. Oclgrind simulates an OpenCL device and reports accesses outside a buffer.
TEST_P(SimulatedTwinTest, StaysInsideItsBuffers) {
    OnOclgrind([](const OclSession& session) {
        ExpectAsOnTheProcessor(GetParam(), Noise(67, 45), session.Select(3));
    });
}

// The curves of HSL take it many seconds, so it draws only those of the case that has them all.
std::vector<Twin> SimulatedTwins() {
    std::vector<Twin> twins = Twins();
    // Goes by name, so the two strings have to follow a renaming in Twins. hsl_hue may stay, as it
    // does not start UpdateMappingTable.
    std::erase_if(twins, [](const Twin& twin) { return twin.name == "hsl_weak" || twin.name == "hsl_pale"; });
    return twins;
}

INSTANTIATE_TEST_SUITE_P(OpenCL, TwinTest, ::testing::ValuesIn(Twins()), ::testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(OpenCL, SimulatedTwinTest, ::testing::ValuesIn(SimulatedTwins()),
                         ::testing::PrintToStringParamName());

// Checks the device against fixed numbers instead of a run on the processor, so a change made to
// both alike still shows.
TEST(OpenCLTwins, GiveKnownColours) {
    using Rgb = std::array<uint16_t, 3>;
    const struct {
        TaskList tasks;
        Rgb in, out;
        int32_t nBound = 0;
    } cases[] = {
        {{TaskWith<CToneSetting>(TASK_TONE, 6, 20, -10, 15, 25)},
         {30000, 20000, 10000},
         {39828, 26948, 14067}},
        {{TaskWith<CToneSetting>(TASK_TONE, 7, 20, -10, 15, 25)},
         {30000, 20000, 10000},
         {39828, 26948, 14067}},
        {{TaskWith<CToneSetting>(TASK_TONE, 8, 20, -10, 15, 25)},
         {30000, 20000, 10000},
         {40172, 27151, 14130}},
        {Exposure(6, 1), {10000, 10000, 10000}, {26766, 26766, 26766}},
        {Exposure(8, 1), {10000, 10000, 10000}, {23337, 23337, 23337}},
        {WhiteBalance(6500, 0), {20000, 20000, 20000}, {25407, 24067, 18685}, 1},
        {Saturation(50), {30000, 20000, 10000}, {33793, 18463, 5952}, 2},
        {Saturation(-50), {30000, 20000, 10000}, {26557, 21390, 16226}, 2},
    };
    const OclSession session;
    CMemoryPool pool(session.Select());
    for (const auto& [tasks, in, out, nBound] : cases) {
        Pixels pixel(1, 1);
        // Samples are stored blue first, so red 30000, green 20000, blue 10000 goes in as 10000,
        // 20000, 30000. The loop below reads sample 2 - c to turn the order back.
        std::ranges::reverse_copy(in, &pixel.At(0, 0));
        Layer().Reset();
        Pixels result = RunTasks(tasks, pixel, &pool).block;
        // One kernel must have run, which shows that the device made the result.
        EXPECT_EQ(Layer().Launches().size(), 1u);
        for (int c = 0; c < 3; ++c)
            EXPECT_NEAR(result.At(kLeft, kTop, 2 - c), out[c], nBound) << "task " << tasks[0]->eTaskID;
    }
}

TEST(OpenCLTwins, RefuseAndPassOverWhatTheProcessorDoes) {
    // The last two cases pass the light task without the one that measures for it. Sharpening with
    // mode 5 is accepted, yet has to leave the pixels as they were.
    const std::pair<TaskList, HRESULT> cases[] = {
        {Saturation(101), S_FALSE},
        {Clarity(101), S_FALSE},
        {Hsl(0, 0, 0, 101), S_FALSE},
        {Light(4, 101, 0), S_FALSE},
        {Sharpness(101, 2), E_INVALIDARG},
        {Sharpness(50, 0), E_INVALIDARG},
        {Sharpness(50, 2, -1), E_INVALIDARG},
        {Sharpness(50, 2, 0, 101), E_INVALIDARG},
        {Sharpness(50, 2, 0, 0, 5), S_OK},
        {{Light(4, 50, 50).back()}, E_POINTER},
        {{Light(8, 50, 50).back()}, E_POINTER},
    };
    const OclSession session;
    CMemoryPool device(session.Select());
    const Pixels picture = Noise(40, 30);
    for (const auto& [tasks, hr] : cases) {
        for (CMemoryPool* const pPool : {static_cast<CMemoryPool*>(nullptr), &device}) {
            const Outcome outcome = RunTasks(tasks, picture, pPool);
            EXPECT_EQ(outcome.hr, hr) << "task " << tasks.back()->eTaskID;
            // Whether refused or passed over, a task must leave the whole block as it was, with
            // its frame and alpha.
            EXPECT_TRUE(outcome.block == Framed(picture));
        }
    }
}

TEST(OpenCLTwins, LeaveTheBlueOfRawPicturesAlone) {
    const OclSession session;
    CMemoryPool pool(session.Select());
    const auto balanced = [&](PictureSource eSource, TwinRows twins) {
        Pixels picture = Noise(40, 30);
        PixelBuffer buffer = BufferOf(picture.View());
        std::memcpy(buffer.byHostData.data(), &eSource, sizeof(eSource));
        SourceInfo source = TaskRig::SourceOf(buffer);
        // The pool is present with either choice of rows, so the rows alone decide whether the
        // twin does the work.
        source.render.pOpenCL = &pool;
        EXPECT_EQ(TaskRig(AllTasks(), twins).Run(*WhiteBalance(20000, 0)[0], source, buffer, buffer), S_OK);
        return picture;
    };
    EXPECT_TRUE(balanced(SOURCE_RAW, TwinRows::All) == balanced(SOURCE_RAW, TwinRows::None));
    // Gives the check above its meaning: if a raw picture came out like one of the default source,
    // equal results would not show that the twin heeds the source.
    EXPECT_FALSE(balanced(SOURCE_RAW, TwinRows::All) == balanced({}, TwinRows::All));
}

TEST(OpenCLTwins, MakeTheMaskOfLightBitForBit) {
    const OclSession session;
    CMemoryPool pool(session.Select());
    for (Pixels picture : {Portrait(), Noise(333, 257)}) {
        const PixelBuffer in = BufferOf(picture.View());
        // The mask starts as a copy of expected, so samples that neither call writes are equal and
        // a difference comes from what the calls wrote.
        Pixels expected(in.nWidth, in.nHeight, 1), mask = expected;
        ASSERT_EQ(GetLumiGradientMask4(in, {2, 9, 40}, -1.3f, BufferOf(expected.View())), S_OK);
        ASSERT_EQ(GetLumiGradientMask_OCL(pool, in, {2, 9, 40}, -1.3f, BufferOf(mask.View())), S_OK);
        EXPECT_TRUE(mask == expected);
    }
}

TEST(OpenCLTwins, DrawTheCurvesOfHslWithinOne) {
    std::vector<CurvePivots> curves;
    // Three groups, three curves, six sliders and three bands give 162 curves, the neutral slider
    // and both signs among them.
    for (const HslGroup eGroup : {HSL_SATURATION, HSL_LUMINANCE, HSL_MASTER}) {
        for (const HslCurve eCurve : {HSL_SATURATION_CURVE, HSL_VALUE_CURVE, HSL_BRIGHT_SATURATION_CURVE}) {
            for (const int32_t nSlider : {-100, -50, -1, 0, 37, 100}) {
                for (const int32_t nBand : {0, 3, 7})
                    curves.push_back(GetHslPivots(eGroup, eCurve, nBand, nSlider));
            }
        }
    }
    const OclSession session;
    CMemoryPool pool(session.Select());
    // One row for each curve, with kHsvFull + 1 columns so that both 0 and kHsvFull have an entry.
    Pixels tables(kHsvFull + 1, static_cast<int32_t>(curves.size()), 1);
    ASSERT_EQ(UpdateMappingTable_OCL(pool, curves, tables.View()), S_OK);
    for (size_t i = 0; i < curves.size(); ++i) {
        // The signed parameters matter: the drawn values are unsigned, and 3 minus 4 would wrap to
        // a huge number instead of giving -1.
        const auto isNear = [](int32_t a, int32_t b) { return std::abs(a - b) <= 1; };
        const std::vector<uint32_t> expected = curves[i].Draw(kHsvFull);
        EXPECT_TRUE(std::equal(expected.begin(), expected.end(), tables.View().Row(i), isNear))
            << "curve " << i;
    }
}

}  // namespace
}  // namespace pixora::host
