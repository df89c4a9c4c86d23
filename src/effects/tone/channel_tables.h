#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>

#include "pixel/pixel_buffer.h"
#include "runtime/check.h"
#include "strategies/adjuster.h"
#include "strategies/mapping.h"
#include "tasks/effect.h"

namespace pixora {

// Levels and curves that differ from channel to channel, as the blocks read them.
class ChannelTables : public CBaseEffectData {
public:
    // Takes over what draw(channel, adjuster) draws for red, green and blue. Samples above the adjuster's
    // boundary stay as they are.
    template <class Draw>
    HRESULT Generate(CBasicAdjuster& adjuster, Draw draw) {
        for (int channel = 0; channel < 3; ++channel) {
            const HRESULT hr = draw(channel, adjuster);
            if (FAILED(hr)) return hr;
            uint16_t* const table = m_tables[channel];
            std::iota(table, table + 65536, uint16_t{0});
            std::ranges::transform(adjuster.Table(), table,
                                   [](uint32_t entry) { return static_cast<uint16_t>(entry); });
        }
        return S_OK;
    }

    HRESULT Apply(const PixelBuffer& pixelBufferSrc, const PixelBuffer& pixelBufferDst) const {
        CHECK_PTR(pixelBufferSrc.pBuffer);
        CHECK_PTR(pixelBufferDst.pBuffer);
        const uint16_t* const tables[] = {m_tables[2], m_tables[1], m_tables[0]};
        return MapChannels(pixelBufferSrc.View(), pixelBufferDst.View(), tables);
    }

private:
    uint16_t m_tables[3][65536];
};

}  // namespace pixora
