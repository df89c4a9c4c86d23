// The pixel with its samples exposed, but its hue as it was.
inline Bgr KeepHue(Bgr pixel, Bgr exposed) {
    const SortedPixel sorted(pixel, exposed);
    const Bgr result = sorted.MappedWithinTable(sorted.HueKeepingMid());
    return {std::min(result.b, 65535), std::min(result.g, 65535), std::min(result.r, 65535)};
}

// The same amount for all pixels.
HRESULT ExposeEvenly(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                     const ExposureTable& table) {
    const auto map = [&](int32_t, Bgr pixel) { return Bgr{table[pixel.b], table[pixel.g], table[pixel.r]}; };
    const auto expose = [&](PixelStrip& strip, int32_t count, int32_t, int32_t) {
        MapStrip(strip, count, map, [](Bgr pixel, Bgr exposed) { return KeepHue(pixel, exposed); });
    };
    return ChangeSamples(part, source, destination, expose, [&](const uint16_t* in, uint16_t* out) {
        return MapKeepingHues<&AvoidHueShiftEX>(table.data(), table.nLastWithin, in, out);
    });
}
