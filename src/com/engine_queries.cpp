// Questions that change nothing: about one pixel, about times, and about effect versions.
#include <algorithm>
#include <cmath>
#include <vector>

#include "com/engine_buffers.h"
#include "com/host_checks.h"
#include "effects/colour/auto_white_balance.h"
#include "effects/colour/hue_bands.h"
#include "effects/tone/tone_curve.h"
#include "pixel/buffer_control.h"
#include "pixel/hsv.h"
#include "pixel/working_space.h"
#include "runtime/round.h"
#include "tasks/no_setting_task.h"

namespace pixora {
namespace {

// Fills ROMMRGB from RGB, which must have been read before. Buffers in one of the two sRGB spaces
// go through the colour context. For the others each channel is just encoded with the exponent
// 1/1.8 and keeps the buffer's own white: a quarter of white becomes about 0.46 of white.
HRESULT EncodeInWorkingSpace(const BufferLayout& buffer, PixelInfo& info) {
    const int32_t white = buffer.nChannelBoundary;
    if (buffer.eColorSpace == SRGB_SPACE || buffer.eColorSpace == SRGB64_SPACE)
        return g_ROMMRGBColorContext.SRGBToProPhotoRGBDouble(info.RGB, info.ROMMRGB, white, 65535, true,
                                                             true);
    for (int32_t c = 0; c < 3; ++c) {
        const double encoded = std::pow(1.0 * info.RGB[c] / white, 0.5555555555555556);
        info.ROMMRGB[c] = Round<uint16_t>(encoded * white);
    }
    return S_OK;
}

// The record is both question and answer: its flags say what to work out, and the results go into
// the same record. The order matters, because ROMMRGB is made from RGB, and HSV from ROMMRGB if
// that was asked for, otherwise from RGB.
template <class Buffer>
HRESULT DescribePixel(const Buffer* pInput, int32_t x, int32_t y, PixelInfo* pPixelInfo) {
    CHECK_PTR(pPixelInfo);
    CHECK_HR(CheckSamples(pInput));
    PixelInfo& info = *pPixelInfo;
    // Whatever code the reader fails with, the host sees E_FAIL.
    if (FAILED(CBufferControl::m_fnGetPixelRGB(*pInput, x, y, info.RGB))) return E_FAIL;
    if (info.bCalcROMMRGB) CHECK_HR(EncodeInWorkingSpace(*pInput, info));
    if (!info.bCalcHSV) return S_OK;

    const auto [red, green, blue] = info.bCalcROMMRGB ? info.ROMMRGB : info.RGB;
    auto& [hue, saturation, value] = info.HSV;
    // Working-space values take the 16-bit conversion even if the buffer itself has 8 bits per
    // channel.
    if (info.bCalcROMMRGB || pInput->nChannelBoundary > 255) {
        RGB16ToHSV(red, green, blue, hue, saturation, value);
    } else {
        // Samples are 16 bits wide even in an 8-bit buffer. A plain cast would turn 256 into 0, so
        // larger values are held at 255.
        const auto byte = [](uint16_t sample) {
            return static_cast<uint8_t>(std::min<uint16_t>(sample, 255));
        };
        RGB8ToHSV(byte(red), byte(green), byte(blue), hue, saturation, value);
    }
    return S_OK;
}

// The pixel as HSL colour or the tone curves got it. E_FAIL, with nothing written, where no render kept it.
HRESULT ReadMap(CImage& image, ImageCacheType eType, int32_t x, int32_t y, PixelInfo& pixelInfo) {
    // Read into a local first, so that a failed lookup leaves the caller's record as it was.
    std::array<uint16_t, 3> RGB;
    CHECK_HR(image.WithRenderer([&](Renderer& renderer, const RenderRequest&) {
        return renderer.Services().buffer.Get<CImageCacheManager>().GetCachePixel(RGB, x, y, eType);
    }));
    std::ranges::copy(RGB, pixelInfo.ROMMRGB);
    return S_OK;
}

// The white balance that makes the unedited pixel grey. E_INVALIDARG outside the picture.
HRESULT QueryColorTemperature(CImage& image, int32_t x, int32_t y, TrTaskInfo& resultTaskInfo) {
    return image.WithRenderer([&](Renderer& renderer, const RenderRequest&) -> HRESULT {
        // The record's effect version is an input here: it decides which processor the factory
        // returns. The answer goes into the whiteBalanceSetting of the same record.
        const CNoSettingTask task(TASK_DROPPER_TEMPERATURE, resultTaskInfo.eEffectVersion);
        const auto* const pDropProcessor =
            dynamic_cast<const Dropper*>(renderer.Factory().GetTaskProcesor(task));
        // The cast gives null if the processor is of another kind, and the query then ends here.
        CHECK_PTR(pDropProcessor);
        const HostRows& picture = renderer.Source().picture;
        if (!picture.HasSamples()) return E_INVALIDARG;
        uint16_t RGB[3];
        CHECK_HR(CBufferControl::m_fnGetPixelRGB(picture, x, y, RGB));
        return pDropProcessor->GetDropColorTemperature(RGB, resultTaskInfo.whiteBalanceSetting);
    });
}

// Reads the pixel from the map into ROMMRGB, derives HSV from it, and then finds the two hue bands
// that the hue belongs to, with a weight for each.
HRESULT QueryTATMapInfo(CImage& image, int32_t x, int32_t y, PixelInfo& pixelInfo) {
    CHECK_HR(ReadMap(image, TAT_MAP_CACHE, x, y, pixelInfo));
    const auto [red, green, blue] = pixelInfo.ROMMRGB;
    auto& [hue, saturation, value] = pixelInfo.HSV;
    RGB16ToHSV(red, green, blue, hue, saturation, value);
    // A grey such as 30000, 30000, 30000 has saturation 0 and therefore no meaningful hue. It gets
    // -1 for both bands and no weight, and still counts as a success.
    if (saturation != 0)
        return GetHueWeight(hue, pixelInfo.hueColor1, pixelInfo.hueColor2, pixelInfo.dWeight1,
                            pixelInfo.dWeight2);
    pixelInfo.hueColor1 = pixelInfo.hueColor2 = -1;
    pixelInfo.dWeight1 = pixelInfo.dWeight2 = 0;
    return S_OK;
}

// Here the weights depend on the tone in the map, on a scale that ends at 65535; HSV and the hue
// bands are not touched.
HRESULT QueryToneCurveTATMapInfo(CImage& image, int32_t x, int32_t y, PixelInfo& pixelInfo) {
    CHECK_HR(ReadMap(image, TONE_CURVE_MAP_CACHE, x, y, pixelInfo));
    CToneCurveControl::GetTonePixelMap(pixelInfo.ROMMRGB, 65535, pixelInfo.dToneWeight);
    return S_OK;
}

}  // namespace

// The pointer asks many times a second, so these leave no entry in the log.
#define PIXEL_QUERY(method, Record, query)                                                                \
    HRESULT CPixora::method(int32_t lImageID, int32_t lBufferID, int32_t x, int32_t y, Record* pRecord) { \
        CHECK_PTR(pRecord);                                                                               \
        const HostCall call(this, __func__);                                                              \
        const auto ask = [&](CImage* pImage) { return LOG_HR(query(*pImage, x, y, *pRecord)); };          \
        return Guarded([&] { return WithBuffer(call, lImageID, lBufferID, ask); });                       \
    }

// The three methods differ in their record and query alone. The record is checked for null before
// the call is registered, and the query runs inside Guarded and WithBuffer.
PIXEL_QUERY(Query_ColorTemperature, TrTaskInfo, QueryColorTemperature)
PIXEL_QUERY(Query_TATMapInfo, PixelInfo, QueryTATMapInfo)
PIXEL_QUERY(Query_ToneCurveTATMapInfo, PixelInfo, QueryToneCurveTATMapInfo)

HRESULT CPixora::GetPixelInfo(const BufferData* pInput, int32_t x, int32_t y, PixelInfo* pPixelInfo) {
    return Guarded([&] { return DescribePixel(pInput, x, y, pPixelInfo); });
}

HRESULT CPixora::GetPixelInfoChunk(const BufferDataChunk* pInput, int32_t x, int32_t y,
                                   PixelInfo* pPixelInfo) {
    return Guarded([&] { return DescribePixel(pInput, x, y, pPixelInfo); });
}

// Meant to be called twice: with null pRecords it gives the number of records, then with an array
// whose capacity is passed in pnCount. On return pnCount holds the number copied: with 4 records,
// a capacity of 10 becomes 4, and a capacity of 2 stays 2.
HRESULT CPixora::Query_PerformanceInfo(int32_t lImageID, int32_t lBufferID, uint32_t* pnCount,
                                       PerformanceRecord* pRecords) {
    // With measuring switched off, not even the pointers are looked at.
    if (!s_lEnablePerf) return S_FALSE;
    CHECK_PTR(pnCount);
    const auto copy = [&](CImage*) {
        if (!pRecords) {
            *pnCount = g_PerformanceCenter.GetRecordCount(lImageID, lBufferID);
            return S_OK;
        }
        std::vector<PerformanceRecord> records;
        // Fetched anew on each call, so the number may differ from the one given earlier. Taking
        // the smaller of the two keeps the copy within the host's array.
        g_PerformanceCenter.GetRecords(lImageID, lBufferID, records);
        *pnCount = std::min(*pnCount, static_cast<uint32_t>(records.size()));
        std::copy_n(records.begin(), *pnCount, pRecords);
        return S_OK;
    };
    const HostCall call(this, __func__);
    return Guarded([&] { return WithBuffer(call, lImageID, lBufferID, copy); });
}

// Answers S_OK if the new list can stand for the old one. The order of the effects does not
// matter, but the lists must be equally long, and each new effect must occur in the old list. Two
// empty lists match, as long as the pointers are not null.
HRESULT CPixora::CompareEffectVersion(const int32_t* nEffectID_Ori, const int32_t* nEffectVer_Ori,
                                      int32_t nOri, const int32_t* nEffectID_New,
                                      const int32_t* nEffectVer_New, int32_t nNew) {
    const auto compare = [&]() -> HRESULT {
        CHECK_PTR(nEffectID_Ori);
        CHECK_PTR(nEffectVer_Ori);
        CHECK_PTR(nEffectID_New);
        CHECK_PTR(nEffectVer_New);
        if (nOri != nNew) return S_FALSE;
        for (int32_t i = 0; i < nNew; ++i) {
            bool bFound = false;
            for (int32_t j = 0; j < nOri; ++j) {
                if (nEffectID_Ori[j] != nEffectID_New[i]) continue;
                // A changed version counts only if the new one is at least EFFECT_VERSION_7; below
                // that, different versions pass as equal. The inner loop goes on after a match, so
                // an id that is listed twice in the old list is checked against both versions.
                if (nEffectVer_Ori[j] != nEffectVer_New[i] && nEffectVer_New[i] >= EFFECT_VERSION_7)
                    return S_FALSE;
                bFound = true;
            }
            if (!bFound) return S_FALSE;
        }
        return S_OK;
    };
    // A null pointer also ends as S_FALSE, so the host gets just two answers.
    return compare() == S_OK ? S_OK : S_FALSE;
}

}  // namespace pixora
