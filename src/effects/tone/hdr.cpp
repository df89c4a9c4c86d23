/*
 * Runs the HDR object of a companion module over a picture, block by block. CSetHDRInfo first
 * copies the whole picture; CSetHDR then sends each block to the object together with that copy,
 * so every block is judged against the same picture. Both tasks work in ROMM RGB. A new object is
 * made and given its parameters for each call, so blocks share no object. A failed margin query is
 * kept in the services' buffer under the render's serial, where Process finds it.
 */
#include "effects/tone/hdr.h"

#include "bridges/draxil_loader.h"
#include "bridges/velmor_adapter.h"
#include "pixora/companions/hdr.h"
#include "tasks/information_task.h"

namespace pixora {
namespace {

HRESULT CreateHdr(const CHDRSetting& setting, CompanionHandle<IHdr>& pHdr) {
    // Video takes its object from the Velmor adapter, every other mode from the Draxil loader.
    // Both fill the same handle, so the parameters below are set in one place.
    if (setting.eProcessMode == PROCESS_VIDEO) {
        const auto pAdapter = g_VelmorLoaderPtr.Get();
        CHECK_PTR(pAdapter);
        CHECK_HR(pAdapter->CreateHDR(pHdr));
    } else {
        const auto pLoader = g_DraxilLoaderPtr.Get();
        CHECK_PTR(pLoader);
        CHECK_HR(pLoader->CreateHDR(pHdr));
    }
    CHECK_HR(pHdr->SetStrength(setting.nHdrParam1));
    CHECK_HR(pHdr->SetRadius(setting.nHdrParam2));
    CHECK_HR(pHdr->SetBalance(setting.nHdrParam3));
    CHECK_HR(pHdr->SetDetailGain(setting.fHdrParam4));
    CHECK_HR(pHdr->SetDetailRadius(setting.nHdrParam5));
    CHECK_HR(pHdr->SetDetailBalance(setting.nHdrParam6));
    return S_OK;
}

}  // namespace

HRESULT CHDRControl::GetOverlapSize(const CHDRSetting& setting, int32_t nWidth, int32_t nHeight,
                                    uint32_t& nOverlap) const {
    // Set before anything can fail, because OverlapSize goes on to use the value even when no
    // object could be made.
    nOverlap = 0;
    CompanionHandle<IHdr> pHdr;
    CHECK_HR(CreateHdr(setting, pHdr));
    return pHdr->GetOverlap(&nOverlap, nWidth, nHeight);
}

HRESULT CHDRControl::SetHDREffect(const PixelBuffer& block, const CHDRSetting& setting, int32_t nImgWidth,
                                  int32_t nImgHeight, const MVRECT& curROI,
                                  const PixelBuffer& pixelBuf) const {
    // Describes a buffer as a part of the picture: its own size and memory, then the size of the
    // whole picture and the buffer's place in it. Samples are 16 bits wide, hence the doubled
    // stride: 300 samples are 600 bytes.
    const auto recordOf = [&](const PixelBuffer& buffer, int32_t x, int32_t y) {
        return HdrImage{buffer.nWidth,
                        buffer.nHeight,
                        buffer.nStride * 2,
                        0,
                        buffer.pBuffer,
                        nImgWidth,
                        nImgHeight,
                        x,
                        y};
    };
    // The snapshot covers the picture and so lies at 0, 0. Of curROI only the corner counts; the
    // block's size comes from the block. Both records are declared before pHdr and so outlive it.
    const HdrImage snapshot = recordOf(pixelBuf, 0, 0), image = recordOf(block, curROI.left, curROI.top);
    CompanionHandle<IHdr> pHdr;
    CHECK_HR(CreateHdr(setting, pHdr));
    CHECK_HR(pHdr->SetSnapshot(&snapshot));
    return pHdr->Process(&image);
}

namespace {

struct CHDRInfoData final : CBaseEffectData {
    OwnedPixelBuffer pixelBuf;
};

struct CSetHDRInfo final : InformationTask<CBaseEffect, CHDRInfoSetting, CHDRInfoData> {
    ColorSpace GetWorkColorSpace() const override { return ROMMRGB_SPACE; }

    HRESULT Measure(const Call& call, CHDRInfoData& record) const override {
        // Only the whole picture will do: SetHDREffect places the snapshot at 0, 0 of the picture,
        // so a copy of a part would be matched with the wrong pixels.
        if (call.in.Rect() != call.source.picture.Rect()) return E_INVALIDARG;
        return CopyPixelBuffer(call.in, record.pixelBuf);
    }
};

// Why the library could not tell the margin of a render. The plan asks for it but cannot fail, so the blocks
// answer this failure: without the margin they would have seams.
struct OverlapFailure {
    Revision nSerial = 0;
    HRESULT hr = S_OK;
};

struct CSetHDR final : EffectTask<CHDRControl, CHDRSetting> {
    ColorSpace GetWorkColorSpace() const override { return ROMMRGB_SPACE; }

    int32_t OverlapSize(const SourceInfo& source, const CHDRSetting& setting) const override {
        const HostRows& picture = source.picture;
        uint32_t nOverlap = 0;
        const HRESULT hr = engine().GetOverlapSize(setting, picture.nWidth, picture.nHeight, nOverlap);
        // The serial ties the failure to this render. A later success does not erase the entry, so
        // readers must compare serials.
        if (FAILED(hr)) services().buffer.Get<OverlapFailure>() = {source.render.nSerial, hr};
        // A margin as long as the longer side already reaches across the picture, so more is cut
        // off: for 6000 x 4000 pixels, 9000 becomes 6000. The cap also keeps the cast within
        // int32_t.
        return static_cast<int32_t>(std::min<uint32_t>(nOverlap, std::max(picture.nWidth, picture.nHeight)));
    }

    HRESULT Process(const Call& call) const override {
        const auto& failure = services().buffer.Get<OverlapFailure>();
        // A failure noted in render 7 stops the blocks of render 7 and is ignored in render 8.
        if (failure.nSerial == call.source.render.nSerial) CHECK_HR(failure.hr);
        // The record that CSetHDRInfo filled, which is why the row of TASK_HDR names
        // TASK_HDR_INFO.
        const auto* pHDRInfoData = Information<CHDRInfoData>(call.setting);
        CHECK_PTR(pHDRInfoData);
        const HostRows& picture = call.source.picture;
        return engine().SetHDREffect(call.out, call.setting, picture.nWidth, picture.nHeight,
                                     call.source.rectInput, pHDRInfoData->pixelBuf);
    }
};

}  // namespace

TaskRows HdrTasks() {
    static constexpr TaskRow kRows[] = {
        MakeTaskRow<CSetHDRInfo>(TASK_HDR_INFO, EFFECT_VERSION_3),
        MakeTaskRow<CSetHDR>(TASK_HDR, EFFECT_VERSION_3, TaskDevice::Cpu, TASK_HDR_INFO),
    };
    return kRows;
}

}  // namespace pixora
