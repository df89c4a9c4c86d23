HRESULT MapEachChannel(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                       const std::span<const uint16_t* const>& tables) {
    const int32_t channels = std::min({static_cast<int32_t>(tables.size()), source.step, destination.step});
    const auto mapRow = [&](int32_t y, auto count) {
        const uint16_t* in = source.At(part.source.left, y);
        uint16_t* out = destination.At(part.source.left, y);
        for (int32_t x = part.source.left; x < part.source.right; ++x) {
            for (int32_t c = 0; c < count; ++c) out[c] = tables[c][in[c]];
            in += source.step;
            out += destination.step;
        }
    };
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        // Pictures take a third less time where the compiler knows the count.
        if (channels == 3) {
            mapRow(y, std::integral_constant<int32_t, 3>());
        } else {
            mapRow(y, channels);
        }
    }
    return S_OK;
}

// One rule for whole pixels.
template <auto kRule>
HRESULT MapPixels(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                  const RuleTable& table) {
    const auto map = [&](int32_t, Bgr pixel) { return table.Map(pixel); };
    const auto rule = [&](Bgr pixel, Bgr mapped) { return kRule(table, pixel, mapped); };
    const auto change = [&](PixelStrip& strip, int32_t count, int32_t, int32_t) {
        MapStrip(strip, count, map, rule);
    };
    return ChangeSamples(part, source, destination, change, [&](const uint16_t* in, uint16_t* out) {
        return MapKeepingHues<kRule>(table.entry, 65535, in, out);
    });
}
