inline void TurnHues(const RowStrip& strip, float fHueShift) {
    // A whole turn more keeps the sum from falling below 0, so that it is always cut off downwards.
    const float shift =
        (2.0f + (std::abs(fHueShift) > 2 ? std::fmod(fHueShift, 2.0f) : fHueShift)) * 18000.0f;
    HsvStrip hsv(strip);
    for (int32_t i = 0; i < hsv.count; ++i) hsv.H[i] = WrapHue(static_cast<int32_t>(hsv.H[i] + shift));
    hsv.Store(strip.pixels);
}
