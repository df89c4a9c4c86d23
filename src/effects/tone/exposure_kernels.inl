// Makes the pixels of a run what map(i, pixel) exposes them to, but keeps their hues.
template <class Map>
inline void ExposeRun(PixelRun& run, int32_t count, Map map) {
    MapRun(run, count, map, [](Bgr pixel, Bgr exposed) {
        const SortedPixel sorted(pixel, exposed);
        const Bgr result = sorted.MappedWithinTable(sorted.HueKeepingMid());
        return Bgr{std::min(result.b, 65535), std::min(result.g, 65535), std::min(result.r, 65535)};
    });
}

// The same amount for all pixels.
HRESULT ExposeEvenly(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                     const ExposureTable& table) {
    return ChangePixels(part, source, destination, [&](PixelRun& run, int32_t count, int32_t, int32_t) {
        ExposeRun(run, count, [&](int32_t, Bgr pixel) {
            return Bgr{table[pixel.b], table[pixel.g], table[pixel.r]};
        });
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
    return ChangePixels(part, source, destination, [&](PixelRun& run, int32_t count, int32_t x, int32_t y) {
        typename Unit::Amount amounts[PixelRun::kSize];
        std::fill(std::begin(amounts), std::end(amounts), exposure.everywhere);
        for (const auto& layer : exposure.layers) {
            if (layer.mask.step == 1) AddShares<uint8_t>(layer, x, y, count, amounts);
            if (layer.mask.step == 2) AddShares<uint16_t>(layer, x, y, count, amounts);
        }
        ExposeRun(run, count, [&](int32_t i, Bgr pixel) {
            const auto response = exposure.tables.At(amounts[i]);
            return Bgr{static_cast<int32_t>(response[pixel.b]), static_cast<int32_t>(response[pixel.g]),
                       static_cast<int32_t>(response[pixel.r])};
        });
    });
}
