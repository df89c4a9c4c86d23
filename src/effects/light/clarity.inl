HRESULT PushFromBlur(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                     const Clarity& clarity) {
    const double gain = clarity.dGain;
    const int32_t boundary = clarity.nBoundary;
    const auto pushed = [&](int32_t sample, int32_t blurred) {
        const double value = sample + 0.5 + (sample - blurred) * gain * clarity.weights(sample);
        return std::min(std::max(static_cast<int32_t>(value), 0), boundary);
    };
    constexpr int32_t kStrip = 64, kAhead = 4 * kStrip;
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kStrip) {
            const PixelWords* in = AsWords(source.At(x, y));
            const PixelWords* blur = AsWords(clarity.blur.At(x, y));
            uint16_t* const out = destination.At(x, y);
            platform::Prefetch(in, kAhead, kStrip);
            platform::Prefetch(blur, kAhead, kStrip);
            platform::Prefetch(AsWords(out), kAhead, kStrip);
            StoreColours(out, std::min(kStrip, part.source.right - x), [&](int32_t i) {
                return Colour{pushed(in[i].Blue(), blur[i].Blue()), pushed(in[i].Green(), blur[i].Green()),
                              pushed(in[i].Red(), blur[i].Red())};
            });
        }
    }
    return S_OK;
}
