HRESULT PaintDisc(const RegionPart& part, Plane<const uint16_t>, Plane<uint16_t> mask, const Disc& disc) {
    constexpr int32_t kFull = kFullProtection;
    const int32_t* const ramp = disc.ramp;
    const int32_t adds = disc.bErase ? 0 : 1;
    const double centre = disc.x, radius = disc.radius;
    const int32_t left = part.destination.left, right = part.destination.right;
    for (int32_t y = part.destination.top; y < part.destination.bottom; ++y) {
        uint16_t* __restrict const row = mask.Row(y);
        const double dy = y - disc.y;
        for (int32_t x = left; x < right; ++x) {
            const double dx = x - centre, q = std::sqrt(dx * dx + dy * dy) / radius;
            const double step = kFull * 4 * (1 - q) + 0.5;  // the outer quarter is soft
            const int32_t value = ramp[static_cast<int32_t>(step > 0 ? (step < kFull ? step : kFull) : 0)];
            const int32_t kept = ((kFull - value) * row[x] + (kFull + 1) / 2) / kFull;
            row[x] = static_cast<uint16_t>(std::min(adds * value + kept, kFull));
        }
    }
    return S_OK;
}
