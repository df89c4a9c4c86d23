/*
 * Sends damaged records through the engine's public methods and straight into CheckRecord, and
 * compares the answers. The HostChecks fixture covers tasks and pictures on a real engine, where a
 * refusal must also leave the task lists as they were; the MaskChecks tests need no engine. Most
 * cases begin with a record that is accepted and spoil one thing in it, so that a refusal can be
 * traced to that field. Counts and sizes are tried at their limits and just past them.
 */
#include "com/host_checks.h"

#include <functional>
#include <limits>
#include <tuple>

#include "com/engine_testing.h"

namespace pixora {
namespace {

using testing::HostPixels;

// Kept as doubles and cast to the type of the field under test. NaN and infinity remain what they
// are when cast to float.
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr double kInfinity = std::numeric_limits<double>::infinity();

// Records go to the engine's own task list and to that of a buffer. Each holds one task beforehand.
class HostChecks : public ::testing::Test {
protected:
    // The buffer has to be registered before Push, which sends the task to both lists. Clarity 7
    // is the mark by which ExpectRefused recognises this first task.
    HostChecks() {
        EXPECT_EQ(m_pEngine->SetImage(1, &m_picture, 1.0f), S_OK);
        EXPECT_EQ(m_pEngine->RegisterImageRatio(1, 1, 1.0f, &m_picture), S_OK);
        TrTaskInfo info;
        info.eTaskID = TASK_CLARITY;
        info.claritySetting.nClarity = 7;
        EXPECT_EQ(Push(info), S_OK);
    }

    // Expects both lists to give the same answer, so a test that looks at the returned value has
    // judged both ways in.
    HRESULT Push(const TrTaskInfo& info) {
        const HRESULT hr = m_pEngine->PushTask(&info);
        EXPECT_EQ(m_pEngine->Image_PushTask(1, 1, &info), hr);
        return hr;
    }

    // A refusal must change nothing: index 0 still holds the task with clarity 7 and index 1 is
    // still past the end, in the engine's list as well as in the buffer's.
    void ExpectRefused(const TrTaskInfo& info, HRESULT expected, const char* szCase) {
        EXPECT_EQ(Push(info), expected) << szCase;
        TrTaskInfo own, buffers;
        EXPECT_EQ(m_pEngine->GetTask(0, &own), S_OK);
        EXPECT_EQ(m_pEngine->Image_GetTask(1, 1, 0, &buffers), S_OK);
        EXPECT_EQ(own.claritySetting.nClarity, 7);
        EXPECT_EQ(buffers.claritySetting.nClarity, 7);
        EXPECT_EQ(m_pEngine->GetTask(1, &own), E_FAIL) << szCase;
        EXPECT_EQ(m_pEngine->Image_GetTask(1, 1, 1, &buffers), E_FAIL) << szCase;
    }

    // fields(record) ties numbers that the task reads.
    template <class Fields>
    void ExpectFinite(TaskID eTaskID, Fields fields) {
        // The record lives through the whole test of a task. fields may first prepare it, such as
        // by setting a count, and must return references into it, since copies would leave the
        // record unspoiled.
        TrTaskInfo info;
        info.eTaskID = eTaskID;
        // Puts each of the three bad values into one field and then restores the good one, so that
        // the next field is again the only one at fault.
        const auto spoil = [&](auto& field) {
            const auto good = field;
            for (const double bad : {kNaN, kInfinity, -kInfinity}) {
                field = static_cast<std::remove_cvref_t<decltype(field)>>(bad);
                // Fields have no names at this point, so the failure message gives the field's
                // distance from the start of the record.
                const size_t nOffset = reinterpret_cast<char*>(&field) - reinterpret_cast<char*>(&info);
                ExpectRefused(info, E_INVALIDARG,
                              (std::to_string(eTaskID) + " byte " + std::to_string(nOffset)).c_str());
            }
            field = good;
        };
        // Unpacks the tied references and spoils them one after another, from left to right.
        std::apply([&](auto&... field) { (spoil(field), ...); }, fields(info));
    }

    // Declared ahead of the engine, so the pixels are made before it and destroyed after it. The
    // engine is given a pointer to them in the constructor.
    HostPixels m_picture{4, 3};
    const testing::EnginePtr m_pEngine = testing::MakeEngine();
};

TEST_F(HostChecks, NumbersOfToneAndColourAreFinite) {
    for (const TaskID eTaskID : {TASK_TONE, TASK_TONE_MASK, TASK_EXPOSURE_MASK}) {
        ExpectFinite(eTaskID, [](auto& i) {
            // With 46 entries in use, the last one has index 45. Spoiling that one shows that the
            // check goes through to the end of the array. The other mask records below are set up
            // the same way.
            i.toneMaskSetting.nCount = 46;
            return std::tie(i.toneSetting.dExposure, i.toneMaskSetting.entries[45].dExposure);
        });
    }
    ExpectFinite(TASK_HDR, [](auto& i) { return std::tie(i.hdrSetting.fHdrParam4); });
    ExpectFinite(TASK_DODGE_BURN, [](auto& i) {
        // The bindings are references into the record, so tying them ties the fields themselves.
        auto& [dodge, burn, reserved] = i.dodgeBurnSetting;
        dodge.mask.nMaskID = burn.mask.nMaskID = 1;
        return std::tie(dodge.dExposure, dodge.dSaturation, burn.dExposure, burn.dSaturation);
    });
    ExpectFinite(TASK_BW_TINT, [](auto& i) { return std::tie(i.tintSetting.dAmount); });
    ExpectFinite(TASK_BW_TINT_MASKS, [](auto& i) {
        i.bwTintMaskSetting.nCount = 46;
        return std::tie(i.bwTintMaskSetting.entries[45].dAmount);
    });
    ExpectFinite(TASK_SPLIT_TONE, [](auto& i) {
        auto& r = i.splitToneSetting;
        return std::tie(r.fHighlightHue, r.fHighlightSaturation, r.fBalance, r.fShadowHue,
                        r.fShadowSaturation);
    });
    ExpectFinite(TASK_COLOR_REPLACE, [](auto& i) {
        return std::tie(i.colorReplaceSetting.fSrcTolerance, i.colorReplaceSetting.fTgtTolerance);
    });
    ExpectFinite(TASK_COLOR_REPLACE_MASK, [](auto& i) {
        i.colorReplaceMaskSetting.nCount = 46;
        auto& r = i.colorReplaceMaskSetting.entries[45];
        return std::tie(r.fSrcTolerance, r.fTgtTolerance);
    });
    ExpectFinite(TASK_COLOR_SPLASH, [](auto& i) {
        return std::tie(i.colorSplashSetting.fTolerance, i.colorSplashSetting.fHueShift);
    });
    ExpectFinite(TASK_COLOR_SPLASH_MASK, [](auto& i) {
        return std::tie(i.colorSplashMaskSetting.fTolerance, i.colorSplashMaskSetting.fHueShift);
    });
    ExpectFinite(TASK_HUE_SHIFT, [](auto& i) { return std::tie(i.hueShiftSetting.fHueShift); });

    // Each of the three curves is spoiled in turn, so a check of the first channel alone would not
    // pass.
    for (int n = 0; n < 3; ++n) {
        ExpectFinite(TASK_TONE_CURVE, [n](auto& i) {
            auto& r = i.toneCurveSetting.channels[n];
            // Makes all 20 points count, so that fPointX[19], the last one, is among the numbers
            // read.
            r.nPointCount = 20;
            return std::tie(r.fShadowSplit, r.fMiddleSplit, r.fHighlightSplit, r.fPointX[19], r.fPointY[0]);
        });
    }
    ExpectFinite(TASK_TONE_CURVE_RGB, [](auto& i) {
        auto& r = i.toneCurveRGBSetting;
        // A single point is enough here, as the numbers tied below have index 0.
        r.nPointCount = 1;
        return std::tie(r.fShadowSplit, r.fMiddleSplit, r.fHighlightSplit, r.fPointX[0], r.fPointY[0]);
    });
    ExpectFinite(TASK_CAMERA_CORRECT, [](auto& i) { return std::tie(i.cameraCorrectSetting.dExposure); });
}

TEST_F(HostChecks, NumbersOfDetailGeometryAndRetouchAreFinite) {
    ExpectFinite(TASK_SHARPNESS, [](auto& i) {
        return std::tie(i.sharpnessSetting.fRadius, i.sharpnessSetting.fInfoRadius);
    });
    ExpectFinite(TASK_SHARPNESS_MASK, [](auto& i) {
        i.sharpnessMaskSetting.nCount = 46;
        return std::tie(i.sharpnessMaskSetting.entries[45].fRadius);
    });
    ExpectFinite(TASK_NOISE, [](auto& i) { return std::tie(i.noiseSetting.resize_ratio); });
    ExpectFinite(TASK_NOISE_MASK, [](auto& i) {
        i.noiseMaskSetting.nCount = 46;
        return std::tie(i.noiseMaskSetting.entries[45].resize_ratio);
    });
    ExpectFinite(TASK_GRAIN, [](auto& i) {
        auto& r = i.grainSetting;
        return std::tie(r.dAmount, r.dGrainParam2, r.dGrainParam3);
    });
    ExpectFinite(TASK_BLUR_MASK, [](auto& i) { return std::tie(i.blurMaskSetting.dAmount); });
    ExpectFinite(TASK_MEAN_BLUR_MASKS, [](auto& i) {
        i.meanBlurMaskSetting.nCount = 46;
        return std::tie(i.meanBlurMaskSetting.entries[45].dAmount);
    });
    ExpectFinite(TASK_LENS_BLUR_MASK, [](auto& i) {
        // eType is left at its default while the numbers of the different kinds of blur are
        // spoiled. They are expected to be refused whatever kind is chosen.
        auto& [eType, dAmount, bokeh, circular, zoom, type4] = i.lensBlurMaskSetting.params;
        return std::tie(dAmount, circular.fInfo0, circular.fInfo1, circular.fStrength,
                        circular.fBlurDirection, zoom.fInfo0, zoom.fInfo1, zoom.fStrength,
                        zoom.fBlurDirection, type4.fValue);
    });

    // Runs the same test on both lens profiles by way of a pointer to member, which the lambda
    // applies to the record it receives.
    for (LensProfileEntry LensCorrectRecord::* profile :
         {&LensCorrectRecord::params1, &LensCorrectRecord::params2}) {
        ExpectFinite(TASK_LENS_CORRECT, [profile](auto& i) {
            auto& r = i.lensCorrectSetting.*profile;
            return std::tie(r.dRadiusScaleNum, r.dRadiusScaleDen, r.distortion.dK1, r.chromaticRed.dK2,
                            r.chromaticBlue.dK3, r.vignetting.dScale, r.vignetting.dWeight);
        });
    }
    ExpectFinite(TASK_CROP_ROTATE, [](auto& i) { return std::tie(i.cropRotateSetting.fAngle); });

    // For these two scales CheckRecord itself stops NaN and negative infinity, as neither is above
    // zero. Positive infinity passes that comparison and has to be caught further on.
    ExpectFinite(TASK_OBJECT_REMOVE, [](auto& i) { return std::tie(i.objectSetting.fScale); });
    ExpectFinite(TASK_WRINKLE_REMOVE, [](auto& i) { return std::tie(i.wrinkleSetting.fScale); });
    ExpectFinite(TASK_DETECT_RED_EYE, [](auto& i) { return std::tie(i.redEyeDetectionSetting.fAngle); });
    ExpectFinite(TASK_RED_EYE_RECOVERY, [](auto& i) {
        auto& r = i.redEyeRecoverySetting;
        return std::tie(r.fAngle, r.dWorkValue1, r.dWorkValue2, r.dAveLumi);
    });
    ExpectFinite(TASK_SKIN_TONE, [](auto& i) {
        auto& r = i.skinToneSetting;
        r.OriColor[0] = 1;  // with two equal colours the amount does not count
        return std::tie(r.fRange, r.fAmount, r.fWarmth, r.fTint, r.fWhiten);
    });
    // Static, so that the lambda can use it without a capture. The task needs a histogram here,
    // because without one the answer would be E_POINTER and not the expected E_INVALIDARG.
    static HistogramDist histogram;
    ExpectFinite(TASK_HISTOGRAM, [](auto& i) {
        i.histogramSetting.pHistogramDist = &histogram;
        return std::tie(i.histogramSetting.region.fAngle);
    });
}

TEST_F(HostChecks, BadTaskRecords) {
    // Static, because the cases hold plain function pointers and lambdas convert to those only
    // without a capture.
    static CameraCorrectTableEntry cells[2];
    cells[1].dValueFactor = kNaN;
    const struct {
        const char* szCase;
        HRESULT expected;
        TaskID eTaskID;
        // Receives a fresh record whose eTaskID is already set, and damages it.
        void (*spoil)(TrTaskInfo&);
    } kCases[] = {
        {"curve", E_INVALIDARG, TASK_TONE_CURVE,
         [](auto& i) { i.toneCurveSetting.channels[0].nMaxValue = 0; }},
        {"curve", E_INVALIDARG, TASK_TONE_CURVE,
         [](auto& i) { i.toneCurveSetting.channels[2].nMaxValue = 65536; }},
        {"curve", E_INVALIDARG, TASK_TONE_CURVE_RGB, [](auto& i) { i.toneCurveRGBSetting.nMaxValue = -1; }},
        {"grid", E_INVALIDARG, TASK_CAMERA_CORRECT,
         [](auto& i) { i.cameraCorrectSetting.nSatDivisions = -1; }},
        {"grid", E_INVALIDARG, TASK_CAMERA_CORRECT,
         [](auto& i) {
             auto& r = i.cameraCorrectSetting;
             // The product of the three is close to 2 to the power of 93, more than 64 bits hold,
             // so a count that simply multiplied them would overflow.
             r.nHueDivisions = r.nSatDivisions = r.nValDivisions = INT32_MAX;
         }},
        {"grid", E_INVALIDARG, TASK_CAMERA_CORRECT,
         [](auto& i) {
             auto& r = i.cameraCorrectSetting;
             // That is 1048577 cells, one more than the largest grid that MissingTablesAreAllowed
             // pushes with success.
             r.nHueDivisions = (1 << 20) + 1, r.nSatDivisions = r.nValDivisions = 1;
         }},
        {"grid value", E_INVALIDARG, TASK_CAMERA_CORRECT,
         [](auto& i) {
             auto& r = i.cameraCorrectSetting;
             // Two cells in all, of which the second has NaN as its value factor. The size is
             // fine, so the refusal must come from the contents of the table.
             r.nHueDivisions = 2, r.nSatDivisions = r.nValDivisions = 1, r.pTable = cells;
         }},
        {"eyes", E_POINTER, TASK_EYE_ENLARGE, [](auto& i) { i.eyeEnlargeSetting.nArraySize = 1; }},
        {"chins", E_POINTER, TASK_FACE_THINNING,
         [](auto& i) { i.faceThinningSetting.nArraySize = INT32_MAX; }},
        {"bags", E_POINTER, TASK_EYE_BAG_REMOVAL, [](auto& i) { i.eyeBagRemovalSetting.nArraySize = 1; }},
        {"histogram", E_POINTER, TASK_HISTOGRAM, [](auto&) {}},
        {"histogram", E_POINTER, TASK_LEVEL_HISTOGRAM, [](auto&) {}},
        {"histogram", E_POINTER, TASK_LEVEL_RGB_HISTOGRAM, [](auto&) {}},
        {"histogram", E_POINTER, TASK_TONE_CURVE_HISTOGRAM, [](auto&) {}},
        {"histogram", E_POINTER, TASK_TONE_CURVE_RGB_HISTOGRAM, [](auto&) {}},
    };
    for (const auto& c : kCases) {
        TrTaskInfo info;
        info.eTaskID = c.eTaskID;
        c.spoil(info);
        ExpectRefused(info, c.expected, c.szCase);
    }
    // A null record is answered before the lists are touched, and with E_POINTER from both
    // methods.
    EXPECT_EQ(m_pEngine->PushTask(nullptr), E_POINTER);
    EXPECT_EQ(m_pEngine->Image_PushTask(1, 1, nullptr), E_POINTER);
}

// Here a missing or unfit table does not refuse the task. A camera grid may come without its
// table, and a manual curve table that cannot be used is switched off.
TEST_F(HostChecks, MissingTablesAreAllowed) {
    TrTaskInfo info;
    info.eTaskID = TASK_CAMERA_CORRECT;
    auto& camera = info.cameraCorrectSetting;
    // Exactly 1048576 cells, the largest count allowed. pTable keeps its default, so there is
    // nothing to read.
    camera.nHueDivisions = 1 << 20, camera.nSatDivisions = camera.nValDivisions = 1;
    EXPECT_EQ(Push(info), S_OK);

    const int32_t table[3] = {};
    info.eTaskID = TASK_TONE_CURVE_RGB;
    auto& curve = info.toneCurveRGBSetting;
    curve.bManual = 1;
    // The first case has no table at all, and the others pair a table of three values with
    // boundaries of 3, 0 and 65536. The last one also claims INT32_MAX entries, far more than the
    // array has, so reading by that count would leave it.
    for (const auto& [nBoundary, nCount, pnTable] : {std::tuple(2, 3, (const int32_t*)nullptr),
                                                     {3, 3, table},
                                                     {0, 3, table},
                                                     {65536, INT32_MAX, table}}) {
        curve.nManualBoundary = nBoundary;
        curve.nManualCount = nCount;
        curve.pnManualMappingTable = pnTable;
        EXPECT_EQ(Push(info), S_OK);
        TrTaskInfo answer;
        // Takes the task just pushed out of the engine's list again, so that each round looks at
        // its own answer. The push succeeds, but the manual table must come back switched off.
        EXPECT_EQ(m_pEngine->PopTask(&answer), S_OK);
        EXPECT_FALSE(answer.toneCurveRGBSetting.bManual) << nBoundary;
    }
}

// A count beyond the fixed array in its record is cut down, not refused. Otherwise later code that
// loops up to the count would read past the array.
TEST_F(HostChecks, CountsEndWithTheRecord) {
    constexpr struct {
        TaskID eTaskID;
        int32_t nRoom;
        // Returns the address of the count, so the same function serves to set it in the record
        // sent and to read it in the answer.
        int32_t* (*count)(TrTaskInfo&);
    } kCases[] = {
        {TASK_TONE_MASK, 46, [](auto& i) { return &i.toneMaskSetting.nCount; }},
        {TASK_EXPOSURE_MASK, 46, [](auto& i) { return &i.toneMaskSetting.nCount; }},
        {TASK_WHITE_BALANCE_MASK, 46, [](auto& i) { return &i.whiteBalanceMaskSetting.nCount; }},
        {TASK_CLARITY_MASK, 46, [](auto& i) { return &i.clarityMaskSetting.nCount; }},
        {TASK_SATURATION_MASK, 46, [](auto& i) { return &i.saturationMaskSetting.nCount; }},
        {TASK_HSL_COLOR_MASK, 46, [](auto& i) { return &i.hslColorMaskSetting.nCount; }},
        {TASK_NOISE_MASK, 46, [](auto& i) { return &i.noiseMaskSetting.nCount; }},
        {TASK_SHARPNESS_MASK, 46, [](auto& i) { return &i.sharpnessMaskSetting.nCount; }},
        {TASK_COLOR_REPLACE_MASK, 46, [](auto& i) { return &i.colorReplaceMaskSetting.nCount; }},
        {TASK_BW_TINT_MASKS, 46, [](auto& i) { return &i.bwTintMaskSetting.nCount; }},
        {TASK_MEAN_BLUR_MASKS, 46, [](auto& i) { return &i.meanBlurMaskSetting.nCount; }},
        {TASK_LEVEL, 5, [](auto& i) { return &i.levelSetting.nCount; }},
        {TASK_LEVEL_RGB, 5, [](auto& i) { return &i.levelRGBSetting.nCount; }},
        {TASK_TONE_CURVE, 20, [](auto& i) { return &i.toneCurveSetting.channels[2].nPointCount; }},
        {TASK_TONE_CURVE_RGB, 20, [](auto& i) { return &i.toneCurveRGBSetting.nPointCount; }},
    };
    for (const auto& c : kCases) {
        // For a room of 46, the counts 46, 47 and INT32_MAX come back as 46, while -1 and
        // INT32_MIN come back as 0.
        for (const auto& [nSent, nKept] : {std::pair(c.nRoom, c.nRoom),
                                           {c.nRoom + 1, c.nRoom},
                                           {INT32_MAX, c.nRoom},
                                           {-1, 0},
                                           {INT32_MIN, 0}}) {
            // Both are new in each round, so the count in the answer cannot be left over from an
            // earlier one.
            TrTaskInfo info, answer;
            info.eTaskID = c.eTaskID;
            *c.count(info) = nSent;
            EXPECT_EQ(m_pEngine->PushTask(&info), S_OK);
            EXPECT_EQ(m_pEngine->PopTask(&answer), S_OK);
            // Makes sure that the task popped is the one just pushed and not the clarity task of
            // the fixture.
            EXPECT_EQ(answer.eTaskID, c.eTaskID);
            EXPECT_EQ(*c.count(answer), nKept) << c.eTaskID << " with " << nSent;
        }
    }
}

TEST_F(HostChecks, BadPictures) {
    struct Case {
        HRESULT expected;
        // Takes the layout that both kinds of picture share, so one case can spoil a block and a
        // chunk alike.
        std::function<void(BufferLayout&)> spoil;
    };
    // Each case breaks one rule of the layout. The width of 1 << 28 comes with a stride of 1 <<
    // 30, which is wide enough for four bytes a pixel, so that the limit of INT32_MAX / 8 on the
    // width is what refuses it. A stride of 15 is one byte short for four pixels.
    const Case cases[] = {
        {E_INVALIDARG, [](auto& r) { r.nWidth = 0; }},
        {E_INVALIDARG, [](auto& r) { r.nHeight = 0; }},
        {E_INVALIDARG, [](auto& r) { r.nHeight = -3; }},
        {E_INVALIDARG, [](auto& r) { r.nWidth = INT32_MAX; }},
        {E_INVALIDARG, [](auto& r) { r.nWidth = 1 << 28, r.nStride = 1 << 30; }},
        {E_INVALIDARG, [](auto& r) { r.nStride = 15; }},
        {E_INVALIDARG, [](auto& r) { r.nStride = -16; }},
        {E_INVALIDARG, [](auto& r) { r.ePixelFormat = static_cast<PixelFormat>(-1); }},
        {E_INVALIDARG, [](auto& r) { r.ePixelFormat = static_cast<PixelFormat>(6); }},
        {E_INVALIDARG, [](auto& r) { r.eColorSpace = ROMMRGB_SPACE, r.nChannelBoundary = 0; }},
        {E_INVALIDARG, [](auto& r) { r.eColorSpace = ROMMRGB_SPACE, r.nChannelBoundary = 65536; }},
    };
    uint8_t row[32];
    // Three pointers for the three rows of m_picture. They may share one row of memory, as these
    // tests expect refusals throughout.
    uint8_t* rows[] = {row, row, row};
    // Joins the row pointers with a copy of the layout of m_picture.
    const BufferDataChunk chunk{{rows}, m_picture};
    for (const Case& c : cases) {
        // Fresh copies, so that no damage carries over from one case to the next.
        BufferData bad = m_picture;
        BufferDataChunk badChunk = chunk;
        c.spoil(bad);
        c.spoil(badChunk);
        // Picture 2 and buffer 2 of picture 1 are not in use, so the end of the test can tell
        // whether a refused call has created them. The number in the message is the index of the
        // case.
        EXPECT_EQ(m_pEngine->SetImage(2, &bad, 1.0f), c.expected) << &c - cases;
        EXPECT_EQ(m_pEngine->SetImageChunk(2, &badChunk, 1.0f), c.expected) << &c - cases;
        EXPECT_EQ(m_pEngine->RegisterImageRatio(1, 2, 1.0f, &bad), c.expected) << &c - cases;
        EXPECT_EQ(m_pEngine->RegisterImageRatioChunk(1, 2, 1.0f, &badChunk), c.expected) << &c - cases;
    }
    BufferData halfSample = m_picture;
    halfSample.ePixelFormat = PF_BGRA64;
    // Four pixels of eight bytes take 32, so 33 is long enough for a row. It is refused because it
    // is no multiple of the two bytes of a sample.
    halfSample.nStride = 33;
    EXPECT_EQ(m_pEngine->SetImage(2, &halfSample, 1.0f), E_INVALIDARG);
    // The picture itself is good here. The number passed with it must be finite and above zero,
    // and NaN and infinity stay so in the cast to float.
    for (const double bad : {0.0, -1.0, kNaN, kInfinity}) {
        const auto fBad = static_cast<float>(bad);
        EXPECT_EQ(m_pEngine->SetImage(2, &m_picture, fBad), E_INVALIDARG) << bad;
        EXPECT_EQ(m_pEngine->SetImageChunk(2, &chunk, fBad), E_INVALIDARG) << bad;
        EXPECT_EQ(m_pEngine->RegisterImageRatio(1, 2, fBad, &m_picture), E_INVALIDARG) << bad;
    }

    // chunk points to this array, so it sees the change although it is const itself. A single
    // missing row is a bad record and gives E_INVALIDARG, while a missing array of rows gives
    // E_POINTER below.
    rows[2] = nullptr;
    EXPECT_EQ(m_pEngine->SetImageChunk(2, &chunk, 1.0f), E_INVALIDARG);
    const BufferDataChunk noRows{{}, m_picture};
    EXPECT_EQ(m_pEngine->SetImageChunk(2, &noRows, 1.0f), E_POINTER);
    EXPECT_EQ(m_pEngine->SetImageChunk(2, nullptr, 1.0f), E_POINTER);
    EXPECT_EQ(m_pEngine->SetImage(2, nullptr, 1.0f), E_POINTER);
    EXPECT_EQ(m_pEngine->RegisterImageRatio(1, 2, 1.0f, nullptr), E_POINTER);
    EXPECT_EQ(m_pEngine->RegisterImageRatioChunk(1, 2, 1.0f, nullptr), E_POINTER);

    // None of them left anything behind.
    EXPECT_EQ(m_pEngine->UnregisterImageRatio(1, 2), E_FAIL);
    // No picture 2 was ever set, hence the answer for an unknown identifier. Picture 1 does exist,
    // which is why its missing buffer answers E_FAIL above.
    EXPECT_EQ(m_pEngine->ReleaseImage(2), E_INVALIDARG);
}

// Info is named by the caller and Entry follows from the argument. The record merely points to the
// entries, so the array must outlive it.
template <class Info, class Entry>
Info MaskInfo(int32_t eMaskType, const Entry* pEntries, int32_t nCount) {
    Info info;
    info.effectID = eMaskType;
    info.pMaskEntries = pEntries;
    info.nMaskEntryCount = nCount;
    return info;
}

// Spoils each of the fields in the last of two entries.
template <class Entry, class... Field>
void ExpectFiniteMask(int32_t eMaskType, Field Entry::*... fields) {
    // Receives a pointer to member and tests that field on entries of its own, so the fields do
    // not disturb one another.
    const auto check = [&](auto field) {
        Entry entries[2];
        const auto info = MaskInfo<BaseMaskInfo>(eMaskType, entries, 2);
        // Shows that untouched entries are accepted, so a later refusal is due to the spoiled
        // field.
        EXPECT_EQ(CheckRecord(info), S_OK);
        for (const double bad : {kNaN, kInfinity}) {
            // The second entry is spoiled while the first stays good, which a check of the first
            // entry alone would miss.
            entries[1].*field = static_cast<std::remove_cvref_t<decltype(entries[1].*field)>>(bad);
            EXPECT_EQ(CheckRecord(info), E_INVALIDARG) << eMaskType;
        }
    };
    (check(fields), ...);
}

TEST(MaskChecks, NumbersAreFinite) {
    ExpectFiniteMask(MASK_TYPE_GRADIENT, &GradientInfo::fDistance, &GradientInfo::fAngle);
    ExpectFiniteMask(MASK_TYPE_ELLIPSE, &EllipseInfo::dFeather, &EllipseInfo::dAngle);
    ExpectFiniteMask(MASK_TYPE_CIRCLE_FOCUS, &CircleFocusInfo::fCenterX, &CircleFocusInfo::fCenterY,
                     &CircleFocusInfo::fInnerRadius, &CircleFocusInfo::fOuterRadius,
                     &CircleFocusInfo::fCircleParam);
    ExpectFiniteMask(MASK_TYPE_LINEAR_FOCUS, &LinearFocusInfo::fCenterX, &LinearFocusInfo::fCenterY,
                     &LinearFocusInfo::fLinearParam, &LinearFocusInfo::fInnerDist,
                     &LinearFocusInfo::fOuterDist);

    FaceFeaturePoints faces[2];
    const auto info = MaskInfo<FeaturePointsInfo>(MASK_TYPE_FEATURE_POINTS, faces, 2);
    // The five numbers lie in different parts of the face, some at the end of their arrays, and
    // are spread over both faces.
    for (double* pNumber : {&faces[0].lEye[0].x, &faces[1].rEye[4].y, &faces[0].nose[3].x,
                            &faces[1].mouth[11].y, &faces[1].faceOutline[8].y}) {
        // Run again before each number, this also confirms that the one before it has been put
        // back in order.
        EXPECT_EQ(CheckRecord(info), S_OK);
        *pNumber = kNaN;
        EXPECT_EQ(CheckRecord(info), E_INVALIDARG);
        *pNumber = 0.0;
    }
}

TEST(MaskChecks, ArraysArePresent) {
    for (const int32_t eMaskType :
         {MASK_TYPE_BRUSH, MASK_TYPE_GRADIENT, MASK_TYPE_SELECTION, MASK_TYPE_RAW, MASK_TYPE_ELLIPSE,
          MASK_TYPE_FEATURE_POINTS, MASK_TYPE_CIRCLE_FOCUS, MASK_TYPE_LINEAR_FOCUS}) {
        for (const int32_t nCount : {1, INT32_MAX, 0, -1}) {
            // The type is FeaturePointsInfo for every kind in the list, because the check for
            // feature points needs that very type and the others get by with its base. With Entry
            // as void, a bare nullptr can be passed.
            const auto info = MaskInfo<FeaturePointsInfo, void>(eMaskType, nullptr, nCount);
            // A count of INT32_MAX with a null pointer must be answered before anything is read.
            // Counts of 0 and -1 mean that there is nothing to miss.
            EXPECT_EQ(CheckRecord(info), nCount > 0 ? E_POINTER : S_OK) << eMaskType << ' ' << nCount;
        }
    }
    BaseMaskInfo brush(MASK_TYPE_BRUSH);
    // A brush has a second array beside its entries. The entries are left empty, so the answer
    // comes from the points.
    brush.nBrushPointCount = 1;
    EXPECT_EQ(CheckRecord(brush), E_POINTER);

    SelectionMaskInfo selections[2];
    const auto selection = MaskInfo<BaseMaskInfo>(MASK_TYPE_SELECTION, selections, 2);
    EXPECT_EQ(CheckRecord(selection), S_OK);
    // The array of selections is present, and its second entry claims one run without a pointer.
    // The check must therefore look inside the entries too.
    selections[1].nRunCount = 1;
    EXPECT_EQ(CheckRecord(selection), E_POINTER);

    LiquifyMaskInfo liquify;
    EXPECT_EQ(CheckRecord(liquify), S_OK);
    // Now one point is claimed with no array behind it, so the same record changes from S_OK to
    // E_POINTER.
    liquify.liquifyData.nCount = 1;
    EXPECT_EQ(CheckRecord(liquify), E_POINTER);

    // A record that is not what its kind says
    EXPECT_EQ(CheckRecord(BaseMaskInfo(MASK_TYPE_WARP)), E_POINTER);
    EXPECT_EQ(CheckRecord(BaseMaskInfo(MASK_TYPE_MESH)), E_POINTER);
    MeshDataInfo mesh;
    // A real mesh record labelled as a warp. The label picks the branch, and the object then turns
    // out not to be of the type that branch needs.
    mesh.effectID = MASK_TYPE_WARP;
    EXPECT_EQ(CheckRecord(mesh), E_POINTER);

    // Those that the host has made classes of its own from
    struct Strokes : LiquifyMaskInfo {};
    // A class with a virtual function as the first base, so that the record usually does not begin
    // at the address of the whole object. The type test must find the record part inside the
    // host's class all the same.
    struct Layer {
        virtual ~Layer() = default;
    };
    struct StrokeLayer : Layer, Strokes {};
    struct MeshLayer : Layer, MeshDataInfo {
        // Carries the wrong label inside a host class, so the mismatch must be noticed there as
        // well.
        MeshLayer() { effectID = MASK_TYPE_WARP; }
    };
    EXPECT_EQ(CheckRecord(Strokes()), S_OK);
    EXPECT_EQ(CheckRecord(StrokeLayer()), S_OK);
    EXPECT_EQ(CheckRecord(MeshLayer()), E_POINTER);

    EffectInfo effect;
    // Both arrays are claimed and both pointers are missing, so effectID alone decides the answer.
    // The brush list and the selection each need their array, and the other two kinds ignore both.
    effect.nRunCount = effect.brushPoints.nCount = 1;
    for (const auto& [effectID, expected] : {std::pair(TASK_BRUSH, S_OK),
                                             {TASK_BRUSH_LIST, E_POINTER},
                                             {TASK_SELECTION, E_POINTER},
                                             {TASK_TONE, S_OK}}) {
        effect.effectID = effectID;
        EXPECT_EQ(CheckRecord(effect), expected) << effectID;
    }
}

TEST(MaskChecks, Meshes) {
    const MeshPoint point;
    // Grid modes are tried at 2 and 4096 and just outside these limits. The free modes carry sizes
    // of 0 and -1, which must not matter to them, as the case with one point shows.
    constexpr struct {
        MeshMode eMeshMode;
        int32_t nRows, nColumns, nPointCount;
        HRESULT expected;
    } kCases[] = {
        {MESH_GRID_MOVE, 2, 4096, 0, S_OK},          {MESH_GRID_MOVE, 1, 2, 0, E_INVALIDARG},
        {MESH_GRID_MOVE, 2, 4097, 0, E_INVALIDARG},  {MESH_GRID_DEFAULT, 2, -1, 0, E_INVALIDARG},
        {MESH_GRID_RESET, 4097, 2, 0, E_INVALIDARG}, {MESH_FREE_MOVE, 0, -1, 1, S_OK},
        {MESH_FREE_ADD, 0, 0, 2, E_POINTER},
    };
    for (const auto& [eMeshMode, nRows, nColumns, nPointCount, expected] : kCases) {
        MeshDataInfo info;
        info.meshData.eMeshMode = eMeshMode;
        info.meshData.nRows = nRows;
        info.meshData.nColumns = nColumns;
        info.meshData.nPointCount = nPointCount;
        // The array is given for a count of one alone. With two points the pointer is null, and
        // E_POINTER is expected.
        info.meshData.pMeshPoints = nPointCount == 1 ? &point : nullptr;
        EXPECT_EQ(CheckRecord(info), expected) << eMeshMode << ' ' << nRows << ' ' << nColumns;
    }
}

TEST(MaskChecks, CountsOfTheOldRecords) {
    // Both ends of the range from 1 to 23 pass, and their neighbours 0 and 24 fail. The negative
    // count is refused here, unlike in CheckArray, where it means an empty array.
    for (const auto& [nCount, expected] :
         {std::pair(1, S_OK), {23, S_OK}, {0, E_INVALIDARG}, {24, E_INVALIDARG}, {-1, E_INVALIDARG}}) {
        GradientEffectSetting gradients;
        BrushEffectSetting brushes;
        // Both records get the same count, since the same limits hold for gradients and brushes.
        gradients.nCount = brushes.nCount = nCount;
        EXPECT_EQ(CheckRecord(gradients), expected) << nCount;
        EXPECT_EQ(CheckRecord(brushes), expected) << nCount;
    }
}

}  // namespace
}  // namespace pixora
