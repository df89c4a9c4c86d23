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

// One rule for whole pixels. They pass through small planar arrays, where the compiler makes vector code of
// it.
template <auto kRule>
HRESULT MapPixels(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                  const RuleTable& table) {
    if (source.step < 3 || destination.step < 3) return E_INVALIDARG;
    constexpr int32_t kChunk = 64;
    int32_t b[kChunk] = {}, g[kChunk] = {}, r[kChunk] = {};
    int32_t mappedB[kChunk] = {}, mappedG[kChunk] = {}, mappedR[kChunk] = {};
    for (int32_t y = part.source.top; y < part.source.bottom; ++y) {
        for (int32_t x = part.source.left; x < part.source.right; x += kChunk) {
            const int32_t count = std::min(kChunk, part.source.right - x);
            const uint16_t* in = source.At(x, y);
            for (int32_t i = 0; i < count; ++i, in += source.step) {
                b[i] = in[0];
                g[i] = in[1];
                r[i] = in[2];
                mappedB[i] = table.entry[in[0]];
                mappedG[i] = table.entry[in[1]];
                mappedR[i] = table.entry[in[2]];
            }
            for (int32_t i = 0; i < kChunk; ++i) {
                const Bgr result = kRule(table, {b[i], g[i], r[i]}, {mappedB[i], mappedG[i], mappedR[i]});
                b[i] = result.b;
                g[i] = result.g;
                r[i] = result.r;
            }
            uint16_t* out = destination.At(x, y);
            for (int32_t i = 0; i < count; ++i, out += destination.step) {
                out[0] = static_cast<uint16_t>(b[i]);
                out[1] = static_cast<uint16_t>(g[i]);
                out[2] = static_cast<uint16_t>(r[i]);
            }
        }
    }
    return S_OK;
}
