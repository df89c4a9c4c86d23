#pragma once

#include <cmath>
#include <memory>
#include <mutex>

#include "pixel/pixel_buffer.h"
#include "tasks/mask_view.h"
#include "tasks/setting.h"
#include "tasks/task_table.h"

namespace pixora {

// Film grain inside a mask.
struct CGrainSetting final
    : Setting<CGrainSetting, CBaseMaskSettingArray, &TrTaskInfo::grainSetting, TASK_GRAIN> {
    double dAmount = 0.0;        // 0..100 percent
    double dGrainParam2 = 25.0;  // this and the next change nothing
    double dGrainParam3 = 50.0;

    static auto Parameters(auto& r) { return std::tie(r.dAmount, r.dGrainParam2, r.dGrainParam3); }

    std::optional<bool> HasInverseBrush() const override { return true; }
    bool IsNoEffect() const override { return dAmount == 0; }

    // A new amount keeps the texture.
    bool IsEqualParam(const CBaseTaskInfo* other) const override {
        const auto* same = SameTask(other);
        return same && HasSameTexture(*same);
    }
    bool HasSameParameters(const CGrainSetting& other) const {
        return dAmount == other.dAmount && HasSameTexture(other);
    }

private:
    bool HasSameTexture(const CGrainSetting& other) const {
        return std::abs(dGrainParam2 - other.dGrainParam2) <= 0.001 &&
               std::abs(dGrainParam3 - other.dGrainParam3) <= 0.001;
    }
};

// The texels of a texture, row after row without gaps. Every texture is the beginning of one sequence, so the
// longest serves all pictures.
struct CGrainData final : CBaseEffectData {
    std::shared_ptr<const platform::Pages> pTexture;

    size_t Texels() const { return pTexture ? pTexture->Size() / sizeof(uint16_t) : 0; }
    bool Fits(const SourceInfo& source) const override;
};

// Adds a grey texture to the middle tones. The texture has seven tenths of the size of the host's picture and
// is stretched over the buffer, so that a preview shows the grain of the full picture.
class CGrain final : public CBaseEffect {
public:
    // E_OUTOFMEMORY also for more than 2^30 texels.
    HRESULT InitGrainData(const SourceInfo& source, CGrainData& data) const;

    // Fills one sample a pixel with the texture as it lies over a rectangle of the source.
    HRESULT StretchTexture(const SourceInfo& source, const MVRECT& rect, const CGrainData& data,
                           const PixelBuffer& grain) const;

    // Changes the pixels, which belong to the source, where they stand. Mask and grain have their size.
    HRESULT ApplyGrainMask(const PixelBuffer& pixels, const MaskView& effectMask, const PixelBuffer& grain,
                           const SourceInfo& source, const CGrainSetting& setting) const;

private:
    // No render can tell whether it finds the texels here or makes them.
    mutable std::mutex m_lock;
    mutable std::shared_ptr<const platform::Pages> m_pLongest;
};

TaskRows GrainTasks();

}  // namespace pixora
