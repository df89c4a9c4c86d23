/*
 * Checks the older calls through the interface that a host uses. The fixture makes an engine for
 * each test and lists the two-buffer methods, each bound to a record that passes and paired with
 * the code it should answer; the copy and refusal tests run over that list. Curves and colour
 * temperatures are compared with fixed numbers, histograms with a plain count made here. The table
 * and its boundary start at -1, so entries that a call left alone can be told from those it wrote.
 */
#include <cmath>
#include <functional>
#include <numeric>

#include "com/engine_testing.h"
#include "runtime/kernel_testing.h"

namespace pixora {
namespace {

using namespace testing;

template <class Sample>
BufferData Describe(GuardedPlane<Sample>& picture) {
    constexpr int32_t kBytes = sizeof(Sample);
    const Plane<Sample> plane = picture.View();
    // The plane counts its stride in samples and BufferData in bytes, hence the factor.
    return {{reinterpret_cast<uint8_t*>(plane.first)},
            {plane.width, plane.height, static_cast<int32_t>(plane.stride) * kBytes, 8 * kBytes,
             std::numeric_limits<Sample>::max(), kBytes == 1 ? PF_BGRA32 : PF_BGRA64}};
}

class Older : public ::testing::Test {
protected:
    using Pair = std::function<HRESULT(const BufferData*, const BufferData*)>;
    struct Method {
        Pair call;
        HRESULT hr;
    };

    // Turns a method of the interface into a call that needs only the two buffers. type_identity_t
    // keeps the trailing arguments out of deduction, so the method's signature alone fixes their
    // types and a plain 1 converts to int32_t.
    template <class Record, class... More>
    Method Of(HRESULT (IBasicAdjustCtrl::*method)(const BufferData*, const BufferData*, const Record*,
                                                  More...),
              HRESULT hr, std::type_identity_t<More>... more) {
        Record record;
        // Records with adjustments are refused at nCount 0, so they get one.
        if constexpr (requires { record.adjustments; }) record.nCount = 1;
        // The lambda holds its own copy of the record, so the address passed on stays good after
        // Of has returned.
        return {[=, this](auto* in, auto* out) { return (m_pOlder->*method)(in, out, &record, more...); },
                hr};
    }

    std::vector<Method> Methods() {
        using I = IBasicAdjustCtrl;
        // RunAllTask, last in the list, is expected to answer S_OK because the tests that use this
        // list push no task.
        return {Of(&I::AdjustWhiteBalance, E_NOTIMPL),
                Of(&I::AdjustToneSetting, E_NOTIMPL),
                Of(&I::AdjustToneLevel, E_NOTIMPL),
                Of(&I::AdjustClarity, E_NOTIMPL),
                Of(&I::AdjustHSLColor, E_NOTIMPL),
                Of(&I::CropRotate, E_NOTIMPL),
                Of(&I::RemoveNoise, E_NOTIMPL),
                Of(&I::SetSharpeness, E_NOTIMPL, 1),
                Of(&I::ApplyVignetteEffect, E_NOTIMPL),
                Of(&I::SetBlackWhite, E_NOTIMPL),
                Of(&I::SpotRemove, E_NOTIMPL),
                Of(&I::WhiteBalanceEffect, E_NOTIMPL),
                Of(&I::ToneEffect, E_NOTIMPL),
                Of(&I::ClarityEffect, E_NOTIMPL),
                Of(&I::LevelEffect, E_NOTIMPL),
                Of(&I::VignetteEffect, E_NOTIMPL),
                Of(&I::HSLColorEffect, E_NOTIMPL),
                Of(&I::BlackWhiteEffect, E_NOTIMPL),
                Of(&I::SharpnessEffect, E_NOTIMPL),
                Of(&I::SpotRemoveEffect, E_NOTIMPL),
                Of(&I::GradientEffect, E_NOTIMPL),
                Of(&I::BrushEffect, E_NOTIMPL, &m_points),
                Of(&I::RedEyeRecovery, S_OK),
                Of(&I::RedEyeRecoveryEffect, S_OK),
                {[this](auto* in, auto* out) { return m_pEngine->RunAllTask(in, out); }, S_OK}};
    }

    template <class In, class Out>
    void ExpectCopies(int32_t shift) {
        const auto source = GuardedPlane<In>(37, 21, 4, 6).FillWithNoise();
        GuardedPlane<Out> expected(37, 21, 4, 14);
        for (int32_t y = 0; y < 21; ++y) {
            // Going down to 8 bits the high byte stays, 0xABCD becoming 0xAB. Going up the number
            // itself is kept, so 200 stays 200 and is not stretched to the wider range.
            for (int32_t i = 0; i < 4 * 37; ++i) expected.View().Row(y)[i] = source.View().Row(y)[i] >> shift;
        }
        for (const Method& method : Methods()) {
            // Input and output are fresh for each method, or one that wrote nothing would pass on
            // its predecessor's copy.
            auto input = source;
            GuardedPlane<Out> output(37, 21, 4, 14);
            BufferData in = Describe(input), out = Describe(output);
            // The expected picture is complete, so a region that covers only part of it must not
            // limit the copy.
            in.rectROI = out.rectROI = {3, 4, 10, 12};
            EXPECT_EQ(method.call(&in, &out), method.hr);
            // Used as its own output, the picture must come through unchanged and the code must be
            // the same.
            EXPECT_EQ(method.call(&in, &in), method.hr);
            EXPECT_TRUE(output == expected && input == source);
        }
    }

    HRESULT Curve(const ChannelSetting& curve) { return m_pOlder->GetToneCurveInfo(&curve, &m_mapping); }

    // Members are initialised in the order they stand: m_pOlder needs m_pEngine, and m_mapping
    // needs the address of m_table's entries. For the same reason m_table must not be resized.
    const EnginePtr m_pEngine = MakeEngine();
    IBasicAdjustCtrl* const m_pOlder = m_pEngine.get();
    const BrushPointList m_points{};
    std::vector<int32_t> m_table = std::vector(65536, -1);
    ToneMappingInfo m_mapping{m_table.data(), -1};
    const ChannelSetting m_lifted{.nPointCount = 3, .fPointX = {0, 0.5f, 1}, .fPointY = {0, 0.6f, 1}};
    double m_dTemperature = 0, m_dTint = 9;
};

TEST_F(Older, EveryMethodLeavesACopyAndAnswersItsCode) {
    ExpectCopies<uint8_t, uint8_t>(0);
    ExpectCopies<uint16_t, uint16_t>(0);
    ExpectCopies<uint16_t, uint8_t>(8);
    ExpectCopies<uint8_t, uint16_t>(0);
}

TEST_F(Older, WritesNothingIntoAnOutputThatDoesNotServe) {
    // The input has 16 bits and the output 8, which the boundary case needs: between equal formats
    // CopyPicture does not look at boundaries. The stride of 78 is too short for either, as 20
    // pixels take 160 and 80 bytes.
    auto input = GuardedPlane<uint16_t>(20, 10).FillWithNoise();
    GuardedPlane<uint8_t> output(20, 10);
    const auto untouched = output;
    const struct {
        std::function<void(BufferData&)> spoil;
        HRESULT hr;  // S_FALSE: only a success fails
    } cases[] = {{[](auto& b) { b.nWidth = 19; }, S_FALSE},
                 {[](auto& b) { b.nHeight = 9; }, S_FALSE},
                 {[](auto& b) { b.pBuffer = nullptr; }, E_FAIL},
                 {[](auto& b) { b.ePixelFormat = PF_GRAY8; }, E_FAIL},
                 {[](auto& b) { b.ePixelFormat = PF_BGR24; }, E_FAIL},
                 {[](auto& b) { b.nWidth = 0; }, E_INVALIDARG},
                 {[](auto& b) { b.nStride = 78; }, E_INVALIDARG},
                 {[](auto& b) { b.nChannelBoundary = 0; }, E_INVALIDARG}};
    for (const Method& method : Methods()) {
        for (const auto& c : cases) {
            for (const int spoiled : {0, 1}) {
                BufferData buffers[] = {Describe(input), Describe(output)};
                c.spoil(buffers[spoiled]);
                // S_FALSE in the table stands for differing sizes: a method with a failing code
                // keeps it, and one that would answer S_OK gives E_FAIL.
                const HRESULT hr = c.hr != S_FALSE ? c.hr : FAILED(method.hr) ? method.hr : E_FAIL;
                EXPECT_EQ(method.call(&buffers[0], &buffers[1]), hr) << &c - cases;
            }
        }
        const BufferData out = Describe(output);
        EXPECT_EQ(method.call(nullptr, &out), E_POINTER);
        EXPECT_EQ(method.call(&out, nullptr), E_POINTER);
    }
    const BufferData in = Describe(input), out = Describe(output);
    const GradientEffectSetting noGradients{.nCount = 0};
    const BrushEffectSetting tooManyBrushes{.nCount = 24};
    EXPECT_EQ(m_pOlder->GradientEffect(&in, &out, &noGradients), E_INVALIDARG);
    EXPECT_EQ(m_pOlder->BrushEffect(&in, &out, &tooManyBrushes, &m_points), E_INVALIDARG);
    EXPECT_EQ(m_pOlder->RedEyeRecovery(&in, &out, nullptr), E_POINTER);
    // One comparison at the end is enough, as none of the calls above may touch the output.
    EXPECT_TRUE(output == untouched);
}

TEST_F(Older, RunAllTaskTellsOfTasksThatItLeftOutAndKeepsTheList) {
    const HostPixels input(8, 8, 77);
    const auto info = std::make_unique<TrTaskInfo>();
    info->toneSetting.nContrast = 10;
    // The third push brings a tone task and turns the answer to S_FALSE; a later red-eye task does
    // not turn it back.
    const std::pair<TaskID, HRESULT> pushes[] = {{TASK_RED_EYE_RECOVERY, S_OK},
                                                 {TASK_RED_EYE_RECOVERY, S_OK},
                                                 {TASK_TONE, S_FALSE},
                                                 {TASK_RED_EYE_RECOVERY, S_FALSE}};
    const auto list = [&] {
        std::vector<TaskID> tasks;
        const auto read = std::make_unique<TrTaskInfo>();
        while (m_pEngine->GetTask(tasks.size(), read.get()) == S_OK) tasks.push_back(read->eTaskID);
        return tasks;
    };
    for (const auto& [task, hr] : pushes) {
        info->eTaskID = task;
        ASSERT_EQ(m_pEngine->PushTask(info.get()), S_OK);
        const auto pushed = list();
        const HostPixels output(8, 8);
        EXPECT_EQ(m_pEngine->RunAllTask(&input, &output), hr);
        // The tone task asks for a contrast of 10, so equal pixels show that it was not carried
        // out.
        EXPECT_EQ(output.pixels, input.pixels);
        EXPECT_EQ(list(), pushed);
    }
    // Without this, the comparison of lists would also hold if GetTask never gave a task.
    EXPECT_GE(list().size(), std::size(pushes));
}

TEST_F(Older, DrawsToneCurves) {
    ChannelSetting narrow = m_lifted;
    narrow.nMaxValue = 255;
    ASSERT_EQ(Curve(narrow), S_OK);
    EXPECT_EQ(m_mapping.nChannelBoundary, 255);
    EXPECT_NEAR(m_table[64], 81, 1);
    EXPECT_NEAR(m_table[128], 153, 1);
    // A boundary of 255 fills entries 0 to 255 and leaves the other 65280 at -1. This must come
    // before the wide curve, which writes the whole table.
    EXPECT_EQ(std::ranges::count(m_table, -1), 65536 - 256);

    ASSERT_EQ(Curve(m_lifted), S_OK);
    EXPECT_EQ(m_mapping.nChannelBoundary, 65535);
    // A natural cubic spline through (0, 0), (0.5, 0.6) and (1, 1) is 0.31875 at a quarter, and
    // 0.31875 x 65535 is about 20889. Straight lines would give 0.3, about 19660.
    EXPECT_NEAR(m_table[16384], 20889, 1);
    EXPECT_NEAR(m_table[32768], 39321, 1);

    const std::vector<int32_t> lifted = m_table;
    std::vector<int32_t> identity(65536);
    std::iota(identity.begin(), identity.end(), 0);
    for (const int32_t channel : {0, 1, 2}) {
        // Only channel 2 carries the lifted curve. The default records beside it must draw the
        // identity, which shows that the index picks the right curve.
        ASSERT_EQ(m_pOlder->GetToneCurveSplitInfo({{{}, {}, m_lifted}}, &m_mapping, channel), S_OK);
        EXPECT_TRUE(m_table == (channel == 2 ? lifted : identity)) << channel;
    }
}

TEST_F(Older, TurnsColoursIntoTemperatures) {
    // The first two are samples on the scale of the boundary passed with them, 255 or 65535;
    // tungsten is an XYZ value and takes no boundary. With more red than blue, warm must come out
    // below grey, 4686 against 6504.
    const double warm[] = {200, 180, 150}, grey[] = {30000, 30000, 30000}, tungsten[] = {1.0985, 1, 0.35585};
    ASSERT_EQ(m_pOlder->GetDropperWhiteBalance(warm, &m_dTemperature, &m_dTint, 255), S_OK);
    EXPECT_NEAR(m_dTemperature, 4686, 2);
    ASSERT_EQ(m_pOlder->GetDropperWhiteBalance(grey, &m_dTemperature, &m_dTint, 65535), S_OK);
    EXPECT_NEAR(m_dTemperature, 6504, 2);
    ASSERT_EQ(m_pOlder->GetWhitePointValue(tungsten, &m_dTemperature, &m_dTint), S_OK);
    EXPECT_NEAR(m_dTemperature, 2856, 2);
    EXPECT_NEAR(m_dTint, 0, 0.5);
}

TEST_F(Older, CountsAHistogram) {
    const auto expectPlainCount = [&](auto picture, int32_t shift) {
        const BufferData buffer = Describe(picture.FillWithNoise());
        const CropRegion region{0, 2, 3, 30, 15};
        HistogramDist dist, expected;
        ASSERT_EQ(m_pOlder->GetHistogram(&buffer, &region, &dist), S_OK);
        // Walks the region in rows of 30 from column 2 and row 3: p = 31 is column 3, row 4.
        for (int32_t p = 0; p < 30 * 15; ++p) {
            const auto* pixel = &picture.At(2 + p % 30, 3 + p / 30);
            // There are 256 bins for either depth, so a 16-bit sample counts by its high byte:
            // 0xABCD goes into bin 171.
            ++expected.nBlue[pixel[0] >> shift];
            ++expected.nRed[pixel[2] >> shift];
        }
        EXPECT_THAT(dist.nBlue, ::testing::ElementsAreArray(expected.nBlue));
        EXPECT_THAT(dist.nRed, ::testing::ElementsAreArray(expected.nRed));
    };
    expectPlainCount(GuardedPlane<uint8_t>(37, 21), 0);
    expectPlainCount(GuardedPlane<uint16_t>(37, 21), 8);
}

TEST_F(Older, RefusesBadQuestionsAndAnswersNothing) {
    IBasicAdjustCtrl& older = *m_pOlder;
    const HostPixels input(8, 8);
    HostPixels noBoundary(8, 8), grey(8, 8);
    noBoundary.nChannelBoundary = 0;
    grey.ePixelFormat = PF_GRAY8;
    const CropRegion all{0, 0, 0, 8, 8}, noAngle{NAN, 0, 0, 8, 8};
    const double black[3] = {}, white[] = {1, 1, 1}, infinite[] = {1, INFINITY, 1};
    double *const pdTemperature = &m_dTemperature, *const pdTint = &m_dTint;
    ToneMappingInfo noTable;
    HistogramDist dist;
    SharpnessSetting sharpness;
    SpotSetting spot;
    ToneSetting tone;
    // The calls run while this array is built, in the order listed. The checks after the loop
    // therefore see what all of them left behind, and would catch a refused call that wrote part
    // of an answer.
    const std::pair<HRESULT, HRESULT> answers[] = {
        {older.GetToneCurveInfo(nullptr, &m_mapping), E_POINTER},
        {older.GetToneCurveInfo(&m_lifted, nullptr), E_POINTER},
        {older.GetToneCurveInfo(&m_lifted, &noTable), E_POINTER},
        {Curve({.nMaxValue = 0}), E_INVALIDARG},
        {Curve({.fMiddleSplit = NAN}), E_INVALIDARG},
        {Curve({.nMaxValue = 255, .nPointCount = 2, .fPointX = {0.5f, 0.5001f}, .fPointY = {0, 1}}),
         E_INVALIDARG},
        {older.GetToneCurveSplitInfo({}, &m_mapping, 3), E_INVALIDARG},
        {older.GetToneCurveSplitInfo({}, &m_mapping, -1), E_INVALIDARG},
        {older.GetDropperWhiteBalance(nullptr, pdTemperature, pdTint, 255), E_POINTER},
        {older.GetDropperWhiteBalance(white, pdTemperature, nullptr, 255), E_POINTER},
        {older.GetDropperWhiteBalance(black, pdTemperature, pdTint, 255), E_INVALIDARG},
        {older.GetDropperWhiteBalance(infinite, pdTemperature, pdTint, 255), E_INVALIDARG},
        {older.GetDropperWhiteBalance(white, pdTemperature, pdTint, 65536), E_INVALIDARG},
        {older.GetWhitePointValue(black, pdTemperature, pdTint), E_INVALIDARG},
        {older.GetWhitePointValue(infinite, pdTemperature, pdTint), E_INVALIDARG},
        {older.GetHistogram(&input, nullptr, &dist), E_POINTER},
        {older.GetHistogram(&input, &all, nullptr), E_POINTER},
        {older.GetHistogram(&input, &noAngle, &dist), E_INVALIDARG},
        {older.GetHistogram(&noBoundary, &all, &dist), E_INVALIDARG},
        {older.GetHistogram(&grey, &all, &dist), E_FAIL},
        {older.GetToneMappingInfo(nullptr), E_POINTER},
        {older.GetToneMappingInfo(&m_mapping), E_NOTIMPL},
        {older.GetResizeSharpSetting(8, 8, 4, 4, &sharpness), E_NOTIMPL},
        {older.SpotRemoveDetection(&input, &spot), E_NOTIMPL},
        {older.GetAutoToneSetting(&input, &tone), E_NOTIMPL},
        {older.GetAutoToneSetting(&grey, &tone), E_FAIL},
        {older.GetToneSettingInfo(&tone), E_NOTIMPL},
        {m_pEngine->AddEffectInfo(nullptr), E_NOTIMPL},
        {m_pEngine->ClearAllEffectInfo(), E_NOTIMPL},
        {older.GetHistogramStrategy(), S_OK},
        {older.GetAutoWhiteBalance(), E_FAIL},
    };
    for (const auto& answer : answers) EXPECT_EQ(answer.first, answer.second) << &answer - answers;
    EXPECT_EQ(std::ranges::count(m_table, -1), 65536);
    EXPECT_EQ(m_mapping.nChannelBoundary, -1);
    EXPECT_EQ(m_dTemperature, 0);
}

}  // namespace
}  // namespace pixora
