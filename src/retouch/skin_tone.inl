inline void MoveSkinColours(const RowStrip& strip, const ConstMaskPlane& mask, const BlockPlace& place,
                            const CSkinToneData& data) {
    const int32_t count = strip.count;
    StripOf<> skin;
    if (!ReadStretchedMask(strip, mask, place, skin)) return;

    StripOf<uint16_t> L;
    StripOf<> a, b, percent, targetL, moveA, moveB;
    g_LABColorContext.RGBToLABRow(strip.pixels, L, a, b, count);
    for (int32_t i = 0; i < count; ++i) percent[i] = LightnessPercent(L[i]);
    LookUp(data.targetL, percent, count, targetL);
    LookUp(data.moveA, percent, count, moveA);
    LookUp(data.moveB, percent, count, moveB);
    for (int32_t i = 0; i < count; ++i) {
        const float share = skin[i] / 255.0f;
        const auto moved = [=](int32_t value, int32_t way) {
            return static_cast<int32_t>(value + way * share + 0.5f);
        };
        L[i] = static_cast<uint16_t>(moved(L[i], targetL[i] - L[i]));
        a[i] = moved(a[i], moveA[i]);
        b[i] = moved(b[i], moveB[i]);
    }

    const PixelWords* const words = strip.Words();
    StripOf<PixelWords> colours;
    std::copy_n(words, count, colours);
    g_LABColorContext.LABToRGBRow(L, a, b, reinterpret_cast<uint16_t*>(colours), count);
    const float fMoved = data.fMoved, fKept = data.fKept;
    const auto blend = [=](int32_t moved, int32_t kept) {
        return LimitedSample(moved * fMoved + kept * fKept, 65535);
    };
    for (int32_t i = 0; i < count; ++i) {
        colours[i].SetColour(blend(colours[i].Blue(), words[i].Blue()),
                             blend(colours[i].Green(), words[i].Green()),
                             blend(colours[i].Red(), words[i].Red()));
    }
    TakeColours(strip, colours, skin);
}

inline void ShowSkin(const RowStrip& strip, const ConstMaskPlane& mask, const BlockPlace& place) {
    StripOf<> skin;
    ReadStretchedMask(strip, mask, place, skin);
    PixelWords* const __restrict words = strip.Words();
    for (int32_t i = 0, count = strip.count; i < count; ++i)
        words[i].redAlpha = words[i].Red() | skin[i] * 257u << 16;
}
