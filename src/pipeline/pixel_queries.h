// Questions about one pixel of a buffer. They wait for a running render.
#pragma once

#include <cstdint>

#include "pixora/result.h"
#include "pixora/results.h"

namespace pixora {

class CImage;

// The white balance that makes the unedited pixel grey. E_INVALIDARG outside the picture.
HRESULT QueryColorTemperature(CImage& image, int32_t x, int32_t y, TrTaskInfo& resultTaskInfo);

// The pixel as HSL colour and the tone curves got it. E_FAIL, with nothing written, where no render kept it.
HRESULT QueryTATMapInfo(CImage& image, int32_t x, int32_t y, PixelInfo& pixelInfo);
HRESULT QueryToneCurveTATMapInfo(CImage& image, int32_t x, int32_t y, PixelInfo& pixelInfo);

}  // namespace pixora
