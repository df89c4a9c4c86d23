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
    const auto expose = [&](PixelRun& run, int32_t count, int32_t, int32_t) {
        ExposeRun(run, count, [&](int32_t, Bgr pixel) {
            return Bgr{table[pixel.b], table[pixel.g], table[pixel.r]};
        });
    };
    return ChangePixels(part, source, destination, expose, [&](const uint16_t* in, uint16_t* out) {
        return MapKeepingHues<&AvoidHueShiftEX>(table.data(), table.nLastWithin, in, out);
    });
}

// Each pixel by the sum of what the masks give it.
template <class Unit>
HRESULT ExposeThroughMasks(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                           const MaskedExposure<Unit>& exposure) {
    return ChangePixels(part, source, destination, [&](PixelRun& run, int32_t count, int32_t x, int32_t y) {
        typename Unit::Amount amounts[PixelRun::kSize];
        std::fill(std::begin(amounts), std::end(amounts), exposure.everywhere);
        for (const auto& layer : exposure.layers) {
            uint16_t mask[PixelRun::kSize];
            if (!layer.mask.ReadRun(x, y, count, mask)) continue;
            for (int32_t i = 0; i < count; ++i) amounts[i] += layer.shares[mask[i]];
        }
        ExposeRun(run, count, [&](int32_t i, Bgr pixel) {
            const auto response = exposure.tables.At(amounts[i]);
            return Bgr{static_cast<int32_t>(response[pixel.b]), static_cast<int32_t>(response[pixel.g]),
                       static_cast<int32_t>(response[pixel.r])};
        });
    });
}
