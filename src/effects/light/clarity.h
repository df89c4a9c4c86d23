#pragma once

#include "pixel/pixel_buffer.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Local contrast.
struct CClaritySetting final
    : RecordSetting<CClaritySetting, CSimpleEffectSetting, &TrTaskInfo::claritySetting, TASK_CLARITY> {
    static auto Parameters(auto& r) { return std::tie(r.nClarity); }

    bool IsNoEffect() const override { return nClarity == 0 || !IsWithin(nClarity, -100, 100); }
};

// Pushes each sample away from a wide blur of the picture, or draws it nearer, by the weights of
// clarity_weights.h. Sizes are those of the whole picture.
class CClarityAdjuster : public CBaseEffect {
public:
    // The blur's radius, and so the margin.
    static int32_t GetNeighborSize(int32_t nImgWidth, int32_t nImgHeight);

    // The share of its distance from the blur that a sample of full weight moves.
    static double GetGain(double dClarity) { return dClarity / 100 * 0.5; }

    // Fills the colours of a buffer as large as the input.
    HRESULT GetBlur(const PixelBuffer& pixelBufferIn, int32_t nImgWidth, int32_t nImgHeight,
                    const PixelBuffer& blurMask) const;

    // Source and destination may be the same.
    HRESULT SetClarity(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst,
                       const PixelBuffer& pixelBufferBlur, double dClarity) const;
};

TaskRows ClarityTasks();

}  // namespace pixora
