// Scales both chroma planes of the colours, a part of a row at a time.
template <class Model>
HRESULT ScaleChroma(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                    const Model& model) {
    constexpr int32_t kPixels = 256;
    typename Model::Lightness L[kPixels];
    int32_t first[kPixels], second[kPixels];
    const int32_t percent = model.nPercent;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kPixels) {
            const int32_t count = std::min(kPixels, part.source.right - x);
            model.Split(source.At(x, y), L, first, second, count);
            for (int32_t i = 0; i < count; ++i) {
                first[i] = Model::kFirst.Limit((first[i] * percent + 50) / 100);
                second[i] = Model::kSecond.Limit((second[i] * percent + 50) / 100);
            }
            model.Join(L, first, second, destination.At(x, y), count);
        }
    }
    return S_OK;
}
