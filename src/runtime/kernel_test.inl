HRESULT Lookup(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
               const std::vector<uint16_t>& table) {
    const int32_t samples = part.source.Width() * source.step;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const uint16_t* in = source.At(part.source.left, y);
        uint16_t* out = destination.At(part.source.left, y);
        for (int32_t i = 0; i < samples; ++i) out[i] = table[in[i]];
    }
    return S_OK;
}

// A float polynomial of each sample; `gain` is a parameter of the run.
template <class T>
HRESULT Polynomial(const RegionPart& part, Plane<const T> source, Plane<T> destination, const float& gain) {
    const int32_t samples = part.source.Width() * source.step;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const T* in = source.At(part.source.left, y);
        T* out = destination.At(part.source.left, y);
        for (int32_t i = 0; i < samples; ++i) {
            const float x = static_cast<float>(in[i]) * (1.0f / 65535.0f);
            const float value = ((x * -0.3f + gain) * x + 0.1f) * x;
            out[i] = SaturatingCast<T>(value * 65535.0f + 0.5f);
        }
    }
    return S_OK;
}
