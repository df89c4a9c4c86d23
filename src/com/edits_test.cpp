// A photographer at work, through the interfaces that a photo program has.
#include <algorithm>
#include <array>
#include <random>
#include <set>

#include "com/engine_testing.h"

namespace pixora {
namespace {

using testing::EnginePtr;
using testing::HostPixels;

constexpr int32_t kWidth = 97, kHeight = 71, kBuffer = 0;

// A picture with the sliders as they stand now.
struct Desk {
    HostPixels photo{kWidth, kHeight};
    TrTaskInfo edits;
    std::set<TaskID> moved;  // the records that the engine got

    void Open(const EnginePtr& engine, int32_t image) const {
        ASSERT_EQ(S_OK, engine->SetImage(image, &photo, 1.0f));
        ASSERT_EQ(S_OK, engine->RegisterImageRatio(image, kBuffer, 1.0f, &photo));
    }
    void Push(const EnginePtr& engine, int32_t image, TaskID task) {
        edits.eTaskID = task;
        ASSERT_EQ(S_OK, engine->Image_PushTask(image, kBuffer, &edits));
    }
};

HRESULT Render(const EnginePtr& engine, int32_t image, HostPixels& output) {
    const TrTaskInfo task = output.OutputTask();
    EXPECT_EQ(S_OK, engine->Image_PushTask(image, kBuffer, &task));
    return engine->Image_RunAllTask(image, kBuffer, {});
}

struct Dice : std::minstd_rand {
    int32_t Between(int32_t lowest, int32_t highest) {
        return lowest + static_cast<int32_t>((*this)() % (highest - lowest + 1));
    }
};

void MoveSliders(TrTaskInfo& edits, TaskID task, Dice& random) {
    switch (task) {
        case TASK_WHITE_BALANCE:
            edits.whiteBalanceSetting.nTemperature = random.Between(3000, 9000);
            edits.whiteBalanceSetting.nTint = random.Between(-50, 50);
            break;
        case TASK_TONE:
            edits.toneSetting.dExposure = random.Between(1, 20) / (random() % 2 ? 10.0 : -10.0);
            edits.toneSetting.nContrast = random.Between(-50, 50);
            edits.toneSetting.nWhitePoint = random.Between(-1, 1) * 30;
            break;
        case TASK_TONE_CURVE_RGB:
            edits.toneCurveRGBSetting.nShadows = random.Between(-1, 1) * 40;
            edits.toneCurveRGBSetting.nLights = random.Between(-50, 50);
            break;
        case TASK_SATURATION:
            edits.saturationSetting.nSaturation = random.Between(-1, 1) * 60;
            break;
        default:
            edits.sharpnessSetting.nAmount = random.Between(0, 3) * 30;
            edits.sharpnessSetting.fRadius = static_cast<float>(random.Between(1, 4));
            edits.sharpnessSetting.fInfoRadius = static_cast<float>(random.Between(7, 8));
            edits.sharpnessSetting.nMask = random.Between(0, 1) * 50;
    }
}

TEST(Edits, ARenderShowsThemAsTheyAreNowWhateverWasBefore) {
    Dice random;
    constexpr TaskID kTasks[] = {TASK_WHITE_BALANCE, TASK_TONE, TASK_TONE_CURVE_RGB, TASK_SATURATION,
                                 TASK_SHARPNESS};

    const EnginePtr engine = testing::MakeEngine();
    std::array<Desk, 2> desks;
    for (int32_t image = 0; image < 2; ++image) {
        Desk& desk = desks[image];
        std::ranges::generate(desk.photo.pixels, [&] { return static_cast<uint8_t>(random()); });
        desk.edits.eEffectVersion = EFFECT_VERSION_8;
        desk.edits.whiteBalanceSetting.nWhitePointTemperature = 5000;
        desk.Open(engine, image);
    }

    int32_t nUnlike = 0;
    for (int32_t step = 0; step < 200; ++step) {
        const int32_t image = random.Between(0, 1);
        Desk& desk = desks[image];
        if (step % 20 == 0) {
            const int32_t bCaches = random.Between(0, 1);
            EXPECT_EQ(S_OK, engine->ConfigProperty(PROPERTY_ALL_CACHES, sizeof(bCaches), &bCaches));
        }
        if (random.Between(0, 19) == 0) {
            EXPECT_EQ(S_OK, engine->Image_ClearTask(image, kBuffer));
            desk.moved.clear();
        }
        const TaskID task = kTasks[random.Between(0, 4)];
        HostPixels output(kWidth, kHeight), expected(kWidth, kHeight);
        if (random.Between(0, 4) == 0) {
            // A render that fails on its last step, or does not even begin.
            TrTaskInfo refused = desk.edits;
            MoveSliders(refused, TASK_TONE, random);
            refused.eTaskID = TASK_TONE;
            refused.sharpnessSetting.nAmount = 101;
            if (random() % 2) {
                refused.eTaskID = TASK_SHARPNESS;
                desk.moved.insert(TASK_SHARPNESS);
            } else {
                EXPECT_EQ(S_OK, engine->Image_CancelRunAllTask(image, kBuffer));
                desk.moved.insert(TASK_TONE);
            }
            EXPECT_EQ(S_OK, engine->Image_PushTask(image, kBuffer, &refused));
            EXPECT_TRUE(FAILED(Render(engine, image, output)));
            EXPECT_EQ(S_OK, engine->Image_StartRunAllTask(image, kBuffer));
            MoveSliders(desk.edits, refused.eTaskID, random);
            desk.Push(engine, image, refused.eTaskID);
        }
        MoveSliders(desk.edits, task, random);
        desk.Push(engine, image, task);
        desk.moved.insert(task);
        ASSERT_EQ(S_OK, Render(engine, image, output)) << step;

        const EnginePtr fresh = testing::MakeEngine();
        desk.Open(fresh, image);
        for (const TaskID moved : desk.moved) desk.Push(fresh, image, moved);
        ASSERT_EQ(S_OK, Render(fresh, image, expected)) << step;
        ASSERT_TRUE(output.pixels == expected.pixels) << "step " << step << ", task " << task;
        nUnlike += output.pixels != desk.photo.pixels;
    }
    EXPECT_GT(nUnlike, 150);
}

}  // namespace
}  // namespace pixora
