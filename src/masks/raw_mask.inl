HRESULT CopyFlipped(const RegionPart& part, Plane<const uint8_t> source, Plane<uint8_t> destination,
                    const uint8_t& bitsToFlip) {
    const uint8_t bits = bitsToFlip;
    const int32_t count = part.destination.Width();
    for (int32_t y = 0; y < part.destination.Height(); ++y) {
        const uint8_t* const from = source.At(part.source.left, part.source.top + y);
        uint8_t* __restrict const to = destination.At(part.destination.left, part.destination.top + y);
        for (int32_t x = 0; x < count; ++x) to[x] = from[x] ^ bits;
    }
    return S_OK;
}
