#pragma once

#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Sharpens the lightness. The same setting serves the analysis of the whole picture before it.
struct CSharpenSetting final
    : RecordSetting<CSharpenSetting, CSimpleEffectSetting, &TrTaskInfo::sharpnessSetting, TASK_SHARPNESS,
                    TASK_SHARPNESS_INFO> {
    static auto Parameters(auto& r) {
        return std::tie(r.nAmount, r.fRadius, r.fInfoRadius, r.nDetail, r.nMask, r.nOutputMode, r.nGrayLevel);
    }

    void ScaleBy(const Scale& scale) override;
    bool IsSeenByDetections() const override { return false; }
    bool IsNoEffect() const override { return nAmount < 1; }
};

// How strong the edges of a picture are. An edge is the difference between a pixel's lightness and the
// blurred one.
struct SharpnessInfo {
    static constexpr int32_t kRanges = 32;

    int32_t nMaxEdge = -65535;
    int32_t nMinEdge = 65535;
    uint32_t nRangeNumber[kRanges] = {};      // edges in each range of strength
    int32_t nRangeDivider[kRanges + 1] = {};  // where the ranges begin, and the end of the last
    uint32_t nPivot = 1;                      // the divider below which four fifths of the edges lie
    double dBound = 0.0;                      // what the strongest edge is compressed to
};

// The analysis of an image's own picture. It lasts as long as the image, since edits do not change it.
struct SharpnessInfoData {
    SharpnessInfo sharpnessInfo;
    bool bFilled = false;
    float fInfoRadius = 0.0f;  // what it was made with
    ColorSpace eColorSpace = ROMMRGB_SPACE;
    Revision nRevision = 0;
};

// Sharpens by adding the edges of the lightness to it once more. Planes have one sample a pixel and the size
// and stride of each other.
class CSharpness : public CBaseEffect {
public:
    // Pixels around a region that its sharpening depends on.
    static int32_t GetNeighborSize(const CSharpenSetting& setting);

    // The blurred lightness, and ten times that. E_INVALIDARG for a radius that does not round to 1..15.
    HRESULT GetBlurTenfoldBuffer(const PixelBuffer& luma, const PixelBuffer& blur, float fRadius) const;
    HRESULT GetBlurTenfold(const PixelBuffer& luma, const IntPixelBuffer& image, float fRadius) const;

    // Adds the edges of a part of the picture to the analysis. `image` holds the tenfold blur.
    HRESULT GetSharpenessInfo(const PixelBuffer& luma, const IntPixelBuffer& image,
                              SharpnessInfo& info) const;

    // Turns the tenfold blur into ten times the edges, the strong ones compressed.
    HRESULT GetNormalEdge(const PixelBuffer& luma, const IntPixelBuffer& image,
                          const SharpnessInfo& info) const;

    // How much each pixel is sharpened: little where the picture is flat. Nothing for a setting without a
    // mask. The plane of the lightness is written over on the way.
    HRESULT GetSharpenessMask(const PixelBuffer& luma, const IntPixelBuffer& image, const PixelBuffer& mask,
                              const CSharpenSetting& setting, const SharpnessInfo& info) const;

    // Writes the sharpened picture, or the view that the setting asks for. The mask is only read if the
    // setting has one. E_INVALIDARG for a setting out of range.
    HRESULT ApplySharpeness(const PixelBuffer& in, const PixelBuffer& out, const IntPixelBuffer& image,
                            const PixelBuffer& mask, const CSharpenSetting& setting,
                            const SharpnessInfo& info) const;
};

TaskRows SharpnessTasks();

}  // namespace pixora
