HRESULT DrawZone(const RegionPart& part, Plane<const uint16_t>, Plane<uint16_t> mask, const Zone& shared) {
    const Zone zone = shared;  // which no store to the mask can change
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        const float down = (static_cast<float>(zone.top + y) - zone.centreY) * zone.cosine;
        uint16_t* const samples = mask.Row(y);
        for (int32_t x = 0; x < mask.width; ++x) {
            const float right = static_cast<float>(zone.left + x) - zone.centreX;
            const float across = down - right * zone.sine, along = right * zone.roundness;
            const float way = (std::sqrt(across * across + along * along) - zone.inner) * zone.slope;
            const float above = way > 0.0f ? way : 0.0f, t = above < 1.0f ? above : 1.0f;
            samples[x] =
                static_cast<uint16_t>(static_cast<int32_t>(kOutOfFocus * t * t * (3 - 2 * t) + 0.5f));
        }
    }
    return S_OK;
}
