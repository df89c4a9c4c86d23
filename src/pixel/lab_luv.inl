// Lookups do not come in vectors, so rows are taken in strips: a loop for the indices, one for the lookups,
// one for the rest.
constexpr int32_t kStrip = 64;
constexpr int32_t kAhead = 4 * kStrip;  // pixels that are asked for before their turn

inline void RowToLAB(const uint16_t* __restrict pixels, uint16_t* __restrict L, int32_t* __restrict a,
                     int32_t* __restrict b, int32_t count, const uint16_t* __restrict table) {
    int32_t X[kStrip], Y[kStrip], Z[kStrip];
    uint16_t fX[kStrip], fY[kStrip], fZ[kStrip];
    for (int32_t first = 0; first < count; first += kStrip) {
        const int32_t length = std::min(kStrip, count - first);
        const PixelWords* in = AsWords(pixels) + first;
        platform::Prefetch(in, kAhead, kStrip);
        for (int32_t i = 0; i < length; ++i) {
            const int32_t blue = in[i].Blue(), green = in[i].Green(), red = in[i].Red();
            X[i] = WhiteX(red, green, blue);
            Y[i] = LinearY(red, green, blue);
            Z[i] = blue;
        }
        LookUpWords(table, X, length, fX);
        LookUpWords(table, Y, length, fY);
        LookUpWords(table, Z, length, fZ);
        for (int32_t i = 0; i < length; ++i) {
            const LAB lab = ToLAB(fX[i], fY[i], fZ[i]);
            L[first + i] = lab.L;
            a[first + i] = lab.a;
            b[first + i] = lab.b;
        }
    }
}

inline void RowToL(const uint16_t* __restrict pixels, uint16_t* __restrict L, int32_t count,
                   const uint16_t* __restrict table) {
    int32_t Y[kStrip];
    uint16_t fY[kStrip];
    for (int32_t first = 0; first < count; first += kStrip) {
        const int32_t length = std::min(kStrip, count - first);
        const PixelWords* in = AsWords(pixels) + first;
        platform::Prefetch(in, kAhead, kStrip);
        for (int32_t i = 0; i < length; ++i) Y[i] = LinearY(in[i].Red(), in[i].Green(), in[i].Blue());
        LookUpWords(table, Y, length, fY);
        for (int32_t i = 0; i < length; ++i) L[first + i] = ToLAB(0, fY[i], 0).L;
    }
}

inline void RowFromLAB(const uint16_t* L, const int32_t* a, const int32_t* b, uint16_t* pixels,
                       int32_t count) {
    StoreColours(pixels, count, [=](int32_t i) { return FromLAB(L[i], a[i], b[i]); });
}

inline void RowToLUV(const uint16_t* __restrict pixels, int32_t* __restrict L, int32_t* __restrict u,
                     int32_t* __restrict v, int32_t count, const uint16_t* __restrict table) {
    int32_t Y[kStrip];
    const PixelWords* const in = AsWords(pixels);
    for (int32_t first = 0; first < count; first += kStrip) {
        const int32_t end = std::min(first + kStrip, count);
        for (int32_t i = first; i < end; ++i) {
            Y[i - first] = LinearY(in[i].Red(), in[i].Green(), in[i].Blue());
        }
        for (int32_t i = first; i < end; ++i) L[i] = table[Y[i - first]];
        for (int32_t i = first; i < end; ++i) {
            const Chroma chroma = ToUV(L[i], in[i].Red(), in[i].Green(), in[i].Blue());
            u[i] = chroma.u;
            v[i] = chroma.v;
        }
    }
}

inline void RowFromLUV(const int32_t* L, const int32_t* u, const int32_t* v, uint16_t* pixels,
                       int32_t count) {
    StoreColours(pixels, count, [=](int32_t i) { return FromLUV(L[i], u[i], v[i]); });
}
