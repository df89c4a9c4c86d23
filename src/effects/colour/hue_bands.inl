// The entries of a pixel's band and of the next one.
struct BandPair {
    explicit BandPair(uint32_t word) : first(word & 65535), next(word >> 16) {}
    BandPair(int32_t first, int32_t next) : first(first), next(next) {}

    int32_t first, next;
};

// Where the hues of a strip lie between the bands.
struct BandStrip {
    BandStrip(const HsvStrip& hsv, const HueBandTables& tables) : count(hsv.count) {
        StripOf<uint32_t> words;
        LookUp(tables.m_nHueWeightTable, hsv.H, count, words);
        for (int32_t i = 0; i < count; ++i) {
            band[i] = words[i] & 255;
            weight[i] = words[i] >> 8 & 4095;
            nextWeight[i] = words[i] >> 20;
        }
    }

    // The words of a set of BandCurves at a level for each pixel.
    template <int32_t kBoundary = kHsvFull>
    void Read(const uint32_t* curves, const StripOf<>& level, StripOf<uint32_t>& words) const {
        StripOf<> index;
        for (int32_t i = 0; i < count; ++i) index[i] = band[i] * (kBoundary + 1) + level[i];
        LookUp(curves, index, count, words);
    }

    // How far both bands together move the level of pixel i, if each alone would move it to its target.
    int32_t Change(int32_t i, int32_t level, BandPair target) const {
        return Weigh(target.first - level, weight[i]) + Weigh(target.next - level, nextWeight[i]);
    }

    // The same for all pixels, with the targets of a set of curves.
    template <int32_t kBoundary = kHsvFull>
    void Changes(const uint32_t* curves, const StripOf<>& level, StripOf<>& change) const {
        StripOf<uint32_t> words;
        Read<kBoundary>(curves, level, words);
        for (int32_t i = 0; i < count; ++i) change[i] = Change(i, level[i], BandPair(words[i]));
    }

    alignas(32) StripOf<> band, weight, nextWeight;
    const int32_t count;
};
