#if PIXORA_SIMD

// Two pixels as 16-bit samples.
inline __m128i LoadTwoPixels(const uint16_t* pixels) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels));
}
inline __m128i LoadTwoPixels(const uint8_t* pixels) {
    return _mm_cvtepu8_epi16(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(pixels)));
}

// Working-space blue, green and red before the last shift, of one pixel. Its samples come from memory, since
// it takes longer to get them out of a register.
template <class In>
inline __m128i Mix(SRGB8, const CROMMRGBColorContext& context, const In* pixel) {
    const auto share = [&](int channel) {
        const uint16_t value = std::min<uint16_t>(pixel[channel], 255);
        return _mm_load_si128(reinterpret_cast<const __m128i*>(context.m_nSRGBShare[channel][value]));
    };
    return _mm_add_epi32(_mm_add_epi32(share(0), share(1)), share(2));
}
inline __m128i Mix(SRGB16, const CROMMRGBColorContext& context, const uint16_t* pixel) {
    const auto share = [&](int column, uint16_t value) {
        const auto& m = SRGB16::kToProPhoto;
        return _mm_mullo_epi32(_mm_setr_epi32(m[2][column], m[1][column], m[0][column], 0),
                               _mm_set1_epi32(context.m_pixelSRGB64FastGammaDecode[value]));
    };
    return _mm_add_epi32(_mm_add_epi32(share(2, pixel[0]), share(1, pixel[1])),
                         _mm_add_epi32(share(0, pixel[2]), _mm_set1_epi32(SRGB16::kRounding)));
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
            const __m128i first = _mm_srli_epi32(Mix(Encoding(), context, in), Encoding::kShift);
            const __m128i second = _mm_srli_epi32(Mix(Encoding(), context, in + 4), Encoding::kShift);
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

constexpr int32_t kStrip = 64;

// Where the blue, green and red of a strip of working-space pixels stand in the table of their encoding.
template <class Encoding>
inline void FindEncoded(const PixelWords* __restrict pixels, int32_t count,
                        int32_t (&__restrict index)[3][kStrip]) {
    int32_t i = 0;
#if PIXORA_SIMD >= 2
    // Two products at once, which takes a quarter off the whole conversion. The multiplication takes signed
    // samples. Each row of the matrix adds up to 8192, so the shift by 32768 comes back as one constant.
    for (; i + 8 <= count; i += 8) {
        const auto four = [&](int32_t first) {
            return __m256(*reinterpret_cast<const __m256i_u*>(pixels + first) ^ _mm256_set1_epi16(INT16_MIN));
        };
        const auto inOrder = [&](__m256 words) { return _mm256_permute4x64_epi64(__m256i(words), 0xd8); };
        const __m256i blueGreen = inOrder(_mm256_shuffle_ps(four(i), four(i + 4), 0x88));
        const __m256i redAlpha = inOrder(_mm256_shuffle_ps(four(i), four(i + 4), 0xdd));
        for (int c = 0; c < 3; ++c) {
            const auto& m = kToSRGB[2 - c];
            const Int8 sum =
                Int8(_mm256_madd_epi16(blueGreen, _mm256_set1_epi32(m[1] * 65536 | (m[2] & 65535)))) +
                Int8(_mm256_madd_epi16(redAlpha, _mm256_set1_epi32(m[0] & 65535))) + 32768 * 8192;
            std::memcpy(&index[c][i], &sum, sizeof sum);
        }
    }
#endif
    for (; i < count; ++i) {
        for (int c = 0; c < 3; ++c) {
            const auto& m = kToSRGB[2 - c];
            index[c][i] = m[0] * pixels[i].Red() + m[1] * pixels[i].Green() + m[2] * pixels[i].Blue();
        }
    }
    for (auto& channel : index) {
        for (int32_t k = 0; k < count; ++k) channel[k] = EncodedIndex<Encoding>(channel[k]);
    }
}

// kStep 3 leaves alpha out, kNarrowAlpha takes its high byte.
template <class Encoding, class Out, int kStep, bool kNarrowAlpha = false>
HRESULT ToSRGB(const RegionPart& part, Plane<const uint16_t> source, Plane<Out> destination,
               const CROMMRGBColorContext& context) {
    int32_t index[3][kStrip];
    uint16_t colour[3][kStrip];
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kStrip) {
            const int32_t count = std::min(kStrip, part.source.right - x);
            const PixelWords* const in = AsWords(source.At(x, y));
            Out* const out = destination.At(x, y);
            platform::Prefetch(in, 4 * kStrip, kStrip);
            FindEncoded<Encoding>(in, count, index);
            for (int c = 0; c < 3; ++c)
                LookUpWords(Encoding::EncodeTable(context), index[c], count, colour[c]);
#pragma GCC ivdep
            for (int32_t i = 0; i < count; ++i) {
                const uint32_t blue = colour[0][i], green = colour[1][i], red = colour[2][i];
                const uint32_t alpha = in[i].redAlpha >> (kNarrowAlpha ? 24 : 16);
                if constexpr (sizeof(Out) == 2) {
                    AsWords(out)[i].blueGreen = blue | green << 16;
                    AsWords(out)[i].redAlpha = red | alpha << 16;
                } else {
                    const uint32_t pixel = blue | green << 8 | red << 16 | alpha << 24;
                    std::memcpy(out + kStep * i, &pixel, kStep);
                }
            }
        }
    }
    return S_OK;
}
