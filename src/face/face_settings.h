// Settings of the effects that change faces. Each face has an amount of its own, and is named by the
// identifier that the host gave it.
#pragma once

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>

#include "pixora/masks.h"
#include "runtime/check.h"
#include "tasks/setting.h"

namespace pixora {

// Where faces are. Caches keep records of earlier renders, so a record never changes: whoever moves a face
// makes a new one and hands it to the tasks that are still to run.
using FaceFeaturePointsMap = std::map<int32_t, std::shared_ptr<const FaceFeaturePoints>>;

struct SingleFaceSetting {
    int32_t nFaceID = -1;
    int32_t nAmount = 0;                                 // percent; 0 leaves the face as it is
    std::shared_ptr<const FaceFeaturePoints> pFaceFPts;  // null until UpdateFaceInfo

    virtual ~SingleFaceSetting() = default;

    // Changes a face at the same place in the same way.
    virtual bool IsEqual(const SingleFaceSetting& face) const = 0;
};

// Self::Points() lists the landmarks that the effect depends on.
template <class Self>
struct SingleFace : SingleFaceSetting {
    bool IsEqual(const SingleFaceSetting& face) const override {
        const auto* other = dynamic_cast<const Self*>(&face);
        return other && static_cast<const Self&>(*this).HasSameAmount(*other) && HasSamePoints(*other);
    }

    bool HasSameAmount(const Self& other) const { return nAmount == other.nAmount; }

    // Faces without landmarks are never the same.
    bool HasSamePoints(const Self& other) const {
        return pFaceFPts && other.pFaceFPts &&
               detail::ForEachPair(Self::Points(*pFaceFPts), Self::Points(*other.pFaceFPts),
                                   [](const auto& a, const auto& b) {
                                       return std::equal(std::begin(a), std::end(a), std::begin(b), IsNear);
                                   });
    }

private:
    static bool IsNear(const FeaturePoint& a, const FeaturePoint& b) {
        constexpr double kTolerance = 0.001f;
        return std::abs(a.x - b.x) < kTolerance && std::abs(a.y - b.y) < kTolerance;
    }
};

struct CSingleFaceEyeEnlargeSetting final : SingleFace<CSingleFaceEyeEnlargeSetting> {
    static auto Points(const FaceFeaturePoints& f) { return std::tie(f.lEye, f.rEye); }
};

struct CSingleFaceThinningSetting final : SingleFace<CSingleFaceThinningSetting> {
    static auto Points(const FaceFeaturePoints& f) {
        return std::tie(f.lEye, f.rEye, f.mouth, f.faceOutline);
    }
};

struct CSingleFaceEyeBagRemovalSetting final : SingleFace<CSingleFaceEyeBagRemovalSetting> {
    double dFeather = 25.0;  // percent, softness of the mask below the eye

    static auto Points(const FaceFeaturePoints& f) { return std::tie(f.lEye, f.rEye, f.nose); }

    bool HasSameAmount(const CSingleFaceEyeBagRemovalSetting& other) const {
        return nAmount == other.nAmount && dFeather == other.dFeather;
    }
};

// What the face run asks of a setting, whatever the effect.
struct FaceSetting {
    virtual ~FaceSetting() = default;

    virtual HRESULT RemoveDisabledFaces() = 0;

    // S_FALSE: the setting does not have the face, and now has none.
    virtual HRESULT KeepFaceOnly(int32_t nFaceID) = 0;

    // Null if the setting does not have the face.
    virtual const SingleFaceSetting* FindFaceSetting(int32_t nFaceID) const = 0;

    // Attaches the landmarks of each face. E_FAIL: they are missing for one.
    virtual HRESULT UpdateFaceInfo(const FaceFeaturePointsMap& mapPoints) = 0;
};

// Settings are equal if all faces of the other one are here and at the same place. Their amounts do not
// count.
template <class Self, class Face, auto kRecord, TaskID kTask>
struct FaceEffect : Setting<Self, CBaseEffectSetting, kRecord, kTask>, FaceSetting {
    std::map<int32_t, Face> mapEffectSetting;  // by face identifier

    void ReadRecord(const FaceEffectSetting& record) {
        for (int32_t i = 0; i < record.nArraySize; ++i) {
            const FaceAmount& entry = record.pArray[i];
            Face& face = mapEffectSetting[entry.nFaceID];
            face.nFaceID = entry.nFaceID;
            face.nAmount = entry.nAmount;
        }
    }
    void WriteRecord(FaceEffectSetting& record) const {
        FaceAmount* pEntry = record.pArray;
        for (const auto& [nFaceID, face] : mapEffectSetting) *pEntry++ = {face.nAmount, nFaceID};
    }

    // The host's array must have one entry for each face.
    HRESULT GetTrTaskInfo(TrTaskInfo& info) const override {
        const FaceEffectSetting& record = info.*kRecord;
        if (record.nArraySize < 0 || static_cast<size_t>(record.nArraySize) != mapEffectSetting.size()) {
            DbgLog("[%s][GetTrTaskInfo] taskInfo.%s.nArraySize != mapEffectSetting.size() !!",
                   Self::kClassName, Self::kRecordName);
            return E_INVALIDARG;
        }
        if (record.nArraySize > 0) CHECK_PTR(record.pArray);
        return FaceEffect::Setting::GetTrTaskInfo(info);
    }

    bool IsNoEffect() const override {
        return std::all_of(mapEffectSetting.begin(), mapEffectSetting.end(),
                           [](const auto& entry) { return entry.second.nAmount == 0; });
    }

    bool HasSameParameters(const Self& other) const {
        return std::all_of(
            other.mapEffectSetting.begin(), other.mapEffectSetting.end(), [this](const auto& entry) {
                const auto found = mapEffectSetting.find(entry.first);
                return found != mapEffectSetting.end() && found->second.HasSamePoints(entry.second);
            });
    }

    HRESULT RemoveDisabledFaces() override {
        std::erase_if(mapEffectSetting, [](const auto& entry) { return entry.second.nAmount == 0; });
        return S_OK;
    }
    HRESULT KeepFaceOnly(int32_t nFaceID) override {
        std::erase_if(mapEffectSetting, [nFaceID](const auto& entry) { return entry.first != nFaceID; });
        return mapEffectSetting.empty() ? S_FALSE : S_OK;
    }
    const SingleFaceSetting* FindFaceSetting(int32_t nFaceID) const override {
        const auto found = mapEffectSetting.find(nFaceID);
        return found == mapEffectSetting.end() ? nullptr : &found->second;
    }
    HRESULT UpdateFaceInfo(const FaceFeaturePointsMap& mapPoints) override {
        for (auto& [nFaceID, face] : mapEffectSetting) {
            const auto found = mapPoints.find(nFaceID);
            if (found == mapPoints.end()) {
                DbgLog("[UpdateFaceInfoMap] Error: Find no face info %d !!!", nFaceID);
                return E_FAIL;
            }
            face.pFaceFPts = found->second;
        }
        return S_OK;
    }
};

struct CEyeEnlargeSetting final : FaceEffect<CEyeEnlargeSetting, CSingleFaceEyeEnlargeSetting,
                                             &TrTaskInfo::eyeEnlargeSetting, TASK_EYE_ENLARGE> {
    static constexpr char kClassName[] = "CEyeEnlargeSetting";
    static constexpr char kRecordName[] = "eyeEnlargeSetting";
};

struct CFaceThinningSetting final : FaceEffect<CFaceThinningSetting, CSingleFaceThinningSetting,
                                               &TrTaskInfo::faceThinningSetting, TASK_FACE_THINNING> {
    static constexpr char kClassName[] = "CFaceThinningSetting";
    static constexpr char kRecordName[] = "faceThinningSetting";
};

// Lightens the skin below the eyes. Two of these settings are never equal.
struct CEyeBagRemovalSetting final : FaceEffect<CEyeBagRemovalSetting, CSingleFaceEyeBagRemovalSetting,
                                                &TrTaskInfo::eyeBagRemovalSetting, TASK_EYE_BAG_REMOVAL> {
    static constexpr char kClassName[] = "CEyeBagRemovalSetting";
    static constexpr char kRecordName[] = "eyeBagRemovalSetting";

    bool IsEqual(const CBaseTaskInfo*) const override { return false; }
};

// Measures the colour of the skin for it.
struct CInternalEyeBagRemovalInfoSetting final
    : FaceEffect<CInternalEyeBagRemovalInfoSetting, CSingleFaceEyeBagRemovalSetting,
                 &TrTaskInfo::eyeBagRemovalSetting, TASK_EYE_BAG_REMOVAL_INFO> {
    static constexpr char kClassName[] = "CInternalEyeBagRemovalInfoSetting";
    static constexpr char kRecordName[] = "eyeBagRemovalSetting";
    static constexpr bool kInfoTask = true;

    bool IsNoEffect() const override { return false; }  // it measures all faces, whatever their amounts
    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return S_OK; }
};

}  // namespace pixora
