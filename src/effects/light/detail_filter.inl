// ---- Sources: `count` pixels from (x, y) on go into the strip from `at` on ----

// exp(-d² / 2) within 1e-6, for d from -1 to 1.
inline float Bell(float d) {
    const float t = d * d;
    return (((0.0020334145f * t - 0.020355318f) * t + 0.12483262f) * t - 0.49997926f) * t + 0.9999996f;
}

void Fetch(const PixelSource& source, int32_t x, int32_t y, int32_t count, Strip& __restrict strip,
           int32_t at) {
    const PixelWords* const pixels = AsWords(source.pixels.At(x, y));
    platform::Prefetch(pixels, count, count);
    const LightTones* const curves = source.curves.data();
    const auto last = static_cast<int32_t>(source.curves.size()) - 1;
    const float M = source.fBoundary;
    float* const luminance = strip[kLuminance] + at;
    for (int32_t i = 0; i < count; ++i) {
        const float sum = pixels[i].Blue() * 0.114f + (pixels[i].Green() * 0.587f + pixels[i].Red() * 0.299f);
        // White lies a rounding above 1. Only samples above the boundary are cut.
        const float L = sum / M;
        luminance[i] = L < 1.001f ? L : 1.001f;
    }
    float shift[kStripSize], gain[kStripSize];
    for (int32_t i = 0; i < count; ++i) {
        const float level = M * luminance[i];
        const LightTones tones{curves[std::min(static_cast<int32_t>(level), last)].both};
        const float lift = tones.FillLight() - level, drop = tones.Recovery() - level;
        const float change = (lift + drop) / M;
        const bool bActs = ((lift > 0) & (change > 0)) | ((drop < 0) & (change < 0));
        shift[i] = luminance[i] + change;
        gain[i] = bActs ? CLightDetailFilter::kAlpha * std::abs(change) : 0.0f;
    }
    for (int32_t i = 0; i < count; ++i) {
        for (int32_t s = 0; s < kSamples; ++s) {
            const float d = luminance[i] - static_cast<float>(s) / kSamples;
            strip[s][at + i] = shift[i] + d * Bell(d) * gain[i];
        }
    }
}

void Fetch(const PlaneSource& source, int32_t x, int32_t y, int32_t count, Strip& __restrict strip,
           int32_t at) {
    std::copy_n(source.luminance.At(x, y), count, strip[kLuminance] + at);
    const float* const samples = source.samples.At(x, y);
    for (int32_t i = 0; i < count; ++i) {
        for (int32_t s = 0; s < kSamples; ++s) strip[s][at + i] = samples[kSamples * i + s];
    }
}

void Fetch(const Level& level, int32_t x, int32_t y, int32_t count, Strip& __restrict strip, int32_t at) {
    for (int32_t p = 0; p < kPlanes; ++p) {
        const float* const values = level.At(p, x, y);
        platform::Prefetch(values, count, count);
        std::copy_n(values, count, strip[p] + at);
    }
}

HRESULT StoreSampleImages(const MVRECT& rect, const PixelSource& source, Plane<float> luminance,
                          Plane<float> samples) {
    Strip strip;
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        for (int32_t x = rect.left; x < rect.right; x += kColumns) {
            const int32_t count = std::min(kColumns, rect.right - x);
            Fetch(source, x, y, count, strip, 0);
            std::copy_n(strip[kLuminance], count, luminance.At(x, y));
            for (int32_t i = 0; i < count; ++i) {
                for (int32_t s = 0; s < kSamples; ++s) samples.At(x + i, y)[s] = strip[s][i];
            }
        }
    }
    return S_OK;
}

// ---- Down: the mean of 4 x 4 pixels with the weights 1, 3, 3, 1; those outside the level do not count ----

// Gives the horizontal sums of a fine row for `count` coarse pixels from column X on, all with a weight of 8.
template <class Source>
void ReduceRow(const Source& source, const Extent& fine, int32_t X, int32_t y, int32_t count,
               HalfStrip& __restrict sums) {
    if (y < 0 || y >= fine.height) {
        for (auto& plane : sums) std::fill_n(plane, count, 0.0f);
        return;
    }
    const bool bAtLeft = X == 0, bAtRight = 2 * (X + count) >= fine.width;
    Strip strip;
    for (auto& plane : strip) plane[0] = plane[2 * count + 1] = 0;
    Fetch(source, 2 * X - 1 + bAtLeft, y, 2 * count + 2 - bAtLeft - bAtRight, strip, bAtLeft);
    for (int32_t p = 0; p < kPlanes; ++p) {
        const float* const v = strip[p];
        for (int32_t i = 0; i < count; ++i)
            sums[p][i] = (v[2 * i] + 3 * v[2 * i + 1]) + (3 * v[2 * i + 2] + v[2 * i + 3]);
        if (bAtLeft) sums[p][0] *= 8.0f / 7;
        if (bAtRight) sums[p][count - 1] *= 8.0f / 7;
    }
}

// Each pair of fine rows ends one coarse row and begins the next.
template <class Source>
HRESULT Reduce(const MVRECT& rect, const Source& source, const Extent& fine, const Level& coarse) {
    HalfStrip upper, lower;
    for (int32_t Y = rect.top; Y <= rect.bottom; ++Y) {
        const float scale = Y == 1 || 2 * Y >= fine.height ? 1.0f / 56 : 1.0f / 64;
        for (int32_t X = rect.left; X < rect.right; X += kColumns / 2) {
            const int32_t count = std::min(kColumns / 2, rect.right - X);
            ReduceRow(source, fine, X, 2 * Y - 1, count, upper);
            ReduceRow(source, fine, X, 2 * Y, count, lower);
            for (int32_t p = 0; p < kPlanes; ++p) {
                if (Y > rect.top) {
                    float* const ended = coarse.At(p, X, Y - 1);
                    for (int32_t i = 0; i < count; ++i)
                        ended[i] = (ended[i] + (3 * upper[p][i] + lower[p][i])) * scale;
                }
                if (Y < rect.bottom) {
                    float* const begun = coarse.At(p, X, Y);
                    for (int32_t i = 0; i < count; ++i) begun[i] = upper[p][i] + 3 * lower[p][i];
                }
            }
        }
    }
    return S_OK;
}

// ---- Up: coarse pixels stand on the even places with zeros between them, under the weights 1, 2, 1 ----
// That has a quarter of the usual gain, and leaves 0 in the last column or row of an odd side. It does no
// harm, since the same is taken away and added again.

// Adds the coarse level's four corrections to the samples of `count` pixels from (x, y) on.
void AddExpanded(const Level& coarse, const Extent& fine, int32_t x, int32_t y, int32_t count,
                 Strip& __restrict strip) {
    const int32_t above = y / 2, below = (y + 1) / 2, lastRow = coarse.extent.height - 1;
    const float scale = y == 0 || y == fine.height - 1 ? 1.0f / 12 : 1.0f / 16;
    const float aboveWeight = above <= lastRow ? scale : 0, belowWeight = below <= lastRow ? scale : 0;
    const int32_t X = x / 2, wanted = (x + count) / 2 + 1 - X;
    const int32_t present = std::min(wanted, coarse.extent.width - X);

    for (int32_t s = 0; s < kSamples; ++s) {
        const float* const a = coarse.At(s, X, std::min(above, lastRow));
        const float* const b = coarse.At(s, X, std::min(below, lastRow));
        platform::Prefetch(a, wanted, wanted);
        platform::Prefetch(b, wanted, wanted);
        float row[kStripSize / 2], expanded[kStripSize];
        for (int32_t i = 0; i < present; ++i) row[i] = a[i] * aboveWeight + b[i] * belowWeight;
        row[present] = row[present + 1] = 0;
        const int32_t pairs = (x % 2 + count + 1) / 2;
        for (int32_t i = 0; i < pairs; ++i) {
            expanded[2 * i] = row[i] + row[i];
            expanded[2 * i + 1] = row[i] + row[i + 1];
        }
        float* const first = expanded + x % 2;
        if (x == 0) first[0] *= 4.0f / 3;
        if (x + count == fine.width) first[count - 1] *= 4.0f / 3;
        for (int32_t i = 0; i < count; ++i) strip[s][i] += first[i];
    }
}

// Between the two sample images whose greys lie around the luminance; above the last one, beyond them.
inline void Blend(const Strip& strip, int32_t count, float* __restrict blended) {
    for (int32_t i = 0; i < count; ++i) {
        const float t = strip[kLuminance][i] * kSamples;
        const float s0 = strip[0][i], s1 = strip[1][i], s2 = strip[2][i], s3 = strip[3][i];
        const float lower = t >= 2 ? s2 : t >= 1 ? s1 : s0;
        const float upper = t >= 2 ? s3 : t >= 1 ? s2 : s1;
        const float f = t - (t >= 2 ? 2.0f : t >= 1 ? 1.0f : 0.0f);
        blended[i] = (1 - f) * lower + f * upper;
    }
}

// ---- Sinks: what becomes of the filtered luminance of `count` pixels from (x, y) on ----

// The level below needs, of each sample image, the expanded result less the expanded image. Expanding is
// linear, so the difference takes the image's place and is expanded once.
void Store(const Level& level, int32_t x, int32_t y, int32_t count, const float* filtered, const Strip&) {
    for (int32_t s = 0; s < kSamples; ++s) {
        float* const sample = level.At(s, x, y);
        for (int32_t i = 0; i < count; ++i) sample[i] = filtered[i] - sample[i];
    }
}

void Store(const Placed<float>& plane, int32_t x, int32_t y, int32_t count, const float* filtered,
           const Strip&) {
    std::copy_n(filtered, count, plane.At(x, y));
}

void Store(const ColourSink& sink, int32_t x, int32_t y, int32_t count, const float* filtered,
           const Strip& strip) {
    constexpr float kOffset = CLightDetailFilter::kColourOffset;
    const PixelWords* const in = AsWords(sink.source.pixels.At(x, y));
    const float* const luminance = strip[kLuminance];
    const float M = sink.source.fBoundary;
    StoreColours(sink.destination.At(x, y), count, [&](int32_t i) {
        const float wanted = std::min(filtered[i], 1.0f) + kOffset;
        const float ratio = std::max(0.7f, wanted / (luminance[i] + kOffset));
        const float b = in[i].Blue() * ratio, g = in[i].Green() * ratio, r = in[i].Red() * ratio;
        const float fit = M / std::max(std::max(b, g), std::max(r, M));  // keeps the hue where a sample clips
        return Colour{static_cast<int32_t>(b * fit), static_cast<int32_t>(g * fit),
                      static_cast<int32_t>(r * fit)};
    });
}

// Blends one level and adds what the coarser ones made; the coarsest has none.
template <class Source, class Sink>
HRESULT Collapse(const MVRECT& rect, const Source& source, const Extent& extent, const Level* coarse,
                 const Sink& sink) {
    Strip strip;
    float filtered[kColumns];
    for (int32_t y = rect.top; y < rect.bottom; ++y) {
        for (int32_t x = rect.left; x < rect.right; x += kColumns) {
            const int32_t count = std::min(kColumns, rect.right - x);
            Fetch(source, x, y, count, strip, 0);
            if (coarse) AddExpanded(*coarse, extent, x, y, count, strip);
            Blend(strip, count, filtered);
            Store(sink, x, y, count, filtered, strip);
        }
    }
    return S_OK;
}
