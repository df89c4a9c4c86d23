// Dabs: the round marks that a stroke of the brush is made of.
#pragma once

#include <cstdint>
#include <span>

#include "pixel/pixel_buffer.h"
#include "tasks/mask_mapping.h"

namespace pixora {

// Decides which colours count as like the one under a dab.
enum class ColorClass : uint8_t { Other = 0, Reddish = 1, Greyish = 2 };

struct BrushPoint : Dab {
    uint8_t nFlow = 0;  // percent
    bool bColorAware = false;
    bool bErase = false;

    // Of a colour-aware dab: the picture under its centre.
    ColorClass eColorClass = ColorClass::Other;
    uint16_t nHue = 0;
    uint16_t nSaturation = 0;
    uint16_t nValue = 0;

    void SetCenterColor(uint16_t nRed, uint16_t nGreen, uint16_t nBlue);

    friend bool operator==(const BrushPoint&, const BrushPoint&) = default;
};

// A dab with a radius that rounds to 0 leaves no mark.
bool IsVisible(const Dab& dab);

// The box around all pixels of `area` that the dabs may change.
MVRECT BoxOfDabs(std::span<const BrushPoint> dabs, const MVRECT& area);

// Draws dabs in their order onto a filled mask of 8 or 16 bits that shows `rect` of the picture. On an
// inverted mask painting takes away and erasing adds. Colour-aware dabs need the pixels of that rectangle.
// A failure leaves the mask as it was.
HRESULT DrawDabs(std::span<const BrushPoint> dabs, bool bInverse, const PixelBuffer* pPicture,
                 const MVRECT& rect, const BufferData& mask);

}  // namespace pixora
