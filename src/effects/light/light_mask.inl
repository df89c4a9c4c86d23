inline int32_t Luminance(double, const PixelWords& pixel) {
    return MeanOfChannels(pixel.Blue(), pixel.Green(), pixel.Red());
}

inline int32_t Luminance(float, const PixelWords& pixel) {
    const float sum = (pixel.Blue() * 0.3333333f + pixel.Green() * 0.3333334f) + pixel.Red() * 0.3333333f;
    constexpr float kNoFraction = 8388608;  // adding it rounds to the nearest, ties to even
    return static_cast<int32_t>((sum + kNoFraction) - kNoFraction);
}

inline float Third(double difference) {
    return static_cast<float>(difference / 3.0);
}

inline float Third(float difference) {
    return difference * 0.33333334f;
}

template <class Real>
HRESULT GetLuminance(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                     const MaskMaking<Real>& making) {
    const uint32_t* const power = making.pnMaskMapping;
    const int32_t boundary = making.nBoundary, count = part.source.Width();
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const PixelWords* const in = AsWords(source.At(part.source.left, y));
        uint16_t* const __restrict out = destination.At(part.source.left, y);
        for (int32_t x = 0; x < count; ++x) {
            out[x] = static_cast<uint16_t>(power[std::min(Luminance(Real{}, in[x]), boundary)]);
        }
    }
    return S_OK;
}

template <class Real>
HRESULT GetGradientMask(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                        const MaskMaking<Real>& making) {
    const uint32_t* const power = making.pnMaskMapping;
    const Real* const logarithm = making.pLogTable;
    const double boundary = making.nBoundary;
    const float full = making.fGradientMin;
    const int32_t left = part.source.left, count = part.source.Width();
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const uint16_t* const luminance = source.At(left, y);
        const uint16_t* const small = making.blurs[0].At(left, y);
        const uint16_t* const medium = making.blurs[1].At(left, y);
        const uint16_t* const large = making.blurs[2].At(left, y);
        uint16_t* const __restrict out = destination.At(left, y);
        for (int32_t x = 0; x < count; ++x) {
            const Real own = logarithm[luminance[x]];
            const float gradient = Third(own - logarithm[small[x]]) + Third(own - logarithm[medium[x]]) +
                                   Third(own - logarithm[large[x]]);
            const float share = std::min(std::max(gradient / full, 0.0f), 1.0f);
            out[x] = static_cast<uint16_t>(power[static_cast<int32_t>(share * boundary + 0.5)]);
        }
    }
    return S_OK;
}
