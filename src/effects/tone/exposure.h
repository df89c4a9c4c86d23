#pragma once

#include <array>
#include <cmath>
#include <memory>
#include <span>

#include "effects/tone/amount_tables.h"
#include "effects/tone/exposure_tables.h"
#include "effects/tone/tone_adjusters.h"
#include "tasks/masked_setting.h"
#include "tasks/masked_task.h"
#include "tasks/task_table.h"

namespace pixora {

struct MaskExposure {
    double dExposure = 0.0;  // -5..5 EV

    static auto Parameters(auto& r) { return std::tie(r.dExposure); }
};

// Exposure in EV of the whole picture and of each mask. The tone and exposure tasks feed it, below version 8
// the camera correction too, each with its share. The highest of their versions counts.
struct CExposureSetting final
    : MaskedSetting<CExposureSetting, &TrTaskInfo::toneMaskSetting, TASK_EXPOSURE_MASK, MaskExposure> {
    double dExposure = 0.0;
    double dCameraCorrectExposure = 0.0;

    void Read(const TrTaskInfo& info) {
        if (info.eTaskID == TASK_CAMERA_CORRECT) {
            dCameraCorrectExposure = info.cameraCorrectSetting.dExposure;
        } else {
            dExposure = info.toneSetting.dExposure;
            MaskedSetting::Read(info);
        }
    }

    HRESULT GetTrTaskInfo(TrTaskInfo& info) const override {
        info.toneSetting.dExposure = dExposure;
        info.toneMaskSetting.dExposure = dExposure;
        info.cameraCorrectSetting.dExposure = dCameraCorrectExposure;
        return MaskedSetting::GetTrTaskInfo(info);
    }

    // One mask out of range switches all of them off, unless the whole picture has an exposure too. Below
    // version 6, exposures of tone and camera that cancel each other count as none.
    bool IsNoEffect() const override {
        const bool bEven = eEffectVersion < EFFECT_VERSION_6
                               ? dExposure + dCameraCorrectExposure == 0.0
                               : dExposure == 0.0 && dCameraCorrectExposure == 0.0;
        return bEven && AmountsHaveNoEffect(vecMaskSetting, 5, &MaskExposure::dExposure);
    }

    std::shared_ptr<CBaseTaskInfo> WithoutMasks() const override {
        auto exposure = std::make_shared<CExposureSetting>(*this);
        exposure->vecMaskSetting.clear();
        exposure->vecMasks.clear();
        return exposure;
    }

    // The newer task leaves what it does not set: an exposure of 0 or masks that are all at 0.
    HRESULT MergeFrom(const CBaseTaskInfo* other) override {
        const auto* update = SameTask(other);
        if (!update) return E_INVALIDARG;
        eEffectVersion = std::max(eEffectVersion, update->eEffectVersion);
        if (update->dExposure != 0.0) dExposure = update->dExposure;
        if (update->dCameraCorrectExposure != 0.0) dCameraCorrectExposure = update->dCameraCorrectExposure;
        if (std::any_of(update->vecMaskSetting.begin(), update->vecMaskSetting.end(),
                        [](const MaskExposure& mask) { return mask.dExposure != 0.0; })) {
            vecMaskSetting = update->vecMaskSetting;
            vecMasks = update->vecMasks;
        }
        return S_OK;
    }

    // The effect data holds nothing of the masks.
    bool IsEqualParam(const CBaseTaskInfo* other) const override {
        const auto* same = SameTask(other);
        return same && HasSameGlobalExposure(*same);
    }

    bool HasSameParameters(const CExposureSetting& other) const {
        return HasSameGlobalExposure(other) && MaskedSetting::HasSameParameters(other);
    }
    bool HasFiniteParameters() const {
        return std::isfinite(dExposure) && std::isfinite(dCameraCorrectExposure) &&
               MaskedSetting::HasFiniteParameters();
    }

private:
    bool HasSameGlobalExposure(const CExposureSetting& other) const {
        return dExposure == other.dExposure && dCameraCorrectExposure == other.dCameraCorrectExposure;
    }
};

// Exposure in EV that comes with the camera correction, from version 8 on.
struct CCameraCorrectExpSetting final
    : Setting<CCameraCorrectExpSetting, CBaseEffectSetting, nullptr, TASK_CAMERA_CORRECT_EXPOSURE> {
    double dExposure = 0.0;

    static auto Parameters(auto& r) { return std::tie(r.dExposure); }
    void Read(const TrTaskInfo& info) { dExposure = info.cameraCorrectSetting.dExposure; }

    bool IsNoEffect() const override { return dExposure == 0.0; }

    HRESULT GetTrTaskInfo(TrTaskInfo&) const override { return E_NOTIMPL; }
};

// What each sample becomes.
struct ExposureTable : std::array<int32_t, 65536> {
    uint16_t nLastWithin;  // no sample up to this one becomes more than 65535
};

struct CEvenExposureData : CBaseEffectData {
    double dEverywhere = 0.0;  // EV for the whole picture
    ExposureTable table;       // the same for each sample
};

struct CExposureData : CEvenExposureData {
    const std::shared_ptr<const ExposureTables> pTables = ExposureTables::Get();
};

struct CExposureData3 final : CExposureData {
    RuleTable darker;  // for the whole picture
};

struct CExposureData8 final : CEvenExposureData {
    const std::shared_ptr<const AmountTables> pTables = AmountTables::Get(AmountSlider::Exposure, 65535);
};

// Makes a picture in the working space brighter or darker, as a whole and through masks, and keeps its hues.
//
// A mask has the size of the picture at least, 8 or 16 bits a sample, and adds its amount, in EV, where it
// reaches nChannelBoundary. One without samples changes nothing.
class CMaskExposureAdjuster6 : public CBaseEffect {
public:
    using Data = CExposureData;

    HRESULT GenerateEffectData(const CExposureSetting& setting, CExposureData& data) const;
    HRESULT GenerateEffectData(const CCameraCorrectExpSetting& setting, CExposureData& data) const;
    HRESULT AdjustExposure(const PixelBuffer& input, const PixelBuffer& output,
                           std::span<const double> amounts, std::span<const MaskView> masks,
                           const CExposureData& data) const;
};

// Has a tone curve for darkening the whole picture.
class CMaskExposureAdjuster final : public CBaseEffect {
public:
    using Data = CExposureData3;

    HRESULT GenerateEffectData(const CExposureSetting& setting, CExposureData3& data) const;
    HRESULT AdjustExposure(const PixelBuffer& input, const PixelBuffer& output,
                           std::span<const double> amounts, std::span<const MaskView> masks,
                           const CExposureData3& data) const;
};

// Follows measured responses from -5 to 5 EV.
class CMaskExposureAdjuster8 final : public CBaseEffect {
public:
    using Data = CExposureData8;

    HRESULT GenerateEffectData(const CExposureSetting& setting, CExposureData8& data) const;
    HRESULT AdjustExposure(const PixelBuffer& input, const PixelBuffer& output,
                           std::span<const double> amounts, std::span<const MaskView> masks,
                           const CExposureData8& data) const;
};

TaskRows ExposureTasks();

}  // namespace pixora
