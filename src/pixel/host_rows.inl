// Shifts samples down. Pixels of different size share the first samples, beginning with `channel` of the
// source.
template <class In, class Out, int kShift>
HRESULT ConvertSamples(const RegionPart& part, Plane<const In> source, Plane<Out> destination,
                       const int32_t& channel) {
    const int32_t width = part.source.Width();
    const int32_t shared = std::min(source.step, destination.step);
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const In* in = source.At(part.source.left, y) + channel;
        Out* out = destination.At(part.source.left, y);
        if (source.step == destination.step) {
            for (int32_t i = 0; i < width * shared; ++i) out[i] = static_cast<Out>(in[i] >> kShift);
            continue;
        }
        for (int32_t x = 0; x < width; ++x, in += source.step, out += destination.step) {
            for (int32_t c = 0; c < shared; ++c) out[c] = static_cast<Out>(in[c] >> kShift);
        }
    }
    return S_OK;
}
