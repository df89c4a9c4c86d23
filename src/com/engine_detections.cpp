// The engine looks at a picture: at a buffer with its edits, or at pixels that the host hands over.
#include "com/engine_buffers.h"
#include "com/host_checks.h"
#include "pipeline/detection_run.h"
#include "platform/clock.h"
#include "retouch/image_analyzer.h"

namespace pixora {
namespace {

MVRECT RegionOrAll(const HostRows& buffer) {
    return buffer.rectROI.IsEmpty() ? buffer.Rect() : buffer.rectROI;
}

template <class Buffer>
HRESULT CheckWarning(const Buffer* pInput, const Buffer* pOutput, const OvUdExpsrSetting* pSetting) {
    CHECK_PTR(pSetting);
    CHECK_HR(CheckSamples(pInput));
    return CheckSamples(pOutput);
}

HRESULT PaintWarning(const HostRows& input, const HostRows& output, const MVRECT& rect,
                     const OvUdExpsrSetting& expsrSetting) {
    return CImageAnalyzer().m_OverUnderExposure.GetOvUdExpsrImage(input, output, rect, expsrSetting);
}

}  // namespace

// ---- Buffers with their edits ----

template <class Detect>
HRESULT CPixora::AnswerDetection(const HostCall& call, const char* szName, int32_t lImageID,
                                 int32_t lBufferID, TrTaskInfo* pTaskInfo, Detect detect) {
    return call.Run([&]() -> HRESULT {
        CHECK_PTR(pTaskInfo);
        const std::lock_guard engineLock(m_csLock);
        return WithBuffer(call, lImageID, lBufferID, [&](CImage* pImage) -> HRESULT {
            const PerformanceRun performance(lImageID, lBufferID);
            const double start = platform::Seconds();
            CHECK_HR(detect(*pImage, *pTaskInfo));
            if (!s_lEnablePerf || !szName) return S_OK;
            const double seconds = platform::Seconds() - start;
            DbgLog("%s: %f ", szName, seconds);
            g_PerformanceCenter.AddRecord(PERFORMANCE_DETECTION, szName, seconds, true);
            return S_OK;
        });
    });
}

HRESULT CPixora::Detect_Redeye(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) {
    return AnswerDetection(HostCall(this, __func__), "Detect Red eye", lImageID, lBufferID, pTaskInfo,
                           DetectRedeye);
}

HRESULT CPixora::Detect_CloneHeal(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) {
    return AnswerDetection(HostCall(this, __func__), nullptr, lImageID, lBufferID, pTaskInfo,
                           DetectCloneHeal);
}

HRESULT CPixora::Detect_AutoTone(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) {
    return AnswerDetection(HostCall(this, __func__), "Detect Auto Tone", lImageID, lBufferID, pTaskInfo,
                           DetectAutoTone);
}

HRESULT CPixora::Detect_AutoWB(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) {
    return AnswerDetection(HostCall(this, __func__), "Detect Auto WB", lImageID, lBufferID, pTaskInfo,
                           DetectColorTemperature);
}

HRESULT CPixora::Detect_AutoDenoise(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) {
    return AnswerDetection(HostCall(this, __func__), "Detect Auto Denoise", lImageID, lBufferID, pTaskInfo,
                           DetectAutoDenoise);
}

HRESULT CPixora::Detect_AutoSaturation(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) {
    return AnswerDetection(HostCall(this, __func__), "Detect Auto Saturation", lImageID, lBufferID, pTaskInfo,
                           DetectAutoSaturation);
}

// Tone is chosen for the picture with its white balance, and saturation for that with both.
HRESULT CPixora::Detect_AutoSettings(int32_t lImageID, int32_t lBufferID, TrTaskInfo* pTaskInfo) {
    const auto detect = [&](CImage& image, TrTaskInfo& answer) -> HRESULT {
        TrTaskInfo tmpTaskInfo;  // the latest version, from 5000 K
        const auto push = [&](TaskID eTaskID) {
            tmpTaskInfo.eTaskID = eTaskID;
            return Image_PushTask(lImageID, lBufferID, &tmpTaskInfo);
        };
        CHECK_HR(DetectAutoDenoise(image, tmpTaskInfo));
        answer.noiseSetting = tmpTaskInfo.noiseSetting;
        CHECK_HR(DetectColorTemperature(image, tmpTaskInfo));
        answer.whiteBalanceSetting = tmpTaskInfo.whiteBalanceSetting;
        CHECK_HR(push(TASK_WHITE_BALANCE));
        CHECK_HR(DetectAutoTone(image, tmpTaskInfo));
        answer.toneSetting = tmpTaskInfo.toneSetting;
        CHECK_HR(push(TASK_TONE));
        CHECK_HR(DetectAutoSaturation(image, tmpTaskInfo));
        answer.saturationSetting = tmpTaskInfo.saturationSetting;
        return S_OK;
    };
    return AnswerDetection(HostCall(this, __func__), "Detect Auto Settings", lImageID, lBufferID, pTaskInfo,
                           detect);
}

// ---- The host's own pixels ----

HRESULT CPixora::RedEyeDetection(const BufferData* pInput, const CropRegion* pRegion,
                                 RedEyeRecoverySetting* pRecovery) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        CHECK_PTR(pRegion);
        CHECK_PTR(pRecovery);
        CHECK_HR(CheckSamples(pInput));
        return CImageAnalyzer().m_RedEyeDetect.RedEyeDetection(*pInput, *pRegion, *pRecovery);
    });
}

HRESULT CPixora::OvUdExpsrImage(const BufferData* pInput, const BufferData* pOutput,
                                const OvUdExpsrSetting* pSetting) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        CHECK_HR(CheckWarning(pInput, pOutput, pSetting));
        const HostRows input = *pInput, output = *pOutput;
        const MVRECT rect = Contains(input.Rect(), input.rectROI) ? RegionOrAll(input) : input.Rect();
        CHECK_HR(PaintWarning(input, output, rect, *pSetting));

        // An engine that works in place also paints the warning into a 16-bit input. Older hosts rely on it.
        std::unique_lock lock(m_csState);
        const bool bPaintsInput = m_bInPlaceEffect && input.ePixelFormat == PF_BGRA64;
        lock.unlock();
        return bPaintsInput && input.pBuffer != output.pBuffer ? PaintWarning(input, input, rect, *pSetting)
                                                               : S_OK;
    });
}

HRESULT CPixora::GetOvUdExpsrImage(const BufferData* pInput, const BufferData* pOutput,
                                   const OvUdExpsrSetting* pSetting) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        CHECK_HR(CheckWarning(pInput, pOutput, pSetting));
        HostRows regions[] = {*pInput, *pOutput};
        for (HostRows& rows : regions) {
            if (!Contains(rows.Rect(), RegionOrAll(rows))) return E_INVALIDARG;
            rows = rows.Sub(RegionOrAll(rows));
        }
        return PaintWarning(regions[0], regions[1], regions[0].Rect(), *pSetting);
    });
}

HRESULT CPixora::GetOvUdExpsrImageChunk(const BufferDataChunk* pInput, const BufferDataChunk* pOutput,
                                        const OvUdExpsrSetting* pSetting) {
    return HostCall(this, __func__).RunToEnd([&]() -> HRESULT {
        CHECK_HR(CheckWarning(pInput, pOutput, pSetting));
        return PaintWarning(*pInput, *pOutput, HostRows(*pInput).Rect(), *pSetting);
    });
}

}  // namespace pixora
