// The methods that older hosts call on buffers and values of their own. None of them edits a picture.
#include <algorithm>
#include <cmath>

#include "com/engine_object.h"
#include "com/host_checks.h"
#include "effects/colour/white_balance.h"
#include "effects/tone/tone_curve.h"
#include "pixel/buffer_control.h"
#include "retouch/image_analyzer.h"
#include "runtime/check.h"
#include "runtime/copy_plane.h"

namespace pixora {
namespace {

// Only two of the records hold something that is refused.
template <class Record>
HRESULT CheckSetting(const Record* pSetting) {
    // The requires test asks whether some CheckRecord takes this record. If so, its answer counts:
    // a GradientEffectSetting with nCount 0 comes back as E_INVALIDARG. If not, a pointer that is
    // not null is enough.
    CHECK_PTR(pSetting);
    if constexpr (requires { CheckRecord(*pSetting); }) return CheckRecord(*pSetting);
    return S_OK;
}

// Black is left to the engine, which refuses it.
HRESULT CheckColour(const double* pdColour) {
    CHECK_PTR(pdColour);
    return std::all_of(pdColour, pdColour + 3, [](double value) { return std::isfinite(value); })
               ? S_OK
               : E_INVALIDARG;
}

// Counts in bytes whatever the sample size: a PF_BGRA64 pixel is eight elements of the plane, and
// nStride, already in bytes, goes in unscaled.
Plane<uint8_t> BytesOf(const BufferData& buffer) {
    return {buffer.pBuffer, buffer.nWidth, buffer.nHeight, static_cast<size_t>(buffer.nStride),
            PixelLayoutOf(buffer.ePixelFormat).BytesPerPixel()};
}

// Between pictures of one size.
HRESULT CopyPicture(const BufferData& input, const BufferData& output) {
    // Picks one of three ways. One format in two places is a plain byte copy. One format, one
    // address and one stride needs no work. A change of format, or of stride within the same
    // memory, goes through pixelBufferIn.
    const bool bSameFormat = input.ePixelFormat == output.ePixelFormat,
               bSameMemory = input.pBuffer == output.pBuffer;
    if (bSameFormat && !bSameMemory) return CopyPlane(BytesOf(input), BytesOf(output));
    if (bSameFormat && input.nStride == output.nStride) return S_OK;

    // The boundaries say which byte of a 16-bit sample goes into 8 bits.
    if (!bSameFormat && output.ePixelFormat == PF_BGRA32 &&
        !(IsBoundary(input.nChannelBoundary) && IsBoundary(output.nChannelBoundary))) {
        // Only the step down to PF_BGRA32 needs both boundaries; going up to 16 bits or keeping
        // the format passes without them.
        return E_INVALIDARG;
    }
    OwnedPixelBuffer pixelBufferIn;
    // With shared memory, WriteHostRows writes over the rows that were read here, so this step is
    // told of it through bSameMemory.
    CHECK_HR(CBufferControl::m_fnPreProcessInputBuffer(input, pixelBufferIn, bSameMemory));
    return WriteHostRows(pixelBufferIn, output);
}

// All that the methods with two buffers do. An output of another size gets nothing, and then no success.
HRESULT CopyUnedited(const BufferData* pInput, const BufferData* pOutput, HRESULT hrAnswer) {
    CHECK_HR(CheckPicture(pInput));
    CHECK_HR(CheckPicture(pOutput));
    if (pInput->nWidth != pOutput->nWidth || pInput->nHeight != pOutput->nHeight) {
        // A failure code goes out as it is, while S_OK or S_FALSE turns into E_FAIL. For sizes 20
        // x 10 and 19 x 10, AdjustClarity answers E_NOTIMPL and RedEyeRecovery E_FAIL.
        return FAILED(hrAnswer) ? hrAnswer : E_FAIL;
    }
    CHECK_HR(CopyPicture(*pInput, *pOutput));
    return hrAnswer;
}

template <class Record>
HRESULT Unedited(const HostCall& call, const BufferData* pInput, const BufferData* pOutput,
                 const Record* pSetting, HRESULT hrAnswer) {
    // The setting is judged before the buffers are looked at: a gradient record with nCount 0 and
    // a null output give E_INVALIDARG, not E_POINTER. Its values have no effect on the copied
    // pixels.
    if (const HRESULT hr = CheckSetting(pSetting); FAILED(hr)) return call.Run([&] { return hr; });
    return call.RunToEnd([&] { return CopyUnedited(pInput, pOutput, hrAnswer); });
}

// An empty list counts as true, so RunAllTask answers S_OK when no task was pushed. One task of
// another kind makes it false, wherever it stands in the list.
bool HoldsOnlyRedEyes(const TaskList& tasks) {
    return std::ranges::all_of(tasks,
                               [](const auto& task) { return task->eTaskID == TASK_RED_EYE_RECOVERY; });
}

// For the methods that fill no record.
template <class Record>
HRESULT Unanswered(const Record* pRecord) {
    CHECK_PTR(pRecord);
    return E_NOTIMPL;
}

template <class Record>
HRESULT Unanswered(const BufferData* pInput, const Record* pRecord) {
    // The picture is judged before the record, so an unsupported format gives its own error and
    // not E_NOTIMPL.
    CHECK_HR(CheckPicture(pInput));
    return Unanswered(pRecord);
}

// The first check sees the host's raw record, the second the parameters that ReadRecord made of
// it. When the second one fails, setting is already written, so callers must drop it.
HRESULT ReadCurve(const ChannelSetting& record, CToneCurveRGBSetting& setting) {
    CHECK_HR(CheckRecord(record));
    setting.ReadRecord(record);
    return setting.HasFiniteParameters() ? S_OK : E_INVALIDARG;
}

HRESULT DrawCurve(const CToneCurveRGBSetting& setting, ToneMappingInfo* pMappingInfo) {
    CHECK_PTR(pMappingInfo);
    CHECK_PTR(pMappingInfo->pnMappingTable);
    CBasicAdjuster curve(CUBICSPLINE_STRATEGY);
    CHECK_HR(CToneCurveControl::m_fnGenerateCurveTable(setting, false, curve));
    // The host's array must have room for boundary + 1 entries: 256 for a boundary of 255, 65536
    // for 65535. Table and boundary are written only once the curve exists, so a failure above
    // leaves the host's record untouched.
    std::ranges::copy(curve.Table(), pMappingInfo->pnMappingTable);
    pMappingInfo->nChannelBoundary = curve.GetBoundary();
    return S_OK;
}

}  // namespace

// ---- Two buffers ----

#define UNEDITED(method, Record, answer)                                                                   \
    HRESULT CPixora::method(const BufferData* pInput, const BufferData* pOutput, const Record* pSetting) { \
        return Unedited(HostCall(this, __func__), pInput, pOutput, pSetting, answer);                      \
    }

// The last argument is what a method answers after a finished copy. E_NOTIMPL is a failure code,
// yet the output holds the whole picture by then; only the two red-eye methods report success.
// __func__ expands inside each method, so its HostCall gets that method's name.
UNEDITED(AdjustWhiteBalance, WhiteBalanceSetting, E_NOTIMPL)
UNEDITED(RedEyeRecovery, RedEyeRecoverySetting, S_OK)
UNEDITED(AdjustToneSetting, ToneSetting, E_NOTIMPL)
UNEDITED(AdjustToneLevel, LevelSetting, E_NOTIMPL)
UNEDITED(AdjustClarity, ClaritySetting, E_NOTIMPL)
UNEDITED(AdjustHSLColor, HSLColorSetting, E_NOTIMPL)
UNEDITED(CropRotate, CropRegion, E_NOTIMPL)
UNEDITED(RemoveNoise, NoiseSetting, E_NOTIMPL)
UNEDITED(ApplyVignetteEffect, VignetteSetting, E_NOTIMPL)
UNEDITED(SetBlackWhite, BWSetting, E_NOTIMPL)
UNEDITED(SpotRemove, SpotSetting, E_NOTIMPL)
UNEDITED(WhiteBalanceEffect, WhiteBalanceSetting, E_NOTIMPL)
UNEDITED(ToneEffect, ToneSetting, E_NOTIMPL)
UNEDITED(ClarityEffect, ClaritySetting, E_NOTIMPL)
UNEDITED(LevelEffect, LevelSetting, E_NOTIMPL)
UNEDITED(VignetteEffect, VignetteSetting, E_NOTIMPL)
UNEDITED(HSLColorEffect, HSLColorSetting, E_NOTIMPL)
UNEDITED(BlackWhiteEffect, BWSetting, E_NOTIMPL)
UNEDITED(SharpnessEffect, SharpnessSetting, E_NOTIMPL)
UNEDITED(SpotRemoveEffect, SpotSetting, E_NOTIMPL)
UNEDITED(RedEyeRecoveryEffect, RedEyeRecoverySetting, S_OK)
UNEDITED(GradientEffect, GradientEffectSetting, E_NOTIMPL)

HRESULT CPixora::SetSharpeness(const BufferData* pInput, const BufferData* pOutput,
                               const SharpnessSetting* pSetting, int32_t) {
    // The unnamed number has no effect. It keeps this method out of UNEDITED, which spells out
    // exactly three parameters.
    return Unedited(HostCall(this, __func__), pInput, pOutput, pSetting, E_NOTIMPL);
}

HRESULT CPixora::BrushEffect(const BufferData* pInput, const BufferData* pOutput,
                             const BrushEffectSetting* pSetting, const BrushPointList* pPoints) {
    // Tested before the HostCall exists, so a null list is answered ahead of the setting and the
    // buffers. The points themselves are not read.
    CHECK_PTR(pPoints);
    return Unedited(HostCall(this, __func__), pInput, pOutput, pSetting, E_NOTIMPL);
}

HRESULT CPixora::RunAllTask(const BufferData* pInput, const BufferData* pOutput) {
    return HostCall(this, __func__).RunToEnd([&] {
        // The lock covers only the look at the task list. It is released before the copy, so
        // copying a large picture does not hold up other calls that need m_csState; a task pushed
        // meanwhile does not change this answer.
        std::unique_lock lock(m_csState);
        const bool bOnlyRedEyes = HoldsOnlyRedEyes(m_TaskManager.Tasks());
        lock.unlock();
        return CopyUnedited(pInput, pOutput, bOnlyRedEyes ? S_OK : S_FALSE);
    });
}

// ---- Answers ----

HRESULT CPixora::GetHistogram(const BufferData* pInput, const CropRegion* pRegion,
                              HistogramDist* pHistogramDist) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        CHECK_PTR(pRegion);
        CHECK_PTR(pHistogramDist);
        CHECK_HR(CheckSamples(pInput));
        OwnedPixelBuffer pixelBufferIn;
        CHECK_HR(CBufferControl::m_fnPreProcessInputBuffer(*pInput, pixelBufferIn));
        CHistogramSetting histogramSetting;
        // GetHistogram takes no output argument: the counts reach the host through pHistogramDist,
        // which travels in the setting beside the region.
        histogramSetting.ReadRecord({pHistogramDist, *pRegion});
        return CImageAnalyzer().m_HistogramAnalyzer.GetHistogram(pixelBufferIn, histogramSetting);
    });
}

HRESULT CPixora::GetToneCurveInfo(const ChannelSetting* pCurveSetting, ToneMappingInfo* pMappingInfo) {
    return HostCall(this, __func__).Run([&]() -> HRESULT {
        CHECK_PTR(pCurveSetting);
        CToneCurveRGBSetting setting;
        CHECK_HR(ReadCurve(*pCurveSetting, setting));
        return DrawCurve(setting, pMappingInfo);
    });
}

HRESULT CPixora::GetToneCurveSplitInfo(ToneCurveSetting curveSetting, ToneMappingInfo* pMappingInfo,
                                       int32_t eChannel) {
    return HostCall(this, __func__).Run([&]() -> HRESULT {
        if (!IsWithin(eChannel, 0, 2)) return E_INVALIDARG;
        CToneCurveSetting setting;
        // Reads all three curves though one is drawn, so a bad curve in channel 0 also fails a
        // request for channel 2.
        for (int i = 0; i < 3; ++i) CHECK_HR(ReadCurve(curveSetting.channels[i], setting.ChannelSetting[i]));
        return DrawCurve(setting.ChannelSetting[eChannel], pMappingInfo);
    });
}

HRESULT CPixora::GetDropperWhiteBalance(const double* dDropperRGB, double* dTemperatureVal, double* dTintVal,
                                        int32_t nChannelBoundary) {
    return HostCall(this, __func__).Run([&]() -> HRESULT {
        CHECK_HR(CheckColour(dDropperRGB));
        if (!IsBoundary(nChannelBoundary)) return E_INVALIDARG;
        // Null result pointers are answered in here, after the colour and the boundary have
        // passed.
        return CColorTemperature().GetDropperWhiteBalance(dDropperRGB, dTemperatureVal, dTintVal,
                                                          nChannelBoundary);
    });
}

HRESULT CPixora::GetWhitePointValue(const double* dXYZ, double* pdTemperature, double* pdTint) {
    return HostCall(this, __func__).Run([&]() -> HRESULT {
        CHECK_HR(CheckColour(dXYZ));
        return CColorTemperature().GetWhitePointValue(dXYZ, pdTemperature, pdTint);
    });
}

// ---- Nothing but a code ----

HRESULT CPixora::GetResizeSharpSetting(int32_t, int32_t, int32_t, int32_t, SharpnessSetting* pSetting) {
    return HostCall(this, __func__).RunToEnd([&] { return Unanswered(pSetting); });
}

HRESULT CPixora::SpotRemoveDetection(const BufferData* pInput, SpotSetting* pSetting) {
    return HostCall(this, __func__).RunToEnd([&] { return Unanswered(pInput, pSetting); });
}

HRESULT CPixora::GetAutoToneSetting(const BufferData* pInput, ToneSetting* pToneSetting) {
    return HostCall(this, __func__).Run([&] { return Unanswered(pInput, pToneSetting); });
}

HRESULT CPixora::GetToneSettingInfo(ToneSetting* pToneSetting) {
    return HostCall(this, __func__).Run([&] { return Unanswered(pToneSetting); });
}

HRESULT CPixora::GetToneMappingInfo(ToneMappingInfo* pMappingInfo) {
    return HostCall(this, __func__).Run([&] { return Unanswered(pMappingInfo); });
}

HRESULT CPixora::GetHistogramStrategy() {
    return HostCall(this, __func__).Run([] { return S_OK; });
}

HRESULT CPixora::GetAutoWhiteBalance() {
    // Logs entry and end itself, as there is no work to hand to Run. The answer is E_FAIL, not
    // E_NOTIMPL.
    const HostCall call(this, __func__);
    call.LogEntry();
    call.LogEnd();
    return E_FAIL;
}

HRESULT CPixora::AddEffectInfo(const EffectInfo*) {
    return E_NOTIMPL;
}

HRESULT CPixora::ClearAllEffectInfo() {
    return HostCall(this, __func__).RunToEnd([] { return E_NOTIMPL; });
}

}  // namespace pixora
