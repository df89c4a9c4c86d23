// Turns a picture about its top left corner.
template <bool kCubic>
HRESULT Rotate(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
               const Turn& turn) {
    const int32_t stride = static_cast<int32_t>(source.stride);
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        for (int32_t x = 0; x + 1 < destination.width; x += 2) {
            const float left = turn.x + turn.cosine * x - turn.sine * y;
            const float top = turn.y + turn.sine * x + turn.cosine * y;
            const float positions[] = {left, top, left + turn.cosine, top + turn.sine};
            uint16_t* out = destination.At(x, y);
            if constexpr (kCubic) {
                InterpolateSplinePixel(source.first, source.width, source.height, stride, positions, out,
                                       0.5f);
            } else {
                InterpolateBilinearPixel_SSE41(source.first, source.width, source.height, stride, positions,
                                               out);
            }
        }
    }
    return S_OK;
}
