#include "com/task_translation.h"

#include <cxxabi.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <sstream>
#include <string>

#include "effects/detail/noise.h"
#include "runtime/log.h"

namespace pixora {
namespace {

// What each version makes of a task, from 3 to 8; null: nothing of its own. "CNoiseSetting(37)" is a setting
// that carries another identifier than the record, "@3" one that stays at version 3, "film:" one that comes
// only in video mode. Information tasks follow the bar.
struct Row {
    int32_t nTaskID;
    const char* made[6];
};

constexpr char kTone[] =
    "CLightDetailSetting(465) CExposureSetting(513) CToneSetting | CLightInfoSetting(259)";
constexpr char kWarp[] = "CNoSettingTask(306) | CWarpGenerateSetting(290)";
constexpr char kCamera[] = "CExposureSetting(513) CCameraCorrectTable";

constexpr Row kRows[] = {
    {17, {"CBWSetting"}},
    {18, {"CSpotGenerateSetting(261) CNoSettingTask(130)"}},
    {19, {"COutputBufferSetting"}},
    {20, {"CNoSettingTask", "CNoSettingTask@3"}},
    {24, {{}, {}, {}, {}, "CEyeEnlargeSetting"}},
    {33, {"CWhiteBalanceSetting", "CWhiteBalanceSetting"}},
    {34, {"CRedEyeRecoverySetting"}},
    {35, {"CHistogramSetting"}},
    {36, {"CNoSettingTask", "CNoSettingTask@3"}},
    {39, {{}, {}, "CVelmorProertySetting"}},
    {40, {{}, {}, {}, {}, "CFaceThinningSetting"}},
    {49, {"CMaskWBSettingArray", "CMaskWBSettingArray4"}},
    {51, {"CHistogramSetting"}},
    {52, {"CRedEyeDetectionSetting"}},
    {56, {{}, {}, {}, {}, "CEyeBagRemovalSetting | CInternalEyeBagRemovalInfoSetting(339)"}},
    {65, {kTone, kTone, {}, kTone, {}, kTone}},
    {67, {"CNoSettingTask"}},
    {68, {"CSpotRemoveSetting"}},
    {81, {"CExposureSetting(513) CMaskToneSettingArray", "CExposureSetting(513) CMaskToneSettingArray@3"}},
    {97, {"CToneLevelSetting"}},
    {99, {"CHistogramSetting"}},
    {113, {"CHSVSetting"}},
    {115, {"CHistogramSetting"}},
    {129, {"CSharpenSetting(53) CSharpenSetting"}},
    {131, {"CHistogramSetting"}},
    {145, {"CMaskSharpnessSettingArray"}},
    {146, {"CObjectGenerateSetting(149) CNoSettingTask(178)"}},
    {177, {"CVignetteSetting(69) CVignetteSetting"}},
    {193, {"CLensCorrectSetting(101) CLensCorrectSetting"}},
    {209, {"CCropRotateSetting"}},
    {210, {"CObjectGenerateSetting(149) CNoSettingTask(178)"}},
    {225, {"CClaritySetting"}},
    {226, {kWarp}},
    {241, {"CMaskClaritySettingArray"}},
    {257, {"CSaturationSetting"}},
    {259, {"CLightInfoSetting"}},
    {273, {"CMaskSaturationSettingArray"}},
    {289, {"CVignetteSetting", {}, {}, "CVignetteSetting"}},
    {291, {"CNoSettingTask"}},
    {305, {"CShowMaskSetting"}},
    {321, {"CToneLevelRGBSetting"}},
    {337, {"CMaskToothSetting"}},
    {353, {"CMaskDodgeBurnSettingArray"}},
    {369, {"CToneCurveSetting"}},
    {385, {"CToneCurveRGBSetting"}},
    {401, {"CTintSetting"}},
    {417, {"CMaskBWSetting"}},
    {433, {"CMaskBlurSetting"}},
    {449, {"CSkinSmoothSetting"}},
    {465, {"CLightDetailSetting | CLightInfoSetting(259)"}},
    {481, {"CHSVMaskSetting"}},
    {513, {"CExposureSetting"}},
    {529, {kWarp}},
    {545, {"CColorReplaceSetting"}},
    {561, {"CMaskColorRepSettingArray"}},
    {593, {"CSplitToneEffectSetting"}},
    {609, {kCamera, {}, {}, kCamera, {}, "CCameraCorrectExpSetting(753) CCameraCorrectTable"}},
    {625, {{}, {}, {}, "CSkinToneSetting | CSkinToneInfoSetting(323)"}},
    {641, {{}, {}, {}, "CGrainSetting"}},
    {657, {{}, {}, {}, {}, "CMaskBlurInfoSetting(133) CMaskLensBlurSetting"}},
    {673, {{}, {}, {}, {}, "CBWTintMaskSettingArray"}},
    {689, {{}, {}, {}, {}, "CMaskBlurSettingArray"}},
    {705, {{}, {}, {}, {}, {}, "CColorsplashSetting | CColorsplashInfoSetting(355)"}},
    {721, {{}, {}, {}, {}, {}, "CMaskColorsplashSetting | CMaskColorsplashInfoSetting(371)"}},
    {737, {{}, {}, {}, {}, {}, "CHueShiftSetting"}},
    {0x100017, {{}, {}, "CNoSettingTask"}},
    {0x1000A1,
     {"CNoiseSetting(37) CNoiseSetting", "CNoiseSetting(37) CNoSettingTask(117) CNoiseSetting",
      "film:CNoSettingTask(55) CNoiseSetting(37) CNoSettingTask(117) CNoiseSetting"}},
    {0x1001F1, {"CMaskNoiseSettingArray", "CMaskNoiseSettingArray", "CMaskNoiseSettingArray"}},
    {0x100241,
     {"CHDRSetting | CHDRInfoSetting(275)",
      {},
      "film:CNoSettingTask(71) CHDRSetting@3 | CHDRInfoSetting(275)@3"}},
};

std::string Describe(const std::string& className, int32_t nTaskID, int32_t nVersion, bool bFilm) {
    return className + '(' + std::to_string(nTaskID) + ") version " + std::to_string(nVersion) +
           (bFilm ? " film\n" : "\n");
}

std::string Describe(const TaskList& tasks, const TaskList& infoTasks) {
    std::string text;
    const auto add = [&text](const CBaseTaskInfo& task) {
        char* const szName = abi::__cxa_demangle(typeid(task).name(), nullptr, nullptr, nullptr);
        text += Describe(std::string(szName).substr(std::string("pixora::").size()), task.eTaskID,
                         task.eEffectVersion, task.eProcessMode == PROCESS_VIDEO);
        std::free(szName);
    };
    for (const auto& task : tasks) add(*task);
    text += "|\n";
    for (const auto& task : infoTasks) add(*task);
    return text;
}

bool KnowsFilms(const std::string& className, int32_t nVersion) {
    if (className == "CWhiteBalanceSetting" || className == "CLightInfoSetting") return true;
    return nVersion >= 5 && (className == "CNoiseSetting" || className == "CHDRSetting");
}

// The newest version that has something of its own and is not above the one asked for. Empty: none.
std::string Expected(const Row& row, int32_t nAskedVersion, bool bFilm) {
    int32_t nVersion = std::clamp(nAskedVersion, 3, 8);
    while (nVersion >= 3 && !row.made[nVersion - 3]) --nVersion;
    if (nVersion < 3) return {};

    std::string text;
    std::istringstream made(row.made[nVersion - 3]);
    for (std::string word; made >> word;) {
        if (word == "|") {
            text += "|\n";
            continue;
        }
        if (word.starts_with("film:")) {
            if (!bFilm) continue;
            word.erase(0, 5);
        }
        const std::string className = word.substr(0, word.find_first_of("(@"));
        const size_t nID = word.find('(');
        text += Describe(className, nID == word.npos ? row.nTaskID : std::stoi(word.substr(nID + 1)),
                         word.ends_with("@3") ? 3 : nVersion, bFilm && KnowsFilms(className, nVersion));
    }
    return text.find('|') == text.npos ? text + "|\n" : text;
}

// Every task has an effect.
TrTaskInfo Record(int32_t nTaskID, int32_t nVersion) {
    TrTaskInfo info;
    info.eTaskID = static_cast<TaskID>(nTaskID);
    info.eEffectVersion = nVersion;
    info.toneSetting.nFillLight = 20;
    info.hdrSetting.nHdrParam1 = 1;
    info.meshWarpSetting.nCount = 1;
    info.liquifySetting.nWarpMaskID = 1;
    return info;
}

TEST(TaskTranslation, EveryTaskInEveryVersion) {
    for (const Row& row : kRows) {
        for (const int32_t nVersion : {0, 3, 4, 5, 6, 7, 8, 9, 100}) {
            for (const bool bFilm : {false, true}) {
                const std::string expected = Expected(row, nVersion, bFilm);
                TaskList tasks, infoTasks;
                EXPECT_EQ(TranslateTask(Record(row.nTaskID, nVersion), bFilm ? PROCESS_VIDEO : PROCESS_NORMAL,
                                        tasks, infoTasks),
                          expected.empty() ? S_FALSE : S_OK);
                EXPECT_EQ(Describe(tasks, infoTasks), expected.empty() ? "|\n" : expected)
                    << row.nTaskID << " in version " << nVersion;
            }
        }
    }
}

TEST(TaskTranslation, RefusesAllOtherIdentifiers) {
    for (int32_t nTaskID = -1; nTaskID < 0x100400; nTaskID += nTaskID == 0x400 ? 0xFFC00 : 1) {
        if (std::ranges::find(kRows, nTaskID, &Row::nTaskID) != std::end(kRows)) continue;
        TaskList tasks, infoTasks;
        EXPECT_EQ(TranslateTask(Record(nTaskID, 9), PROCESS_VIDEO, tasks, infoTasks), S_FALSE) << nTaskID;
        EXPECT_TRUE(tasks.empty() && infoTasks.empty());
    }
}

TEST(TaskTranslation, LeavesOutWhatHasNoEffect) {
    constexpr struct {
        int32_t nTaskID, nVersion;
        const char* szExpected;
    } kCases[] = {
        {65, 7, "CExposureSetting(513) version 6\nCToneSetting(65) version 6\n|\n"},
        {465, 8, "|\n"},
        {226, 8, "|\n"},
        {529, 8, "|\n"},
        {0x100241, 3, "|\n"},
        {0x100241, 5, "|\n"},
    };
    for (const auto& [nTaskID, nVersion, szExpected] : kCases) {
        TrTaskInfo info;
        info.eTaskID = static_cast<TaskID>(nTaskID);
        info.eEffectVersion = nVersion;
        TaskList tasks, infoTasks;
        EXPECT_EQ(TranslateTask(info, PROCESS_VIDEO, tasks, infoTasks), S_OK);
        EXPECT_EQ(Describe(tasks, infoTasks), szExpected) << nTaskID;
    }
}

TEST(TaskTranslation, EachNoiseMaskKnowsVersionAndMode) {
    TrTaskInfo info;
    info.eTaskID = TASK_NOISE_MASK;
    info.noiseMaskSetting.nCount = 1;
    for (const int32_t nVersion : {3, 4, 5}) {
        info.eEffectVersion = nVersion;
        TaskList tasks, infoTasks;
        ASSERT_EQ(TranslateTask(info, PROCESS_VIDEO, tasks, infoTasks), S_OK);
        const CNoiseSetting& mask =
            static_cast<const CMaskNoiseSettingArray&>(*tasks.at(0)).vecMaskSetting.at(0);
        EXPECT_EQ(mask.eEffectVersion, nVersion);
        EXPECT_EQ(mask.eProcessMode, nVersion >= 5 ? PROCESS_VIDEO : PROCESS_NORMAL) << nVersion;
    }
}

// The same record feeds several settings of which each takes its own part.
TEST(TaskTranslation, ExposureComesFromTheRecordOfTheTask) {
    TrTaskInfo info;
    info.toneSetting.dExposure = 1.0;
    info.toneMaskSetting.dExposure = 2.0;
    info.cameraCorrectSetting.dExposure = 3.0;
    constexpr struct {
        TaskID eTaskID;
        double dTone, dCamera;
    } kCases[] = {
        {TASK_TONE, 1, 0}, {TASK_TONE_MASK, 1, 0}, {TASK_EXPOSURE_MASK, 1, 0}, {TASK_CAMERA_CORRECT, 0, 3}};
    for (const auto& [eTaskID, dTone, dCamera] : kCases) {
        info.eTaskID = eTaskID;
        info.eEffectVersion = EFFECT_VERSION_6;
        TaskList tasks, infoTasks;
        ASSERT_EQ(TranslateTask(info, PROCESS_NORMAL, tasks, infoTasks), S_OK);
        TrTaskInfo answer;
        ASSERT_EQ(tasks.at(0)->GetTrTaskInfo(answer), S_OK);
        EXPECT_EQ(answer.toneSetting.dExposure, dTone) << eTaskID;
        EXPECT_EQ(answer.cameraCorrectSetting.dExposure, dCamera) << eTaskID;
    }
}

TEST(TaskTranslation, TheLogTellsWhyNothingComesOfATask) {
    s_lDumpDebugMsg = 1;
    testing::internal::CaptureStderr();
    TaskList tasks, infoTasks;
    TranslateTask(Record(TASK_SATURATION, 8), PROCESS_NORMAL, tasks, infoTasks);
    TranslateTask(Record(TASK_GRAIN, 5), PROCESS_NORMAL, tasks, infoTasks);
    TranslateTask(Record(1000, 2), PROCESS_NORMAL, tasks, infoTasks);
    s_lDumpDebugMsg = 0;
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "[Pixora] [m_fnSourceFilterByVersion<V5>] Un-expected TaskID 641. Please check it.\n"
              "[Pixora] TaskID 641 wants an eEffectVersion from 6 on.\n"
              "[Pixora] [m_fnSourceFilterByVersion<V3>] Un-expected TaskID 1000. Please check it.\n");
}

}  // namespace
}  // namespace pixora
