#if PIXORA_SIMD

// Two pixels as 16-bit samples.
inline __m128i LoadTwoPixels(const uint16_t* pixels) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels));
}
inline __m128i LoadTwoPixels(const uint8_t* pixels) {
    return _mm_cvtepu8_epi16(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(pixels)));
}

// Working-space blue, green and red before the last shift, out of one pixel of `pixels`.
template <int kPixel>
inline __m128i Mix(SRGB8, const CROMMRGBColorContext& context, __m128i pixels) {
    const auto share = [&](int channel, int value) {
        return _mm_load_si128(reinterpret_cast<const __m128i*>(context.m_nSRGBShare[channel][value]));
    };
    const __m128i colour = _mm_min_epu16(pixels, _mm_set1_epi16(255));
    return _mm_add_epi32(_mm_add_epi32(share(0, _mm_extract_epi16(colour, 4 * kPixel)),
                                       share(1, _mm_extract_epi16(colour, 4 * kPixel + 1))),
                         share(2, _mm_extract_epi16(colour, 4 * kPixel + 2)));
}
template <int kPixel>
inline __m128i Mix(SRGB16, const CROMMRGBColorContext& context, __m128i pixels) {
    const auto share = [&](int column, int value) {
        const auto& m = SRGB16::kToProPhoto;
        return _mm_mullo_epi32(_mm_setr_epi32(m[2][column], m[1][column], m[0][column], 0),
                               _mm_set1_epi32(context.m_pixelSRGB64FastGammaDecode[value]));
    };
    return _mm_add_epi32(_mm_add_epi32(share(2, _mm_extract_epi16(pixels, 4 * kPixel)),
                                       share(1, _mm_extract_epi16(pixels, 4 * kPixel + 1))),
                         _mm_add_epi32(share(0, _mm_extract_epi16(pixels, 4 * kPixel + 2)),
                                       _mm_set1_epi32(SRGB16::kRounding)));
}

// Linear sRGB of four working-space pixels, a channel in each array.
struct FourColours {
    uint16_t blue[4], green[4], red[4];
};
inline FourColours LinearSRGB(const uint16_t* pixels) {
    // The multiplication takes signed samples. Each row of the matrix adds up to 8192, so the shift by 32768
    // comes back as one constant.
    const __m128i sign = _mm_set1_epi16(INT16_MIN);
    const __m128i offset = _mm_set1_epi32(32768 * 8192 + 4096);
    const __m128 first = _mm_castsi128_ps(_mm_xor_si128(LoadTwoPixels(pixels), sign));
    const __m128 second = _mm_castsi128_ps(_mm_xor_si128(LoadTwoPixels(pixels + 8), sign));
    const __m128i blueGreen = _mm_castps_si128(_mm_shuffle_ps(first, second, _MM_SHUFFLE(2, 0, 2, 0)));
    const __m128i redAlpha = _mm_castps_si128(_mm_shuffle_ps(first, second, _MM_SHUFFLE(3, 1, 3, 1)));
    const auto row = [&](const int32_t(&m)[3]) {
        const __m128i sum =
            _mm_add_epi32(_mm_madd_epi16(blueGreen, _mm_set1_epi32(m[1] * 65536 | (m[2] & 65535))),
                          _mm_madd_epi16(redAlpha, _mm_set1_epi32(m[0] & 65535)));
        return _mm_srai_epi32(_mm_add_epi32(sum, offset), 13);
    };
    FourColours linear;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(&linear),  // blue and green
                     _mm_packus_epi32(row(kToSRGB[2]), row(kToSRGB[1])));
    _mm_storel_epi64(reinterpret_cast<__m128i*>(linear.red), _mm_packus_epi32(row(kToSRGB[0]), offset));
    return linear;
}

#endif

// kWidenAlpha brings an alpha of 8 bits to 16.
template <class Encoding, class In, bool kWidenAlpha = false>
HRESULT ToProPhotoRGB(const RegionPart& part, Plane<const In> source, Plane<uint16_t> destination,
                      const CROMMRGBColorContext& context) {
    const int32_t width = part.source.Width();
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const In* in = source.At(part.source.left, y);
        uint16_t* out = destination.At(part.source.left, y);
        int32_t x = 0;
#if PIXORA_SIMD
        for (; x + 2 <= width; x += 2, in += 8, out += 8) {
            const __m128i pixels = LoadTwoPixels(in);
            const __m128i first = _mm_srli_epi32(Mix<0>(Encoding(), context, pixels), Encoding::kShift);
            const __m128i second = _mm_srli_epi32(Mix<1>(Encoding(), context, pixels), Encoding::kShift);
            __m128i alpha = pixels;
            if constexpr (kWidenAlpha) {
                alpha = _mm_mullo_epi16(_mm_min_epu16(pixels, _mm_set1_epi16(255)), _mm_set1_epi16(257));
            }
            _mm_storeu_si128(reinterpret_cast<__m128i*>(out),
                             _mm_blend_epi16(_mm_packus_epi32(first, second), alpha, 0b10001000));
        }
#endif
        for (; x < width; ++x, in += 4, out += 4) {
            uint16_t blue = in[0], green = in[1], red = in[2];
            ToProPhoto<Encoding>(context, red, green, blue);
            out[0] = blue;
            out[1] = green;
            out[2] = red;
            out[3] = kWidenAlpha ? std::min<int>(in[3], 255) * 257 : in[3];
        }
    }
    return S_OK;
}

// kStep 3 leaves alpha out, kNarrowAlpha takes its high byte.
template <class Encoding, class Out, int kStep, bool kNarrowAlpha = false>
HRESULT ToSRGB(const RegionPart& part, Plane<const uint16_t> source, Plane<Out> destination,
               const CROMMRGBColorContext& context) {
    const int32_t width = part.source.Width();
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const uint16_t* in = source.At(part.source.left, y);
        Out* out = destination.At(part.source.left, y);
        int32_t x = 0;
#if PIXORA_SIMD
        for (; x + 4 <= width; x += 4) {
            const FourColours linear = LinearSRGB(in);
            for (int i = 0; i < 4; ++i, in += 4, out += kStep) {
                out[0] = Encoding::Encode(context, linear.blue[i]);
                out[1] = Encoding::Encode(context, linear.green[i]);
                out[2] = Encoding::Encode(context, linear.red[i]);
                if constexpr (kStep == 4) out[3] = kNarrowAlpha ? in[3] >> 8 : in[3];
            }
        }
#endif
        for (; x < width; ++x, in += 4, out += kStep) {
            uint16_t blue = in[0], green = in[1], red = in[2];
            FromProPhoto<Encoding>(context, red, green, blue);
            out[0] = blue;
            out[1] = green;
            out[2] = red;
            if constexpr (kStep == 4) out[3] = kNarrowAlpha ? in[3] >> 8 : in[3];
        }
    }
    return S_OK;
}
