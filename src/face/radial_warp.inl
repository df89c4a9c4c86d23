// Positions are the picture's, so their rounding does not depend on the area.
HRESULT ReadAlongLines(const RegionPart& part, Plane<const uint16_t> in, Plane<uint16_t> out,
                       const RadialWarp& warp) {
    constexpr int32_t kStrip = 32;
    const float left = warp.area.left, lastX = warp.area.right - 1;
    const float top = warp.area.top, lastY = warp.area.bottom - 1;
    const MVRECT& rect = part.destination;
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        const float fY = warp.area.top + y;
        for (int32_t x = rect.left; x < rect.right; x += kStrip) {
            const int32_t count = std::min(kStrip, rect.right - x), first = warp.area.left + x;
            const uint16_t* const weights = warp.weights.At(x - warp.rect.left, y - warp.rect.top);
            uint16_t any = 0;
            for (int32_t i = 0; i < count; ++i) any |= weights[i];
            if (!any) {
                std::memcpy(out.At(x, y), in.At(x, y), 8 * count);
                continue;
            }

            float positions[2 * kStrip] = {};
            for (int32_t i = 0; i < count; ++i) {
                const float fX = first + i, share = weights[i] * warp.fFactor;
                positions[2 * i] = std::clamp(fX + (fX - warp.fCenterX) * share, left, lastX) - left;
                positions[2 * i + 1] = std::clamp(fY + (fY - warp.fCenterY) * share, top, lastY) - top;
            }
            uint16_t pixels[4 * kStrip];
            for (int32_t i = 0; i < count; i += 2) {
                InterpolateBilinearPixel_SSE41(in.first, in.width, in.height, in.stride, positions + 2 * i,
                                               pixels + 4 * i);
            }
            std::memcpy(out.At(x, y), pixels, 8 * count);
        }
    }
    return S_OK;
}
