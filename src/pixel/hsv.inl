inline void RowToHSV(const uint16_t* __restrict pixels, int32_t* __restrict hue,
                     int32_t* __restrict saturation, int32_t* __restrict value, int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        const HSV hsv = ToHSV16(pixels[4 * i + 2], pixels[4 * i + 1], pixels[4 * i]);
        hue[i] = hsv.hue;
        saturation[i] = hsv.saturation;
        value[i] = hsv.value;
    }
}

inline void RowFromHSV(const int32_t* hue, const int32_t* saturation, const int32_t* value, uint16_t* pixels,
                       int32_t count) {
    StoreColours(pixels, count, [=](int32_t i) { return FromHSV16(hue[i], saturation[i], value[i]); });
}
