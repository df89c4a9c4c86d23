/*
 * Runs one set of checks on each of the four face settings, then checks which landmarks single
 * faces compare. Make builds a setting from a host array, and UpdateFaceInfo attaches the
 * landmarks from PointsOf, without which settings that have faces never compare as equal.
 */
#include "face/face_settings.h"

#include <gmock/gmock.h>

namespace pixora {
namespace {

using testing::ElementsAre;
using testing::Field;

// Each face gets a record of its own with all landmarks at zero, so faces from two calls are at
// the same place.
FaceFeaturePointsMap PointsOf(std::initializer_list<int32_t> faces) {
    FaceFeaturePointsMap points;
    for (const int32_t nFaceID : faces) points[nFaceID] = std::make_shared<FaceFeaturePoints>();
    return points;
}

template <class T>
class FaceSettings : public testing::Test {
protected:
    // Entries hold the amount first: {40, 3} is amount 40 for face 3. The host's array is gone
    // after the return, so a setting must keep copies.
    std::shared_ptr<T> Make(std::vector<FaceAmount> amounts) {
        TrTaskInfo info;
        auto& record = info.*T::kHostRecord;
        record.pArray = amounts.data();
        record.nArraySize = static_cast<int32_t>(amounts.size());
        return MakeSetting<T>(info, {T::kTaskID, EFFECT_VERSION_7});
    }
};

using Effects = testing::Types<CEyeEnlargeSetting, CFaceThinningSetting, CEyeBagRemovalSetting,
                               CInternalEyeBagRemovalInfoSetting>;
TYPED_TEST_SUITE(FaceSettings, Effects);

TYPED_TEST(FaceSettings, WorksFaceByFace) {
    // Face 3 comes twice: the later entry overwrites its amount in the map, so three faces remain.
    const auto setting = this->Make({{40, 3}, {0, 5}, {20, 1}, {70, 3}});
    ASSERT_EQ(setting->mapEffectSetting.size(), 3u);
    EXPECT_EQ(setting->FindFaceSetting(3)->nAmount, 70);
    EXPECT_EQ(setting->FindFaceSetting(3)->nFaceID, 3);
    EXPECT_EQ(setting->FindFaceSetting(4), nullptr);
    EXPECT_FALSE(setting->IsNoEffect());

    // Faces are visited in ascending order: 1 gets its landmarks, 3 is missing and ends the loop,
    // so 5 stays without although its points are given.
    EXPECT_EQ(setting->UpdateFaceInfo(PointsOf({1, 5})), E_FAIL);
    EXPECT_TRUE(setting->FindFaceSetting(1)->pFaceFPts);
    EXPECT_FALSE(setting->FindFaceSetting(5)->pFaceFPts);
    EXPECT_EQ(setting->UpdateFaceInfo(PointsOf({1, 3, 5})), S_OK);

    EXPECT_EQ(setting->RemoveDisabledFaces(), S_OK);
    EXPECT_EQ(setting->mapEffectSetting.size(), 2u);
    EXPECT_EQ(setting->KeepFaceOnly(3), S_OK);
    EXPECT_EQ(setting->mapEffectSetting.size(), 1u);
    // Only face 3 is left, so keeping face 1 empties the map, and no faces means no effect.
    EXPECT_EQ(setting->KeepFaceOnly(1), S_FALSE);
    EXPECT_EQ(!TypeParam::kInfoTask, setting->IsNoEffect());
    EXPECT_EQ(!TypeParam::kInfoTask, this->Make({{0, 1}, {0, 2}})->IsNoEffect());
}

TYPED_TEST(FaceSettings, IsHandedBackInTheHostsArray) {
    const auto setting = this->Make({{40, 3}, {20, 1}});
    TrTaskInfo info;
    auto& record = info.*TypeParam::kHostRecord;
    FaceAmount faces[2];
    record.pArray = faces;
    if (std::is_same_v<TypeParam, CInternalEyeBagRemovalInfoSetting>) {
        EXPECT_EQ(setting->GetTrTaskInfo(info), S_OK);
        EXPECT_EQ(info.eTaskID, TASK_NONE);
        return;
    }
    // The setting has two faces, so each of these counts is refused before the task is written. -1
    // is caught before the cast to size_t would make it huge.
    for (const int32_t nWrong : {-1, 0, 1, 3}) {
        record.nArraySize = nWrong;
        EXPECT_EQ(setting->GetTrTaskInfo(info), E_INVALIDARG) << nWrong;
    }
    EXPECT_EQ(info.eTaskID, TASK_NONE);
    record.nArraySize = 2;
    EXPECT_EQ(setting->GetTrTaskInfo(info), S_OK);
    EXPECT_EQ(info.eTaskID, TypeParam::kTaskID);
    EXPECT_EQ(info.eEffectVersion, EFFECT_VERSION_7);
    // Entries come back in the order of the map, by identifier, not as the host sent them.
    EXPECT_THAT(faces, ElementsAre(Field(&FaceAmount::nFaceID, 1), Field(&FaceAmount::nFaceID, 3)));
    EXPECT_EQ(faces[1].nAmount, 40);
    record.pArray = nullptr;
    EXPECT_EQ(setting->GetTrTaskInfo(info), E_POINTER);
}

TYPED_TEST(FaceSettings, IsEqualWhileTheFacesStay) {
    constexpr bool bComparable = !std::is_same_v<TypeParam, CEyeBagRemovalSetting>;
    const auto setting = this->Make({{40, 3}});
    const auto other = this->Make({{41, 3}});
    EXPECT_FALSE(setting->IsEqual(other.get()));  // it is not known where the faces are

    FaceFeaturePointsMap points = PointsOf({3});
    ASSERT_EQ(setting->UpdateFaceInfo(points), S_OK);
    const auto copy = setting->DeepCopy();
    EXPECT_EQ(setting->IsEqual(copy.get()), bComparable);

    auto moved = std::make_shared<FaceFeaturePoints>();
    // The tolerance is 0.001f held as a double, a little above 0.001, so this still counts as the
    // same place. No effect lists the reserved points, so their move is ignored.
    moved->rEye[4].y = 0.001;
    moved->reserved[0].x = 9.0;
    points[3] = moved;
    ASSERT_EQ(other->UpdateFaceInfo(points), S_OK);
    EXPECT_EQ(setting->IsEqual(other.get()), bComparable);
    EXPECT_FALSE(setting->FindFaceSetting(3)->IsEqual(*other->FindFaceSetting(3)));  // other amounts

    // The setting in other shares the old record, so the next move needs a new one.
    moved = std::make_shared<FaceFeaturePoints>(*moved);
    moved->rEye[4].y = 0.0011;
    points[3] = moved;
    ASSERT_EQ(other->UpdateFaceInfo(points), S_OK);
    EXPECT_FALSE(setting->IsEqual(other.get()));

    *other = *setting;
    EXPECT_EQ(setting->IsEqualParam(other.get()), bComparable);
    EXPECT_TRUE(setting->FindFaceSetting(3)->IsEqual(*other->FindFaceSetting(3)));
}

template <class Face>
bool IsEqualAfter(void (*move)(FaceFeaturePoints&)) {
    // Both amounts stay 0, so only the landmarks that Face lists decide.
    auto moved = std::make_shared<FaceFeaturePoints>();
    move(*moved);
    Face face, other;
    face.pFaceFPts = std::make_shared<FaceFeaturePoints>();
    other.pFaceFPts = moved;
    return face.IsEqual(other);
}

TEST(SingleFace, EachEffectHasItsLandmarks) {
    const auto moveNose = [](FaceFeaturePoints& face) { face.nose[3].x = 1.0; };
    const auto moveMouth = [](FaceFeaturePoints& face) { face.mouth[11].x = 1.0; };
    const auto moveOutline = [](FaceFeaturePoints& face) { face.faceOutline[8].x = 1.0; };
    // A move by 1.0 is far beyond the tolerance, so equality means that the effect does not list
    // the moved group.
    EXPECT_TRUE(IsEqualAfter<CSingleFaceEyeEnlargeSetting>(moveNose));
    EXPECT_TRUE(IsEqualAfter<CSingleFaceEyeEnlargeSetting>(moveMouth));
    EXPECT_TRUE(IsEqualAfter<CSingleFaceThinningSetting>(moveNose));
    EXPECT_FALSE(IsEqualAfter<CSingleFaceThinningSetting>(moveMouth));
    EXPECT_FALSE(IsEqualAfter<CSingleFaceThinningSetting>(moveOutline));
    EXPECT_FALSE(IsEqualAfter<CSingleFaceEyeBagRemovalSetting>(moveNose));
    EXPECT_TRUE(IsEqualAfter<CSingleFaceEyeBagRemovalSetting>(moveOutline));
}

}  // namespace
}  // namespace pixora
