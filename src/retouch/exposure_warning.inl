// A pixel is one word, so that the loop runs on vectors without sorting samples.
template <class In, class Out>
HRESULT PaintWarning(const RegionPart&, Plane<const In> source, Plane<Out> destination,
                     const Warning& warning) {
    using Word = std::conditional_t<sizeof(In) == 1, uint32_t, uint64_t>;
    using Luma = std::make_signed_t<Word>;
    constexpr int kBits = 8 * sizeof(In);
    constexpr Word kSample = (Word{1} << kBits) - 1;
    const auto wordOf = [](const int32_t* rgb) {
        return (rgb[0] & kSample) << 2 * kBits | (rgb[1] & kSample) << kBits | (rgb[2] & kSample);
    };
    const Word overColour = wordOf(warning.colours.nOverColor),
               underColour = wordOf(warning.colours.nUnderColor);
    const Luma over = warning.nOver, under = warning.nUnder;
    const int32_t shift = warning.nShift;
    const In* const in = source.first;
    Out* const out = destination.first;
    const ptrdiff_t width = source.width;
#pragma GCC ivdep
    for (ptrdiff_t x = 0; x < width; ++x) {
        Word pixel;
        std::memcpy(&pixel, in + 4 * x, sizeof pixel);
        const auto luma = static_cast<Luma>(30 * (pixel >> 2 * kBits & kSample) +
                                            59 * (pixel >> kBits & kSample) + 11 * (pixel & kSample));
        const Word alpha = pixel & kSample << 3 * kBits;
        pixel = luma >= over ? alpha | overColour : pixel;
        pixel = luma <= under ? alpha | underColour : pixel;
        if constexpr (std::is_same_v<In, Out>) {
            std::memcpy(out + 4 * x, &pixel, sizeof pixel);
        } else {
            for (int c = 0; c < 4; ++c)
                out[4 * x + c] = static_cast<Out>((pixel >> c * kBits & kSample) >> shift);
        }
    }
    return S_OK;
}
