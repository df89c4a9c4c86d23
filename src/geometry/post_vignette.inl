#include "geometry/vignette_strip.inl"

inline void Change(const ToneStyle& style, PixelStrip& strip, int32_t count, const MaskBytes& mask,
                   const VignetteWeights& weights) {
    MoveTones(strip, count, mask, weights, style.moves.data(), 65535);
}

// Exposes one channel of a strip: the light is multiplied, then bent towards the shoulder or the toe.
inline void Expose(const ExposureStyle& style, const int32_t* samples, const float* gain, const float* bend,
                   int32_t count, int32_t* __restrict exposed) {
    if (style.bBrighter) {
        const uint16_t* const shoulder = style.tables->Shoulder();
        int32_t bent[PixelStrip::kSize];
        for (int32_t i = 0; i < count; ++i) exposed[i] = LimitedSample(samples[i] * gain[i] + 0.5f, 65535);
        for (int32_t i = 0; i < count; ++i) bent[i] = shoulder[exposed[i]];
        for (int32_t i = 0; i < count; ++i) {
            exposed[i] += static_cast<int32_t>((bent[i] - exposed[i]) * bend[i] + 0.5f);
        }
    } else {
        const float* const toe = style.tables->Toe();
        for (int32_t i = 0; i < count; ++i) {
            const auto level = static_cast<int32_t>(samples[i] * gain[i] + 0.5f);
            exposed[i] = level + static_cast<int32_t>((toe[samples[i]] * level - level) * bend[i] + 0.5f);
        }
    }
}

inline void Change(const ExposureStyle& style, PixelStrip& strip, int32_t count, const MaskBytes& mask,
                   const VignetteWeights&) {
    float gain[PixelStrip::kSize], bend[PixelStrip::kSize];
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
        gain[i] = style.gain[mask.bytes[i]];
        bend[i] = style.bend[mask.bytes[i]];
    }
    PixelStrip exposed;
    Expose(style, strip.b, gain, bend, count, exposed.b);
    Expose(style, strip.g, gain, bend, count, exposed.g);
    Expose(style, strip.r, gain, bend, count, exposed.r);
    for (int32_t i = 0; i < count; ++i) {
        const Bgr pixel = strip.Get(i), to = exposed.Get(i);
        const SortedPixel sorted(pixel, to);
        const bool bAllMoved = (pixel.b != to.b) & (pixel.g != to.g) & (pixel.r != to.r);
        strip.Set(i, sorted.MappedWithinTable(bAllMoved ? sorted.HueKeepingMid() : sorted.mappedMid));
    }
}

// Copies pixels between buffers of three or four samples. Alpha that the source lacks becomes 0.
template <int kFrom, int kTo, class From, class To>
void CopyStrip(const From* __restrict from, int32_t count, To* __restrict to) {
    for (int32_t i = 0; i < count; ++i) {
        for (int c = 0; c < kTo; ++c) to[kTo * i + c] = c < kFrom ? from[kFrom * i + c] : 0;
    }
}

// Changes up to a strip of pixels in the host's encoding. Those of weight 0 keep their samples, which the way
// through the working space would not.
template <class Style>
void ChangeEncoded(const PostVignetteParam<Style>& param, const MaskBytes& mask, int32_t count,
                   uint16_t* __restrict pixels) {
    uint16_t changed[4 * PixelStrip::kSize];
    std::copy_n(pixels, 4 * count, changed);
    const bool bSRGB = param.eEncoding != ROMMRGB_SPACE;
    if (bSRGB) g_ROMMRGBColorContext.RowToProPhotoRGB(param.eEncoding, changed, count);
    for (int32_t i = 0; param.bWiden && i < 4 * count; ++i) changed[i] *= 255;
    PixelStrip strip;
    LoadStrip(changed, 4, count, strip);
    Change(param.style, strip, count, mask, param.weights);
    StoreStrip(strip, count, 4, changed);
    for (int32_t i = 0; param.bWiden && i < 4 * count; ++i) changed[i] = std::min(changed[i] / 255, 255);
    if (bSRGB) g_ROMMRGBColorContext.RowFromProPhotoRGB(param.eEncoding, changed, count);

    const int32_t lowest = param.nLowestWithWeight;
    for (int32_t i = 0; i < count; ++i) {
        uint64_t before, after;
        std::memcpy(&before, pixels + 4 * i, 8);
        std::memcpy(&after, changed + 4 * i, 8);
        after = mask.bytes[i] >= lowest ? after : before;
        std::memcpy(pixels + 4 * i, &after, 8);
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
            uint16_t pixels[4 * PixelStrip::kSize];
            CopyStrip<kFrom, 4>(from + size_t{kFrom} * x, count, pixels);
            ChangeEncoded(param, strip, count, pixels);
            CopyStrip<4, kTo>(pixels, count, to + size_t{kTo} * x);
        }
    }
    return S_OK;
}
