// How the tones of the whole picture are spread, which shapes the curves of the light task.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "pixel/pixel_buffer.h"
#include "tasks/info_setting.h"
#include "tasks/task_table.h"

namespace pixora {

struct CLightInfoSetting final : PictureInfoSetting<CLightInfoSetting, TASK_LIGHT_INFO> {
    static constexpr int32_t kVideoModeFrom = EFFECT_VERSION_3;
};

// A hill of the histogram. It is found as a valley of the negated slope, and named so.
struct LightInfoValley {
    int32_t nStart = 0;      // bin where the histogram begins to rise
    int32_t nEnd = 0;        // where it ends to fall
    int32_t nValley = 0;     // where it turns
    double dStartRatio = 0;  // shares of the pixels up to these bins
    double dEndRatio = 0;
    double dValleyRatio = 0;

    friend bool operator==(const LightInfoValley&, const LightInfoValley&) = default;
};

using ChannelLevels = std::array<int32_t, 3>;  // blue, green, red

struct LightInfoResult {
    // Until a picture was measured, the range is turned inside out.
    float fMaxGradient = -32767.0f;
    float fMinGradient = 32767.0f;

    // The lowest samples at or below which 0.01, 1, 25, 50, 75 and 100 percent of the pixels lie.
    ChannelLevels nLevel0001{}, nLevel01{}, nLevel25{}, nLevel50{}, nLevel75{}, nLevelMax{};

    std::array<uint32_t, 256>
        pnLumiDistribution{};                 // running counts of the level of a pixel's largest sample
    std::vector<LightInfoValley> vecValleys;  // from dark to bright

    friend bool operator==(const LightInfoResult&, const LightInfoResult&) = default;
};

struct CLightInfoData final : CBaseEffectData {
    LightInfoResult lightInfo;
};

// The slope of a smoothed histogram, negative where that rises.
struct HistogramSlope {
    // The further the quartiles lie apart, in bins, the more is smoothed.
    HistogramSlope(std::span<const uint32_t, 256> counts, int32_t nQuartileDistance);

    std::array<double, 256> slope{};
    std::array<double, 256> averaged{};  // over four bins
};

// Follows the rise and the fall behind bin nIndex and describes them in `valley`. True if they hold enough
// pixels to count.
bool FindValleyFromDiffFunction(int32_t nIndex, std::span<const double, 256> diff,
                                std::span<const uint32_t, 256> distribution, LightInfoValley& valley);

// Both analyses replace the whole result, or fail and leave it.
class CLightInfo final : public CBaseEffect {
public:
    // Version 3: the six levels of each channel.
    HRESULT GetLightInfo(const PixelBuffer& pixelBufferIn, LightInfoResult& result) const;

    // From version 4 on: the distribution, its valleys, and the darkest and brightest level of the largest
    // sample. Films get no valleys and the full range, so that their curves do not jump from frame to frame.
    HRESULT FindValley(const PixelBuffer& pixelBufferIn, const CLightInfoSetting& setting,
                       LightInfoResult& result) const;
};

TaskRows LightInfoTasks();

}  // namespace pixora
