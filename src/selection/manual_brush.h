#pragma once

#include <optional>

#include "strategies/polygon.h"

namespace pixora {

// Stamps hard discs along a stroke, over a mask that stays the host's.
class CManualBrush {
public:
    HRESULT Begin(const BufferData& mask);
    HRESULT End();
    HRESULT AddPoint(int32_t x, int32_t y, int32_t nRadius, bool bNewStroke, bool bPaint,
                     const BufferData& output);

private:
    BufferData m_bufferData;
    std::optional<PixelPoint> m_last;
};

}  // namespace pixora
