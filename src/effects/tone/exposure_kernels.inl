// Exposes a region and keeps its hues: expose(x, y, count, pixels, exposed) does count pixels of a row. They
// pass through small planar arrays, where the compiler makes vector code of the loops.
template <class Expose>
HRESULT ExposePixels(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                     const Expose& expose) {
    PixelRun pixels{}, exposed{};
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += PixelRun::kSize) {
            const int32_t count = std::min(PixelRun::kSize, part.source.right - x);
            const uint16_t* in = source.At(x, y);
            for (int32_t i = 0; i < count; ++i, in += source.step) {
                pixels.b[i] = in[0];
                pixels.g[i] = in[1];
                pixels.r[i] = in[2];
            }
            expose(x, y, count, pixels, exposed);
            for (int32_t i = 0; i < PixelRun::kSize; ++i) {
                const Bgr pixel{pixels.b[i], pixels.g[i], pixels.r[i]};
                const SortedPixel sorted(pixel, {exposed.b[i], exposed.g[i], exposed.r[i]});
                const Bgr result = sorted.MappedWithinTable(pixel, sorted.HueKeepingMid());
                exposed.b[i] = std::clamp(result.b, 0, 65535);
                exposed.g[i] = std::clamp(result.g, 0, 65535);
                exposed.r[i] = std::clamp(result.r, 0, 65535);
            }
            uint16_t* out = destination.At(x, y);
            for (int32_t i = 0; i < count; ++i, out += destination.step) {
                out[0] = static_cast<uint16_t>(exposed.b[i]);
                out[1] = static_cast<uint16_t>(exposed.g[i]);
                out[2] = static_cast<uint16_t>(exposed.r[i]);
            }
        }
    }
    return S_OK;
}

// The same amount for all pixels.
HRESULT ExposeEvenly(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                     const ExposureTable& table) {
    return ExposePixels(part, source, destination,
                        [&](int32_t, int32_t, int32_t count, const PixelRun& pixels, PixelRun& exposed) {
                            for (int32_t i = 0; i < count; ++i) {
                                exposed.b[i] = table[pixels.b[i]];
                                exposed.g[i] = table[pixels.g[i]];
                                exposed.r[i] = table[pixels.r[i]];
                            }
                        });
}

template <class Sample, class Amount>
void AddShares(const MaskLayer<Amount>& layer, int32_t x, int32_t y, int32_t count, Amount* amounts) {
    const auto* mask = reinterpret_cast<const Sample*>(layer.mask.Row(y)) + x;
    const size_t last = layer.shares.size() - 1;
    for (int32_t i = 0; i < count; ++i) amounts[i] += layer.shares[std::min<size_t>(mask[i], last)];
}

// Each pixel by the sum of what the masks give it.
template <class Unit>
HRESULT ExposeThroughMasks(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                           const MaskedExposure<Unit>& exposure) {
    return ExposePixels(part, source, destination,
                        [&](int32_t x, int32_t y, int32_t count, const PixelRun& pixels, PixelRun& exposed) {
                            typename Unit::Amount amounts[PixelRun::kSize];
                            std::fill_n(amounts, count, exposure.everywhere);
                            for (const auto& layer : exposure.layers) {
                                if (layer.mask.step == 1) AddShares<uint8_t>(layer, x, y, count, amounts);
                                if (layer.mask.step == 2) AddShares<uint16_t>(layer, x, y, count, amounts);
                            }
                            for (int32_t i = 0; i < count; ++i) {
                                const auto response = exposure.tables.At(amounts[i]);
                                exposed.b[i] = response[pixels.b[i]];
                                exposed.g[i] = response[pixels.g[i]];
                                exposed.r[i] = response[pixels.r[i]];
                            }
                        });
}
