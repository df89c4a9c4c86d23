/*
 * Pins down which tasks, versions and modes TranslateTask makes of a host's record. Record fills
 * in a record whose tasks have an effect, Translated runs the translation, and Describe turns both
 * lists into one line of text that tables of expected strings can be compared with. Further tests
 * start from a default record to see what is left out, follow single values through a setting and
 * back into a record, and read the log for tasks that a version does not know.
 */
#include "com/task_translation.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "effects/detail/noise.h"
#include "runtime/log.h"
#include "tasks/task_role.h"

namespace pixora {
namespace {

// Each task with its version, and "film" if it knows that it renders one. Information tasks follow the bar.
std::string Describe(const TaskList& tasks, const TaskList& infoTasks) {
    std::ostringstream text;
    const auto add = [&text](const CBaseTaskInfo& task) {
        text << task.eTaskID << 'v' << task.eEffectVersion
             << (task.eProcessMode == PROCESS_VIDEO ? " film " : " ");
    };
    for (const auto& task : tasks) add(*task);
    // Blanks count in the comparison: a main task ends with one, an information task also starts
    // with one. A light task with its information task reads "465v3 | 259v3 ", while a line
    // without information tasks ends at the bar.
    text << '|';
    for (const auto& task : infoTasks) {
        text << ' ';
        add(*task);
    }
    return text.str();
}

// Every task has an effect.
TrTaskInfo Record(int32_t nTaskID, int32_t nVersion) {
    TrTaskInfo info;
    info.eTaskID = static_cast<TaskID>(nTaskID);
    info.eEffectVersion = nVersion;
    // Light, HDR and the warps add nothing while they have no effect. With these values a known
    // task yields at least one step, which RefusesDerivedSteps relies on when it takes empty lists
    // for S_FALSE.
    info.toneSetting.nFillLight = 20;
    info.hdrSetting.nHdrParam1 = 1;
    info.meshWarpSetting.nCount = 1;
    info.liquifySetting.nWarpMaskID = 1;
    return info;
}

// The lists must stay declared before hr: members are initialised in order of declaration, and the
// initialiser of hr already fills them.
struct Translated {
    TaskList tasks, infoTasks;
    HRESULT hr;

    explicit Translated(const TrTaskInfo& info, ProcessMode eMode = PROCESS_NORMAL)
        : hr(TranslateTask(info, eMode, tasks, infoTasks)) {}
};

TEST(TaskTranslation, OneRecordMayMeanSeveralTasks) {
    // The number after v is that of the row found, not of the record: TASK_TONE at 5 uses row 4
    // and gives 465v4 513v4 65v4. Versions out of range are first brought to a known one, so
    // INT32_MIN ends at 3. Steps without parameters carry no mode; that is why 55v5 and 117v5 lack
    // "film" between noise settings that have it.
    constexpr struct {
        int32_t nTaskID, nVersion;
        const char* szPhoto;
        const char* szFilm = nullptr;  // null: the same
    } kCases[] = {
        {TASK_WHITE_BALANCE, INT32_MIN, "33v3 |", "33v3 film |"},
        {TASK_WHITE_BALANCE, INT32_MAX, "33v4 |", "33v4 film |"},
        {TASK_TONE, 3, "465v3 513v3 65v3 | 259v3 ", "465v3 513v3 65v3 | 259v3 film "},
        {TASK_TONE, 5, "465v4 513v4 65v4 | 259v4 ", "465v4 513v4 65v4 | 259v4 film "},
        {TASK_TONE, 7, "465v6 513v6 65v6 | 259v6 ", "465v6 513v6 65v6 | 259v6 film "},
        {TASK_TONE, 9, "465v8 513v8 65v8 | 259v8 ", "465v8 513v8 65v8 | 259v8 film "},
        {TASK_LIGHT, 8, "465v3 | 259v3 ", "465v3 | 259v3 film "},
        {TASK_TONE_MASK, 3, "513v3 81v3 |"},
        {TASK_TONE_MASK, 8, "513v4 81v3 |"},
        {TASK_EXPOSURE_MASK, 8, "513v3 |"},
        {TASK_CAMERA_CORRECT, 5, "513v3 609v3 |"},
        {TASK_CAMERA_CORRECT, 7, "513v6 609v6 |"},
        {TASK_CAMERA_CORRECT, 8, "753v8 609v8 |"},
        {TASK_HDR, 4, "1049153v3 | 275v3 "},
        {TASK_HDR, 8, "1049153v3 | 275v3 ", "71v5 1049153v3 film | 275v3 "},
        {TASK_NOISE, 3, "37v3 1048737v3 |"},
        {TASK_NOISE, 4, "37v4 117v4 1048737v4 |"},
        {TASK_NOISE, 8, "37v5 117v5 1048737v5 |", "55v5 37v5 film 117v5 1048737v5 film |"},
        {TASK_NOISE_MASK, 8, "1049073v5 |"},
        {TASK_SHARPNESS, 8, "53v3 129v3 |"},
        {TASK_VIGNETTE, 8, "69v3 177v3 |"},
        {TASK_LENS_CORRECT, 8, "101v3 193v3 |"},
        {TASK_LENS_BLUR_MASK, 8, "133v7 657v7 |"},
        {TASK_SKIN_TONE, 8, "625v6 | 323v6 "},
        {TASK_COLOR_SPLASH, 8, "705v8 | 355v8 "},
        {TASK_COLOR_SPLASH_MASK, 8, "721v8 | 371v8 "},
        {TASK_EYE_BAG_REMOVAL, 8, "56v7 | 339v7 "},
        {TASK_SPOT_REMOVE, 8, "261v3 130v3 |"},
        {TASK_OBJECT_REMOVE, 8, "149v3 178v3 |"},
        {TASK_WRINKLE_REMOVE, 8, "149v3 178v3 |"},
        {TASK_MESH_WARP, 8, "306v3 | 290v3 "},
        {TASK_LIQUIFY, 8, "306v3 | 290v3 "},
        {TASK_DETECT_AUTO_TONE, 8, "20v3 |"},
    };
    for (const auto& [nTaskID, nVersion, szPhoto, szFilm] : kCases) {
        const TrTaskInfo record = Record(nTaskID, nVersion);
        const Translated photo(record), film(record, PROCESS_VIDEO);
        EXPECT_EQ(szPhoto, Describe(photo.tasks, photo.infoTasks)) << nTaskID;
        EXPECT_EQ(szFilm ? szFilm : szPhoto, Describe(film.tasks, film.infoTasks)) << nTaskID;
    }
}

// A host can push a step that comes with another task only if that is an adjustment of its own, which it gets
// back.
TEST(TaskTranslation, RefusesDerivedSteps) {
    const auto isOwnAdjustment = [](const CBaseTaskInfo& step) {
        TrTaskInfo answer;
        return RoleOf(step.eTaskID) == TaskRole::Adjustment && SUCCEEDED(step.GetTrTaskInfo(answer));
    };
    size_t nSteps = 0;
    // Task numbers lie in two blocks, the second from 0x100000 on: 1048737, the noise task, is
    // 0x100000 + 161.
    for (const int32_t nFirst : {0, 0x100000}) {
        for (int32_t nTaskID = nFirst; nTaskID < nFirst + 1024; ++nTaskID) {
            // Film mode brings out the steps that photos do not get, such as 71 before HDR and 55
            // before noise.
            Translated made(Record(nTaskID, EFFECT_VERSION_LATEST), PROCESS_VIDEO);
            made.tasks.insert(made.tasks.end(), made.infoTasks.begin(), made.infoTasks.end());
            EXPECT_EQ(made.tasks.empty() ? S_FALSE : S_OK, made.hr) << nTaskID;
            for (const auto& step : made.tasks) {
                // TASK_LIGHT_INFO is derived from light and tone but has a filter row of its own,
                // so a record that names it is accepted.
                if (!step->bDerived || step->eTaskID == TASK_LIGHT_INFO || isOwnAdjustment(*step)) continue;
                EXPECT_EQ(S_FALSE, Translated(Record(step->eTaskID, EFFECT_VERSION_LATEST)).hr)
                    << step->eTaskID;
                ++nSteps;
            }
        }
    }
    // If the conditions above skipped each step, the loops would pass without having tested
    // anything.
    EXPECT_GT(nSteps, 0u);
}

TEST(TaskTranslation, LeavesOutWhatHasNoEffect) {
    // S_OK with empty lists means that the task is known but has nothing to do. Tone loses just
    // its light part and keeps exposure and tone. HDR at 5 shows for film that the step before it
    // is not added on its own either.
    constexpr struct {
        int32_t nTaskID, nVersion;
        const char* szExpected;
    } kCases[] = {
        {TASK_TONE, 7, "513v6 65v6 |"}, {TASK_LIGHT, 8, "|"}, {TASK_MESH_WARP, 8, "|"},
        {TASK_LIQUIFY, 8, "|"},         {TASK_HDR, 3, "|"},   {TASK_HDR, 5, "|"},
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
        // The cast is unchecked and relies on the noise mask rows adding a CMaskNoiseSettingArray
        // first. With at(), a missing task or mask throws instead of reading past the end.
        const CNoiseSetting& mask =
            static_cast<const CMaskNoiseSettingArray&>(*tasks.at(0)).vecMaskSetting.at(0);
        EXPECT_EQ(mask.eEffectVersion, nVersion);
        EXPECT_EQ(mask.eProcessMode, nVersion >= 5 ? PROCESS_VIDEO : PROCESS_NORMAL) << nVersion;
    }
}

// The same record feeds several settings of which each takes its own part.
TEST(TaskTranslation, ExposureComesFromTheRecordOfTheTask) {
    TrTaskInfo info;
    // Three different values tell which part of the record was read: a 2 in an answer would mean
    // that the exposure came from toneMaskSetting.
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
        // At version 6 the camera correction still begins with CExposureSetting; from 8 on it is
        // CCameraCorrectExpSetting.
        info.eEffectVersion = EFFECT_VERSION_6;
        TaskList tasks, infoTasks;
        ASSERT_EQ(TranslateTask(info, PROCESS_NORMAL, tasks, infoTasks), S_OK);
        TrTaskInfo answer;
        // The first task is the exposure in all four cases, since TASK_TONE leaves its light task
        // out without fill light.
        ASSERT_EQ(tasks.at(0)->GetTrTaskInfo(answer), S_OK);
        EXPECT_EQ(answer.toneSetting.dExposure, dTone) << eTaskID;
        EXPECT_EQ(answer.cameraCorrectSetting.dExposure, dCamera) << eTaskID;
    }
}

TEST(TaskTranslation, TheLogTellsWhyNothingComesOfATask) {
    s_lDumpDebugMsg = 1;
    testing::internal::CaptureStderr();
    TaskList tasks, infoTasks;
    // Version 8 knows this task, so it adds no line to the expected text.
    TranslateTask(Record(TASK_SATURATION, 8), PROCESS_NORMAL, tasks, infoTasks);
    // The search for a later version starts at 6 and stops at the first that knows the task, hence
    // "from 6 on".
    TranslateTask(Record(TASK_GRAIN, 5), PROCESS_NORMAL, tasks, infoTasks);
    // Version 2 is raised to 3 before the lookup, as the log shows. No later version knows task
    // 1000, so the hint is missing.
    TranslateTask(Record(1000, 2), PROCESS_NORMAL, tasks, infoTasks);
    s_lDumpDebugMsg = 0;
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "[Pixora] [m_fnSourceFilterByVersion<V5>] Un-expected TaskID 641. Please check it.\n"
              "[Pixora] TaskID 641 wants an eEffectVersion from 6 on.\n"
              "[Pixora] [m_fnSourceFilterByVersion<V3>] Un-expected TaskID 1000. Please check it.\n");
}

}  // namespace
}  // namespace pixora
