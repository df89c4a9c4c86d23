#include "geometry/vignette_strip.inl"

inline void Change(const ToneStyle& style, uint16_t* pixels, int32_t count, const MaskBytes& mask,
                   const VignetteWeights& weights) {
    MoveTones(pixels, count, mask, weights, style.moves.data(), 65535);
}

// The light is multiplied, then bent towards the shoulder or the toe.
inline void Change(const ExposureStyle& style, uint16_t* pixels, int32_t count, const MaskBytes& mask,
                   const VignetteWeights&) {
    constexpr int32_t kSize = PixelStrip::kSize;
    int32_t index[kSize];
    float gain[kSize], bend[kSize];
    std::copy_n(mask.bytes, kSize, index);
    LookUp(style.gain, index, count, gain);
    LookUp(style.bend, index, count, bend);
    PixelStrip exposed;
    LoadStrip(pixels, 4, count, exposed);
    for (auto* const channel : {&exposed.b, &exposed.g, &exposed.r}) {
        auto& samples = *channel;
        if (style.bBrighter) {
            int32_t bent[kSize];
            for (int32_t i = 0; i < count; ++i)
                samples[i] = LimitedSample(samples[i] * gain[i] + 0.5f, 65535);
            LookUp(style.tables->Shoulder(), samples, count, bent);
            for (int32_t i = 0; i < count; ++i)
                samples[i] += static_cast<int32_t>((bent[i] - samples[i]) * bend[i] + 0.5f);
        } else {
            float toe[kSize];
            LookUp(style.tables->Toe(), samples, count, toe);
            for (int32_t i = 0; i < count; ++i) {
                const auto level = static_cast<int32_t>(samples[i] * gain[i] + 0.5f);
                samples[i] = level + static_cast<int32_t>((toe[i] * level - level) * bend[i] + 0.5f);
            }
        }
    }
    KeepHues<true>(exposed.b, exposed.g, exposed.r, count, pixels);
}

// Copies pixels between buffers of three or four samples. Alpha that the source lacks becomes 0.
template <int kFrom, int kTo, class Sample>
void CopyStrip(const Sample* __restrict from, int32_t count, Sample* __restrict to) {
    for (int32_t i = 0; i < count; ++i) {
        for (int c = 0; c < kTo; ++c) to[kTo * i + c] = c < kFrom ? from[kFrom * i + c] : 0;
    }
}

inline void Decode(ColorSpace eEncoding, const uint8_t* encoded, int32_t count, uint16_t* pixels) {
    if (eEncoding != ROMMRGB_SPACE) return g_ROMMRGBColorContext.RowToProPhotoRGB(encoded, pixels, count);
    for (int32_t i = 0; i < 4 * count; ++i) pixels[i] = encoded[i] * 255;
}
inline void Decode(ColorSpace eEncoding, const uint16_t* encoded, int32_t count, uint16_t* pixels) {
    std::copy_n(encoded, 4 * count, pixels);
    if (eEncoding != ROMMRGB_SPACE) g_ROMMRGBColorContext.RowToProPhotoRGB(eEncoding, pixels, count);
}

inline void Encode(ColorSpace eEncoding, uint16_t* pixels, int32_t count, uint8_t* encoded) {
    if (eEncoding != ROMMRGB_SPACE) return g_ROMMRGBColorContext.RowFromProPhotoRGB(pixels, encoded, count);
    for (int32_t i = 0; i < 4 * count; ++i) encoded[i] = std::min(pixels[i] / 255, 255);
}
inline void Encode(ColorSpace eEncoding, uint16_t* pixels, int32_t count, uint16_t* encoded) {
    if (eEncoding != ROMMRGB_SPACE) g_ROMMRGBColorContext.RowFromProPhotoRGB(eEncoding, pixels, count);
    std::copy_n(pixels, 4 * count, encoded);
}

// Changes up to a strip of pixels in the host's encoding. Those of weight 0 keep their samples, which the way
// through the working space would not.
template <class Style, class Sample>
void ChangeEncoded(const PostVignetteParam<Style>& param, const MaskBytes& mask, int32_t count,
                   Sample* __restrict pixels) {
    uint16_t decoded[4 * PixelStrip::kSize];
    Sample changed[4 * PixelStrip::kSize];
    Decode(param.eEncoding, pixels, count, decoded);
    Change(param.style, decoded, count, mask, param.weights);
    Encode(param.eEncoding, decoded, count, changed);

    using Pixel = std::conditional_t<sizeof(Sample) == 1, uint32_t, uint64_t>;
    const int32_t lowest = param.nLowestWithWeight;
    for (int32_t i = 0; i < count; ++i) {
        Pixel before, after;
        std::memcpy(&before, pixels + 4 * i, sizeof before);
        std::memcpy(&after, changed + 4 * i, sizeof after);
        after = mask.bytes[i] >= lowest ? after : before;
        std::memcpy(pixels + 4 * i, &after, sizeof after);
    }
}

template <class Style, class Sample, int kFrom, int kTo>
HRESULT ChangeHostRows(const RegionPart& part, Plane<const uint8_t> mask, Plane<const uint8_t>,
                       const PostVignetteParam<Style>& param) {
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        const auto* const from = reinterpret_cast<const Sample*>(param.source.Row(y));
        auto* const to = reinterpret_cast<Sample*>(param.destination.Row(y));
        for (int32_t x = part.source.left; x < part.source.right; x += PixelStrip::kSize) {
            const int32_t count = std::min(PixelStrip::kSize, part.source.right - x);
            const MaskBytes strip(mask.At(x, y), count);
            if (strip.IsEmpty()) {
                if (from != to) CopyStrip<kFrom, kTo>(from + size_t{kFrom} * x, count, to + size_t{kTo} * x);
                continue;
            }
            Sample pixels[4 * PixelStrip::kSize];
            CopyStrip<kFrom, 4>(from + size_t{kFrom} * x, count, pixels);
            ChangeEncoded(param, strip, count, pixels);
            CopyStrip<4, kTo>(pixels, count, to + size_t{kTo} * x);
        }
    }
    return S_OK;
}
