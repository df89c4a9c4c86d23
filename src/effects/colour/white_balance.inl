inline void Transform(const double (&m)[9], int32_t highest, PixelStrip& strip) {
    for (int32_t i = 0; i < PixelStrip::kSize; ++i) {
        const double red = strip.r[i], green = strip.g[i], blue = strip.b[i];
        const auto sample = [&](const double* row) {
            const double value = row[0] * red + row[1] * green + row[2] * blue + 0.5;
            return std::min(std::max(static_cast<int32_t>(value), 0), highest);
        };
        strip.Set(i, {sample(m + 6), sample(m + 3), sample(m)});
    }
}

template <Finish kFinish>
HRESULT BalancePixels(const RegionPart& part, Plane<const uint16_t> source, Plane<uint16_t> destination,
                      const Balance& balance) {
    const CWhiteBalanceData& data = balance.data;
    const auto map = [&](int32_t, Bgr pixel) { return data.highlights.Map(pixel); };
    const auto rule = [&](Bgr pixel, Bgr mapped) { return AvoidHueShift(data.highlights, pixel, mapped); };
    return ChangeSamples(part, source, destination, [&](PixelStrip& strip, int32_t count, int32_t, int32_t) {
        Transform(data.dTransform, balance.nBoundary, strip);
        if (kFinish == Finish::CompressHighlights) MapStrip(strip, count, map, rule);
        if (kFinish == Finish::CorrectBlue) {
            for (int32_t& blue : strip.b) blue = data.p_blue_correction_table[blue];
        }
    });
}
